// What the application notices of the program, and the program of the application. A copy of the
// logon library lies beside a shell script that takes the program's place.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>

#include "odbc/client/logon_dialog.h"
#include "platform/file.h"
#include "platform/library.h"
#include "platform/paths.h"

namespace odbc::client {
namespace {

using testing::HasSubstr;

struct WindowProgram : testing::Test {
  // Any text will do: showWindow only asks whether the variable is empty, and the scripts draw
  // nothing.
  WindowProgram() { setenv("DISPLAY", "nowhere", true); }
  ~WindowProgram() override { unsetenv("DISPLAY"); }

  void install(const std::string& script) {
    const std::string start = "#!/bin/sh\ncd '" + folder.path() + "'\n";
    chmod(folder.write("odbcdialogs", start + script).c_str(), 0755);
  }
  int32_t prompt() {
    const auto block = std::make_unique<LogonDialogParams>();
    block->password.store(u"sesame");
    const int32_t result = library.find<DialogFunction>("DoLogonDialog")(SQLHWND(1), block.get());
    EXPECT_EQ(block->password.load(), u"sesame");
    // With no child left waitpid gives -1; 0 would mean one still running, and a process number
    // one that has ended but wasn't collected.
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a child is left";
    return result;
  }

  const platform::TemporaryFolder folder;
  // The library looks for odbcdialogs beside itself, so the copy finds the script in this folder.
  // Declared after the folder, it is unloaded before the folder goes.
  const platform::Library library = platform::Library::load(
      folder.write("liblogondlg.so", platform::readFile(LIBRARY_FOLDER "/liblogondlg.so")));
};

TEST_F(WindowProgram, MissingDyingOrBabblingIsOnlyAFailure) {
  EXPECT_EQ(prompt(), kDialogFailed);
  for (const auto disposition : {SIG_IGN, SIG_DFL}) {
    // With SIG_IGN the system collects the child itself and waitpid fails, which must not matter.
    // SIG_DFL comes last and so stays.
    std::signal(SIGCHLD, disposition);
    // The second script stays alive in cat until the library shuts the socket down.
    for (const char* script : {"kill -9 $$", "echo nonsense and more of it >&3; cat <&3"}) {
      install(script);
      EXPECT_EQ(prompt(), kDialogFailed) << script;
    }
  }
}

TEST_F(WindowProgram, GetsNothingOfTheApplicationsAndIsNotStartedWithoutADisplay) {
  // Opened without O_CLOEXEC, so the program would inherit it if it weren't closed on the way.
  const int inheritable = open(folder.write("private", "").c_str(), O_RDONLY);
  setenv("QT_QPA_PLATFORM", "theirs", true);
  setenv("QT_PLUGIN_PATH", "theirs", true);
  install("{ ls -l /proc/$$/fd; env; echo \"arguments: $#\"; } > seen");
  prompt();
  const std::string seen = platform::readFile(folder.pathOf("seen"));
  EXPECT_THAT(seen, testing::AllOf(HasSubstr(" 3 -> socket:"), HasSubstr(" 2 -> /dev/null"),
                                   HasSubstr("DISPLAY=nowhere"), HasSubstr("arguments: 0")));
  for (const char* secret : {"/private", "=theirs", "sesame"})
    EXPECT_EQ(seen.find(secret), seen.npos) << secret;
  close(inheritable);

  // With the old file gone, a new one would prove that the script was started.
  platform::removeFile(folder.pathOf("seen"));
  unsetenv("DISPLAY");
  unsetenv("WAYLAND_DISPLAY");
  EXPECT_EQ(prompt(), kDialogFailed);
  EXPECT_FALSE(platform::pathExists(folder.pathOf("seen")));
}

}  // namespace
}  // namespace odbc::client
