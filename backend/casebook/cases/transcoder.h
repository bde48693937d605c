// Converts texts and string cells between UTF-8 and one code page, in one direction, for one
// thread. It remembers whether anything was lost.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "casebook/cells.h"

namespace casebook {

enum class Direction { kIntoUtf8, kIntoCodePage };

class Transcoder {
 public:
  // Raises error 1204 if the code page is not known.
  Transcoder(const std::string& codePage, Direction direction);
  Transcoder(const Transcoder&) = delete;
  Transcoder& operator=(const Transcoder&) = delete;
  ~Transcoder();

  // Up to a NUL.
  std::string text(const std::string& source);
  // Fills `size` bytes with the first `width` of `source`: cut at a whole character, and padded.
  void cells(const OBS* source, std::size_t width, OBS* target, std::size_t size);

  bool hasLost() const { return lost_; }
  void noteLoss() { lost_ = true; }

 private:
  Direction direction_;
  void* converter_;
  bool copiesAscii_ = false;
  bool lost_ = false;
};

}  // namespace casebook
