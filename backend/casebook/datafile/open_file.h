// A source's hold on its file, plain or enciphered. It is opened anew for reading and for writing.
// Another program may replace or change it in between; what is known of its dictionary would then
// be wrong, so that is noticed and refused.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "backend/casebook/datafile/successor.h"
#include "casebook/encrypted_file.h"
#include "filestream/system_file_exception.h"
#include "platform/file_status.h"

namespace casebook {

class OpenFile {
 public:
  ExtNameStr name;
  ExtNameStr password;  // empty for a plain file
  bool passwordIsMangled = false;

  // Lets go of the file and opens it for reading. Raises 1201 or 1213.
  void open();
  // Opens a file for a new content. An old one stays until `close` replaces it.
  void create();
  // The same for the file that was open last. Raises 1209 if it has changed since.
  void openAgain(const char* mode);
  bool isOpen() const { return stream_ != nullptr; }
  // Whether the open file has been written to since it was opened for reading. An enciphered one is
  // read from its working copy.
  bool hasChanged() const;
  // Its bytes, deciphered.
  DORV_FileStream& plain() const { return enciphered_ ? enciphered_->WorkingCopy() : *stream_; }

  // Turns to a copy of the file, which is open for writing; `close` puts that in its place. If none
  // can be made, that fails with 1202, or without `insist` the writing stays in the file itself.
  void continueInCopy(bool insist);
  // Whether it has been made anew, and not closed yet.
  bool isNew() const { return isUnfinished_; }
  // Whether a failure of the writing would leave nothing half changed.
  bool isSafeToRewrite() const { return isUnfinished_ || enciphered_ || copy_; }
  // Ends the writing, or fails with 1202, or with 1209 if another has changed the file meanwhile.
  void close();
  // Lets go, and leaves what was there before `create` or `open`: of a new file, nothing.
  void abandon();
  // Turns a failure into the message with the file's name.
  [[noreturn]] void raise(const SystemFileException& failure) const;
  // Lets go. An enciphered file, and one that has a copy, stays as it was when it was opened.
  void drop();

 private:
  // The result is to be kept until the file is open (platform/file_system.h).
  platform::File findPath();
  void openBy(const ExtNameStr& path, const char* mode);
  // These leave the cause in errno if the file can't be opened.
  void openPlain(const ExtNameStr& path, const char* mode);
  void openEnciphered(const ExtNameStr& path, const char* mode);
  bool turnToCopy(bool withContent);
  platform::FileVersion identity() const;
  // Whether that isn't the version of the file which was opened.
  bool isOther(platform::FileVersion now) const;

  std::unique_ptr<DORV_FileStream> stream_;
  CryptFileStream* enciphered_ = nullptr;  // the same stream, if it is one, with its own lock
  platform::WriteLock lock_;
  std::optional<Successor> copy_;  // whose stream it is
  std::string absolutePath_;       // where the name led at first
  std::optional<platform::FileVersion> identity_;
  bool isUnfinished_ = false;  // it is new, and not closed yet
  bool wasThere_ = false;      // although empty
};

}  // namespace casebook
