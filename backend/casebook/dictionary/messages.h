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
  kChangedIntoUtf8 = 1701,
  kChangedIntoCodePage = 1711,
  kChangedForSaving = 1712,
  kVariablesRenamed = 1722,
};

// Does nothing without a monitor.
inline void warn(ErrorMonitor* monitor, long message, MessageArguments arguments) {
  if (!monitor) return;
  const DorvServerErrorText text(kCasebookCatalogue, message);
  monitor->Report(ErrorText(text.Format(arguments), ErrorText::kWarning, 0));
}

}  // namespace casebook
