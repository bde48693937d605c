// The messages of "casebook.err" that the dictionary, the views and the stores use.
#pragma once

#include "errtexts/error_monitor.h"
#include "filestream/system_file_exception.h"

namespace casebook {

enum DictionaryMessage : long {
  kStoreNotWritten = 1002,
  kStoreNotRead = 1003,
  kInvalidContent = 1204,
  kNotAllowedNow = 1209,
  kNoSuchWidth = 1288,
  kStoreIsClosed = 1289,
  kStoreIsBeingFilled = 1290,
  kUnknownCodePage = 1291,
  kDamagedTrends = 1292,
  kCasesOfOtherVariables = 1293,
  kCasesInOtherEncoding = 1294,
  kParentIsGone = 1295,
  kNumberForString = 1296,
  kTextInOtherEncoding = 1297,
  kPassNotEnded = 1298,
  kStoreIsFilled = 1299,
  kChangedIntoUtf8 = 1701,
  kCasesChanged = 1702,
  kChangedIntoCodePage = 1711,
  kChangedForSaving = 1712,
  kVariablesRenamed = 1722,
};

// Raises an error with another message's text.
[[noreturn]] inline void refuse(long number, long message, MessageArguments arguments) {
  const DorvServerErrorText text(kCasebookCatalogue, message);
  throw ErrorText(text.Format(arguments), ErrorText::kError, number);
}
[[noreturn]] inline void refuseContent(long message, MessageArguments arguments) {
  refuse(kInvalidContent, message, arguments);
}

// Does nothing without a monitor.
inline void warn(ErrorMonitor* monitor, long message, MessageArguments arguments) {
  if (!monitor) return;
  const DorvServerErrorText text(kCasebookCatalogue, message);
  monitor->Report(ErrorText(text.Format(arguments), ErrorText::kWarning, 0));
}

}  // namespace casebook
