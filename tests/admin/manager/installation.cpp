// The wire forms here are written apart from both the service's and the tools'.
#include "tests/admin/manager/installation.h"

#include <netinet/in.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/paths.h"
#include "svclayer/events/management.h"

namespace support {
namespace {

using svclayer::AttributeList;

// Starts the real programs on a configuration file in a fresh folder and speaks the service's
// protocol to them. Program spawns a child with pipes, ServiceProcess reads from its first line
// where it listens, and Remote connects to that address. A request is put together in a Body and
// goes out through call or replyTo; its reply is then read field by field, so the order of the
// reads is part of the protocol. Installation owns the folder and the file, and stops both
// services at its end.
std::unique_ptr<BREMDM_Handle> load(const std::string& file) {
  BREMDM_Handle* model = nullptr;
  BREMDM_INI_Open(&model, file.c_str(), nullptr);
  return std::unique_ptr<BREMDM_Handle>(model);
}

// The body of the reply, also of one that reports a failed record.
Body replyTo(Session& session, Verb verb, const Body& request) {
  // A reply with a body counts as answered even when a record in it failed. The records go into
  // the session's warnings, where callers such as admin find the reason. Without a body there is
  // nothing to decode, hence the Refusal.
  const Reply reply = session.send({{verb, request}});
  if (reply.bodies.empty() || reply.bodies[0].empty()) throw Refusal(reply.text);
  session.warnings = reply.records;
  return Body(reply.bodies[0]);
}

// Each level starts with the number of its nodes; a node is its name, its attributes, and then its
// own level in the same form. Below "." the names are joined without the top: "Sessions", then
// "Sessions.7".
void readNodes(Body& reply, const std::string& above, std::map<std::string, std::string>& nodes) {
  for (int32_t left = reply.fullNumber(); left > 0; --left) {
    const std::string name = reply.readText(false);
    // The top node is ".".
    const std::string path = above.empty() ? "." : above == "." ? name : above + '.' + name;
    AttributeList attributes;
    BRADM_Stream_GetAttrList(reply.stream.get(), attributes.address());
    // The entry is made even for a node without attributes, which so shows as an empty text and
    // can be told from a missing node.
    std::string& shown = nodes[path];
    for (const BREM_Attr* each : attributes)
      shown += (shown.empty() ? "" : " ") + std::to_string(each->id) + '=' +
               (each->type == kBREM_TYPE_STRING   ? BREM_Attr_GetString(each)
                : each->type == kBREM_TYPE_DOUBLE ? std::to_string(BREM_Attr_GetDouble(each))
                                                  : std::to_string(BREM_Attr_GetInteger(each)));
    readNodes(reply, path, nodes);
  }
}

}  // namespace

Program::Program(std::vector<std::string> command) {
  if (!command[0].starts_with('/')) command[0] = PROGRAM_FOLDER "/" + command[0];
  std::vector<char*> arguments;
  for (std::string& word : command) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  int in[2], out[2];
  // Close-on-exec keeps these ends out of programs started later. If one of them held the writing
  // end of this input, closing input_ would not end it for this child. The copies made by dup2
  // lack the flag, so the child keeps its three streams.
  if (pipe2(in, O_CLOEXEC) != 0 || pipe2(out, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, in[0], STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&actions, out[1], STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&actions, out[1], STDERR_FILENO);
  const int error =
      posix_spawn(&process_, arguments[0], &actions, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  // The child has its own copies. If out[1] stayed open here, reading output_ would not come to an
  // end when the child does.
  close(in[0]);
  close(out[1]);
  input_ = in[1];
  output_ = out[0];
  if (error) throw std::runtime_error("cannot run " + command[0]);
}

// Killing first keeps wait() from hanging on a child that is frozen or busy. After an earlier
// wait(), process_ is 0 and both calls do nothing.
Program::~Program() {
  signal(SIGKILL);
  wait();
  close(output_);
}

std::string Program::readAll() {
  // The -1 matters because wait() closes input_ again, and by then the old number could belong to
  // another file.
  close(std::exchange(input_, -1));
  std::string output;
  for (char each; read(output_, &each, 1) == 1;) output += each;
  wait();
  return output;
}

std::string Program::readLine() {
  std::string line;
  for (char each; read(output_, &each, 1) == 1 && each != '\n';) line += each;
  return line;
}

std::string Program::ask(const std::string& line) {
  return write(input_, (line + '\n').data(), line.size() + 1) > 0 ? readLine() : "not written";
}

void Program::signal(int number) const {
  // With 0, kill would signal the test's whole process group.
  if (process_) kill(process_, number);
  // Its threads go on for a moment.
  if (process_ && number == SIGSTOP) waitpid(process_, nullptr, WUNTRACED);
}

// Reads the output to its end before reaping, since a child that is blocked on a full pipe would
// not exit. Gives -1 for a child that was ended by a signal, and when it was already waited for.
int Program::wait() {
  int status = -1;
  if (!process_) return status;
  close(input_);
  // A sanitizer's report belongs in the test's output.
  for (char bytes[4096]; const ssize_t count = read(output_, bytes, sizeof bytes);)
    if (count > 0 && std::string_view(bytes, count).find("Sanitizer") != std::string::npos)
      fwrite(bytes, 1, count, stderr);
  waitpid(std::exchange(process_, 0), &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

ServiceProcess::ServiceProcess(const std::string& file, const std::string& name)
    : Program({"lfservice", "-d", file, "-n", name}) {
  // "listening on 4711" gives "localhost:4711". Any other first line is the reason why it didn't
  // start, and becomes the Refusal's text. Program is complete by then, so its destructor still
  // clears up the child.
  const std::string line = readLine(), ready = "listening on ";
  if (!line.starts_with(ready)) throw Refusal(line);
  address = "localhost:" + line.substr(ready.size());
}

TestPassword::TestPassword(const std::string& account, const std::string& password) {
  const std::string module =
      " required " LIBRARY_FOLDER "/libpam_test_accounts.so " + accounts_.path() + '\n';
  accounts_.write(account, "good:" + password);
  services_.write("other", "");
  services_.write("authoslogon", "auth" + module + "account" + module);
}

void TestPassword::whileInForce(const std::function<void()>& start) const {
  // Programs take their environment when they are spawned, so the variables can go as soon as
  // `start` returns. The preloaded wrapper then works on in the children alone.
  const Variables wrapped({{"LD_PRELOAD", SANITIZER_LIBRARY " libpam_wrapper.so"},
                           {"PAM_WRAPPER", "1"},
                           {"PAM_WRAPPER_SERVICE_DIR", services_.path()},
                           {"PAM_WRAPPER_DISABLE_DEEPBIND", "1"},
                           {"UID_WRAPPER_DISABLE_DEEPBIND", "1"}});
  start();
}

std::string freePort() {
  const platform::File holder(socket(AF_INET, SOCK_STREAM, 0), "a socket");
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  // Port 0 lets the system choose, and getsockname tells what it chose.
  socklen_t size = sizeof address;
  if (bind(holder.descriptor(), reinterpret_cast<sockaddr*>(&address), size) != 0 ||
      getsockname(holder.descriptor(), reinterpret_cast<sockaddr*>(&address), &size) != 0)
    throw std::runtime_error("no port is free");
  return std::to_string(ntohs(address.sin_port));
}

Installation::Installation(const std::string& agent, const std::string& local) {
  platform::createFolders(folder.pathOf("data"));
  // The further lines come last in their section, so they may also open sections of their own.
  // Port 0 makes a service choose its port, which is why its address is known only from its
  // output.
  file = folder.write(
      "bremdm.ini",
      "[DataModel]\nVersion=1536\n[Service_0]\nServiceName=Agent\nServiceType=0\n"
      "ServiceConnectInfo=tcp://localhost.0\n" +
          agent + "\n[Service_1]\nServiceName=Local\nServiceConnectInfo=tcp://localhost.0\n" +
          local +
          "\n[DataSource_0]\nServiceName=Local\nDataSourceName=Default\nDataSourceIPType=LFCSV\n"
          "DataSourceIPSchemaPath=data\nDataSourceLogonMethod=Anonymous\nDataSourceIPProperties="
          "secret\n"
          "[Mechanism_0]\nMechanismName=Riddle\nMechanismLocator=libriddle_mechanism.so\n"
          "MechanismInitRoutine=RiddleInit\n");
}

Installation::~Installation() {
  // The file is loaded afresh for each service, as tests change both its content and the path. The
  // results are ignored: a service may have ended long ago.
  const BREV_Event stop{kBREV_STOP_SERVICE};
  for (const char* service : {"Local", "Agent"})
    BRADM_Management_Service(load(file).get(), service, &stop, nullptr);
}

void Installation::lfcla(const std::string& command) const {
  Program tool({"lfcla", "-nologo", "-d", file, command});
  const std::string output = tool.readLine();
  if (tool.wait() != 0) throw Refusal(output);
}

Program Installation::application() const {
  return Program({"watched_application", file + ":Local"});
}

bool Installation::isActive(const char* service) const {
  bool answer = false;
  BRADM_Management_IsServiceActive(load(file).get(), service, &answer, nullptr);
  return answer;
}

std::vector<int32_t> Installation::traced(const std::string& service, const char* filter) const {
  BREVLOG_Log* log = nullptr;
  BREVLOG_Cursor* cursor = nullptr;
  std::vector<BREV_Event> events;
  BREVLOG_Create(&log, folder.pathOf(service + ".trc").c_str(), nullptr, nullptr);
  BREVLOG_Cursor_Create(log, &cursor, nullptr);
  BREVLOG_Cursor_FetchNext(cursor, &events, UINT32_MAX, filter, nullptr);
  BREVLOG_Cursor_Destroy(cursor, nullptr);
  BREVLOG_Close(log, true, nullptr);
  std::vector<int32_t> numbers;
  for (const BREV_Event& event : events) numbers.push_back(event.id);
  return numbers;
}

NetworkClient::NetworkClient() { SESMGR_Create(pool.root(), &sessions, nullptr); }

// NetworkClient is the first base, so that the session manager exists before Session is built on
// it. Protocol and TLS have to be set before connect. The handshake has two items, each made of
// its kind, the size 4 and a value.
Remote::Remote(const std::string& address, int32_t clientType, const net::TlsContext* tls)
    : Session(sessions) {
  SESMGR_Session_Attribute_Set(session, kSESMGR_ATTR_PROTOCOL, &kSESMGR_PROTOCOL_TCP,
                               sizeof kSESMGR_PROTOCOL_TCP, nullptr, nullptr);
  if (tls)
    SESMGR_Session_Attribute_Set(session, kSESMGR_ATTR_TLS_CONTEXT, &tls, sizeof tls, nullptr,
                                 nullptr);
  Body handshake;
  STRM_PutASCIILumenforge(handshake.stream.get());
  handshake.full(2).full(int32_t(HandshakeItem::HighestLevel)).full(4).full(kHighestLevel);
  connect(address,
          handshake.full(int32_t(HandshakeItem::ClientType)).full(4).full(clientType).bytes());
}

std::vector<std::string> Remote::offered(uint32_t id) {
  const BRADM_AdminRecord answer =
      admin(AdminVerb::FindAttributesOfThisConnection, 0, {}, AttributeList().add(id, 1));
  std::vector<std::string> texts;
  for (const BREM_Attr* each : answer.attributes) texts.push_back(BREM_Attr_GetString(each));
  return texts;
}

void Remote::solveRiddle(const std::string& user, const std::string& answer) {
  for (const std::string& token : {user, answer})
    call(Verb::Authenticate, Body().raw("Riddle").numbers(1).binary(token));
}

int32_t Remote::admin(std::span<BRADM_AdminRecord> records) {
  Body request;
  request.handle(records.size());
  for (const BRADM_AdminRecord& record : records)
    request.numbers(record.subVerb)
        .handle(record.entityType)
        .attributes(record.keys)
        .attributes(record.values);
  Body reply = replyTo(*this, Verb::Admin, request);
  const int32_t failing = reply.stream->getUnsigned();
  // The service may answer fewer records than were sent, since it stops at the one that failed;
  // the rest stay as they were. With three records of which the second fails, two are filled in
  // and 2 is returned.
  for (BRADM_AdminRecord& record : records.first(reply.stream->getUnsigned())) {
    record.resultCode = reply.number();
    BRADM_Stream_GetEntityList(reply.stream.get(), record.entities.get());
    BRADM_Stream_GetAttrList(reply.stream.get(), record.attributes.address());
  }
  return failing;
}

BRADM_AdminRecord Remote::admin(AdminVerb subVerb, int32_t type, AttributeList keys,
                                AttributeList values) {
  BRADM_AdminRecord record{subVerb, type, std::move(keys), std::move(values)};
  if (admin({&record, 1}) != 0) throw Refusal(warnings.at(0).text);
  return record;
}

AdminResult Remote::manage(ManagementVerb subVerb, const std::string& service, int32_t event,
                           const AttributeList& attributes) {
  Body request;
  request.handle(1).raw(service).raw("").numbers(event).raw("BRADM_API").numbers(0);
  Body reply = replyTo(*this, Verb::Management, request.attributes(attributes).numbers(subVerb));
  // Two numbers come before the result code and must be read to get to it. A failure that the
  // service reports in the body is returned, not thrown.
  reply.number(), reply.number();
  return AdminResult(reply.number());
}

std::map<std::string, std::string> Remote::tree(const std::string& path) {
  Body reply =
      replyTo(*this, Verb::Monitor, Body().handle(1).numbers(MonitorVerb::ObjectListAll).raw(path));
  reply.number(), reply.number(), reply.number();
  std::map<std::string, std::string> nodes;
  readNodes(reply, "", nodes);
  return nodes;
}

std::vector<BREV_Event> Remote::events(const std::string& service, EventLogVerb subVerb,
                                       uint32_t count, const std::string& filter) {
  Body request;
  request.binary({"", 1}).raw(service).handle(1).numbers(subVerb).handle(count).raw(filter);
  Body reply = call(Verb::QueryEventLog, request);
  reply.number(), reply.stream->getBinary(), reply.readText(false), reply.readText(false);
  reply.number(), reply.number();
  std::vector<BREV_Event> found(reply.stream->getUnsigned());
  for (BREV_Event& event : found) BRADM_Stream_GetEntity(reply.stream.get(), &event);
  return found;
}

bool eventually(const std::function<bool()>& condition) {
  // 3000 turns of 10 ms make at least 30 seconds, and more when the condition itself takes time.
  for (int turn = 0; turn < 3000; ++turn) {
    if (condition()) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return false;
}

}  // namespace support
