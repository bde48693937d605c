// A plain case is found by arithmetic. A coded one has no fixed size, so it is found by decoding on
// from the nearest row whose address is known.
#include "backend/casebook/datafile/case_reader.h"

#include <limits>

#include "backend/casebook/datafile/failures.h"
#include "casebook/temporary_file.h"
#include "filestream/compressed_stream.h"

namespace casebook {
namespace {

// Offering every row to the index would cost more than the few that a seek decodes in vain.
constexpr std::int64_t kRowsPerSample = 16;

std::unique_ptr<DORV_FileStream> streamOfCases(const DORV_FileStream& file,
                                               const CaseLayout& layout) {
  if (layout.compression != SystemFileDataSource::kZlibBlocks)
    return std::make_unique<DORV_FileStream>(file);
  auto blocks = std::make_unique<zcmpsFilestr>(file);
  blocks->readFilePosInfo(layout.start, layout.reversed);
  return blocks;
}

}  // namespace

CaseReader::CaseReader(const DORV_FileStream& file, const CaseLayout& layout,
                       DORV_SparseFileIndex& index)
    : layout_(layout),
      index_(index),
      stream_(streamOfCases(file, layout)),
      in_(*stream_, layout.start),
      fileCase_(layout.fileCells) {
  if (layout.compression != SystemFileDataSource::kUncompressed) codes_.emplace(in_, layout);
  if (layout.compression == SystemFileDataSource::kZlibBlocks) return;

  stream_->Seek(0, SeekFromEnd);
  plainBytes_ = stream_->Tell() - layout.start;
  // A second thread only pays for a file of many blocks. The cursor is buffer enough without one.
  if (GETASYNCHREADING() && plainBytes_ > 4 * std::int64_t{DORV_FileStream::kBufferSize}) {
    stream_->EnableMultiThreadReading();
  } else {
    stream_->DisablePreReading();
  }
}

bool CaseReader::read(std::int64_t row, OBS* area) {
  if (layout_.fileCells == 0) caseCount_ = 0;
  if (row < 0 || (caseCount_ != kUnknownCount && row >= caseCount_)) return false;
  const bool hasSegments = layout_.longStrings.HasWork();
  OBS* const cells = hasSegments ? fileCase_.data() : area;
  if (!(codes_ ? readCoded(row, cells) : readPlain(row, cells))) return false;
  if (hasSegments) layout_.longStrings.Dechunk(cells, area);
  return true;
}

bool CaseReader::readPlain(std::int64_t row, OBS* cells) {
  const auto caseBytes = static_cast<std::int64_t>(layout_.fileCells * sizeof(OBS));
  std::int64_t offset = 0;
  if (__builtin_mul_overflow(row, caseBytes, &offset) || offset >= plainBytes_) {
    if (plainBytes_ % caseBytes == 0) caseCount_ = plainBytes_ / caseBytes;
    return false;
  }
  if (in_.position() != layout_.start + offset) in_.moveTo(layout_.start + offset);
  std::memcpy(cells, in_.take(caseBytes).data(), caseBytes);
  for (const std::uint32_t cell : layout_.numberCells) cells[cell] = reversedBytes(cells[cell]);
  return true;
}

bool CaseReader::readCoded(std::int64_t row, OBS* cells) {
  if (row != nextRow_) {
    std::int64_t knownRow = 0, address = 0;
    index_.GetPos(row, knownRow, address);
    if (row == nextRow_ - 1 && lastRowAddress_ != kLost) {
      knownRow = row;
      address = lastRowAddress_;
    }
    if (nextRow_ < knownRow || nextRow_ > row) {
      nextRow_ = lastRowAddress_ = kLost;
      codes_->SeekCodeAddress(address);
      nextRow_ = knownRow;
    }
    while (nextRow_ < row) {
      if (!decodeNext(fileCase_.data())) return false;
    }
  }
  return decodeNext(cells);
}

bool CaseReader::decodeNext(OBS* cells) {
  const std::int64_t row = std::exchange(nextRow_, kLost), address = codes_->CodeAddress();
  if (!codes_->DecodeCompressedCase(cells)) {
    caseCount_ = row;
    return false;
  }
  if (row % kRowsPerSample == 0) index_.Add(row, address);
  lastRowAddress_ = address;
  nextRow_ = row + 1;
  return true;
}

CaseReader::End CaseReader::findEnd() {
  constexpr std::int64_t kBeyondAll = std::numeric_limits<std::int64_t>::max();
  if (!codes_) {
    readPlain(kBeyondAll, nullptr);
    if (caseCount_ == kUnknownCount) fail(SystemFileException::kEndsEarly, "readLen == caseLen");
    return {caseCount_, layout_.start + plainBytes_};
  }
  // The search for the end goes over the fillers, so the last case is decoded once more.
  readCoded(kBeyondAll, fileCase_.data());
  if (caseCount_ == 0) return {0, layout_.start};
  readCoded(caseCount_ - 1, fileCase_.data());
  const std::int64_t address = codes_->CodeAddress();
  const int codes = static_cast<int>(address % kKeySize);
  return {caseCount_, layout_.start + address - codes, codes_->blockSoFar(), codes};
}

}  // namespace casebook
