// The two lists of temporary space, the roots and the process's folders in them, and the life of
// these folders from the first request to the end of the process.
#include "backend/stashroom/own_folders.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <random>
#include <stdexcept>
#include <utility>

#include "backend/stashroom/entry.h"
#include "backend/stashroom/names.h"
#include "platform/paths.h"
#include "stashroom/temporary_folders.h"

namespace stashroom {
namespace {

// Chooses the temporary roots, makes one private, locked folder in each usable root, hands these
// out in turn and removes them at exit. All state sits in one State that is never destroyed.
// Constructing a Space locks its mutex, so code that holds a Space must not call anything that
// constructs another. Space::made() is the usual way in: it makes the folders on first use, makes
// new ones after a fork, and otherwise replaces those that have vanished. The public classes and
// functions at the end are thin layers over this.
constexpr const char* kRootVariables[] = {"DORVTMPDIR", "DORVSTASHROOM", "TMP", "TEMP"};
constexpr int kNameAttempts = 100;
constexpr size_t kRandomLetters = 8;

struct Roots {
  std::vector<std::string> paths;
  std::string variable;  // that has chosen them
};

Roots configuredRoots() {
  std::vector<std::string> roots = {platform::temporaryFolder()};
  std::string chosenBy = "TMPDIR";
  for (const char* variable : kRootVariables) {
    const std::string value = platform::environmentValue(variable);
    // The first variable with a usable value replaces the default root; lists are not merged.
    // "/a;/b,/c" gives three roots, while a value of separators alone gives none.
    if (value.empty() || !toGeneric(value)) continue;
    roots = piecesOf(value, ";,");
    chosenBy = variable;
    break;
  }
  std::vector<std::string> paths;
  for (const std::string& root : roots)
    if (const auto path = fullPath(root + '/')) paths.push_back(*path);
  return {paths, chosenBy};
}

std::string randomLetters() {
  std::random_device source;
  // The distribution is over int because the standard does not allow char here.
  std::uniform_int_distribution<int> letter('a', 'z');
  std::string letters(kRandomLetters, ' ');
  for (char& place : letters) place = static_cast<char>(letter(source));
  return letters;
}

// What is there may be left from an earlier process with our id, or be anybody's trap. The last
// test finds a folder that a clean-up has removed while it held the lock.
bool claim(const OpenFolder& folder) {
  const struct stat status = folder.status();
  // The mode must be exactly 0700, so a folder with 0755 is refused. The link count is read afresh
  // because `status` dates from before the lock.
  return folder && status.st_uid == geteuid() && (status.st_mode & ACCESSPERMS) == S_IRWXU &&
         folder.tryLock() && folder.status().st_nlink > 0;
}

// A null result leaves the cause in errno, where fill() picks it up.
std::shared_ptr<const OwnFolder> makeFolderIn(const std::string& root) {
  const OpenFolder parent = OpenFolder::named(root);
  if (!parent) return nullptr;
  const std::string plainName = std::string(kFolderPrefix) + std::to_string(getpid());
  for (int attempt = 0; attempt < kNameAttempts; ++attempt) {
    // Process 1234 tries "dorv1234" first, and after that the same name with "_" and eight random
    // letters.
    const std::string name = attempt == 0 ? plainName : plainName + '_' + randomLetters();
    const bool isNew = mkdirat(parent.descriptor(), name.c_str(), S_IRWXU) == 0;
    // Any cause other than a taken name would stop the next name as well. A taken one may still be
    // claimed below.
    if (!isNew && errno != EEXIST) break;
    OpenFolder folder = parent.child(name);
    if (claim(folder)) {
      // An earlier owner may have left its marker; the folder is in use again.
      unlinkat(folder.descriptor(), kMarker, 0);
      return std::make_shared<OwnFolder>(root, name, std::move(folder));
    }
    if (isNew) {  // this file system cannot keep a folder private
      unlinkat(parent.descriptor(), name.c_str(), AT_REMOVEDIR);
      // Set after unlinkat, which may change errno itself.
      errno = EPERM;
      break;
    }
  }
  return nullptr;
}

// With O_EXCL, a link of that name is not followed.
void mark(const OwnFolder& folder) {
  const int marker = openat(folder.held.descriptor(), kMarker,
                            O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
  if (marker >= 0) close(marker);
}

void remove(const OwnFolder& folder) {
  folder.held.removeContent();
  // rmdir fails while something is left inside, for example another mount. The marker then stays
  // behind in the folder.
  if (rmdir((folder.root + folder.name).c_str()) != 0) mark(folder);
}

// Holds the process's one lock for as long as it exists.
class Space {
 public:
  struct State {
    std::mutex mutex;
    std::optional<Roots> roots;
    std::string unusableRoots;
    int unusableCause = ENOENT;  // there may be no root at all
    std::vector<std::shared_ptr<const OwnFolder>> folders;
    pid_t owner = 0;  // who has made the folders: after a fork, another process
    // False after the final clean-up, and then made() brings no folder back; only Reset, or a
    // forked child, makes new ones.
    bool inUse = false;
    bool marked = false;
    size_t turn = 0;
    const char* initialTmp = "";
  };

  State* operator->() const { return &state_; }
  // A forked child inherits the state with its parent's id in it, so this is false there.
  bool isOurs() const { return state_.owner == getpid(); }

  std::vector<std::string>& roots() {
    // The environment is read once. After that the list changes only through Erase and fill().
    if (!state_.roots) state_.roots = configuredRoots();
    return state_.roots->paths;
  }

  // The state, with the folders made.
  State& made() {
    if (isOurs()) {
      renew();
      return state_;
    }
    // Only for the very first owner. In a forked child TMP may already name the parent's folder,
    // and the exit handler is inherited.
    if (state_.owner == 0) {
      state_.initialTmp = keptText(platform::environmentValue("TMP")).c_str();
      std::atexit(CleanupStashroom);
    }
    state_.owner = getpid();
    state_.marked = false;
    fill();
    return state_;
  }

  void fill() {
    // This closes descriptors but deletes nothing on disk, so a child leaves its parent's folders
    // alone.
    state_.folders.clear();
    state_.turn = 0;
    std::vector<std::string> usable;
    for (const std::string& root : roots()) {
      if (auto folder = makeFolderIn(root)) {
        state_.folders.push_back(std::move(folder));
        usable.push_back(root);
      } else {
        state_.unusableCause = errno;
      }
    }
    // Roots "/a/" and "/b/" from TMP give "/a/ /b/ (TMP)". The list is empty from then on, so the
    // text is not added twice.
    if (usable.empty() && !roots().empty()) {
      for (const std::string& root : roots()) state_.unusableRoots += root + ' ';
      state_.unusableRoots += '(' + state_.roots->variable + ')';
    }
    roots() = std::move(usable);
    state_.inUse = !state_.folders.empty();
    // Our own roots have been read by now, so the new TMP does not affect them.
    if (state_.inUse) setTmp(state_.folders[0]->root + state_.folders[0]->name);
  }

  // Old files in a root are often cleared away, and a process may live for months. A folder gets
  // the name again that it had.
  void renew() {
    if (!state_.inUse) return;
    for (auto& folder : state_.folders) {
      // A removed folder has no links left, although our descriptor still holds it. If no new one
      // can be made, the old entry stays and the next call tries again.
      if (folder->held.status().st_nlink > 0) continue;
      if (auto made = makeFolderIn(folder->root)) folder = std::move(made);
    }
  }

  void clear(bool keepEnvironment) {
    // A forked child must not delete the folders of its parent.
    if (!state_.inUse || !isOurs()) return;
    for (const auto& folder : state_.folders) remove(*folder);
    // With true, TMP gets its first value back and the folders still count as in use, so the next
    // made() replaces the removed ones. With false, TMP stays as it is and the folders are given
    // up.
    if (keepEnvironment)
      setTmp(state_.initialTmp);
    else
      state_.inUse = false;
  }

 private:
  static State& theState() {
    static State& state = *new State;  // still needed while the process ends
    return state;
  }
  static void setTmp(const std::string& value) {
    // An empty value stands for a variable that was not set, so it is removed.
    value.empty() ? unsetenv("TMP") : setenv("TMP", value.c_str(), 1);
  }

  // Must be declared before the lock, whose initializer uses it.
  State& state_ = theState();
  const std::lock_guard<std::mutex> lock_{state_.mutex};
};

}  // namespace

// The caller gets its own list, whose shared pointers keep the folders open and locked even if the
// state changes meanwhile.
std::vector<std::shared_ptr<const OwnFolder>> ownFolders() { return Space().made().folders; }

std::string nextTemporaryFolder() {
  Space space;
  if (!space.made().inUse) return {};
  // With three folders, turns 0, 1, 2, 3 give folders 0, 1, 2, 0. `inUse` implies at least one
  // folder, so the divisor is not zero.
  return space->folders[space->turn++ % space->folders.size()]->path();
}

}  // namespace stashroom

using namespace stashroom;

DorvUserStashrooms& DorvUserStashrooms::Instance() {
  static DorvUserStashrooms instance;
  Space().roots();
  return instance;
}

int DorvUserStashrooms::Size() const { return static_cast<int>(Space().roots().size()); }

const ExtNameStr& DorvUserStashrooms::operator[](int index) const {
  return keptName(Space().roots().at(index));
}

void DorvUserStashrooms::Erase(int index) {
  Space space;
  auto& roots = space.roots();
  // An index out of range is ignored. Folders already made stay; the shorter list counts at the
  // next fill().
  if (index >= 0 && index < std::ssize(roots)) roots.erase(roots.begin() + index);
}

std::string DorvUserStashrooms::Unusable() {
  return toGeneric(Space()->unusableRoots).value_or("");
}

int DorvUserStashrooms::UnusableCause() { return Space()->unusableCause; }

DorvStashrooms& DorvStashrooms::Instance() {
  static DorvStashrooms instance;
  Space().made();
  return instance;
}

int DorvStashrooms::Size() const { return static_cast<int>(ownFolders().size()); }

const ExtNameStr& DorvStashrooms::operator[](int index) const {
  return keptName(ownFolders().at(index)->path());
}

void DorvStashrooms::Reset() {
  Space space;
  // Makes this process the owner first, since clear() does nothing for any other.
  space.made();
  space.clear(true);
  space.fill();
}

bool DorvStashrooms::Created() {
  const Space space;
  return space->inUse && space.isOurs();
}

const char* DorvStashrooms::InitialTMP() { return Space()->initialTmp; }

void DorvStashrooms::ClearStashroomsContents(bool keepEnvironment) {
  Space().clear(keepEnvironment);
}

int DorvStashrooms::RecursiveDeleteDirContents(std::string path, int) {
  if (path.empty()) throw std::out_of_range("invalid string position");
  auto folder = fromGeneric(path);
  if (!folder) return -1;
  while (folder->ends_with('/')) folder->pop_back();
  const std::string parent(platform::folderOf(*folder));
  const std::string name(platform::fileNameOf(*folder));
  // Removes the folder itself too, and gives 0 only if that succeeded. A bare name is looked up in
  // the current folder. Links in the parent path are followed, but not one in the last place.
  return OpenFolder::named(parent.empty() ? "." : parent).removeFolder(name) ? 0 : -1;
}

const char* GetDorvTempPath() {
  return guarded<const char*>(nullptr, [] {
    const std::string folder = nextTemporaryFolder();
    return folder.empty() ? nullptr : keptGenericText(folder).c_str();
  });
}

double GetDorvTempVolSpace() {
  constexpr double kUnknown = -1;
  return guarded(kUnknown, [] {
    const auto folders = ownFolders();
    std::optional<double> least;
    for (const auto& folder : folders) {
      struct statvfs volume;
      if (statvfs(folder->path().c_str(), &volume) != 0) continue;
      const double free = static_cast<double>(volume.f_bavail) * volume.f_frsize;
      if (!least || free < *least) least = free;
    }
    // Folders are used in turn, so the fullest volume sets the limit: with 10 GB and 4 GB free,
    // the result is 2 * 4 = 8 GB, in bytes.
    return least ? *least * folders.size() : kUnknown;
  });
}

void CleanupStashroom() {
  guarded([] { DorvStashrooms::ClearStashroomsContents(false); });
}

void InitDorvTmpDir() {
  guarded([] { DorvStashrooms::Instance().Reset(); });
}

void MarkStashroomDeletable() {
  guarded([] {
    Space space;
    // The exchange lets only the first call in a process write the markers.
    if (std::exchange(space.made().marked, true)) return;
    for (const auto& folder : space->folders) mark(*folder);
  });
}
