// The road of the session is the driver's own, without its ODBC half.
#include "tests/service/auth/clients.h"

#include <pwd.h>
#include <sys/stat.h>

#include <sstream>
#include <thread>

#include "odbc/client/middleware/administration.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/runtime/context_tree.h"
#include "tests/support/driver/application.h"

namespace support {
namespace {

using svclayer::into;

constexpr VGSS_MechRow integrated(const char* name) {
  return {name,
          "SSPI",
          name,
          VGSS_LOAD_LIBRARY,
          nullptr,
          LIBRARY_FOLDER "/libauthsspi.so",
          "CVGSS_Sspi_Init"};
}
constexpr VGSS_MechRow byPassword(const char* name) {
  return {name,
          "OSLogon",
          "",
          VGSS_LOAD_LIBRARY,
          nullptr,
          LIBRARY_FOLDER "/libauthoslogon.so",
          "CVGSS_OSLogon_Init"};
}
// The rows serve both ends: startClient writes them into the client's settings, and mechanismTable
// hands them to the security layer for Peer. A mechanism added here reaches both.
constexpr VGSS_MechRow kMechanisms[] = {
    {"Anonymous", "Anonymous", "", VGSS_LOAD_LIBRARY, nullptr, LIBRARY_FOLDER "/libauthanon32.so",
     "CVGSS_Anonymous_Init"},
    integrated("Kerberos"),
    integrated("Negotiate"),
    integrated("NTLM"),
    byPassword("OSLogon(Uid,Pwd)"),
    byPassword("OSLogon(Uid,Pwd,Npwd)"),
    byPassword("OSLogon(Huid,Hpwd)"),
    byPassword("OSLogon(Huid,Hpwd,Npwd)"),
    byPassword("OSLogon(Other)")};

// Keys are matched exactly, and at() throws for one that is not listed, so tests on the session's
// road must write these keywords in capitals.
const std::map<std::string, uint32_t> kAttributeOfKeyword = {
    {"UID", kBRSEC_ATTRIB_UID},     {"PWD", kBRSEC_ATTRIB_PWD},
    {"HUID", kBRSEC_ATTRIB_HUID},   {"HPWD", kBRSEC_ATTRIB_HPWD},
    {"NPWD", kBRSEC_ATTRIB_NEWPWD}, {"DRIVER", kBRSEC_ATTRIB_DRIVERNAME}};

// The order matters: dropping the table again lets the next logon to the same site create it
// afresh.
constexpr const char* kStatements[] = {"CREATE TABLE t (id INTEGER)", "DROP TABLE t"};

// Made before any test forks.
const platform::TemporaryFolder clientFolder;

// For the Kerberos row, list gets "Kerberos=" and sections gets a "[Kerberos]" block with its
// provider, library and init routine. The names must stand directly under [VGSS], so list goes
// before sections; the other way round they would fall into the last mechanism's section.
void startClient() {
  std::string list, sections;
  for (const VGSS_MechRow& row : kMechanisms) {
    const std::string name = row.name;
    list += name + "=\n";
    sections += "[" + name + "]\nVGSSMechanismName=" + name + "\nVGSSProvider=" + row.providerName +
                "\nproviderMechanismName=" + row.providerMechanism +
                "\nsharedObject=" + row.locator +
                "\nsharedObjectInitialization=" + row.initRoutine + "\n";
  }
  const std::string settings =
      "[Logging]\nLogging=7\n[LDAP]\nSharedObject=none\n[VGSS]\n" + list + sections;
  odbc::middleware::CQInit(
      {svclayer::kMessageLibrary, clientFolder.path(), clientFolder.write("client.ini", settings)});
}

// Reads up to '=' for the key and up to ';' for the value, so "UID=ada;PWD=a=b" gives ada and a=b,
// and a value cannot hold a semicolon. value is cleared because getline leaves it as it was once
// the text has ended, as after a last key without '='.
AttributeList attributesOf(const std::string& keywords) {
  AttributeList attributes;
  std::istringstream pairs(keywords);
  for (std::string key, value; getline(pairs, key, '='); value.clear()) {
    getline(pairs, value, ';');
    attributes.add(kAttributeOfKeyword.at(key), value);
  }
  return attributes;
}

// A step runs only if those before it succeeded, but the texts gathered so far are returned either
// way, so a result can be "ok | ..." as well as "refused | ...". CQTerm ends what startClient
// began, so each call has a client of its own.
std::string throughSession(const Site& site, const std::string& keywords, VGSS_Prompt prompt) {
  using namespace odbc::middleware;
  startClient();
  Handle connection, logon = 0;
  CQAllocConnect(&connection);
  std::string texts;
  // Reads the diagnostics whatever the status, since a success may carry information too. Records
  // count from 1 until one cannot be had. The handles are captured by reference because CQLogon
  // fills in logon only later.
  const auto passes = [&](Status status, ContextType kind = ContextType::Connection) {
    const Handle handle = kind == ContextType::Logon ? logon : connection;
    CCDiagOf<std::string> record;
    for (uint32_t number = 1;
         CQGetDiagnostic(handle, kind, number, &record, nullptr) == Status::Success; ++number)
      texts += " | " + record.text;
    return succeeded(status);
  };

  CCProvideItem items[] = {CCProvideItem::ofText(kCVP_PID_HOST, site.folder.pathOf("bremdm.ini")),
                           CCProvideItem::ofText(kCVP_PID_PORT, "Local"),
                           CCProvideItem::ofText(kCVP_PID_APPLICATIONNAME, "test"),
                           CCProvideItem::ofInteger(kCVP_PID_CLIENTTYPE, 1),
                           CCProvideItem::ofInteger(kCVP_PID_SDKSIGNATURE, 1)};
  CCAdminRecord offer{AdminVerb::FindAttributesOfThisConnection};
  offer.values.add(kBREM_ATTRIB_ATTRIBUTEID, kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS)
      .add(kBREM_ATTRIB_ATTRIBUTEID, kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL);
  bool isIn = passes(CQProvide(connection, ContextType::Connection, Direction::Set, items)) &&
              passes(CQDoConnect(connection)) && passes(CQAdmin(connection, {&offer, 1}, nullptr));

  AttributeList attributes = attributesOf(keywords);
  // What the service answered about its methods and principal joins the caller's credentials in
  // the one list that CQAuthenticate and CQLogon share.
  for (const BREM_Attr* each : offer.attributes) attributes.add(each);
  isIn = isIn && passes(CQAuthenticate(connection, prompt, attributes)) &&
         passes(CQLogon(connection, attributes, &logon)) &&
         passes(CQImmediate(logon, kStatements, {}, nullptr, nullptr), ContextType::Logon);
  if (logon) CQLogoff(logon);
  CQDisconnect(connection);
  CQTerm();
  return (isIn ? "ok" : "refused") + texts;
}

// The driver takes its settings from beside itself, so it takes a copy to switch its log on.
std::string loggingDriver() {
  const auto built = [](const char* name) { return platform::joinPath(LIBRARY_FOLDER, name); };
  const std::string driver = clientFolder.pathOf("libodbcdriver.so");
  // The driver is written last, so its being there means that the links and the settings are there
  // too.
  if (platform::isFile(driver)) return driver;
  for (const char* name : {"libauthanon32.so", "libauthoslogon.so", "libauthsspi.so"})
    EXPECT_EQ(symlink(built(name).c_str(), clientFolder.pathOf(name).c_str()), 0);
  clientFolder.write("libodbcdriver.ini",
                     platform::editIniText(platform::readFile(built("libodbcdriver.ini")),
                                           "Logging", "Logging", "7"));
  return clientFolder.write("libodbcdriver.so", platform::readFile(built("libodbcdriver.so")));
}

std::string throughDriverManager(const Site& site, const std::string& keywords,
                                 VGSS_Prompt prompt) {
  using namespace testdriver;
  setenv("ODBCSYSINI", clientFolder.path().c_str(), 1);
  Connection connection{Connection::Later()};
  Wide text("DRIVER=" + loggingDriver() + ";Host=" + site.folder.pathOf("bremdm.ini") +
            ";Port=Local;" + keywords);
  // Any prompt but VGSS_PROMPT_NEVER becomes SQL_DRIVER_COMPLETE, so this road cannot tell a
  // forced dialog from one that is shown if needed.
  const SQLUSMALLINT completion =
      prompt == VGSS_PROMPT_NEVER ? SQL_DRIVER_NOPROMPT : SQL_DRIVER_COMPLETE;
  const SQLRETURN result =
      SQLDriverConnectW(connection, nullptr, text, SQL_NTS, nullptr, 0, nullptr, completion);
  std::string outcome = SQL_SUCCEEDED(result) ? "ok" : "refused";
  for (int record = 1; !connection.message(record).empty(); ++record)
    outcome += " | " + connection.message(record);
  if (SQL_SUCCEEDED(result))
    for (const char* sql : kStatements)
      if (Statement statement(connection); statement.run(sql) != "ok") return statement.message();
  return outcome;
}

// A new file belongs to the effective user of the thread that creates it. The name must be new to
// the folder, as writing to an existing file leaves its owner unchanged.
uid_t ownerOfNewFile(const platform::TemporaryFolder& folder, const char* name) {
  struct stat facts;
  stat(folder.write(name, "").c_str(), &facts);
  return facts.st_uid;
}

}  // namespace

std::string logOn(Road road, const Site& site, const std::string& keywords, VGSS_Prompt prompt) {
  return road == Road::kSession ? throughSession(site, keywords, prompt)
                                : throughDriverManager(site, keywords, prompt);
}

std::string clientLogs() { return platform::readFile(clientFolder.pathOf("cvxxxxxx.log")); }

VGSS_MechTable* mechanismTable() {
  static CNTXT_Context* root;
  static VGSS_MechTable* table;
  if (!root && CNTXT_Init(&root, true, nullptr) == svclayer::kOk)
    VGSS_MechTable_Create(root, kMechanisms, std::size(kMechanisms), &table, nullptr);
  return table;
}

Peer::Peer(const char* mechanism, const AttributeList& attributes) {
  EXPECT_EQ(VGSS_Create(mechanismTable(), mechanism, into(context_), &minor), VGSS_S_COMPLETE);
  VGSS_SetContextAttributes(*this, attributes.get(), &minor);
}

// takeOutput reads output and length whatever the status, so a module has to set both even when it
// fails.
uint32_t Peer::initiate(std::string& token, const char* target) {
  void* output;
  uint32_t length;
  const uint32_t status = VGSS_InitContext(*this, nullptr, target, VGSS_PROMPT_NEVER, token.size(),
                                           token.data(), &length, &output, &minor);
  takeOutput(token, output, length);
  return status;
}

uint32_t Peer::accept(std::string& token, const char* principal) {
  // Exactly as large as the token, so that a sanitizer sees a read beyond it.
  const std::vector<char> input(token.begin(), token.end());
  void* output;
  uint32_t length;
  const uint32_t status =
      VGSS_AcceptContext(*this, principal, input.size(), input.data(), &length, &output, &minor);
  takeOutput(token, output, length);
  return status;
}

void Peer::takeOutput(std::string& token, const void* output, uint32_t length) {
  // The copy comes first because the output belongs to the context and is released by the next
  // call. A separate status variable keeps minor as the step left it, for textOf to explain.
  token = std::string_view(static_cast<const char*>(output), length);
  uint32_t unused;
  VGSS_FreeContextData(*this, &unused);
}

std::string Peer::userName(uint32_t bufferSize) {
  std::vector<char> name(bufferSize);
  VGSS_InquireContext(*this, name.data(), bufferSize, VGSS_USER_NAME, &minor);
  return name.data();
}

// Explains the status together with minor, which later calls overwrite, so ask right after the
// step in question. In textOf(accept(token)) the step runs first, and its minor is the one shown.
std::string Peer::textOf(uint32_t status, uint32_t bufferSize) {
  const svclayer::Owned<MSGWICU_Handle> messages(MSGWICU_Create(nullptr));
  MSGWICU_Init(messages.get(), svclayer::kMessageLibrary, "ccore", nullptr);
  std::vector<char16_t> text(bufferSize);
  // The size is in bytes: 512 characters are 1024.
  VGSS_DisplayStatus(*this, messages.get(), "en", status, minor, text.data(),
                     bufferSize * sizeof(char16_t));
  return platform::toUtf8(text.data());
}

void expectImpersonation(Peer& service, const char* account, const char* refusal) {
  // Taken before the impersonation, which changes the effective user. The account must exist, as
  // the result of getpwnam is used at once.
  const uid_t self = geteuid(), other = getpwnam(account)->pw_uid;
  const int groupCount = getgroups(0, nullptr);
  const platform::TemporaryFolder folder;
  chmod(folder.path().c_str(), 0777);
  const uint32_t status = VGSS_ImpersonateUser(service, &service.minor);
  // Root may become anyone and a user may become itself; any other process must be refused.
  if (self == 0 || self == other) {
    EXPECT_EQ(status, VGSS_S_COMPLETE);
    EXPECT_EQ(ownerOfNewFile(folder, "during"), other);
    EXPECT_EQ(VGSS_RevertToSelf(service, &service.minor), VGSS_S_COMPLETE);
    // Nor does it touch any thread but its own.
    std::thread([&] { VGSS_ImpersonateUser(service, &service.minor); }).join();
  } else {
    EXPECT_THAT(service.textOf(status), HasSubstr(refusal));
  }
  // Holds in each case: after the revert, after another thread has impersonated without reverting,
  // and after a refusal.
  EXPECT_EQ(ownerOfNewFile(folder, "after"), self);
  EXPECT_EQ(getgroups(0, nullptr), groupCount);
}

}  // namespace support
