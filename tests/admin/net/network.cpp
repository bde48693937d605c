// A client keeps its two error stacks for one call only, so that another thread can cancel.
#include "tests/admin/net/network.h"

#include <signal.h>
#include <sys/wait.h>

#include <utility>

#include "admin/net/session_attributes.h"
#include "admin/net/session_io.h"
#include "admin/net/wire.h"

namespace network {
namespace {

using svclayer::into;
using svclayer::Owned;

void require(bool condition, const char* problem) {
  if (!condition) throw std::runtime_error(problem);
}

// Gives the call two fresh stacks and drains the second from its first record on. Records of other
// modules must come before the session manager's, whose number is the result; their texts are
// joined in `reasons`.
template <typename Call>
int diagnosticOf(Call call, std::string* reasons = nullptr) {
  const auto errors = svclayer::makeErrorStack(), diagnostics = svclayer::makeErrorStack();
  const int result = call(errors.get(), diagnostics.get());
  int diagnostic = 0;
  if (reasons) reasons->clear();
  while (const auto record = svclayer::takeFirstError(diagnostics.get())) {
    // Checked at the start of each turn, so whatever follows the session manager's record throws,
    // be it a second diagnostic or another module's record.
    require(diagnostic == 0, "a record after the diagnostic");
    if (record->Origin == svclayer::kSessionManagerModule)
      diagnostic = record->Id;
    else if (reasons)
      *reasons += net::textOf({record->Origin, record->Id}, record->Params ? record->Params : "");
  }
  require((result != 0) == (diagnostic != 0), "the result and the diagnostic disagree");
  return diagnostic;
}

template <typename Call>
int lastErrorOf(Call call) {
  const auto errors = svclayer::makeErrorStack();
  if (call(errors.get()) == 0) return 0;
  ERRLIB_Error* last;
  require(ERRLIB_ErrorStack_PeekLastError(errors.get(), &last) == 0, "a failure without a record");
  return last->Id;
}

// The factory in EchoService makes these. The counters are kept in the service they share, while
// the lock and the cancel flag belong to one handler.
class Echo : public net::SessionHandler {
 public:
  explicit Echo(EchoService& service) : service_(service) {}

  Admission connect(std::string_view data, const net::Peer& peer) override {
    ++service_.connects;
    // Read at connect time, so a test can change the limit of a running service for the sessions
    // that follow.
    service_.listener.setLargestRequest(peer.sessionNumber, service_.largestRequest);
    // atoi gives 0 for text that is no number, so "hi" is accepted and echoed, while "5" is a
    // refusal with number 5.
    if (const int number = std::atoi(std::string(data).c_str())) return net::Refusal(number);
    return std::string(data);
  }

  std::string request(std::string_view data) override {
    if (data == "throw") throw std::runtime_error("as asked");
    if (data == "large") return std::string(kBeyondSocketBuffers, 'x');
    if (data != "wait") return std::string(data);
    std::unique_lock lock(mutex_);
    // Counted under the lock that cancel() takes: once a test sees the count, a cancel can't set
    // the flag before the wait has begun.
    ++service_.waits;
    return cancelled_.wait_for(lock, kPatience, [&] { return std::exchange(isCancelled_, false); })
               ? "cancelled"
               : "forgotten";
  }

  void cancel() override {
    ++service_.cancels;
    const std::lock_guard lock(mutex_);
    isCancelled_ = true;
    cancelled_.notify_all();
  }

  void closed() override { ++service_.closes; }

