// Each folder is a pointer to a name that is kept for good, so changing a folder is one store, and
// a reader on another thread keeps what it has.
#include "stashroom/path_finder.h"

#include <dlfcn.h>

#include <atomic>

#include "backend/hostlayer/making_names.h"
#include "backend/stashroom/names.h"
#include "backend/stashroom/own_folders.h"
#include "hostlayer/locks.h"
#include "hostlayer/strings.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"

using hostlayer::genericName;
using hostlayer::utf8Name;
using stashroom::keptName;

namespace {

// Tells where the program, its libraries, string tables, text files and temporary files lie. The
// folders are file-wide settings, shared by all finders. PathFinder returns only what is stored,
// while WinPathFinder works out a missing folder on request: the string table folder falls back to
// the default one, then to English, which lies below the executable folder. Functions ending in Ex
// give names; their plain partners pass these through textOf for the active encoding.
constexpr char kPathNotValid[] = "Path not valid.";
constexpr char kFileNotValid[] = "Filename not valid.";

CriticalSection& changeLock() {
  // Must be a lock that one thread can take repeatedly: getOrSet holds it while set takes it
  // again.
  static CriticalSection& lock = *new CriticalSection;
  return lock;
}

class Setting {
 public:
  bool isSet() const { return name_ != nullptr; }
  // An unset folder reads as an empty name. Once set, the pointer never returns to null, so
  // testing and then loading it needs no lock.
  const ExtNameStr& get() const { return isSet() ? *name_ : keptName({}); }
  const ExtNameStr& set(const std::string& path) {
    const CriticalSection::Lock lock(changeLock());
    return *(name_ = &keptName(path));
  }
  // Of threads that find it empty at once, the first to store wins.
  template <typename Compute>
  const ExtNameStr& getOrSet(Compute compute) {
    if (isSet()) return get();
    // Computed without the lock. If this throws, the setting stays empty and the next call tries
    // again.
    const std::string path = compute();
    const CriticalSection::Lock lock(changeLock());
    // Another thread may have stored a name meanwhile; then ours is dropped and both return the
    // same one.
    return isSet() ? get() : set(path);
  }

 private:
  std::atomic<const ExtNameStr*> name_ = nullptr;
};

Setting executableFolder, libraryFolder, textFileFolder, temporaryFolder;
Setting stringTableFolder, defaultStringTableFolder, englishStringTableFolder, stringTableFile;

const std::string& textOf(const ExtNameStr& name) {
  return stashroom::keptGenericText(name.GetU8());
}

std::string stringTablePath(PathFinder& finder, const std::string& folder) {
  // With the executable in "/opt/app/", "lang/en" gives "/opt/app/lang/en/".
  return finder.GetExePathEx().GetU8() + genericName(folder).GetU8() + '/';
}

void validateStringTable(PathFinder& finder, const std::string& path) {
  finder.ValidatePathEx(utf8Name(path));
  const std::string& file = stringTableFile.get().GetU8();
  // Without a file name only the folder is checked.
  if (!file.empty()) finder.ValidateFileEx(utf8Name(path + file));
}

}  // namespace

PathFinder::PathFinder(const char* file) {
  // The file name is shared as well, so a finder made later replaces it for all.
  stringTableFile.set(genericName(std::string(platform::viewOf(file))).GetU8());
}

PathFinder::~PathFinder() = default;

const std::string& PathFinder::GetExePath() {
  // Throws a plain std::string, which a handler for std::exception does not catch. The validators
  // do the same.
  if (!executableFolder.isSet()) throw std::string("Executable path not set yet.");
  return textOf(executableFolder.get());
}

const std::string& PathFinder::GetStringTablePath() { return textOf(GetStringTablePathEx()); }
const std::string& PathFinder::GetEnglishStringTablePath() {
  return textOf(GetEnglishStringTablePathEx());
}
const std::string& PathFinder::GetDefaultStringTablePath() {
  return textOf(GetDefaultStringTablePathEx());
}
const std::string& PathFinder::GetTmpPath() { return textOf(GetTmpPathEx()); }
const std::string& PathFinder::GetLibPath() { return textOf(GetLibPathEx()); }
const std::string& PathFinder::GetTextFilePath() { return textOf(GetTextFilePathEx()); }

const ExtNameStr& PathFinder::GetStringTablePathEx() { return stringTableFolder.get(); }
const ExtNameStr& PathFinder::GetEnglishStringTablePathEx() {
  return englishStringTableFolder.get();
}
const ExtNameStr& PathFinder::GetDefaultStringTablePathEx() {
  return defaultStringTableFolder.get();
}
const ExtNameStr& PathFinder::GetTmpPathEx() { return temporaryFolder.get(); }
const ExtNameStr& PathFinder::GetLibPathEx() { return libraryFolder.get(); }
const ExtNameStr& PathFinder::GetTextFilePathEx() { return textFileFolder.get(); }

bool PathFinder::SetExePath(const std::string&) { return false; }
bool PathFinder::SetStringTablePath(const std::string&) { return false; }
bool PathFinder::SetDefaultStringTablePath(const std::string&) { return false; }

CriticalSection& PathFinder::GetMutex() { return changeLock(); }

void PathFinder::ValidatePath(const std::string& path) { ValidatePathEx(genericName(path)); }
void PathFinder::ValidateFile(const std::string& path) { ValidateFileEx(genericName(path)); }

