// Data files under a password. Opening one deciphers all of it into a working copy, a temporary
// file without a name. Every transfer goes to that copy, and closing enciphers it into a new file
// that takes the old one's place in one step. docs/data-files.md describes the format.
#pragma once

#include <cstdint>
#include <memory>

#include "filestream/file_stream.h"
#include "hostlayer/file_name.h"

#pragma GCC visibility push(default)

// The cipher. Both directions go from the source's position to its end, and return the size of the
// enciphered form, or 0 with the cause in errno. The password is UTF-8.
class TabulonCrypt {
 public:
  std::uint64_t encrypt(const char* password, DORV_FileStream& plain, DORV_FileStream& enciphered);
  // EBADMSG: the password is wrong, or a byte has changed. What `plain` has received then means
  // nothing. After a success it stands at its start.
  std::uint64_t decrypt(const char* password, DORV_FileStream& enciphered, DORV_FileStream& plain);
};

class PasswordCrypt {
 public:
  // Turns a scrambled password (stashroom/scrambler.h) into the plain one.
  static void decrypt(ExtNameStr& password);
};

// An enciphered file with its working copy.
class CryptFile : public DORV_RefCntObject {
 public:
  CryptFile();
  CryptFile(const CryptFile&) = delete;
  // Without Finish, the enciphered file stays as it was.
  ~CryptFile() override;

  // `mode` is that of fopen. False comes with the cause in errno, which is EBADMSG for a wrong
  // password and for anything but an enciphered data file.
  bool Open(const ExtNameStr& name, const ExtNameStr& password, const ExtNameStr& mode);
  // Enciphers the working copy, and returns the cipher's result. 0 in a mode that only reads, as it
  // does from then on.
  std::uint64_t Finish();
  // 1 when both files have been flushed.
  int CloseStreams();
  [[nodiscard]] bool ModeHas(char letter) const;

 private:
  friend class CryptFileStream;
  struct __attribute__((visibility("hidden"))) CryptFileImpl;

  std::unique_ptr<CryptFileImpl> my_;
};

// Until an Open has succeeded it is not good, and takes and gives nothing.
class CryptFileStream : public DORV_FileStream {
 public:
  CryptFileStream();
  CryptFileStream(const ExtNameStr& name, const ExtNameStr& password, const char* mode);
  CryptFileStream(const CryptFileStream&) = delete;
  // What was written since the last Close is dropped.
  ~CryptFileStream() override;

  void Clear() override;
  int Good() const override;
  size_t Read(void* target, size_t count) override;
  size_t Write(const void* source, size_t count) override;
  int Seek(int64_t offset, SeekDirection direction) override;
  int64_t Tell() const override;
  // Whether the position is the end.
  int EndOfFile() const override;

  using DORV_FileStream::Open;
  // As CryptFile::Open, whatever `share` says.
  int Open(const ExtNameStr& name, const ExtNameStr& password, const char* mode,
           int share) override;
  // Not supported: returns 0.
  int Open(const char* name, const char* password, const char* mode, int share) override;

  void ClearAndReset() override;
  const ExtNameStr& GetNameStr() const override;
  // Enciphers what is new, which ends the writing. 0, with the cause in errno, means that the old
  // file is still there.
  int Close() const override;
  int Close() override;
  int Flush() const override;
  unsigned Footprint() const override;

  // The plain bytes, for those who need a second position in them and so copy the stream.
  [[nodiscard]] DORV_FileStream& WorkingCopy() const;

 private:
  RefCountPtr<CryptFile> file_;
};

#pragma GCC visibility pop
