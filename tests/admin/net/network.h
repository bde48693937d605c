// The two ends of a test: a client on the SESMGR_* doors and a listener that echoes, and for each a
// stand-in that sends bytes written by hand.
#pragma once

#include <atomic>
#include <condition_variable>
#include <thread>

#include "admin/net/listener.h"
#include "admin/net/listening_sockets.h"
#include "svclayer/protocol/session.h"
#include "svclayer/runtime/buffer_pool.h"

namespace network {

// For what must happen, however loaded the machine is.
inline constexpr std::chrono::seconds kPatience(120);
// A message of this size can't be sent unless the peer reads it.
inline constexpr size_t kBeyondSocketBuffers = 16 << 20;

// A call gives 0 or its diagnostic, and throws when it has none or two.
class Client {
 public:
  explicit Client(const std::string& address, const char* conversation = nullptr,
                  const std::optional<net::TlsContext>& tls = {});
  ~Client();

  int connect(std::string_view data = {}, int32_t seconds = kSESMGR_NO_TIME_LIMIT);
  int send(std::string_view request);
  int receive();
  int exchange(std::string_view request);
  int cancel();  // from any thread
  int disconnect();

  // These give 0 or the number of the last error.
  int set(int32_t id, std::string_view value);
  int get(int32_t id, uint32_t size);
  template <typename Value>
  Value attribute(int32_t id) {
    Value value{};
    if (get(id, sizeof value) == 0) data.copy(reinterpret_cast<char*>(&value), sizeof value);
    return value;
  }

  // Transport managers and their endpoints, in the context tree.
  int transportObjects() const;

  std::string data;     // of the last ACCEPT, reply or attribute
  std::string reasons;  // the texts in front of the last diagnostic
  const svclayer::BufferPool pool;
  SESMGR_Session* session = nullptr;

 private:
  svclayer::Owned<BUFMGR_Buffer> bufferOf(std::string_view bytes) const;

  SESMGR_Manager* manager_ = nullptr;
};

// Echoes, but for these words. As connect data, a number is a refusal. As a request, "wait" waits
// for a cancel and answers "cancelled", "throw" throws and "large" gives a long reply.
class EchoService {
 public:
  explicit EchoService(net::ListenerSettings settings = {.hosts = {"127.0.0.1"}});

  std::string address(const std::string& host = "127.0.0.1") const;
  void awaitCount(const std::atomic<int>& counter, int count) const;

  std::atomic<size_t> largestRequest = net::Listener::kLargestRequest;
  std::atomic<int> connects = 0, waits = 0, cancels = 0, closes = 0;
  net::Listener listener;
};

// Blanks and line ends are skipped, and text between single quotes stands for itself.
std::string hex(std::string_view digits);

// Throws when the other end keeps it waiting beyond our patience.
class RawPeer {
 public:
  explicit RawPeer(net::Socket socket) : socket_(std::move(socket)) {}
  static RawPeer to(uint16_t port, const std::string& from = "127.0.0.1");

  void write(std::string_view bytes);
  // Fewer at the end of the stream.
  std::string read(size_t count);
  std::string readPacket();
  std::string readRest() { return read(SIZE_MAX); }
  // Ends our direction, and reads the other to its end.
  std::string finish();

 private:
  net::Socket socket_;
};

// Runs the script for each connection, one after the other.
class ScriptedService {
 public:
  explicit ScriptedService(std::function<void(RawPeer&)> script);
  ~ScriptedService();
  std::string address() const { return "127.0.0.1:" + std::to_string(sockets_.port()); }

 private:
  net::ListeningSockets sockets_{{"127.0.0.1"}, 0};
  std::thread thread_;
};

// A program that runs beside the test, with its output in a pipe.
class Program {
 public:
  explicit Program(const std::string& command);
  ~Program();  // ends it
  // The rest of the first line that begins so.
  std::string lineAfter(std::string_view start);
  // Returns when it has gone.
  void kill(int signal);
  void freeze() const;

 private:
  FILE* output_;
  pid_t process_;
};

// Both outputs of a command, and then "status N".
std::string outputOf(const std::string& command);

// The number of the newest record of the Failure that `work` throws, else 0.
template <typename Work>
uint32_t failureOf(Work work) {
  try {
    work();
    return 0;
  } catch (const net::Failure& failure) {
    return failure.records().back().message.number;
  }
}

}  // namespace network
