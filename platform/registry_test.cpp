// The registry store, in a folder of its own.
#include "platform/registry.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/file.h"

namespace platform {
namespace {

using testing::ElementsAre;

class Registry : public testing::Test {
 protected:
  Registry() { setenv("TABULON_REGISTRY", folder_.pathOf("store").c_str(), 1); }
  ~Registry() override { unsetenv("TABULON_REGISTRY"); }
  static RegistryKey key(std::string_view path) { return {RegistryRoot::kCurrentUser, path}; }

  TemporaryFolder folder_;
};

TEST_F(Registry, AnyNameAndValueReadBack) {
  const RegistryKey odd = key("Software\\/usr/bin/a [b]");
  for (const char* text : {"", " a=b; ", "[x]\n#y", "100%41", "dword:5", "@", "Grüße"}) {
    odd.setText(text, text);
    EXPECT_EQ(odd.text(text), text);
    EXPECT_EQ(odd.number(text), std::nullopt);
    EXPECT_EQ(odd.valueNames().back(), text);
  }
  odd.setNumber("Pid", 4294967295u);
  EXPECT_EQ(odd.number("PID"), 4294967295u);
  EXPECT_THAT(key("software").subkeyNames(), ElementsAre("/usr/bin/a [b]"));
  EXPECT_TRUE(RegistryKey(RegistryRoot::kLocalMachine, "Software").subkeyNames().empty());
}

TEST_F(Registry, RemovingATreeSparesNamesThatOnlyBeginAlike) {
  for (const char* path : {"A\\B", "A\\B\\C", "A\\Bb"}) key(path).setText("v", path);
  EXPECT_THAT(key("A").subkeyNames(), ElementsAre("B", "Bb"));
  key("a\\b\\").removeTree();
  EXPECT_THAT(key("A").subkeyNames(), ElementsAre("Bb"));
  key("A\\Bb").removeValue("v");
  EXPECT_EQ(key("A\\Bb").text("v"), std::nullopt);
}

TEST_F(Registry, WritersLoseNothingOfEachOther) {
  std::vector<std::thread> writers;
  for (int i = 0; i < 8; ++i)
    writers.emplace_back([i] { key("K").setNumber(std::to_string(i), i); });
  for (std::thread& writer : writers) writer.join();
  EXPECT_EQ(key("K").valueNames().size(), 8u);
}

}  // namespace
}  // namespace platform
