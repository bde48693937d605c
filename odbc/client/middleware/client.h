// The middleware client: one function for each verb of the protocol. It knows nothing of ODBC and
// meets the service only through the session interface.
//
// Callers hold handles: a connection has logons, a logon has cursors, and freeing one frees what is
// under it. A verb answers with a status and leaves its diagnostics on the handle that it was given
// until that handle's next verb; Logoff and Close leave theirs on the parent. What can wait (Open,
// variable definitions, deferred items and executions) travels with the next request that needs it.
//
// Nothing here throws. Any thread may call; connections never wait for each other. While a request
// is with the service, other verbs on that connection answer Busy, except Cancel. Texts are in the
// connection's client code page, UTF-8 unless set otherwise. Output pointers may be null.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "svclayer/config/attribute_list.h"
#include "svclayer/protocol/protocol.h"
#include "svclayer/runtime/wire_stream.h"

namespace odbc::middleware {

using namespace svclayer::protocol;

using Handle = uint16_t;  // 0 is none

// AllocConnect may also answer with the number of a client message: it has no handle to post on.
enum class Status : int32_t { Success = 0, Warning = 1, Error = 2, InvalidHandle = 4, Busy = 5 };
constexpr bool succeeded(Status status) {
  return status == Status::Success || status == Status::Warning;
}

// ---- The client as a whole ----

struct CQInitRecord {
  std::string messageLibrary;
  std::string folder;  // of mechanisms, transliteration tables and the log
  std::string settingsFile;
};

// Neither may run beside any other call. Until CQInit has succeeded every verb answers Error; why
// it failed is in the log. CQTerm frees all handles.
Status CQInit(const CQInitRecord& record);
Status CQTerm();
// A value of the settings file, valid until CQTerm.
std::string_view CQGetSetting(std::string_view section, std::string_view key,
                              std::string_view fallback = {});
// Writes a line to the log if bit 1 of the log mask is set.
Status CQLogMessage(std::string_view component, std::string_view text);

// The real path of the running program, terminated. Gives 0, or the number of a client message
// after logging why not.
int32_t CL_GetBinaryPath(std::span<char> buffer);

// ---- Diagnostics ----

template <typename Text>
struct CCDiagOf {
  Text text;
  int32_t nativeCode = 0;  // for the client's and the session's own, the global message number
  Component component = Component::Client;
  DiagnosticType type = DiagnosticType::Error;
  Verb verb{};
  int32_t column = 0;
  int32_t row = 0;
};
using CCDiag = CCDiagOf<std::u16string>;

// Records count from 1. Without `record` only the count is asked for.
Status CQGetDiagnosticW(Handle handle, ContextType kind, uint32_t number, CCDiag* record,
                        uint32_t* count);
Status CQGetDiagnostic(Handle handle, ContextType kind, uint32_t number,
                       CCDiagOf<std::string>* record, uint32_t* count);

// ---- Items of connections, logons and cursors ----

// The items that the client answers itself, with kCVP_PID_DATASOURCENAME and _APPLICATIONNAME. All
// but the last belong to a connection. Any other id is the service's.
enum ConnectionOption : int32_t {
  kCVP_PID_SERVERVERSION = 2001,
  kCVP_PID_SERVERTYPE = 2002,
  kCVP_PID_CLIENTTYPE = 2003,
  kCVP_PID_CLIENTVERSION = 2004,
  kCVP_PID_PACKETSIZE = 2010,
  kCVP_PID_CONNECTIONDEAD = 2011,
  kCVP_PID_SUPPORTEDCVPTYPES = 2015,
  kCVP_PID_HOST = 2017,
  kCVP_PID_PORT = 2018,
  kCVP_PID_LDAP = 2019,
  kCVP_PID_LDAPDN = 2020,
  kCVP_PID_IIOPOBJECTKEY = 2024,
  kCVP_PID_IIOPOPERATIONTARGET = 2025,
  kCVP_PID_SESSIONCONNECTTIMEOUT = 2026,
  kCVP_PID_USETLS = 2027,
  kCVP_PID_CIPHERSUITES = 2028,
  kCVP_PID_TLSPROTOCOLS = 2029,
  kCVP_PID_TLSSETTING1 = 2030,
  kCVP_PID_TLSSESSIONCACHE = 2032,
  kCVP_PID_TLSSETTING2 = 2033,
  kCVP_PID_CLIENTCODEPAGE = 2036,
  kCVP_PID_LOGONCODEPAGE = 2037,
  kCVP_PID_MAXCHARSIZE = 2038,
  kCVP_PID_CONVERSIONOPTION = 2039,
  kCVP_PID_SESSIONATTR18 = 2040,
  kCVP_PID_HANDSHAKEITEM13 = 2041,
  kCVP_PID_DEFAULTSERVERCODEPAGE = 2042,
  kCVP_PID_TLSDEFAULTS = 2043,
  kCVP_PID_SDKSIGNATURE = 2044,
  // Another account of this machine than root and the user's own that may be given passwords.
  kCVP_PID_SERVICEACCOUNT = 2045,
  kCVP_PID_MAXROWS = 4000,
};

struct CCProvideItem {
  int32_t id;
  ValueType type;  // Int32, Text or Binary
  int32_t integer = 0;
  std::string bytes = {};

