#include "engine/base/context.h"

#include <fcntl.h>

#include <ctime>
#include <utility>

#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/trusted_file.h"

namespace engine {

using platform::FileStatus;

constinit thread_local DamTls* currentContext = nullptr;

DamTls& threadContext() {
  if (currentContext) return *currentContext;
  thread_local DamTls outsideAnyCall(settings());
  return outsideAnyCall;
}

void OutputFile::redirect(std::string newPath, bool appendToIt) {
  close();
  path = std::move(newPath);
  append_ = appendToIt;
}

int OutputFile::descriptor() {
  const bool isOpen = file_.isOpen();
  // Somebody may have moved or deleted it, as logs are in time.
  const time_t now = time(nullptr);
  const bool isGone = isOpen && std::exchange(checkedAt_, now) != now &&
                      !FileStatus::of(path).isSameFile(FileStatus::of(file_->descriptor()));
  if ((!isOpen || isGone) && !path.empty()) {
    // Always O_APPEND: several connections may share a file.
    const int flags = O_WRONLY | O_CREAT | O_APPEND | (append_ ? 0 : O_TRUNC);
    // The folder may be one that others write to. A device is named as a whole, as "/dev/stderr".
    platform::File next = platform::folderOf(path) == "/dev"
                              ? platform::File::tryOpen(path, flags)
                              : platform::tryOpenTrusted(path, flags, 0600);
    append_ |= static_cast<bool>(next);
    if (next || !isOpen) file_ = platform::KeptFile(std::move(next));
  }
  return file_->descriptor();
}

}  // namespace engine
