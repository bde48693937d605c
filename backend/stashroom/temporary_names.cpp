// Names inside the process's temporary folders: forming new ones, and removing a folder by its
// name. Callers pass on what users have typed, so no name may lead outside.
#include <sys/stat.h>

#include <cstring>
#include <mutex>

#include "backend/stashroom/entry.h"
#include "backend/stashroom/names.h"
#include "backend/stashroom/own_folders.h"
#include "hostlayer/strings.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "stashroom/temporary_folders.h"

using namespace stashroom;

namespace {

constexpr size_t kPrefixBytes = 8;

std::mutex namingMutex;  // from looking for a free name to taking it

bool isTaken(const std::string& path) {
  return static_cast<bool>(platform::FileStatus::ofEntry(path));
}

// By a "..", or by a link on the way to its last part.
bool leadsOutside(const std::string& folder, std::string_view name) {
  std::string path = folder;
  for (const std::string& part : piecesOf(name, "/")) {
    if (part == ".." || platform::FileStatus::ofEntry(path).isLink()) return true;
    path = platform::joinPath(path, part);
  }
  return false;
}

struct FreePath {
  std::string path;
  std::string generic;  // fits a caller's buffer
};

// The first of `candidate(0)`, `candidate(1)`... that doesn't exist in the next folder in turn.
template <typename Candidate>
std::optional<FreePath> findFreePath(Candidate candidate) {
  const std::string folder = nextTemporaryFolder();
  if (folder.empty()) return std::nullopt;
  for (unsigned attempt = 0;; ++attempt) {
    const std::string name = candidate(attempt);
    const auto generic = toGeneric(folder + name);
    if (!generic || generic->size() > kLongestPath || leadsOutside(folder, name))
      return std::nullopt;
    if (!isTaken(folder + name)) return FreePath{folder + name, *generic};
  }
}

// The name itself, then with "_1", "_2"... put in at `place`, or at its end.
std::optional<FreePath> findFreeVariant(const std::string& name, size_t place) {
  return findFreePath([&](unsigned attempt) {
    std::string variant = name;
    if (attempt > 0) variant.insert(std::min(place, name.size()), '_' + std::to_string(attempt));
    return variant;
  });
}

}  // namespace

char* FormTempName(const char* prefix, char* buffer) {
  static char ownBuffer[kLongestPath + 1];
  static uint64_t counter = 0;
  return guarded<char*>(nullptr, [&]() -> char* {
    std::string start(platform::viewOf(prefix));
    DORVMBStringTruncate_A(start.data(), kPrefixBytes);
    const auto stem = fromGeneric(start.c_str());
    if (!stem) return nullptr;

    const std::lock_guard lock(namingMutex);
    const auto free =
        findFreePath([&](unsigned) { return *stem + '.' + std::to_string(counter++); });
    return free ? std::strcpy(buffer ? buffer : ownBuffer, free->generic.c_str()) : nullptr;
  });
}

char* FormDesiredTempName(const char* name, char* buffer) {
  guarded([&] {
    const auto wished = fromGeneric(platform::viewOf(name));
    if (!buffer || !wished) return;
    const std::lock_guard lock(namingMutex);
    if (const auto free = findFreeVariant(*wished, wished->find('.', wished->rfind('/') + 1)))
      std::strcpy(buffer, free->generic.c_str());
  });
  return buffer;
}

char* CreateTempFolder(const char* name, char* buffer) {
  guarded([&] {
    const auto wished = fromGeneric(platform::viewOf(name));
    if (!buffer || !wished) return;
    const std::lock_guard lock(namingMutex);
    const auto free = findFreeVariant(*wished, std::string::npos);
    if (free && mkdir(free->path.c_str(), S_IRWXU) == 0) std::strcpy(buffer, free->generic.c_str());
  });
  return buffer;
}

int RemoveFolderFromStashroom(const char* name) {
  constexpr int kRefused = 1;
  return guarded(-1, [&] {
    const auto target = fromGeneric(platform::viewOf(name));
    if (!target || target->empty()) return kRefused;
    const std::string folder = nextTemporaryFolder();
    if (folder.empty()) return kRefused;
    if (*target == folder) return DorvStashrooms::RecursiveDeleteDirContents(name, 0);

    auto parts = piecesOf(*target, "/");
    std::erase(parts, ".");
    if (parts.empty() || leadsOutside(folder, *target)) return kRefused;
    OpenFolder parent = OpenFolder::named(folder);
    for (size_t step = 0; step + 1 < parts.size(); ++step) parent = parent.child(parts[step]);
    return parent.removeFolder(parts.back()) ? 0 : -1;
  });
}
