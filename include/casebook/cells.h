// How values lie in a case. A case is a run of 8-byte cells (OBS). A variable's type is its width:
// 0 for a number, which takes one cell, or 1 to 32767 for a string of that many bytes, which takes
// as many cells as it needs, is padded with blanks and has no terminator.
#pragma once

#include <cstddef>
#include <cstdint>

#include "hostlayer/values.h"

#pragma GCC visibility push(default)

inline constexpr int MAX_STRING_TYPE = 32767;

// The cells that a value of this type takes.
[[nodiscard]] constexpr int CellCount(int type) {
  constexpr int cellBytes = sizeof(OBS);
  return type <= cellBytes ? 1 : (type - 1) / cellBytes + 1;
}

// The bytes of those cells.
[[nodiscard]] constexpr std::size_t CellBytes(int type) {
  return static_cast<std::size_t>(CellCount(type)) * sizeof(OBS);
}

// The cells of one value, owned. A single cell lies in the object and costs no allocation.
class CellArray {
 public:
  // One cell of blanks.
  CellArray() noexcept;
  // `count` cells, at least one, that start with `bytes` bytes of `source` and end in blanks.
  CellArray(int count, const void* source, std::size_t bytes);
  CellArray(const CellArray& other);
  CellArray(CellArray&& other) noexcept;
  CellArray& operator=(CellArray other) noexcept;
  ~CellArray();

  [[nodiscard]] std::size_t size() const { return count_; }
  [[nodiscard]] std::size_t bytes() const { return count_ * sizeof(OBS); }
  [[nodiscard]] OBS* data() { return count_ == 1 ? &cells_.single : cells_.several; }
  [[nodiscard]] const OBS* data() const { return count_ == 1 ? &cells_.single : cells_.several; }
  [[nodiscard]] const OBS& operator[](std::size_t cell) const { return data()[cell]; }

  // The same number of cells, bit for bit.
  [[nodiscard]] bool operator==(const CellArray& other) const;

 private:
  union Storage {
    OBS single;
    OBS* several;
  } cells_;
  std::size_t count_ = 1;
};

#pragma GCC visibility pop
