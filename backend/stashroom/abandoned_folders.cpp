// The clean-up of what other processes have marked and left behind. A folder's name proves nothing,
// since anyone can choose it and process ids are used again. What counts is who owns the folder,
// and who holds its lock.
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <filesystem>
#include <optional>

#include "backend/stashroom/entry.h"
#include "backend/stashroom/own_folders.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/text.h"
#include "stashroom/temporary_folders.h"

namespace stashroom {
namespace {

constexpr std::chrono::seconds kGrace(60);
constexpr int kKillWaitMilliseconds = 5000;
constexpr std::string_view kServerPrograms[] = {"tabulonproc", "dorvengine"};

// 4711 for "dorv4711" and for "dorv4711_qwertyui"; nothing for a name of another form.
std::optional<pid_t> ownerInName(std::string_view name) {
  if (!name.starts_with(kFolderPrefix)) return std::nullopt;
  pid_t owner = 0;
  const auto [end, error] = std::from_chars(name.begin() + kFolderPrefix.size(), name.end(), owner);
  if (error != std::errc() || owner <= 0) return std::nullopt;
  const std::string_view rest(end, name.end());
  const auto isLetter = [](char letter) { return letter >= 'a' && letter <= 'z'; };
  if (rest.empty() || (rest.size() > 1 && rest[0] == '_' &&
                       std::ranges::all_of(platform::toLower(rest.substr(1)), isLetter)))
    return owner;
  return std::nullopt;
}

bool hasOldMarker(const OpenFolder& folder) {
  using namespace std::chrono;
  const platform::File entry(openat(folder.descriptor(), kMarker, O_PATH | O_NOFOLLOW | O_CLOEXEC),
                             kMarker);
  const auto marker = platform::FileStatus::of(entry.descriptor());
  const duration<double> made(marker.st_mtim.tv_sec + marker.st_mtim.tv_nsec * 1e-9);
  return marker.isRegular() && system_clock::now().time_since_epoch() - made > kGrace;
}

bool isServerHolding(pid_t process, const OpenFolder& folder) {
  const std::string place = "/proc/" + std::to_string(process);
  std::error_code ignored;
  std::string program = std::filesystem::read_symlink(place + "/exe", ignored).filename();
  if (constexpr std::string_view kReplaced = " (deleted)"; program.ends_with(kReplaced))
    program.resize(program.size() - kReplaced.size());
  if (std::ranges::count(kServerPrograms, platform::toLower(program)) == 0) return false;

  const OpenFolder descriptors = OpenFolder::named(place + "/fd");
  return std::ranges::any_of(descriptors.names(), [&](const std::string& number) {
    const auto target = platform::FileStatus::of(place + "/fd/" + number);
    return target && folder.is(target);
  });
}

// The process is pinned before it is examined, so the signal cannot hit an heir of its id.
void killIfServer(pid_t process, const OpenFolder& folder) {
  if (process == getpid()) return;
  const int pinned = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
  if (pinned < 0) return;
  if (isServerHolding(process, folder) &&
      syscall(SYS_pidfd_send_signal, pinned, SIGKILL, nullptr, 0) == 0) {
    pollfd ended = {pinned, POLLIN};
    while (poll(&ended, 1, kKillWaitMilliseconds) < 0 && errno == EINTR) continue;
  }
  close(pinned);
}

// Only plain files go. While anything else is there, so is the marker.
bool removeAbandoned(const OpenFolder& root, const std::string& name, const OpenFolder& folder) {
  for (const std::string& entry : folder.names()) {
    if (entry == kMarker || entry.starts_with('.')) continue;
    if (unlinkat(folder.descriptor(), entry.c_str(), 0) != 0) return false;
  }
  return folder.names().size() == 1 && unlinkat(folder.descriptor(), kMarker, 0) == 0 &&
         unlinkat(root.descriptor(), name.c_str(), AT_REMOVEDIR) == 0;
}

// False when a folder that is due could not be removed. Our own are locked, and so passed over.
bool scan(const std::string& path) {
  const OpenFolder root = OpenFolder::named(path);
  bool clean = true;
  for (const std::string& name : root.names()) {
    const auto owner = ownerInName(name);
    if (!owner) continue;
    const OpenFolder folder = root.child(name);
    if (!folder || folder.status().st_uid != geteuid() || !hasOldMarker(folder)) continue;
    if (!folder.tryLock()) killIfServer(*owner, folder);
    if (folder.tryLock() && hasOldMarker(folder)) clean &= removeAbandoned(root, name, folder);
  }
  return clean;
}

}  // namespace
}  // namespace stashroom

int TolkCleanupDir() {
  constexpr int kNoRootClean = 3;
  return stashroom::guarded(kNoRootClean, [] {
    int result = kNoRootClean;
    for (const auto& own : stashroom::ownFolders())
      if (own->root != "/" && stashroom::scan(own->root)) result = 0;
    return result;
  });
}
