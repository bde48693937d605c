// A configuration file with an agent, the service "Local" and three templates, and a console window
// on the built snap-in.
#pragma once

#include <gmock/gmock.h>

#include "admin/console/testing/administrator.h"
#include "admin/console/testing/dialogs.h"
#include "tests/admin/manager/installation.h"
#include "widgets/testing/pictures.h"
#include "widgets/testing/user.h"

namespace nodes {

using namespace widgets::testing;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ContainsRegex;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using Use = std::function<void(QWidget& dialog)>;

// For a QString.
MATCHER_P(Begins, start, "") { return arg.startsWith(start); }
MATCHER_P(Holds, part, "") { return arg.contains(part); }

// Of the list widget with that name.
QStringList itemsOf(const QWidget& window, const QString& list);
void tick(const QWidget& window, const QString& list, const QString& item, bool isTicked);
void selectItems(const QWidget& window, const QString& list, const QStringList& items);
// Of a combo box.
void pick(const QWidget& window, const QString& choices, const QString& start);

// An application in its own process, with one statement open and a row of it fetched.
struct Client : support::Program {
  Client(const std::string& model, const std::string& service);
};

// With these sections a model has global settings, an RDX interface and a UID map.
inline constexpr char kGlobalSettings[] =
    "[KOSGlobal_0]\nKOSGlobalId=KOSGlobal\nServiceDescription=Everywhere\n"
    "[RDXInterface_0]\nRDXInterfaceId=Main\nRDXInterfaceSubsystemName=DB1\n"
    "[UIDMap_0]\nUIDMapId=STAFF\n";

class Nodes : public ::testing::Test {
 protected:
  Nodes();
  ~Nodes() override;

  void appendToModel(const std::string& sections) const;
  // Runs a command on the file, and gives all that it prints.
  std::string lfcla(const std::string& command) const;
  // The same through the agent.
  std::string askAgent(const std::string& command) const;
  // Adds the file as an "offline" manager, or starts the agent and adds it as a "local" or a
  // "remote" one that doesn't wait after updates.
  void connect(const std::string& kind);
  // Uses a page of the manager's own sheet.
  void tune(const QString& page, const Use& use);

  // Below the folder of services.
  void go(QStringList path);
  void act(const QStringList& menuPath, std::vector<ExpectedDialog> dialogs = {});
  // Opens the sheet of what is selected, uses it and closes it with that button.
  void properties(const Use& use, const QString& button = "ok");
  void save();
  void picture(const QString& name);
  // The HTML page in the result pane.
  QString pageText();

  void giveProfiles(const std::string& service) const;
  // Events reach a service a moment after they have happened.
  bool showsAfterRefreshes(const ::testing::Matcher<QStringList>& rows);
  // To the one session that is a client's, and not the console's own.
  void goToClient(const QString& service, const QStringList& below = {});

  // The long walk in services_test.cpp, and its stages.
  void followSalesThroughItsLife(const std::string& kind);
  void createAndStartSales();
  void watchAndKillAClient();
  void readTheTrace();
  // The one in walk_test.cpp.
  void walkEverywhere(const std::string& kind);

  platform::TemporaryFolder folder;
  const std::string model = folder.pathOf("bremdm.ini");
  const std::string port;
  std::optional<support::ServiceProcess> agent;
  console::testing::Administrator user;
};

// Tests that also save pictures for `./run screenshots`.
struct Pictures : Nodes {};

}  // namespace nodes
