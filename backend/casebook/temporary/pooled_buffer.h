// A buffer that comes from the compression pool when it is needed, and goes back when it is not.
#pragma once

#include <cstring>
#include <utility>

#include "casebook/compression_pool.h"

namespace temporary {

class PooledBuffer {
 public:
  PooledBuffer() = default;
  PooledBuffer(const PooledBuffer&) = delete;
  ~PooledBuffer() { release(); }

  char* data() const { return buffer_.data(); }
  void swap(PooledBuffer& other) { std::swap(buffer_, other.buffer_); }

  // Makes room for `size` bytes, of which the first `kept` stay as they are, and returns `data()`.
  char* reserve(size_t size, size_t kept = 0) {
    if (size <= buffer_.capacity()) return data();
    StreamBuffer larger = ZCompressionPool::Instance().Borrow(size);
    if (kept > 0) std::memcpy(larger.data(), data(), kept);
    buffer_ = std::move(larger);
    return data();
  }

  void release() {
    if (data()) ZCompressionPool::Instance().GiveBack(std::exchange(buffer_, {}));
  }

 private:
  StreamBuffer buffer_;
};

}  // namespace temporary