  static CCProvideItem ofInteger(int32_t id, int32_t value = 0) {
    return {id, ValueType::Int32, value};
  }
  static CCProvideItem ofText(int32_t id, std::string_view text = {}) {
    return {id, ValueType::Text, 0, std::string(text)};
  }
};

// Sets the items, or fills in their values. With `defer`, which is for Set only, the service's
// items wait for the next request.
Status CQProvide(Handle handle, ContextType kind, Direction direction,
                 std::span<CCProvideItem> items, bool defer = false);

// ---- Connections ----

Status CQAllocConnect(Handle* connection);
// Opens the session that the options describe. After a failure it may be tried again.
Status CQDoConnect(Handle connection);
// Runs the first mechanism of the settings that `attributes` names as acceptable and gives it the
// credentials there. If it has attributes of its own at the end, they replace the list. `prompt` is
// a VGSS_Prompt.
Status CQAuthenticate(Handle connection, uint16_t prompt, svclayer::AttributeList& attributes);
// Interrupts the connection's running request, if there is one. Leaves the diagnostics alone.
Status CQCancel(Handle connection);
// Ends the session and frees the handle.
Status CQDisconnect(Handle connection);

// ---- Logons ----

Status CQLogon(Handle connection, const svclayer::AttributeList& attributes, Handle* logon);
// Frees the handle whatever the service says.
Status CQLogoff(Handle logon);
Status CQCommit(Handle logon);
Status CQRollback(Handle logon);
// Runs statements that have no result. `rowCounts`, unless empty, has an entry for each;
// `failedStatement` counts from 1 and is 0 when none failed.
Status CQImmediate(Handle logon, std::span<const char* const> statements,
                   std::span<int32_t> rowCounts, int32_t* failedStatement, ResultKind* result);

// ---- Descriptions of columns and parameters ----

enum class DescribeKind : uint16_t { Columns = 1, Parameters };

struct CCDescribeField {
  DescribeId id;
  ValueType type;      // Int32 or Text
  int32_t length = 0;  // of a text, in characters
};

// What is known of one column or parameter. A field that was not asked for is 0 or empty.
struct CCDescription {
  struct Value {
    DescribeId id;
    int32_t integer;
    std::string text;
  };
  std::vector<Value> values;

  int32_t integer(DescribeId id) const;
  std::string_view text(DescribeId id) const;
};

// Says, once for each kind, which fields the descriptions of this logon have.
Status CQDefineDescribe(Handle logon, DescribeKind kind, std::span<const CCDescribeField> fields);
// Numbers count from 1; 0 asks for the count only. Descriptions come with the execution and are
// kept, so this is seldom a request. `*record` is the cursor's, valid until its next other verb.
Status CQGetDescribe(Handle cursor, DescribeKind kind, int32_t number, const CCDescription** record,
                     int32_t* count);

// ---- Variables: where the values of columns go and those of parameters come from ----

// One value where it lies, with no copy and no limit on its size. Text is in the code page in which
// it travelled: the one that the column's Encoding names, else the logon's
// (kCVP_PID_LOGONCODEPAGE). Wide text is aligned. `data` is valid until the cursor's next fetch,
// execution or close.
struct CCValueView {
  const void* data = nullptr;
  uint32_t length = 0;                 // in bytes
  int32_t indicator = kNullIndicator;  // negative for NULL
  alignas(
      8) char fixed[sizeof(STRM_Timestamp)];  // holds a number, date or time; `data` points here
};

// As the kind of a description: other buffers for the parameter with this ordinal.
inline constexpr VariableKind kNewBuffers{7};

// In memory a value is an int8_t, int16_t, int32_t, float, double, STRM_Time, STRM_Date,
// STRM_Timestamp, a packed decimal, or bytes.
struct CCVariableDescription {
  uint16_t number = 0;   // written back: its place, from 1, among the columns or the parameters
  uint16_t ordinal = 0;  // the column's or parameter's number in the statement
  VariableKind kind = VariableKind::Column;
  ValueType type = ValueType::Text;
  int32_t length = 0;  // of text in characters, of binary in bytes, of a decimal in digits
  const char* name = nullptr;

  // The caller's arrays, with one entry a row. For a column the client makes those that are null
  // (see CQGetVarDef). An input parameter may do without `indicators`. A text or binary value
  // longer than an element is cut; a decimal is refused with SQLSTATE 22003.
  void* values = nullptr;
  uint32_t* lengths = nullptr;
  int32_t* indicators = nullptr;
  // Bytes from one value to the next. With 0 it follows from type and length: for text, the length
  // times the most bytes of a client character (kCVP_PID_MAXCHARSIZE); for a decimal, length / 2
  // + 3.
  uint32_t elementSize = 0;
  // For a column, instead of the arrays. It must not move while the variable exists. FetchMode::All
  // cannot fill it.
  CCValueView* view = nullptr;

