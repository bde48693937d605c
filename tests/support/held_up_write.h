// One write(2) that the system has begun, and that ends only when the test wants it: what is to be
// written lies in memory whose pages are missing until then.
#pragma once

#include <fcntl.h>
#include <linux/userfaultfd.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <thread>

#include "platform/file.h"

namespace support {

class HeldUpWrite {
 public:
  // Over the start of the file.
  HeldUpWrite(const std::string& path, const std::string& content) : content_(content) {
    pages_ = map();
    const int faults = syscall(SYS_userfaultfd, O_CLOEXEC);
    faults_ = platform::File(faults, "userfaultfd");
    uffdio_api api{UFFD_API, 0, 0};
    uffdio_register range{
        {reinterpret_cast<uintptr_t>(pages_), size_}, UFFDIO_REGISTER_MODE_MISSING, 0};
    // Not everybody may do this.
    if (faults < 0 || ioctl(faults, UFFDIO_API, &api) != 0 ||
        ioctl(faults, UFFDIO_REGISTER, &range) != 0)
      return;
    writer_ = std::jthread([this, file = platform::File::open(path, O_WRONLY)] {
      file.writeAt(0, pages_, content_.size());
    });
    uffd_msg fault;
    faults_.read(&fault, sizeof fault);
  }
  ~HeldUpWrite() {
    finish();
    munmap(pages_, size_);
  }

  bool hasBegun() const { return writer_.joinable(); }
  void finish() {
    if (!hasBegun()) return;
    char* const ready = map();
    std::memcpy(ready, content_.data(), content_.size());
    uffdio_copy copy{reinterpret_cast<uintptr_t>(pages_), reinterpret_cast<uintptr_t>(ready), size_,
                     0, 0};
    ioctl(faults_.descriptor(), UFFDIO_COPY, &copy);
    munmap(ready, size_);
    writer_.join();
  }

 private:
  char* map() const {
    return static_cast<char*>(
        mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  }

  static constexpr size_t kPage = 4096;

  const std::string content_;
  const size_t size_ = (content_.size() + kPage - 1) / kPage * kPage;
  char* pages_ = nullptr;
  platform::File faults_;
  std::jthread writer_;
};

}  // namespace support
