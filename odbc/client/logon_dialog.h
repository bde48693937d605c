// The driver prompts through a dialog library, which it loads for each prompt. Both sides are built
// apart, so the block that carries the values is fixed to the byte.
#pragma once

#include <sqltypes.h>

#include <cstddef>
#include <cstdint>
#include <optional>

#include "platform/text.h"

namespace odbc::client {

template <size_t kLongest = 512>
struct DialogSlot {
  using OptionalText = std::optional<std::u16string>;

  void store(const OptionalText& value) {
    *this = {};
    absent = !value;
    if (value) platform::copyTerminated(std::u16string_view(*value), text, kLongest + 1);
  }
  // Nothing for an empty text too.
  OptionalText load() const {
    const std::u16string_view all(text, kLongest);
    return absent || !text[0] ? OptionalText() : OptionalText(all.substr(0, all.find(u'\0')));
  }

  char16_t text[kLongest + 1] = {};
  uint16_t reserved = 0;
  int32_t absent = 1;
};

// What a database logon takes.
enum LogonKinds : uint32_t { kTakesLogonId = 1, kTakesDbLogonId = 2, kTakesDatabaseName = 4 };

struct LogonDialogParams {
  DialogSlot<> driverName, host, port, serverDataSource;
  DialogSlot<> logonId, password, databaseName, dbLogonId, dbPassword;
  DialogSlot<1024> distinguishedName;
  DialogSlot<65536> customProperties;
  uint32_t wanted = 0;  // LogonKinds
  int32_t cancelled = 0;
};
static_assert(sizeof(LogonDialogParams) == 142432 &&
              offsetof(LogonDialogParams, customProperties) == 11344);

// The library's exports. Each answers kDialogShown, whichever button the user pressed, or
// kDialogFailed. DoConnectDialog, DoConnectLDAPDialog and DoLogonDialog are a DialogFunction.
// DoMessageBox, which a library may lack, shows an error with the buttons OK and Cancel.
enum DialogResult : int32_t { kDialogShown = 0, kDialogFailed = 1 };
using DialogFunction = int32_t(SQLHWND window, LogonDialogParams* block);
using MessageBoxFunction = int32_t(SQLHWND window, const char16_t* caption, const char16_t* text,
                                   int32_t* cancelled);

}  // namespace odbc::client
