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
// Versions of the service that change what a client may ask of it.
constexpr int32_t kVersion50 = 0x5000000, kVersion53 = 0x5030000, kVersion54 = 0x5040000,
                  kVersion55 = 0x5050000, kVersionWithRowLimit = 0x6000003;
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
#define VERB(constant, number, name) constant = number,
#include "svclayer/protocol/verbs.inc"
#undef VERB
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

// The bits of DescribeId::ColumnFlags. A parameter has the third if no column tells its type, and
// also the last if its column takes any value as it is given.
enum : int32_t {
  kRowVersionColumn = 1,
  kSizeInBytes = 2,
  kFreeMarker = 4,
  kAnyValue = 8,
};

// The sub-verbs of Admin. "Wanted" attributes are named by their values of attribute 1, or by
// attributes that have their identifiers.
enum class AdminVerb : int32_t {
  ListKeys = 0,
  ListEntities,
  GetVersion,
  AddEntity,
  DeleteEntity,
  AddValues,
  DeleteValues,
  ReplaceValues,
  DeleteAllEntities,
  CheckVersion,
  CreateServiceFromTemplate = 11,
  Save,
  RegisterService,
  UnregisterService,
  FindAttributes,
  // These concern the connection's service or data source.
  ListKeysOfThisService = 100,
  ListEntitiesOfThisService,
  GetAttributesOfThisService,
  FindAttributesOfThisService,
  GetAttributesOfThisDataSource,
  FindAttributesOfThisDataSource,
  FindAttributesOfThisConnection,
  GetOsType = 0x8000,
  GetOsName,
  ListUsers = 0x8003,
  ListDomains,
  ListGroups,
};

// The sub-verbs of Management.
enum class ManagementVerb : int32_t { Agent = 100, Service, Ping = 106, IsServiceActive };

// The sub-verbs of Monitor: a node alone (the first two), with its children, with all below it.
enum class MonitorVerb : int32_t { ObjectGet = 102, ObjectGetAll, ObjectList, ObjectListAll };

// The sub-verbs of QueryEventLog. The first four fetch events.
enum class EventLogVerb : int32_t {
  GetFirst = 1,
  GetLast,
  GetNext,
  GetPrevious,
  MoveForward,
  MoveBackward,
  MoveBegin,
  MoveEnd,
  GetSize,
  GetEventCount,
  GetSingleService,
  GetService,
  GetFreeSpace,
  // Events are numbered as they are appended, modulo 2^32 and from a random number on, so that a
  // trace which is made anew has others. These answer with the number of the event that follows the
  // cursor, whether it exists yet or not; the second first moves there, or as near as it can.
  GetNumber,
  MoveToNumber,
};

// The result codes of these four verbs' records, which are messages of the server administrator.
enum class AdminResult : int32_t {
  Success = 0,
  // Also the "no" of Ping and IsServiceActive.
  Failed = 1,
  InvalidArgument = 2,
  Unexpected = 3,
  NotImplemented = 4,
  NoMemory = 5,
  FileOperationFailed = 7,
  CannotReadFile = 10,
  FileSyntax = 12,
  CannotStartService = 13,
  CannotRegisterService = 14,
  CannotAttachToQueue = 16,
  CannotSendEvent = 17,
  QueueFailed = 18,
  QueueTimedOut = 19,
  InvalidHandle = 20,
  WrongVersion = 22,
  // Of the verb Admin as a whole, as 50, 60 and 70 are of the others: its diagnostics say why.
  RequestFailed = 30,
  EntityNotFound = 31,
  AttributeNotFound = 32,
  InvalidAttribute = 33,
  DuplicateEntity = 34,
  UnknownSession = 37,
  UnknownEvent = 38,
  MissingKey = 43,
  FileChanged = 49,
  ManagementFailed = 50,
  MonitorFailed = 60,
  NoSuchNode = 61,
  EventLogFailed = 70,
  InvalidEventLog = 71,
  CannotOpenTrace = 72,
  TraceCorrupt = 73,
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

// Items of Provide.
enum ItemId : int32_t {
  // Of a connection.
  kCVP_PID_DATASOURCENAME = 2016,
  kCVP_PID_APPLICATIONNAME = 2034,
  // Of a cursor.
  kRSRVC_PID_NOSCAN = 10000,
  kRSRVC_PID_QUERY_TIMEOUT = 10001,
  kRSRVC_PID_MAX_ROWS = 10002,
// Of a logon.
#define ITEM(constant, number, ...) constant = number,
#include "svclayer/protocol/information_items.inc"
#undef ITEM
};

}  // namespace svclayer::protocol
