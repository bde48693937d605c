// Saving a statement's static cursor as an XML record set. The rows are visited by their numbers
// and read beside the application's bindings, so its buffers and its rowset stay as they are.
#include "odbc/framework/conversion/core.h"
#include "odbc/framework/conversion/type_rules.h"
#include "odbc/framework/statement/statement.h"
#include "odbc/framework/xml/writer.h"

namespace odbc {
namespace {

std::vector<XPstColumn> baseXmlColumnList(const BaseStatement& statement) {
  std::vector<XPstColumn> columns;
  for (int number = 1; number <= statement.visibleColumnCount(); ++number) {
    const BaseIRDRecord& record = statement.ird->record(number);
    columns.push_back({record.name, record.type, record.size(), record.scale,
                       record.nullable != SQL_NO_NULLS, record.isUnsigned});
  }
  return columns;
}

// The file has timestamps in whole seconds.
bool losesFraction(SQLSMALLINT cType, const std::optional<std::string>& bytes) {
  if (cType != SQL_C_TYPE_TIMESTAMP || !bytes) return false;
  return SourceValue{baseCTypeKind(cType, false), *bytes}.as<SQL_TIMESTAMP_STRUCT>().fraction != 0;
}

bool writeRows(BaseStatement& statement, const std::vector<XPstColumn>& columns,
               XPstPersist& writer) {
  std::vector<std::optional<std::string>> values(columns.size());
  const size_t diagnosticsBefore = statement.diagnostics.size();
  for (SQLLEN row = 1;; ++row) {
    statement.diagnostics.truncate(
        diagnosticsBefore);  // the warnings of reading would come for every row
    SQLUSMALLINT status = SQL_ROW_SUCCESS;
    if (!statement.moveToRow(row, status)) return false;
    if (status == SQL_ROW_NOROW) return true;
    if (status == SQL_ROW_DELETED) continue;
    if (status == SQL_ROW_ERROR) return postFailure(SqlState::kHY109);
    for (size_t i = 0; i < columns.size(); ++i) {
      const SQLSMALLINT cType = baseXmlCType(columns[i].sqlType, columns[i].isUnsigned);
      const size_t watermark = statement.diagnostics.size();
      if (!statement.readWholeValue(i + 1, cType, values[i])) return false;
      const bool isCutInCache =
          statement.diagnostics.size() > watermark &&
          statement.diagnostics.last()->messageId == message::kLongColumnCutInCache;
      if (isCutInCache || losesFraction(cType, values[i])) statement.cutColumns.insert(i + 1);
    }
    if (!writer.writeRecord(values)) return false;
  }
}

}  // namespace

bool BaseStatement::persistAsXml(BaseInStringW fileName) {
  const bool hasLengthZero = !fileName.isNull() && fileName.empty();
  // The length counts units; one that was given in bytes, as for other attributes, does no harm,
  // since the text ends at its first zero.
  const std::string name = platform::toUtf8(fileName);
  const std::vector<XPstColumn> columns = baseXmlColumnList(*this);
  XPstPersist writer;
  if (!writer.begin(hasLengthZero ? "InternalError" : name, xmlLayout) ||
      !writer.defineColumns(columns)) {
    return false;
  }

  const bool saved =
      succeeded(guarded([&] { return writeRows(*this, columns, writer) && writer.finish(); }));
  for (const int column : cutColumns)
    basePostWarning(SqlState::k01004, message::kXmlValueCut).addParam(column);
  for (const int column : writer.replacedColumns())
    basePostWarning(SqlState::k01000, message::kXmlCharacterReplaced).addParam(column);
  SQLUSMALLINT status = SQL_ROW_SUCCESS;
  return (!onRowset() || moveToRow(currentRowNumber(), status)) && saved;
}

}  // namespace odbc
