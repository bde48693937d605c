// Appending has to overwrite the table, and mostly the last block too. If the disk then fills up,
// the old bytes go back where they were, which needs no room that the file didn't have.
#include "backend/filestream/compressed_writer.h"

#include <cerrno>
#include <utility>

#include "backend/filestream/failures.h"

using filestream::BlockLayout;

zcmpsFilestr::Writer::Writer(DORV_File& file, int64_t start, bool withThread, int failure)
    : file_(&file), layout_{start}, end_(start), failure_(failure) {
  worker_.emplace(file, layout_.table, layout_.table.blockSize, start, layout_.blocksEnd());
  worker_->initWorker(false);
  if (withThread) worker_->startWorker();
}

zcmpsFilestr::Writer::Writer(DORV_File& file, const BlockLayout& layout, int64_t end)
    : file_(&file), layout_(layout), end_(end) {
  // Only full blocks before `end` stay as they are. The rest of the data starts the next one.
  filePosInfo& table = layout_.table;
  table.blocks.resize((end - layout.start) / table.blockSize);
  held_ = end - layout_.dataEnd();
  if (held_ > 0) {
    const filePosRecord& open = layout.table.blocks[table.blocks.size()];
    StreamBuffer scratch;
    filestream::inflateBlock(file, open, scratch, block_.reserve(open.orginalSize));
  }

  const size_t length = layout.blocksEnd() - layout_.blocksEnd() + layout.tableBytes().size();
  std::string overwritten(length, '\0');
  overwritten.resize(file.Read(overwritten.data(), length, layout_.blocksEnd()));
  backup_ = {file.Size(), layout_.blocksEnd(), std::move(overwritten), layout.headingBytes()};
  worker_.emplace(file, table, table.blockSize, layout_.dataEnd(), layout_.blocksEnd());
}

// Runs a step that returns false with errno, or raises, when it fails.
template <typename Step>
bool zcmpsFilestr::Writer::attempt(Step step) {
  try {
    if (failure_ == 0 && !step()) fail(errno);
  } catch (...) {
    fail(file_->WriteError());
    throw;
  }
  if (failure_ != 0) errno = failure_;
  return failure_ == 0;
}

void zcmpsFilestr::Writer::fail(int error) {
  failure_ = error != 0 ? error : EIO;
  if (backup_) {
    const QuietErrors quiet;
    file_->Truncate(backup_->fileSize);
    filestream::succeeds([this] { put(backup_->blocksAndTable, backup_->offset); });
    filestream::succeeds([this] { put(backup_->heading, layout_.start); });
  }
  errno = failure_;
}

bool zcmpsFilestr::Writer::put(const std::string& bytes, int64_t offset) {
  return file_->Write(bytes.data(), bytes.size(), offset) > 0;
}

bool zcmpsFilestr::Writer::storeHeld() {
  const size_t size = std::exchange(held_, 0);
  return worker_->writeBlock(block_.data(), size, 0) == size;
}

size_t zcmpsFilestr::Writer::write(const char* source, size_t count) {
  if ((failure_ != 0 || file_->WriteError() != 0) && !flush()) return 0;
  const size_t blockSize = layout_.table.blockSize;
  size_t done = 0;
  while (done < count) {
    const size_t piece = std::min(count - done, blockSize - held_);
    std::memcpy(block_.reserve(held_ + piece, held_) + held_, source + done, piece);
    held_ += piece;
    if (held_ == blockSize && !attempt([this] { return storeHeld(); })) break;
    done += piece;
    end_ += piece;
  }
  return done;
}

bool zcmpsFilestr::Writer::flush() {
  return attempt([this] { return worker_->drain() && (errno = file_->WriteError()) == 0; });
}

bool zcmpsFilestr::Writer::finish() {
  return attempt([this] {
    if (!storeHeld() || !worker_->drain()) return false;
    const std::string table = layout_.tableBytes();
    const int64_t fileEnd = layout_.blocksEnd() + table.size();
    return put(table, layout_.blocksEnd()) && put(layout_.headingBytes(), layout_.start) &&
           (file_->Size() <= fileEnd || file_->Truncate(fileEnd));
  });
}
