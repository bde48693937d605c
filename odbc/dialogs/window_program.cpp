// The application must not notice the child: it gets none of the application's descriptors, makes
// no noise, and is waited for. Its exit code says nothing, since the application may ignore SIGCHLD
// or collect children itself.
#include "odbc/dialogs/window_program.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <vector>

#include "platform/library.h"
#include "platform/paths.h"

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

// The process's id, or 0.
pid_t spawn(char* path, char* const* environment, int socket) {
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  // First the socket, which has one of the standard numbers if the application has closed them.
  int error = posix_spawn_file_actions_adddup2(&files, socket, kProgramSocket);
  for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    error |= posix_spawn_file_actions_addopen(&files, standard, "/dev/null", O_RDWR, 0);
  error |= posix_spawn_file_actions_addclosefrom_np(&files, kProgramSocket + 1);

  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t signals;
  sigemptyset(&signals);
  posix_spawnattr_setsigmask(&attributes, &signals);
  sigfillset(&signals);
  posix_spawnattr_setsigdefault(&attributes, &signals);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  pid_t process = 0;
  char* const arguments[] = {path, nullptr};
  if (!error) error = posix_spawn(&process, path, &files, &attributes, arguments, environment);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  return error ? 0 : process;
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
    process_ = spawn(path.data(), environment.data(), ends[1]);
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
