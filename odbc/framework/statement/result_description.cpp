// What a result looks like. The driver fills the IRD when it prepares, when it executes or when the
// description is first needed; the functions here answer from it.
#include <algorithm>

#include "odbc/framework/cursors/column_sources.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

// The fields that SQLColAttribute answers as SQLGetDescField does.
constexpr SQLUSMALLINT kSharedFields[] = {
    SQL_DESC_DISPLAY_SIZE,     SQL_DESC_UNSIGNED,
    SQL_DESC_FIXED_PREC_SCALE, SQL_DESC_AUTO_UNIQUE_VALUE,
    SQL_DESC_CASE_SENSITIVE,   SQL_DESC_SEARCHABLE,
    SQL_DESC_TYPE_NAME,        SQL_DESC_TABLE_NAME,
    SQL_DESC_BASE_TABLE_NAME,  SQL_DESC_SCHEMA_NAME,
    SQL_DESC_CATALOG_NAME,     SQL_DESC_LABEL,
    SQL_DESC_BASE_COLUMN_NAME, SQL_DESC_LITERAL_PREFIX,
    SQL_DESC_LITERAL_SUFFIX,   SQL_DESC_LOCAL_TYPE_NAME,
    SQL_DESC_NUM_PREC_RADIX,   SQL_DESC_TYPE,
    SQL_DESC_LENGTH,           SQL_DESC_PRECISION,
    SQL_DESC_NULLABLE,         SQL_DESC_NAME,
    SQL_DESC_UNNAMED,          SQL_DESC_OCTET_LENGTH,
    SQL_DESC_ROW_IDENTIFYING,  SQL_DESC_COUNT,
};

// The three types follow each other in both numberings: a timestamp is 93 in ODBC 3, and 93 - 91 +
// 9 gives its old number, 11.
SQLSMALLINT typeForApplication(SQLSMALLINT type, bool odbc2) {
  return odbc2 && isDateTimeType(type) ? type - SQL_TYPE_DATE + SQL_DATE : type;
}

// ODBC counts a decimal as its digits, a sign and a point, so DECIMAL(10,2) takes 12 bytes. Where
// there is no sign, the bool takes one off and leaves 11.
SQLLEN transferLength(const BaseIRDRecord& record) {
  if (isLengthFieldType(record.type)) return record.length;
  const bool withoutSign =
      isDecimalType(record.type) && (record.isUnsigned || record.noSignPosition);
  return baseOctetLength(record.type, record.precision, record.scale, 0) - withoutSign;
}

// An empty answer means that the field isn't known here, and colAttribute then asks
// columnAttributeHook.
std::optional<FieldValue> columnAttribute(const BaseIRD& ird, int column, SQLUSMALLINT field) {
  const BaseIRDRecord& record = ird.record(column);
  switch (field) {
    case SQL_DESC_CONCISE_TYPE: return typeForApplication(record.type, ird.connection.odbc2());
    case SQL_COLUMN_LENGTH: return transferLength(record);
    case SQL_COLUMN_PRECISION: return static_cast<SQLLEN>(record.size());
    case SQL_COLUMN_SCALE:
    case SQL_DESC_SCALE: return record.decimalDigits();
    case SQL_DESC_UPDATABLE:
      // A column without a name, such as an expression, has nothing that could be updated.
      return record.effectiveName().empty() ? SQL_ATTR_READONLY : record.updatable;
  }
  if (std::ranges::count(kSharedFields, field)) return ird.readField(column, field);
  return std::nullopt;
}

}  // namespace

// The cached names belong to the old columns and must go with them, or baseColumnName would answer
// for the previous result.
void BaseStatement::resetResultColumns() {
  ird->setHighestRecord(0);
  described = false;
  baseColumnNames_.clear();
  forgetResolvedColumns();
}

// The names are worked out at the first request. The reference holds until resetResultColumns
// clears them, and a column outside the list throws.
const std::u16string& BaseStatement::baseColumnName(int column) {
  if (baseColumnNames_.empty()) baseColumnNames_ = baseColumnNames(sql, *ird);
  return baseColumnNames_.at(column);
}

void BaseStatement::setResultColumns(int count) {
  resetResultColumns();
  ird->setHighestRecord(count);
  // This must follow the reset, which clears the flag. A count of 0 is a description too: that of
  // a statement without a result.
  described = true;
}

// An INSERT, for one, is known to have no columns. For a query or an unrecognized text `described`
// stays as it was.
bool BaseStatement::describeResult() {
  using enum StatementType;
  if (sql.statementType != kSelect && sql.statementType != kOther && sql.statementType != kNone)
    setResultColumns(0);
  return true;
}

bool BaseStatement::describeOnDemand() {
  // An emulated positioned statement has no result, and the driver may not have seen it yet.
  if (described || isPositioned() || statementKind == StatementKind::kNone) return true;
  if (!describeResult()) return false;
  // While the driver is still working this returns true with nothing to read yet, so callers test
  // asyncPending before they touch the IRD.
  if (!asyncPending) completeColumnTypes();
  return true;
}

