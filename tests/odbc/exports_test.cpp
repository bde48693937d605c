// What the driver exports beside ODBC: the lists for dialogs, and the XA switch with its directory
// lookup and the enlistment of connections.
#include <arpa/inet.h>
#include <dlfcn.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <future>
#include <thread>

#include "odbc/client/list_exports.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "platform/transaction_coordinator.h"
#include "tests/odbc/site.h"
#include "tests/odbc/tap.h"

namespace stack {
namespace {

using namespace std::string_literals;
using platform::Library;
using platform::toUtf16;
using testing::ElementsAre;
using testing::Not;

// Calls the driver library directly, without a driver manager. The list functions fill a buffer
// that listOf() turns into one text. The Xa fixture takes the XA switch from its own copy of the
// driver, while a tap scripts the answers to XA verbs and records what was sent; a resource
// manager id has to be opened before other calls with it succeed. Directory starts an LDAP server
// for open strings that name an entry instead of the service itself.
constexpr int kRefused = -3;

// The result and the texts of a list function, as in "1|first|second".
template <typename Function>
std::string listOf(Function function, size_t bytes = 4096) {
  // The question marks make sure that a terminator found below was written by the function.
  std::vector<char16_t> buffer(bytes / 2, u'?');
  std::string all = std::to_string(function(buffer.data(), bytes));
  // The list is a run of zero-terminated texts that ends with an empty one, so a step skips one
  // text and its terminator.
  for (const char16_t* text = buffer.data(); *text; text += std::u16string_view(text).size() + 1)
    all += '|' + platform::toUtf8(text);
  return all;
}

// Section and key names match in either case: [service_1] with servicename yields Zürich.
// [Service_2] has no name and is left out, and so is the name in [DataSource_0].
TEST(Lists, TheyNameServicesAndDataSourcesOrWhatWentWrong) {
  const Site site("", "größe.ini");
  const Library driver = Library::load(kDriver);
  const auto services = [&](const std::string& path) {
    return listOf([&](auto... list) {
      // decltype takes the function's type from its declaration without linking to it; the address
      // comes from the loaded library.
      return driver.find<decltype(getLocalServiceNames)>("getLocalServiceNames")(
          toUtf16(path).c_str(), list...);
    });
  };
  EXPECT_EQ(
      services(site.folder.write(
          "other.ini",
          "[service_1]\nservicename=Zürich\n[Service_2]\nx=1\n[DataSource_0]\nServiceName=no\n")),
      "1|Zürich");
  // A name of 300 characters comes back cut to 255.
  EXPECT_EQ(
      services(site.folder.write("long.ini", "[Service_0]\nServiceName=" + std::string(300, 'x'))),
      "1|" + std::string(255, 'x'));
  EXPECT_EQ(services(site.file), "1|Local");
  // A device that exists is refused like a path that doesn't. The result is then 0, and the list
  // holds a title and the reason.
  for (const char* path : {"/no/such.ini", "/dev/null"})
    EXPECT_EQ(services(path),
              "0|Error getting service names|The service's configuration file cannot be opened.");

  Tap tap;
  const auto sources = [&](const std::string& host, const char16_t* port, size_t bytes = 4096,
                           int usesTls = 0) {
    return listOf(
        [&](auto... list) {
          return driver.find<decltype(getDataSourceNames)>("getDataSourceNames")(
              toUtf16(host).c_str(), port, usesTls, list...);
        },
        bytes);
  };
  EXPECT_EQ(sources(site.file, u"Local"), "1|Default|memory");
  // 22 bytes are 11 UTF-16 units. "Default" and its terminator take 8 and the end of the list 1,
  // so "memory", which needs 7 more, is dropped whole rather than cut.
  EXPECT_EQ(sources(site.file, u"Local", 22), "1|Default");
  // Two units hold no name at all, yet the result still reports success with an empty list.
  EXPECT_EQ(sources(site.file, u"Local", 4), "1");
  EXPECT_THAT(sources(site.file, nullptr),
              HasSubstr("0|Error getting datasources|No Service Name"));
  EXPECT_THAT(sources(site.file, u"Remote"),
              AllOf(HasSubstr("|Tabulon Data File Local Error: "),
                    HasSubstr("driver][Tabulon Data File Local Client]"), HasSubstr("Remote")));
  EXPECT_THAT(sources(site.file, u"Local", 4096, 1), testing::StartsWith("0|"));
}

// The members build on each other: the library is loaded from the driver's path, and xa points to
// what that library hands out. The null initializer of xa runs before the constructor's body, so
// it doesn't wipe the switch that the body fetches.
class Xa : public testing::Test {
 protected:
  Xa() { library.find<platform::GetXaSwitchFunction>("GetXaSwitch")(0, &xa); }

