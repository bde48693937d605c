// A user's program: sends itself a message, and finds the TLS library beside the others. At its end
// a static object and a thread still use that library.
#include <hostlayer/hostlayer.h>

#include <thread>

constexpr Socket::Opts kOptions = Socket::OptCreate | Socket::OptBlocking;
constexpr char kAnyPort[] = "tcp:localhost:0";

Socket secureListener;

void openSecureListeners() {
  for (;;) Socket(kOptions | Socket::OptTLS).Initialize(kAnyPort);
}

int main() {
  Socket listener(kOptions), client(kOptions);
  if (!listener.Initialize(kAnyPort)) return 1;
  const int port = listener.HostAddress().getPortNumber();
  if (client.Connect("tcp:localhost:" + std::to_string(port)) != 0) return 2;

  BlockList message{NewBlock(1)};
  *message.front()->Payload() = '!';
  client.SendBuffer(message);
  if (!listener.Listen(kOptions).ReceiveBuffer(message) || *message.front()->Payload() != '!')
    return 3;
  FreeBlocks(message);

  secureListener = Socket(kOptions | Socket::OptTLS);
  if (!secureListener.Initialize(kAnyPort) || !SockAPIWrap::isSSLinstalled()) return 4;
  std::thread(openSecureListeners).detach();
}
