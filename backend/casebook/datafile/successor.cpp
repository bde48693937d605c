#include "backend/casebook/datafile/successor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>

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

bool makeWritable(DORV_File& file) {
  return file.IsWritable() || file.Reopen("r+b", DORV_File::kDenyWrite);
}

bool syncWithName(const DORV_FileStream& written, const std::string& path) {
  // A device has no need of it.
  if (fsync(fileOf(written).Descriptor()) != 0 && errno != EINVAL) return false;
  return succeeds([&] { platform::syncFolder(std::string(platform::folderOf(path))); });
}

Successor::Successor(const DORV_FileStream& old) : old_(fileOf(old).Descriptor()) {
  const auto createIn = [&](const std::string& folder) {
    if (succeeds([&] { file_.emplace(old_, old.GetNameStr().GetU8(), folder); })) return true;
    failure_ = errno;
    return false;
  };
  if (createIn("")) {
    const std::string path = platform::canonicalPath(old.GetNameStr().GetU8());
    if (!platform::isOnNetwork(old_))
      folder_ = platform::File::tryOpen(std::string(platform::folderOf(path)), O_RDONLY);
    return;
  }
  const DorvUserStashrooms& others = DorvUserStashrooms::Instance();
  for (int index = 0; index < others.Size(); ++index) {
    temporaryFolder_ = others[index];
    if (createIn(temporaryFolder_.GetU8())) return;
  }
}

bool Successor::exists() const {
  if (!file_) errno = failure_;
  return file_.has_value();
}

bool Successor::isSafeAmongOthers() const {
  const bool isNameless =
      file_ && platform::FileStatus::of(file_->file().descriptor()).st_nlink == 0;
  return isFaithful() && isNameless && folder_;
}

bool Successor::copyContent() const {
  return exists() && succeeds([this] {
           platform::copyBytes(old_, file_->file().descriptor(), 0,
                               platform::FileStatus::of(old_).st_size);
         });
}

bool Successor::open(DORV_FileStream& stream) const {
  return exists() && stream.Open(hostlayer::utf8Name(file_->path()), ExtNameStr(), "r+b",
                                 ExtNameStr::ShareReading);
}

bool Successor::takeOver() {
  static constexpr std::chrono::seconds kPatience(10);
  return exists() && succeeds([this] {
           if (!isFaithful()) return file_->overwrite();
           file_->file().sync();  // which takes longest, and needs no lock
           if (folder_ && !folder_.tryLock(platform::File::Lock::kExclusive, kPatience))
             throw std::system_error(EWOULDBLOCK, std::generic_category());
           file_->takeOver();
         });
}

}  // namespace casebook
