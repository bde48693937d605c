// From the records that a failed verb leaves with the middleware client to ODBC diagnostics: the
// text says where the error arose, and the SQLSTATE comes from the text or from the native code.
#pragma once

#include "odbc/client/messages.h"
#include "odbc/client/middleware/administration.h"
#include "odbc/framework/diagnostics.h"

namespace odbc::client {

using namespace middleware;

// Posts the records that a verb which ended with `status` left on `handle`. False, with at least
// one error posted, when the verb failed.
bool collectServerDiagnostics(Status status, Handle handle, ContextType kind);
void postServerDiagnostic(const CCDiag& record);
// The same after a call of the administration client.
bool collectAdminDiagnostics(const BRADMCLT_Admin& admin, BRADMCLT_Result result);
// Writes the handle's records to the client's log.
void logServerDiagnostics(std::string_view component, Handle handle, ContextType kind);

// The title under which a user is shown a diagnostic.
std::u16string errorCaption(std::u16string_view text, int64_t nativeCode);
// Its text there, which says whose it is.
std::u16string withVendorPrefix(std::u16string_view text);

}  // namespace odbc::client
