// A stream whose bytes lie in memory, for code that is written against files. They lie in blocks
// that never move, so growing copies nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "filestream/file_stream.h"

#pragma GCC visibility push(default)

class DORV_InMemoryFile : public DORV_StrBaseIO {
 public:
  // Empty, whatever the hint.
  explicit DORV_InMemoryFile(std::uint64_t /*sizeHint*/ = 0) {}

  void Clear() override {}
  int Good() const override { return 1; }
  std::size_t Read(void* buffer, std::size_t count) override;
  // Overwrites what lies at the position, and goes on beyond the end.
  std::size_t Write(const void* data, std::size_t count) override;
  // Returns 0; or -1 for a place outside the data and -2 for an unknown direction, and stays.
  int Seek(std::int64_t offset, SeekDirection direction) override;
  std::int64_t Tell() const override { return position_; }
  int EndOfFile() const override { return position_ == size_; }

 private:
  template <typename Copy>
  void advance(std::size_t count, Copy copy);

  std::vector<std::unique_ptr<char[]>> blocks_;
  std::int64_t position_ = 0;
  std::int64_t size_ = 0;
};

#pragma GCC visibility pop
