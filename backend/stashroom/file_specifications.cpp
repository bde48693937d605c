// Expanding a specification is work on text. Validating it asks the file system, and may make a
// file to see whether that works, but never opens for writing what somebody else has made.
#include "stashroom/file_specifications.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <limits>
#include <mutex>

#include "backend/stashroom/entry.h"
#include "backend/stashroom/names.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "stashroom/repository.h"

using namespace stashroom;

namespace {

// Turns what a user has typed into a full path or repository name and reports what can be done
// with it. A specification is trimmed, its variables are replaced, and a relative one is placed in
// the default folder, which is one setting for the whole process. The validating entries expand
// first and then ask either the local file system or the connected repository service. Paths go
// back in the caller's buffer, which needs room for this many characters, the closing NUL
// included.
constexpr int kPathBuffer = kLongestPath + 1;
constexpr int kFurtherProbes = 1000;
// The length is given because a view made from the bare literal would end before the NUL.
constexpr std::string_view kPadding(" \0", 2);

// A null pointer or a length of zero or less counts as empty text.
std::string_view counted(const char* text, int length) {
  return text && length > 0 ? std::string_view(text, length) : std::string_view();
}

bool isRepositoryName(std::string_view name) {
  return platform::startsWithIgnoreCase(name, "DORVCR:");
}

// "50% of %HOME%" gives "50% of /root": a "%" that ends no known name may begin one.
std::string withVariables(std::string_view text) {
  std::string result;
  for (;;) {
    const size_t open = text.find('%');
    const size_t close = open == text.npos ? open : text.find('%', open + 1);
    if (close == text.npos) return result.append(text);
    // Values go straight into the result and are not searched again, so a "%" inside one stays as
    // it is. In "%%DATA%" the empty name between the first two is unknown; one "%" is copied and
    // the second then opens DATA.
    const char* value = std::getenv(std::string(text.substr(open + 1, close - open - 1)).c_str());
    result.append(text.substr(0, value ? open : close)).append(platform::viewOf(value));
    text.remove_prefix(value ? close + 1 : close);
  }
}

// The desktop keeps it in a line such as XDG_DOCUMENTS_DIR="$HOME/Documents".
std::string documentsFolder() {
  const std::string home = platform::environmentValue("HOME");
  std::string settings = platform::environmentValue("XDG_CONFIG_HOME");
  if (settings.empty()) settings = home + "/.config";

  constexpr std::string_view kKey = "XDG_DOCUMENTS_DIR=";
  constexpr std::string_view kHome = "$HOME";
  // The home folder remains the answer when the file is missing or has no usable line.
  std::string folder = home;
  const std::string content = platform::tryReadFile(settings + "/user-dirs.dirs").value_or("");
  // There is no early exit, so of several matching lines the last usable one counts.
  for (const std::string& line : piecesOf(content, "\n")) {
    std::string_view value = platform::trim(line);
    if (!value.starts_with(kKey)) continue;
    value = platform::trim(value.substr(kKey.size()), "\"");
    // Only a leading $HOME is replaced. A value that is neither this nor an absolute path is
    // passed over.
    if (value.starts_with(kHome))
      folder = home + std::string(value.substr(kHome.size()));
    else if (platform::isAbsolutePath(value))
      folder = value;
  }
  return folder;
}

// Where relative specifications lie. Empty stands for the current folder.
class DefaultFolder {
 public:
  std::string get() {
    const std::lock_guard lock(mutex_);
    // Null stands for the documents folder, which is looked up at each call, so a change in the
    // desktop's settings takes effect without another SetDefaultDirectory.
    return stored_ ? *stored_ : documentsFolder();
  }
  void store(const std::string& folder) { choose(&keptText(folder)); }
  void useDocuments() { choose(nullptr); }

  static DefaultFolder& instance() {
    static DefaultFolder folder;
    return folder;
  }

 private:
  void choose(const std::string* folder) {
    const std::lock_guard lock(mutex_);
    stored_ = folder;
  }

