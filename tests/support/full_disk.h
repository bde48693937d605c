// A disk that fills up at a chosen byte, for tests that need neither root nor a small device.
#pragma once

#include <sys/resource.h>

#include <csignal>

namespace support {

// While it lives, no file of this process can grow beyond that many bytes.
class FullDisk {
 public:
  explicit FullDisk(rlim_t bytes) : handler_(signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &saved_);
    const rlimit limit{bytes, saved_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &saved_);
    signal(SIGXFSZ, handler_);
  }

 private:
  sighandler_t handler_;
  rlimit saved_;
};

}  // namespace support
