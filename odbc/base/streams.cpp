// Sinks and sources. Each kind only says where its next room or its next bytes lie; the copying is
// common to all.
#include "odbc/base/streams.h"

#include <algorithm>
#include <cstring>

namespace odbc {

// Goes on over as many pieces as it takes, so fewer than `count` bytes mean the end. After a
// failure, pieces copied before it stay consumed.
std::optional<size_t> KvDataSource::read(void* destination, size_t count) {
  size_t done = 0;
  while (done < count && more()) {
    const auto bytes = bytesAt(position_);
    if (!bytes) return std::nullopt;
    const size_t copied = bytes->copy(static_cast<char*>(destination) + done, count - done);
    done += copied;
    position_ += copied;
  }
  return done;
}

std::optional<std::string_view> KvDataSource::nextBuffer() {
  if (!more()) return std::string_view();
  const auto bytes = bytesAt(position_);
  if (bytes) position_ += bytes->size();
  return bytes;
}

// getBuffer() must give at least one byte of room, or the loop never ends. If it fails, what was
// committed before stays in the sink.
bool KvDataSink::write(const void* bytes, size_t count) {
  for (std::string_view rest(static_cast<const char*>(bytes), count); !rest.empty();) {
    const auto room = getBuffer();
    if (!room) return false;
    const size_t copied = rest.copy(room->data(), room->size());
    commit(copied);
    rest.remove_prefix(copied);
  }
  return true;
}

bool KvMemorySink::write(const void* bytes, size_t count) {
  // Cutting the count to the room keeps the common loop from asking a full buffer, whose room is
  // empty, for more.
  const size_t room = buffer_.size() - size();
  truncated_ |= count > room;
  return KvDataSink::write(bytes, std::min(count, room));
}

void KvMemorySink::rewind() {
  KvDataSink::rewind();
  truncated_ = false;
}

std::unique_ptr<KvDataSource> KvMemorySink::source() {
  return std::make_unique<KvMemorySource>(std::string_view(buffer_.data(), size()));
}

std::optional<std::span<char>> KvMultiMemorySink::getBuffer() {
  // With blocks of 64, size 130 means block 2 from byte 2 on. Blocks kept by rewind() are filled
  // again before a new one is made.
  const size_t index = size() / blockSize_;
  if (index == blocks_.size())
    blocks_.push_back(std::make_unique_for_overwrite<char[]>(blockSize_));
  return std::span(blocks_[index].get(), blockSize_).subspan(size() % blockSize_);
}

void KvMultiMemorySink::close() {
  rewind();
  blocks_.clear();
}

std::unique_ptr<KvDataSource> KvMultiMemorySink::source() {
  return std::make_unique<KvMultiMemorySource>(*this);
}

std::optional<std::string_view> KvMultiMemorySource::bytesAt(uint64_t position) {
  const size_t blockSize = sink_.blockSize_;
  return std::string_view(sink_.blocks_[position / blockSize].get(), blockSize)
      .substr(position % blockSize, size() - position);
}

std::optional<std::span<char>> KvTmpFileSink::getBuffer() {
  if (!buffer_) buffer_ = std::make_unique_for_overwrite<char[]>(bufferSize_);
  // A full buffer goes to the file only when more room is asked for, so a value of exactly one
  // buffer needs no file.
  if (size() - bytesInFile_ == bufferSize_) {
    if (!file_.isOpen() && !file_.openTemporary()) return std::nullopt;
    if (!file_.write(bytesInFile_, buffer_.get(), bufferSize_)) return std::nullopt;
    bytesInFile_ += bufferSize_;
  }
  return std::span(buffer_.get(), bufferSize_).subspan(size() - bytesInFile_);
}

void KvTmpFileSink::rewind() {
  KvDataSink::rewind();
  file_ = {};
  bytesInFile_ = 0;
}

void KvTmpFileSink::close() {
  rewind();
  buffer_.reset();
}

std::unique_ptr<KvDataSource> KvTmpFileSink::source() {
  return std::make_unique<KvTmpFileSource>(*this);
}

std::optional<std::string_view> KvTmpFileSource::bytesAt(uint64_t position) {
  // Bytes not yet in the file are lent from the sink's buffer.
  if (position >= sink_.bytesInFile_) {
    return std::string_view(sink_.buffer_.get() + (position - sink_.bytesInFile_),
                            size() - position);
  }
  // The file holds whole buffers only, so a full one can be read at each multiple: with 64,
  // position 70 loads from 64 and skips 6.
  const uint64_t start = position - position % sink_.bufferSize_;
  if (buffer_.empty() || start != bufferStart_) {
    buffer_.resize(sink_.bufferSize_);
    bufferStart_ = start;
    if (!sink_.file_.readExactly(start, buffer_.data(), buffer_.size())) {
      // An empty buffer counts as nothing loaded, so the next try reads again instead of handing
      // out a failed read.
      buffer_.clear();
      return std::nullopt;
    }
  }
  return std::string_view(buffer_.data(), buffer_.size()).substr(position - start);
}

}  // namespace odbc
