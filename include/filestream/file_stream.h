// The byte stream through which data files and temporary files are read and written: a position
// and one buffer over a `DORV_File`. A stream belongs to one thread at a time. Its copies share
// the file, may live on other threads, and see what it has written once it has flushed.
//
// What a stream has accepted reads back the same, or the caller is told. After a write has failed,
// `Good` is 0, `Write` takes fewer bytes than asked, and `Flush` and `Close` return 0, all with the
// cause in errno. Errors that the file raises pass through. No destructor throws, so a writer
// calls `Close` and looks at the result.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "filestream/positional_file.h"

#pragma GCC visibility push(default)

enum SeekDirection : int { SeekFromStart = 0, SeekFromCurrent = 1, SeekFromEnd = 2 };

class DORV_StrBaseIO {
 public:
  using SeekDirection = ::SeekDirection;

  virtual ~DORV_StrBaseIO();

  // Forgets a failure.
  virtual void Clear() = 0;
  virtual int Good() const = 0;
  // Both return the bytes moved, and advance the position by them.
  virtual size_t Read(void* target, size_t count) = 0;
  virtual size_t Write(const void* source, size_t count) = 0;
  // Returns 0, or -1 without a file. The new position is not checked.
  virtual int Seek(int64_t offset, SeekDirection direction) = 0;
  virtual int64_t Tell() const = 0;
  // Set by a read that comes short at the end, and cleared by `Seek`.
  virtual int EndOfFile() const = 0;
};

class DORV_FileStream : public DORV_StrBaseIO {
 public:
  static constexpr size_t kBufferSize = 0x3FF000;

  DORV_FileStream();
  explicit DORV_FileStream(bool encrypt);
  // `Good` tells whether the file has opened.
  DORV_FileStream(const char* name, const char* mode, bool encrypt = false);
  // Closes `source` as `Close` does, and starts at position 0 of its file.
  DORV_FileStream(const DORV_FileStream& source);
  DORV_FileStream& operator=(const DORV_FileStream&) = delete;
  ~DORV_FileStream() override;

  void Clear() override;
  int Good() const override;
  size_t Read(void* target, size_t count) override;
  size_t Write(const void* source, size_t count) override;
  int Seek(int64_t offset, SeekDirection direction) override;
  int64_t Tell() const override;
  int EndOfFile() const override;

  // Flushes and lets go of the old file, and opens another as `DORV_File::Open` does. Returns 1, or
  // 0 with the cause in errno, also when that flush fails. Only derived streams use `password`.
  // The other forms call this one; without `share` they let nobody else write.
  virtual int Open(const ExtNameStr& name, const ExtNameStr& password, const char* mode, int share);
  virtual int Open(const char* name, const char* password, const char* mode, int share);
  virtual int Open(const ExtNameStr& name, const char* mode);
  virtual int Open(const char* name, const char* mode);

  // Goes to position 0 and discards what has not been written yet.
  virtual void ClearAndReset();
  // Empty without a file.
  virtual const ExtNameStr& GetNameStr() const;
  // Flushes; 0 also when no file is open. The stream stays usable, and the file stays open and
  // locked until its last stream has ended or opened another.
  virtual int Close() const;
  virtual int Close();
  virtual int Flush() const;
  // In the active encoding; null without a file.
  virtual const char* Name() const;
  // The bytes that callers should reckon for this stream's memory.
  virtual unsigned Footprint() const;

  int IsShared() const;
  // The errno of a failed write to the file, by this stream or a copy; else 0.
  int WriteError() const;

  // Without pre-reading every read goes straight to the file.
  void EnablePreReading();
  void DisablePreReading();
  // A thread of this stream reads the next block while the caller uses the current one.
  void EnableMultiThreadReading();
  void DisableMultiThreadReading();

 protected:
  int DataReady() const;
  // Null before the first `Open`.
  DORV_File* GetFile() const;
  // Does the arithmetic of `Seek` for a stream of `size` bytes, and returns 0.
  int MoveTo(int64_t offset, SeekDirection direction, int64_t size);

  int64_t position_ = 0;
  bool atEnd_ = false;

 private:
  struct __attribute__((visibility("hidden"))) Data;
  std::unique_ptr<Data> data_;
};

#pragma GCC visibility pop
