// The memory behind a stream. Most streams either hold a few bytes or fill whole blocks, so a
// buffer has two sizes, and takes each only when it needs it. Its bytes are never cleared.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>

class __attribute__((visibility("default"))) StreamBuffer {
 public:
  static constexpr size_t kSmall = 16 << 10;
  // Holds any block of our streams, also one that has grown by being compressed.
  static constexpr size_t kLarge = (4 << 20) + 4096;

  char* data() const { return bytes_.get(); }
  size_t capacity() const { return bytes_ ? capacity_ : 0; }

  // Makes room for `size` bytes, of which the first `kept` stay as they are, and returns `data()`.
  char* reserve(size_t size, size_t kept = 0) {
    if (size <= capacity()) return data();
    const size_t capacity = size <= kSmall ? kSmall : std::max(size, kLarge);
    std::unique_ptr<char[]> bytes(new char[capacity]);
    if (kept > 0) std::memcpy(bytes.get(), data(), kept);
    bytes_ = std::move(bytes);
    capacity_ = capacity;
    return data();
  }

 private:
  std::unique_ptr<char[]> bytes_;
  size_t capacity_ = 0;
};