  std::mutex mutex_;
  // Until something is chosen, relative names follow the current folder.
  const std::string* stored_ = &keptText("");
};

std::optional<std::string> canonicalRepositoryName(const std::string& name) {
  // With no connected service there is nobody to ask, and the name passes unchanged.
  if (!GetConnectedVLTInterface()) return name;
  char first[kPathBuffer];
  char second[kPathBuffer];
  if (!CanonicalizeVltURI(name.c_str(), first, kPathBuffer, second, kPathBuffer))
    return std::nullopt;
  return std::string(first) + second;
}

// From generic text to generic text.
std::optional<std::string> expanded(std::string_view specification) {
  const auto typed = fromGeneric(platform::trim(specification, kPadding));
  // Trimming has removed the NULs at the ends. One that is left inside would cut the path short
  // for the system's calls, so the name is refused.
  if (!typed || typed->empty() || typed->find('\0') != typed->npos) return std::nullopt;
  std::string name = withVariables(*typed);
  if (name.empty()) return std::nullopt;
  // An absolute name comes out of the join unchanged. The default folder may lie in the repository
  // itself, which is why the test for a repository name is made again after this step.
  if (!isRepositoryName(name)) name = platform::joinPath(DefaultFolder::instance().get(), name);

  if (isRepositoryName(name)) {
    const auto generic = toGeneric(name);
    // Repository names do not go through fullPath, so without a service "dorvcr:/a/../b" keeps its
    // dots.
    return generic ? canonicalRepositoryName(*generic) : std::nullopt;
  }
  const auto path = fullPath(name);
  return path ? toGeneric(*path) : std::nullopt;
}

// Makes a new file and removes it again. A failure leaves its reason in errno.
bool canCreate(const std::string& path) {
  // With O_EXCL the call fails on anything that exists under the name, even a symbolic link that
  // leads nowhere, so nothing is made through a link.
  if (!platform::File::tryOpen(path, O_WRONLY | O_CREAT | O_EXCL, S_IRUSR | S_IWUSR)) return false;
  unlink(path.c_str());
  return true;
}

bool canWriteInto(const std::string& folder) {
  // Number 0 has a spelling of its own; 1 to 1000 share the other, which makes 1001 names at most.
  for (int number = 0; number <= kFurtherProbes; ++number) {
    char name[32];
    std::snprintf(name, sizeof name, number == 0 ? "tmpaBcDdOrV%04d" : "tmpAbCdDoRv%04d", number);
    const std::string probe = platform::joinPath(folder, name);
    if (canCreate(probe)) return true;
    // Only a name that is taken justifies another try. Any other error, such as a missing
    // permission, would meet the next name too.
    if (errno != EEXIST) return false;
  }
  // Every name was taken, which does not show that the folder is closed, so it counts as writable.
  return true;
}

// The root keeps its "/", also the repository's in "DORVCR:/".
void stripLastName(char* path) {
  const size_t slash = std::string_view(path).rfind('/');
  if (slash == std::string_view::npos) return;
  // "/new" becomes "/" and "DORVCR:/a" becomes "DORVCR:/", while "/a/b" loses the slash as well
  // and becomes "/a". Testing for 0 first keeps the look at the character before the slash inside
  // the text.
  const bool isRoot = slash == 0 || (isRepositoryName(path) && path[slash - 1] == ':');
  path[isRoot ? slash + 1 : slash] = '\0';
}

// All false is also the answer when the expansion fails or something throws. A file that does not
// exist yet is usable if it could be made.
struct FileState {
  bool exists = false;
  bool usable = false;
  bool readOnly = false;
  bool notAccessible = false;
  bool inUse = false;
};

FileState stateOfLocalFile(const std::string& path, bool forWriting) {
  const auto status = platform::FileStatus::of(path);
  // A link that leads nowhere also gives ENOENT, but canCreate then fails on the link itself, so
  // the name is not usable.
  if (!status) return {.usable = errno == ENOENT && canCreate(path)};
  if (status.isFolder()) return {};

  // Asks for the effective user, as opening the file would; plain access() would go by the real
  // one.
  const auto may = [&](int how) { return faccessat(AT_FDCWD, path.c_str(), how, AT_EACCESS) == 0; };
  FileState state = {.exists = true, .usable = true};
  // The superuser passes the access check even on a file without write permission, so the
  // permission bits are looked at separately.
  state.readOnly = !status.hasWriteBit() || !may(W_OK);

  // Opening a pipe or a device would be noticed at its other end.
  platform::File file;
  // O_NONBLOCK keeps the call from waiting if a pipe has taken the file's place since the status
  // was read.
  if (S_ISREG(status.st_mode)) file = platform::File::tryOpen(path, O_RDONLY | O_NONBLOCK);
  // A file that could not be opened is not reported as locked.
  const auto isKeptOut = [&](platform::File::Lock kind) { return file && !file.tryLock(kind); };
  state.inUse = !state.readOnly && isKeptOut(platform::File::Lock::kExclusive);
  // A reader is kept out only by an exclusive lock, a writer by any lock. With a shared lock held
  // elsewhere, the file is in use both ways but not accessible only for writing.
  state.notAccessible =
      forWriting ? state.inUse : !may(R_OK) || isKeptOut(platform::File::Lock::kShared);
  return state;
}

// Puts the local copy of a repository object into `path`.
FileState stateOfFile(char* path, bool forWriting) {
  // Copied first, because GetFileFromURI overwrites the buffer with the local path.
  const std::string name = path;
  FileState fetched;
  if (isRepositoryName(name)) {
    const int status = GetFileFromURI(name.c_str(), path, kPathBuffer);
    fetched.exists = status == VltRepository::kFetched;
    fetched.usable = fetched.exists || status == VltRepository::kMissingButWritable;
    if (!fetched.usable) return fetched;
  }
  if (VltRepository* service = forWriting ? GetConnectedVLTInterface() : nullptr)
    guarded([&] { service->PrepareForWriting(path); });
  return isRepositoryName(name) ? fetched : stateOfLocalFile(fromGeneric(name).value(), forWriting);
}

}  // namespace

