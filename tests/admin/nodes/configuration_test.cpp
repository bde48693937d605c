// What the nodes do to a configuration: data sources, attributes, the wizard, profiles, raw view.
#include <QCheckBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QTextBlock>

#include "platform/paths.h"
#include "tests/admin/nodes/fixture.h"

namespace nodes {
namespace {

// The captures are by value, as the answer runs when the dialog opens, long after the three
// references have gone.
ExpectedDialog newAttribute(const QString& attribute, const QString& field, const QString& value) {
  return {"New Attribute", [=](QWidget& dialog) {
            pick(dialog, "attribute", attribute);
            type(dialog, field, value);
            click(dialog, "ok");
          }};
}

// Takes a data source from the menu to the file and on to an ODBC client, so that what the console
// saved is judged by a program that knows nothing of the console.
TEST_F(Pictures, ADataSourceMadeOnAFileAnswersAQuery) {
  user.add("offline", model);
  go({"Local", "Data Source Settings", "Default"});
  EXPECT_THAT(user.menu({"Action"}), AllOf(Not(Contains("Rename")), Not(Contains("Delete"))));
  // Two are made: "New Data source" is there to be deleted below, while Survey, made last and so
  // still selected, goes through the refused renames and is then queried.
  for (const char* name : {"New Data source", "Survey"}) {
    go({"Local", "Data Source Settings"});
    act({"New", "Data source"});
    user.typeName(name);
  }
  // The fixture's model already holds "Default", so "default" is refused although it differs in
  // case; a single blank counts as no name.
  for (const auto& [name, refusal] : {std::pair{"default", "is unique"}, {" ", "needs a name"}}) {
    act({"Rename"});
    answering([&] { user.typeName(name); }, {box("Rename data source", refusal)});
  }
  // One character more than the 64 that are allowed.
  act({"Rename"});
  answering([&] { user.typeName(QString(65, 'x')); }, {box("Too Long", "at most 64")});
  // A step of a path may be just the start of a name: "New" reaches "New Data source", as the
  // question below confirms.
  go({"Local", "Data Source Settings", "New"});
  // The answer "no" has to leave the data source in place, or the second Delete would have nothing
  // to ask about.
  act({"Delete"}, {box("Delete Instance", "\"New Data source\"", "no")});
  act({"Delete"}, {box("Delete Instance", "\"New Data source\"", "yes")});

  go({"Local", "Data Source Settings", "Survey"});
  // A row is its columns joined by '|', here name, type and value. The console moves to the
  // General page by itself, where the new attribute is then selected. Unlike a data source, the
  // attribute is deleted with no question expected.
  act({"New", "Attribute"}, {newAttribute("DataSourceSchemaFilter", "text", "x")});
  EXPECT_EQ(user.shownPath().back(), "General");
  user.selectRow("DataSourceSchemaFilter|String|x");
  act({"Delete"});
  EXPECT_THAT(user.rows(), Not(Contains(Begins("DataSourceSchemaFilter"))));
  // Moves the store out of "data", the folder that Default uses, so that files found in "survey"
  // at the end can only come from this data source.
  go({"Local", "Data Source Settings", "Survey", "Provider"});
  user.selectRow("DataSourceIPSchemaPath|String|data");
  properties([](QWidget& sheet) {
    type(sheet, "text", "survey");
    savePicture(sheet, "nodes-attribute");
  });
  EXPECT_THAT(user.rows(), Contains("DataSourceIPSchemaPath|String|survey"));
  picture("data-source");
  save();

  // lfconsole reads the saved file in a process of its own, so the list shows what was written and
  // not what the open console holds in memory.
  EXPECT_EQ(support::Program(
                {"lfconsole", "--offline", model, "--print", "Services", "Local", "Data Source"})
                .readAll(),
            "Name\tType\nDefault\tData source\nSurvey\tData source\n");
  const platform::TemporaryFolder odbc;
  // Host carries the path of the model file and Port the name of the service, in place of a
  // network address.
  odbc.write("odbc.ini", "[survey]\nDriver=" LIBRARY_FOLDER "/libodbcdriver.so\nHost=" + model +
                             "\nPort=Local\nServerDataSource=Survey\n");
  // The only row holds 6, so the query gives 6 * 7 = 42, the whole of the answer expected below.
  odbc.write("queries",
             "CREATE TABLE t (age INTEGER)\nINSERT INTO t VALUES (6)\nSELECT age * 7 FROM t\n");
  // The folder that the edited path names is made first, next to the model and not in the
  // directory isql runs in. isql itself is not built with the sanitizer, so the sanitizer's
  // library is preloaded for the driver's sake; leak detection is off, as leaks would turn the
  // exit status into a failure. $PWD is the ODBC folder by then, because of the cd.
  const std::string isql = "mkdir " + folder.pathOf("survey") + "; cd " + odbc.path() +
                           "; LD_PRELOAD=" SANITIZER_LIBRARY
                           " ASAN_OPTIONS=detect_leaks=0 ODBCSYSINI=$PWD "
                           "ODBCINI=$PWD/odbc.ini isql -3 -v -b -d, survey <queries >answers 2>&1";
  EXPECT_EQ(std::system(isql.c_str()), 0);
  EXPECT_THAT(platform::readFile(odbc.pathOf("answers")), ::testing::Eq("42\n"));
  // Files here show that the table went to the edited path.
  EXPECT_THAT(platform::listFolder(folder.pathOf("survey")), Not(IsEmpty()));
}

TEST_F(Pictures, TheWizardKeepsTheLastChoiceAndRefusesUnfitNames) {
  user.add("offline", model);
  go({});
  const auto fillIn = [](QWidget& wizard) {
    savePicture(wizard, "nodes-wizard-type");
    // Goes on with the preselected type and comes back, so that the wizard has already built its
    // second page for another choice. "A small" must replace it, which the ServiceInfo of the
    // saved service shows.
    click(wizard, "next");
    click(wizard, "back");
    pick(wizard, "service type", "A small");
    click(wizard, "next");
    auto& name = find<QLineEdit>(wizard, "service name");
    // insert() passes the field's validator, which setText() would skip. Each text holds one
    // character that a name may not have, and is dropped whole: not even the "a" gets in.
    for (const char* pasted : {"a.b", "a,b", "a/b", "a\"b", "a\x01"}) name.insert(pasted);
    EXPECT_EQ(name.text(), "");
    EXPECT_FALSE(find(wizard, "finish").isEnabled());
    // Three tries in one wizard, which stays open after a refusal: "LOCAL" is the existing Local
    // in other case, "All" is taken for something else, and "Sales" is accepted. The two boxes
    // given to act below stand in the same order.
    type(wizard, "service name", "LOCAL");
    click(wizard, "finish");
    type(wizard, "service name", "All");
    click(wizard, "finish");
    type(wizard, "service name", "Sales");
    savePicture(wizard, "nodes-wizard-name");
    click(wizard, "finish");
  };
  act({"New", "Service"}, {{"Add Service", fillIn},
                           box("Create Service", "already exists"),
                           box("Create Service", "for something else")});
  EXPECT_EQ(user.shownPath().back(), "Sales");
  properties([](QWidget& sheet) {
    turnToPage(sheet, "Debug Log Level");
    click(sheet, "warnings");
  });
  save();
  EXPECT_THAT(platform::readFile(model),
              AllOf(HasSubstr("ServiceLogging=5"), HasSubstr("ServiceName=Sales")));
  EXPECT_THAT(lfcla("ServiceInfo Sales"), HasSubstr("A small service"));

  user.select({"", "Service Templates"});
  picture("templates");
  // The model already has a service of type 0, so the agent's template is turned down before a
  // wizard opens.
  answering([&] { user.openRow("The agent|Service Template"); },
            {box("Create Service", "Only one Agent")});
  // A wizard started from a template has its type already, so the name can be typed at once.
  const auto giveName = [](QWidget& wizard) {
    type(wizard, "service name", "Archive"), click(wizard, "finish");
  };
  answering([&] { user.openRow("A database"); }, {{"Add Service", giveName}});
  save();
  EXPECT_THAT(lfcla("ServiceInfo Archive"), HasSubstr("A database service"));
  // Without the setting switched on below, a template's attributes can be looked at but not
  // deleted.
  user.select({"", "Service Templates", "A small", "General"});
  user.selectRow("ServiceMaxThreads");
  EXPECT_THAT(user.menu({"Action"}), Not(Contains("Delete")));

  user.enableSetting("EditTemplates");
  user.press("Reload");
  // Of the fixture's three templates the agent's is left, and it does not count: Add Service
  // answers with the box instead of opening the wizard.
  for (const char* name : {"A small", "A database"}) {
    user.select({"", "Service Templates", name});
    act({"Delete"}, {box("Delete Instance", name, "yes")});
  }
  answering([&] { user.press("Add Service"); }, {box("Create Service", "no Service Template")});
}

TEST_F(Pictures, ProfilesAreEditedOnThePageOfTheirKind) {
  lfcla("ProfileMonitorCreate Local no");
  lfcla("ProfileEventTraceCreate Local");
  user.add("offline", model);
  go({"Local", "Profiles"});
  user.selectRow("Monitoring|Monitoring Profile");
  properties([](QWidget& sheet) {
    // A click toggles. "service transactions" was on in the profile that lfcla made, so it must
    // read as off when the sheet is opened again.
    click(sheet, "service transactions");
    click(sheet, "session enable");
    // The details of statements stay disabled as long as "statement enable" is off, which the
    // second sheet confirms.
    EXPECT_FALSE(find(sheet, "statement sql (last)").isEnabled());
    savePicture(sheet, "nodes-profile-monitoring");
  });
  // Opens the sheet anew, so that the boxes show what was stored and not what was clicked.
  properties([](QWidget& sheet) {
    for (const auto& [name, isOn] : {std::pair{"service active sessions", true},
                                     {"service transactions", false},
                                     {"session info", false},
                                     {"statement enable", false}})
      EXPECT_EQ(find<QCheckBox>(sheet, name).isChecked(), isOn) << name;
  });

  user.selectRow("Event Tracing|");
  properties([](QWidget& sheet) {
    auto& filter = find<QPlainTextEdit>(sheet, "filter");
    // Partially checked, as the profile holds some events of this group and not the others.
    EXPECT_EQ(find<QCheckBox>(sheet, "others").checkState(), Qt::PartiallyChecked);
    click(sheet, "others");
    // This event takes no filter, hence the read-only field. The two statement events that follow
    // do, and one text typed while both are selected goes to both.
    selectItems(sheet, "events", {"Cursor Opened"});
    EXPECT_TRUE(filter.isReadOnly());
    selectItems(sheet, "events", {"Statement Executed", "Statement Prepared"});
    // An operator without its right side is a syntax error; the text set next completes it.
    filter.setPlainText("${statement} contains");
    answering([&] { click(sheet, "check syntax"); }, {box("Syntax Check", "Syntax error")});
    filter.setPlainText("${statement} contains \"not\"");
    // Two ranges are expected: ${statement} in italics and contains in bold. A third would mean
    // that the quoted "not" was taken for a word of the filter language. ASSERT is used because
    // the next line indexes both ranges.
    const auto formats = filter.document()->begin().layout()->formats();
    ASSERT_EQ(formats.size(), 2);
    EXPECT_TRUE(formats[0].format.fontItalic() && formats[1].format.fontWeight() == QFont::Bold);
    answering([&] { click(sheet, "check syntax"); }, {box("Syntax Check", "contains no errors")});
    savePicture(sheet, "nodes-profile-events");
    // Events with different filters show an empty field. That emptiness must not be written back:
    // Statement Executed still has to keep its filter.
    selectItems(sheet, "events", {"Statement Executed", "Statement Opened"});
    EXPECT_EQ(filter.toPlainText(), "");
    // Clears the filter of one of the two events that got it, so that the saved file should hold
    // it once.
    selectItems(sheet, "events", {"Statement Prepared"});
    filter.clear();
  });
  save();
  const std::string saved = platform::readFile(model);
  EXPECT_THAT(saved, AllOf(HasSubstr("contains"), Not(HasSubstr("Statements"))));
  // The first and the last occurrence coincide only if there is one, or none; the line above has
  // ruled out none.
  EXPECT_EQ(saved.find("contains"), saved.rfind("contains"));
}

TEST_F(Pictures, ActionsWrittenByHandGoOnlyAfterAQuestion) {
  lfcla("ProfileMonitorCreate Local no");
  lfcla("ProfileEventTraceCreate Local");
  std::string text = platform::readFile(model);
  const std::string byHand = "ProfileEntryAction=DestroyObject (\"root.mine\")\n";
  // The last action line of the file is in the Event Tracing profile and the first in the
  // Monitoring one, so both get an action that their page cannot show.
  text.insert(text.rfind("ProfileEntryAction="), byHand);
  text.insert(text.find("ProfileEntryAction="), byHand);
  // The first action line is by now the one just inserted, so the filter ends up right above it,
  // in the same entry of the Monitoring profile.
  text.insert(text.find("ProfileEntryAction="), "ProfileEntryFilter=${SessionId} > 3\n");
  platform::writeFile(model, text);
  user.add("offline", model);
  go({"Local", "Profiles"});
  // Each row with a box of its page, and what the question must name.
  const std::array<const char*, 3> cases[] = {
      {"Monitoring|", "service transactions", ": ${SessionId} > 3\n"},
      {"Event Tracing|", "network", ": DestroyObject (\"root.mine\")\n\n"}};
  for (const auto& [row, field, lost] : cases) {
    user.selectRow(row);
    // Opening and closing the sheet without a change must neither ask nor alter anything, although
    // the profile has handwritten parts.
    properties([](QWidget&) {});
    properties(
        [field = field, lost = lost](QWidget& sheet) {
          click(sheet, field);
          // The question is photographed first and then handed to the answer of an ordinary box,
          // which looks for the text that would be lost. After "no" the sheet is still open, so it
          // is left by "cancel".
          const auto refuse = [&](QWidget& question) {
            savePicture(question, "nodes-profile-question");
            box("", lost, "no").answer(question);
          };
          answering([&] { click(sheet, "ok"); }, {{"", refuse}});
        },
        "cancel");
  }
  // Proves that neither the untouched sheets nor the refused changes reached the configuration.
  answering([&] { user.press("Save"); }, {box("Save", "No modifications", "no")});

  for (const auto& [row, field, lost] : cases) {
    user.selectRow(row);
    properties([field = field](QWidget& sheet) {
      click(sheet, field);
      // Once this is agreed to, the handwritten part is gone: the second click and the closing of
      // the sheet bring no further question. That click also puts the box back as it was.
      answering([&] { click(sheet, "apply"); }, {box("", "root.mine", "yes")});
      click(sheet, field);
    });
  }
  save();
  EXPECT_THAT(platform::readFile(model), Not(HasSubstr("root.mine")));
}

// Covers the variants that lfcla can produce: a profile with performance monitoring, one for
// another connection model, and a filter on an event. No sheet here is given a question to answer,
// so mistaking one of them for handwritten would show.
TEST_F(Nodes, NoProfileThatLfclaMakesPassesForOneWrittenByHand) {
  giveProfiles("Agent");
  // With this attribute set, Local's row starts with "Monitoring (Agent)|", where the tests above
  // that do not set it find "Monitoring|".
  lfcla("ServiceAttributeAdd Local ServiceConnectionModel Process/Connection");
  lfcla("ProfileMonitorCreate Local no");
  lfcla("ProfileEventTraceCreate Local");
  // The same text as the filter that needs a question in the test above, but set by lfcla on an
  // event that can have one. It must survive the change of another box.
  lfcla("pete Local statement enable '${SessionId} > 3'");
  user.add("offline", model);
  for (const char* service : {"Agent", "Local"}) {
    go({service, "Profiles"});
    user.selectRow(service == std::string("Agent") ? "Performance Monitoring|"
                                                   : "Monitoring (Agent)|");
    properties([](QWidget& sheet) { click(sheet, "session enable"); });
    user.selectRow("Event Tracing");
    properties([](QWidget& sheet) { click(sheet, "network"); });
  }
  save();
  EXPECT_THAT(platform::readFile(model), HasSubstr("${SessionId} > 3"));
}

TEST_F(Pictures, AProfileGoesWholeOrNotAtAll) {
  lfcla("ProfileMonitorCreate Local no");
  lfcla("ProfileEventTraceCreate Local");
  // Profile 7 has no entries and is listed as unrecognized, however its description reads. Profile
  // 8 has a known description but an action that does not fit it. The entry belongs to 8 by its
  // ProfileId, not by its place in the file.
  appendToModel(
      "[Profile_7]\nProfileId=7\nProfileDescription=monitoring\nProfileEnableList="
      "Local\nProfileEnableList=Agent\n"
      "[Profile_8]\nProfileId=8\nProfileDescription=Performance Monitoring "
      "(Agent)\nProfileEnableList=Local\n"
      "[ProfileEntry_900]\nProfileId=8\nProfileEntryEventId=11\nProfileEntryDestination="
      "1\nProfileEntryAction=SystemLog ( )\n");
  user.enableSetting("ShowProfiles");
  user.add("offline", model);
  go({"Local", "Profiles"});
  user.selectRow("Performance");
  properties(
      [](QWidget& sheet) {
        // Even an unchanged sheet is refused on "ok" for such a profile, and stays open until
        // "cancel".
        answering([&] { click(sheet, "ok"); }, {box("", "cannot be edited here")});
      },
      "cancel");
  user.selectRow("monitoring|Unrecognized");
  properties([](QWidget& sheet) { savePicture(sheet, "nodes-profile-unknown"); });
  // Below a service, Delete takes just that service off the profile's list, without a question;
  // Agent remains. Below Profiles, the same command means the whole profile and asks.
  act({"Delete"});
  user.select({"", "Profiles", "monitoring"});
  EXPECT_THAT(user.rows(), ElementsAre("ProfileEnableList|String|Agent"));
  act({"Delete"}, {box("Delete Profile", "\"monitoring\"", "no")});
  EXPECT_EQ(user.shownPath().back(), "monitoring");

  user.select({"", "Profiles", "Performance"});
  properties([](QWidget& sheet) {
    turnToPage(sheet, "Actions");
    selectItems(sheet, "event", {"Service Started"});
    selectItems(sheet, "do", {"SystemLog ( )"});
    const auto edit = [](QWidget& dialog) {
      find<QPlainTextEdit>(dialog, "action").setPlainText("CorvantisLog ( )");
      savePicture(dialog, "nodes-profile-action");
      click(dialog, "ok");
    };
    // The list gets the focus first, as Return is meant for its selected action and not for the
    // sheet.
    find(sheet, "do").setFocus();
    answering([&] { press(sheet, Qt::Key_Return); }, {{"Edit Action", edit}});
    // Leaves the event and comes back, which fills the list again: the edited action must have
    // been kept by the sheet, not just by the list.
    selectItems(sheet, "event", {"Service Stopping"});
    selectItems(sheet, "event", {"Service Started"});
    EXPECT_THAT(itemsOf(sheet, "do"), ElementsAre("CorvantisLog ( )"));
    savePicture(sheet, "nodes-profile-actions");
    // Actions belong to a place as well as to an event, so another place shows none for the same
    // event.
    pick(sheet, "occurs in", "Local Agent");
    EXPECT_THAT(itemsOf(sheet, "do"), IsEmpty());
  });
  // The tick behind the untick finds no profile to change.
  user.select({"", "Profiles", "Monitoring"});
  properties([](QWidget& sheet) {
    savePicture(sheet, "nodes-profile-general");
    tick(sheet, "services", "Local", false);
    tick(sheet, "services", "Agent", true);
  });
  // Monitoring is missing from these rows, as Local was its only service. The "monitoring" in
  // small letters is profile 7.
  user.select({"", "Profiles"});
  EXPECT_THAT(user.rows(),
              ElementsAre(Begins("Event Tracing"), Begins("monitoring"), Begins("Performance")));

  go({"Local"});
  // Deleting the service also removes the profiles that were enabled for it alone. Profile 7 stays
  // because of Agent.
  act({"Delete"}, {box("Delete Service", "\"Local\"", "yes")});
  user.select({"", "Profiles"});
  EXPECT_THAT(user.rows(), ElementsAre(Begins("monitoring")));
  save();
  // Entries must go along with their profiles. The match minds case, so the "localhost" of the
  // addresses does not count as "Local".
  EXPECT_THAT(platform::readFile(model),
              AllOf(Not(HasSubstr("Local")), Not(HasSubstr("ProfileEntry"))));
}

TEST_F(Pictures, GlobalSettingsInterfacesAndMapsAppearForAModelThatHasThem) {
  appendToModel(kGlobalSettings);
  agent.emplace(model, "Agent");
  // The agent started above serves the same file, so both ways of opening it must give the same
  // rows. The console is cleared in between, or the first root would still be there.
  for (const bool isOffline : {true, false}) {
    user.console().clear();
    user.add(isOffline ? "offline" : "remote", isOffline ? model : "localhost:" + port);
    user.select({""});
    EXPECT_THAT(user.rows(),
                ElementsAre(Begins("Global Settings"), Begins("RDX Interfaces"), Begins("UID Maps"),
                            Begins("Services"), Begins("Service Templates")));
    user.select({"", "Global"});
    EXPECT_THAT(user.rows(), ElementsAre("KOSGlobalId|String|KOSGlobal",
                                         "ServiceDescription|String|Everywhere"));
    user.select({"", "UID Maps", "STAFF"});
    picture("uid-map");
    user.select({"", "RDX", "Main"});
    properties([](QWidget& sheet) { savePicture(sheet, "nodes-instance"); });
    picture("global-settings");
    go({"Local"});
    EXPECT_THAT(user.menu({"Action"}), AllOf(Not(Contains("New")), Not(Contains(Holds("Start")))));
  }
}

TEST_F(Pictures, TheRawViewCopiesInstancesAndKeepsASheetOpenOverARefusal) {
  user.enableSetting("EnableRawView");
  user.add("offline", model);
  user.select({""});
  act({"Raw View"});
  // The dialogs are listed in the order they open: "change" in the first opens the second, which
  // takes the key before the first is closed by "ok".
  const auto withKey = [](const QString& name) -> std::vector<ExpectedDialog> {
    return {{"Add Instance", [](QWidget& dialog) { click(dialog, "change"), click(dialog, "ok"); }},
            {"", [=](QWidget& dialog) { type(dialog, "text", name), click(dialog, "ok"); }}};
  };
  // Instances are numbered from 0, so #2 is the template Small, and its copy becomes #3 with the
  // same ServiceMaxThreads of 3.
  user.select({"", "ServiceTemplate", "ServiceTemplate #2"});
  act({"Copy"});
  user.select({"", "DataSource"});
  // The copied instance is a ServiceTemplate, so it cannot be pasted among the data sources.
  EXPECT_THAT(user.menu({"Action"}), Not(Contains("Paste")));
  user.select({"", "ServiceTemplate"});
  act({"Paste"}, withKey("Copy"));
  EXPECT_EQ(user.shownPath().back(), "ServiceTemplate #3");
  EXPECT_THAT(user.rows(), AllOf(Contains("ServiceIdentification|String|Copy"),
                                 Contains("ServiceMaxThreads|Integer|3")));
  picture("raw-view");

  user.selectRow("ServiceIdentification");
  properties([](QWidget& sheet) {
    // "Small" is still the key of the copied original. The refusal leaves the sheet open, so that
    // a free key can be typed into it.
    type(sheet, "text", "Small");
    answering([&] { click(sheet, "ok"); }, {box("Change Attribute", "already has this key")});
    type(sheet, "text", "Smaller");
  });
  user.select({"", "ServiceTemplate"});
  act({"New", "ServiceTemplate instance"}, withKey("Empty"));
  save();
  EXPECT_THAT(lfcla("ServiceTemplateList"), AllOf(HasSubstr("Smaller"), HasSubstr("Empty")));

  // A service takes its data sources along.
  user.select({"", "DataSource", "DataSource #0"});
  user.select({"", "Service", "Service #0"});
  act({"Delete"}, {box("Delete Instance", "Service #0", "yes")});
  user.select({"", "DataSource"});
  EXPECT_THAT(user.rows(), IsEmpty());
}

TEST_F(Nodes, ADeleteThatIsRefusedSaysWhy) {
  user.enableSetting("EnableRawView");
  user.add("offline", model);
  user.select({""});
  act({"Raw View"});
  user.select({"", "Service", "Service #0"});
  // The instance goes while the question is open.
  const auto forestall = [&](QWidget& question) {
    // A second Delete runs from start to finish inside the answer to the first. Then the first is
    // confirmed too, for an instance that is gone.
    act({"Delete"}, {box("Delete Instance", "Are you sure", "yes")});
    box("Delete Instance", "Are you sure", "yes").answer(question);
  };
  act({"Delete"}, {{"Delete Instance", forestall}, box("Delete Instance", "no longer exists")});
}

TEST_F(Nodes, AServiceThatWasStartedMeanwhileIsNotDeleted) {
  connect("remote");
  // The stop goes past the console, so its tree is refreshed from the Services node before the
  // service can be found under its inactive name.
  const auto goToStoppedOne = [&] {
    askAgent("ServiceStop Local");
    go({});
    act({"Refresh"});
    go({"Local [inactive]"});
  };
  goToStoppedOne();
  // Started after the refresh: the console still shows the service as inactive and learns the
  // truth when it tries to delete.
  const support::ServiceProcess first(model, "Local");
  act({"Delete"}, {box("Delete Service", "is running")});
  EXPECT_EQ(user.shownPath().back(), "Local [active]");

  goToStoppedOne();
  act({"Delete"}, {box("Delete Service", "Are you sure", "yes")});
  // This time the service starts between the confirmed deletion and the saving, so the question
  // comes with the save. "cancel" keeps the service in the agent's list; "yes" stops it, which is
  // why wait() returns, and then saves.
  support::ServiceProcess second(model, "Local");
  act({"All Tasks", "Save conf"}, {box("Save", "is running", "cancel"), box("Save", "not saved")});
  EXPECT_THAT(askAgent("ServiceList"), HasSubstr("Local"));
  act({"All Tasks", "Save conf"}, {box("Save", "is running", "yes"), box("Save", "was saved")});
  EXPECT_EQ(second.wait(), 0);
  EXPECT_THAT(askAgent("ServiceList"), Not(HasSubstr("Local")));
}

TEST_F(Nodes, AWindowThatStaysOpenShowsWhatWasSavedOnClosing) {
  connect("remote");
  user.console().save(folder.pathOf("a.lfconsole"));
  user.choose({"View", "Taskpads"});  // so that closing has a second question
  go({"Local", "Configuration", "Data Source"});
  act({"New", "Data source"});
  user.typeName("Ours");
  // Goes through the agent behind the console's back, while "Ours" is still unsaved.
  askAgent("DataSourceCreate Local Theirs");
  // Saving is agreed to and the second question cancelled, so close() reports false. The window
  // must then show both data sources, its own and the one it had not read.
  answering([&] { EXPECT_FALSE(user.window().close()); },
            {box("Manager", "save your changes", "yes"), box("", "this console", "cancel")});
  go({"Local", "Configuration", "Data Source"});
  EXPECT_THAT(user.rows(), AllOf(Contains(Begins("Ours")), Contains(Begins("Theirs"))));
}

}  // namespace
}  // namespace nodes
