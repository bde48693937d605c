// The window and the module: managers, console files, refreshing, and the value editors.
#include <QtCore/qtestsupport_core.h>
#include <QtTest/qtestkeyboard.h>
#include <QtTest/qtestmouse.h>

#include <QApplication>
#include <QContextMenuEvent>
#include <QHeaderView>
#include <QListWidget>
#include <QMenu>
#include <QScopedValueRollback>
#include <QSpinBox>
#include <QTableView>
#include <QTextBrowser>
#include <QTimer>

#include "admin/console/registration.h"
#include "admin/snapin/shell/component_data.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/module.h"
#include "admin/snapin/shell/texts.h"
#include "admin/snapin/shell/value_editor.h"
#include "odbc/client/middleware/environment.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "tests/admin/console/fixture.h"
#include "tests/support/full_disk.h"

namespace snapin {
namespace {

// Adds one manager of each kind through the wizard, then takes the console through renaming,
// saving, reopening and a conflict over the file. The agent must run first, because the remote
// kind connects to it. Each kind has to show the same two services.
TEST_F(Pictures, TheWizardAddsEachKindAndAFileKeepsThem) {
  startAgent();
  user::savePicture(admin.window(), "console-empty");
  const auto add = [&](const char* kind) {
    const auto fill = [&](QWidget& wizard) {
      EXPECT_FALSE(user::find(wizard, "finish").isEnabled());
      user::click(wizard, kind);
      // Only "remote" starts with an r and asks for a port. The other two ask for a file.
      if (kind[0] == 'r') {
        user::find<QSpinBox>(wizard, "port").setValue(std::stoi(port));
      } else {
        user::type(wizard, "file", "/nowhere");
        // A path that does not exist brings up a message but leaves the wizard open, so the right
        // path can be typed next.
        answering([&] { user::click(wizard, "finish"); }, {box("Add Manager", "/nowhere")});
        user::type(wizard, "file", fromUtf8(model));
      }
      user::savePicture(wizard, QString("console-add-") + kind);
      user::click(wizard, "finish");
    };
    answering(
        [&] {
          // The empty console offers a button for the first manager. The later ones go through the
          // menu.
          admin.console().isEmpty() ? admin.press("Add Manager...") : admin.choose({"File", "Add"});
        },
        {{"Add Manager", fill}});
    EXPECT_THAT(admin.rows(), ElementsAre("Agent|Folder", "Local|Folder")) << kind;
  };
  for (const char* kind : {"offline", "local", "remote"}) add(kind);
  admin.select({});
  admin.choose({"Action", "Rename"});
  admin.typeName("At home");
  const QStringList names = {"At home", "Manager (localhost)",
                             fromUtf8("Manager (tcp://" + address + ")")};
  EXPECT_EQ(managersOf(admin.console()), names);

  const std::string file = folder.pathOf("all.lfconsole");
  answering(
      [&] {
        // The console has unsaved changes, so New first asks about them, and "yes" leads on to the
        // file chooser.
        admin.choose({"File", "New"});
      },
      {box("Console", "save this console", "yes"), fileChooser("Save Console", file)});
  // With the console emptied, no object of the module is left and it may be unloaded. Once the
  // file is open again, its managers hold the module, hence S_FALSE below.
  EXPECT_EQ(canUnloadNow(), S_OK);
  answering([&] { admin.choose({"File", "Open"}); }, {fileChooser("Open Console", file)});
  EXPECT_EQ(managersOf(admin.console()), names);
  EXPECT_EQ(canUnloadNow(), S_FALSE);
  EXPECT_FALSE(admin.console().isDirty());
  answering([&] { admin.choose({"File", "Remove"}); }, {box("Remove", "At home", "yes")});
  EXPECT_EQ(managersOf(admin.console()), names.mid(1));

  // Another console has added one to the list.
  std::vector<SavedSnapIn> theirs = readConsoleFile(file);
  // The file now has four managers, the three saved ones and a copy of the last, while the console
  // has two after the removal. Answering "no" must leave all four in place. After "yes" the file
  // holds the console's two, and a further save asks nothing because the file is as this console
  // left it.
  theirs.push_back(theirs.back());
  writeConsoleFile(file, theirs);
  answering([&] { EXPECT_FALSE(admin.console().save(file)); }, {box("", "Somebody else", "no")});
  EXPECT_EQ(readConsoleFile(file).size(), theirs.size());
  answering([&] { EXPECT_TRUE(admin.console().save(file)); }, {box("", "Somebody else", "yes")});
  EXPECT_TRUE(admin.console().save(file));
  EXPECT_EQ(readConsoleFile(file).size(), 2U);
}

TEST_F(Shell, ADamagedRecordFailsAloneAndKeepsItsBytes) {
  const std::string file = folder.pathOf("a.lfconsole");
  admin.add("offline", model);
  ASSERT_TRUE(admin.console().save(file));
  const SavedSnapIn good = readConsoleFile(file).at(0);
  // A record is 1796 bytes written as hexadecimal, two digits to a byte, so 3592 characters.
  ASSERT_EQ(good.record.size(), 2 * 1796U);
  // Overwrites bytes of the good record. Offset and length count bytes and are doubled for the
  // digits: offset 12 with 260 bytes replaces 520 digits from position 24. The record keeps its
  // length, so only the content is wrong.
  const auto with = [&](size_t offset, const std::string& bytes) {
    return SavedSnapIn{
        good.classId,
        std::string(good.record).replace(2 * offset, 2 * bytes.size(), toHexadecimal(bytes))};
  };
  // The cases are a record cut short, one that is not hexadecimal, a class makeShell refuses, two
  // changed single bytes, and two long runs of x without a zero byte.
  for (const SavedSnapIn& bad : {SavedSnapIn{good.classId, good.record.substr(0, 2000)},
                                 {good.classId, "xyz"},
                                 {"{unknown}", good.record},
                                 with(4, "\7"),
                                 with(8, "\6"),
                                 with(12, std::string(260, 'x')),
                                 with(1043, std::string(265, 'x'))}) {
    // The damaged manager comes first, so the message must name number 1 and the good one behind
    // it must still load. Saving then has to reproduce the file byte for byte, the damaged record
    // included.
    writeConsoleFile(file, {bad, good});
    const std::string before = platform::readFile(file);
    answering([&] { admin.console().open(file); }, {box("", "Manager 1 of the console file")});
    EXPECT_THAT(managersOf(admin.console()),
                ElementsAre("Manager (failed to load)", fromUtf8("Manager (" + model + ")")));
    EXPECT_TRUE(admin.console().save(file));
    EXPECT_EQ(platform::readFile(file), before);
  }
  // The model is an existing file of another format. It is neither opened as a console nor
  // overwritten by one, and its text must still be there afterwards.
  answering([&] { EXPECT_FALSE(admin.console().open(model)); }, {box("", "is no console file")});
  answering([&] { EXPECT_FALSE(admin.console().save(model)); }, {box("", "is not replaced")});
  EXPECT_THAT(platform::readFile(model), HasSubstr("Sales"));

  admin.console().showManager(true);
  admin.choose({"View", "Taskpads"});
  // The disk stays full until the end of the test. A failed save must leave the earlier file with
  // its two managers, and the console must still count as changed.
  const support::FullDisk full(100);
  answering([&] { EXPECT_FALSE(admin.console().save(file)); }, {box("", "could not be saved")});
  EXPECT_TRUE(admin.console().isDirty());
  EXPECT_EQ(readConsoleFile(file).size(), 2U);
}

// A setting is found whatever the case of its name, and registering clears it. Unregistering
// removes the server entry again.
TEST_F(Shell, RegisteringNamesTheLibraryAndRemovesTheSettings) {
  admin.enableSetting("ShowProfiles");
  EXPECT_TRUE(ManagerSettings::isSettingEnabled("showprofiles"));
  EXPECT_EQ(updateRegistry(true), S_OK);
  EXPECT_FALSE(ManagerSettings::isSettingEnabled("ShowProfiles"));
  const std::string server = classKey(kManagerClass) + "\\InprocServer32";
  EXPECT_THAT(registeredText(server, "").value_or(""), HasSubstr("console_test"));
  EXPECT_EQ(updateRegistry(false), S_OK);
  EXPECT_FALSE(registeredText(server, ""));

  // The pointer starts out as its own address, so that the check for null proves that a failing
  // call clears it.
  void* factory = &factory;
  EXPECT_EQ(getClassObject(nullptr, {}, IID_IClassFactory, &factory), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(factory, nullptr);
}

TEST_F(Shell, AnInstallersPlaceholderBecomesAManagerAtItsFirstUse) {
  const std::string file = folder.pathOf("installed.lfconsole");
  admin.enableSetting("CreateOfflineMscForInstaller");
  // With this setting Add makes a manager at once, with no wizard to answer.
  admin.choose({"File", "Add"});
  EXPECT_THAT(managersOf(admin.console()), ElementsAre("Manager (local configuration)"));
  admin.console().save(file);
  updateRegistry(false);
  // Opening the placeholder makes it look for a configuration file. None is found yet, so a
  // message appears.
  answering([&] { admin.console().open(file); }, {box("Manager", "Configuration file not found")});

  const std::string settings = ModuleEnvironment::get().iniPath;
  const std::string kept = platform::readFile(settings);
  // The settings now name the model as the configuration file, and the same console file opens as
  // a manager of that model. The old text goes back right after opening, so that later tests find
  // the settings unchanged.
  platform::replaceFile(settings, platform::editIniText(kept, "BREMDM", "BREMDM", model));
  admin.console().open(file);
  platform::replaceFile(settings, kept);
  EXPECT_THAT(managersOf(admin.console()), ElementsAre(fromUtf8("Manager (" + model + ")")));
}

TEST_F(Shell, ARefreshKeepsTheSelectionTheOrderAndTheWidths) {
  admin.add("offline", model);
  admin.select({"", "Local", "Sales"});
  QHeaderView& header = *user::find<QTableView>(admin.window(), "details").horizontalHeader();
  header.resizeSection(0, 123);
  // Clicks 20 pixels into the third column, the values. Its position is asked for because the
  // first column has just been resized.
  QTest::mouseClick(header.viewport(), Qt::LeftButton, {},
                    {header.sectionViewportPosition(2) + 20, 5});
  // Sorted by value, with numbers compared as numbers: 9 comes before 10, which as plain text
  // would be the other way round. Texts follow the numbers.
  const QStringList sorted = {"DataSourceWorkArounds2|Integer|9",
                              "DataSourceWorkArounds|Integer|10", "DataSourceIPType|String|LFCSV",
                              "ServiceName|String|Local", "DataSourceName|String|Sales"};
  EXPECT_EQ(admin.rows(), sorted);
  admin.selectRow("DataSourceIPType");

  admin.press("Reload");
  EXPECT_THAT(admin.shownPath(), ElementsAre("Configuration", "Local", "Sales"));
  EXPECT_EQ(admin.rows(), sorted);
  // DataSourceIPType is still the current row, the third in the sorted order.
  EXPECT_EQ(admin.console().pane().view().currentIndex().row(), 2);
  EXPECT_EQ(header.sectionSize(0), 123);

  // A node whose entity has gone leaves the tree, and its parent is shown.
  admin.select({"", "Local", "Sales"});
  // Deletes the entity directly in the data, so the window learns of it only when F5 makes the
  // node reload.
  data().deleteInstance(kBREM_ENTITY_DATASOURCE, keyOfSource("Local", "Sales"));
  user::press(admin.window(), Qt::Key_F5);
  EXPECT_THAT(admin.rows(), ElementsAre("Default|Folder|"));
  EXPECT_EQ(user::textOf(admin.window(), "status"), "Done");
  admin.selectRow("Default");
  // The key acts on the selected row, not on the shown service, so Default goes and Local stays on
  // show.
  user::press(admin.window(), Qt::Key_Delete);
  EXPECT_TRUE(admin.rows().empty());
  EXPECT_THAT(admin.shownPath(), ElementsAre("Configuration", "Local"));
}

TEST_F(Pictures, TheMouseSortsOpensAndCallsUpTheMenuOfARow) {
  admin.add("offline", model);
  admin.select({"", "Local"});
  ResultPane& pane = admin.console().pane();
  QHeaderView& header = *user::find<QTableView>(admin.window(), "details").horizontalHeader();
  // The first click sorts by name and the second turns the order round, which puts Sales before
  // Default.
  for (int click = 0; click < 2; ++click) {
    QTest::mouseClick(header.viewport(), Qt::LeftButton, {}, {20, 5});
    admin.wait();
  }
  EXPECT_THAT(admin.rows(), ElementsAre("Sales|Folder|", "Default|Folder|"));

  admin.choose({"View", "Icons"});
  QWidget* icons = pane.view().viewport();
  // Gives the middle of a row's icon in viewport coordinates, which is why the clicks go to the
  // viewport and not to the view.
  const auto middleOf = [&](int row) {
    return pane.view().visualRect(pane.table().index(row, 0)).center();
  };
  QTest::mouseClick(icons, Qt::LeftButton, {}, middleOf(1));
  user::savePicture(admin.window(), "console-icons");
  // The menu runs its own event loop inside sendEvent, so the code that handles it must be queued
  // beforehand. Closing the menu at the end lets sendEvent return even if the key did nothing.
  QTimer::singleShot(0, [] {
    QWidget* menu = QApplication::activePopupWidget();
    ASSERT_TRUE(menu);
    user::savePicture(*menu, "console-context-menu");
    QTest::keyClick(menu, Qt::Key_L);  // Delete
    menu->close();
  });
  QContextMenuEvent rightClick(QContextMenuEvent::Keyboard, {}, {});
  QApplication::sendEvent(&pane.view(), &rightClick);
  EXPECT_THAT(admin.rows(), ElementsAre("Sales|Folder|"));

  QTest::mouseClick(icons, Qt::LeftButton, {}, middleOf(0));
  QTest::mouseDClick(icons, Qt::LeftButton, {}, middleOf(0));
  admin.wait();
  EXPECT_THAT(admin.shownPath(), ElementsAre("Configuration", "Local", "Sales"));
  admin.press("Up");
  EXPECT_THAT(admin.shownPath(), ElementsAre("Configuration", "Local"));

  // Refreshing the children drops the one that has gone, and keeps the other.
  data().deleteInstance(kBREM_ENTITY_SERVICE, keyOfService("Local"));
  data().getConfigurationNode()->refreshChildren();
  admin.wait();
  EXPECT_THAT(admin.rows(), ElementsAre("Agent|Folder"));
}

TEST_F(Pictures, AutoRefreshTakesOnlySoundPeriodsAndWaitsForDialogs) {
  admin.add("offline", model);
  // Local is a plain node, and only those count their reloads.
  admin.select({"", "Local"});
  // Zero disables the button. Leaving the field restores the last sound period, which enables it
  // again, and 1 is then accepted.
  const auto period = [&](QWidget& dialog) {
    user::type(dialog, "period", "0");
    EXPECT_FALSE(user::find(dialog, "ok").isEnabled());
    user::press(dialog, Qt::Key_Tab);  // gives the last period back
    EXPECT_TRUE(user::find(dialog, "ok").isEnabled());
    user::type(dialog, "period", "1");
    user::savePicture(dialog, "console-auto-refresh");
    user::click(dialog, "ok");
  };
  answering([&] { admin.choose({"View", "Auto Refresh", "Custom"}); }, {{"Auto Refresh", period}});
  EXPECT_THAT(admin.menu({"View", "Auto Refresh"}),
              ElementsAre("Slow", "Normal", "Fast", "*Custom"));
  reloads = 0;
  const auto read = [&](QWidget& help) {
    EXPECT_THAT(user::find<QTextBrowser>(help, "page").toPlainText().toStdString(),
                HasSubstr("Adding a manager"));
    user::savePicture(help, "console-help");
    // The wait is longer than a second, so a refresh that did not hold back for the open dialog
    // would have counted by now.
    QTest::qWait(1300);
    EXPECT_EQ(reloads, 0);
    user::click(help, "close");
  };
  answering([&] { admin.choose({"Help", "Help"}); }, {{"Help", read}});
  // The box is answered by hand here, because the picture must be taken before it closes.
  const auto look = [](QWidget& about) {
    user::savePicture(about, "console-about");
    box("About", "Version 6.0").answer(about);
  };
  answering([&] { admin.choose({"Help", "About"}); }, {{"About", look}});
  // Two reloads show that the refresh repeats after the dialogs have closed. The wait ends as soon
  // as they are seen, and the long limit only matters on a slow machine.
  EXPECT_TRUE(QTest::qWaitFor([] { return reloads >= 2; }, 60000));
  // Choosing the active custom period again switches it off without a dialog: the star goes and
  // the dots return.
  admin.choose({"View", "Auto Refresh", "Custom"});
  EXPECT_THAT(admin.menu({"View", "Auto Refresh"}),
              ElementsAre("Slow", "Normal", "Fast", "Custom..."));
}

TEST_F(Shell, EditorsStoreWhatTheyShow) {
  admin.add("offline", model);
  AttributeControls editor;
  editor.show();
  // Puts the one editor into a new state for each case. The size is always 5, which only the text
  // cases below run up against.
  const auto setUp = [&](uint32_t type, int32_t validation, const AttributeList& allowed,
                         const AttributeList& value) {
    BRADMCLT_AttrInfo definition = AttributeControls::unknownDefinition(1);
    definition.type = type;
    definition.size = 5;
    definition.validation = validation;
    definition.validationValues = allowed;
    editor.setup(definition, *value.begin());
  };
  // Reads the value back through getValue, as a caller would. A refused value is an empty
  // optional, so value() would throw.
  const auto stored = [&] { return attrValueToString(*editor.getValue().value().begin()); };
  const auto listOf = [](auto... values) {
    AttributeList list;
    (list.add(1, values), ...);
    return list;
  };

  // "No" is also the beginning of "Not supported", so the choice must rest on the whole text.
  setUp(kBREM_TYPE_STRING, kBREM_VALIDATION_LIST, listOf("No", "Not supported", "Yes"),
        listOf("No"));
  EXPECT_EQ(stored(), "No");
  setUp(kBREM_TYPE_INTEGER, kBREM_VALIDATION_LIST, listOf(10, 1, 7), listOf(7));
  EXPECT_EQ(stored(), "7");
  // 69 is 64 + 4 + 1: A and C are set, and 64 has no name in the list. Unchecking A takes away 1
  // and must keep the unnamed bit, giving 68. Merely showing the value does not count as a change.
  setUp(kBREM_TYPE_INTEGER, kBREM_VALIDATION_BITS, listOf("A", "B", "C"), listOf(64 + 5));
  EXPECT_FALSE(editor.isModified());
  user::find<QListWidget>(editor, "flags").item(0)->setCheckState(Qt::Unchecked);
  EXPECT_EQ(stored(), "68");
  EXPECT_TRUE(editor.isModified());
  setUp(kBREM_TYPE_STRING, kBREM_VALIDATION_UPPERCASE, {}, {});
  // Seven characters exceed the size of 5 and are refused. "abcde " has six, but is stored without
  // its trailing space and in capitals, so it fits.
  user::type(editor, "text", "abcdefg");
  answering([&] { EXPECT_FALSE(editor.getValue()); }, {box("Text Too Long", "at most 5")});
  user::type(editor, "text", "abcde ");
  EXPECT_EQ(stored(), "ABCDE");
  setUp(kBREM_TYPE_BOOLEAN, kBREM_VALIDATION_NONE, {}, {});
  user::click(editor, "true");
  EXPECT_EQ(stored(), "True");

  const auto refuses = [&](const char* text, const char* bounds) {
    user::type(editor, "number", text);
    answering([&] { EXPECT_FALSE(editor.getValue()) << text; }, {box("New Attribute", bounds)});
  };
  // With no value yet, a step down lands on the lower bound.
  setUp(kBREM_TYPE_INTEGER, kBREM_VALIDATION_RANGE, listOf(1, 100), {});
  user::click(editor, "down");
  EXPECT_EQ(stored(), "1");
  // Just below, just above, too many digits, not a number, and nothing at all.
  for (const char* text : {"0", "101", "1000", "1-2", ""}) refuses(text, "between 1 and 100");
  setUp(kBREM_TYPE_INTEGER, kBREM_VALIDATION_NONE, {}, {});
  // This is 2^32 + 1, which would turn into 1 if it were cut to 32 bits before the check.
  refuses("4294967297", "and 2147483647");
}

TEST_F(Shell, TheLogHasEachSavedChangeAndEachInternalFailure) {
  admin.add("offline", model);
  auto& client = *odbc::middleware::environment;
  // Both guards put the shared client settings back when the test ends. The second manager is
  // added after this, so that its start is written to the log in this folder.
  const QScopedValueRollback elsewhere(client.folder, folder.path() + '/');
  const QScopedValueRollback logging(client.logMask, 5U);
  admin.add("offline", model);
  const AttributeList sales = keyOfSource("Local", "Sales");
  const AttributeList absent = AttributeList().add(kBREM_ATTRIB_BREMDATASOURCE_WORKAROUNDS, 1);
  // Both calls have to fail, and each must leave an internal error in the log. So must the request
  // for type 99, which gives no list.
  EXPECT_FALSE(data().deleteKeyValue(kBREM_ENTITY_DATASOURCE, sales, (*absent.begin())->id, 7));
  EXPECT_FALSE(data().replaceKeyValue(kBREM_ENTITY_DATASOURCE, sales, *absent.begin(), 7));
  EXPECT_FALSE(data().getInstanceList(99));
  data().deleteInstance(kBREM_ENTITY_DATASOURCE, sales);
  EXPECT_TRUE(data().save());
  SCOPEDATAITEM item;
  // 8 stands for no item. The access violation it causes must come back as an error code and a log
  // line, not end the program.
  EXPECT_EQ(static_cast<ComponentData&>(data()).GetDisplayInfo(8, item), E_UNEXPECTED);
  // What the helper thread lacks is reported as well, and the window goes on.
  const auto exhaust = [] { return runInBackground([] { throw std::bad_alloc(); }), S_OK; };
  answering([&] { EXPECT_EQ(guarded(exhaust), E_OUTOFMEMORY); },
            {box("Lumenforge SDK Manager Local", "Memory allocation failure")});
  EXPECT_FALSE(admin.console().isBusy());

  const std::string log = platform::readFile(folder.pathOf("cvxxxxxx.log"));
  // Each text is matched from the version prefix to the line end, so extra words after it would
  // fail.
  for (const std::string line :
       {"Snap-In Initialized successfully", "Internal Error: AdminEngine(234).",
        "Internal Error: AdminEngine(265).", "Failure to get Instance list for type 99.",
        "InstanceDelete(6, 20=Local 59=Sales )", "Microsoft Exception: 0xc0000005",
        "Memory allocation failure"})
    EXPECT_THAT(log, HasSubstr("MMCSNAPIN Version 6.0.01.0250): " + line + '\n'));
}

TEST(Texts, InsertsRowsAndTraces) {
  // The first text looks like a placeholder itself. It must stay "%2" and not be replaced by the
  // second text.
  EXPECT_EQ(textOf(Text::kConnectingProgress, {"%2", "7430", 40}),
            "Connecting to Service at %2:7430|%40");
  QStringList texts = {"-3",        "7.",       "9",  "999",        "1d3", "10.0.0.2",
                       "10.0.0.10", "10.1.0.0", ".5", "1.2.3.4567", "Z",   "a"};
  // Compares every text with every other in both directions and with itself. The expected result
  // is 1, 0 or -1 from the positions.
  for (int i = 0; i < texts.size(); ++i)
    for (int k = 0; k < texts.size(); ++k)
      EXPECT_EQ(compareResultTexts(texts[i], texts[k]), (i > k) - (i < k)) << i << ' ' << k;
  TraceStream trace(TraceStream::kInformation);
  // The password is hidden both as an attribute of its own and inside a connection string. There
  // the braces belong to the value, so the semicolon in {a;b} does not end it and x=1 stays
  // readable.
  trace << AttributeList()
               .add(kBRSEC_ATTRIB_UID, "anna")
               .add(kBRSEC_ATTRIB_PWD, "secret")
               .addDouble(7, 1.5)
               .add(290, "Pwd={a;b};x=1");
  EXPECT_EQ(trace.text(), "3000=anna 3001=******** 7=1.500000e+00 290=Pwd=********;x=1 ");
}

}  // namespace
}  // namespace snapin
