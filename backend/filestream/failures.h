// How the files of this library fail.
#pragma once

#include <exception>

#include "errtexts/error_text.h"
#include "filestream/system_file_exception.h"

namespace filestream {

// Messages of the catalogue, each with the file's name and the system's text.
enum Message : long {
  kCannotClose = 100203,
  kCannotSeekEncrypted = 100204,
  kCannotEncryptJoinedBlock = 100205,
  kCannotWriteJoinedBlock = 100206,
  kCannotEncrypt = 100207,
  kCannotWriteEncrypted = 100208,
  kCannotSeekToWrite = 100209,
  kCannotSeekToRead = 100306,
  kCannotRead = kCannotReadFile,
  kCannotDecrypt = 100308,
};

// A message on its way to the code that knows the file's name.
struct Failure {
  Message message;
  int error;
};

// False when `body` has raised an error. For destructors, and for what mends an earlier failure.
template <typename Body>
bool succeeds(Body body) {
  try {
    body();
    return true;
  } catch (const ErrorText&) {
    return false;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace filestream
