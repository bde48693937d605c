// Sleeping on a word of memory is the kernel's futex.
#include "backend/hostlayer/waiting.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace hostlayer {
namespace {

timespec toTimespec(Deadline deadline) {
  const auto seconds = std::chrono::floor<std::chrono::seconds>(deadline);
  return {seconds.time_since_epoch().count(), std::chrono::nanoseconds(deadline - seconds).count()};
}

// A bare system call is no point of cancellation, so cancellation is let in at any instruction for
// its time. That is safe only in a frame that has nothing to clean up, not even for a sanitizer.
// Without optimization a local variable is such a thing, hence the one of the thread.
[[gnu::noipa, gnu::no_sanitize_address, gnu::no_sanitize_thread]] void futexWait(
    const void* word, int value, const timespec* deadline, bool isCancellable) {
  static thread_local int typeBefore;
  if (isCancellable) pthread_setcanceltype(PTHREAD_CANCEL_ASYNCHRONOUS, &typeBefore);
  syscall(SYS_futex, word, FUTEX_WAIT_BITSET, value, deadline, nullptr, FUTEX_BITSET_MATCH_ANY);
  if (isCancellable) pthread_setcanceltype(typeBefore, nullptr);
}

}  // namespace

void sleepWhile(const std::atomic<int>& word, int value, Deadline deadline) {
  const timespec limit = toTimespec(deadline);
  futexWait(&word, value, &limit, false);
}

void sleepCancellablyWhile(const std::atomic<int>& word, int value, Deadline deadline) {
  const timespec limit = toTimespec(deadline);
  futexWait(&word, value, &limit, true);
}

int wakeSleepers(const std::atomic<int>& word, int most) {
  return static_cast<int>(syscall(SYS_futex, &word, FUTEX_WAKE, most));
}

}  // namespace hostlayer
