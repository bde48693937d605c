// Ordering diagnostics, wording them and serving them to SQLGetDiagRec and SQLGetDiagField.
#include "odbc/framework/diagnostics.h"

#include <algorithm>
#include <exception>
#include <new>

#include "odbc/framework/connection/connection.h"
#include "platform/text.h"

namespace odbc {
namespace {

// Collects what an ODBC function has to report, brings it into order and hands it out by number.
// While the function runs, newError tags new records with the list's current row and column. At
// its end conclude settles the return code and sorts the records. getDiagRec and getDiagField then
// find a record through recordAt, its state through stateOf and its text through
// messageWithPrefix. The connection is null in the list of an environment, so the names of driver
// and database are asked for only after a check.
constexpr std::u16string_view kVendorPrefix = u"[QRM DORV][ODBC ";
constexpr MessageId kPrefixNameMessage = 20112;
constexpr MessageId kDisplayNameMessage = 20101;
constexpr size_t kStateLength = 5;
// The texts of these ranges are not in the catalogue: the driver's hook gives them.
constexpr std::pair<MessageId, MessageId> kMessagesOfDriver[] = {{1200, 1499}, {3800, 4099}};

struct DynamicFunction {
  SQLINTEGER code;
  std::u16string_view text;
};
// A code without an entry, such as SQL_DIAG_UNKNOWN_STATEMENT, reads as an empty text.
constexpr DynamicFunction kDynamicFunctions[] = {
    {SQL_DIAG_CALL, u"CALL"},
    {SQL_DIAG_ALTER_TABLE, u"ALTER TABLE"},
    {SQL_DIAG_CREATE_TABLE, u"CREATE TABLE"},
    {SQL_DIAG_CREATE_INDEX, u"CREATE INDEX"},
    {SQL_DIAG_CREATE_VIEW, u"CREATE VIEW"},
    {SQL_DIAG_DYNAMIC_DELETE_CURSOR, u"DYNAMIC DELETE CURSOR"},
    {SQL_DIAG_DELETE_WHERE, u"DELETE WHERE"},
    {SQL_DIAG_DROP_TABLE, u"DROP TABLE"},
    {SQL_DIAG_DROP_INDEX, u"DROP INDEX"},
    {SQL_DIAG_DROP_VIEW, u"DROP VIEW"},
    {SQL_DIAG_GRANT, u"GRANT"},
    {SQL_DIAG_INSERT, u"INSERT"},
    {SQL_DIAG_REVOKE, u"REVOKE"},
    {SQL_DIAG_SELECT_CURSOR, u"SELECT CURSOR"},
    {SQL_DIAG_DYNAMIC_UPDATE_CURSOR, u"DYNAMIC UPDATE CURSOR"},
    {SQL_DIAG_UPDATE_WHERE, u"UPDATE WHERE"},
};

// Pairs of an ODBC 3 state and its ODBC 2 form. They are tried before the prefix rules, so HY024
// becomes S1009 and not S1024.
constexpr std::pair<std::u16string_view, std::u16string_view> kOdbc2States[] = {
    {u"01S07", u"01004"}, {u"42000", u"37000"}, {u"07002", u"S1002"}, {u"07005", u"24000"},
    {u"07008", u"S1000"}, {u"22007", u"22008"}, {u"22018", u"22005"}, {u"HY007", u"S1010"},
    {u"HY020", u"S1011"}, {u"HY018", u"70100"}, {u"HY024", u"S1009"},
};

// The order of the records of one row: a lost connection, then the marker "error in row", which
// announces those after it, then the data source's errors, the driver manager's, and the warnings.
int rankOf(std::u16string_view state) {
  // These two states must be tested before their classes, which would rank 08S01 as 2 and 01S01 as
  // 4.
  if (state == u"08S01") return 0;
  if (state == u"01S01") return 1;
  const std::u16string_view stateClass = state.substr(0, 2);
  // The classes compare as text, with digits before letters: 42 and HY fall inside the range, 01
  // below it and IM above.
  if (stateClass >= u"03" && stateClass <= u"HZ") return 2;
  return stateClass == u"IM" ? 3 : 4;
}

// The shared records of the base library have no row and no column.
const BaseError* ownRecord(const KvError& record) {
  return dynamic_cast<const BaseError*>(&record);
}

KvError& postText(Severity severity, SqlState state, int64_t nativeCode, std::u16string_view text,
                  std::u16string_view stateText, bool fromDataSource) {
  KvError& record = kvPostText(severity, state, nativeCode, text);
  // The posted record can be a shared one, which must not take on the state and origin of a single
  // error. The cast passes it by.
  if (auto* kept = dynamic_cast<BaseError*>(&record)) {
    // A text of another length is ignored, and stateOf goes by the record's `state`.
    if (stateText.size() == kStateLength) stateText.copy(kept->stateText, kStateLength);
    kept->fromDataSource = fromDataSource;
  }
  return record;
}

}  // namespace

int BaseError::compare(const KvError& other) const {
  // The cast holds because the records that newError makes for this list are of this type.
  const SQLLEN otherRow = static_cast<const BaseError&>(other).rowNumber;
  // SQL_NO_ROW_NUMBER is -1, so records that belong to no row come before those of row 1.
  if (rowNumber != otherRow) return rowNumber < otherRow ? -1 : 1;
  return rankOf(stateOf(*this)) - rankOf(stateOf(other));
}

// The state text of the data source goes first, then the state given in code, then a general one.
// The view can point into the record and must not outlive it.
std::u16string_view stateOf(const KvError& record) {
  if (record.stateText[0]) return record.stateText;
  if (record.state != SqlState::kNone) return kvSqlStateText(record.state);
  return record.isOutOfMemory() ? u"HY001" : u"HY000";
}

std::u16string mapToOdbc2State(std::u16string_view state, SQLUSMALLINT function) {
  for (const auto& [current, old] : kOdbc2States) {
    if (state == current) return std::u16string(old);
  }
  if (state == u"07009") {
    // The ODBC 2 form of 07009 depends on the function that reported it. For a function not listed
    // here it stays 07009, since neither prefix below matches.
    switch (function) {
      case SQL_API_SQLBINDPARAMETER:
      case SQL_API_SQLDESCRIBEPARAM: return u"S1093";
      case SQL_API_SQLBINDCOL:
      case SQL_API_SQLCOLATTRIBUTE:
      case SQL_API_SQLFETCH:
      case SQL_API_SQLGETDATA:
      case SQL_API_SQLFETCHSCROLL: return u"S1002";
    }
  }
  std::u16string mapped(state);
  // Both replacements keep the length of five: HY010 gives S1010, and 42S22 gives S0022.
  if (state.starts_with(u"HY")) mapped.replace(0, 2, u"S1");
  if (state.starts_with(u"42S")) mapped.replace(0, 3, u"S00");
  return mapped;
}

KvError& basePostErrorText(SqlState state, int64_t nativeCode, std::u16string_view text,
                           std::u16string_view stateText, bool fromDataSource) {
  return postText(Severity::kError, state, nativeCode, text, stateText, fromDataSource);
}

KvError& basePostWarningText(SqlState state, int64_t nativeCode, std::u16string_view text,
                             std::u16string_view stateText, bool fromDataSource) {
  return postText(Severity::kWarning, state, nativeCode, text, stateText, fromDataSource);
}

void postCurrentException() noexcept {
  try {
    // Throws the exception in flight again to tell its type. This must run inside a catch block,
    // as in `guarded`; elsewhere a bare throw ends the process.
    throw;
  } catch (const std::bad_alloc&) {
    kvOutOfMemory();
  } catch (const std::exception& exception) {
    basePostError(SqlState::kHY000).appendText(u" ").appendText(exception.what());
  } catch (...) {
    basePostError(SqlState::kHY000);
  }
}

// `resume` calls this while the list is still the thread's current one, so the HY000 posted here
// lands in it. Row and column are reset by then, and that record belongs to no row.
ReturnCode BaseErrorList::conclude(ReturnCode result) noexcept {
  // The function will go on later and may add to its records, so they are not sorted or completed
  // yet.
  if (result == ReturnCode::kStillExecuting) return result;
  if (result == ReturnCode::kError && !hasError() && !outOfMemoryPending)
    basePostError(SqlState::kHY000);
  sort();
  // Only a plain success changes. SQL_NO_DATA, for one, stays what it is even with records.
  return result == ReturnCode::kSuccess ? ReturnCode::kSuccessWithInfo : result;
}

// `first` is an index from 0, not a record number. As conclude sorts the list, an index noted
// while the function runs means nothing afterwards.
void BaseErrorList::demoteSince(size_t first) {
  for (size_t i = first; i < size(); ++i) at(i)->severity = Severity::kWarning;
}

bool BaseErrorList::hasStateSince(size_t first, std::u16string_view state) const {
  for (size_t i = first; i < size(); ++i) {
    // Going through stateOf lets a state text from the data source count as well.
    if (stateOf(*at(i)) == state) return true;
  }
  return false;
}

std::unique_ptr<KvError> BaseErrorList::newError(MessageId id, std::u16string_view text,
                                                 Severity severity, SqlState state,
                                                 int64_t nativeCode) {
  auto record = std::make_unique<BaseError>(id, text, severity, state, nativeCode);
  // `resume` resets both tags after the body, so they do not carry over to the next function.
  record->rowNumber = rowNumber;
  record->columnNumber = columnNumber;
  return record;
}

std::u16string BaseErrorList::messageText(MessageId id) {
  // Both ends belong to a range: 1499 is the driver's, 1500 is not. Without a connection there is
  // no hook to ask, and the catalogue is used for those numbers too.
  const bool ofDriver = std::ranges::any_of(kMessagesOfDriver, [id](const auto& range) {
    return id >= range.first && id <= range.second;
  });
  return ofDriver && connection() ? connection()->messageText(id) : kvLookupMessage(id);
}

const KvError* BaseErrorList::recordAt(int number) {
  // That memory ran out is only a flag, since no record could be made. It is served as the first.
  if (outOfMemoryPending && number-- == 1) return &outOfMemoryError();
  // With the flag set, `number` is already one lower, and record 2 lies at index 0. Without it
  // `number` is untouched, and record 1 lies there.
  return number < 1 ? nullptr : at(number - 1);
}

std::u16string BaseErrorList::driverName() const {
  // Needs a connection. A driver without a name for the prefix is called by its display name.
  const std::u16string name = connection()->messageText(kPrefixNameMessage);
  return name.empty() ? connection()->messageText(kDisplayNameMessage) : name;
}

// ODBC wants a message to say where it comes from: "[vendor][ODBC NAME driver]text". One with a
// native code also gets "[DBMS]", unless the data source has worded it and so named itself.
std::u16string BaseErrorList::messageWithPrefix(const KvError& record) const {
  // A record without text gets no prefix either, so the application reads an empty message.
  if (record.getText().empty()) return {};
  std::u16string text(kVendorPrefix);
  if (connection()) text += driverName() + u" driver";
  text += u']';
  const BaseError* own = ownRecord(record);
  // For native code 4711, a driver named Test and a DBMS named Memory, this gives "[QRM DORV][ODBC
  // Test driver][Memory]" before the text. With native code 0 the last bracket is left out.
  if (connection() && record.nativeCode != 0 && !(own && own->fromDataSource)) {
    text += u'[' + (connection()->dbmsName.empty() ? driverName() : connection()->dbmsName) + u']';
  }
  return text += record.getText();
}

ReturnCode BaseErrorList::concludeMessage(bool cut) const {
  // The workaround changes the return code alone; the text is cut all the same.
  const bool quiet = connection() && connection()->uses(Workaround::kQuietMessageTruncation);
  return cut && !quiet ? ReturnCode::kSuccessWithInfo : ReturnCode::kSuccess;
}

ReturnCode BaseErrorList::getDiagRec(SQLSMALLINT number, BaseOutString state,
                                     SQLINTEGER* nativeCode, BaseOutString text, bool odbc2) {
  if (number < 1) return ReturnCode::kError;
  const KvError* record = recordAt(number);
  if (!record) return ReturnCode::kNoData;
  const std::u16string_view own = stateOf(*record);
  state.copyText(odbc2 ? mapToOdbc2State(own, function_) : own);
  // A record with neither a native code nor a state shows its message number in place of a zero.
  const bool unclassified = record->nativeCode == 0 && record->state == SqlState::kNone;
  storeValue<SQLINTEGER>(nativeCode, unclassified ? record->messageId : record->nativeCode);
  return concludeMessage(text.copyText(messageWithPrefix(*record)));
}

ReturnCode BaseErrorList::getDiagField(SQLSMALLINT number, SQLSMALLINT field, BaseOutString value,
                                       bool odbc2) {
  // The type of the answer decides how many bytes are written and reported. Each case must
  // therefore pass the type that ODBC sets for its field: SQLLEN for row counts and the row
  // number, SQLINTEGER for the other numbers.
  const auto giveNumber = [&](auto answer) -> ReturnCode {
    storeValue(value.buffer, answer);
    value.setLength(sizeof answer);
    return ReturnCode::kSuccess;
  };
  // The answer may view a temporary string of the caller, so it is copied before this returns.
  // Lengths are in bytes here, unlike in getDiagRec.
  const auto giveText = [&](std::u16string_view answer) -> ReturnCode {
    value.copyTextBytes(answer);
    return ReturnCode::kSuccess;
  };

  if (number == 0) {
    switch (field) {
      // Memory running out counts as one record, in step with recordAt.
      case SQL_DIAG_NUMBER: return giveNumber(static_cast<SQLINTEGER>(size() + outOfMemoryPending));
      case SQL_DIAG_ROW_COUNT: return giveNumber(rowCount);
      case SQL_DIAG_CURSOR_ROW_COUNT: return giveNumber(cursorRowCount);
      case SQL_DIAG_DYNAMIC_FUNCTION_CODE: return giveNumber(dynamicFunctionCode);
      case SQL_DIAG_DYNAMIC_FUNCTION:
        for (const DynamicFunction& function : kDynamicFunctions) {
          if (function.code == dynamicFunctionCode) return giveText(function.text);
        }
        return giveText(u"");
      default: return ReturnCode::kError;
    }
  }

  // A negative number also comes here and gives SQL_NO_DATA, where getDiagRec answers SQL_ERROR.
  const KvError* record = recordAt(number);
  if (!record) return ReturnCode::kNoData;
  const BaseError* own = ownRecord(*record);
  const std::u16string_view state = stateOf(*record);
  switch (field) {
    case SQL_DIAG_SQLSTATE: return giveText(odbc2 ? mapToOdbc2State(state, function_) : state);
    case SQL_DIAG_NATIVE: return giveNumber(static_cast<SQLINTEGER>(record->nativeCode));
    case SQL_DIAG_MESSAGE_TEXT:
      return concludeMessage(value.copyTextBytes(messageWithPrefix(*record)));
    case SQL_DIAG_CLASS_ORIGIN:
      if (!state.starts_with(u"IM")) return giveText(u"ISO 9075");
      return giveText(odbc2 && connection() ? u"ODBC 2.0" : u"ODBC 3.0");
    case SQL_DIAG_SUBCLASS_ORIGIN: return giveText(u"ISO 9075");
    case SQL_DIAG_CONNECTION_NAME:
      return giveText(connection() ? u"Brightmoss ODBC " + driverName() + u" driver" : u"");
    case SQL_DIAG_SERVER_NAME:
      if (!connection()) return giveText(u"");
      return giveText(connection()->dataSourceName.empty() ? u"Default"
                                                           : connection()->dataSourceName);
    case SQL_DIAG_ROW_NUMBER: return giveNumber(own ? own->rowNumber : SQLLEN{SQL_NO_ROW_NUMBER});
    case SQL_DIAG_COLUMN_NUMBER: return giveNumber(own ? own->columnNumber : SQL_NO_COLUMN_NUMBER);
    default: return ReturnCode::kError;
  }
}

}  // namespace odbc
