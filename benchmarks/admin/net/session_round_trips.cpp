// Echoes on loopback through a session and through bare sockets, in turns, and compares the median
// round of each. A round trip of 100 bytes should take at most 1.3 times as long as the bare one;
// requests of 1 MB should reach 0.8 of the bare throughput, plainly and over TLS.
#include <openssl/ssl.h>

#include <algorithm>
#include <cstdio>

#include "tests/admin/net/authority.h"
#include "tests/admin/net/network.h"

namespace {

using namespace network;

// Sends a message of fixed size and waits for its echo before sending it again, over two
// connections that differ only in what lies above the socket. compare sets up both: a thread with
// a BareEnd as the bare service, and an EchoService with a Client for the session. It times rounds
// of each and prints the medians. main does this for small messages, large ones, and large ones
// over TLS.
constexpr int kRounds = 101;

void require(bool condition) {
  if (!condition) throw std::runtime_error("an echo failed");
}

// One end of a blocking connection, with OpenSSL's defaults if it has TLS.
class BareEnd {
 public:
  BareEnd(net::Socket socket, bool usesTls, const Identity* server) : socket_(std::move(socket)) {
    // Without this, a small write could be held back until earlier data is acknowledged, which
    // would distort the short round trips.
    net::GNSKT_TCPNoDelay_Set(socket_.descriptor(), true);
    if (!usesTls) return;
    // SSL_new takes its own reference to the context, so this one may end with the constructor.
    const std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_method()), SSL_CTX_free);
    if (server)
      SSL_CTX_use_cert_and_key(context.get(), server->certificate.get(), server->key.get(), nullptr,
                               true);
    tls_.reset(SSL_new(context.get()), SSL_free);
    SSL_set_fd(tls_.get(), socket_.descriptor());
    // The handshake blocks until the other end takes part, so the two ends must be built in
    // different threads.
    require((server ? SSL_accept : SSL_connect)(tls_.get()) == 1);
  }

  // Fills the string to the size it already has, because one call may deliver only part of a
  // message. False means that the other end closed or the call failed.
  bool read(std::string& bytes) {
    for (size_t done = 0; done < bytes.size();) {
      const long count = tls_ ? SSL_read(tls_.get(), &bytes[done], bytes.size() - done)
                              : recv(socket_.descriptor(), &bytes[done], bytes.size() - done, 0);
      if (count <= 0) return false;
      done += count;
    }
    return true;
  }

  void write(const std::string& bytes) {
    // On a blocking socket, and without OpenSSL's partial writes, one call takes the whole
    // message; a smaller count is treated as a failure.
    require((tls_
                 ? SSL_write(tls_.get(), bytes.data(), bytes.size())
                 : send(socket_.descriptor(), bytes.data(), bytes.size(), 0)) == std::ssize(bytes));
  }

 private:
  net::Socket socket_;
  // Declared after socket_, so it is freed while the descriptor is still open.
  std::shared_ptr<SSL> tls_;
};

template <typename Work>
double microsecondsEach(int count, Work work) {
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < count; ++i) work();
  return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start)
             .count() /
         count;
}

double medianOf(std::vector<double> values) {
  std::ranges::sort(values);
  // The exact middle for an odd number of values: index 50 of 101.
  return values[values.size() / 2];
}

void compare(const char* name, size_t size, int count, const Identity* server) {
  // Must outlive the thread below, which uses it until it is joined. Port 0 asks the system for a
  // free port.
  net::ListeningSockets bareSockets({"127.0.0.1"}, 0);
  const std::jthread bareService([&] {
    bareSockets.acceptAll([&](net::Socket socket) {
      // The pointer also serves as the flag: null means no TLS.
      BareEnd end(std::move(socket), server, server);
      // Ends when the client closes. At the end of compare, `bare` is destroyed before the thread
      // is joined, so the join does not wait for ever.
      for (std::string bytes(size, 0); end.read(bytes);) end.write(bytes);
      // Stops acceptAll after this single connection, so the thread can finish.
      bareSockets.close();
    });
  });
  const auto address = net::resolve({"127.0.0.1", std::to_string(bareSockets.port())}).front();
  net::Socket socket = net::Socket::create(AF_INET);
  require(connect(socket.descriptor(), address.get(), address.length) == 0);
  BareEnd bare(std::move(socket), server, nullptr);
  std::string bytes(size, 'x');

  net::ListenerSettings settings{.hosts = {"127.0.0.1"}};
  if (server) settings.tls = net::TlsContext::forServer(server->file, server->keyFile);
  EchoService service(settings);
  // The service has to accept a request of the full size, and is told so before the client
  // connects.
  service.largestRequest = size;
  Client client(service.address(), nullptr,
                server ? std::optional(net::TlsContext::forClient(server->file)) : std::nullopt);
  require(client.connect() == 0);
  // Each reply is the next request, as the bare client's bytes are.
  auto packet = client.pool.makeBuffer(size);
  bytes.copy(reinterpret_cast<char*>(packet->data), size);

  const auto bareTrip = [&] {
    bare.write(bytes);
    require(bare.read(bytes));
  };
  const auto sessionTrip = [&] {
    // release() gives the buffer away and leaves packet empty until the reply is received into it.
    // That reply is what the next trip sends.
    require(SESMGR_Session_Send(client.session, packet.release(), true, nullptr, nullptr) == 0);
    require(SESMGR_Session_Recv(client.session, svclayer::into(packet), nullptr, nullptr) == 0);
    require(packet->length == size);
  };
  std::vector<double> bareTimes, sessionTimes;
  // The two take turns, so that a busy spell of the machine falls on both.
  for (int round = 0; round < kRounds; ++round) {
    bareTimes.push_back(microsecondsEach(count, bareTrip));
    sessionTimes.push_back(microsecondsEach(count, sessionTrip));
  }
  const double bareTime = medianOf(bareTimes), sessionTime = medianOf(sessionTimes);
  // The two ratios are inverses: 130 us beside 100 us gives a time of 1.30 and a throughput of
  // 0.77.
  std::printf("%-16s bare %8.1f us   session %8.1f us   time %.2f   throughput %.2f\n", name,
              bareTime, sessionTime, sessionTime / bareTime, bareTime / sessionTime);
}

}  // namespace

int main() {
  Authority authority;
  const Identity server = authority.issue({"server"});
  // Larger messages get fewer trips in a round, which keeps the rounds short: 300 here, then 15
  // and 6.
  compare("100 bytes", 100, 300, nullptr);
  compare("1 MB", 1 << 20, 15, nullptr);
  compare("1 MB over TLS", 1 << 20, 6, &server);
}
