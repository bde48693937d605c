// Terminating a thread unwinds it at its next wait or I/O. Where that would leave a lock behind for
// good, as in the loader or in Java, the termination has to wait.
#pragma once

#include <pthread.h>

namespace platform {

// While it lives, a cancellation of this thread stays pending.
class NoCancellation {
 public:
  NoCancellation() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  NoCancellation(const NoCancellation&) = delete;
  NoCancellation& operator=(const NoCancellation&) = delete;
  ~NoCancellation() { pthread_setcancelstate(before_, nullptr); }

 private:
  int before_;
};

}  // namespace platform
