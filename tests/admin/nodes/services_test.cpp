// The nodes of running services, against a real agent: starting and stopping, the monitor, and
// what happens when a service dies under them.
#include <QtCore/qtestsupport_core.h>
#include <dlfcn.h>
#include <netdb.h>
#include <signal.h>
#include <unistd.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QFileDialog>
#include <QHeaderView>
#include <QLineEdit>
#include <QSlider>
#include <QTableView>
#include <QTreeWidget>
#include <list>

#include "platform/accounts.h"
#include "platform/paths.h"
#include "svclayer/events/shared_monitor.h"
#include "tests/admin/net/authority.h"
#include "tests/admin/nodes/fixture.h"

// The resolver of this program and the snap-in in it: every IPv6 address has this name, if any, and
// no question about one leaves the machine. A name server may be slow, so the window's thread must
// not ask it.
static const char* nameOfIPv6 = nullptr;
// The test reads this count and the flag below only after the name has reached the rows, when the
// lookup that writes them is over.
static int namesAskedOfIPv6 = 0;
static bool hasWindowAsked = false;
// Atomic because the test's thread clears it while the thread that looks up a name is spinning on
// it.
static std::atomic<bool> isNameServerDead = false;
// With C linkage and default visibility this definition comes before the one of the C library when
// the dynamic linker resolves the name, so calls from the snap-in land here too.
extern "C" [[gnu::visibility("default")]] int getnameinfo(const sockaddr* address, socklen_t size,
                                                          char* host, socklen_t hostSize,
                                                          char* port, socklen_t portSize,
                                                          int flags) {
  // Only a question that insists on a name is answered here. Turning an address into digits, and
  // everything about IPv4, goes on to the real function.
  if (address->sa_family == AF_INET6 && (flags & NI_NAMEREQD)) {
    if (!nameOfIPv6) return EAI_NONAME;
    ++namesAskedOfIPv6;
    // On Linux the two numbers are equal on the main thread alone, which is the window's. The flag
    // is never cleared, so one such call is enough to fail the test that reads it.
    hasWindowAsked |= getpid() == gettid();
    while (isNameServerDead) usleep(1000);
    std::snprintf(host, hostSize, "%s", nameOfIPv6);
    return 0;
  }
  // RTLD_NEXT skips this definition and finds the next one in the search order. A plain call by
  // name would come back here without end.
  const auto real = reinterpret_cast<decltype(&getnameinfo)>(dlsym(RTLD_NEXT, "getnameinfo"));
  return real(address, size, host, hostSize, port, portSize, flags);
}

