// Shows the network stack from outside: one end answers every request with the same bytes, and the
// other sends its standard input as one request and prints the reply.
#include <signal.h>
#include <unistd.h>

#include <charconv>
#include <cstdio>
#include <cstring>
#include <map>

#include "admin/net/listener.h"
#include "svclayer/protocol/session.h"
#include "svclayer/runtime/buffer_pool.h"

namespace {

using Arguments = std::vector<std::string>;
using svclayer::into;
using svclayer::Owned;

constexpr char kUsage[] =
    "usage: sessionecho serve PORT [CERT KEY]\n"
    "       sessionecho call HOST:PORT [--conversation TEXT] [--timeout SECONDS]"
    " [--tls TRUSTED.pem]\n";
constexpr int kUsageStatus = 2;
constexpr size_t kLargestRequest = 64 * 1024 * 1024;

struct BadUsage {};
// The reasons are on the error stacks.
struct CallFailed {};

template <typename Number>
Number numberIn(std::string_view text) {
  Number number;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  if (error != std::errc() || end != text.end()) throw BadUsage();
  return number;
}

// Sends back both the connect data and each request unchanged, so the caller can compare what it
// gets with what it sent.
class Echo : public net::SessionHandler {
 public:
  explicit Echo(net::Listener& listener) : listener_(listener) {}

  Admission connect(std::string_view data, const net::Peer& peer) override {
    // The limit is set for this session alone, by its number, and before its first request
    // arrives.
    listener_.setLargestRequest(peer.sessionNumber, kLargestRequest);
    return std::string(data);
  }
  std::string request(std::string_view data) override { return std::string(data); }

