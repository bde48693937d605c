#include "engine/base/context.h"

#include <fcntl.h>

#include "platform/paths.h"
#include "platform/trusted_file.h"

namespace engine {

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
  if (!file_.isOpen() && !path.empty()) {
    // Always O_APPEND: several connections may share a file.
    const int flags = O_WRONLY | O_CREAT | O_APPEND | (append_ ? 0 : O_TRUNC);
    // The folder may be one that others write to. A device is named as a whole, as "/dev/stderr".
    file_ = platform::KeptFile(platform::folderOf(path) == "/dev"
                                   ? platform::File::tryOpen(path, flags)
                                   : platform::tryOpenTrusted(path, flags, 0600));
    append_ |= file_.isOpen();
  }
  return file_->descriptor();
}

}  // namespace engine