namespace nodes {
namespace {

using console::testing::failure;
using console::testing::fileChooser;
using support::eventually;

}  // namespace

// ---- One walk ----

void Nodes::createAndStartSales() {
  // Needs a connected manager, and leaves Sales running with a monitor and a trace, which the next
  // two stages read.
  user.select({""});
  picture("manager");
  const auto fillIn = [](QWidget& wizard) {
    click(wizard, "next");
    type(wizard, "service name", "Sales");
    click(wizard, "finish");
  };
  answering([&] { user.press("Create a Service"); }, {{"Add Service", fillIn}});
  EXPECT_EQ(user.shownPath().back(), "Sales [inactive]");
  go({"Sales", "Configuration", "Data Source"});
  act({"New", "Data source"});
  user.typeName("Orders");
  // The new service and its data source exist only in the console until Save, so the agent must
  // not list Sales yet. The same question after Save finds it.
  EXPECT_THAT(askAgent("ServiceList"), AllOf(HasSubstr("Local"), Not(HasSubstr("Sales"))));
  save();
  EXPECT_THAT(askAgent("ServiceList"), ContainsRegex("Sales +localhost +inactive +A database"));
  EXPECT_THAT(askAgent("DataSourceList"), ContainsRegex("Sales +Default.*Sales +Orders"));
  // The port that Save has given may be in use on this machine. And where localhost is ::1, looking
  // up the clients would answer beforehand what a later test asks.
  go({"Sales", "Configuration", "Service Settings", "General"});
  // A plain string is compared with the whole row, so this says that something, the port, follows
  // the last dot.
  EXPECT_THAT(user.rows(), Not(Contains("ServiceConnectInfo|String|tcp://localhost.")));
  user.selectRow("ServiceConnectInfo|String|tcp://localhost.");
  properties([](QWidget& sheet) {
    type(sheet, "text", QString::fromStdString("tcp://127.0.0.1." + support::freePort()));
  });
  go({"Sales"});
  // The button that has the keyboard is replaced by another, and so is the whole page by saving.
  find(user.window(), "Start Service").setFocus();
  // The new address is an unsaved edit, so Start first asks to save, then reports the saving, and
  // only then asks whether to start. The boxes are listed in that order.
  answering([&] { user.press("Start Service"); },
            {box("Start Sales", "save first", "yes"), box("Save", "was saved"),
             box("Start Sales", "start the Service Sales on ", "yes")});
  EXPECT_EQ(user.window().focusWidget(), &find(user.window(), "Stop Service"));
  EXPECT_EQ(user.shownPath().back(), "Sales [active]");
  EXPECT_THAT(askAgent("ServiceList"), ContainsRegex("Sales +localhost +active"));
  EXPECT_TRUE(platform::isFile(folder.pathOf("Sales.registered")));
  picture("service");
  go({"Sales", "Monitor"});
  EXPECT_THAT(pageText(), Holds("ProfileMonitorCreate"));
  picture("no-monitor");
  go({"Sales", "Service Event Trace"});
  EXPECT_THAT(pageText(), Holds("ProfileEventTraceCreate"));

  picture("no-trace");

  // The agent adds both profiles behind the console's back, so the console has to reload the
  // configuration. Sales was started without them, and is stopped and started again before
  // anything is watched.
  askAgent("ProfileMonitorCreate Sales");
  askAgent("ProfileEventTraceCreate Sales");
  user.press("Reload");
  go({"Sales"});
  act({"Stop"}, {box("Stop Sales", "all open sessions", "yes")});
  act({"Start"}, {box("Start Sales", "", "yes")});
}

void Nodes::watchAndKillAClient() {
  Client client(model, "Sales");
  goToClient("Sales", {"Active statements"});
  EXPECT_TRUE(showsAfterRefreshes(ElementsAre(Holds("|SELECT id FROM respondents|"))));
  // Everything from the fourth field on. That it equals "1" also says that no further field
  // follows the number of fetched rows.
  EXPECT_EQ(user.rows().value(0).section('|', 3), "1");
  // From a path item such as "Session 7" this takes the second word, and gives "Sales 7", the form
  // in which the agent's commands name a session.
  const std::string session =
      "Sales " + user.shownPath().filter("Session ")[0].section(' ', 1, 1).toStdString();
  EXPECT_THAT(askAgent("SessionInfo " + session),
              ContainsRegex("SELECT id FROM respondents +-?[0-9]+ +1 *\n"));
  picture("statements");
  // The console's command-line form must find the same statement along the same path. sizeof
  // "Sales" counts the closing null and is 6, which is also the length of "Sales " with its space,
  // so substr leaves just the number, "7" of "Sales 7".
  EXPECT_THAT(support::Program({"lfconsole", "--remote", "localhost:" + port, "--print", "",
                                "Services", "Sales", "Monitor", "Active",
                                "Session " + session.substr(sizeof "Sales"), "Active"})
                  .readAll(),
              HasSubstr("\tSELECT id FROM respondents\t"));
  user.selectRow("");
  properties([](QWidget& sheet) { savePicture(sheet, "nodes-statement"); });
  go({"Sales", "Monitor"});
  act({"Refresh"});
  picture("monitor");
  user.selectRow("active sessions|");
  properties([](QWidget& sheet) { savePicture(sheet, "nodes-counter"); });
  go({"Sales", "Monitor", "Active Sessions"});
  user.choose({"View", "Lookup host"});
  picture("sessions");

  goToClient("Sales");
  EXPECT_THAT(askAgent("sesdll " + session), ContainsRegex("informationals +off"));
  properties([](QWidget& sheet) {
    savePicture(sheet, "nodes-session");
    turnToPage(sheet, "Debug Log Level");
    click(sheet, "informational");
    savePicture(sheet, "nodes-log-level");
  });
  // The new level doesn't show at once, so the sheet is opened again and again until the box is
  // ticked. The sheet is closed each time, hence the result is carried out in isSet.
  EXPECT_TRUE(eventually([&] {
    bool isSet = false;
    properties(
        [&](QWidget& sheet) { isSet = find<QAbstractButton>(sheet, "informational").isChecked(); });
    return isSet;
  }));
  EXPECT_THAT(askAgent("sesdll " + session), ContainsRegex("informationals +on"));
  // Answering "no" must leave the session alone: the agent still lists it and the client can still
  // run a statement. Only then is it killed in earnest.
  act({"Kill"}, {box("Kill Session", "of Sales@", "no")});
  EXPECT_THAT(askAgent("sai Sales"), HasSubstr("Database"));
  EXPECT_EQ(client.ask("SELECT id FROM respondents"), "done");
  act({"Kill"}, {box("Kill Session", "", "yes")});
  // The client may get another answer or so before the kill reaches it, so it is asked until a
  // statement fails.
  EXPECT_TRUE(eventually([&] { return client.ask("SELECT id FROM respondents") != "done"; }));
  client.wait();
  go({"Sales", "Monitor", "Active Sessions"});
  EXPECT_TRUE(showsAfterRefreshes(Not(Contains(Holds("DBMS Session")))));
  // The console's own session is the "Administration" one and must survive the kill. Its presence
  // also shows that the list isn't merely empty.
  EXPECT_THAT(askAgent("sai Sales"),
              AllOf(HasSubstr("Administration"), Not(HasSubstr("Database"))));
}

void Nodes::readTheTrace() {
  go({"Sales", "Service Event Trace"});
  act({"Refresh"});
  picture("trace");
  properties([&](QWidget& sheet) {
    EXPECT_EQ(textOf(sheet, "# of events").toInt(), user.rows().size());
    savePicture(sheet, "nodes-trace-general");
    turnToPage(sheet, "Space Usage");
    savePicture(sheet, "nodes-trace-space");
  });
  // The search begins with "match case" on, so "insert" doesn't find "INSERT". The click turns it
  // off, the next search finds one event, and the one after that finds no other. The found event
  // stays selected for the sheet opened below.
  const auto search = [](QWidget& dialog) {
    const auto ofInsert = [](QWidget& criterion) {
      find<QComboBox>(criterion, "attribute").setCurrentText("Statement");
      type(criterion, "text", "insert");
      click(criterion, "ok");
    };
    pick(dialog, "event id", "Statement Executed");
    answering([&] { click(dialog, "add"); }, {{"New Attribute", ofInsert}});
    savePicture(dialog, "nodes-find");
    answering([&] { click(dialog, "find next"); }, {box("Find Event", "Event not found")});
    click(dialog, "match case");
    click(dialog, "find next");
    answering([&] { click(dialog, "find next"); }, {box("Find Event", "Event not found")});
    click(dialog, "cancel");
  };
  act({"Find Event"}, {{"Find Event", search}});
  // The sheet is to be that of the event found in the result pane, and not that of the trace
  // selected in the tree.
  user.console().setPaneActive(true);
  properties([](QWidget& sheet) {
    EXPECT_EQ(textOf(sheet, "event"), "Statement Executed");
    savePicture(sheet, "nodes-event");
    turnToPage(sheet, "Attributes");
    auto& values = find<QTreeWidget>(sheet, "values");
    // The last argument is the column to search, the second one, where the values are. If no value
    // starts with INSERT, value(0) is null and nothing becomes current.
    values.setCurrentItem(values.findItems("INSERT", Qt::MatchStartsWith, 1).value(0));
    savePicture(sheet, "nodes-event-attributes");
    const auto read = [](QWidget& details) {
      savePicture(details, "nodes-event-details"), click(details, "ok");
    };
    // Sends the signal that activating the item would send, without depending on which click or
    // key does so on this desktop.
    answering([&] { Q_EMIT values.itemActivated(values.currentItem(), 0); }, {{"Statement", read}});
    click(*values.parentWidget(), "next");
    turnToPage(sheet, "General");
    EXPECT_NE(textOf(sheet, "event"), "Statement Executed");
  });

  go({"Sales", "Service Event Trace"});
  const auto keepExecutions = [](QWidget& sheet) {
    click(sheet, "clear all");
    selectItems(sheet, "events", {"Statement Executed"});
    savePicture(sheet, "nodes-filter");
    click(sheet, "ok");
  };
  answering([&] { user.choose({"View", "Filter"}); }, {{"Filter", keepExecutions}});
  // Each also holds for no rows at all, so the list must be shown not to be empty as well.
  EXPECT_THAT(user.rows(), AllOf(Not(IsEmpty()), ::testing::Each(Holds("|Statement Executed"))));
  act({"Save Events"}, {fileChooser("Save Events", folder.pathOf("events.csv"))});
  EXPECT_THAT(platform::readFile(folder.pathOf("events.csv")),
              AllOf(HasSubstr("Event Id,Time,Attributes"), HasSubstr("INSERT INTO"),
                    Not(HasSubstr("Session Started"))));
  // The same events exported by a command must give the same bytes, so the filter in the window
  // and the query must select alike, and both writers must agree in order and format.
  askAgent("ee Sales offset=begin query='${EventId} = 17' deltxt " + folder.pathOf("lfcla.csv"));
  EXPECT_EQ(platform::readFile(folder.pathOf("events.csv")),
            platform::readFile(folder.pathOf("lfcla.csv")));
  const auto asXml = [&](QWidget& dialog) {
    // The filter has to be chosen before the answer, because answering closes the dialog. The test
    // then expects an XML file instead of the comma-separated one.
    static_cast<QFileDialog&>(dialog).selectNameFilter("Xml Files (*.xml)");
    fileChooser("", folder.pathOf("events.xml")).answer(dialog);
  };
  act({"Save Events"}, {{"Save Events", asXml}});
  EXPECT_THAT(platform::readFile(folder.pathOf("events.xml")), HasSubstr("<!DOCTYPE"));
  act({"Close"});
  go({"Sales"});
  EXPECT_THAT(user.rows(), Not(Contains(Begins("Service Event Trace"))));
}

// The stages depend on each other: the second needs the running service of the first, and the
// third reads the events that both have caused. The third ends with Sales selected, which the menu
// and the actions below rely on.
void Nodes::followSalesThroughItsLife(const std::string& kind) {
  connect(kind);
  createAndStartSales();
  watchAndKillAClient();
  readTheTrace();

  EXPECT_THAT(user.menu({"Action"}), Not(Contains("Delete")));
  // The client was killed, so the one open session is the console's own. Delete is offered only
  // once the service has stopped.
  act({"Stop"}, {box("Stop Sales", "all open (1) sessions", "yes")});
  act({"Delete"}, {box("Delete Service", "\"Sales\"", "yes")});
  // Like creation, deletion waits for Save: until then the agent still lists Sales, as inactive.
  EXPECT_THAT(askAgent("ServiceList"), ContainsRegex("Sales +localhost +inactive"));
  save();
  for (const char* list : {"ServiceList", "DataSourceList"})
    EXPECT_THAT(askAgent(list), AllOf(HasSubstr("Local"), Not(HasSubstr("Sales"))));
  // Deleting must take along the two profiles that were added for Sales. No other service here has
  // any, so the word must be gone from the whole file.
  EXPECT_THAT(platform::readFile(model), Not(HasSubstr("Profile")));
  EXPECT_FALSE(platform::isFile(folder.pathOf("Sales.registered")));
}

namespace {

TEST_F(Pictures, AServiceIsMadeStartedWatchedStoppedAndDeleted) {
  followSalesThroughItsLife("local");
}
TEST_F(Nodes, TheSameThroughARemoteManager) { followSalesThroughItsLife("remote"); }

// ---- The configuration node and the pages of a service ----

TEST_F(Pictures, ALocalAgentIsStartedAndStoppedFromItsTaskpad) {
  user.add("local", model);
  // This test adds the manager itself and not by connect(), so it has to turn off the waiting
  // after updates on its own.
  tune("Management Engine", [](QWidget& sheet) { type(sheet, "wait", "0"); });
  user.select({""});
  EXPECT_THAT(user.shownPath(), ElementsAre("Not running Agent"));
  picture("agent-stopped");
  answering([&] { user.press("Start the Agent"); }, {box("Start Agent", "", "yes")});
  EXPECT_THAT(user.shownPath(), ElementsAre("Connected to Agent"));
  act({"Disconnect"});
  EXPECT_THAT(user.shownPath(), ElementsAre("Not connected to Agent"));
  EXPECT_THAT(user.rows(), IsEmpty());
  act({"Connect"});
  // The page is made anew, and with it the button that has the keyboard.
  find(user.window(), "Start/Stop a Service").setFocus();
  act({"Refresh"});
  EXPECT_EQ(user.window().focusWidget(), &find(user.window(), "Start/Stop a Service"));
  go({});
  EXPECT_THAT(user.rows(),
              ElementsAre("Agent [active]|Active Service", "Local [inactive]|Inactive Service"));
  user.select({""});
  // A process under SIGSTOP keeps its connections open but answers nothing. Stop Agent must
  // therefore end it without its help, and the tree must say that it isn't running.
  kill(std::stoi(platform::readFile(folder.pathOf("Agent.pid"))), SIGSTOP);
  act({"Stop Agent"}, {box("Stop Agent", "", "yes")});
  EXPECT_THAT(user.shownPath(), ElementsAre("Not running Agent"));
}

TEST_F(Pictures, AServiceIsNotStartedOverEditsThatCouldNotBeSaved) {
  connect("remote");
  go({"Local"});
  properties([](QWidget& sheet) {
    savePicture(sheet, "nodes-service-general");
    turnToPage(sheet, "Advanced");
    type(sheet, "max threads", "1-2");
    // The refused value leaves the sheet open on its page, so the test can go on with a valid one.
    answering([&] { click(sheet, "ok"); }, {box("Advanced", "must be between")});
    type(sheet, "max threads", "12");
    savePicture(sheet, "nodes-service-advanced");
    turnToPage(sheet, "Security");
    tick(sheet, "authentication", "Kerberos", true);
    // Kerberos stays ticked. The notice must come when integrated_os joins it, and go again when
    // that is unticked.
    for (const bool isTicked : {true, false}) {
      tick(sheet, "authentication", "integrated_os", isTicked);
      EXPECT_EQ(textOf(sheet, "authentication notice").contains("integrated_os beside Kerberos"),
                isTicked);
      if (isTicked) savePicture(sheet, "nodes-service-security-unasked");
    }
    const auto enterNames = [](QWidget& dialog) {
      // The blank entry between the semicolons is dropped, which leaves anna, bert and carl. The
      // item at index 1 is then bert, and its deletion leaves the two ServiceUserACL rows expected
      // below.
      type(dialog, "text", "anna; ;bert;carl");
      click(dialog, "ok");
    };
    answering([&] { click(sheet, "add"); }, {{"Add Users", enterNames}});
    // Apply stores the three accounts and keeps the sheet open. The deletion after it is stored
    // only by the closing "ok", so both ways of storing are used.
    click(sheet, "apply");
    auto& accounts = find<QTreeWidget>(sheet, "accounts");
    accounts.setCurrentItem(accounts.topLevelItem(1));
    savePicture(sheet, "nodes-service-security");
    click(sheet, "delete");
    turnToPage(sheet, "Debug Log Level");
    EXPECT_THAT(textOf(sheet, "notice"), Holds("not available"));
    savePicture(sheet, "nodes-no-log-level");
  });
  go({"Local", "Configuration", "Service Settings", "Security"});
  act({"New", "Attribute"}, {{"New Attribute", [](QWidget& dialog) {
                                pick(dialog, "attribute", "ServiceUserGroupACL");
                                // One text with two names becomes two attributes, one row for
                                // each.
                                type(dialog, "text", "staff;guests");
                                click(dialog, "ok");
                              }}});
  EXPECT_THAT(user.rows(), ::testing::UnorderedElementsAre(
                               "ServiceAuthMethods|String|Kerberos", "ServiceUserACL|String|anna",
                               "ServiceUserACL|String|carl", "ServiceUserGroupACL|String|staff",
                               "ServiceUserGroupACL|String|guests"));
  act({"New", "Attribute"}, {{"New Attribute",
                              [](QWidget& dialog) {
                                pick(dialog, "attribute", "ServiceAuthMethods");
                                pick(dialog, "choices", "integrated_os");
                                click(dialog, "ok");
                              }},
                             box("Add Attribute", "integrated_os beside Kerberos")});
  go({"Local"});
  // A heading without its closing bracket spoils the file on disk, while the console still holds
  // its edits. Saving then fails, and the expected boxes end with "not saved": no question about
  // starting may follow, and Local stays inactive.
  appendToModel("[damaged");
  act({"Start"}, {box("Start Local", "save first", "yes"), failure(""), box("Save", "not saved")});
  EXPECT_EQ(user.shownPath().back(), "Local [inactive]");
}

TEST_F(Pictures, TheAgentsSheetIsAboutAdministrators) {
  // These lines have no heading of their own, so they belong to the section that ends the file.
  // The test then finds them at Agent.
  appendToModel("ServiceAdministratorACL=nobody\nServiceAdminAuthMethods=INTEGRATED_OS\n");
  connect("local");
  go({"Agent"});
  EXPECT_THAT(user.rows(), ElementsAre(Begins("Configuration"), Begins("Monitor"),
                                       Begins("Service Event Trace")));
  properties([](QWidget& sheet) {
    turnToPage(sheet, "Security");
    EXPECT_EQ(textOf(sheet, "accounts label"), "Administrators:");
    // The star marks a ticked item. The file has the name in capitals, and the sheet must
    // recognise it all the same.
    EXPECT_THAT(itemsOf(sheet, "authentication"), Contains("*integrated_os"));
    tick(sheet, "authentication", "Kerberos", true);
    savePicture(sheet, "nodes-agent-security");
  });
  go({"Agent", "Configuration", "Service Settings", "Security"});
  // Ticking a second method adds an attribute beside the first instead of replacing it.
  EXPECT_EQ(user.rows().filter("ServiceAdminAuthMethods").size(), 2);
  user.selectRow("ServiceAdministratorACL");
  properties([](QWidget& sheet) {
    savePicture(sheet, "nodes-attribute-account");
    const auto chooseRoot = [](QWidget& dialog) {
      auto& accounts = find<QTreeWidget>(dialog, "accounts");
      // The accounts may take a while to be listed, so the event loop runs for up to a minute
      // until they show. A failed ASSERT leaves only this lambda, and the dialog then stays
      // unanswered.
      ASSERT_TRUE(QTest::qWaitFor([&] { return accounts.isVisible(); }, 60'000));
      const auto roots = accounts.findItems("root", Qt::MatchExactly);
      ASSERT_EQ(roots.size(), 1) << "the group of that name isn't offered for a list of users";
      accounts.setCurrentItem(roots[0]);
      click(dialog, "ok");
    };
    answering([&] { click(sheet, "browse"); }, {{"Add Users", chooseRoot}});
  });
  EXPECT_THAT(user.rows(), Contains("ServiceAdministratorACL|String|root"));

  go({});
  const auto start = [](QWidget& dialog) {
    auto& services = find<QTreeWidget>(dialog, "services");
    services.setCurrentItem(services.topLevelItem(0));
    answering([&] { click(dialog, "start"); }, {box("Start Local", "", "yes")});
    click(dialog, "ok");
  };
  answering([&] { user.press("Start/Stop"); }, {{"Start/Stop Services", start}});
  EXPECT_THAT(user.rows(), Contains(Begins("Local [active]")));
}

// ---- The monitor ----

// The first click on the first heading sorts upwards, the second downwards, and a refresh keeps
// that.
void expectSortingByNumber(console::testing::Administrator& user) {
  // The sign turns the downward case into an upward one: 12, 3 becomes -12, -3, which is sorted.
  // Sorting as text would put 12 before 3 and fail in both directions.
  for (const int sign : {1, -1}) {
    Q_EMIT static_cast<QTableView&>(user.console().pane().view())
        .horizontalHeader()
        ->sectionClicked(0);
    user.choose({"Action", "Refresh"});
    std::vector<int> numbers;
    // The word goes first because atoi stops at the first letter. It skips the space that remains
    // and reads the digits up to whatever follows, so " 12 [host]|" gives 12.
    for (QString& row : user.rows())
      numbers.push_back(sign * std::atoi(qPrintable(row.remove("Session"))));
    EXPECT_TRUE(std::ranges::is_sorted(numbers)) << user.rows().join('\n').toStdString();
  }
}

TEST_F(Nodes, AServiceWithAProcessForEachConnectionIsWatchedThroughTheAgent) {
  // These commands change the file before the agent or Local has started, so both find the
  // connection model and the profiles when they read it.
  lfcla("ServiceAttributeAdd Local ServiceConnectionModel Process/Connection");
  lfcla("ProfileMonitorCreate Local no");
  lfcla("ProfileEventTraceCreate Local");
  lfcla("ProfileEventTraceCreate Agent");
  connect("remote");
  support::ServiceProcess local(model, "Local");
  Client client(model, "Local");
  goToClient("Local", {"Active statements"});
  EXPECT_TRUE(showsAfterRefreshes(ElementsAre(Holds("SELECT"))));
  // The kept statements stay open beside the client's first one, which makes 11. So many different
  // numbers can't all have one digit, and that is what makes sorting by number differ from sorting
  // by text.
  for (int count = 0; count < 10; ++count) client.ask("keep SELECT id FROM respondents");
  EXPECT_TRUE(showsAfterRefreshes(::testing::SizeIs(11)));
  expectSortingByNumber(user);
  // Both locations name Agent.trc, yet Local's node must show one start and Agent's two, so each
  // node has to select the events that it shows.
  for (const auto& [service, starts] : {std::pair{"Local", 1}, {"Agent", 2}}) {
    go({service, "Service Event Trace"});
    EXPECT_EQ(user.rows().filter("Service Started").size(), starts) << service;
    properties([](QWidget& sheet) { EXPECT_THAT(textOf(sheet, "location"), Holds("Agent.trc")); });
  }
}

TEST_F(Nodes, NoEndedSessionStaysAtAnyPreloadLevel) {
  giveProfiles("Local");
  support::ServiceProcess local(model, "Local");
  connect("remote");
  for (int round = 0; round < 8; ++round) {
    SCOPED_TRACE(round);
    tune("Monitor Engine", [&](QWidget& sheet) {
      auto* level = sheet.findChild<QSlider*>();
      // Eight rounds go through the four levels twice. The other two boxes are toggled on the way,
      // "optimize refresh" in round 4 and "refresh children" in rounds 2 and 5, so a level comes
      // back under different settings.
      level->setValue(level->minimum() + round % 4);
      if (round == 4) click(sheet, "optimize refresh");
      if (round % 3 == 2) click(sheet, "refresh children");
    });
    Client client(model, "Local");
    go({"Local"});
    act({"Refresh"});
    go({"Local", "Monitor", "Active Sessions"});
    // Above the level of sessions only a session's own node knows what kind it is.
    ASSERT_TRUE(showsAfterRefreshes(::testing::SizeIs(2)));
    for (const QString& row : user.rows())
      go({"Local", "Monitor", "Active Sessions", row.section(' ', 0, 1).section('|', 0, 0)});
    goToClient("Local", {"Active statements"});
    EXPECT_TRUE(showsAfterRefreshes(ElementsAre(Holds("SELECT"))));
    go({"Local", "Monitor"});
    act({"Refresh"});
    goToClient("Local", {"Active statements"});
    // No repeated refresh here: the one at Monitor must not lose the statement that was already
    // shown.
    EXPECT_THAT(user.rows(), ElementsAre(Holds("SELECT")));
    client.wait();
    go({"Local", "Monitor", "Active Sessions"});
    EXPECT_TRUE(showsAfterRefreshes(::testing::SizeIs(1)));
  }

  user.choose({"View", "Auto Refresh", "Fast"});
  act({"All Tasks", "Save conf"},
      {box("Save", "No modifications", "yes"), box("Save", "was saved successfully")});
  Client client(model, "Local");
  // Nothing here asks for a refresh. qWaitFor only lets the event loop run, so the second row can
  // come, and later go, through Auto Refresh alone.
  EXPECT_TRUE(QTest::qWaitFor([&] { return user.rows().size() == 2; }, 60'000));
  client.wait();
  EXPECT_TRUE(QTest::qWaitFor([&] { return user.rows().size() == 1; }, 60'000));
}

TEST_F(Nodes, AKilledServiceGivesOneMessageAndComesBackWithRefresh) {
  giveProfiles("Local");
  std::optional<support::ServiceProcess> local(std::in_place, model, "Local");
  connect("remote");
  go({"Local", "Monitor", "Active Sessions"});
  local.reset();
  // The node that is selected and the ones above it all depend on the dead service, but only one
  // message is expected.
  act({"Refresh"}, {failure("The Service Local has ended")});
  EXPECT_EQ(user.shownPath().back(), "Local [inactive]");
  local.emplace(model, "Local");
  act({"Refresh"});
  go({"Local", "Monitor"});
  // The service is replaced between two refreshes, with no message expected. The counter of
  // sessions begins anew with the new process, so the 1 shows that the console has connected to
  // that one.
  local.reset();
  local.emplace(model, "Local");
  act({"Refresh"});
  EXPECT_THAT(user.rows(), Contains(Begins("sessions started|Simple counter|1")));

  go({"Local", "Service Event Trace"});
  local.reset();
  const std::string saved = folder.pathOf("stopped.csv");
  // The trace remains readable while its service is down: saving and refreshing both work, and
  // neither gives a message.
  act({"Save Events"}, {fileChooser("Save Events", saved)});
  EXPECT_THAT(platform::readFile(saved), ::testing::HasSubstr("Service Started"));
  act({"Refresh"});
  EXPECT_THAT(user.rows(), Contains(Holds("Service Started")));
  local.emplace(model, "Local");
  act({"Refresh"});
  // One for each time that Local was started in this test: at the top, after the first loss,
  // before the counter was read, and just now.
  EXPECT_EQ(user.rows().filter("Service Started").size(), 4);

  go({"Local"});
  properties(
      [&](QWidget& sheet) {
        turnToPage(sheet, "Debug Log Level");
        click(sheet, "errors");
        // The service dies while its sheet is open, so "ok" fails and the sheet stays. That is why
        // this sheet is closed with "cancel".
        local.reset();
        answering([&] { click(sheet, "ok"); }, {failure("")});
      },
      "cancel");
}

TEST_F(Pictures, AServiceThatHangsIsStopped) {
  const support::ServiceProcess local(model, "Local");
  connect("remote");
  go({"Local"});
  local.signal(SIGSTOP);
  act({"Refresh"});
  EXPECT_EQ(user.shownPath().back(), "Local [not responding]");
  picture("hanging-service");
  act({"Stop"}, {box("Stop Local", "its process is ended", "yes")});
  EXPECT_EQ(user.shownPath().back(), "Local [inactive]");
  // Started behind the console's back, so the tree still has it as inactive and offers Start. The
  // refusal must correct the tree to active.
  EXPECT_EQ(lfcla("ServiceStart Local"), "");
  act({"Start"}, {box("Start Local", "", "yes"), failure("already running")});
  EXPECT_EQ(user.shownPath().back(), "Local [active]");
}

TEST_F(Pictures, TheRawAndTheSharedMonitorShowTheSameCounter) {
  giveProfiles("Local");
  support::ServiceProcess local(model, "Local");
  for (const char* setting : {"EnableRawView", "EnableShMonView"}) user.enableSetting(setting);
  connect("local");
  go({"Local"});
  user.choose({"View", "Shared Monitor"});
  go({"Local", "Monitor"});
  act({"Raw View"});
  go({"Local", "Monitor", "root", "Services", "Local", "active sessions"});
  EXPECT_TRUE(showsAfterRefreshes(Contains("Value|Integer|1")));
  picture("raw-monitor");
  properties([](QWidget& sheet) {
    EXPECT_EQ(textOf(sheet, "path"), "root.Services.Local.active sessions");
    savePicture(sheet, "nodes-raw-node");
  });
  go({"Local", "Shared Monitor", "Local"});
  EXPECT_THAT(user.rows(), AllOf(::testing::SizeIs(9), Contains("1|1|active sessions")));
  picture("shared-monitor");

  // A segment that claims more than it holds, with a name that never ends.
  const SharedMonitor_Header header{sizeof header + sizeof(SharedMonitor_Entry), 1'000'000, 0};
  const std::string bytes = std::string(reinterpret_cast<const char*>(&header), sizeof header) +
                            std::string(sizeof(SharedMonitor_Entry), 'x');
  // Renaming puts a complete new file under the name instead of writing into the one that the
  // running service made.
  platform::renameFile(folder.write("forged", bytes), folder.pathOf("Local.monitor"));
  go({"Local", "Shared Monitor"});
  act({"Refresh"});
  // Only one entry fits into the file, so one row is expected in spite of the million claimed, and
  // the name is cut at 68 characters, where its field ends.
  EXPECT_THAT(user.rows(), ElementsAre(Begins(QString(68, 'x') + '|')));
  properties([](QWidget& sheet) { savePicture(sheet, "nodes-shared-monitor-page"); });
}

TEST_F(Pictures, APasswordGivenOverTlsIsNotSentToAServiceWithoutIt) {
  network::Authority authority;
  const network::Identity identity = authority.issue({"agent", nullptr, "IP:127.0.0.1"});
  appendToModel(
      "ServiceAdminAuthMethods=OSLogon(Uid,Pwd)\nServiceSSLEnabled=1\nServiceSSLCertificate=" +
      identity.file + "\nServiceSSLPrivateKey=" + identity.keyFile + '\n');
  giveProfiles("Local");
  const support::TestPassword password(platform::accountName(geteuid()), "open sesame");
  std::optional<support::ServiceProcess> local;
  // Both processes are started while the password is in force, and they live on after the call
  // because the optionals are declared outside it.
  password.whileInForce([&] { agent.emplace(model, "Agent"), local.emplace(model, "Local"); });
  // OpenSSL takes its trusted certificates from the file that this variable names. It must be set
  // before the console connects, or the agent's certificate would be refused.
  const support::Variables trusted({{"SSL_CERT_FILE", identity.file}});
  const auto logOn = [](QWidget& dialog) {
    type(dialog, "password", "open sesame"), click(dialog, "ok");
  };
  answering([&] { user.add("remote", "127.0.0.1:" + port, true); }, {{"Logon", logOn}});

  go({"Local [active]", "Monitor"});
  EXPECT_THAT(pageText(), Holds("in the clear"));
  picture("monitor-needs-tls");
  go({"Local", "Service Event Trace"});
  // The trace is shown although the monitor is refused. It also serves as proof: a logon of the
  // console to Local would have left a "Session Started" there.
  EXPECT_TRUE(showsAfterRefreshes(Contains(Holds("Service Started"))));
  EXPECT_THAT(user.rows(), Not(Contains(Holds("Session Started"))));
}

TEST_F(Nodes, SessionsAreSortedByNumberAndAnIPv6ClientIsLookedUpOnceMeanwhile) {
  if (!platform::isFile("/proc/net/if_inet6")) GTEST_SKIP() << "this machine has no IPv6";
  lfcla("ServiceAttributeReplace Agent ServiceConnectInfo tcp://::1." + port);
  giveProfiles("Agent");
  agent.emplace(model, "Agent");
  const std::string address = "[::1]:" + port;
  // A list builds each tool in place and never moves it. With the console's own session the ten
  // make the 11 rows below.
  std::list<support::Tool> tools;
  for (int count = 0; count < 10; ++count) tools.emplace_back(address);
  user.add("remote", address);
  go({"Agent", "Monitor", "Active Sessions"});
  ASSERT_TRUE(showsAfterRefreshes(AllOf(::testing::SizeIs(11), ::testing::Each(Holds(" [::1]|")))));
  nameOfIPv6 = "six.example";
  // With the name server hanging, the refresh must still return and show the bare address, which
  // it can do only if the lookup runs on another thread.
  isNameServerDead = true;
  user.choose({"View", "Lookup host"});
  act({"Refresh"});
  EXPECT_THAT(user.rows(), ::testing::Each(Holds(" [::1]|Session|::1|")));
  isNameServerDead = false;
  // The event loop has to run here so that the name found on the other thread can reach the rows.
  EXPECT_TRUE(QTest::qWaitFor([&] {
    return ::testing::Value(user.rows(), ::testing::Each(Holds(" [six.example]|Session|::1|")));
  }));
  // All 11 sessions come from the same address, so one question has to serve for all of them,
  // through the refresh as well.
  EXPECT_EQ(namesAskedOfIPv6, 1);
  EXPECT_FALSE(hasWindowAsked);
  expectSortingByNumber(user);
}

}  // namespace
}  // namespace nodes
