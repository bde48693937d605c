// How the data-file code fails. It throws a SystemFileException, which the public operations turn
// into a message with the file's name.
#pragma once

#include <source_location>

#include "filestream/system_file_exception.h"

namespace casebook {

// The messages of "casebook.err" that only data files use.
enum DataFileMessage : int {
  kFileNotWritten = 1202,
  kLockedCause = 1203,         // a part of message 1201
  kNeedsTemporaryRoom = 1206,  // may follow message 1202
  kDictionaryNotSaved = 1207,  // this, 1211, 1212 and 1215 to 1219 are raised with the number 1209
  kCasesLost = 1208,           // a warning with the number 1205
  kDictionaryInOtherEncoding = 1210,
  kChangedSince = 1211,
  kOtherFileName = 1212,
  kWrongPassword = 1213,
  kPasswordNeeded = 1214,
  kHasDictionary = 1215,
  kIsBeingWritten = 1216,
  kIsBeingRead = 1217,
  kHasNoVariables = 1218,
  kOtherCoding = 1219,
  kNameNotStorable = 1504,
  kNameRepeated = 1505,
  kAttributeNotStorable = 1506,  // in place of 1504's own
  kNoShortName = 1507,
  kOtherEncoding = 1721,
  kLabelsCut = 1723,
};

// `rule` is a literal that says what should have been true.
[[noreturn]] inline void fail(int message, const char* rule,
                              std::source_location place = std::source_location::current()) {
  throw SystemFileException(message, rule, place.file_name(), static_cast<int>(place.line()),
                            message == kFileNotWritten);
}

// For what a file holds.
inline void expect(bool holds, const char* rule,
                   std::source_location place = std::source_location::current()) {
  if (!holds) fail(SystemFileException::kBadFormat, rule, place);
}

// For the result of a write, a flush or a close, which has left its cause in errno.
inline void expectWritten(bool succeeded,
                          std::source_location place = std::source_location::current()) {
  if (!succeeded) fail(kFileNotWritten, "toWrite", place);
}

}  // namespace casebook
