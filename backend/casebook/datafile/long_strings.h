// Strings wider than the 255 bytes that a variable record can describe. In the file such a string
// is a run of variables, its segments: one of width 255 for every 252 bytes, and one for the rest.
// A width of 600 becomes 255, 255 and 96.
//
// A full segment takes 256 bytes of a case: 255 of the value and a blank. Where the last character
// would not fit whole, up to three zero bytes stand in its place, which is why a segment is only
// counted on for 252. The value usually ends before its segments do, and blanks fill them.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "casebook/data_source.h"

namespace casebook {

inline constexpr int kSegmentWidth = 255;

struct LongString {
  int variable;
  int width;
};

// The widths of the segments of a string that is wider than kSegmentWidth.
std::vector<int> segmentWidths(int width);

// Where the long strings lie in a file's case and in a caller's, and the copying between the two.
class SystemFileDechunker {
 public:
  // `source` has the long strings whole.
  void Build(const DORV_DataSource& source, const std::vector<LongString>& strings);
  // Without work, the two forms of a case are the same.
  bool HasWork() const { return !steps_.empty(); }

  void Dechunk(const OBS* fileCase, OBS* area) const;
  void Chunk(const OBS* area, OBS* fileCase) const;

 private:
  // Ordinary cells, then a long string. The last step has none.
  struct Step {
    std::size_t plainBytes;
    std::size_t width;
  };

  std::vector<Step> steps_;
};

}  // namespace casebook
