// The stream is idle, or has a reader, or has a writer. Its base class only holds the file and the
// position.
#include "filestream/compressed_stream.h"

#include <cerrno>

#include "backend/filestream/compressed_writer.h"
#include "backend/filestream/failures.h"
#include "hostlayer/contract.h"
#include "hostlayer/file_name.h"

using filestream::BlockLayout;

namespace {

// Gives a compressed part of a file the interface of a plain stream. `readFilePosInfo` makes a
// reader, `setRow0Pos` a writer for new data, and `setFileToAppend` replaces a reader by a writer.
// The thread mode counts when the reader or writer is made, so `setMultiThread` comes first.
// `position_` counts uncompressed bytes from the stream's start offset. `Close` finishes the
// writer and keeps its errno in `failure_`, from which `Good` and `Flush` answer afterwards.
constexpr int kWriteBehindMode = 1;
constexpr int kFirstReadAheadMode = 2;
// Eight cell codes and as many cells. Appending cases starts by writing the last of these again.
constexpr int64_t kLongestCodeBlock = 72;

// Full blocks can be continued from any position. Otherwise the caller must have sought to `end`,
// and may replace no more than the partial last block or 72 bytes, whichever is more. With data
// from 5000 to 5005000 in blocks of 4190208, the partial block has 809792 bytes, so `end` may go
// back to 4195208.
bool canAppendAt(const BlockLayout& layout, int64_t end, int64_t position) {
  const int64_t partial = (layout.dataEnd() - layout.start) % layout.table.blockSize;
  if (end == layout.dataEnd() && partial == 0) return true;
  return end == position && end >= layout.start && end <= layout.dataEnd() &&
         layout.dataEnd() - end <= std::max(partial, kLongestCodeBlock);
}

}  // namespace

// Holds one inflated block.
class zcmpsFilestr::Reader {
 public:
  Reader(DORV_File& file, BlockLayout layout, bool withThread)
      : file_(&file),
        layout_(std::move(layout)),
        worker_(file, layout_.table, layout_.table.blockSize) {
    worker_.initWorker(true);
    if (withThread) worker_.startWorker();
  }

  int64_t start() const { return layout_.start; }
  void stopThread() { worker_.stopWorker(); }

  // What the block that holds `position` has from there on; nothing outside the data.
  std::string_view bytesAt(int64_t position) {
    if (position < blockStart_ || position >= blockEnd_) {
      const filePosRecord block = layout_.table.find(position);
      if (block.orginalPos == filePosInfo::kNoBlock) return {};
      // Makes the held range empty before reading. If `readBlock` throws, the next call then reads
      // again and does not hand out a half-filled buffer.
      blockStart_ = blockEnd_ = block.orginalPos;
      blockEnd_ +=
          worker_.readBlock(block_.reserve(block.orginalSize), block.orginalSize, blockStart_);
    }
    return {block_.data() + (position - blockStart_), static_cast<size_t>(blockEnd_ - position)};
  }

 private:
  RefCountPtr<DORV_File> file_;
  // Stays before `worker_`, which is built from its table.
  BlockLayout layout_;
  PreIOThread_R_D worker_;
  StreamBuffer block_;
  int64_t blockStart_ = 0;
  int64_t blockEnd_ = 0;
};

zcmpsFilestr::zcmpsFilestr(const DORV_FileStream& source) : DORV_FileStream(source) {}

zcmpsFilestr::zcmpsFilestr(const zcmpsFilestr& source) : DORV_FileStream(source) {}

zcmpsFilestr::~zcmpsFilestr() {
  // `Close` can throw and its result is dropped here, so a caller who must know whether the data
  // was written closes the stream first.
  filestream::succeeds([this] { zcmpsFilestr::Close(); });
}

void zcmpsFilestr::setMultiThread(int mode) {
  const bool hasThread =
      writer_ ? workerMode_ == kWriteBehindMode : reader_ && workerMode_ >= kFirstReadAheadMode;
  REQUIRE(!hasThread);
  workerMode_ = mode;
}

// The streams that share the file go on reading it, also when it cannot be had for writing.
void zcmpsFilestr::Reopen(const char* mode, const char* condition) {
  DORV_File* file = GetFile();
  // Stands as the reason when there is no file at all.
  errno = EBADF;
  if (file && file->Reopen(mode)) return;
  throw SystemFileException(SystemFileException::kCannotOpen, condition, "compressed_stream",
                            __LINE__);
}