void BaseStatement::completeColumnTypes() {
  for (int column = 1; column <= resultColumnCount(); ++column) {
    BaseIRDRecord& record = ird->record(column);
    const SQLSMALLINT type = record.type;
    // The precision and scale of these differ from column to column, so the driver's values stay.
    // For the other types they follow from the type and its size.
    if (isDecimalType(type) || isIntervalType(type) || hasSeconds(type)) continue;
    // An unsigned BIGINT may have 20 digits, a signed one 19.
    const BigintSize bigint = record.isUnsigned ? BigintSize::kUnsigned : BigintSize::kSigned;
    record.precision =
        baseColumnSize(type, record.precision, bigint, connection.settings.reportBinaryPrecision);
    record.scale = 0;
  }
  describeBookmark();
}

void BaseStatement::describeBookmark() {
  // Record 0 is outside the loop over the columns and is filled only when the program has asked
  // for bookmarks.
  if (!attributes.useBookmarks) return;
  BaseIRDRecord& bookmark = ird->record(0);
  bookmark.setType(SQL_BIGINT);
  bookmark.length = bookmark.octetLength = sizeof(uint64_t);
  bookmark.precision = baseColumnSize(SQL_BIGINT, 0, BigintSize::kSigned, false);
}

bool BaseStatement::findResultColumn(SQLUSMALLINT column) {
  // Having no result at all is an error of its own and is tested first, as otherwise it would pass
  // for a wrong column number. Columns that were added for ORDER BY are not visible and are
  // refused.
  if (resultColumnCount() == 0) return postFailure(SqlState::k07005);
  return column <= visibleColumnCount() || postFailure(SqlState::k07009);
}

ReturnCode BaseStatement::numResultCols(SQLSMALLINT* count) {
  return callResumable(SQL_API_SQLNUMRESULTCOLS, [this, count] {
    // Without a place for the count there is no reason to make the driver describe anything.
    if (count && !describeOnDemand()) return false;
    if (!asyncPending) storeValue<SQLSMALLINT>(count, visibleColumnCount());
    return true;
  });
}

ReturnCode BaseStatement::describeCol(SQLUSMALLINT column, BaseOutString name, SQLSMALLINT* type,
                                      SQLULEN* size, SQLSMALLINT* decimalDigits,
                                      SQLSMALLINT* nullable) {
  return callResumable(SQL_API_SQLDESCRIBECOL, [=, this]() mutable {
    if (!describeOnDemand()) return false;
    if (asyncPending) return true;
    if (!findResultColumn(column)) return false;
    const BaseIRDRecord& record = ird->record(column);
    name.setText(record.effectiveName().empty()
                     ? std::get<std::u16string>(ird->readField(column, SQL_DESC_NAME))
                     : record.name);
    storeValue(type, typeForApplication(record.type, connection.odbc2()));
    const std::optional<SQLLEN> bytes =
        record.narrowSize(SQL_COLUMN_LENGTH, name, encodings.appMaxCharBytes);
    // A size in bytes for narrow text comes first, then the record's own size, and its precision
    // if that is 0.
    storeValue<SQLULEN>(size, bytes ? *bytes : record.size() ? record.size() : record.precision);
    storeValue(decimalDigits, record.decimalDigits());
    storeValue(nullable, record.nullable);
    return true;
  });
}

ReturnCode BaseStatement::colAttribute(SQLUSMALLINT column, SQLUSMALLINT field, BaseOutString text,
                                       SQLLEN* number) {
  // The count belongs to the whole result, so the column number is ignored: 9 is fine with three
  // columns. Both changes are made before the lambda copies its arguments.
  if (field == SQL_DESC_COUNT) column = 0;
  // ODBC 2 has no SQL_DESC_TYPE. Its number lies among those left to drivers there, and ours asks
  // whether the column identifies a row.
  if (field == SQL_DESC_TYPE && connection.odbc2()) field = SQL_DESC_ROW_IDENTIFYING;
  return callResumable(SQL_API_SQLCOLATTRIBUTE, [=, this]() mutable {
    if (!describeOnDemand()) return false;
    if (asyncPending) return true;
    if (!findResultColumn(column)) return false;
    std::optional<FieldValue> answer = columnAttribute(*ird, column, field);
    // A size in bytes for a narrow application replaces the answer found above, and also stands in
    // where there was none.
    if (const auto bytes = ird->record(column).narrowSize(field, text, encodings.appMaxCharBytes))
      answer = *bytes;
    if (!answer) return columnAttributeHook(column, field, text, number);
    // The answer goes to one place only: text leaves `number` as it was, and a number leaves
    // `text`.
    if (const auto* string = std::get_if<std::u16string>(&*answer)) {
      text.setTextBytes(*string);
    } else {
      storeValue(number, std::get<SQLLEN>(*answer));
    }
    return true;
  });
}

}  // namespace odbc
