// A configuration file, its agent, and a console window on the shell. Below a manager's root are
// plain nodes: "Configuration", under it each service, and under that each data source, whose rows
// are its attributes.
#pragma once

#include <gmock/gmock.h>

#include "admin/console/testing/administrator.h"
#include "admin/console/testing/dialogs.h"
#include "admin/snapin/shell/data_interface.h"
#include "tests/admin/manager/installation.h"
#include "widgets/testing/pictures.h"
#include "widgets/testing/user.h"

namespace snapin {

namespace user = widgets::testing;
using console::testing::failure;
using console::testing::fileChooser;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using user::answering;
using user::box;

Ref<IComponentData> makeShell(const std::string& classId);
// How often the plain nodes have been reloaded.
extern int reloads;

AttributeList keyOfService(const std::string& name);
AttributeList keyOfSource(const std::string& service, const std::string& name);

// The names of the roots.
QStringList managersOf(console::Console& console);

class Shell : public ::testing::Test {
 protected:
  Shell();
  ~Shell() override;

  // Agent, Local with Default and Sales, a template and a profile. The agent gets these further
  // lines.
  void writeModel(const std::string& agentLines = "");
  void startAgent() { agent.emplace(model, "Agent"); }
  // Of the manager that was made last.
  DataInterface& data();
  std::string lfcla(const std::string& command);

  platform::TemporaryFolder folder;
  const std::string model = folder.pathOf("bremdm.ini");
  const std::string port;
  const std::string address = "localhost:" + port;
  std::optional<support::ServiceProcess> agent;
  console::testing::Administrator admin{makeShell};
};

// Tests that also save pictures for `./run screenshots`.
struct Pictures : Shell {};

}  // namespace snapin
