// A small block of memory that the processes of one user share under a name. It is a file in a
// folder that the user has for this in /dev/shm.
//
// Whoever has the block open holds a read lock on its file, which the kernel takes away when the
// process dies. So whoever can get the write lock is alone: on opening it sets the block up afresh,
// whatever was left in it, and on closing it removes the name.
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

namespace hostlayer {

class SharedMemory {
 public:
  // `setUp` gets a block of zeros when nobody else has it open. Test `data()` for the outcome.
  SharedMemory(std::string_view name, size_t size, const std::function<void(void*)>& setUp);
  SharedMemory(const SharedMemory&) = delete;
  ~SharedMemory();

  // Null when the system refused. Then `error` is the reason, an errno value.
  void* data() const { return data_; }
  int error() const { return error_; }

 private:
  enum class Outcome { kOpened, kTryAgain, kRefused };
  Outcome open(const std::function<void(void*)>& setUp);
  void close();

  const std::string path_;
  const size_t size_;
  int error_ = 0;
  int descriptor_ = -1;
  void* data_ = nullptr;
};

}  // namespace hostlayer
