// How a provider says why it failed.

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/tree/nodes.h"

using namespace engine;

namespace {

// Takes the errors that a provider reports, names each by a message index or by an SQL state, and
// passes it to damdrv_addError or damdrv_addErrorEx. The narrow and wide entries meet in one
// template for each way of naming, where texts become UTF-8 strings. A null statement handle is
// passed on as a null statement.
DamStmt* statementOf(DAM_HSTMT hstmt) { return hstmt ? hstmt->hstmt : nullptr; }

std::string narrow(const char* text) { return std::string(textOf(text)); }
std::string narrow(const char16_t* text) { return platform::toUtf8(textOf(text)); }

template <class Char>
void addByIndex(DAM_HDBC hdbc, DAM_HSTMT hstmt, int index, int nativeError, const Char* text) {
  guarded([&] {
    const auto message = static_cast<Message>(index);
    // A provider may leave out the text. The standard text of the message then takes its place.
    damdrv_addError(hdbc, statementOf(hstmt), message, nativeError,
                    text ? narrow(text) : damdrv_getErrorString(message));
  });
}

template <class Char>
void addByState(DAM_HDBC hdbc, DAM_HSTMT hstmt, const Char* sqlState, int nativeError,
                const Char* text) {
  // Building the strings can itself fail, for instance for lack of memory, hence `guarded` here
  // too.
  guarded([&] {
    damdrv_addErrorEx(hdbc, statementOf(hstmt), narrow(sqlState), nativeError, narrow(text));
  });
}

}  // namespace

void dam_addError(DAM_HDBC hdbc, DAM_HSTMT hstmt, int index, int nativeError, const char* text) {
  TRACE(TM_CALL, "%s(hdbc=0x%lx, hstmt=0x%lx, ErrorIndex=%d, NativeError=%d, ErrorText=%s) called.",
        __func__, hdbc, hstmt, index, nativeError, text);
  addByIndex(hdbc, hstmt, index, nativeError, text);
}

void dam_addErrorW(DAM_HDBC hdbc, DAM_HSTMT hstmt, int index, int nativeError,
                   const DAM_WCHAR* text) {
  TRACE(TM_CALL, "%s(hdbc=0x%lx, hstmt=0x%lx, ErrorIndex=%d, NativeError=%d) called.", __func__,
        hdbc, hstmt, index, nativeError);
  addByIndex(hdbc, hstmt, index, nativeError, text);
}

void dam_addErrorEx(DAM_HDBC hdbc, DAM_HSTMT hstmt, const char* sqlState, int nativeError,
                    const char* text) {
  TRACE(TM_CALL, "%s(hdbc=0x%lx, hstmt=0x%lx, SqlState=%s, NativeError=%d, ErrorText=%s) called.",
        __func__, hdbc, hstmt, sqlState, nativeError, text);
  addByState(hdbc, hstmt, sqlState, nativeError, text);
}

void dam_addErrorExW(DAM_HDBC hdbc, DAM_HSTMT hstmt, const DAM_WCHAR* sqlState, int nativeError,
                     const DAM_WCHAR* text) {
  TRACE(TM_CALL, "%s(hdbc=0x%lx, hstmt=0x%lx, SqlState=%s, NativeError=%d) called.", __func__, hdbc,
        hstmt, sqlState, nativeError);
  addByState(hdbc, hstmt, sqlState, nativeError, text);
}

void dam_clearError(DAM_HDBC hdbc, DAM_HSTMT hstmt) {
  TRACE(TM_CALL, "%s(hdbc=0x%lx, hstmt=0x%lx) called.", __func__, hdbc, hstmt);
  // Each handle clears its own list: a statement given alone leaves its connection's errors in
  // place, and a null handle is passed over.
  if (hdbc) hdbc->errors.clear();
  if (DamStmt* statement = statementOf(hstmt)) statement->errors.clear();
}
