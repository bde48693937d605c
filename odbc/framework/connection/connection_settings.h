// The plain data of a connection: what its driver can do, what the connection keywords chose, and
// the tables by which a driver describes itself.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "odbc/base/code_pages.h"

namespace odbc {

// Set by the driver's connection class, in its constructor or while it connects.
struct DriverCapabilities {
  bool wideDriverHooks = false;  // otherwise the narrow twins of the hooks are called
  bool wideResultTypes = false;  // the driver works in Unicode
  bool driverAnswersAllInfo = false;
  bool loginTimeoutSupported = false;
  bool connectionTimeoutSupported = false;
  bool queryTimeoutSupported = false;
  bool asyncSupported = false;
  bool asyncPerConnection = false;
  bool cancelWithoutConnectionLock = false;  // also for ODBC 2 applications

  bool nativeParameters = false;  // otherwise they become literals, whose length is limited
  bool defaultParameterSupported = false;
  bool outputParametersSupported = false;
  bool returnValueSupported = false;  // parameter 1 may be an output in any case
  bool returnValueInCall = false;     // the data source takes "?=call" as it is
  bool streamLongParameters = false;  // SQLPutData passes long values on piece by piece
  // A parameter's value that would lose something on its way is refused for ODBC 2 applications,
  // too. Otherwise they get a warning, and the rest of the value is sent.
  bool refusesLossyParameters = false;
  bool negativeScaleSupported = false;
  bool resultRowCountAvailable = false;  // `driverRowCount` knows the rows of a query

  bool forUpdateSupported = false;
  bool forUpdateManualCommitOnly = false;
  bool positionedUpdate = false;
  bool positionedDelete = false;
  bool prepareEmulatedText = false;  // a rewritten WHERE CURRENT OF is prepared before it runs
  bool updatableJoins = false;
  // Before an emulated change of a cursor's row, SELECT COUNT(*) makes sure that it finds no
  // others.
  bool countsSearchedRows = false;
  bool staticCursorEmulation = false;  // from the framework's row cache

  bool driverEnlistsInDtc = false;   // through the hook `enlistInDtc`
  bool xaEnlistment = false;         // the framework enlists through the driver's XA switch
  bool enlistmentLocking = false;    // the coordinator's requests come to this connection
  bool enlistThroughWorker = false;  // on the thread of `getEnlistWorker`

  bool stripTableExtension = false;    // a table name is cut at its last "."
  bool caseBlindObjectNames = false;   // patterns for tables and procedures ignore case
  bool driverColumnsComplete = false;  // SQLColumns needn't describe each table
  bool typeTableScales = false;        // the type table's scales hold for every type
  bool typeTableLacksDecimal = false;  // so DECIMAL columns are shown as NUMERIC
};

// The framework's connection keywords.
struct ConnectionSettings {
  uint64_t workarounds = 0;
  uint64_t workarounds2 = 0;
  uint64_t workarounds3 = 0;
  uint64_t catalogOptions = 0;
  uint64_t defaultLongDataBytes = 1 << 20;
  uint64_t enlistRetryMilliseconds = 30'000;
  uint64_t staticCursorLongColumnBytes = 4096;
  uint16_t driverCompatibility = 0;
  uint16_t reportCodePageConversionErrors = 0;  // 0 ignore, 1 error, 2 warning
  bool modifySql = true;
  bool staticToKeyset = false;
  bool useLongQualifiers = false;
  bool usePositiveScale = true;
  bool setUnicodeWorkarounds = false;
  bool columnSizeAsCharacter = false;
  bool enablePacketLogging = false;
  bool reportBinaryPrecision = true;
  bool getDataActualLength = false;
  bool fallbackMapping = false;
};

// Which calls wait for each other: those on one statement, one connection or the whole driver.
enum class ThreadCapability { kThreadSafe, kPerConnection, kPerDriver };

enum class UnicodeMode { kCodePage = 1, kUtf16 = 2, kUtf8 = 3 };

// How the application's text is encoded.
struct ApplicationEncodings {
  CodePage appCodePage = kCodePageUtf8;
  int appMaxCharBytes = 4;
  int appCharUnit = 1;
  UnicodeMode unicodeMode = UnicodeMode::kCodePage;     // of narrow strings and SQL_C_CHAR
  UnicodeMode unicodeVariant = UnicodeMode::kCodePage;  // as attribute 1061 reports it
  CodePage wideEncoding = kCodePageUtf16Le;             // of SQL_C_WCHAR

  CodePage narrowEncoding() const {
    if (unicodeMode == UnicodeMode::kUtf16) return kCodePageUtf16Le;
    return unicodeMode == UnicodeMode::kUtf8 ? kCodePageUtf8 : appCodePage;
  }
  // Of the texts that the narrow functions take and give. They end at a zero byte, so they cannot
  // be UTF-16.
  CodePage textArguments() const {
    return kvIsUtf16(narrowEncoding()) ? kCodePageUtf8 : narrowEncoding();
  }
  int wideUnitSize() const { return kvIsUtf16(wideEncoding) ? 2 : 1; }
  bool operator==(const ApplicationEncodings&) const = default;
};

// Where the value of a connection keyword was found.
enum class AttributeSource { kConnectString, kDataSource, kDefault, kNone, kDriver };

struct FoundAttribute {
  std::u16string value;
  AttributeSource source = AttributeSource::kNone;
  bool found() const { return source != AttributeSource::kNone; }
};

// A keyword that tells one server of `AlternateServers` from another.
struct FailoverKeyword {
  std::u16string_view longName;
  std::u16string_view shortName;
  bool optional = false;
  std::u16string_view defaultValue;
};

// A keyword that browsing asks for. The levels count from 1.
struct BrowseAttribute {
  std::u16string_view longName;
  std::u16string_view shortName;
  int level = 1;
  bool optional = false;
  std::u16string_view valueList;  // separated by commas; empty when any value will do
};

enum class InfoKind {
  kSmallInt,
  kInteger,  // also masks and lengths
  kText,
  kMessage,    // in a table: the text of the message whose id is the number
  kAskDriver,  // in a table: `driverGetInfo` answers
};

// One answer of SQLGetInfo.
struct InfoValue {
  InfoKind kind = InfoKind::kInteger;
  uint32_t number = 0;
  std::u16string text;
};

struct InfoRow {
  uint16_t type;
  InfoKind kind;
  uint32_t number = 0;
  std::u16string_view text;
};

}  // namespace odbc
