// Describing a catalog result and delivering its values.
#include "odbc/framework/catalog/result.h"

#include <algorithm>

#include "platform/text.h"

namespace odbc {

// Serves the result of a catalog function from rows held in memory. setCatalogColumns has to run
// first, because the constructor of BaseCatalogInfo takes the column count from the IRD and adds
// the size of the longest value to each record. After that, positionRow chooses a row and
// getColumnData hands one of its values to the statement's conversion, with the connection's
// workarounds deciding which values appear as NULL.
void setCatalogColumns(BaseStatement& statement, CatalogKind kind, CodePage encoding) {
  const BaseConnection& connection = statement.connection;
  const bool wide = connection.wideResultTypes && !connection.attributes.narrowResultTypes;
  const std::span<const CatalogColumn> columns = catalogColumns(kind);
  statement.setResultColumns(columns.size());
  int number = 0;
  for (const CatalogColumn& column : columns) {
    BaseIRDRecord& record = statement.ird->record(++number);
    SQLSMALLINT type = column.sqlType;
    if (wide && isCharacterType(type)) type = type == SQL_CHAR ? SQL_WCHAR : SQL_WVARCHAR;
    record.setType(type);
    record.name = column.name;
    record.length = record.octetLength = record.precision = column.size;
    record.nullable = column.nullable;
    record.encoding = encoding;
  }
  statement.completeColumnTypes();
}

BaseCatalogInfo::BaseCatalogInfo(BaseStatement& statement, CatalogKind kind, CatalogRows rows)
    : statement_(statement), kind_(kind), rows_(std::move(rows)) {
  for (int number = 1; number <= statement.resultColumnCount(); ++number) {
    // Starting at 1 keeps a column without rows, or with empty values only, from reporting zero
    // bytes. Sizes are counted in UTF-8, so "é" counts as 2.
    size_t longest = 1;
    for (const CatalogRow& row : rows_)
      longest = std::max(longest, platform::toUtf8(row.textOrEmpty(number)).size());
    statement.ird->record(number).mostBytes = longest;
  }
}

bool BaseCatalogInfo::positionRow(SQLLEN row) {
  // Row 0 is allowed and means before the first row. A refused row leaves position_ alone: after
  // the last of three rows, nextRow asks for row 4, fails and stays on 3.
  if (row < 0 || row > std::ssize(rows_)) return false;
  position_ = row;
  return true;
}

bool BaseCatalogInfo::isHidden(int number) const {
  const BaseConnection& connection = statement_.connection;
  const bool isIndexQualifier =
      kind_ == CatalogKind::kStatistics && number == column::kIndexQualifier;
  if (isIndexQualifier && connection.uses(Workaround::kHideIndexQualifier)) return true;
  return connection.uses(Workaround::kHideCatalogs) &&
         (isIndexQualifier || catalogColumns(kind_)[number - 1].name.ends_with(u"_CAT"));
}

bool BaseCatalogInfo::wantsNarrowSortOrder(int number, SQLSMALLINT cType,
                                           const BaseOutString& output) const {
  // A two-byte buffer for wide text has room for the terminator alone, so a converted "A" would be
  // cut to nothing.
  return kind_ == CatalogKind::kStatistics && number == column::kSortOrder &&
         statement_.connection.uses(Workaround2::kNarrowSortOrder) && output.bufferLength == 2 &&
         statement_.terminatorSize(cType) == 2;
}

bool BaseCatalogInfo::getColumnData(SQLUSMALLINT number, SQLSMALLINT cType, BaseOutString& output) {
  // Also keeps the index position_ - 1 below from becoming -1.
  if (position_ == 0) return postFailure(SqlState::k24000);
  if (number < 1 || number > catalogColumns(kind_).size()) return postFailure(SqlState::k07009);
  const CatalogRow& row = rows_[position_ - 1];
  const auto convert = [&](const void* value, SQLLEN length, BaseValueKind kind) {
    return statement_.convertColumnValue(number, cType, output, value, length, kind);
  };
  if (row.isNull(number) || isHidden(number))
    return output.setNull(statement_.terminatorSize(cType));
  if (const std::u16string* text = row.text(number)) {
    if (text->size() != 1 || !wantsNarrowSortOrder(number, cType, output)) {
      return convert(text->data(), 2 * text->size(), BaseValueKind::kChar);
    }
    output.setBytes(text->data(), 1, 1);
    return true;
  }
  const int32_t value = row.number(number);
  // The conversion reads the value through a pointer, so a SQL_SMALLINT needs a variable that
  // really is 16 bits wide.
  const int16_t small = value;
  return catalogColumns(kind_)[number - 1].sqlType == SQL_SMALLINT
             ? convert(&small, sizeof small, BaseValueKind::kSInt16)
             : convert(&value, sizeof value, BaseValueKind::kSInt32);
}

}  // namespace odbc
