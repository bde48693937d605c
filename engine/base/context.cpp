#include "engine/base/context.h"

#include <fcntl.h>
#include <unistd.h>

namespace engine {

constinit thread_local DamTls* currentContext = nullptr;

DamTls& dam_getTls() {
  if (currentContext) return *currentContext;
  thread_local DamTls outsideAnyCall(settings());
  return outsideAnyCall;
}

void OutputFile::redirect(std::string newPath, bool appendToIt) {
  close();
  path = std::move(newPath);
  append_ = appendToIt;
}

void OutputFile::close() {
  if (descriptor_ >= 0) ::close(std::exchange(descriptor_, -1));
}

int OutputFile::descriptor() {
  if (descriptor_ < 0 && !path.empty()) {
    // Always O_APPEND: several connections may share a file.
    const int flags = O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | (append_ ? 0 : O_TRUNC);
    descriptor_ = ::open(path.c_str(), flags, 0600);
    append_ |= descriptor_ >= 0;
  }
  return descriptor_;
}

}  // namespace engine
