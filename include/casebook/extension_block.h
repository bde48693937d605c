// A block of raw bytes that a dictionary keeps without looking inside: an array of elements of one
// size, under a type number. Data files bring such blocks, and documents lie in the one of type 0.
// DORV_DataSource stores them, and its Extension reads them.
#pragma once

#include <string>

#include "filestream/reference_count.h"

#pragma GCC visibility push(default)

class DORV_ExtensionImpl : public DORV_RefCntObject {
 public:
  DORV_ExtensionImpl() = default;
  // Copies `count` elements. `content` may be null when there are none.
  DORV_ExtensionImpl(int subtype, int elementSize, long count, const void* content);
  DORV_ExtensionImpl(const DORV_ExtensionImpl&) = default;
  DORV_ExtensionImpl& operator=(const DORV_ExtensionImpl&) = default;
  ~DORV_ExtensionImpl() override;

  [[nodiscard]] int Subtype() const { return subtype_; }
  DORV_ExtensionImpl& Subtype(int subtype);
  [[nodiscard]] int ElementSize() const { return elementSize_; }
  DORV_ExtensionImpl& ElementSize(int bytes);

  // In bytes, not in elements.
  [[nodiscard]] long Length() const { return static_cast<long>(content_.size()); }
  // Both are valid until the block changes.
  [[nodiscard]] const void* Content() const { return content_.data(); }
  [[nodiscard]] const std::string& Elements() const { return content_; }
  // The last four bytes as a 32-bit integer; 0 when there are fewer.
  [[nodiscard]] long Hash() const;

  void append(long count, const void* elements);

 private:
  int subtype_ = 0;
  int elementSize_ = 0;
  std::string content_;
};

#pragma GCC visibility pop
