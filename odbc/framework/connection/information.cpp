// SQLGetInfo. An answer comes from the connection's state, else from the driver's tables, else from
// the defaults here; it is then made to agree with related answers and with what the framework
// emulates.
#include <algorithm>

#include "odbc/framework/connection/connection.h"
#include "odbc/framework/conversion/transcoding.h"
#include "odbc/framework/transactions/enlistment.h"

namespace odbc {
namespace {

using enum InfoKind;
using Operation = CursorCapabilities::Operation;

// Information types of the driver's own.
constexpr SQLUSMALLINT kInfoKeywords = 1011;  // also the first of them
constexpr SQLUSMALLINT kInfoThreadCapability = 1028;
constexpr SQLUSMALLINT kInfoThreadCapabilities = 1029;
constexpr SQLUSMALLINT kInfoFileUsage = 65002;

constexpr uint32_t kAllThreadCapabilities = 0b111;  // a bit for each ThreadCapability

constexpr InfoRow kDefaults[] = {
#include "odbc/framework/connection/information_defaults.inc"
};

// An answer that is fixed when a related one says that the feature is missing: `related` is then 0,
// or begins with `missing`.
struct Dependent {
  SQLUSMALLINT related;
  char16_t missing;
  InfoRow answer;
};
constexpr Dependent kDependents[] = {
    {SQL_MAX_PROCEDURE_NAME_LEN, 0, {SQL_ACCESSIBLE_PROCEDURES, kText, 0, u"N"}},
    {SQL_MAX_PROCEDURE_NAME_LEN, 0, {SQL_PROCEDURES, kText, 0, u"N"}},
    {SQL_MAX_PROCEDURE_NAME_LEN, 0, {SQL_PROCEDURE_TERM, kText}},
    {SQL_MAX_SCHEMA_NAME_LEN, 0, {SQL_SCHEMA_TERM, kText}},
    {SQL_MAX_SCHEMA_NAME_LEN, 0, {SQL_SCHEMA_USAGE, kInteger}},
    {SQL_MAX_CATALOG_NAME_LEN, 0, {SQL_CATALOG_NAME, kText, 0, u"N"}},
    {SQL_MAX_CATALOG_NAME_LEN, 0, {SQL_CATALOG_NAME_SEPARATOR, kText}},
    {SQL_MAX_CATALOG_NAME_LEN, 0, {SQL_CATALOG_TERM, kText}},
    {SQL_MAX_CATALOG_NAME_LEN, 0, {SQL_CATALOG_USAGE, kInteger}},
    {SQL_MAX_CATALOG_NAME_LEN, 0, {SQL_CATALOG_LOCATION, kSmallInt}},
    {SQL_MAX_CATALOG_NAME_LEN, 0, {SQL_DATABASE_NAME, kText}},  // only with kEmptyCatalogName
    {SQL_IDENTIFIER_QUOTE_CHAR, u' ', {SQL_QUOTED_IDENTIFIER_CASE, kSmallInt}},
    {SQL_OUTER_JOINS, u'N', {SQL_OJ_CAPABILITIES, kInteger}},
};

// How an operation on cursors shows in the cursor attributes, SQL_POS_OPERATIONS and
// SQL_LOCK_TYPES.
struct OperationBits {
  Operation operation;
  uint32_t attribute, position = 0, lock = 0;
};
constexpr OperationBits kOperationBits[] = {
    {Operation::kUpdate, SQL_CA1_POS_UPDATE, SQL_POS_UPDATE},
    {Operation::kDelete, SQL_CA1_POS_DELETE, SQL_POS_DELETE},
    {Operation::kRefresh, SQL_CA1_POS_REFRESH, SQL_POS_REFRESH},
    {Operation::kPosition, SQL_CA1_POS_POSITION, SQL_POS_POSITION},
    {Operation::kAdd, SQL_CA1_BULK_ADD, SQL_POS_ADD},
    {Operation::kBookmarks, SQL_CA1_BOOKMARK},
    {Operation::kLockNoChange, SQL_CA1_LOCK_NO_CHANGE, 0, SQL_LCK_NO_CHANGE},
    {Operation::kLockExclusive, SQL_CA1_LOCK_EXCLUSIVE, 0, SQL_LCK_EXCLUSIVE},
    {Operation::kUnlock, SQL_CA1_LOCK_UNLOCK, 0, SQL_LCK_UNLOCK},
};

uint32_t bitsOf(uint16_t operations, uint32_t OperationBits::*column) {
  uint32_t bits = 0;
  for (const OperationBits& row : kOperationBits) {
    if (operations & row.operation) bits |= row.*column;
  }
  return bits;
}

// What any scrollable cursor can do.
CursorCapabilities scrollableOf(const BaseConnection& connection) {
  CursorCapabilities all;
  for (SQLULEN type : {SQL_CURSOR_STATIC, SQL_CURSOR_KEYSET_DRIVEN, SQL_CURSOR_DYNAMIC}) {
    all.native |= connection.cursorCapabilities(type).native;
    all.emulated |= connection.cursorCapabilities(type).emulated;
  }
  return all;
}

const InfoRow* findRow(std::span<const InfoRow> table, SQLUSMALLINT type) {
  const auto row = std::ranges::find(table, type, &InfoRow::type);
  return row == table.end() ? nullptr : &*row;
}

bool answer(InfoValue& value, InfoKind kind, uint32_t number, std::u16string_view text = {}) {
  value = {kind, number, std::u16string(text)};
  return true;
}

}  // namespace

std::optional<uint32_t> BaseConnection::infoNumber(SQLUSMALLINT type) {
  InfoValue value;
  return getInfoValue(type, value) ? std::optional(value.number) : std::nullopt;
}

std::optional<char16_t> BaseConnection::infoCharacter(SQLUSMALLINT type) {
  InfoValue value;
  return getInfoValue(type, value) ? std::optional(value.text[0]) : std::nullopt;
}

bool BaseConnection::getInfoValue(SQLUSMALLINT type, InfoValue& value) {
  for (const auto& [related, missing, fixed] : kDependents) {
    if (fixed.type != type) continue;
    if (type == SQL_DATABASE_NAME && !uses(Workaround::kEmptyCatalogName)) break;
    if (!getInfoValue(related, value)) return false;
    if (missing ? value.text.starts_with(missing) : value.number == 0) {
      return answer(value, fixed.kind, fixed.number, fixed.text);
    }
  }

  switch (type) {
    case kInfoThreadCapability:
      return answer(value, kSmallInt, static_cast<uint32_t>(threadCapability.load()));
    case kInfoThreadCapabilities: return answer(value, kInteger, kAllThreadCapabilities);
    case SQL_CATALOG_NAME: return answer(value, kText, 0, u"Y");
    case SQL_DATA_SOURCE_NAME: return answer(value, kText, 0, dataSourceName);
    case SQL_LOCK_TYPES:
    case SQL_POS_OPERATIONS: {
      const CursorCapabilities scrollable = scrollableOf(*this);
      uint16_t operations = scrollable.native | scrollable.emulated;
      if (cursors_[SQL_CURSOR_FORWARD_ONLY].offers(Operation::kAdd)) operations |= Operation::kAdd;
      const auto column = type == SQL_LOCK_TYPES ? &OperationBits::lock : &OperationBits::position;
      return answer(value, kInteger, bitsOf(operations, column));
    }
  }

  if (!lookUpInfo(type, value)) return false;
  switch (type) {
    case SQL_MAX_CATALOG_NAME_LEN:
      if (uses(Workaround::kHideCatalogs)) value.number = 0;
      break;
    case SQL_MAX_DRIVER_CONNECTIONS:
      if (uses(Workaround::kSingleConnection) && value.number == 0) value.number = 1;
      break;
    case SQL_SCROLL_OPTIONS:
      if (staticCursorEmulation) value.number |= SQL_SO_STATIC;
      break;
    case SQL_CURSOR_COMMIT_BEHAVIOR:
    case SQL_CURSOR_ROLLBACK_BEHAVIOR:
      if (enlistment_->kind() != Enlistment::kNone) value.number = SQL_CB_DELETE;
      break;
  }
  return true;
}

bool BaseConnection::lookUpInfo(SQLUSMALLINT type, InfoValue& value) {
  constexpr uint32_t kLongQualifierLength = 254;
  if (driverAnswersAllInfo) return driverGetInfo(type, value);
  if (type == SQL_MAX_CATALOG_NAME_LEN && settings.useLongQualifiers) {
    return answer(value, kSmallInt, kLongQualifierLength);
  }
  const InfoRow* row = nullptr;
  for (const std::span<const InfoRow> table : infoTables) {
    if (!row) row = findRow(table, type);
  }
  if (!row && type == SQL_SCROLL_CONCURRENCY && (positionedUpdate || positionedDelete)) {
    return answer(value, kInteger, SQL_SCCO_READ_ONLY | SQL_SCCO_LOCK);
  }
  if (!row) row = findRow(kDefaults, type);
  if (row && row->kind == kAskDriver) return driverGetInfo(type, value);
  if (row && row->kind == kMessage) return answer(value, kText, 0, messageText(row->number));
  if (row) return answer(value, row->kind, row->number, row->text);

  switch (type) {
    case SQL_DATABASE_NAME: return answer(value, kText, 0, currentCatalog);
    case SQL_USER_NAME: return answer(value, kText, 0, userId.value_or(u""));
    case SQL_MAX_USER_NAME_LEN: return getInfoValue(SQL_MAX_SCHEMA_NAME_LEN, value);
    default: return postFailure(SqlState::kHYC00);
  }
}

// Only the application sees these changes. The framework goes by what the driver can really do, or
// it would take its own emulations for the driver's.
void BaseConnection::adjustInfoForApplication(SQLUSMALLINT type, InfoValue& value) const {
  const bool emulatedBookmarks = scrollableOf(*this).emulates(Operation::kBookmarks);
  const auto addEmulated = [&](SQLULEN cursorType, uint16_t shown = UINT16_MAX) {
    value.number |= bitsOf(cursors_[cursorType].emulated & shown, &OperationBits::attribute);
  };
  switch (type) {
    case SQL_MAX_DRIVER_CONNECTIONS:
      if (value.number != 1) break;
      if (uses(Workaround::kHideConnectionLimit) || uses(Workaround::kSingleConnection))
        value.number = 0;
      break;
    case SQL_MAX_CONCURRENT_ACTIVITIES:
      if (uses(Workaround2::kHideStatementLimit)) value.number = 0;
      break;
    case SQL_FETCH_DIRECTION:
      if (emulatedBookmarks) value.number |= SQL_FD_FETCH_BOOKMARK;
      if (staticCursorEmulation) {
        value.number |= SQL_FD_FETCH_FIRST | SQL_FD_FETCH_LAST | SQL_FD_FETCH_PRIOR |
                        SQL_FD_FETCH_ABSOLUTE | SQL_FD_FETCH_RELATIVE;
      }
      break;
    case SQL_CURSOR_COMMIT_BEHAVIOR:
    case SQL_CURSOR_ROLLBACK_BEHAVIOR:
      if (value.number == SQL_CB_DELETE && uses(Workaround::kReprepareAfterCommit))
        value.number = SQL_CB_CLOSE;
      break;
    case SQL_MULT_RESULT_SETS:
      if (uses(Workaround2::kHideMultipleResults)) value.text = u"N";
      break;
    case SQL_BOOKMARK_PERSISTENCE:
      if (emulatedBookmarks) value.number = SQL_BP_UPDATE | SQL_BP_SCROLL;
      break;
    case SQL_DYNAMIC_CURSOR_ATTRIBUTES1: addEmulated(SQL_CURSOR_DYNAMIC); break;
    case SQL_KEYSET_CURSOR_ATTRIBUTES1: addEmulated(SQL_CURSOR_KEYSET_DRIVEN); break;
    case SQL_FORWARD_ONLY_CURSOR_ATTRIBUTES1:
      addEmulated(SQL_CURSOR_FORWARD_ONLY, Operation::kAdd);
      break;
    case SQL_STATIC_CURSOR_ATTRIBUTES1:
      addEmulated(SQL_CURSOR_STATIC);
      if (cursors_[SQL_CURSOR_STATIC].rowCache) {
        value.number |= SQL_CA1_NEXT | SQL_CA1_ABSOLUTE | SQL_CA1_RELATIVE |
                        SQL_CA1_POSITIONED_UPDATE | SQL_CA1_POSITIONED_DELETE |
                        SQL_CA1_SELECT_FOR_UPDATE;
      }
      break;
    case SQL_STATIC_CURSOR_ATTRIBUTES2:
      if (cursors_[SQL_CURSOR_STATIC].rowCache) {
        value.number |= SQL_CA2_READ_ONLY_CONCURRENCY | SQL_CA2_OPT_VALUES_CONCURRENCY |
                        SQL_CA2_CRC_EXACT | SQL_CA2_SIMULATE_TRY_UNIQUE;
      }
      break;
  }
}

ReturnCode BaseConnection::getInfo(SQLUSMALLINT type, BaseOutString output) {
  const auto give = [&] {
    InfoValue value;
    if (type == SQL_DRIVER_NAME) {
      answer(value, kText, 0, getDriverName());
    } else if (type == SQL_IDENTIFIER_QUOTE_CHAR && uses(Workaround2::kBackquoteIdentifiers)) {
      answer(value, kText, 0, u"`");
    } else if (!getInfoValue(type == kInfoKeywords    ? SQL_KEYWORDS
                             : type == kInfoFileUsage ? SQL_FILE_USAGE
                                                      : type,
                             value)) {
      return false;
    }
    adjustInfoForApplication(type, value);

    const auto giveNumber = [&](auto number) {
      storeValue(output.buffer, number);
      output.setLength(sizeof number);
      return true;
    };
    if (value.kind == kSmallInt) return giveNumber(static_cast<SQLUSMALLINT>(value.number));
    if (value.kind == kInteger) return giveNumber(static_cast<SQLUINTEGER>(value.number));

    // For a narrow application the driver manager converts the texts of the types that it knows.
    // Those of the driver's own types must be narrowed here.
    const bool ownType =
        type >= kInfoKeywords && (type < SQL_XOPEN_CLI_YEAR || type > SQL_COLLATION_SEQ);
    if (ownType && attributes.narrowResultTypes) output.codePage = encodings.textArguments();
    output.setTextBytes(value.text);
    return true;
  };

  // unixODBC asks for these inside a connection's first SQLEndTran, whose caller then reads the
  // warnings.
  if (type == SQL_CURSOR_COMMIT_BEHAVIOR || type == SQL_CURSOR_ROLLBACK_BEHAVIOR) {
    const HandleLock held = lock();
    if (diagnostics.function() == SQL_API_SQLTRANSACT && !diagnostics.empty())
      return succeeded(diagnostics.resume(SQL_API_SQLTRANSACT, give)) ? ReturnCode::kSuccess
                                                                      : ReturnCode::kError;
  }
  return call(SQL_API_SQLGETINFO, give);
}

}  // namespace odbc
