// Finds where the frames of a received stream end, however its bytes are split. A frame starts
// with its whole length as four big-endian bytes, and has at least the 24 of its header.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

namespace sockcore {

class FrameCounter {
 public:
  // Returns the summed lengths of the frames that end within `bytes`.
  uint64_t take(std::string_view bytes) {
    uint64_t completed = 0;
    while (!bytes.empty()) {
      if (arrived_ < kLengthSize) {
        length_ = length_ << 8 | static_cast<uint8_t>(bytes.front());
        bytes.remove_prefix(1);
        ++arrived_;
        continue;
      }
      const uint32_t whole = std::max(length_, kHeaderSize);
      const size_t count = std::min<size_t>(whole - arrived_, bytes.size());
      bytes.remove_prefix(count);
      arrived_ += count;
      if (arrived_ == whole) {
        completed += whole;
        *this = {};
      }
    }
    return completed;
  }

 private:
  static constexpr uint32_t kLengthSize = 4, kHeaderSize = 24;

  uint32_t length_ = 0;
  uint32_t arrived_ = 0;
};

}  // namespace sockcore
