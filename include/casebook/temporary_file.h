// Room for intermediate results: one byte stream, spread over all temporary folders of the process
// in stripes of 64 KiB. Its files have no names on disk, so nothing is left of them after a kill.
//
// While temporary compression is on, a new file is compressed unless its purpose is "xfrm". Such a
// file only grows at its end: any other write returns 0 with EINVAL. With the purposes "sort" and
// "merge" it also takes no write through a copy, and gives nothing after `Close`.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "filestream/file_stream.h"

#pragma GCC visibility push(default)

class DORV_TempFile : public DORV_FileStream {
 public:
  // The purpose also starts the files' names. A file that cannot be made raises an `ErrorText`.
  // Without a temporary folder the stream is not good, and takes and gives nothing.
  explicit DORV_TempFile(const char* purpose);
  DORV_TempFile(const char* purpose, bool encrypt);
  // Flushes `source`, and starts at position 0 of the same data. The copy may go to another thread
  // and may outlive its source.
  DORV_TempFile(const DORV_TempFile& source);
  ~DORV_TempFile() override;

  void Clear() override;
  int Good() const override;
  // Raises message 100307, rather than ending early, when data has been lost.
  size_t Read(void* target, size_t count) override;
  size_t Write(const void* source, size_t count) override;
  int Seek(int64_t offset, SeekDirection direction) override;
  // 1 when all stripes have succeeded.
  int Close() const override;
  int Close() override;
  int Flush() const override;
  // The names of the stripes' files, with commas between.
  const char* Name() const override;
  unsigned Footprint() const override;

 private:
  enum class Kind { kPlain, kCompressed, kSort };

  DORV_TempFile(const char* purpose, bool encrypt, long failureMessage);
  static Kind KindFor(const char* purpose);
  template <typename Transfer>
  size_t Walk(size_t count, Transfer transfer);
  bool ExtendStripesTo(int64_t size);

  Kind kind_;
  std::vector<std::unique_ptr<DORV_FileStream>> stripes_;
  std::shared_ptr<std::atomic<int64_t>> size_;  // shared with the copies
  mutable std::string names_;
};

// Two switches of the process, for callers that pass their arguments by address. For a setter 1
// and 3 mean on, and all else off.
extern "C" {

// Whether new temporary files are compressed; off at first.
int64_t GETZCOMPRESSION();
// 0 when the switch is locked: CACHE_SYNTAX_OVERRIDE is set and doesn't begin with "1". Else 1.
int32_t GETZCOMPRESSIONOA();
// A locked switch stays as it is. The status is 20 if the variable begins with "0", else 0.
void SETZCOMPRESSION(const int32_t* mode, int64_t* status);

// Whether data files are read ahead on a second thread; on at first.
int64_t GETASYNCHREADING();
void SETASYNCHREADING(const int64_t* value);
}

#pragma GCC visibility pop
