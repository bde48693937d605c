// The child leaves by _exit, so that it removes none of the folders that it shares with the test.
#include "tests/service/auth/terminal_user.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

namespace support {
namespace {

// A child that waits for a key that never comes ends after this long.
constexpr unsigned kPatienceInSeconds = 60;

bool echoes(int terminal) {
  termios settings;
  return tcgetattr(terminal, &settings) == 0 && (settings.c_lflag & ECHO);
}

std::string converse(const std::function<std::string()>& program,
                     const std::vector<std::string>& keys, bool isControlling) {
  int ours, theirs;
  if (openpty(&ours, &theirs, nullptr, nullptr, nullptr) != 0) return "no terminal";
  fflush(stdout);
  // After a plain fork pam_wrapper would start again, with a folder that nobody removes.
  const pid_t child = _Fork();
  if (child == 0) {
    alarm(kPatienceInSeconds);
    setsid();
    if (isControlling) ioctl(theirs, TIOCSCTTY, 0);
    dup2(theirs, STDOUT_FILENO);
    dup2(theirs, STDERR_FILENO);
    std::string outcome;
    try {
      outcome = program();
    } catch (const std::exception& error) {
      outcome = error.what();
    }
    if (!echoes(theirs)) outcome += " (the echo was left off)";
    _exit(write(theirs, outcome.data(), outcome.size()) < 0);
  }
  close(theirs);

  std::string shown;
  auto next = keys.begin();
  char piece[4096];
  for (ssize_t size; (size = read(ours, piece, sizeof piece)) > 0;) {
    shown.append(piece, size);
    if (!shown.ends_with(": ") || next == keys.end()) continue;
    EXPECT_EQ(write(ours, next->data(), next->size()), ssize_t(next->size()));
    ++next;
  }
  close(ours);
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  std::erase(shown, '\r');
  return shown;
}

}  // namespace

std::string atTerminal(const std::function<std::string()>& program,
                       const std::vector<std::string>& keys) {
  return converse(program, keys, true);
}

std::string withoutTerminal(const std::function<std::string()>& program) {
  return converse(program, {}, false);
}

}  // namespace support
