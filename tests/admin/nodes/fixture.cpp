// The services log into the folder of the file.
#include "tests/admin/nodes/fixture.h"

#include <QComboBox>
#include <QListWidget>
#include <QTextBrowser>

#include "platform/paths.h"

namespace nodes {
namespace {

// Takes the first item with exactly this text. A missing item ends the test with an exception that
// names it, so callers need no check.
QListWidgetItem& itemOf(const QWidget& window, const QString& list, const QString& text) {
  const auto found = find<QListWidget>(window, list).findItems(text, Qt::MatchExactly);
  if (found.empty()) throw std::runtime_error("no item is " + text.toStdString());
  return *found[0];
}

}  // namespace

// An empty text is contained in every item, so this lists them all. A ticked one gets a star, as
// in "*Local"; an item without a check box counts as unticked and gives its bare text.
QStringList itemsOf(const QWidget& window, const QString& list) {
  QStringList texts;
  for (const QListWidgetItem* item :
       find<QListWidget>(window, list).findItems("", Qt::MatchContains))
    texts << (item->checkState() == Qt::Checked ? "*" : "") + item->text();
  return texts;
}

// Sets the state instead of toggling it, so ticking an item twice leaves it ticked.
void tick(const QWidget& window, const QString& list, const QString& item, bool isTicked) {
  itemOf(window, list, item).setCheckState(isTicked ? Qt::Checked : Qt::Unchecked);
}

// The first item becomes the current one and clears the old selection; the loop then adds the
// rest. The list must hold at least one item.
void selectItems(const QWidget& window, const QString& list, const QStringList& items) {
  find<QListWidget>(window, list)
      .setCurrentItem(&itemOf(window, list, items[0]), QItemSelectionModel::ClearAndSelect);
  for (const QString& item : items) itemOf(window, list, item).setSelected(true);
}

// The start of an entry is enough: "A small" finds "A small service". If nothing fits, the test
// fails but goes on, with no entry chosen.
void pick(const QWidget& window, const QString& choices, const QString& start) {
  auto& box = find<QComboBox>(window, choices);
  const int index = box.findText(start, Qt::MatchStartsWith);
  EXPECT_GE(index, 0) << start.toStdString();
  box.setCurrentIndex(index);
}

Client::Client(const std::string& model, const std::string& service)
    : Program({"watched_application", model + ':' + service}) {
  // The answer is not checked, so a table that is already there does no harm; the insert and the
  // select must succeed.
  ask("CREATE TABLE respondents (id INTEGER)");
  EXPECT_EQ(ask("INSERT INTO respondents VALUES (1)"), "done");
  EXPECT_EQ(ask("keep SELECT id FROM respondents"), "done");
}

Nodes::Nodes() : port(support::freePort()) {
  // The store settings below name this folder by a relative path.
  platform::createFolders(folder.pathOf("data"));
  const std::string files = "ServiceLoggingPath=.\nServiceEventTraceLocation=.\n";
  const std::string store =
      "DataSourceIPType=LFCSV\nDataSourceIPSchemaPath=data\nDataSourceLogonMethod=Anonymous\n";
  // Tests rely on the order and the numbers here, as in "ServiceTemplate #2" of the raw view. The
  // agent's port is kept in a member for askAgent and connect; Local gets a free one that is not
  // kept.
  platform::writeFile(
      model,
      "[DataModel]\nVersion=1536\n"
      "[Service_0]\nServiceName=Local\nServiceType=10\nServiceDescription=The survey's tables\n"
      "ServiceConnectInfo=tcp://localhost." +
          support::freePort() + '\n' + files +
          "[DataSource_0]\nServiceName=Local\nDataSourceName=Default\n" + store +
          "[ServiceTemplate_0]\nServiceIdentification=Agent\nServiceDescription=The "
          "agent\nServiceType=0\n"
          "[ServiceTemplate_1]\nServiceIdentification=DataFiles\nServiceType=10\nServiceHost="
          "localhost\n"
          "ServiceDescription=A database service on the built-in store\n" +
          files + store +
          "[ServiceTemplate_2]\nServiceIdentification=Small\nServiceDescription=A small service\n"
          "ServiceType=10\nServiceMaxThreads=3\n"
          "[Service_1]\nServiceName=Agent\nServiceType=0\nServiceConnectInfo=tcp://localhost." +
          port + '\n' + files);
}

Nodes::~Nodes() {
  // The agent goes first, then whatever services a test left running; Sales exists only where the
  // wizard made it. The body runs before the members are destroyed, so the model's path is still
  // valid for lfcla.
  agent.reset();
  for (const char* service : {"Local", "Sales", "Agent"})
    lfcla(std::string("ServiceStop ") + service);
}

// The text must start with a section heading, or its first lines would fall into the last section
// of the file.
void Nodes::appendToModel(const std::string& sections) const {
  platform::writeFile(model, platform::readFile(model) + sections);
}

std::string Nodes::lfcla(const std::string& command) const {
  return support::Program({"lfcla", "-nologo", "-d", model, command}).readAll();
}

// Needs a running agent, unlike lfcla, which works on the file itself.
std::string Nodes::askAgent(const std::string& command) const {
  return support::Program({"lfcla", "-nologo", "-r", "localhost:" + port, command}).readAll();
}

void Nodes::connect(const std::string& kind) {
  // Offline starts no agent and leaves the settings alone. The other kinds start one, and local is
  // given the file where remote is given an address.
  if (kind == "offline") return user.add("offline", model);
  agent.emplace(model, "Agent");
  user.add(kind.c_str(), kind == "local" ? model : "localhost:" + port);
  tune("Management Engine", [](QWidget& sheet) { type(sheet, "wait", "0"); });
}

void Nodes::tune(const QString& page, const Use& use) {
  user.enableSetting("ShowInternalProperties");
  user.select({});
  properties([&](QWidget& sheet) {
    turnToPage(sheet, page);
    use(sheet);
  });
}

// An empty path selects the Services node itself.
void Nodes::go(QStringList path) { user.select(QStringList{"", "Services"} + path); }

void Nodes::act(const QStringList& menuPath, std::vector<ExpectedDialog> dialogs) {
  // The dialogs are named before the command is chosen, as they have to be answered while it is
  // still running.
  answering([&] { user.choose(QStringList{"Action"} + menuPath); }, std::move(dialogs));
}

// The button is clicked after use has returned, so a use whose own "ok" was refused can still have
// the sheet closed by "cancel".
void Nodes::properties(const Use& use, const QString& button) {
  act({"Properties"}, {{"Properties", [&](QWidget& sheet) {
                          use(sheet);
                          click(sheet, button);
                        }}});
}

void Nodes::save() { act({"All Tasks", "Save conf"}, {box("Save", "was saved successfully")}); }

void Nodes::picture(const QString& name) {
  user.wait();
  savePicture(user.window(), "nodes-" + name);
}

QString Nodes::pageText() {
  const auto* page = user.console().pane().findChild<QTextBrowser*>();
  return page && page->isVisible() ? page->toPlainText() : QString();
}

void Nodes::giveProfiles(const std::string& service) const {
  lfcla("ProfileMonitorCreate " + service + " yes");
  lfcla("ProfileEventTraceCreate " + service);
}

bool Nodes::showsAfterRefreshes(const ::testing::Matcher<QStringList>& rows) {
  // Refreshes before each look, since the rows come from a service that changes on its own.
  return support::eventually([&] {
    act({"Refresh"});
    return rows.Matches(user.rows());
  });
}

void Nodes::goToClient(const QString& service, const QStringList& below) {
  go({service, "Monitor", "Active Sessions"});
  // On failure this leaves just this function, before the next line would index an empty list.
  ASSERT_TRUE(showsAfterRefreshes(Contains(Holds("|DBMS Session|"))));
  // The name is the first column, all that stands before the first '|'.
  const QString name = user.rows().filter("|DBMS Session|")[0].section('|', 0, 0);
  go(QStringList{service, "Monitor", "Active Sessions", name} + below);
}

}  // namespace nodes
