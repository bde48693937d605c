// The sheet and the prompts, on the real driver and real settings, and their pictures.
#include <QtTest/qtestmouse.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <QApplication>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <QLineEdit>
#include <QListWidget>

#include "odbc/dialogs/setup.h"
#include "odbc/dialogs/testing/settings.h"
#include "odbc/dialogs/windows/about_page.h"
#include "odbc/dialogs/windows/driver_calls.h"
#include "odbc/dialogs/windows/logon_dialogs.h"
#include "odbc/dialogs/windows/setup_sheet.h"
#include "platform/paths.h"
#include "widgets/testing/pictures.h"
#include "widgets/testing/user.h"

namespace odbc::dialogs {
namespace {

using namespace widgets::testing;
using namespace client;
using ::testing::HasSubstr;
using User = std::function<void(QWidget&)>;

// With the entry for no translator, the picker has three rows before a foreign current one is
// added.
constexpr char kTranslators[] = "[Latin]\nTranslator=/latin.so\n[Greek]\nTranslator=/greek.so\n";

// A configuration file whose path would upset a connection string.
struct Service : platform::TemporaryFolder {
  // `common` names this folder as the place of the data.
  Service() { platform::createFolders(pathOf("data")); }
  // Must stay declared before `file`, whose initializer uses it.
  const std::string common =
      "ServiceName=Local\nDataSourceIPType=LFCSV\n"
      "DataSourceIPSchemaPath=data\nDataSourceLogonMethod=Anonymous\n";
  // The semicolon, the equals sign and the closing brace in the name each have a meaning in a
  // connection string. The file has two services, and both data sources belong to the first,
  // "Local".
  const QString file = write("a;Port=b}.ini",
                             "[DataModel]\nVersion=1536\n[Service_0]\nServiceName=Local\n"
                             "[Service_1]\nServiceName=Archive\n[DataSource_0]\n"
                             "DataSourceName=Default\n" +
                                 common + "[DataSource_1]\nDataSourceName=Panel 2025\n" + common)
                           .c_str();
};

// Whether the data source was saved.
bool runSheet(int request, const char* attributes, const User& user) {
  // `attributes` is a list of keyword=value texts that ends with an empty one. A literal such as
  // "DSN=Old\0" ends that way thanks to its implicit terminator.
  BaseSetup setup(request, "Ours", attributes);
  const auto save = [&](const Message& values) { return setup.save(values); };
  answering([&] { runSetupSheet(setup.sheetRequest(), save); }, {{"Driver Setup", user}});
  return setup.wasSaved();
}

// The click returns only after the dialogs it opens have closed, so their answers must be given
// along with it.
void clickAnd(QWidget& window, const char* button, std::vector<ExpectedDialog> dialogs) {
  answering([&] { click(window, button); }, std::move(dialogs));
}

void select(QWidget& picker, const char* entry, bool twice = false) {
  auto& list = find<QListWidget>(picker, "list");
  const auto items = list.findItems(entry, Qt::MatchExactly);
  // In a helper this assertion only leaves the helper; the test itself goes on.
  ASSERT_EQ(items.size(), 1) << entry;
  const QPoint place = list.visualItemRect(items[0]).center();
  // Item views get their mouse events through the viewport, and the item's rectangle is in its
  // coordinates.
  QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, place);
  if (twice) QTest::mouseDClick(list.viewport(), Qt::LeftButton, {}, place);
}

// One long session: the lists and the connection test fail with the proposed file, succeed with a
// real one, and nothing is written before the final OK.
TEST(Sheet, BrowsesTestsAndSaves) {
  const Settings& settings = Settings::reset("", "InstallDir=/opt/tabulon/\n");
  const Service service;
  // No name is given, so the name can be edited and has the focus.
  EXPECT_TRUE(runSheet(ODBC_ADD_DSN, "DCOMP=1\0CRC=5\0ASRV=nonsense\0", [&](QWidget& sheet) {
    EXPECT_EQ(sheet.focusWidget()->objectName(), "data source name");
    EXPECT_EQ(textOf(sheet, "configuration file"), "/opt/tabulon/cfg/lfdm.ini");
    // The proposed file doesn't exist, so instead of a picker there is a complaint, and likewise
    // below for a missing service name.
    clickAnd(sheet, "browse service name",
             {box("Error getting service names", "cannot be opened")});
    clickAnd(sheet, "browse service data source",
             {box("Error getting datasources", "No Service Name")});

    type(sheet, "configuration file", service.file);
    type(sheet, "service name", "Nowhere");
    // Two diagnostics come one after the other, the second even though the first is answered with
    // Cancel, and then the verdict.
    clickAnd(sheet, "test connect",
             {box("Test Connect Error", "", "cancel"), box("Test Connect Error", "Nowhere"),
              box("Setup", "test failed.")});
    // "Nowhere" isn't in the list, so the picker starts at its first row. Clearing the selection
    // leaves "Local" current but disables OK; Down and Up select again, and Return then takes
    // "Local".
    clickAnd(sheet, "browse service name", {{"Services", [](QWidget& picker) {
                                               auto& list = find<QListWidget>(picker, "list");
                                               EXPECT_EQ(list.currentItem()->text(), "Local");
                                               list.clearSelection();
                                               EXPECT_FALSE(find(picker, "ok").isEnabled());
                                               press(picker, Qt::Key_Down);
                                               EXPECT_EQ(list.currentItem()->text(), "Archive");
                                               press(picker, Qt::Key_Up);
                                               press(picker, Qt::Key_Return);
                                             }}});
    // The double click alone accepts the entry, without OK.
    clickAnd(
        sheet, "browse service data source",
        {{"Service Data Sources", [](QWidget& picker) { select(picker, "Panel 2025", true); }}});
    // Without braces this description would add a keyword of its own to the connection string, and
    // the test below would not get the data source that was picked.
    type(sheet, "description", "x;SDSN=none");
    // The button must work with the General page hidden, and use that page's values.
    turnToPage(sheet, "About");
    clickAnd(sheet, "test connect", {box("Setup", "Connection test was successful.")});
    // Browsing and testing have written nothing.
    EXPECT_EQ(settings.content(), "");

    // A refused name leaves the sheet open, so the next attempts happen in the same session.
    clickAnd(sheet, "ok", {box("Error", "Invalid data source name.")});
    // This has 34 bytes, two more than may be saved. The field still takes it whole, so the user
    // gets the reason.
    type(sheet, "data source name", "Survey of the northern region 2026");
    clickAnd(sheet, "ok", {box("Error", "longer than 32 bytes")});
    // The blanks at the end are trimmed, as the section name [Survey] below shows.
    type(sheet, "data source name", "Survey  ");
    click(sheet, "ok");
  }));
  EXPECT_THAT(settings.content(),
              HasSubstr("[Survey] Driver=Ours Description=x;SDSN=none Host=" +
                        service.file.toStdString() + " Port=Local ServerDataSource=Panel 2025 "));
}

TEST(Sheet, TheTestGetsEveryValueWholeAndNeverFailsOver) {
  // Four failover keywords and the empty Port drop out, and so does "driver", which the string
  // already begins with. In "/a;b}" the closing brace is doubled, while the opening brace in "{t"
  // stays single.
  const Message values{Message::Kind::kSave,
                       {{"Host", "/a;b}"},
                        {"Port", ""},
                        {"LoadBalancing", "1"},
                        {"AlternateServers", "(a)"},
                        {"ConnectionRetryCount", "1"},
                        {"ConnectionRetryDelay", "3"},
                        {kTranslationDll, "{t"},
                        {"driver", "x"}}};
  EXPECT_EQ(buildTestConnectString("Ours", values),
            "DRIVER={Ours};Host={/a;b}}};TranslationDll={{t};");
}

TEST(Sheet, AddingAnExistingNameAsksFirstAndCutsNothing) {
  const std::string description(600, 'd');
  // The sheet has no field for WorkArounds, so it can survive only by being carried along with the
  // request.
  const Settings& settings =
      Settings::reset("[Old]\nDriver=Ours\nWorkArounds=8\nDescription=" + description + '\n');
  const std::string before = settings.content();
  EXPECT_TRUE(runSheet(ODBC_ADD_DSN, "DSN=Old\0", [&](QWidget& sheet) {
    // The request names the data source, so the name is fixed, and its label is grey too.
    EXPECT_FALSE(find(sheet, "data source name").isEnabled());
    EXPECT_FALSE(find(sheet, "data source name label").isEnabled());
    // Return picks the default answer, No, and the file stays as it was.
    clickAnd(sheet, "ok", {{"Setup", [](QWidget& question) { press(question, Qt::Key_Return); }}});
    EXPECT_EQ(settings.content(), before);
    // After Yes, the second Apply below brings no further question.
    clickAnd(sheet, "apply", {box("Setup", "exists already", "yes")});
    type(sheet, "service name", "applied");
    click(sheet, "apply");
    // Typed after the last Apply, so Cancel discards it and "applied" remains.
    type(sheet, "service name", "cancelled");
    click(sheet, "cancel");
  }));
  // All of the old content, with the 600 characters of the description, is still there as one
  // piece, and the new values follow it.
  EXPECT_THAT(settings.content(), HasSubstr(before + " Host= Port=applied "));
}

TEST(Sheet, TheLastTranslatorChosenIsSaved) {
  // The stored translator isn't among the installed ones and has no name, so it is added as the
  // fourth row and shown by its path.
  const Settings& settings = Settings::reset(
      "[Old]\nDriver=Ours\nTranslationDll=/own.so\nTranslationOption=5\n", kTranslators);
  const auto choose = [](const char* name, const char* option) -> User {
    return [=](QWidget& picker) {
      select(picker, name);
      if (option) type(picker, "option", option);
      click(picker, "ok");
    };
  };
  runSheet(ODBC_CONFIG_DSN, "DSN=Old\0", [&](QWidget& sheet) {
    clickAnd(sheet, "translate", {{"Translator", [](QWidget& picker) {
                                     QListWidget& list = find<QListWidget>(picker, "list");
                                     EXPECT_EQ(list.count(), 4);
                                     EXPECT_EQ(list.currentItem()->text(), "/own.so");
                                     EXPECT_EQ(textOf(picker, "option"), "5");
                                     // This is 2 to the power of 32, one more than an option can
                                     // hold, though its ten digits fit the field.
                                     type(picker, "option", "4294967296");
                                     EXPECT_FALSE(find(picker, "ok").isEnabled());
                                     click(picker, "cancel");
                                   }}});
    // Two choices without an Apply between them: only the second may reach the file.
    clickAnd(sheet, "translate", {{"Translator", choose("Latin", "1")}});
    clickAnd(sheet, "translate", {{"Translator", choose("Greek", "7")}});
    click(sheet, "apply");
    EXPECT_THAT(settings.content(), HasSubstr("TranslationDll=/greek.so TranslationOption=7"));
    // The option is grey for this entry, so none is typed.
    clickAnd(sheet, "translate", {{"Translator", choose("<No Translator>", nullptr)}});
    click(sheet, "ok");
  });
  // The old path and option are overwritten with an empty text and 0, so nothing of "/greek.so" or
  // its 7 stays behind.
  EXPECT_THAT(settings.content(), HasSubstr("TranslationDll= TranslationOption=0"));
  EXPECT_THAT(settings.content(), ::testing::EndsWith("TranslationName="));
}

TEST(Sheet, HelpSaysWhatItLacksAndAboutDescribesTheDriver) {
  Settings::reset();
  const QFileInfo driver(LIBRARY_FOLDER "/libodbcdriver.so");
  // The sheet is cancelled, so nothing counts as saved.
  EXPECT_FALSE(runSheet(ODBC_ADD_DSN, nullptr, [&](QWidget& sheet) {
    // The settings have no HelpRootDirectory, so the message asks for it and no browser is
    // started.
    answering([&] { press(sheet, Qt::Key_F1); }, {box("Help System", "HelpRootDirectory")});
    turnToPage(sheet, "About");
    // The page shows the path with links resolved, hence the canonical one here.
    EXPECT_EQ(textOf(sheet, "file name"), driver.canonicalFilePath());
    EXPECT_EQ(textOf(sheet, "file size"), QString::number(driver.size()) + " bytes");
    // The dots match any character, so only the form is checked: two, two and four characters
    // between slashes.
    EXPECT_THAT(textOf(sheet, "file date").toStdString(), ::testing::MatchesRegex("../../...."));
    EXPECT_TRUE(find(sheet, "logo").isVisible());
    click(sheet, "cancel");
  }));

  // No sheet owns these pages, so the test has to delete them.
  const std::unique_ptr<QWidget> rebranded(makeAboutPage(driver.filePath(), false)),
      missing(makeAboutPage("/no/such.so", true));
  // The logo is missing for two different reasons: the flag is false for one page, and the
  // driver's file can't be found for the other.
  EXPECT_FALSE(rebranded->findChild<QWidget*>("logo") || missing->findChild<QWidget*>("logo"));
  // For a missing file the three fields exist but are empty.
  for (const char* name : {"file name", "file date", "file size"})
    EXPECT_EQ(textOf(*missing, name), "");
}

TEST(Sheet, HelpNamesItsFileWhereThereIsNoBrowser) {
  Settings::reset("", "HelpRootDirectory=/our/help\n");
  const platform::TemporaryFolder programs;
  ASSERT_EQ(chmod(programs.write("xdg-open", "#!/bin/sh\nexit 3\n").c_str(), 0755), 0);
  const QByteArray usual = qgetenv("PATH");
  // The folder goes in front of the usual path, so this script is found before any installed
  // program of that name.
  qputenv("PATH", (programs.path() + ':').c_str() + usual);
  runSheet(ODBC_ADD_DSN, nullptr, [&](QWidget& sheet) {
    bool isSaid = false;
    const auto read = [&](QWidget& message) {
      isSaid = true;
      box("", "/our/help/wwhelp").answer(message);
    };
    // F1 only starts the process and returns. The message comes when the process has ended, and
    // for that events must be processed; after ten seconds the loop gives up.
    const auto awaitMessage = [&] {
      press(sheet, Qt::Key_F1);
      for (const QDeadlineTimer end(10'000); !isSaid && !end.hasExpired();)
        QApplication::processEvents();
    };
    answering(awaitMessage, {{"Help System", read}});
    click(sheet, "cancel");
  });
  // The environment belongs to the whole process, so later tests would otherwise find the failing
  // script.
  qputenv("PATH", usual);
}

TEST(Prompts, TheFocusIsOnWhatIsMissing) {
  using Block = LogonDialogParams;
  struct Case {
    void (*dialog)(Block&);
    uint32_t wanted;
    // Pointers to members let one table fill different slots of a fresh block.
    std::vector<DialogSlot<> Block::*> given;
    const char* focus;
  };
  // The first wanted and empty edit gets the focus, which for the directory is the entry before
  // the port. With nothing empty it is the configuration file in the connect dialog, and OK in the
  // logon dialog. A value in a slot that isn't shown doesn't count: with 5 the user name is empty
  // although dbLogonId is given, and with 6 the password is empty although `password` is given.
  const Case cases[] = {
      {runConnectDialog, 0, {&Block::port}, "configuration file"},
      {runConnectDialog, 0, {&Block::host}, "service name"},
      {runConnectDialog, 0, {&Block::host, &Block::port}, "service data source"},
      {runConnectDialog,
       0,
       {&Block::host, &Block::port, &Block::serverDataSource},
       "configuration file"},
      {runLdapDialog, 0, {}, "directory host"},
      {runLdapDialog, 0, {&Block::host}, "entry"},
      {runLogonDialog, 0, {}, "ok"},
      {runLogonDialog, 5, {&Block::dbLogonId}, "user name"},
      {runLogonDialog, 6, {&Block::dbLogonId, &Block::password}, "password"},
      {runLogonDialog, 5, {&Block::logonId, &Block::password}, "catalog"},
      {runLogonDialog, 1, {&Block::logonId, &Block::password}, "ok"},
  };
  for (const Case& test : cases) {
    const auto block = std::make_unique<Block>();
    block->wanted = test.wanted;
    for (const auto slot : test.given) ((*block).*slot).store(u"given");
    // Copied before the dialog runs, this is the block as it should be after Cancel, with
    // `cancelled` as the only difference.
    const auto cancelled = std::make_unique<Block>(*block);
    cancelled->cancelled = 1;
    answering([&] { test.dialog(*block); }, {{"", [&](QWidget& dialog) {
                                                EXPECT_EQ(dialog.focusWidget()->objectName(),
                                                          test.focus);
                                                // Something is typed first, so that storing it in
                                                // spite of Escape would show in the comparison.
                                                press(dialog, Qt::Key_X);
                                                press(dialog, Qt::Key_Escape);
                                              }}});
    // Comparing all bytes also catches changes in slots that the dialog doesn't show.
    EXPECT_EQ(std::memcmp(block.get(), cancelled.get(), sizeof *block), 0);
  }
}

TEST(Prompts, OkStoresWhatIsWantedUpToItsLimitUnderACustomCaption) {
  // The first caption replaces the title of the logon dialog. The value -999 stands for none, so
  // the directory dialog below still has its own title.
  Settings::reset("", "CaptionLogonDatabase=Who are you?\nCaptionLogonLDAP=-999\n");
  // Both values want a user name and password, 2 for the database's slots and 3 for the driver's
  // own. Neither wants the catalog.
  for (const uint32_t wanted : {2, 3}) {
    const auto block = std::make_unique<LogonDialogParams>();
    block->driverName.store(u"Ours");
    block->wanted = wanted;
    block->databaseName.store(u"kept");
    // This must come back in full: the field may not cut what the slot can hold.
    block->customProperties.store(std::u16string(65536, u'c'));
    answering([&] { runLogonDialog(*block); },
              {{"Who are you?", [](QWidget& dialog) {
                  EXPECT_FALSE(find(dialog, "catalog").isEnabled());
                  EXPECT_EQ(find<QLineEdit>(dialog, "password").echoMode(), QLineEdit::Password);
                  // One more than the slot takes. The limit counts characters, not bytes, as é has
                  // two bytes in UTF-8 and still 512 of them are stored.
                  type(dialog, "user name", QString(513, u'é'));
                  press(dialog, Qt::Key_Return);
                }}});
    const bool isOwn = wanted & kTakesLogonId;
    EXPECT_EQ((isOwn ? block->logonId : block->dbLogonId).load(), std::u16string(512, u'é'));
    // Nobody typed a password, yet the slot that was shown is present after OK, with an empty
    // text. The other pair was never bound and stays absent.
    EXPECT_EQ(block->password.absent, !isOwn);
    EXPECT_EQ(block->dbPassword.absent, isOwn);
    // The catalog field was grey and empty, but its slot keeps its value.
    EXPECT_EQ(block->databaseName.load(), u"kept");
    EXPECT_EQ(block->customProperties.load()->size(), 65536);

    answering([&] { runLdapDialog(*block); }, {{"Directory", [](QWidget& dialog) {
                                                  // Again one more than fits, so 1024 characters
                                                  // remain.
                                                  type(dialog, "entry", QString(1025, 'e'));
                                                  click(dialog, "ok");
                                                }}});
    EXPECT_EQ(block->distinguishedName.load()->size(), 1024);
  }
}

// Returns a user who saves a picture under the given name and then leaves with Escape, so the
// dialog changes nothing and the sheet behind it can go on.
User picture(const char* name) {
  return [=](QWidget& dialog) {
    savePicture(dialog, name);
    press(dialog, Qt::Key_Escape);
  };
}

TEST(Pictures, OfTheSheet) {
  Settings::reset(
      "[survey]\nDriver=Ours\nDescription=The household survey\nHost=/srv/survey/bremdm.ini\n"
      "Port=Local\nTranslationDll=/latin.so\n",
      kTranslators);
  const Service service;
  runSheet(ODBC_CONFIG_DSN, "DSN=survey\0DCOMP=1\0", [&](QWidget& sheet) {
    savePicture(sheet, "setup-general");
    // The first complaint is only closed; the pictures are of the second one and of the verdict.
    clickAnd(sheet, "test connect",
             {box("Test Connect Error", ""),
              {"Test Connect Error", picture("setup-test-error")},
              {"Setup", picture("setup-test")}});
    clickAnd(sheet, "translate", {{"Translator", picture("setup-translator")}});
    // From here on a real configuration file is needed, since the picker for the picture must have
    // entries. The service name "Local" comes from the settings above and exists in it.
    type(sheet, "configuration file", service.file);
    clickAnd(sheet, "browse service data source", {{"Data Sources", picture("setup-picker")}});
    // A name with an equals sign is refused, which gives the picture of the error and leaves the
    // sheet open.
    type(sheet, "data source name", "a=b");
    clickAnd(sheet, "ok", {{"Error", picture("setup-invalid-name")}});
    turnToPage(sheet, "About");
    // Called directly on the sheet, its Escape closes the sheet and so ends the session.
    picture("setup-about")(sheet);
  });
}

TEST(Pictures, OfThePrompts) {
  // One block serves all three prompts. Each is left with Escape, which stores nothing, so the
  // slots hold just what is set here between the calls.
  const auto block = std::make_unique<LogonDialogParams>();
  block->host.store(u"/srv/survey/bremdm.ini");
  answering([&] { runConnectDialog(*block); }, {{"Connect to Service", picture("prompt-connect")}});
  // Both dialogs use the host slot, for a file's path in the first and for a directory server in
  // the second.
  block->host.store(u"directory.example.org");
  block->port.store(u"389");
  answering([&] { runLdapDialog(*block); }, {{"Directory", picture("prompt-directory")}});
  block->wanted = kTakesLogonId;
  block->logonId.store(u"joe");
  block->password.store(u"sesame");
  answering([&] { runLogonDialog(*block); }, {{"Logon to Data Source", picture("prompt-logon")}});
}

}  // namespace
}  // namespace odbc::dialogs
