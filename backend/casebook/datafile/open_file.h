// A source's hold on its file, plain or enciphered. Reading takes a shared lock and writing an
// exclusive one, so the file is opened anew for each. Another program may replace or change it in
// between; what is known of its dictionary would then be wrong, so that is noticed and refused.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "casebook/encrypted_file.h"
#include "platform/file_status.h"

namespace casebook {

class OpenFile {
 public:
  ExtNameStr name;
  ExtNameStr password;  // empty for a plain file
  bool passwordIsMangled = false;

  // Lets go of the file and opens it in an fopen mode. Raises 1201 or 1213.
  void open(const char* mode);
  // The same for the file that was open last. Raises 1209 if it has changed since.
  void openAgain(const char* mode);
  bool isOpen() const { return stream_ != nullptr; }
  // Its bytes, deciphered.
  DORV_FileStream& plain() const { return enciphered_ ? enciphered_->WorkingCopy() : *stream_; }

  // Ends the writing, or fails with 1202.
  void close();
  // Lets go. An enciphered file stays as it was when it was opened.
  void drop();

 private:
  void openEnciphered(const char* mode);
  platform::FileVersion identity() const;

  std::unique_ptr<DORV_FileStream> stream_;
  CryptFileStream* enciphered_ = nullptr;  // the same stream, if it is one
  std::optional<platform::FileVersion> identity_;
};

}  // namespace casebook