void PathFinder::ValidatePathEx(const ExtNameStr& path) {
  if (!platform::isFolder(path.GetU8())) throw std::string(kPathNotValid);
}

void PathFinder::ValidateFileEx(const ExtNameStr& path) {
  if (!platform::isFile(path.GetU8())) throw std::string(kFileNotValid);
}

int PathFinder::LastCharacter(const std::string& text) {
  const int size = static_cast<int>(text.size());
  int last = -1;
  // Steps by whole characters, as a trailing byte may look like a character of its own. In UTF-8
  // "aé" has three bytes and gives 1; an empty text gives -1. The minimum step of 1 gets past
  // malformed bytes.
  for (int next = 0; next < size; next += std::max(1, DORVMBmblen_C(&text[next], size - next)))
    last = next;
  return last;
}

const ExtNameStr& WinPathFinder::GetExePathEx() {
  return executableFolder.getOrSet(
      [] { return platform::withTrailingSlash(platform::ownLibraryFolder()); });
}

const std::string& WinPathFinder::GetExePath() { return textOf(GetExePathEx()); }

// The argument is ignored; the call works out the folder and tells whether it is known.
bool WinPathFinder::SetExePath(const std::string&) { return !GetExePath().empty(); }

const ExtNameStr& WinPathFinder::GetLibPathEx() {
  return libraryFolder.getOrSet([this] { return GetExePathEx().GetU8(); });
}

const ExtNameStr& WinPathFinder::GetEnglishStringTablePathEx() {
  return englishStringTableFolder.getOrSet([this] {
    const std::string path = stringTablePath(*this, "lang/en");
    // Throws before anything is stored, so a folder that appears later can still be found.
    ValidatePathEx(utf8Name(path));
    return path;
  });
}

const ExtNameStr& WinPathFinder::GetDefaultStringTablePathEx() {
  // The fallback is not stored as the default, so SetDefaultStringTablePath can still choose
  // another folder.
  return defaultStringTableFolder.isSet() ? defaultStringTableFolder.get()
                                          : GetEnglishStringTablePathEx();
}

const ExtNameStr& WinPathFinder::GetStringTablePathEx() {
  return stringTableFolder.isSet() ? stringTableFolder.get() : GetDefaultStringTablePathEx();
}

const ExtNameStr& WinPathFinder::GetTextFilePathEx() {
  // Unlike the string table fallbacks, this one is stored: later changes of the string table
  // folder no longer affect it.
  return textFileFolder.getOrSet([this] { return GetStringTablePathEx().GetU8(); });
}

const ExtNameStr& WinPathFinder::GetTmpPathEx() {
  return temporaryFolder.getOrSet([this] {
    // Takes one turn from the process's folders and stays with it. If validation throws, nothing
    // is stored and the next call moves on to the next folder.
    const ExtNameStr folder = utf8Name(stashroom::nextTemporaryFolder());
    ValidatePathEx(folder);
    return folder.GetU8();
  });
}

bool WinPathFinder::SetStringTablePath(const std::string& folder) {
  const std::string path = stringTablePath(*this, folder);
  // Comes before the store, so a failed check leaves the former folder in place.
  validateStringTable(*this, path);
  stringTableFolder.set(path);
  return true;
}

bool WinPathFinder::SetDefaultStringTablePath(const std::string& folder) {
  const std::string path = stringTablePath(*this, folder);
  // Held from the comparison to the store, so that two threads cannot both find the default unset
  // and choose different folders.
  const CriticalSection::Lock lock(changeLock());
  // The first choice is final: repeating it succeeds, another folder gives false.
  if (defaultStringTableFolder.isSet() && defaultStringTableFolder.get().GetU8() != path)
    return false;
  validateStringTable(*this, path);
  defaultStringTableFolder.set(path);
  return true;
}

void WinPathFinder::ValidateFileEx(const ExtNameStr& path) {
  // Accepts whatever exists and is not a folder, such as a named pipe.
  if (!platform::pathExists(path.GetU8()) || platform::isFolder(path.GetU8()))
    throw std::string(kFileNotValid);
}

const std::string& WinxPathFinder::GetExePath() {
  // RTLD_NOLOAD gives a handle only if the library is already loaded. Otherwise the handle is
  // null, and modulePath falls back to the program.
  void* module = dlopen("libdorvxd.so", RTLD_LAZY | RTLD_NOLOAD);
  const std::string file = platform::canonicalPath(stashroom::modulePath(module));
  // Gives back the reference that dlopen has added, once the path has been read.
  if (module) dlclose(module);
  const ExtNameStr folder = utf8Name(platform::withTrailingSlash(platform::folderOf(file)));
  ValidatePathEx(folder);
  // Worked out afresh at each call and stored over the old value, so a later GetExePathEx returns
  // this folder.
  return textOf(executableFolder.set(folder.GetU8()));
}

PathFinder* PathFactory::getPathInstance() { return getPathInstance(0); }

PathFinder* PathFactory::getPathInstance(int kind) {
  constexpr char kStringTableFile[] = "dorv.err";
  // Built once, so the kind counts only in the first call; later calls get the same finder,
  // whatever they ask for. It is never deleted, so callers may keep the pointer.
  static PathFinder* const finder = kind == kExtendedKind ? new WinxPathFinder(kStringTableFile)
                                                          : new WinPathFinder(kStringTableFile);
  return finder;
}
