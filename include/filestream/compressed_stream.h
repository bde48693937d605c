// The cases of a data file as zlib blocks, each of which can be inflated alone. To its user this is
// a stream over the uncompressed bytes, whose positions go on from the file's dictionary: the first
// is S, the offset at which the dictionary ends. docs/backend.md has the layout.
//
//   writing     setRow0Pos(S), Write..., Close()
//   reading     readFilePosInfo(S, reversed), Seek and Read...
//   appending   readFilePosInfo(S, reversed), Seek(E), setFileToAppend(E, reversed), Write...,
//               Close()
//
// A file that ends early throws `SystemFileException` 1205, any other damage 1204, and one that
// cannot be opened again 1201. Writing anywhere but at the end, reading while writing, and seeking
// from the end are mistakes of the caller, which stop the process.
#pragma once

#include <cstdint>
#include <memory>

#include "filestream/file_stream.h"

#pragma GCC visibility push(default)

class zcmpsFilestr : public DORV_FileStream {
 public:
  // Shares the file of `source`, as a copy does. Writing opens that shared file again, as "r+b",
  // and a successful `Close` as "rb": `source` can then read it, and must `Open` it to write.
  explicit zcmpsFilestr(const DORV_FileStream& source);
  zcmpsFilestr(const zcmpsFilestr& source);
  ~zcmpsFilestr() override;

  // 0: no thread. 1: a thread compresses and writes. 2 or more: a thread reads and inflates ahead.
  // Must come before the call that starts writing or reading.
  void setMultiThread(int mode);
  void setRow0Pos(int64_t start);
  void readFilePosInfo(int64_t start, bool otherByteOrder);
  // `end` is the end of the data. If it is also the stream's position it may lie a little before
  // that: inside a last block that isn't full, or by one block of cell codes. What follows it is
  // then replaced. After a failed write the file is as it was before. The table is overwritten in
  // place, so a caller whose file must outlast a kill appends to a copy, as data files do.
  void setFileToAppend(int64_t end, bool otherByteOrder);

  using DORV_FileStream::Open;
  // Ends the reading or writing of the old file first.
  int Open(const ExtNameStr& name, const ExtNameStr& password, const char* mode,
           int share) override;
  int Good() const override;
  size_t Read(void* target, size_t count) override;
  size_t Write(const void* source, size_t count) override;
  int Seek(int64_t offset, SeekDirection direction) override;
  using DORV_FileStream::Close;
  // Writes the last block, the table and the heading. A second call only repeats the result.
  int Close() override;
  // Waits for the full blocks to be written. A partial block stays in memory until `Close`.
  int Flush() const override;

 private:
  class __attribute__((visibility("hidden"))) Reader;
  class __attribute__((visibility("hidden"))) Writer;

  void Reopen(const char* mode, const char* condition);

  int workerMode_ = 0;
  int failure_ = 0;  // the errno of the writing that `Close` has ended
  std::unique_ptr<Reader> reader_;
  std::unique_ptr<Writer> writer_;
};

#pragma GCC visibility pop
