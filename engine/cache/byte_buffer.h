// Bytes that are appended to, looked at and started again, once for every row.
#pragma once

#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

namespace engine {

class ByteBuffer {
 public:
  // Appends `size` bytes for the caller to fill.
  char* extend(size_t size) {
    if (size > storage_.size() - size_) [[unlikely]]
      storage_.resize(2 * (size_ + size));
    return storage_.data() + std::exchange(size_, size_ + size);
  }
  void append(std::string_view bytes) {
    if (!bytes.empty()) std::memcpy(extend(bytes.size()), bytes.data(), bytes.size());
  }
  // Appends an object as it lies in memory.
  template <class T>
  void put(T value) {
    std::memcpy(extend(sizeof value), &value, sizeof value);
  }
  void clear() { size_ = 0; }

  char* data() { return storage_.data(); }
  size_t size() const { return size_; }
  std::string_view view() const { return {storage_.data(), size_}; }

 private:
  std::vector<char> storage_ = std::vector<char>(64);
  size_t size_ = 0;
};

}  // namespace engine