 private:
  net::Listener& listener_;
};

// Until SIGTERM or SIGINT.
void serve(const Arguments& arguments) {
  // A certificate is of no use without its key, so the two come together or not at all.
  if (arguments.size() != 1 && arguments.size() != 3) throw BadUsage();
  net::ListenerSettings settings{.hosts = {"localhost"}, .port = numberIn<uint16_t>(arguments[0])};
  if (arguments.size() == 3) settings.tls = net::TlsContext::forServer(arguments[1], arguments[2]);

  sigset_t endings;
  sigemptyset(&endings);
  sigaddset(&endings, SIGTERM);
  sigaddset(&endings, SIGINT);
  // This must come before the listener starts: threads inherit the mask, and in a thread without
  // it a signal would end the process at once. sigwait also needs the signals to be blocked.
  pthread_sigmask(SIG_BLOCK, &endings, nullptr);

  // The lambda refers to a listener that is still being constructed. That works because it touches
  // the listener only when it is called to make a handler.
  net::Listener listener(settings, [&] { return std::make_unique<Echo>(listener); });
  listener.start();
  std::printf("listening on %d\n", listener.port());
  // Standard output is fully buffered when it goes to a pipe, so without the flush a waiting
  // script would not see the port before the server ends.
  std::fflush(stdout);
  int ending;
  sigwait(&endings, &ending);
}

// Places the whole input behind `headRoom` free bytes, which are the session's header size. With a
// head room of 80 and 5 bytes of input, the buffer has 85 bytes, the offset is 80 and the length
// is 5.
Owned<BUFMGR_Buffer> readRequest(const svclayer::BufferPool& pool, uint32_t headRoom) {
  std::string input;
  char piece[65536];
  while (const size_t count = std::fread(piece, 1, sizeof piece, stdin)) input.append(piece, count);
  // fread returns 0 both at the end and on an error, and only ferror tells them apart. Otherwise a
  // truncated request would be sent.
  if (std::ferror(stdin)) throw std::runtime_error("cannot read the standard input");
  if (input.size() > INT32_MAX) throw std::runtime_error("the request is too large");
  Owned<BUFMGR_Buffer> request = pool.makeBuffer(headRoom + input.size());
  request->dataOffset = headRoom;
  request->length = input.copy(reinterpret_cast<char*>(request->data) + headRoom, input.size());
  return request;
}

void call(const Arguments& arguments, ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* diagnostics) {
  // The address and pairs of name and value make an odd count. This also refuses an empty list, so
  // arguments[0] exists below.
  if (arguments.size() % 2 != 1) throw BadUsage();
  // The keys are the only names allowed, and an empty value means that the option was not given.
  // If an option is repeated, the last value counts.
  std::map<std::string, std::optional<std::string>> options = {
      {"--conversation", {}}, {"--timeout", {}}, {"--tls", {}}};
  for (size_t i = 1; i < arguments.size(); i += 2) {
    if (!options.contains(arguments[i])) throw BadUsage();
    options[arguments[i]] = arguments[i + 1];
  }
  const auto& timeOut = options["--timeout"];
  const int32_t seconds = timeOut ? numberIn<int32_t>(*timeOut) : kSESMGR_NO_TIME_LIMIT;

  const auto check = [](int result) {
    if (result != 0) throw CallFailed();
  };
  // The order of these declarations matters, for they are destroyed in reverse: the buffers
  // further down first, then the session, its manager and at last the pool that the manager was
  // created on.
  const svclayer::BufferPool pool;
  std::unique_ptr<SESMGR_Manager, void (*)(SESMGR_Manager*)> manager(
      nullptr, [](SESMGR_Manager* ended) { SESMGR_Destroy(ended, nullptr); });
  std::unique_ptr<SESMGR_Session, void (*)(SESMGR_Session*)> owner(
      nullptr, [](SESMGR_Session* ended) { SESMGR_Session_Destroy(ended, nullptr); });
  check(SESMGR_Create(pool.root(), into(manager), errors));
  check(SESMGR_Session_Create(manager.get(), into(owner), errors));
  SESMGR_Session* session = owner.get();

  // The size is in bytes and, for texts, includes the closing zero, hence the + 1 in those calls.
  const auto set = [&](SESMGR_AttributeId id, const void* value, size_t size) {
    check(SESMGR_Session_Attribute_Set(session, id, value, size, errors, diagnostics));
  };
  set(kSESMGR_ATTR_PROTOCOL, &kSESMGR_PROTOCOL_TCP, sizeof kSESMGR_PROTOCOL_TCP);
  set(kSESMGR_ATTR_CONNECT_ADDRESS, arguments[0].c_str(), arguments[0].size() + 1);
  if (const auto& text = options["--conversation"])
    set(kSESMGR_ATTR_CONVERSATION_TEXT, text->c_str(), text->size() + 1);
  if (const auto& trusted = options["--tls"]) {
    const net::TlsContext context = net::TlsContext::forClient(*trusted), *handle = &context;
    set(kSESMGR_ATTR_TLS_CONTEXT, &handle, sizeof handle);
  }
  // The session has to be asked before the input is read, because this size decides where the
  // request's bytes start in the buffer.
  uint32_t headRoom;
  check(SESMGR_Session_Attribute_Get(session, kSESMGR_ATTR_HEADER_SIZE, &headRoom, sizeof headRoom,
                                     nullptr, errors, diagnostics));

  Owned<BUFMGR_Buffer> acceptData, reply;
  check(SESMGR_Session_Connect(session, into(acceptData), seconds, errors, diagnostics));
  // release() gives the buffer away, so this function must neither use nor free it afterwards.
  check(SESMGR_Session_Send(session, readRequest(pool, headRoom).release(), true, errors,
                            diagnostics));
  check(SESMGR_Session_Recv(session, into(reply), errors, diagnostics));
  // The reply's bytes start at its offset, not at the start of the buffer. The flush belongs to
  // the test, since a failed write may show only there.
  if (std::fwrite(reply->data + reply->dataOffset, 1, reply->length, stdout) != reply->length ||
      std::fflush(stdout) != 0)
    throw std::runtime_error("cannot write the standard output");
  check(SESMGR_Session_Disconnect(session, errors, diagnostics));
}

// Returns whether the stack had a record.
bool print(ERRLIB_ErrorStack* stack) {
  bool hadRecord = false;
  // Taking a record removes it from the stack, so the loop ends when the stack is empty, and
  // printing the same stack again would show nothing.
  while (const auto error = svclayer::takeFirstError(stack)) {
    const std::string text =
        net::textOf({error->Origin, error->Id}, error->Params ? error->Params : "");
    std::fprintf(stderr, "%d %s\n", error->Id, text.c_str());
    hadRecord = true;
  }
  return hadRecord;
}

}  // namespace

int main(int count, char** words) {
  // The stacks are made outside the try block because the handlers and the printing at the end
  // still need them, when everything that call created is already gone.
  const auto errors = svclayer::makeErrorStack(), diagnostics = svclayer::makeErrorStack();
  try {
    // This protects words[1], and it also keeps words + 2 from lying behind the end of the list.
    if (count < 2) throw BadUsage();
    const std::string_view command = words[1];
    const Arguments arguments(words + 2, words + count);
    if (command == "serve")
      serve(arguments);
    else if (command == "call")
      call(arguments, errors.get(), diagnostics.get());
    else
      throw BadUsage();
    return EXIT_SUCCESS;
  } catch (const BadUsage&) {
    std::fputs(kUsage, stderr);
    return kUsageStatus;
  } catch (const net::Failure& failure) {
    // The failure is turned into records on the same stacks that the session calls fill, so both
    // kinds of failure are printed in one way below.
    failure.report(errors.get(), diagnostics.get());
  } catch (const CallFailed&) {
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
  }
  // What fails before there is a peer has no diagnostic.
  if (!print(diagnostics.get())) print(errors.get());
  return EXIT_FAILURE;
}
