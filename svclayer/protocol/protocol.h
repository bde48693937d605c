// The numbers of the middleware protocol, shared by the service and by its clients.
//
// A session opens with a handshake: a signature, a count and that many items {tag, length, value}.
// After it every request is {level, verb, data} and every reply {level, return code, data}. Clients
// wrap their verbs in a chain, so that several travel in one packet:
//
//   request: count,                   then count times {verb, body length, body, end mark}
//   reply:   count, failing position, then count times {verb, body length, body, end mark}
//
// Diagnostics follow in one last sub-reply of verb GetDiagnostic. The encodings of single values
// are those of the wire stream (svclayer/runtime).
#pragma once

#include <cstdint>

namespace svclayer::protocol {

constexpr int32_t kLowestLevel = 6;
constexpr int32_t kHighestLevel = 9;
// From this level on, the reply to Logon names the code page of the rest of the connection.
constexpr int32_t kLogonCodePageLevel = 9;
constexpr int32_t kServerVersion = 0x0600003F;
constexpr int32_t kDatabaseServerType = 1;
// One bit for each ValueType.
constexpr int32_t kAllFeatures = 2047;
constexpr int32_t kPacketSize = 32000;
constexpr int16_t kSubRequestEndMark = -52;
constexpr int32_t kAdministrationClientType = 8;
// In a chain: the cursor that the chain's own Open made.
constexpr uint16_t kCursorOfChain = 0;

// The wire's code page until the first successful Logon, and after it.
constexpr char kNarrowCodePage[] = "UTF-8";
constexpr char kWideCodePage[] = "UTF-16LE";

// Indicators and remaining lengths.
constexpr int32_t kNullIndicator = -1;
constexpr int32_t kUnknownLength = -2;
// The status of the parameter set at which ExecArray stopped.
constexpr int32_t kFailedSetStatus = -3;
constexpr int32_t kXaResourceManagerError = -3;
// In place of an SQL type: the value identifies a row of a keyset cursor.
constexpr int16_t kKeysetSqlType = -10005;

enum class Verb : uint32_t {
  Associate = 1,
  Chain,
  Close,
  CloseCursor,
  Commit,
  DefineDescribe,
  ExtendedDefine,
  Fetch,
  FreeVariables,
  GetDescribe = 10,
  GetDiagnostic,
  Logon,
  Logoff,
  Exec,
  NextResult,
  Open,
  PartialBind,
  PartialFetch,
  Provide,
  Rollback = 20,
  XaOpen,
  XaClose,
  XaStart,
  XaPrepare,
  XaCommit,
  XaRollback,
  XaEnd,
  XaRecover,
  XaForget,
  NImmediate = 30,
  Admin,
  Management,
  Monitor,
  ExecDirect,
  ExecRSN,
  QueryEventLog,
  Authenticate,
  SetSavepoint,
  RollbackToSavepoint,
  ReleaseSavepoint = 40,
  DefineDescribeParam,
  GetDescribeParam,
  GetLobLength,
  GetLobPosition,
  GetLobData,
  SetLobData,
  ExecArray,
  LogonForXA,
  LobTruncate,
  // The client's own; they never travel.
  PutVarDef = 500,
  GetVarDef,
  AllocConnect = 504,
  DoConnect,
  Disconnect = 509,
  Cancel,
  LogMessage,
};

enum class ReturnCode : int32_t {
  Success,
  Warning,
  Error,
  // Followed by one text in place of the verb's data.
  Failure,
};

enum class HandshakeItem : int32_t {
  LowestLevel = 1,
  HighestLevel,
  Level,
  ClientType,
  ClientVersion,
  ServerType,
  ServerVersion,
  OfferedFeatures,
  AgreedFeatures,
  CodePage,
  ScramblingMode,
  ScramblingKey,
  DataModelVersion,
  Locale,
};

// How a value travels.
enum class ValueType : int16_t {
  Int8 = 1,
  Int16,
  Int32,
  Text,
  Binary,
  Real,
  Double,
  Time,
  Date,
  Timestamp,
  Decimal,
};

constexpr bool isValid(ValueType type) {
  return type >= ValueType::Int8 && type <= ValueType::Decimal;
}

// FreeVariables takes All, Column, or Input for all parameters.
enum class VariableKind : int16_t { All = 0, Column = 1, Input = 2, Output = 5, InputOutput = 6 };

// What an execution or NextResult found.
enum class ResultKind : int16_t { RowCount, ResultSet, Unknown, NoMoreResults };

enum class ContextType : int16_t { Connection = 1, Logon, Cursor };
enum class Direction : int16_t { Set = 1, Get, SetAndGet };

enum class DiagnosticType : int16_t { Warning = 1, Error };
enum class Component : int16_t { Client = 1, Session, Network, Service, Bridge, Engine };

// What DefineDescribe can ask about a column or a parameter.
enum class DescribeId : int32_t {
  UniqueValue = 1,
  CaseSensitive,
  CatalogName,
  FixedPrecScale,
  Label,
  Length,
  Name,
  Nullable,
  Scale,
  SchemaName = 10,
  Searchable,
  TableName,
  Type,
  TypeName,
  Unsigned,
  Updatable,
  NativeTypeName,
  ColumnFlags,
  // Always ASCII. Not empty when the column's text travels in another code page than the wire's.
  Encoding,
  ParamMode = 20,
  LiteralPrefix,
  LiteralSuffix,
  MinimumScale,
  MaximumScale,
};

// The sub-verbs of Admin that a service answers, and its result codes.
enum class AdminVerb : int32_t {
  GetVersion = 2,
  CheckVersion = 9,
  ListKeysOfThisService = 100,
  FindAttributesOfThisConnection = 106,
};
enum class AdminResult : int32_t {
  Success = 0,
  InvalidArgument = 2,
  NotImplemented = 4,
  WrongVersion = 22,
};

// The numbers of ExecRSN for the ODBC catalog functions. JDBC's are 101-118, OLE DB's 201-231.
enum class CatalogRequest : int16_t {
  ColumnPrivileges = 1,
  Columns,
  ForeignKeys,
  PrimaryKeys,
  ProcedureColumns,
  Procedures,
  SpecialColumns,
  Statistics,
  TablePrivileges,
  Tables,
  TypeInfo,
};

// Items of Provide. Those of a logon that mirror an SQLGetInfo type have no name here; the table
// in svclayer/service/bridge/properties.cpp lists them.
enum ItemId : int32_t {
  // Of a connection.
  kCVP_PID_DATASOURCENAME = 2016,
  kCVP_PID_APPLICATIONNAME = 2034,
  // Of a cursor.
  kRSRVC_PID_NOSCAN = 10000,
  kRSRVC_PID_QUERY_TIMEOUT = 10001,
  kRSRVC_PID_MAX_ROWS = 10002,
  // Of a logon.
  kRSRVC_PID_READ_ONLY = 11014,
  kRSRVC_PID_RSN_ODBC3 = 11025,
  kRSRVC_PID_QUERY_TIMEOUT_SUPPORTED = 11026,
  kRSRVC_PID_KEYSETNAME = 11027,
  kRSRVC_PID_KEYSETSIZE = 11028,
  kRSRVC_PID_KEYSETOPTIONS = 11029,
  kRSRVC_PID_AUTOCOMMIT = 11103,
  kRSRVC_PID_CURRENT_CATALOG = 11128,
  kRSRVC_PID_DBMS_NAME = 11129,
  kRSRVC_PID_IDENTIFIER_QUOTE_CHAR = 11133,
  kRSRVC_PID_MAX_CATALOG_NAME_LEN = 11148,
  kRSRVC_PID_TXN_CAPABLE = 11166,
  kRSRVC_PID_TXN_ISOLATION = 11167,
  kRSRVC_PID_DESCRIBE_PARAMETER = 11216,
  kRSRVC_PID_DEFAULT_DESCRIBEPARAM_ENCODING = 11277,
  kRSRVC_PID_UNSIGNED_TYPES_MAP = 11281,
};

}  // namespace svclayer::protocol
