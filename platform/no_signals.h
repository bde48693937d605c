// An application may keep a signal from its own threads while it writes a file, or take it by
// sigwait(3) or signalfd(2). A thread of ours that doesn't do so, too, would be given it, which
// ends the process.
#pragma once

#include <pthread.h>

#include <csignal>

namespace platform {

// A thread that is started while it lives takes none of the process's signals. Until it ends, nor
// does the thread that made it.
class NoSignals {
 public:
  NoSignals() {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  NoSignals(const NoSignals&) = delete;
  NoSignals& operator=(const NoSignals&) = delete;
  ~NoSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

}  // namespace platform
