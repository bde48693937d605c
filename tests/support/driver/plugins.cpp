// One library that plays the three which users supply: an XA resource manager, a translation
// library and the connection exit.
#include <algorithm>
#include <cstring>
#include <map>

#include "odbc/framework/odbc_api.h"
#include "platform/transaction_coordinator.h"
#include "tests/support/driver/control.h"

#define PLUGIN extern "C" __attribute__((visibility("default")))

namespace {

using platform::XaId;
using testdriver::Control;

// The open string is the address of a `Control`; the state that a call is to fail with is its code.
int call(const char* name, int managerId, int32_t flags, const char* openString = nullptr) {
  static std::mutex mutex;
  static std::map<int, Control*> controls;
  const std::lock_guard held(mutex);
  if (openString) controls[managerId] = Control::at(openString);
  const auto code =
      controls.at(managerId)->enter(name, flags == platform::kXaOnePhase ? "one phase" : "");
  return code ? std::stoi(*code) : platform::kXaOk;
}

platform::XaSwitch xaSwitch = {
    .xa_open_entry = [](char* info, int id,
                        int32_t flags) { return call("xa_open", id, flags, info); },
    .xa_close_entry = [](char*, int id, int32_t flags) { return call("xa_close", id, flags); },
    .xa_start_entry = [](XaId*, int id, int32_t flags) { return call("xa_start", id, flags); },
    .xa_end_entry = [](XaId*, int id, int32_t flags) { return call("xa_end", id, flags); },
    .xa_rollback_entry = [](XaId*, int id,
                            int32_t flags) { return call("xa_rollback", id, flags); },
    .xa_prepare_entry = [](XaId*, int id, int32_t flags) { return call("xa_prepare", id, flags); },
    .xa_commit_entry = [](XaId*, int id, int32_t flags) { return call("xa_commit", id, flags); },
};

// Shifts every byte. The options 1 to 3 make it fail: silently, with a message, and by the length.
int shift(int by, SQLUINTEGER option, char* bytes, SQLINTEGER length, SQLINTEGER* outputLength,
          char* error, SQLSMALLINT* errorLength) {
  std::for_each(bytes, bytes + length, [&](char& byte) { byte += by; });
  *outputLength = length - (option == 3);
  if (option == 2) *errorLength = std::strlen(std::strcpy(error, "No table"));
  return option != 1;
}

}  // namespace

PLUGIN int32_t GetXaSwitch(uint32_t, platform::XaSwitch** result) {
  *result = &xaSwitch;
  return 0;
}

PLUGIN int SQLDriverToDataSource(SQLUINTEGER option, SQLSMALLINT, char* bytes, SQLINTEGER length,
                                 char*, SQLINTEGER, SQLINTEGER* outputLength, char* error,
                                 SQLSMALLINT, SQLSMALLINT* errorLength) {
  return shift(1, option, bytes, length, outputLength, error, errorLength);
}

PLUGIN int SQLDataSourceToDriver(SQLUINTEGER option, SQLSMALLINT, char* bytes, SQLINTEGER length,
                                 char*, SQLINTEGER, SQLINTEGER* outputLength, char* error,
                                 SQLSMALLINT, SQLSMALLINT* errorLength) {
  return shift(-1, option, bytes, length, outputLength, error, errorLength);
}

// Refuses an empty connection string, and replaces any other. There is no exit function for
// SQLConnectW, so its enter function must never be called.
PLUGIN SQLRETURN SQLDriverConnectW_Enter(SQLHDBC, SQLHWND, SQLWCHAR* text, SQLSMALLINT, SQLWCHAR*,
                                         SQLSMALLINT, SQLUSMALLINT, const char16_t** replacement,
                                         SQLSMALLINT* length, SQLUSMALLINT* completion) {
  *replacement = u"DRIVER=x;UID=replaced";
  *length = SQL_NTS;
  *completion = SQL_DRIVER_NOPROMPT;
  return text[0] ? SQL_SUCCESS : SQL_ERROR;
}
PLUGIN SQLRETURN SQLDriverConnectW_Exit(SQLWCHAR*, SQLSMALLINT) { return SQL_ERROR; }
PLUGIN SQLRETURN SQLConnectW_Enter() { return SQL_ERROR; }
