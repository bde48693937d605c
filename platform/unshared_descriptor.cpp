/*
 * Links each object into one list under a mutex, which a fork handler walks in the child to put
 * /dev/null in place of the listed descriptors.
 */
#include "platform/unshared_descriptor.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

namespace platform {

std::mutex UnsharedDescriptor::mutex_;
UnsharedDescriptor* UnsharedDescriptor::first_ = nullptr;

UnsharedDescriptor::UnsharedDescriptor(int descriptor)
    : descriptor_(descriptor), file_(FileStatus::of(descriptor)) {
  // Once per process. The handlers run before a fork, then in the parent and in the child, where
  // dropAll unlocks at its end.
  static const int watching =
      pthread_atfork([] { mutex_.lock(); }, [] { mutex_.unlock(); }, dropAll);
  static_cast<void>(watching);
  const std::lock_guard lock(mutex_);
  next_ = first_;
  if (next_) next_->previous_ = this;
  first_ = this;
}

UnsharedDescriptor::~UnsharedDescriptor() {
  const std::lock_guard lock(mutex_);
  (previous_ ? previous_->next_ : first_) = next_;
  if (next_) next_->previous_ = previous_;
}

void UnsharedDescriptor::dropAll() {
  const int nothing = open("/dev/null", O_RDWR | O_CLOEXEC);
  for (UnsharedDescriptor* shared = first_; shared; shared = shared->next_) {
    // The number belongs to another file by now, which the child would lose.
    if (shared->isReused()) continue;
    if (nothing < 0 || dup3(nothing, shared->descriptor_, O_CLOEXEC) < 0)
      close(shared->descriptor_);
    shared->file_ = FileStatus::of(shared->descriptor_);
  }
  if (nothing >= 0) close(nothing);
  mutex_.unlock();
}

}  // namespace platform
