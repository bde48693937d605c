// The application must not notice the child: it gets none of the application's descriptors, makes
// no noise, and is waited for. Its exit code says nothing, since the application may ignore SIGCHLD
// or collect children itself.
#include "odbc/dialogs/window_program.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <vector>

#include "platform/library.h"
#include "platform/paths.h"
#include "platform/spawn.h"

namespace odbc::dialogs {
namespace {

// The application's, less what tells its own Qt where to draw and where its plug-ins lie.
std::vector<char*> programEnvironment() {
  std::vector<char*> kept;
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view text = *entry;
    if (!text.starts_with("QT_QPA_") && !text.starts_with("QT_PLUGIN_PATH="))
      kept.push_back(*entry);
  }
  kept.push_back(nullptr);
  return kept;
}

pid_t start(std::string path, char* const* environment, int socket) {
  platform::SpawnedFiles files;
  // First the socket, which has one of the standard numbers if the application has closed them.
  files.use(socket, kProgramSocket);
  for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    files.open(standard, "/dev/null", O_RDWR);
  files.closeFrom(kProgramSocket + 1);
  char* const arguments[] = {path.data(), nullptr};
  return platform::spawn(path, arguments, environment, files);
}

class RunningProgram {
 public:
  // If it cannot be started, nothing can be sent.
  RunningProgram() {
    std::string path = platform::joinPath(platform::ownLibraryFolder(), "odbcdialogs");
    const std::vector<char*> environment = programEnvironment();
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
    socket_ = ends[0];
    process_ = start(path, environment.data(), ends[1]);
    close(ends[1]);
  }
  RunningProgram(const RunningProgram&) = delete;
  ~RunningProgram() {
    if (socket_ < 0) return;
    // This ends the program even if the application has forked and so copied the descriptor.
    shutdown(socket_, SHUT_RDWR);
    close(socket_);
    while (process_ && waitpid(process_, nullptr, 0) < 0 && errno == EINTR) continue;
  }

  std::optional<Message> ask(const Message& message) const {
    return process_ && send(socket_, message) ? receive(socket_) : std::nullopt;
  }

 private:
  int socket_ = -1;
  pid_t process_ = 0;
};

}  // namespace

std::optional<Message> showWindow(const Message& request,
                                  platform::Callback<Message(const Message&)> answer) {
  if (platform::environmentValue("DISPLAY").empty() &&
      platform::environmentValue("WAYLAND_DISPLAY").empty())
    return std::nullopt;
  const RunningProgram program;
  std::optional<Message> said = program.ask(request);
  while (said && said->kind != Message::Kind::kClosed)
    said = answer ? program.ask(answer(*said)) : std::nullopt;
  return said;
}

}  // namespace odbc::dialogs
