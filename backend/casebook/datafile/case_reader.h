// The cases of a data file by their row, in any compression and either byte order. Each reader has
// a stream and a position of its own.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "backend/casebook/datafile/byte_codes.h"
#include "casebook/sparse_index.h"

namespace casebook {

class CaseReader {
 public:
  // `layout` and `index` must outlive it. All readers of a file add to its index.
  CaseReader(const DORV_FileStream& file, const CaseLayout& layout, DORV_SparseFileIndex& index);

  // Fills `area` as the dictionary lays it out. False for a row that the file doesn't have.
  bool read(std::int64_t row, OBS* area);
  // The true number of cases, once a read has met the end; else kUnknownCount.
  std::int64_t caseCount() const { return caseCount_; }

  // Where a further case would go.
  struct End {
    std::int64_t cases;
    std::int64_t position;  // of the case, or of the block that its first code would join
    std::string block;      // what that block holds already
    int codes = 0;
  };
  End findEnd();

 private:
  bool readPlain(std::int64_t row, OBS* cells);
  bool readCoded(std::int64_t row, OBS* cells);
  bool decodeNext(OBS* cells);

  const CaseLayout& layout_;
  DORV_SparseFileIndex& index_;
  std::unique_ptr<DORV_FileStream> stream_;
  Cursor in_;
  std::int64_t plainBytes_ = 0;  // from the first case to the end of the file
  std::optional<ByteCodeReader> codes_;
  std::vector<OBS> fileCase_;

  static constexpr std::int64_t kLost = -1;
  std::int64_t nextRow_ = 0;  // at which the codes stand; kLost after a failure or the end
  std::int64_t lastRowAddress_ = kLost;  // of the row before that
  std::int64_t caseCount_ = kUnknownCount;
};

}  // namespace casebook
