// Coded cases are appended by writing the last block again, with further codes in place of its
// fillers. That and the counts are all that is ever overwritten, so a failure can be taken back.
#include "backend/casebook/datafile/case_writer.h"

#include <limits>

#include "backend/casebook/datafile/failures.h"
#include "backend/casebook/datafile/successor.h"

namespace casebook {

CaseWriter::CaseWriter(DORV_FileStream& file, const CaseLayout& layout, const CaseReader::End* end)
    : file_(file), layout_(layout), cases_(end ? end->cases : 0) {
  const std::int64_t position = end ? end->position : layout.start;
  if (layout.longStrings.HasWork()) fileCase_.resize(layout.fileCells);

  if (layout.compression != SystemFileDataSource::kZlibBlocks) {
    if (end) {
      constexpr std::size_t kAll = std::numeric_limits<std::size_t>::max();
      before_ = {position, std::string(Cursor(file, position).ahead(kAll))};
    }
    file.Seek(position, SeekFromStart);
  } else if (blocks_ = std::make_unique<zcmpsFilestr>(file); end) {
    blocks_->readFilePosInfo(layout.start, false);
    blocks_->Seek(position, SeekFromStart);
    blocks_->setFileToAppend(position, false);
  } else {
    blocks_->setMultiThread(1);
    blocks_->setRow0Pos(position);
    blocks_->Seek(position, SeekFromStart);
  }
  if (layout.compression != SystemFileDataSource::kUncompressed) {
    codes_.emplace(blocks_ ? *blocks_ : file, layout.fileCells, end ? end->block : "",
                   end ? end->codes : 0);
  }
}

void CaseWriter::WriteCase(const OBS* area) {
  if (!fileCase_.empty()) {
    layout_.longStrings.Chunk(area, fileCase_.data());
    area = fileCase_.data();
  }
  if (codes_) {
    codes_->WriteCompressedCase(area);
  } else {
    writeAll(file_, {bytesOf(area), layout_.fileCells * sizeof(OBS)});
  }
  ++cases_;
}

void CaseWriter::Finish() {
  if (codes_) codes_->finish();
  if (blocks_) {
    // Closing the blocks ends the right to write, so the counts come first.
    expectWritten(blocks_->Flush());
    writeCaseCount(file_, layout_, cases_);
    expectWritten(blocks_->Close());
    return;
  }
  const std::int64_t end = file_.Tell();
  expectWritten(file_.Flush());
  // Bytes that followed an end code must not turn into cases.
  if (before_ && end < before_->position + std::ssize(before_->tail))
    expectWritten(fileOf(file_).Truncate(end));
  writeCaseCount(file_, layout_, cases_);
}

void CaseWriter::takeBack(std::int64_t announced) noexcept try {
  if (!before_) return;
  codes_.reset();
  file_.ClearAndReset();
  file_.Clear();
  fileOf(file_).Truncate(before_->position + std::ssize(before_->tail));
  file_.Seek(before_->position, SeekFromStart);
  writeAll(file_, before_->tail);
  writeCaseCount(file_, layout_, announced);
} catch (...) {
  // The caller is already being told that the disk has failed.
}

}  // namespace casebook
