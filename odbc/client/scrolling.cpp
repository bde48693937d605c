// Static and keyset-driven cursors. In a spool, a row is its values one after another, each a
// length of four bytes (-1 for NULL) and the bytes as they travelled, padded so that wide text
// stays aligned.
#include "odbc/client/keyset_queries.h"
#include "odbc/client/statement.h"

namespace odbc::client {
namespace {

constexpr int32_t kKeyStandsAlone = 1;

}  // namespace

bool CorvantisStatement::saveRow(RowSpool& spool, uint64_t index) {
  scratch_.clear();
  for (const Column& column : columns_) {
    const bool staysAtService = column.isLong && rows_ == Rows::kKeyset;
    const int32_t length =
        staysAtService || column.value.indicator < 0 ? kNullIndicator : column.value.length;
    scratch_.append(reinterpret_cast<const char*>(&length), sizeof length);
    if (length > 0)
      scratch_.append(static_cast<const char*>(column.value.data), length).append(length & 1, '\0');
  }
  return spool.write(index, scratch_);
}

bool CorvantisStatement::restoreRow(RowSpool& spool, uint64_t index, bool& found) {
  if (!spool.read(index, image_, found)) return false;
  if (!found) return true;
  const char* place = image_.data();
  for (Column& column : columns_) {
    const auto length = loadValue<int32_t>(place);
    CCValueView& value = column.value;
    value.data = place += sizeof length;
    value.indicator = std::min(length, 0);
    value.length = std::max(length, 0);
    place += value.length + value.length % 2;
  }
  return true;
}

// ---- Static cursors ----

bool CorvantisStatement::spoolRows() {
  if (owner_.switches.disableStaticCursor) {
    lowerCursorType(SQL_CURSOR_FORWARD_ONLY, kCursorChanged);
    return true;
  }
  if (attributes.cursorType != SQL_CURSOR_STATIC)
    lowerCursorType(SQL_CURSOR_STATIC, kKeysetBecameStatic);

  spool_.clear();
  const size_t limit = std::min<int64_t>(owner_.switches.staticCursorLongColBytes, INT32_MAX);
  cutColumns.clear();
  for (bool endOfData = false;;) {
    if (!fetchRowset(endOfData)) return false;
    if (endOfData) break;
    for (size_t number = 1; hasLongColumns_ && number <= columns_.size(); ++number) {
      bool wasCut = false;
      if (columns_[number - 1].isLong && !loadLongValue(number, limit, wasCut)) return false;
      if (wasCut) cutColumns.insert(number);
    }
    if (!saveRow(spool_, spool_.count())) return false;
  }
  // The service's cursor stays open: further results may follow this one.
  rows_ = Rows::kStatic;
  cursorRowCount = rowCount_ = spool_.count();
  if (!cutColumns.empty()) basePostWarning(SqlState::k01000, kLongValueCut);
  return true;
}

bool CorvantisStatement::mayHoldPart(SQLUSMALLINT number) const {
  // What was there of a character that was cut went with the rest.
  constexpr int64_t kMostLost = 3;
  return cutColumns.contains(number) &&
         columns_[number - 1].value.length + kMostLost >= owner_.switches.staticCursorLongColBytes;
}

// ---- Keyset-driven cursors ----

// Leaves `rows_` as it is, and the cursor static, when the query cannot have a keyset.
bool CorvantisStatement::openKeyset() {
  if (!described && !describeResult()) return false;
  if (resultColumnCount() == 0) return true;
  const ServerInformation& server = owner_.server;
  const auto queries = keysetQueriesOf(sql, utf8ToUtf16(server.text(kRSRVC_PID_KEYSETNAME)),
                                       server.number(kRSRVC_PID_KEYSETOPTIONS) & kKeyStandsAlone);
  bool wasRefused = !queries;
  std::string text;
  if (queries && !(owner_.toDataSourceText(queries->keyQuery, text) && spoolKeys(text, wasRefused)))
    return false;
  if (wasRefused) {
    lowerCursorType(SQL_CURSOR_STATIC, kKeysetBecameStatic);
    return true;
  }

  if (!releaseParameterData(false) || !owner_.toDataSourceText(queries->rowQuery, text) ||
      !requestCancellable([&] { return CQAssociate(cursor_, text); }))
    return false;
  if (!defineColumns()) return false;
  rows_ = Rows::kKeyset;
  cursorRowCount = rowCount_ = spool_.count();
  return true;
}

bool CorvantisStatement::spoolKeys(const std::string& keyQuery, bool& wasRefused) {
  const int32_t keySize = owner_.server.number(kRSRVC_PID_KEYSETSIZE);
  CCValueView key;
  CCVariableDescription variable{.ordinal = 1,
                                 .type = ValueType::Binary,
                                 .length = keySize,
                                 .view = &key,
                                 .sqlType = kKeysetSqlType};
  const auto spool = [&] {
    const size_t watermark = currentDiagnostics().size();
    if (!requestCancellable([&] { return CQExecDirect(cursor_, keyQuery, {}, nullptr); })) {
      // What is wrong with the application's own query will show when that is run.
      wasRefused = !cancelRequested && !currentDiagnostics().hasStateSince(watermark, u"HYT00");
      if (wasRefused) currentDiagnostics().truncate(watermark);
      return wasRefused;
    }
    for (uint32_t rows;;) {
      if (!requestCancellable([&] { return CQFetch(cursor_, FetchMode::Block, &rows); }))
        return false;
      if (rows == 0) return true;
      if ((wasRefused = key.indicator < 0 || key.length > static_cast<uint32_t>(keySize)))
        return true;
      if (!spool_.write(spool_.count(), {static_cast<const char*>(key.data), key.length}))
        return false;
    }
  };
  spool_.clear();
  rowset_.clear();
  prepared_ = Prepared::kKeysetQuery;
  if (!freeColumns()) return false;
  columnsDefined_ = true;
  const bool spooled = request([&] {
                         return CQExtendedDefine(cursor_, {&variable, 1});
                       }) &&
                       succeeded(guarded(spool));
  return freeColumns() && spooled;
}

bool CorvantisStatement::readRowByKey(SQLLEN row, SQLUSMALLINT& status) {
  bool found = false;
  if (!spool_.read(row - 1, scratch_, found)) return false;
  // The identifier is the only parameter now, and goes whenever the application resets its own.
  if (bindings_.empty()) {
    const int32_t keySize = owner_.server.number(kRSRVC_PID_KEYSETSIZE);
    bindings_.push_back({{ValueType::Binary, keySize}, kKeysetSqlType, VariableKind::Input});
    bindings_[0].reserve(1, keySize);
  }
  Binding& key = bindings_[0];
  key.lengths[0] = scratch_.copy(key.data.data(), key.elementSize);
  key.indicators[0] = 0;

  uint32_t rows = 0;
  // The execution is deferred, so that it and the fetch travel in one packet.
  if (!defineParameters() || !request([&] { return CQExec(cursor_, {}, nullptr, true); }) ||
      !requestCancellable([&] { return CQFetch(cursor_, FetchMode::Single, &rows); }))
    return false;
  if (rows == 0) status = SQL_ROW_DELETED;
  return true;
}

// ---- Moving ----

bool CorvantisStatement::beforeFetch(SQLSMALLINT, SQLLEN) {
  rowset_.clear();
  return true;
}

// Within a rowset, a row of a keyset keeps the values that the application saw: a change is made
// only where the table still has them.
bool CorvantisStatement::fetchRowAt(SQLLEN row, SQLUSMALLINT& status, bool) {
  if (row < 1 || static_cast<uint64_t>(row) > spool_.count()) {
    status = SQL_ROW_NOROW;
    return true;
  }
  bool found = false;
  if (rows_ == Rows::kStatic) return restoreRow(spool_, row - 1, found);
  const bool isInRowset = row >= rowsetStart;
  if (!isRefreshing() && isInRowset && !restoreRow(rowset_, row - rowsetStart, found)) return false;
  if (found && !hasLongColumns_) return true;
  // Long values are only at the service, and of the row that it stands on.
  if (!readRowByKey(row, status)) return false;
  if (status == SQL_ROW_DELETED || !isInRowset) return true;
  return found ? restoreRow(rowset_, row - rowsetStart, found)
               : saveRow(rowset_, row - rowsetStart);
}

bool CorvantisStatement::countRows(SQLLEN& count) {
  count = spool_.count();
  return true;
}

}  // namespace odbc::client
