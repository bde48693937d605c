// A user's program: sends itself a message, and finds the TLS library beside the others.
#include <hostlayer/hostlayer.h>

int main() {
  const Socket::Opts options = Socket::OptCreate | Socket::OptBlocking;
  Socket listener(options), client(options);
  if (!listener.Initialize("tcp:localhost:0")) return 1;
  const int port = listener.HostAddress().getPortNumber();
  if (client.Connect("tcp:localhost:" + std::to_string(port)) != 0) return 2;

  BlockList message{NewBlock(1)};
  *message.front()->Payload() = '!';
  client.SendBuffer(message);
  if (!listener.Listen(options).ReceiveBuffer(message) || *message.front()->Payload() != '!')
    return 3;
  FreeBlocks(message);
  return SockAPIWrap::isSSLinstalled() ? 0 : 4;
}
