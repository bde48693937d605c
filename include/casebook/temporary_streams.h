// The streams behind a compressed `DORV_TempFile`. Their file is a run of zlib blocks whose index
// is only in memory, so it can be read only through the stream that wrote it and its copies. A
// thread compresses behind the writer, and inflates ahead of each reader.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "filestream/file_stream.h"

namespace temporary {
class BlockFile;
class BlockReader;
}  // namespace temporary

#pragma GCC visibility push(default)

// What the two kinds have in common. Each copy reads, from any position and on any thread, all that
// was written before, flushed or not. The file lives as long as any of them.
class BlockFileStream : public DORV_FileStream {
 public:
  ~BlockFileStream() override;

  using DORV_FileStream::Open;
  int Open(const ExtNameStr& name, const ExtNameStr& password, const char* mode,
           int share) override;
  // A lost block stays lost, whatever `Clear` says.
  int Good() const override;
  // Raises message 100307 at a block that was lost or cannot be inflated.
  size_t Read(void* target, size_t count) override;
  // Only at the end of the data; elsewhere 0 with EINVAL.
  size_t Write(const void* source, size_t count) override;
  int Seek(int64_t offset, SeekDirection direction) override;
  int Flush() const override;

 protected:
  // With `padded` every block takes a whole number of cipher blocks in the file.
  BlockFileStream(bool encrypt, size_t blockSize, bool padded);
  BlockFileStream(const BlockFileStream& source);

  // From now on this stream takes and gives nothing. Its copies go on.
  void Detach();

 private:
  size_t blockSize_;
  bool padded_;
  std::shared_ptr<temporary::BlockFile> blocks_;
  std::unique_ptr<temporary::BlockReader> reader_;
};

// For any purpose.
class ZCompressed_FileStream : public BlockFileStream {
 public:
  static constexpr size_t kBlockSize = 0x3FFC00;

  ZCompressed_FileStream();
  explicit ZCompressed_FileStream(bool encrypt);
  ZCompressed_FileStream(const char* name, const char* mode, bool encrypt = false);

  using BlockFileStream::Close;
  int Close() override;  // the same as `Flush`
  unsigned Footprint() const override;
};

// For sorting and merging: the stream that opens the file writes it, and its copies only read.
class zcmpsSort_FileStream : public BlockFileStream {
 public:
  static constexpr size_t kBlockSize = 0x3FF000;

  zcmpsSort_FileStream();
  explicit zcmpsSort_FileStream(bool encrypt);
  zcmpsSort_FileStream(const char* name, const char* mode, bool encrypt = false);
  zcmpsSort_FileStream(const zcmpsSort_FileStream& source);

  size_t Write(const void* source, size_t count) override;
  // In a copy, seeking from the end leaves the position as it is.
  int Seek(int64_t offset, SeekDirection direction) override;
  using BlockFileStream::Close;
  // After this the owner gives nothing, nor do copies that are made later. Does nothing in a copy.
  int Close() override;
  unsigned Footprint() const override;

 private:
  bool isCopy_ = false;
};

#pragma GCC visibility pop