// Returns 0 when done and 1 otherwise. The result's size includes the closing NUL.
int ExpandEnvVars(const char* text, int length, char* result, int resultSize) {
  return guarded(1, [&] {
    const auto typed = fromGeneric(counted(text, length));
    const auto generic = typed ? toGeneric(withVariables(*typed)) : std::nullopt;
    return generic && copyIfFits(*generic, result, resultSize) ? 0 : 1;
  });
}

// The length belongs to the specification and says nothing of the buffer. On failure the path is
// left empty, not half written.
int ExpandFileSpecification(const char* specification, char* path, int length) {
  const bool done = guarded(false, [&] {
    const auto result = expanded(counted(specification, length));
    return result && copyIfFits(*result, path, kPathBuffer);
  });
  if (!done && path) *path = '\0';
  return done ? 0 : 1;
}

// Without documents, the folder that is current now is stored, and a later chdir does not move it.
void SetDefaultDirectory(int useDocuments) {
  guarded([&] {
    if (useDocuments)
      DefaultFolder::instance().useDocuments();
    else
      DefaultFolder::instance().store(platform::currentFolder());
  });
}

// Returns 1 for success, the opposite of ExpandFileSpecification. The text ends at its first NUL
// even if the length goes further, and a refused folder leaves the old one in force.
int SetDirectoryPath(const char* folder, int length) {
  return guarded(0, [&] {
    if (length > static_cast<int>(kLongestPath)) return 0;
    const std::string_view text = counted(folder, length);
    const auto path = fromGeneric(text.substr(0, text.find('\0')));
    if (path) DefaultFolder::instance().store(*path);
    return path ? 1 : 0;
  });
}

void ValidateDirSpecification(const char* specification, int length, char* path, int stripLast,
                              int* isFolder, int* notWritable) {
  *isFolder = 0;
  *notWritable = 1;
  // The results already hold the answer for a failure, so this return, or an exception further
  // down, needs no other care.
  if (ExpandFileSpecification(specification, path, length) != 0) return;
  if (stripLast) stripLastName(path);
  guarded([&] {
    bool folder = false;
    // For a repository name with no connected service this stays true, so the caller hears neither
    // "folder" nor "not writable".
    bool writable = true;
    if (!isRepositoryName(path)) {
      const std::string local = fromGeneric(path).value();
      folder = platform::isFolder(local);
      writable = folder && canWriteInto(local);
    } else if (VltRepository* service = GetConnectedVLTInterface()) {
      bool exists = false;
      service->FolderStatus(path, exists, folder, writable);
    }
    *isFolder = folder;
    *notWritable = !writable;
  });
}

int ValidateFileSpecificationEx(const char* specification, int length, int forWriting, char* path,
                                int* exists, int* usable, int* readOnly, int* notAccessible,
                                int* inUse) {
  // The return value tells only whether the name could be expanded; what was found out about the
  // file is in the flags.
  const int result = ExpandFileSpecification(specification, path, length);
  FileState state;
  if (result == 0) guarded([&] { state = stateOfFile(path, forWriting); });
  *exists = state.exists;
  *usable = state.usable;
  *readOnly = state.readOnly;
  *notAccessible = state.notAccessible;
  *inUse = state.inUse;
  return result;
}

int ValidateFileSpecification(const char* specification, int length, int forWriting, char* path,
                              int* exists, int* usable, int* readOnly, int* notAccessible) {
  int inUse;
  return ValidateFileSpecificationEx(specification, length, forWriting, path, exists, usable,
                                     readOnly, notAccessible, &inUse);
}

int SafeChdir(const char* folder) {
  // A name that cannot be converted makes value() throw, which guarded turns into the same -1 that
  // chdir gives.
  return guarded(-1, [&] { return chdir(fromGeneric(platform::viewOf(folder)).value().c_str()); });
}

bool Dorv_getcwd_is_ok() { return true; }

double DORV_Globals::infinity() { return std::numeric_limits<double>::infinity(); }