  // Steps through the verbs by their numeric values, which must be contiguous from XaOpen to
  // XaForget. The s suffix matters: it makes a string of one zero byte, where a plain "\0" would
  // convert to an empty one.
  void letSucceed() {
    for (Verb verb = Verb::XaOpen; verb <= Verb::XaForget; verb = Verb(static_cast<int>(verb) + 1))
      tap.bodies[verb] = "\0"s;
  }
  // Tests write the fields with bars for legibility, while the driver expects backspaces between
  // them. The string is taken by value because it is changed here and the entry wants a writable
  // char*.
  int open(std::string fields, int rmid = 1) {
    std::ranges::replace(fields, '|', '\b');
    return xa->xa_open_entry(fields.data(), rmid, 0);
  }
  // Keeps what lies between XaOpen and XaForget in the enum's order, so that verbs of logging on
  // or running queries don't disturb a comparison.
  std::vector<Verb> takeXaVerbs() {
    std::vector<Verb> verbs = tap.take();
    std::erase_if(verbs, [](Verb verb) { return verb < Verb::XaOpen || verb > Verb::XaForget; });
    return verbs;
  }

  const Site site;
  // The password stands in three fields, so a log that masks just one of them still fails the
  // check for it.
  const std::string address = site.file + "|Local|||0|0|joe|sesame||sesame||sesame|||";
  const PrivateDriver driver{"Logging", "Logging", "7"};
  const Library library = Library::load(driver.path);
  platform::XaSwitch* xa = nullptr;
  Tap tap;
};

// Covers an address that would do if the answers were scripted, a settings file that doesn't
// exist, and a string with too few fields. The log must show the user and the masked password with
// the separators kept.
TEST_F(Xa, FailuresAreLoggedWithoutPasswords) {
  EXPECT_EQ(open(address), kRefused);
  EXPECT_EQ(open("/no/such.ini" + address.substr(site.file.size())), kRefused);
  EXPECT_EQ(open("a|b|c|d|0|0|joe|sesame"), kRefused);
  EXPECT_THAT(driver.log(), AllOf(HasSubstr("ODBC XA: XaObject::open"), HasSubstr("joe\b********"),
                                  HasSubstr("MakeCorvantisConnection"),
                                  HasSubstr("Diagnostic nr: 1"), Not(HasSubstr("sesame"))));
  // None of the opens succeeded, so there is nothing to close under this id.
  EXPECT_EQ(xa->xa_close_entry(nullptr, 1, 0), kRefused);
}

// The second open reuses an id that is already open and is refused. The list at the end has a
// single XaStart and a single XaCommit, which proves that the calls refused later sent nothing.
TEST_F(Xa, EveryCallIsOneVerbAndItsCodePassesThrough) {
  letSucceed();
  ASSERT_EQ(open(address), 0);
  EXPECT_EQ(open(address), kRefused);
  // Drops the verbs of opening, so that the list at the end starts with XaStart.
  tap.take();
  platform::XaId id{1, 2, 1, "abc"}, found[2];
  // A code other than 0 has to reach the caller unchanged, here as the answer for a read-only
  // branch.
  tap.bodies[Verb::XaPrepare] = "\3";
  tap.bodies[Verb::XaRecover] = "\1\0\0\0\7\1\1xy"s;
  EXPECT_EQ(xa->xa_start_entry(&id, 1, 0), 0);
  EXPECT_EQ(xa->xa_end_entry(&id, 1, 0), 0);
  EXPECT_EQ(xa->xa_prepare_entry(&id, 1, 0), platform::kXaReadOnly);
  EXPECT_EQ(xa->xa_commit_entry(&id, 1, 0), 0);
  EXPECT_EQ(xa->xa_rollback_entry(&id, 1, 0), 0);
  EXPECT_EQ(xa->xa_forget_entry(&id, 1, 0), 0);
  EXPECT_EQ(xa->xa_recover_entry(found, 2, 1, 0), 1);
  EXPECT_EQ(found[0].formatID, 7);
  EXPECT_EQ(xa->xa_commit_entry(&id, 2, 0), kRefused);
  // XA allows 64 bytes for this part of an id, so the driver must refuse the length before it
  // copies or sends anything.
  id.gtrid_length = 500;
  EXPECT_EQ(xa->xa_start_entry(&id, 1, 0), kRefused);
  EXPECT_EQ(xa->xa_close_entry(nullptr, 1, 0), 0);
  using enum Verb;
  EXPECT_THAT(tap.take(), ElementsAre(XaStart, XaEnd, XaPrepare, XaCommit, XaRollback, XaForget,
                                      XaRecover, XaClose, Logoff));
}

// The open fails on purpose: even then, nothing may keep a hold on the library once the inner
// scope has released it.
TEST(XaAlone, ItsDriverIsUnloadedWhenItIsClosed) {
  const PrivateDriver driver("Logging", "Logging", "0");
  {
    const Library library = Library::load(driver.path);
    platform::XaSwitch* xa = nullptr;
    library.find<platform::GetXaSwitchFunction>("GetXaSwitch")(0, &xa);
    char noFields[] = "";
    EXPECT_EQ(xa->xa_open_entry(noFields, 1, 0), kRefused);
  }
  // RTLD_NOLOAD returns a handle only for a library that is already in memory, so null means that
  // it has gone.
  EXPECT_EQ(dlopen(driver.path.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
}

TEST_F(Xa, AnEnlistedConnectionLendsItsSession) {
  using enum Verb;
  const auto coordinator = platform::TransactionCoordinator::createInProcess();
  const auto refused = coordinator->begin(), accepted = coordinator->begin();
  Connected connection(site.store());
  // The attribute's value is the transaction's address, passed as an integer. No answers are
  // scripted yet, so this enlistment fails, and the same connection must still be able to join
  // another transaction below.
  EXPECT_THAT(connection.set(SQL_ATTR_ENLIST_IN_DTC, reinterpret_cast<SQLULEN>(refused.get())),
              testing::StartsWith("error"));
  letSucceed();
  tap.take();
  ASSERT_EQ(connection.set(SQL_ATTR_ENLIST_IN_DTC, reinterpret_cast<SQLULEN>(accepted.get())), "ok")
      << connection.message();
  EXPECT_THAT(tap.take(), ElementsAre(XaOpen, XaStart));
  // The enlisted session goes on serving ordinary statements.
  EXPECT_EQ(connection.rows("SELECT 1"), "1");
  EXPECT_TRUE(accepted->commit());
  // The verbs are taken after disconnecting, as XaClose belongs to the expected list. The commit
  // comes without an XaPrepare, since this is the transaction's one participant.
  EXPECT_EQ(connection(SQLDisconnect(connection)), "ok");
  EXPECT_THAT(takeXaVerbs(), ElementsAre(XaEnd, XaCommit, XaClose));

  Connected second(site.store());
  const auto aborted = coordinator->begin();
  ASSERT_EQ(second.set(SQL_ATTR_ENLIST_IN_DTC, reinterpret_cast<SQLULEN>(aborted.get())), "ok");
  tap.take();
  // Aborting takes the same path as the commit above, with XaRollback in the place of XaCommit.
  aborted->abort();
  EXPECT_EQ(second(SQLDisconnect(second)), "ok");
  EXPECT_THAT(takeXaVerbs(), ElementsAre(XaEnd, XaRollback, XaClose));
}

// A directory server on a free port of the loopback, with the entries given.
class Directory {
 public:
  // Writes the schema and settings, loads the entries with slapadd while no server has the
  // database open, starts slapd on a free port, and returns once it accepts connections.
  explicit Directory(const std::string& entries) {
    std::string schema = "include /etc/ldap/schema/core.schema\n";
    int number = 0;
    // The attributes get consecutive numbers, from 1.1.2.1.1 to 1.1.2.1.4, and take their syntax
    // from the standard attribute `name`.
    for (const std::string name :
         {"CorvantisHost", "CorvantisPort", "ServerDataSource", "CorvantisEncrypted"})
      schema +=
          "attributetype (1.1.2.1." + std::to_string(++number) + " NAME '" + name + "' SUP name)\n";
    platform::createFolders(folder_.pathOf("db"));
    const std::string settings =
        folder_.write("slapd.conf", schema + "database ldif\nsuffix o=test\ndirectory " +
                                        folder_.pathOf("db") + "\n");
    const std::string add =
        "/usr/sbin/slapadd -f " + settings + " -l " +
        folder_.write("entries", "dn: o=test\nobjectClass: organization\n" + entries);
    EXPECT_EQ(std::system(add.c_str()), 0);

    // Port 0 asks the kernel for a free one. The same variable then supplies the number for
    // slapd's URL and the address for the connection attempts.
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const auto withSocket = [](auto use) {
      const int probe = socket(AF_INET, SOCK_STREAM, 0);
      const bool succeeded = use(probe) == 0;
      close(probe);
      return succeeded;
    };
    EXPECT_TRUE(withSocket([&](int probe) {
      return bind(probe, generic, size) + getsockname(probe, generic, &size);
    }));
    port = std::to_string(ntohs(address.sin_port));
    const std::string url = "ldap://127.0.0.1:" + port;
    // With a -d option slapd stays in the foreground instead of forking, so process_ is the server
    // that the destructor has to kill.
    const char* arguments[] = {"/usr/sbin/slapd", "-d0",  "-f", settings.c_str(), "-h",
                               url.c_str(),       nullptr};
    EXPECT_EQ(posix_spawn(&process_, arguments[0], nullptr, nullptr, const_cast<char**>(arguments),
                          environ),
              0);
    // Up to 1000 tries with pauses of 10 ms give the server about ten seconds to start.
    for (int tries = 0;
         tries < 1000 && !withSocket([&](int probe) { return connect(probe, generic, size); });
         ++tries)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  ~Directory() {
    // The check for a positive id matters, as kill() with 0 would signal the test's own process
    // group. Waiting afterwards reaps the child before its folder is removed.
    if (process_ > 0 && kill(process_, SIGKILL) == 0) waitpid(process_, nullptr, 0);
  }

  std::string port;

 private:
  const platform::TemporaryFolder folder_;
  pid_t process_ = 0;
};

TEST_F(Xa, AnOpenStringFindsItsServiceInADirectory) {
  // The leading blank line ends the entry before it, as LDIF requires.
  const auto entry = [&](const std::string& name, const std::string& attributes) {
    return "\ndn: cn=" + name +
           ",o=test\nobjectClass: device\nobjectClass: extensibleObject\nCorvantisHost: " +
           site.file + '\n' + attributes;
  };
  const std::string rest = "CorvantisPort: Local\nServerDataSource: memory\nCorvantisEncrypted: ";
  const Directory directory(entry("whole", rest + "0\n") + entry("portless", "") +
                            entry("encrypted", rest + "1\n"));
  const auto openEntry = [&](const std::string& name) {
    // Unlike `address`, this string has 1 in its fifth field. It starts with the directory's host
    // and port and carries the entry's name in the fourth field; the service's own address comes
    // from the entry.
    return open("127.0.0.1|" + directory.port + "||cn=" + name + ",o=test|1|0|||||||||");
  };
  letSucceed();
  ASSERT_EQ(openEntry("whole"), 0) << driver.log();
  EXPECT_EQ(xa->xa_close_entry(nullptr, 1, 0), 0);

  for (const auto& [name, text] : {std::pair("absent", "No such object"),
                                   {"portless", "all required attributes"},
                                   {"encrypted", "TLS"}}) {
    // The log keeps growing, so only what this round adds is searched; an earlier failure can't
    // satisfy the check.
    const size_t before = driver.log().size();
    EXPECT_EQ(openEntry(name), kRefused);
    EXPECT_THAT(driver.log().substr(before), HasSubstr(text));
  }
}

// Two opens hang in threads of their own, one on a silent socket and one on a directory whose
// referral leads there. Meanwhile an open of another service has to succeed.
TEST_F(Xa, ADirectoryThatNeverAnswersHoldsUpNobodyElseAndNotForLong) {
  // The kernel accepts in its place.
  const int silent = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  // Listening on an unbound socket makes the kernel choose a port, which getsockname() then
  // reports.
  ASSERT_EQ(listen(silent, 1), 0);
  getsockname(silent, reinterpret_cast<sockaddr*>(&address), &size);
  letSucceed();
  // One directory is silent, and another refers to it.
  const std::string port = std::to_string(ntohs(address.sin_port));
  const Directory referring(
      "\ndn: cn=x,o=test\nobjectClass: referral\nobjectClass: extensibleObject\ncn: x\n"
      "ref: ldap://127.0.0.1:" +
      port + "/cn=x,o=test\n");
  const auto start = std::chrono::steady_clock::now();
  std::future<int> waiting[2];
  for (int i = 0; i < 2; ++i) {
    const std::string& asked = i ? referring.port : port;
    // The ids 2 and 3 leave 1 free for the open that must not wait.
    waiting[i] = std::async(std::launch::async, [this, asked, i] {
      return open("127.0.0.1|" + asked + "||cn=x,o=test|1|0|||||||||", 2 + i);
    });
  }
  pollfd asked{silent, POLLIN, 0};
  // The socket becomes readable once a connection is pending, so from here on at least one open
  // has reached the silent directory.
  ASSERT_EQ(poll(&asked, 1, 60'000), 1);
  EXPECT_EQ(open(this->address, 1), 0);
  EXPECT_EQ(xa->xa_close_entry(nullptr, 1, 0), 0);
  // The first open is still waiting after another was opened and closed, so it can't have held a
  // lock that the other needed.
  EXPECT_EQ(waiting[0].wait_for(std::chrono::seconds(0)), std::future_status::timeout);
  for (std::future<int>& each : waiting) EXPECT_EQ(each.get(), kRefused);
  // The bound covers both waits, which run side by side, and the time that the referral adds.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(18));
  EXPECT_THAT(driver.log(), HasSubstr("Timed out"));
  close(silent);
}

}  // namespace
}  // namespace stack
