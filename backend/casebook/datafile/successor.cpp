/*
 * Prepares a replacement for a locked data file and puts it in place. The constructor tries the
 * old file's own folder first, then each temporary folder until one works. The caller then fills
 * the new file through copyContent or open, and takeOver ends the work. The lock is held by
 * reference, so it must outlive the Successor.
 */
#include "backend/casebook/datafile/successor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "backend/hostlayer/making_names.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/paths.h"
#include "stashroom/temporary_folders.h"

namespace casebook {

namespace {

template <typename Step>
bool succeeds(Step step) try {
  step();
  return true;
} catch (const std::system_error& failure) {
  errno = failure.code().value();
  return false;
}

}  // namespace

DORV_File& fileOf(const DORV_FileStream& stream) {
  // Only a stream's own class can name the function.
  struct Insider : DORV_FileStream {
    using DORV_FileStream::GetFile;
  };
  return *(stream.*&Insider::GetFile)();
}

bool makeWritable(DORV_File& file) { return file.IsWritable() || file.Reopen("r+b"); }

bool syncWithName(const DORV_FileStream& written, const std::string& path) {
  const int file = fileOf(written).Descriptor();
  // A device has no need of it.
  if (fsync(file) != 0 && errno != EINVAL) return false;
  const platform::FileStatus status = platform::FileStatus::of(file);
  // A link count of zero isn't enough: the file counts as removed only if the path no longer leads
  // to it either.
  if (status.st_nlink == 0 && !status.isSameFile(platform::FileStatus::of(path))) {
    errno = ESTALE;  // Somebody has removed it.
    return false;
  }
  // Syncing a file doesn't cover its entry in the folder, which a crash could still lose.
  return succeeds([&] { platform::syncFolder(std::string(platform::folderOf(path))); });
}

Successor::Successor(const platform::WriteLock& old, const std::string& path) : old_(old) {
  const auto createIn = [&](const std::string& folder) {
    if (succeeds([&] { file_.emplace(old.descriptor(), path, folder); })) return true;
    failure_ = errno;
    return false;
  };
  if (createIn("")) return;
  const DorvUserStashrooms& others = DorvUserStashrooms::Instance();
  for (int index = 0; index < others.Size(); ++index) {
    temporaryFolder_ = others[index];
    if (createIn(temporaryFolder_.GetU8())) return;
  }
}

bool Successor::exists() const {
  // Other calls may have changed errno since the constructor failed, so the cause is put back.
  if (!file_) errno = failure_;
  return file_.has_value();
}

bool Successor::copyContent() const {
  return exists() && succeeds([this] {
           platform::copyBytes(old_.descriptor(), file_->file().descriptor(), 0,
                               old_.status().st_size);
         });
}

bool Successor::open(DORV_FileStream& stream) const {
  return exists() && stream.Open(hostlayer::utf8Name(file_->path()), ExtNameStr(), "r+b",
                                 ExtNameStr::ShareDenyNone);
}

bool Successor::takeOver() {
  // Overwriting happens in place, where a reader could meet half of each content, so readers must
  // be kept out first. For a replacement, holding the lock is enough.
  if (!exists() || !(isFaithful() ? old_.isHeld() : old_.keepReadersOut())) return false;
  return succeeds([this] { isFaithful() ? file_->takeOver() : file_->overwrite(); });
}

}  // namespace casebook
