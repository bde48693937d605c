// What the tree says when its agent cannot be reached, or has gone.
#include "platform/paths.h"
#include "tests/admin/nodes/fixture.h"

namespace nodes {
namespace {

// Local keeps running throughout while only the agent goes, so the tree may not call it inactive:
// without the agent its state is unknown. The data source "Pending" is an edit that isn't saved
// yet, and it has to outlive the loss.
TEST_F(Pictures, ALostAgentIsSaidOnceAndNoServiceIsCalledInactive) {
  const support::ServiceProcess local(model, "Local");
  connect("remote");
  go({"Local", "Configuration", "Data Source"});
  act({"New", "Data source"});
  user.typeName("Pending");
  go({});
  agent.reset();
  act({"Refresh"}, {console::testing::failure("has ended")});
  user.wait();
  EXPECT_THAT(user.shownPath(), ElementsAre("Not connected to Agent", "Services"));
  EXPECT_THAT(user.rows(), ElementsAre(Begins("Agent [unknown]"), Begins("Local [unknown]")));
  user.select({""});
  picture("console-lost-agent");

  agent.emplace(model, "Agent");
  // Connecting again asks about the edit made before the loss. The answer "yes" writes it, which
  // is why "Pending" is in the file afterwards.
  answering([&] { user.press("Connect"); }, {box("Manager", "save your changes", "yes")});
  const auto expectConnection = [&] {
    EXPECT_THAT(user.shownPath(), ElementsAre("Connected to Agent", "Services"));
    EXPECT_THAT(user.rows(), Contains(Begins("Local [active]")));
  };
  go({});
  expectConnection();
  EXPECT_THAT(platform::readFile(model), HasSubstr("Pending"));

  // Save tells a loss or a new connection, and the window says so before the message does.
  const auto save = [&](const char* result, const std::function<void()>& expectState) {
    // The state is checked while the message is still open, so a window that changes only after
    // the answer fails here.
    const auto look = [=](QWidget& message) {
      expectState();
      box("Save", result).answer(message);
    };
    std::vector<ExpectedDialog> dialogs = {box("Save", "No modifications", "yes"), {"Save", look}};
    // Without an agent the failure comes between the question and the result, hence the insertion
    // at the second place.
    if (!agent) dialogs.insert(dialogs.begin() + 1, console::testing::failure("has ended"));
    answering([&] { user.press("Save"); }, dialogs);
  };
  agent.reset();
  save("not saved", [&] { EXPECT_EQ(user.shownPath().value(0), "Not connected to Agent"); });
  agent.emplace(model, "Agent");
  save("was saved", expectConnection);
}

TEST_F(Pictures, AnAgentThatCannotBeReachedIsTriedAgain) {
  answering([&] { user.add("remote", "localhost:" + port); },
            {console::testing::failure("Could not make a connection")});
  picture("not-connected");
  // The agent starts on the port that was just tried in vain, so Connect needs no new address.
  agent.emplace(model, "Agent");
  user.press("Connect");
  EXPECT_THAT(user.shownPath(), ElementsAre("Connected to Agent"));
}

}  // namespace
}  // namespace nodes
