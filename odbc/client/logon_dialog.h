// The driver prompts through a dialog library, which it loads for each prompt. Both sides are built
// apart, so the block that carries the values is fixed to the byte.
#pragma once

#include <cstddef>

#include "odbc/client/session.h"
#include "platform/text.h"

namespace odbc::client {

template <size_t kLongest = 512>
struct DialogSlot {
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

// Calls the library's export `entry`, and answers whether the dialog ran.
[[nodiscard]] bool loadDialogLibrary(SQLHWND window, LogonDialogParams& block, const char* entry);

}  // namespace odbc::client
