// File operations that report through the current error list.
#include "odbc/base/files.h"

#include <unistd.h>

#include <cerrno>
#include <climits>
#include <filesystem>

#include "odbc/base/errors.h"
#include "odbc/base/text.h"
#include "platform/file_status.h"
#include "platform/paths.h"

namespace odbc {
namespace {

using platform::File;

// Opens, reads, writes and names files, and turns failures of the platform layer into posted
// diagnostics. KvFile::open settles mode, search and lock before it stores the file; the members
// that then work on it run inside reportFailure, which catches a std::system_error and hands its
// number to bosMapError. The bos functions for deleting and truncating call the system directly
// and look at errno themselves. The path functions work on text, except that a relative path is
// completed with the current folder.
File openOnPath(const std::string& name, int mode) {
  const std::string folders = platform::environmentValue("PATH");
  File file;
  // Without a further ":" the end is the length of the list, so the last folder is tried too and
  // the next start lies past it. For "/a:/b" the ends are 2 and 5, and start 6 stops the loop.
  for (size_t start = 0, end; !file && start < folders.size(); start = end + 1) {
    end = std::min(folders.find(':', start), folders.size());
    file = File::tryOpen(platform::joinPath(folders.substr(start, end - start), name), mode);
  }
  return file;
}

}  // namespace

bool KvFile::open(const std::string& path, unsigned flags) {
  int mode = flags & (kCreate | kReadWrite) ? O_RDWR : O_RDONLY;
  if (flags & kCreate) mode |= O_CREAT | (flags & kExclusive ? O_EXCL : O_TRUNC);
  File file = File::tryOpen(path, mode);
  // A file to be created is never looked for in PATH, or an existing file of that name elsewhere
  // could be emptied.
  if (!file && (flags & kSearchPath) && !(flags & kCreate)) file = openOnPath(path, mode);
  if (file && (flags & (kDenyWrite | kDenyAll))) {
    // Only a reader that asks for kDenyWrite alone shares its lock, so several such readers can
    // hold the file together. With kReadWrite, kCreate or kDenyAll the lock is exclusive.
    const bool shared = !(flags & (kDenyAll | kCreate | kReadWrite));
    // A refused lock gives the file up and ends in the same diagnostic as a failed open.
    if (!file.tryLock(shared ? File::Lock::kShared : File::Lock::kExclusive)) file = {};
  }
  // This also happens after a failure, so the object lets go of the file it held before.
  file_ = platform::KeptFile(std::move(file));
  if (*file_) return true;
  kvPostError(flags & kCreate ? message::kCannotCreateFile : message::kCannotOpenFile)
      .addParam(path);
  return false;
}

// When creating the file throws, file_ isn't assigned and keeps what it held. The diagnostic names
// the folder, as there is no path to show.
bool KvFile::openTemporary() {
  try {
    file_ = platform::KeptFile(File::temporary());
    return true;
  } catch (const std::system_error& error) {
    if (error.code().value() == ENOSPC) {
      kvPostError(message::kDiskFull);
    } else {
      kvPostError(message::kCannotCreateFile).addParam(platform::temporaryFolder());
    }
    return false;
  }
}

bool KvFile::close() {
  return !file_.isOpen() || reportFailure(file_->path(), [&] { file_->close(); });
}

// When the operation throws, `done` is still empty, so the answer of reportFailure isn't needed
// here.
std::optional<size_t> KvFile::read(uint64_t offset, void* bytes, size_t count) {
  std::optional<size_t> done;
  reportFailure(file_->path(), [&] {
    done = offset == kCurrentPosition ? file_.inUse().read(bytes, count)
                                      : file_.inUse().readAt(offset, bytes, count);
  });
  return done;
}

// kCurrentPosition has no special meaning here, unlike in read and write: the offset is passed on
// as it is.
bool KvFile::readExactly(uint64_t offset, void* bytes, size_t count) const {
  return reportFailure(file_->path(), [&] { file_.inUse().readExactlyAt(offset, bytes, count); });
}

bool KvFile::write(uint64_t offset, const void* bytes, size_t count) {
  return reportFailure(file_->path(), [&] {
    offset == kCurrentPosition ? file_.inUse().write(bytes, count)
                               : file_.inUse().writeAt(offset, bytes, count);
  });
}

std::optional<uint64_t> KvFile::seek(int64_t offset, int origin) {
  std::optional<uint64_t> position;
  reportFailure(file_->path(), [&] { position = file_.inUse().seek(offset, origin); });
  return position;
}

bool KvFile::truncate(uint64_t length) {
  return reportFailure(file_->path(), [&] { file_.inUse().resize(length); });
}

// A number without a case of its own is reported as a general I/O error that shows the number. A
// used-up quota and a file over the size limit count as a full disk.
void bosMapError(int number, std::string_view path) {
  switch (number) {
    case ENOENT: kvPostError(message::kFileNotFound).addParam(path); break;
    case EPERM:
    case EACCES: kvPostError(message::kFileAccessDenied).addParam(path); break;
    case EBADF: kvPostError(message::kInvalidFileHandle); break;
    case ENOMEM: kvPostError(message::kNotEnoughMemory); break;
    case EMFILE: kvPostError(message::kTooManyOpenFiles); break;
    case EDEADLK: kvPostError(message::kRegionLocked); break;
    case ENOSPC:
    case EDQUOT:
    case EFBIG: kvPostError(message::kDiskFull); break;
    default: kvPostError(message::kFileIoError).addParam(number);
  }
}

bool bosFileDelete(const std::string& path) {
  if (unlink(path.c_str()) == 0 || errno == ENOENT) return true;
  kvPostError(message::kCannotDeleteFile).addParam(path);
  return false;
}

bool bosTruncateFile(const std::string& path, uint64_t length) {
  if (truncate(path.c_str(), length) == 0) return true;
  bosMapError(errno, path);
  return false;
}

FileAttribute bosFileAttr(const std::string& path) {
  const auto status = platform::FileStatus::of(path);
  if (!status) return FileAttribute::kMissing;
  // The folder test comes first, so a folder without a write bit is still a folder.
  if (status.isFolder()) return FileAttribute::kFolder;
  return status.hasWriteBit() ? FileAttribute::kFile : FileAttribute::kReadOnlyFile;
}

std::optional<KvPathParts> bosSplitPath(std::string_view path, bool report) {
  // Without a "/" rfind answers npos, and adding 1 wraps to 0, so the whole path is the name.
  const std::string_view name = path.substr(path.rfind('/') + 1);
  if (report && name.size() > NAME_MAX) {
    kvPostError(message::kFileNameTooLong).addParam(name);
    return std::nullopt;
  }
  // The first dot splits: "/tmp/a.tar.gz" gives "/tmp/", "a" and "tar.gz", and ".profile" has an
  // empty base name.
  const size_t dot = name.find('.');
  return KvPathParts{std::string(path.substr(0, path.size() - name.size())),
                     std::string(name.substr(0, dot)),
                     std::string(dot == name.npos ? "" : name.substr(dot + 1))};
}

std::string bosMakePath(std::string_view folder, std::string_view name,
                        std::string_view defaultExtension) {
  name = kvTrimRight(name);
  // White space must go first, or it would hide the dot. "data. " becomes "data" and can then take
  // the default extension, while a name ending in ".." stays whole.
  if (name.ends_with('.') && !name.ends_with("..")) name.remove_suffix(1);
  std::string path = platform::joinPath(folder, name);
  // Only dots after the last "/" count, so "/a.b/data" still gets its extension.
  if (!defaultExtension.empty() && path.find('.', path.rfind('/') + 1) == path.npos) {
    path.append(".").append(defaultExtension);
  }
  return bosFullPath(path);
}

std::string bosFullPath(std::string_view path) {
  const std::string folder = platform::isAbsolutePath(path) ? "" : platform::currentFolder();
  // Nothing is looked up on disk, so the path need not exist: "/a/b/../c" becomes "/a/c" even when
  // b is a symbolic link.
  return std::filesystem::path(platform::joinPath(folder, path)).lexically_normal();
}

platform::Library bosLoadLibrary(std::string_view name, bool inModuleFolder) {
  return platform::Library::load(
      inModuleFolder ? platform::joinPath(platform::ownLibraryFolder(), name) + "10.so"
                     : std::string(name));
}

}  // namespace odbc
