// The one way in which a data file's bytes are read, and the helpers that write them. A cursor
// never steps outside its bytes and knows their byte order. Its buffer grows only as bytes arrive,
// so a length in a hostile file can claim any size and costs no more than the file has. But a file
// with a hole has terabytes for nothing, so what is kept in memory needs a limit, too.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include "filestream/file_stream.h"

namespace casebook {

template <typename Number>
Number reversedBytes(Number number) {
  char* const bytes = reinterpret_cast<char*>(&number);
  std::reverse(bytes, bytes + sizeof number);
  return number;
}

// A view that it returns lasts until the next call that reads or moves.
class Cursor {
 public:
  // Over a stream, from `position` on. To take more than there is gives error 1205, and what lies
  // behind `last` gives 1204.
  Cursor(DORV_StrBaseIO& stream, std::int64_t position, std::int64_t last = INT64_MAX)
      : stream_(&stream), end_(position), last_(last) {}
  // Over one record's contents, which must outlive it. To take more than there is gives 1204.
  Cursor(std::string_view bytes, bool reversed)
      : window_(bytes), end_(std::ssize(bytes)), reversed_(reversed) {}
  Cursor(const Cursor&) = delete;

  void setReversed(bool reversed) { reversed_ = reversed; }
  std::int64_t position() const { return end_ - std::ssize(window_); }
  // Only over a stream.
  void moveTo(std::int64_t position);

  // What comes next, without moving: at least `count` bytes, unless the end comes first.
  std::string_view ahead(std::size_t count) {
    if (window_.size() < count) fill(count);
    return window_;
  }
  bool atEnd() { return ahead(1).empty(); }

  std::string_view take(std::size_t count) {
    if (ahead(count).size() < count) failAtEnd();
    const std::string_view bytes(window_.data(), count);
    window_.remove_prefix(count);
    return bytes;
  }
  template <typename Number = std::int32_t>
  Number number() {
    Number number;
    std::memcpy(&number, take(sizeof number).data(), sizeof number);
    return reversed_ ? reversedBytes(number) : number;
  }
  // An int32 that must not be negative.
  std::size_t count();
  // Such a count, and as many bytes.
  std::string_view countedText() { return take(count()); }

 private:
  void fill(std::size_t count);
  [[noreturn]] void failAtEnd() const;

  DORV_StrBaseIO* stream_ = nullptr;
  std::string buffer_;
  std::size_t filled_ = 0;   // of the buffer; the window is its tail
  std::string_view window_;  // read, and not yet taken
  std::int64_t end_;         // the position after the window
  std::int64_t last_ = 0;    // of a stream
  bool reversed_ = false;
};

// Files are always written in the machine's own byte order.
template <typename Number = std::int32_t>
void putNumber(std::string& out, std::type_identity_t<Number> number) {
  out.append(reinterpret_cast<const char*>(&number), sizeof number);
}

inline void putCountedText(std::string& out, std::string_view text) {
  putNumber(out, static_cast<std::int32_t>(text.size()));
  out += text;
}

// Exactly `size` bytes: the text, cut before a character that doesn't fit, and blanks.
void putPadded(std::string& out, std::string_view text, std::size_t size);

// The whole characters of the active encoding that fit in `size` bytes. A byte that is no character
// counts as one.
std::string_view CutToCharacters(std::string_view text, std::size_t size);

// Fails with error 1202.
void writeAll(DORV_StrBaseIO& stream, std::string_view bytes);

constexpr std::size_t roundedUp(std::size_t size, std::size_t unit) {
  return (size + unit - 1) / unit * unit;
}

}  // namespace casebook
