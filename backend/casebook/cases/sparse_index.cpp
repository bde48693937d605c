// The thinned list of rows and their positions.
#include "casebook/sparse_index.h"

#include <algorithm>
#include <iterator>

#include "hostlayer/contract.h"

namespace {

// Remembers where some of the rows start, so that a reader can begin near a wanted row and go on
// from there. Add keeps a row only if it lies at least step_ beyond the last one kept, and thins
// the list when it grows too long for that step. GetPos searches by row, so rows must be added in
// rising order.
constexpr std::int64_t kFirstDistance = 4096;
// The list is thinned when it takes as many bytes as lie between two samples.
constexpr std::int64_t kSampleBytes = 16;

}  // namespace

DORV_SparseFileIndex::DORV_SparseFileIndex(std::uint32_t cellsPerRow) : cellsPerRow_(cellsPerRow) {
  REQUIRE(cellsPerRow >= 1);
  step_ = std::max(kFirstDistance / cellsPerRow_, kSampleBytes);
}

void DORV_SparseFileIndex::Add(std::int64_t row, std::int64_t position) {
  if (position <= lastPosition_) return;
  if (position - lastPosition_ > cellsPerRow_ * step_)
    step_ = (position - lastPosition_) / cellsPerRow_;
  lastPosition_ = position;
  if (!samples_.empty() && position - samples_.back().position < step_) return;
  samples_.push_back({row, position});
  // With one cell per row and a step of 4096, the 256th sample gets past this; 128 are kept and
  // the step becomes 8192.
  if (Size() * kSampleBytes < cellsPerRow_ * step_) return;
  const std::size_t kept = samples_.size() / 2;
  // Every second sample stays, the first among them.
  for (std::size_t sample = 0; sample < kept; ++sample) samples_[sample] = samples_[2 * sample];
  samples_.resize(kept);
  step_ *= 2;
}

void DORV_SparseFileIndex::GetPos(std::int64_t row, std::int64_t& sampleRow,
                                  std::int64_t& position) const {
  const auto after = std::ranges::upper_bound(samples_, row, {}, &Sample::row);
  // Before the first sample the answer is row 0 at position 0.
  const Sample nearest = after == samples_.begin() ? Sample{0, 0} : *std::prev(after);
  sampleRow = nearest.row;
  position = nearest.position;
}
