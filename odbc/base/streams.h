// Long values as streams of bytes. A sink collects a value and a source hands it out again; three
// kinds of each keep the bytes in one block of memory, in a chain of blocks, or in a buffer that
// spills into a temporary file. Only the file kinds can fail. A closed stream may be used again.
//
// Our driver sends long values on as they come. These are offered to drivers on the framework that
// must have a value whole before they can use it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "odbc/base/files.h"

namespace odbc {

enum class StreamKind { kMemory = 1, kMultiMemory = 2, kTmpFile = 3 };

class KvDataSource {
 public:
  virtual ~KvDataSource() = default;
  virtual StreamKind kind() const = 0;

  // Copies up to `count` of the next bytes, and answers how many.
  std::optional<size_t> read(void* destination, size_t count);
  // The next bytes where they lie, valid until the next call; empty at the end.
  std::optional<std::string_view> nextBuffer();

  uint64_t size() const { return size_; }
  uint64_t position() const { return position_; }
  bool more() const { return position_ < size_; }
  // All bytes will be delivered again.
  void rewind() { position_ = 0; }
  // Lets go of the bytes.
  void close() { start(0); }

 protected:
  void start(uint64_t size) {
    size_ = size;
    position_ = 0;
  }
  // Some bytes from `position` on, at least one.
  virtual std::optional<std::string_view> bytesAt(uint64_t position) = 0;

 private:
  uint64_t size_ = 0;
  uint64_t position_ = 0;
};

class KvDataSink {
 public:
  virtual ~KvDataSink() = default;
  virtual StreamKind kind() const = 0;

  [[nodiscard]] virtual bool write(const void* bytes, size_t count);
  // Room to write into directly, followed by commit() with the number of bytes put there.
  virtual std::optional<std::span<char>> getBuffer() = 0;
  void commit(size_t count) { size_ += count; }

  uint64_t size() const { return size_; }
  // Empties the sink. close() also gives its memory and its file back.
  virtual void rewind() { size_ = 0; }
  virtual void close() { rewind(); }

  // A source of the bytes written so far. It borrows them: the sink must stay as it is meanwhile.
  virtual std::unique_ptr<KvDataSource> source() = 0;

 private:
  uint64_t size_ = 0;
};

// Fills a buffer of the caller's. What doesn't fit is dropped, and truncated() tells.
class KvMemorySink final : public KvDataSink {
 public:
  explicit KvMemorySink(std::span<char> buffer = {}) : buffer_(buffer) {}
  StreamKind kind() const override { return StreamKind::kMemory; }
  bool write(const void* bytes, size_t count) override;
  std::optional<std::span<char>> getBuffer() override { return buffer_.subspan(size()); }
  void rewind() override;
  std::unique_ptr<KvDataSource> source() override;

  bool truncated() const { return truncated_; }

 private:
  std::span<char> buffer_;
  bool truncated_ = false;
};

// Grows by whole blocks, and never moves what it holds.
class KvMultiMemorySink final : public KvDataSink {
 public:
  static constexpr size_t kBlockSize = 1 << 20;

  explicit KvMultiMemorySink(size_t blockSize = kBlockSize) : blockSize_(blockSize) {}
  StreamKind kind() const override { return StreamKind::kMultiMemory; }
  std::optional<std::span<char>> getBuffer() override;
  void close() override;
  std::unique_ptr<KvDataSource> source() override;

 private:
  friend class KvMultiMemorySource;

  size_t blockSize_;
  std::vector<std::unique_ptr<char[]>> blocks_;
};

// Keeps one buffer in memory, and makes a file only when the value outgrows it.
class KvTmpFileSink final : public KvDataSink {
 public:
  static constexpr size_t kBufferSize = 1 << 16;

  explicit KvTmpFileSink(size_t bufferSize = kBufferSize) : bufferSize_(bufferSize) {}
  StreamKind kind() const override { return StreamKind::kTmpFile; }
  std::optional<std::span<char>> getBuffer() override;
  void rewind() override;
  void close() override;
  std::unique_ptr<KvDataSource> source() override;

  bool hasFile() const { return file_.isOpen(); }

 private:
  friend class KvTmpFileSource;

  size_t bufferSize_;
  std::unique_ptr<char[]> buffer_;  // the bytes after those in the file
  KvFile file_;
  uint64_t bytesInFile_ = 0;
};

// Hands out bytes of the caller's.
class KvMemorySource final : public KvDataSource {
 public:
  explicit KvMemorySource(std::string_view bytes = {}) : bytes_(bytes) { start(bytes.size()); }
  StreamKind kind() const override { return StreamKind::kMemory; }

 private:
  std::optional<std::string_view> bytesAt(uint64_t position) override {
    return bytes_.substr(position);
  }

  std::string_view bytes_;
};

class KvMultiMemorySource final : public KvDataSource {
 public:
  explicit KvMultiMemorySource(const KvMultiMemorySink& sink) : sink_(sink) { start(sink.size()); }
  StreamKind kind() const override { return StreamKind::kMultiMemory; }

 private:
  std::optional<std::string_view> bytesAt(uint64_t position) override;

  const KvMultiMemorySink& sink_;
};

class KvTmpFileSource final : public KvDataSource {
 public:
  explicit KvTmpFileSource(const KvTmpFileSink& sink) : sink_(sink) { start(sink.size()); }
  StreamKind kind() const override { return StreamKind::kTmpFile; }

 private:
  std::optional<std::string_view> bytesAt(uint64_t position) override;

  const KvTmpFileSink& sink_;
  std::vector<char> buffer_;
  uint64_t bufferStart_ = 0;  // where the bytes in the buffer lie in the file
};

}  // namespace odbc
