// One open file in which every transfer names its offset, so that streams and threads can share it.
// It may be enciphered with the process's cipher for temporary data.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "filestream/reference_count.h"
#include "hostlayer/file_name.h"

#pragma GCC visibility push(default)

// Until this is switched on, a request for encryption is ignored. It counts when a file is made.
void SetKeepEncrypt(bool keep);

class DORV_File : public DORV_RefCntObject {
 public:
  static constexpr int kDenyWrite = 0x20;  // the usual share flag of `ExtNameStr::Sopen`

  DORV_File();
  // An enciphered file takes and gives any offset and count, as a plain one does. On disk it is
  // whole cipher blocks, and only this object knows how much of the last one is data.
  explicit DORV_File(bool encrypt);
  DORV_File(const DORV_File&) = delete;
  ~DORV_File() override;

  // Closes the file that is open, and never throws. `mode` is that of fopen, with two more letters
  // for temporary files: "T" keeps other users out, and "D" also removes the name at once.
  bool Open(const ExtNameStr& name, const char* mode, int share);
  // Opens the file that is open in another mode, also if its name no longer leads to it. If it has
  // a lock, it loses that for a moment. If this fails, it is open for reading if it can be.
  bool Reopen(const char* mode);
  // 1, or 0 when no file was open. Raises an `ErrorText` for a write that failed late.
  int Close();

  // Fewer bytes than asked only at the end of the file. A failure raises an `ErrorText`.
  size_t Read(void* target, size_t count, int64_t offset);
  // All bytes, or -1 with the cause in errno. A negative offset, and any failure of an enciphered
  // file, raise an `ErrorText`. In a mode with "a" the bytes go to the end, whatever the offset.
  int64_t Write(const void* source, size_t count, int64_t offset);
  // These three give 0 when no file is open, as the two above do.
  int64_t Size() const;
  // Cuts the file to `size` bytes. A failure counts as that of a write.
  bool Truncate(int64_t size);
  // Every write leaves whole cipher blocks on disk, so this finds nothing to add and returns 0.
  int FinishEncryption();

  bool IsOpen() const { return open_; }
  bool IsWritable() const;
  bool IsAppending() const;
  const ExtNameStr& GetNameStr() const;
  // It stays this object's, and lasts until the file is closed or opened again. -1 without a file.
  int Descriptor() const;
  // Whether the last read gave nothing.
  bool EndOfFile() const { return atEnd_; }

  // False after any failure, until `Clear` or `Open`.
  bool Good() const { return good_; }
  // The errno of a write that has failed since then, else 0.
  int WriteError() const { return writeError_; }
  void Clear();
  // Grows by one with every write, so a holder of bytes can tell that they may be out of date.
  uint64_t ChangeCount() const { return changes_; }

 private:
  struct __attribute__((visibility("hidden"))) State;

  bool OpenAs(const ExtNameStr& name, const ExtNameStr& path, const char* mode, int share);
  void NoteWriteError(int error);
  [[noreturn]] void Raise(long message, int error);

  std::unique_ptr<State> state_;
  std::atomic<bool> open_ = false;
  std::atomic<bool> good_ = true;
  std::atomic<bool> atEnd_ = false;
  std::atomic<int> writeError_ = 0;
  std::atomic<uint64_t> changes_ = 0;
};

#pragma GCC visibility pop