 private:
  EchoService& service_;
  std::mutex mutex_;
  std::condition_variable cancelled_;
  bool isCancelled_ = false;
};

}  // namespace

Client::Client(const std::string& address, const char* conversation,
               const std::optional<net::TlsContext>& tls) {
  require(SESMGR_Create(pool.root(), &manager_, nullptr) == 0 &&
              SESMGR_Session_Create(manager_, &session, nullptr) == 0 &&
              (address.empty() || set(kSESMGR_ATTR_CONNECT_ADDRESS, address) == 0) &&
              (!conversation || set(kSESMGR_ATTR_CONVERSATION_TEXT, conversation) == 0) &&
              (!tls || set(kSESMGR_ATTR_TLS_CONTEXT, net::bytesOf(&*tls)) == 0),
          "no session");
}

Client::~Client() {
  SESMGR_Session_Destroy(session, nullptr);
  SESMGR_Destroy(manager_, nullptr);
}

// Leaves kHeadRoom bytes free before the data, so that heads fit in front of it: for "hi" the
// offset is kHeadRoom and the length 2.
Owned<BUFMGR_Buffer> Client::bufferOf(std::string_view bytes) const {
  auto buffer = pool.makeBuffer(net::kHeadRoom + bytes.size());
  buffer->dataOffset = net::kHeadRoom;
  buffer->length = bytes.copy(reinterpret_cast<char*>(buffer->data) + net::kHeadRoom, bytes.size());
  return buffer;
}

int Client::connect(std::string_view request, int32_t seconds) {
  const auto buffer = bufferOf(request);
  BUFMGR_Buffer* packet = buffer.get();
  const int diagnostic = diagnosticOf(
      [&](auto... stacks) { return SESMGR_Session_Connect(session, &packet, seconds, stacks...); },
      &reasons);
  require(packet == buffer.get(), "the buffer is no longer ours");
  data = net::dataOf(*buffer);
  return diagnostic;
}

// release() hands the buffer over to the session, so it isn't freed here, even when the send
// fails.
int Client::send(std::string_view request) {
  return diagnosticOf([&](auto... stacks) {
    return SESMGR_Session_Send(session, bufferOf(request).release(), true, stacks...);
  });
}

int Client::receive() {
  Owned<BUFMGR_Buffer> reply;
  const int diagnostic = diagnosticOf(
      [&](auto... stacks) { return SESMGR_Session_Recv(session, into(reply), stacks...); });
  // Without a reply the old data is wiped, so that it can't pass for a new answer.
  data = reply ? net::dataOf(*reply) : "";
  return diagnostic;
}

int Client::exchange(std::string_view request) {
  const int diagnostic = send(request);
  return diagnostic ? diagnostic : receive();
}

int Client::cancel() {
  return diagnosticOf([&](auto... stacks) { return SESMGR_Session_Cancel(session, 0, stacks...); });
}

int Client::disconnect() {
  return diagnosticOf(
      [&](auto... stacks) { return SESMGR_Session_Disconnect(session, stacks...); });
}

int Client::set(int32_t id, std::string_view value) {
  return lastErrorOf([&](ERRLIB_ErrorStack* errors) {
    return SESMGR_Session_Attribute_Set(session, id, value.data(), value.size(), errors, nullptr);
  });
}

int Client::get(int32_t id, uint32_t size) {
  uint32_t length = 0;
  data.assign(size, 0);
  const int error = lastErrorOf([&](ERRLIB_ErrorStack* errors) {
    return SESMGR_Session_Attribute_Get(session, id, data.data(), size, &length, errors, nullptr);
  });
  data.resize(length);
  return error;
}

// No transport manager below the session manager counts as 0; a manager with one endpoint gives 2.
int Client::transportObjects() const {
  CNTXT_Context *manager, *transport;
  CNTXT_LookForChildCntxtType(pool.root(), net::ContextNode::kSessionManager, &manager, nullptr,
                              nullptr);
  if (CNTXT_LookForChildCntxtType(manager, net::ContextNode::kTransportManager, &transport, nullptr,
                                  nullptr) != svclayer::kOk)
    return 0;
  uint32_t endpoints = 0;
  CNTXT_CountAllInstances(transport, &endpoints, nullptr);
  return 1 + endpoints;
}

// The listener is the last member, so the counters its handlers use exist before it and are
// destroyed after it. The factory holds `this`, so the service must stay where it is.
EchoService::EchoService(net::ListenerSettings settings)
    : listener(std::move(settings), [this] { return std::make_unique<Echo>(*this); }) {
  listener.start();
}

std::string EchoService::address(const std::string& host) const {
  return host + ":" + std::to_string(listener.port());
}

void EchoService::awaitCount(const std::atomic<int>& counter, int count) const {
  for (const auto deadline = net::Deadline::in(kPatience); counter < count;) {
    require(!deadline.hasPassed(), "the service never got there");
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

// "'hi' 0D" gives the bytes 68 69 0D. Digits must come in pairs, and a quote needs its partner.
std::string hex(std::string_view digits) {
  std::string bytes;
  for (size_t i = 0; i < digits.size(); ++i) {
    if (digits[i] == '\'') {
      while (digits[++i] != '\'') bytes += digits[i];
    } else if (!std::isspace(digits[i])) {
      bytes += static_cast<char>(std::stoi(std::string(digits.substr(i++, 2)), nullptr, 16));
    }
  }
  return bytes;
}

RawPeer RawPeer::to(uint16_t port, const std::string& from) {
  const auto local = net::resolve({from, "0"}).front();
  const auto peer = net::resolve({"127.0.0.1", std::to_string(port)}).front();
  net::Socket socket = net::Socket::create(AF_INET);
  require((from == "127.0.0.1" || bind(socket.descriptor(), local.get(), local.length) == 0) &&
              connect(socket.descriptor(), peer.get(), peer.length) == 0,
          "no connection");
  net::GNSKT_TCPNoDelay_Set(socket.descriptor(), true);
  return RawPeer(std::move(socket));
}

// Only a time-out throws: a peer may close the connection on a damaged packet before it has read
// everything.
void RawPeer::write(std::string_view bytes) {
  require(socket_.send(bytes, {}, net::Deadline::in(kPatience)).outcome != net::Transfer::kTimedOut,
          "the peer doesn't read");
}

std::string RawPeer::read(size_t count) {
  std::string bytes;
  char piece[4096];
  while (bytes.size() < count) {
    // Never asks for more than is missing, so what follows stays in the socket for the next read.
    // Each piece gets a new deadline.
    const net::Transfer transfer = socket_.receive(
        {piece, std::min(sizeof piece, count - bytes.size())}, net::Deadline::in(kPatience));
    require(transfer.outcome != net::Transfer::kTimedOut, "the peer hangs");
    if (transfer.outcome != net::Transfer::kDone) break;
    bytes.append(piece, transfer.count);
  }
  return bytes;
}

// In both framings the head is 12 bytes, and its last 4 count what follows: 00000029 means 41
// more.
std::string RawPeer::readPacket() {
  const std::string start = read(8), length = read(4);
  if (length.size() < 4) return start + length;
  return start + length +
         read(net::WireReader(length, net::PacketError::kTooShort).number<uint32_t>());
}

std::string RawPeer::finish() {
  // Shutting one direction lets the other end see the end of the stream while its answer can still
  // be read.
  shutdown(socket_.descriptor(), SHUT_WR);
  return readRest();
}

ScriptedService::ScriptedService(std::function<void(RawPeer&)> script)
    : thread_([this, script] {
        // The script runs on this thread, and the connection closes when it returns, unless it has
        // moved the peer away.
        sockets_.acceptAll([&](net::Socket socket) {
          RawPeer peer(std::move(socket));
          script(peer);
        });
      }) {}

ScriptedService::~ScriptedService() {
  // Closing the sockets ends acceptAll; without that the join would wait for ever.
  sockets_.close();
  thread_.join();
}

// The shell prints its own process number and is then replaced by the command through exec, so
// signals reach the command itself.
Program::Program(const std::string& command)
    : output_(popen(("echo process $$; exec " + command + " 2>&1").c_str(), "re")),
      process_(std::stoi(lineAfter("process "))) {}

Program::~Program() {
  kill(SIGTERM);
  pclose(output_);
}

void Program::freeze() const {
  ::kill(process_, SIGSTOP);
  waitpid(process_, nullptr, WUNTRACED);
}

void Program::kill(int signal) {
  ::kill(process_, signal);
  // The pipe ends when the last process that holds it has gone. Ours isn't reaped before pclose,
  // so its number can't yet belong to another when the destructor signals it again.
  while (std::fgetc(output_) != EOF) {
  }
}

std::string Program::lineAfter(std::string_view start) {
  // Lines that don't match are used up, so look for them in the order they are printed. The last
  // character, the line end, is cut off.
  for (char line[512]; std::fgets(line, sizeof line, output_);)
    if (const std::string_view text = line; text.starts_with(start))
      return std::string(text.substr(start.size(), text.size() - start.size() - 1));
  throw std::runtime_error("the program never said " + std::string(start));
}

std::string outputOf(const std::string& command) {
  FILE* pipe = popen(("(" + command + ") 2>&1").c_str(), "re");
  std::string output;
  for (int byte; (byte = std::fgetc(pipe)) != EOF;) output += static_cast<char>(byte);
  return output + "status " + std::to_string(WEXITSTATUS(pclose(pipe)));
}

}  // namespace network
