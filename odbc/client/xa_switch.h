// The driver as an X/Open XA resource manager. Each resource manager that a transaction manager
// opens has a session of its own, or works on that of the ODBC connection which is being enlisted;
// every call is one XA verb, and the service's return code is the answer. Failures go to the
// client's log.
#pragma once

#include "odbc/client/keywords.h"
#include "platform/export.h"
#include "platform/transaction_coordinator.h"

namespace odbc::client {

// What xa_open is given: fifteen fields of UTF-8 between backspace characters.
struct XaOpenInfo : LogonKeywords {
  // Nothing when fields are missing.
  static std::optional<XaOpenInfo> parse(std::string_view text);
  std::string toString(bool hidePasswords = false) const;

  OptionalText logonId, password;
};

// The next xa_open on this thread works on that session, which must live until then; null takes it
// back.
void setXaConnection(const std::shared_ptr<Session>* session);

}  // namespace odbc::client

extern "C" EXPORTED int32_t GetXaSwitch(uint32_t flags, platform::XaSwitch** xaSwitch);