  int16_t sqlType = 0;
  int32_t columnSize = 0;
  int32_t decimalDigits = 0;
  // Of a text, where they differ from the connection's. Pass a column's Encoding as the server's.
  const char* serverCodePage = nullptr;
  const char* clientCodePage = nullptr;
};

struct CCVarInfo {
  VariableKind kind = VariableKind::Column;
  ValueType type{};
  int32_t length = 0;
  uint32_t elementSize = 0;
  const char* name = nullptr;
  void* values = nullptr;
  uint32_t* lengths = nullptr;
  int32_t* indicators = nullptr;
};

// Adds variables. The descriptions are copied, their buffers are not.
Status CQExtendedDefine(Handle cursor, std::span<CCVariableDescription> descriptions);
// `which` is All, Column, or Input for all parameters.
Status CQFreeVariables(Handle cursor, VariableKind which);
// Both find the variable by the record's kind and by `number`, or with 0 by the record's name. The
// first fills the record, the second takes its three arrays. Arrays that the client made move when
// it fetches.
Status CQGetVarDef(Handle cursor, CCVarInfo& info, uint16_t number);
Status CQPutVarDef(Handle cursor, const CCVarInfo& info, uint16_t number);

// ---- Cursors ----

// What an execution did. It keeps these values when no reply came.
struct CCOutcome {
  int32_t rowCount = -1;
  ResultKind result = ResultKind::Unknown;
  int16_t transaction = 2;  // as the service reports it; 2 is unknown
};

Status CQOpen(Handle logon, Handle* cursor);
// Frees the handle whatever the service says.
Status CQClose(Handle cursor);
// Ends the current result.
Status CQCloseCursor(Handle cursor);
// Prepares a statement.
Status CQAssociate(Handle cursor, std::string_view statement);
// These send row 0 of the parameters and fill the output parameters. With `defer` the execution,
// and the reading of the parameters, waits for the cursor's next request, and its outcome is lost;
// closing, preparing or another execution drops it.
Status CQExec(Handle cursor, std::string_view cursorName, CCOutcome* outcome, bool defer = false);
Status CQExecDirect(Handle cursor, std::string_view statement, std::string_view cursorName,
                    CCOutcome* outcome, bool defer = false);
Status CQExecRSN(Handle cursor, CatalogRequest request, bool defer = false);
// Executes once for each of `rows` rows of the parameters. `statusCount` is how many of `statuses`
// were filled, also after an error.
Status CQExecArray(Handle cursor, uint32_t rows, int32_t* totalRows, std::span<int32_t> statuses,
                   int32_t* statusCount);
Status CQNextResult(Handle cursor, CCOutcome* outcome);

// The mode of a result's first fetch stays in force.
enum class FetchMode : uint16_t {
  None,
  All,     // every row at once, into the arrays
  Block,   // one row a call, from blocks that hold many; such a row allocates nothing
  Single,  // one row a request
};
// `rows` is 0 at the end of the result.
Status CQFetch(Handle cursor, FetchMode mode, uint32_t* rows);

// ---- Long values, in pieces ----

// Of a text; null or empty is the connection's. Pass a column's Encoding as the server's.
struct CCCodePages {
  const char* client = nullptr;
  const char* server = nullptr;
};

// Reads a column of the current row from its start, or with `continues` from where the last call
// stopped. The buffer is filled to its last byte unless the value ends; it may be empty.
// `remaining` is the bytes behind those delivered, kUnknownLength when there are some but their
// number is not known, or kNullIndicator.
Status CQPartialFetch(Handle cursor, uint16_t column, ValueType type, std::span<char> buffer,
                      uint32_t* delivered, int32_t* remaining, bool continues,
                      CCCodePages codePages = {}, std::string_view columnName = {});

enum class PieceMode : uint32_t { Whole, First, Next, Last, Abandon };
// Gives a parameter its value, which is sent when it is complete. A piece may end inside a
// character. An `indicator` of kNullIndicator stands for NULL.
Status CQPartialBind(Handle cursor, uint16_t parameter, ValueType type, int16_t sqlType,
                     PieceMode mode, std::string_view data, int32_t indicator,
                     CCCodePages codePages = {});

// ---- XA. `result` is the service's XA return code, also after an error. ----

Status CQXAOpen(Handle logon, int32_t flags, int32_t* result);
Status CQXAClose(Handle logon, int32_t flags, int32_t* result);
Status CQXAStart(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result);
Status CQXAEnd(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result);
Status CQXAPrepare(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result);
Status CQXACommit(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result);
Status CQXARollback(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result);
Status CQXAForget(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result);
// A `result` that is not negative is the number of identifiers stored.
Status CQXARecover(Handle logon, std::span<STRM_XID> xids, int32_t flags, int32_t* result);

}  // namespace odbc::middleware
