// The shell against a running agent: logon, TLS, starting and stopping, the dialogs and the trace.
#include <QtCore/qtestsupport_core.h>
#include <unistd.h>

#include <QComboBox>
#include <QSpinBox>
#include <QTreeWidget>
#include <semaphore>

#include "admin/snapin/shell/attribute_dialogs.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/event_log_engine.h"
#include "admin/snapin/shell/service_engines.h"
#include "admin/snapin/shell/texts.h"
#include "platform/accounts.h"
#include "platform/paths.h"
#include "tests/admin/console/fixture.h"
#include "tests/admin/net/authority.h"
#include "tests/admin/net/network.h"
#include "tests/support/full_disk.h"
#include "tests/support/kerberos_realm.h"

namespace snapin {
namespace {

// The order matters: nothing listens at the address until startAgent, so the first add meets a
// dead port. Later steps reuse the same manager, which shows that a failed connection leaves it in
// the tree, ready to be mended and reloaded.
TEST_F(Pictures, ADeadPortAndAMissingFileGiveOneMessageEach) {
  const auto look = [&](QWidget& dialog) {
    user::savePicture(dialog, "console-failure");
    failure(fromUtf8("Could not make a connection to the Service at " + address)).answer(dialog);
  };
  answering([&] { admin.add("remote", address); }, {{"Manager", look}});
  EXPECT_THAT(admin.menu({"Action", "All Tasks"}),
              ElementsAre("(Save configuration)", "Reload configuration", "(Add a Service...)",
                          "(Start/Stop a Service...)"));
  startAgent();
  // Sets the port through the property sheet and checks the name that the tree then shows. The
  // manager itself has to be selected for Properties to open its sheet; afterwards the selection
  // goes down to the node that Reload is pressed on.
  const auto changePort = [&](int number, const QString& name) {
    admin.select({});
    const auto change = [&](QWidget& sheet) {
      user::find<QSpinBox>(sheet, "port").setValue(number);
      user::savePicture(sheet, "console-manager-address");
      user::click(sheet, "ok");
    };
    answering([&] { admin.press("Properties"); }, {{"Manager", change}});
    EXPECT_EQ(managersOf(admin.console()), QStringList(name));
    admin.select({""});
  };
  // A changed address doesn't connect by itself here: Reload does, and its message names the new
  // port. Once the real port is back, Reload gives the two rows without the manager having been
  // added again.
  changePort(1, "Manager (tcp://localhost:1)");
  answering([&] { admin.press("Reload"); }, {failure("localhost:1")});
  changePort(std::stoi(port), fromUtf8("Manager (tcp://" + address + ")"));
  admin.press("Reload");
  EXPECT_EQ(admin.rows().size(), 2);

  // The second ping runs only because the first gave false, so both are tried. A single failure is
  // listed for the two.
  agent.reset();
  answering([&] { EXPECT_FALSE(data().pingService("Local") || data().pingService("Agent")); },
            {failure("onnection")});
  // A file that can't be opened must leave no manager behind, so the count stays at the one from
  // before.
  answering([&] { admin.add("offline", folder.pathOf("none.ini")); }, {box("", "none.ini")});
  EXPECT_EQ(managersOf(admin.console()).size(), 1);
}

TEST_F(Pictures, OverTlsAWrongPasswordIsAskedForAgainAndNoneIsKept) {
  network::Authority authority;
  const network::Identity identity = authority.issue({"agent", nullptr, "IP:127.0.0.1"});
  writeModel(
      "ServiceAdminAuthMethods=OSLogon(Uid,Pwd)\nServiceSSLEnabled=1\nServiceSSLCertificate=" +
      identity.file + "\nServiceSSLPrivateKey=" + identity.keyFile);
  const std::string account = platform::accountName(geteuid());
  // Not const, because logOn holds it by reference: after the new value is assigned further down,
  // the same lambda types the new password.
  std::string secret = "open sesame";
  const support::TestPassword password(account, secret);
  password.whileInForce([&] { startAgent(); });
  // OpenSSL takes its default trust store from SSL_CERT_FILE. The agent's own certificate stands
  // there, so that this process accepts it as an issuer would be accepted.
  const support::Variables trusted({{"SSL_CERT_FILE", identity.file}});
  // The user is filled in already, hence the focus on the password. The wrong one goes first: its
  // message opens on top of the dialog, which must survive it and take the right one. The click
  // and the Return key between them try both ways of accepting.
  const auto logOn = [&](QWidget& dialog) {
    EXPECT_EQ(user::textOf(dialog, "user"), fromUtf8(account));
    EXPECT_EQ(dialog.focusWidget(), &user::find(dialog, "password"));
    user::type(dialog, "password", "wrong");
    user::savePicture(dialog, "console-logon");
    answering([&] { user::click(dialog, "ok"); }, {box("Logon Failed", "")});
    user::type(dialog, "password", fromUtf8(secret));
    user::press(dialog, Qt::Key_Return);
  };
  // The certificate doesn't name the host that the address stands for.
  answering([&] { admin.add("remote", "127.0.0.1:" + port, true); }, {{"Logon to Service", logOn}});
  EXPECT_EQ(admin.rows().size(), 2);
  // No dialog is expected here, so Reload has to get by without asking for the password again.
  admin.press("Reload");
  EXPECT_EQ(admin.rows().size(), 2);

  // Once it has been changed, Save asks for the new one.
  data().deleteInstance(kBREM_ENTITY_DATASOURCE, keyOfSource("Local", "Sales"));
  // The edit above is still unsaved when the agent goes. Three saves then walk through the
  // recovery: the first finds the old session ended, the second is refused with the old password,
  // and the third asks for the new one and succeeds.
  agent.reset();
  secret = "another sesame";
  const support::TestPassword another(account, secret);
  another.whileInForce([&] { startAgent(); });
  answering([&] { EXPECT_FALSE(data().save()); }, {failure("has ended")});
  answering([&] { EXPECT_FALSE(data().save()); }, {failure("password is wrong")});
  answering([&] { EXPECT_TRUE(data().save()); }, {{"Logon to Service", logOn}});
  admin.press("Reload");
  EXPECT_EQ(admin.rows().size(), 2);

  // The record is kept as hexadecimal digits, so it is decoded before the search; otherwise a
  // password in it would go unnoticed. "sesame" is part of both passwords, so one check covers the
  // old and the new.
  const std::string file = folder.pathOf("a.lfconsole");
  admin.console().save(file);
  EXPECT_THAT(fromHexadecimal(readConsoleFile(file).at(0).record).value(),
              AllOf(HasSubstr(account), Not(HasSubstr("sesame"))));
  // With no password in the file, opening it has to ask again, and cancelling leaves the manager
  // unconnected.
  admin.console().open(file);
  answering([&] { admin.console().showManager(false); },
            {{"Logon", [](QWidget& dialog) { user::click(dialog, "cancel"); }}});
  EXPECT_FALSE(data().isConnected());

  // A local manager goes by the name in the file, which the certificate has.
  lfcla("sar Agent ServiceConnectInfo tcp://127.0.0.1." + port);
  answering([&] { admin.add("local", model); }, {{"Logon to Service", logOn}});
  EXPECT_TRUE(data().isConnected());
}

// Our own agent admits no anonymous tool. So a relay logs on as this account, and calls it that.
TEST_F(Shell, AnAgentThatOffersAnonymousIsEnteredWithoutADialog) {
  // Stands between the shell and the real agent: passes on what it gets and hands back the agent's
  // reply. The listener makes a Relay through the factory below, so the count of offers lives
  // outside and is shared by reference; it is atomic because sessions may be served on other
  // threads.
  struct Relay : net::SessionHandler {
    Relay(const std::string& address, std::atomic<int>& offers) : agent(address), offers(offers) {}
    Admission connect(std::string_view data, const net::Peer&) override {
      // The comma makes connect run first; its reply is then in agent.data, which becomes the
      // result.
      return agent.connect(data), agent.data;
    }
    std::string request(std::string_view data) override {
      agent.exchange(data);
      const std::string method = "integrated_os";
      // Changes the first offer it finds and lets later ones pass. The method's name has 13
      // characters and "Anonymous" has 9, so four zero bytes fill it up and the lengths in the
      // packet stay true. The explicit size is needed, as a plain literal would end at the first
      // zero byte.
      if (const size_t at = agent.data.find(method); at != method.npos && offers++ == 0)
        agent.data.replace(at, method.size(), std::string("Anonymous\0\0\0\0", method.size()));
      return agent.data;
    }
    network::Client agent;
    std::atomic<int>& offers;
  };
  startAgent();
  std::atomic<int> offers = 0;
  net::Listener relay({.hosts = {"127.0.0.1"}},
                      [&] { return std::make_unique<Relay>(address, offers); });
  relay.start();
  admin.add("remote", "127.0.0.1:" + std::to_string(relay.port()));
  // Without this, the test would also pass if the method had never been found and replaced.
  EXPECT_GT(offers, 0);
  EXPECT_EQ(admin.rows().size(), 2);
}

TEST_F(Shell, KerberosIsChosenOverAPasswordAndAsksForTheAgentsPrincipal) {
  // An empty mechanism file keeps the GSSAPI library from loading further mechanisms that the
  // machine may have configured.
  setenv("GSS_MECH_CONFIG", "/dev/null", 1);
  // Makes "survey/console.test@" and the realm out of "survey". The realm and the agent's model
  // both use it, so the principal that is asked for is the one that exists.
  const auto principalOf = [](const char* name) {
    return name + std::string("/console.test@") + support::kRealm;
  };
  const support::Realm realm(principalOf);
  // The password method is listed first and Kerberos second, so a client that simply took the
  // first offer would open a logon dialog, which isn't expected here.
  writeModel(
      "ServiceAdminAuthMethods=OSLogon(Uid,Pwd)\nServiceAdminAuthMethods=KERBEROS\n"
      "ServiceAdminKerberosPrincipal=" +
      principalOf("survey") + "\nServiceAdministratorACL=nobody@" + support::kRealm);
  startAgent();
  admin.add("remote", address);
  EXPECT_EQ(admin.rows().size(), 2) << realm.output();
  // Nor does the console tool ask for a password that wouldn't count.
  EXPECT_THAT(support::Program({"lfcla", "-nologo", "-r", address, "ServiceList"}).readAll(),
              HasSubstr("Local"));

  // With the tickets gone, Reload must report the failure and stay unconnected. Falling back to
  // the password that the agent also offers would show a dialog instead.
  platform::removeFile(realm.folder.pathOf("tickets"));
  answering([&] { admin.press("Reload"); }, {failure("No credentials")});
  EXPECT_FALSE(data().isConnected());
}

TEST_F(Shell, ALocalAgentWhoseFilesCannotBeReadIsConnectedTo) {
  // The agent has to start while the model is still good. Only then does the file get a path
  // component of 300 characters, more than the 255 that Linux file systems usually allow, so
  // reading it fails for any user.
  startAgent();
  // Permissions wouldn't stop root, but this does.
  writeModel("ServiceLoggingPath=" + std::string(300, 'x'));
  admin.add("local", model);
  EXPECT_EQ(admin.rows().size(), 2);
  writeModel();
}

TEST_F(Pictures, ALocalAgentAndItsServiceAreStartedAndStopped) {
  admin.enableSetting("ShowInternalProperties");
  admin.add("local", model);
  EXPECT_FALSE(data().isAgentRunning());
  admin.select({});
  // Walks through the pages and then changes one setting. The name of a picture comes from that of
  // its page: "Event Trace" gives console-event-trace-engine. The wait of 0 is checked below as an
  // option, which shows that OK carried it from the sheet to the data.
  const auto tune = [&](QWidget& sheet) {
    EXPECT_EQ(user::textOf(sheet, "port"), fromUtf8(port));
    user::savePicture(sheet, "console-manager-general");
    for (const QString page : {"Monitor", "Event Trace", "Management"}) {
      user::turnToPage(sheet, page + " Engine");
      user::savePicture(sheet, "console-" + page.toLower().replace(' ', '-') + "-engine");
    }
    user::type(sheet, "wait", "0");
    user::click(sheet, "ok");
  };
  answering([&] { admin.press("Properties"); }, {{"Manager (localhost) Properties", tune}});
  EXPECT_EQ(data().getOption(Option::kWaitAfterUpdate), 0);

  admin.select({""});
  const auto command = [&](CommandId id) { admin.console().runCommand(int(id), true); };
  answering([&] { command(CommandId::kStartAgent); },
            {box("Start Agent", "start the Agent", "yes")});
  // An assertion, since nothing after it makes sense without a connection.
  ASSERT_TRUE(data().isConnected());
  // Starts the service and stops it again, and expects the new state in the second column as soon
  // as the click returns. The row is looked up afresh after the click, because a kept pointer
  // wouldn't outlive a refill of the list.
  const auto startAndStop = [&](QWidget& dialog) {
    auto& services = user::find<QTreeWidget>(dialog, "services");
    ASSERT_EQ(services.topLevelItemCount(), 1);
    for (const auto& [button, state] :
         {std::pair{"start", "Running"}, {"stop", "Not responding"}}) {
      services.setCurrentItem(services.topLevelItem(0));
      user::savePicture(dialog, "console-start-stop");
      user::click(dialog, button);
      EXPECT_EQ(services.topLevelItem(0)->text(1), state);
    }
    user::click(dialog, "ok");
  };
  answering([&] { admin.press("Start/Stop"); }, {{"Start/Stop Services", startAndStop}});

  data().deleteInstance(kBREM_ENTITY_DATASOURCE, keyOfSource("Local", "Sales"));
  // "cancel" has to leave both the agent and the edits alone, which the check at the top of the
  // second round proves. "no" then gives the edits up and lets the agent stop.
  for (const char* answer : {"cancel", "no"}) {
    EXPECT_TRUE(data().isAgentRunning() && data().isModified());
    answering([&] { command(CommandId::kStopAgent); },
              {box("Stop Agent", "stop the Agent", "yes"), box("Stop Agent", "save your", answer)});
  }
  EXPECT_FALSE(data().isAgentRunning());
  EXPECT_TRUE(admin.rows().empty());
}

TEST_F(Pictures, ValuesAndAccountsAreEnteredInDialogs) {
  startAgent();
  admin.add("remote", address);
  // The list appears when the worker has delivered the names, so it is awaited for up to a minute
  // before a row is taken.
  const auto pickRoot = [](QWidget& dialog) {
    auto& accounts = user::find<QTreeWidget>(dialog, "accounts");
    ASSERT_TRUE(QTest::qWaitFor([&] { return accounts.isVisible(); }, 60000));
    accounts.setCurrentItem(accounts.findItems("root", Qt::MatchExactly).at(0));
    user::savePicture(dialog, "console-add-users");
    user::click(dialog, "ok");
  };
  // OK is disabled until an attribute is chosen. The last one in the loop, the list of users,
  // stays chosen and is what the browsing and typing below are for.
  const auto enter = [&](QWidget& dialog) {
    EXPECT_FALSE(user::find(dialog, "ok").isEnabled());
    auto& attributes = user::find<QComboBox>(dialog, "attribute");
    for (const QString name :
         {"ServiceLogging", "ServiceMaxThreads", "ServiceSSLEnabled", "ServiceUserACL"}) {
      attributes.setCurrentText(name);
      admin.wait();
      user::savePicture(dialog, "console-new-" + name.toLower());
    }
    // Closing it at once meets the worker at its work.
    for (int round = 0; round < 20; ++round)
      answering([&] { user::click(dialog, "browse"); },
                {{"Add Users", [](QWidget& browser) { user::click(browser, "cancel"); }}});
    answering([&] { user::click(dialog, "browse"); }, {{"Add Users", pickRoot}});
    const QString browsed = user::textOf(dialog, "text");
    // 65 characters are one more than allowed. The refusal leaves the dialog open, so the text can
    // be typed again.
    user::type(dialog, "text", browsed + ';' + QString(65, 'x'));
    answering([&] { user::click(dialog, "ok"); }, {box("Too Long", "at most 64")});
    // Together with the browsed "root" this is "root; anna;;bo". It is split at the semicolons,
    // the blank before "anna" is dropped and the empty part skipped, which leaves three values.
    user::type(dialog, "text", browsed + "; anna;;bo");
    user::click(dialog, "ok");
  };
  QStringList names;
  answering(
      [&] {
        const AttributeList values = askForUser(data(), {}).value();
        for (const BREM_Attr* name : values) names << attrValueToString(name);
      },
      {{"New Attribute", enter}});
  EXPECT_THAT(names, ElementsAre("root", "anna", "bo"));

  // Builds the expected dialog for a given name. The name is captured by value, since the lambda
  // runs long after this call has returned; the nested ones run within it and may refer to that
  // copy.
  const auto named = [](const QString& name) {
    return user::ExpectedDialog{"Add Instance", [name](QWidget& dialog) {
                                  answering([&] { user::click(dialog, "change"); },
                                            {{"New Attribute", [&](QWidget& editor) {
                                                user::type(editor, "text", name);
                                                user::press(editor, Qt::Key_Return);
                                              }}});
                                  user::savePicture(dialog, "console-add-instance");
                                  user::click(dialog, "ok");
                                }};
  };
  // "local" differs from the existing "Local" in case alone and still breaks the key, so nothing
  // is added.
  answering([&] { EXPECT_FALSE(data().addInstanceInteractive(kBREM_ENTITY_SERVICE)); },
            {named("local"), box("Add Instance", "primary key violation")});
  answering([&] { data().addInstanceInteractive(kBREM_ENTITY_SERVICE); }, {named("Third")});
  EXPECT_TRUE(data().findInstance(kBREM_ENTITY_SERVICE, keyOfService("Third")));
}

// Our own agent has no domains.
TEST_F(Pictures, EachDomainIsListedOnceAndASlowOneCanBeLeft) {
  admin.add("offline", model);
  // Both start at zero and tie the two threads together: slowRequests tells the dialog's side that
  // the slow request has begun, and cancels holds that request until the source's cancel function
  // is called.
  std::counting_semaphore cancels(0), slowRequests(0);
  std::vector<std::string> listed;
  // Plays the agent, on a thread other than the dialog's; on the same one, the wait for
  // slowRequests below would never end. It notes the domains it is asked for, so that repeated
  // requests would show.
  const auto ask = [&](admin::AdminVerb verb, const std::string& domain, AttributeList& names,
                       Diagnostics& diagnostics) {
    if (verb == admin::AdminVerb::ListDomains) {
      for (const char* name : {"SLOW", "SALES", "GONE", "AUDIT"})
        names.add(kBREM_OSATTRIB_DOMAIN, name);
      return;
    }
    listed.push_back(domain);
    if (domain == "SLOW") slowRequests.release(), cancels.acquire();
    if (domain == "GONE") diagnostics.addMessage("No such domain");
    names.add(kBREM_OSATTRIB_USER, domain + "\\anna");
  };
  AccountSource source{Accounts::kUsers, true, ask, [&] { cancels.release(); }};
  const auto choose = [](QWidget& dialog, const QString& domain) {
    user::find<QComboBox>(dialog, "domain").setCurrentText(domain);
  };
  const auto awaitNames = [](QWidget& dialog) -> QTreeWidget& {
    auto& accounts = user::find<QTreeWidget>(dialog, "accounts");
    EXPECT_TRUE(QTest::qWaitFor([&] { return accounts.isVisible(); }, 60000));
    return accounts;
  };
  // The domains were given unsorted, yet AUDIT comes up first. Waiting for slowRequests makes sure
  // that SLOW is really under way when it is left for SALES, whose names must then appear and not
  // those of SLOW.
  const auto wander = [&](QWidget& dialog) {
    EXPECT_EQ(awaitNames(dialog).topLevelItem(0)->text(0), "AUDIT\\anna");
    choose(dialog, "SLOW");
    slowRequests.acquire();
    user::savePicture(dialog, "console-add-users-working");
    choose(dialog, "SALES");
    EXPECT_EQ(awaitNames(dialog).topLevelItem(0)->text(0), "SALES\\anna");
    user::savePicture(dialog, "console-add-users-domain");
    const auto hasFailed = [&] { return user::textOf(dialog, "status").contains("could not"); };
    answering([&] { choose(dialog, "GONE"), (void)QTest::qWaitFor(hasFailed, 60000); },
              {failure("No such domain")});
    user::click(dialog, "cancel");
  };
  answering([&] { EXPECT_FALSE(browseUsers(source, false)); }, {{"Add Users", wander}});

  const auto pick = [&](QWidget& dialog) {
    choose(dialog, "SALES");
    awaitNames(dialog).topLevelItem(0)->setSelected(true);
    user::click(dialog, "ok");
  };
  answering(
      [&] { EXPECT_STREQ(browseUsers(source, false)->text(kBREM_OSATTRIB_USER), "SALES\\anna"); },
      {{"Add Users", pick}});
  // Two dialogs used the same source, and AUDIT and SALES came up in both, but they were requested
  // once: the second dialog lives on the names that the source kept.
  EXPECT_THAT(listed, ElementsAre("AUDIT", "SLOW", "SALES", "GONE"));
}

TEST_F(Shell, TheTraceIsReadInBlocksAndSavedWholeOrNotAtAll) {
  lfcla("ProfileEventTraceCreate Local");
  startAgent();
  admin.add("remote", address);
  EventLogEngine trace({}, 2);
  trace.setRemote(data().getAdminHandle().connection(), false, "Local");
  EXPECT_FALSE(trace.loadEvents());  // there is no file yet, which is no error
  const auto runService = [&] {
    ASSERT_TRUE(data().startService(keyOfService("Local")) &&
                data().stopService(keyOfService("Local")));
  };
  // A run leaves at least a start and a stop, so three runs give the six events or more that are
  // required below.
  for (int run = 0; run < 3; ++run) runService();
  ASSERT_TRUE(trace.loadEvents());
  const uint32_t count = trace.getEvents();
  ASSERT_GE(count, 6U);
  // Index 0 is the newest event and count - 1 the oldest. An index equal to the count gives null
  // rather than an error.
  EXPECT_EQ(trace.getEvent(count - 1)->id, kBREV_SERVICE_STARTED);
  EXPECT_EQ(trace.getEvent(0)->id, kBREV_SERVICE_STOPPING);
  EXPECT_EQ(trace.getEvent(count), nullptr);

  // Reading the oldest event moves away from the start, and another run then makes the trace
  // longer. Index 2 must still mean the same event, although newer ones now stand before it in the
  // file.
  const int32_t third = trace.getEvent(2)->id;
  trace.getEvent(count - 1);
  runService();
  EXPECT_EQ(trace.getEvent(2)->id, third);

  trace.setFilter("${EventId} = 11");
  const std::string file = folder.write("events.csv", "precious");
  {
    // The limit holds to the end of this block. The export fails midway, and the old contents of
    // the file must survive it.
    const support::FullDisk full(20);
    answering([&] { EXPECT_FALSE(trace.saveEvents(data(), file, 0)); }, {failure("export")});
  }
  EXPECT_EQ(platform::readFile(file), "precious");
  // The filter counts from the next load on. Four runs have been made by now, and one event of
  // each passes, so the file has a heading and four lines.
  ASSERT_TRUE(trace.loadEvents() && trace.saveEvents(data(), file, 0));
  EXPECT_EQ(trace.getEvents(), 4U);
  const std::string saved = platform::readFile(file);
  EXPECT_EQ(std::ranges::count(saved, '\n'), 1 + 4) << saved;
  agent.reset();
  answering([&] { EXPECT_FALSE(trace.saveEvents(data(), file, 0)); }, {failure("onnection")});
  EXPECT_EQ(platform::readFile(file), saved);
}

TEST_F(Shell, TheMonitorIsFetchedAndClosesWithItsSession) {
  lfcla("ProfileMonitorCreate Agent no");
  startAgent();
  admin.add("remote", address);
  MonitorEngine monitor;
  monitor.attach(data().getAgentAdminHandle().connection());
  // Nothing can be queued below a root that hasn't been fetched yet. Afterwards requests are
  // queued first and sent together by executeRequests.
  EXPECT_FALSE(monitor.queueChildren("root.Services", true));
  ASSERT_TRUE(monitor.queueRoot(true) && monitor.executeRequests());
  EXPECT_TRUE(admin::BRADMCLT_Tree_FindSessions(monitor.tree(), {"Agent"}));
  EXPECT_TRUE(monitor.queueService(*data().getManagerServiceAttributes(), false) &&
              monitor.executeRequests());
  agent.reset();
  // Either step may be the one that notices the lost session; what counts is that the two together
  // don't succeed and that the engine then calls itself unavailable.
  EXPECT_FALSE(monitor.queueRoot(false) && monitor.executeRequests());
  EXPECT_FALSE(monitor.isAvailable());
}

}  // namespace
}  // namespace snapin
