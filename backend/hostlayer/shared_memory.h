// A small block of memory that the processes of one user share under a name.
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

  // Null when the system refused, or the name is taken by a file that others can open.
  void* data() const { return data_; }

 private:
  enum class Outcome { kOpened, kTryAgain, kRefused };
  Outcome open(const std::function<void(void*)>& setUp);
  void close();

  const std::string fileName_;
  const size_t size_;
  int descriptor_ = -1;
  void* data_ = nullptr;
};

}  // namespace hostlayer
