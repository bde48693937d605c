// Filling the row cache from a forward-only result, and reading columns from it.
#include "odbc/framework/cursors/row_cache.h"

#include "odbc/framework/conversion/parameters.h"
#include "odbc/framework/statement/statement.h"
#include "platform/text.h"

namespace odbc {
namespace {

// How much of a value to keep: at most `limit` bytes, and no part of a character.
size_t keptLength(const std::string& value, SQLSMALLINT cType, size_t limit) {
  if (value.size() <= limit) return value.size();
  if (cType == SQL_C_CHAR) return platform::cutText(value, limit).size();
  if (cType != SQL_C_WCHAR) return limit;
  limit -= limit % 2;
  // The limit is even by now, and the unit that starts there is the first to be dropped. If that
  // is the second half of a surrogate pair, the first half goes too: a limit of 7 becomes 6, and 4
  // if bytes 6 and 7 hold a trail surrogate.
  return limit - 2 * platform::isTrailSurrogate(loadValue<char16_t>(&value[limit]));
}

bool cacheColumn(BaseStatement& statement, SQLUSMALLINT column, RowCache& cache) {
  const BaseIRDRecord& record = statement.ird->record(column);
  const size_t limit = statement.connection.settings.staticCursorLongColumnBytes;
  const SQLSMALLINT cType = record.exactCType();
  const BaseValueKind kind = baseTransferKind(record.type, record.isUnsigned);
  // Only success drops the diagnostics posted from here on; an early return leaves them to explain
  // the failure.
  const size_t watermark = currentDiagnostics().size();
  std::optional<std::string> value;
  if (!statement.readWholeValue(column, cType, value, limit)) return false;

  bool truncated = false;
  // A decimal was read as a text, and is kept as a digit record.
  if (value && kind == BaseValueKind::kDigitRecord) {
    std::string digits(sizeof(BaseDigitRecord), 0);
    if (!baseConvertCToSql({}, {cType, value->data(), value->size()}, record.description(), kind,
                           digits))
      return false;
    value = std::move(digits);
  } else if (value) {
    // Must be noted before the resize, after which the excess length can no longer be seen.
    truncated = value->size() > limit;
    value->resize(keptLength(*value, cType, limit));
  }
  // A value that was cut is reported when the application reads it, not now.
  currentDiagnostics().truncate(watermark);
  return cache.append(value, kind, truncated);
}

}  // namespace

bool RowCache::append(const std::optional<std::string>& value, BaseValueKind kind, bool truncated) {
  // The value will start at the present end of the bytes, so the offset is taken before they are
  // written. NULL gets an entry but no bytes, while an empty string has length 0.
  const Cell cell{bytes_.size(), value ? static_cast<int64_t>(value->size()) : SQL_NULL_DATA, kind,
                  truncated};
  return cells_.write(cellCount_++ * sizeof cell, &cell, sizeof cell) &&
         (!value || bytes_.write(cell.offset, value->data(), value->size()));
}

bool RowCache::moveTo(SQLLEN row) {
  // A refused move leaves the current row as it was.
  if (row < 1 || row > rows()) return false;
  row_ = row;
  return true;
}

bool RowCache::read(int column, Cell& cell) {
  // Rows and columns both count from 1: with 5 columns, row 3 and column 2 give entry 2 * 5 + 2 -
  // 1 = 11.
  if (!cells_.read(((row_ - 1) * columns_ + column - 1) * sizeof cell, &cell, sizeof cell))
    return false;
  // SQL_NULL_DATA is negative, so NULL leaves an empty value; only the cell's length tells it from
  // an empty string.
  value_.resize(std::max<int64_t>(cell.length, 0));
  return bytes_.read(cell.offset, value_.data(), value_.size());
}

bool BaseStatement::buildRowCache() {
  auto cache = std::make_shared<RowCache>(resultColumnCount());
  // The row limit is tested for the next row before it is fetched.
  for (bool end = false; !beyondMaxRows(cache->rows() + 1);) {
    if (cancelRequested) return postFailure(SqlState::kHY008);
    if (!runToEnd([&] { return fetchRowset(end); })) return false;
    if (end) break;
    for (int column = 1; column <= resultColumnCount(); ++column) {
      if (!cacheColumn(*this, column, *cache)) return false;
    }
  }
  lastRow_ = cursorRowCount = cache->rows();
  // Installed only when complete: a failure or a cancel above discards the partial cache and
  // leaves the statement's own untouched.
  rowCache_ = std::move(cache);
  forgetResolvedColumns();
  return true;
}

bool BaseStatement::getCachedColumnData(SQLUSMALLINT column, SQLSMALLINT cType,
                                        BaseOutString& output) {
  RowCache::Cell cell;
  if (!rowCache_->read(column, cell) ||
      !convertColumnValue(column, cType, output, rowCache_->value().data(), cell.length,
                          cell.kind)) {
    return false;
  }
  // While more of the value is to come the warning waits, so it accompanies the end of what was
  // kept.
  if (cell.truncated && !progress.more) {
    basePostWarning(SqlState::kHY000, message::kLongColumnCutInCache).addParam(column);
  }
  return true;
}

}  // namespace odbc
