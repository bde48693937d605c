// The program is a grandchild whose parent ends at once, so nobody has to wait for it. It first
// sends its own number. Between fork and exec only system calls are made, since other threads may
// have held the allocator's lock.
#include "platform/detached_process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <tuple>

#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/paths.h"

namespace platform {
namespace {

constexpr size_t kMostOutput = 16 << 10;

[[noreturn]] void becomeProgram(char* const* arguments, int output) {
  const pid_t number = setsid();
  std::ignore = write(output, &number, sizeof number);
  // If the starter had closed its standard streams, the pipe may have got one of their numbers. It
  // is moved above them before they are replaced.
  output = fcntl(output, F_DUPFD, STDERR_FILENO + 1);
  dup2(open("/dev/null", O_RDONLY), STDIN_FILENO);
  dup2(output, STDOUT_FILENO);
  dup2(output, STDERR_FILENO);
  closefrom(STDERR_FILENO + 1);
  for (int number = 1; number < NSIG; ++number) signal(number, SIG_DFL);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  if (chdir("/") == 0) execv(arguments[0], arguments);
  for (const char* part : {const_cast<const char*>(arguments[0]), ": ", strerrordesc_np(errno)})
    std::ignore = write(STDERR_FILENO, part, strlen(part));
  _exit(1);
}

bool hasLine(const std::string& output, std::string_view start) {
  return ('\n' + output).find('\n' + std::string(start)) != output.npos;
}

}  // namespace

StartReport startDetached(const std::vector<std::string>& command, std::string_view readyLine,
                          std::chrono::milliseconds patience) {
  std::vector<char*> arguments;
  arguments.reserve(command.size() + 1);
  for (const std::string& word : command) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);

  int pipe[2];
  if (pipe2(pipe, O_CLOEXEC) != 0) return {false, systemErrorText(errno)};
  const pid_t child = fork();
  if (child == 0) {
    if (_Fork() == 0) becomeProgram(arguments.data(), pipe[1]);
    _exit(0);
  }
  StartReport report{false, child < 0 ? systemErrorText(errno) : ""};
  close(pipe[1]);
  while (child > 0 && waitpid(child, nullptr, 0) < 0 && errno == EINTR) continue;

  pid_t program = 0;
  while (read(pipe[0], &program, sizeof program) < 0 && errno == EINTR) continue;
  const auto deadline = std::chrono::steady_clock::now() + patience;
  while (!report.isReady) {
    const int left = (deadline - std::chrono::steady_clock::now()) / std::chrono::milliseconds(1);
    pollfd readable{pipe[0], POLLIN, 0};
    char bytes[1024];
    const int ready = poll(&readable, 1, std::max(left, 0));
    const ssize_t count = ready > 0 ? read(pipe[0], bytes, sizeof bytes) : ready;
    if (count < 0 && errno == EINTR) continue;
    const bool isLate = ready == 0 || left < 0;
    if (isLate && program > 0) kill(-program, SIGKILL);
    if (count <= 0 || isLate) break;
    report.output.append(bytes, count);
    report.isReady = hasLine(report.output, readyLine);
    if (report.output.size() > kMostOutput) report.output.erase(0, kMostOutput / 2);
  }
  close(pipe[0]);
  return report;
}

bool signalOwnerOf(const std::string& path, int signal) try {
  const FileStatus file = FileStatus::of(path);
  const int number = std::atoi(tryReadFile(path).value_or("").c_str());
  const std::string folder = "/proc/" + std::to_string(number) + "/fd";
  if (number <= 0 || !isFolder(folder)) return false;
  const auto isFile = [&](const std::string& name) {
    return FileStatus::of(folder + '/' + name).isSameFile(file);
  };
  return std::ranges::any_of(listFolder(folder), isFile) && kill(number, signal) == 0;
} catch (const std::system_error&) {
  return false;  // it belongs to another account
}

}  // namespace platform
