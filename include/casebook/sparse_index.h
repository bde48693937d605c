// Where some of the rows of compressed cases start. Such rows have no fixed size, so a row is found
// by reading on from the nearest one that is known. The index keeps few of the rows that it is
// offered: whenever its list gets long, it drops every other and doubles their distance.
#pragma once

#include <cstdint>
#include <vector>

#pragma GCC visibility push(default)

// Any number of threads may search an index while none adds to it.
class DORV_SparseFileIndex {
 public:
  // `cellsPerRow`, at least 1, is the size of a row in the units of the positions.
  explicit DORV_SparseFileIndex(std::uint32_t cellsPerRow = 1);

  // Offers the position at which a row starts. One that is not beyond all before is ignored.
  void Add(std::int64_t row, std::int64_t position);
  // The nearest known row at or before `row`; row 0 at position 0 if there is none.
  void GetPos(std::int64_t row, std::int64_t& sampleRow, std::int64_t& position) const;
  // The number of known rows.
  [[nodiscard]] long Size() const { return static_cast<long>(samples_.size()); }

 private:
  struct Sample {
    std::int64_t row;
    std::int64_t position;
  };

  std::vector<Sample> samples_;
  std::int64_t lastPosition_ = -1;
  std::int64_t cellsPerRow_;
  std::int64_t step_;  // The least distance between two samples.
};

#pragma GCC visibility pop
