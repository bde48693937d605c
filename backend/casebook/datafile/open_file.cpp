// Opening a data file, with both forms of its password.
#include "backend/casebook/datafile/open_file.h"

#include <cerrno>

#include "backend/casebook/datafile/failures.h"
#include "backend/casebook/dictionary/messages.h"

namespace casebook {

// Leaves the cause in errno if the file cannot be opened at all.
void OpenFile::openEnciphered(const char* mode) {
  auto stream = std::make_unique<CryptFileStream>();
  for (const bool mangled : {passwordIsMangled, !passwordIsMangled}) {
    ExtNameStr tried = password;
    if (mangled) PasswordCrypt::decrypt(tried);
    if (tried.Empty()) continue;
    if (stream->Open(name, tried, mode, DORV_File::kDenyWrite)) {
      passwordIsMangled = mangled;
      enciphered_ = stream.get();
      stream_ = std::move(stream);
      return;
    }
    if (errno != EBADMSG) return;
  }
  ThrowError::String1(kCasebookCatalogue, kWrongPassword, name.GetGenericZ());
}

void OpenFile::open(const char* mode) {
  drop();
  if (password.Empty()) {
    auto stream = std::make_unique<DORV_FileStream>();
    if (stream->Open(name, mode)) stream_ = std::move(stream);
  } else {
    openEnciphered(mode);
  }
  if (!stream_)
    ThrowError::StringSys(kCasebookCatalogue, SystemFileException::kCannotOpen, name.GetGenericZ());
  plain().DisablePreReading();  // every reader has a cursor, with its own buffer
  identity_ = identity();
}

void OpenFile::openAgain(const char* mode) {
  const std::optional<platform::FileVersion> known = identity_;
  open(mode);
  if (!known || identity_ == known) return;
  drop();
  identity_ = known;
  ThrowError::Simple(kCasebookCatalogue, kNotAllowedNow);
}

void OpenFile::close() {
  expectWritten(stream_->Close());
  identity_ = identity();
  drop();
}

void OpenFile::drop() {
  enciphered_ = nullptr;
  stream_.reset();
}

platform::FileVersion OpenFile::identity() const {
  return platform::FileStatus::of(name.GetU8()).version();
}

}  // namespace casebook