void zcmpsFilestr::setRow0Pos(int64_t start) {
  REQUIRE(!writer_);
  reader_.reset();
  // Opening again would wipe out the news that the dictionary has not been written.
  const int failure = WriteError();
  if (failure == 0) Reopen("r+b", R"(fData->pRealFile.Open(GetNameStr(), "r+b"))");
  writer_ = std::make_unique<Writer>(*GetFile(), start, workerMode_ == kWriteBehindMode, failure);
  MoveTo(start, SeekFromStart, 0);
}

void zcmpsFilestr::readFilePosInfo(int64_t start, bool otherByteOrder) {
  REQUIRE(!writer_ && GetFile());
  // Goes before the new table is read, so a bad table leaves the stream idle and not with the old
  // reader.
  reader_.reset();
  reader_ =
      std::make_unique<Reader>(*GetFile(), BlockLayout::read(*GetFile(), start, otherByteOrder),
                               workerMode_ >= kFirstReadAheadMode);
  MoveTo(start, SeekFromStart, 0);
}

void zcmpsFilestr::setFileToAppend(int64_t end, bool otherByteOrder) {
  REQUIRE(reader_);
  // The thread reads the same file, so it must stop before the file is opened again. The reader
  // itself stays until the checks have passed, and can go on without its thread if they fail.
  reader_->stopThread();
  workerMode_ = 0;
  Reopen("r+b", R"(fData->pRealFile.Open(GetNameStr(),"r+b"))");
  // Another process may have written while this one didn't hold the file.
  const BlockLayout layout = BlockLayout::read(*GetFile(), reader_->start(), otherByteOrder);
  if (!canAppendAt(layout, end, position_)) {
    throw SystemFileException(SystemFileException::kBadFormat,
                              "canAppendAt(layout, end, position_)", "compressed_stream", __LINE__);
  }
  reader_.reset();
  writer_ = std::make_unique<Writer>(*GetFile(), layout, end);
  MoveTo(end, SeekFromStart, 0);
}

int zcmpsFilestr::Open(const ExtNameStr& name, const ExtNameStr& password, const char* mode,
                       int share) {
  // Data that could not be written makes this fail once, before `failure_` is cleared for the next
  // file.
  if (writer_ && !Close()) return 0;
  failure_ = 0;
  reader_.reset();
  return DORV_FileStream::Open(name, password, mode, share);
}

int zcmpsFilestr::Good() const {
  return DORV_FileStream::Good() && (writer_ ? writer_->failure() : failure_) == 0;
}

size_t zcmpsFilestr::Read(void* target, size_t count) {
  REQUIRE(!writer_);
  if (count == 0) return 0;
  size_t done = 0;
  while (reader_ && done < count) {
    const std::string_view bytes = reader_->bytesAt(position_);
    if (bytes.empty()) break;
    const size_t piece = bytes.copy(static_cast<char*>(target) + done, count - done);
    position_ += piece;
    done += piece;
  }
  atEnd_ = done < count;
  return done;
}

size_t zcmpsFilestr::Write(const void* source, size_t count) {
  REQUIRE(writer_);
  // Blocks can only be added at the end. After a failure the two positions may differ, and the
  // writer is left to refuse.
  REQUIRE(position_ == writer_->end() || writer_->failure() != 0);
  const size_t done = writer_->write(static_cast<const char*>(source), count);
  position_ += done;
  return done;
}

int zcmpsFilestr::Seek(int64_t offset, SeekDirection direction) {
  REQUIRE(direction != SeekFromEnd);
  return MoveTo(offset, direction, 0);
}

int zcmpsFilestr::Flush() const {
  if (writer_) return writer_->flush();
  if (failure_ != 0) errno = failure_;
  return failure_ == 0;
}

int zcmpsFilestr::Close() {
  if (reader_) reader_->stopThread();
  // Taken out of the stream first, so that even after an exception a second `Close` does not
  // finish it again.
  if (const std::unique_ptr<Writer> writer = std::move(writer_)) {
    try {
      if (writer->finish()) Reopen("rb", R"(DORV_FileStream::Open(GetNameStr(), password, "rb"))");
    } catch (...) {
      // EIO stands in when the writer has no errno, as 0 would make `Good` report success.
      failure_ = writer->failure() != 0 ? writer->failure() : EIO;
      throw;
    }
    failure_ = writer->failure();
  }
  return zcmpsFilestr::Flush();
}
