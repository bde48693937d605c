// The two streams are the descriptors 1 and 2 themselves, which a redirection replaces.
#include "admin/cli/output.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <sstream>
#include <utility>
#include <vector>

#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace admin {
namespace {

constexpr size_t kMostPending = 1 << 16;
constexpr size_t kUsualWidth = 80;

// 0, or the errno.
int writeAll(int descriptor, std::string_view text) {
  while (!text.empty()) {
    const ssize_t written = write(descriptor, text.data(), text.size());
    if (written < 0 && errno != EINTR) return errno;
    if (written > 0) text.remove_prefix(written);
  }
  return 0;
}

bool isSameFile(int descriptor, const std::string& path) {
  return platform::FileStatus::of(descriptor).isSameFile(platform::FileStatus::of(path));
}

// Only our own layout reaches the terminal as it is.
std::string shown(std::string_view text) {
  constexpr std::string_view kLayout = "\n\t";
  std::string escaped;
  for (size_t start = 0, end; start < text.size(); start = end + 1) {
    end = std::min(text.find_first_of(kLayout, start), text.size());
    escaped += platform::escapeControls(text.substr(start, end - start));
    escaped += text.substr(end, 1);
  }
  return escaped;
}

}  // namespace

Output::Output() {
  // A handler, unlike "ignore", is not handed down to child programs.
  std::signal(SIGPIPE, [](int) {});
  // A standard stream that is closed must not become a file or a connection that we open later.
  for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; ++stream)
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDONLY);
}

bool Output::redirect(Stream stream, const std::string& path) {
  const Stream other = stream == kOutput ? kErrors : kOutput;
  if (redirected_[other] && isSameFile(other, path))
    return redirected_[stream] = dup2(other, stream) >= 0;
  const platform::File file(platform::openToWrite(path, O_WRONLY | O_CREAT | O_TRUNC), path);
  return redirected_[stream] = file && dup2(file.descriptor(), stream) >= 0;
}

bool Output::isTerminal() const { return !redirected_[kOutput] && isatty(kOutput); }

size_t Output::width() const {
  winsize size{};
  return ioctl(kOutput, TIOCGWINSZ, &size) == 0 && size.ws_col > 0 ? size.ws_col : kUsualWidth;
}

void Output::print(std::string_view text, int level) {
  pending_.append(2 * level, ' ').append(shown(text));
  if (pending_.size() >= kMostPending) flush();
}

void Output::line(std::string_view text, int level) {
  print(text, level);
  print("\n");
}

void Output::diagnose(std::string_view text, int level) {
  flush();
  writeAll(pager_ ? toPager_ : kErrors, std::string(2 * level, ' ').append(shown(text)));
}

void Output::flush() {
  const std::string text = std::exchange(pending_, {});
  if (text.empty()) return;
  if (pagerProgram_ && !pager_) startPager();
  if (pager_)
    writeAll(toPager_, text);
  else if (writeError_ == 0)
    writeError_ = writeAll(kOutput, text);
}

void Output::startPager() {
  std::istringstream command(*pagerProgram_);
  std::vector<std::string> words;
  for (std::string word; command >> word;) words.push_back(word);
  std::vector<char*> arguments;
  arguments.reserve(words.size() + 1);
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);

  // Without this option "more" waits for a key at the end of even the shortest output.
  setenv("MORE", "-e", false);
  int ends[2];
  if (words.empty() || pipe2(ends, O_CLOEXEC) != 0) throw PagerFailure{*pagerProgram_};
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, ends[0], STDIN_FILENO);
  pid_t child;
  const int error =
      posix_spawnp(&child, arguments[0], &actions, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  close(ends[0]);
  if (error != 0) {
    close(ends[1]);
    throw PagerFailure{*pagerProgram_};
  }
  pager_ = child;
  toPager_ = ends[1];
  std::signal(SIGINT, SIG_IGN);  // while it runs, the key is the pager's
}

void Output::endPaging() {
  pagerProgram_.reset();
  flush();
  if (!pager_) return;
  close(toPager_);
  while (waitpid(pager_, nullptr, 0) < 0 && errno == EINTR) continue;
  pager_ = 0;
  std::signal(SIGINT, SIG_DFL);
}

}  // namespace admin
