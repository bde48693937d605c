// The conversions between fields and values.
#include "engine/csv/data_table.h"

#include <charconv>
#include <cmath>

#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/catalog/schema_database.h"
#include "engine/catalog/schema_ddl.h"
#include "engine/csv/connection.h"
#include "engine/storage/store_access.h"
#include "engine/tree/walk.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "engine/validate/validate.h"
#include "platform/text.h"

namespace engine {
namespace {

// No line has as many fields, since each takes three bytes.
constexpr uint32_t kFieldBeyondAnyLine = kMaxRecordBytes / 3 + 1;

[[noreturn]] void failUnsupported(const SqlColNode& column) {
  failWithText(Message::General, formatted("Column:[%s] has unsupported schema type:<%d>.\n",
                                           column.name, column.type.code));
}

bool takesFieldsFromUserData(const DamConn& connection) {
  return connection.usesBuiltInStore() &&
         static_cast<const CsvConnection*>(connection.provider.hdbc)
             ->environment.validateSchemaObjects;
}

bool isStorable(XoType type) { return isText(type) || isNumber(type) || isDateTime(type); }

// The usual 7 or 15 digits, or as many more as it takes to get the same number back.
std::string_view exactText(const Value& number, ShortText& buffer) {
  constexpr int kRealDigits = 7, kDoubleDigits = 15;
  std::string_view text = formatValue(number, buffer);
  const double x = number.floating();
  if (!std::isfinite(x)) return text;
  int digits = number.type == SQL_REAL ? kRealDigits : kDoubleDigits;
  while (Value::ofDouble(parseDouble(text), number.type).floating() != x) {
    char* end =
        std::to_chars(buffer.bytes, std::end(buffer.bytes), x, std::chars_format::general, ++digits)
            .ptr;
    platform::makeUpper(std::span(buffer.bytes, end));
    text = {buffer.bytes, end};
  }
  return text;
}

Value readField(const SqlColNode& column, std::string_view text, Arena& arena) {
  const XoType type = column.type.code;
  Value value;
  Conversion outcome = convertText(text, type, arena, value);
  // Other programs write 0.5 into the wide integers. It counts as 0, as 1.5 does as 1.
  if (outcome == Conversion::BadText && (type == SQL_INTEGER || type == SQL_BIGINT) &&
      isWholeNumberText(text))
    outcome = textToValue(text, type, arena, value);
  if (outcome != Conversion::Done) fail(Message::ColumnValueConversion, column.name);
  return isDecimal(type) ? convertNumericText(value, column.type.scale, arena) : value;
}

}  // namespace

void traceColumnInfo(std::span<const CsvColumnInfo> columns) {
  if (columns.empty() || !tracing(kRecordTraceLevels)) return;
  TRACE(TM_CALL, "csv_buildColumnInfo() called.");
  for (const CsvColumnInfo& info : columns) {
    TRACE(TM_DETAIL, "csv_buildColumnInfo(): ColumnName:[%s] FieldNum:[%d] ColType:[%d]",
          info.column->name, info.field, info.type);
  }
}

void traceRecord(std::string_view line) {
  TRACE(TM_DETAIL, "csv_read_data_record_single() Read line:[%s]", line);
  TRACE(TM_CALL, "csv_build_row() called.");
}

void traceValues(std::span<const CsvColumnInfo> columns) {
  for (const CsvColumnInfo& info : columns)
    TRACE(TM_CALL, "csv_build_row() Adding value for column:[%s]", info.column->name);
}

DataTable::DataTable(DamStmt& statement, const SqlTableNode& table)
    : statement_(statement),
      table_(table),
      fieldsByUserData_(takesFieldsFromUserData(statement.connection)) {
  file_.folder = folder();
  file_.path = csv_build_data_file_name(folder(), table_.owner, table_.name, table_.path);
  fieldCount_ = file_.fieldCount = table_.columns.size();
  if (!fieldsByUserData_) return;
  for (const SqlColNode* column : table_.columns)
    fieldCount_ = std::max<size_t>(fieldCount_, describe(*column).field + 1);
}

const std::string& DataTable::folder() const { return statement_.connection.schemaPath; }

const RecordFile& DataTable::file(const FolderLock&) const {
  requireSameDefinition(statement_, table_.name);
  return file_;
}

// While the file is open for appending the lock has been held, so the definition is still the same.
RecordAppender& DataTable::appenderIn(FileChanges& changes) const {
  RecordAppender* open = changes.appenderOf(file_.path);
  return open ? *open : changes.appendTo(file(changes.lock()));
}

RecordReader DataTable::open() const {
  RecordReader reader(openRecords());
  reader.stopWith(&statement_);
  return reader;
}

// The first table of a query opens them all, since the lock keeps writers out only for that moment.
// A change holds it throughout.
std::shared_ptr<const OpenRecords> DataTable::openRecords() const {
  StoreView* const view = statement_.storeView;
  if (!view) {
    const FolderLock lock(folder(), FolderLock::kRead, &statement_);
    return std::make_shared<OpenRecords>(lock, file(lock));
  }
  if (!view->files.contains(file_.path)) {
    std::map<std::string, DataTable> tables{{file_.path, *this}};
    if (view->files.empty()) {
      for (const SqlStmtNode* query : nodesOf<SqlStmtNode>(statement_.query)) {
        for (const SqlTableNode* each : query->tables) {
          if (each->query || each->flags & kTableSystem) continue;
          const DataTable table(statement_, *each);
          tables.emplace(table.file_.path, table);
        }
      }
    }
    openAll(tables, *view);
  }
  return view->files.at(file_.path);
}

void DataTable::openAll(const std::map<std::string, DataTable>& tables, StoreView& view) const {
  RecordMemory& memory =
      static_cast<const CsvConnection*>(statement_.connection.provider.hdbc)->environment.memory;
  RecordMemory::Files files;
  for (const auto& [path, table] : tables) files[path];
  if (memory.find(files) && std::ranges::all_of(tables, [&](const auto& each) {
        const auto& [path, table] = each;
        const OpenRecords& known = *files[path];
        return requireSameDefinition(statement_, table.table_.name, known.columns) ==
                   known.columns &&
               known.file.fieldCount == table.file_.fieldCount && known.isCurrent();
      })) {
    view.files.merge(files);
    return;
  }
  const FolderLock lock(folder(), FolderLock::kRead, &statement_);
  for (const auto& [path, table] : tables) {
    const platform::FileStamp columns = requireSameDefinition(statement_, table.table_.name);
    const auto records = std::make_shared<OpenRecords>(lock, table.file_);
    records->columns = columns;
    memory.remember(records);
    view.files[path] = records;
  }
}

CsvColumnInfo DataTable::describe(const SqlColNode& column, int slot) const {
  uint32_t field = column.columnNumber;
  if (fieldsByUserData_) {
    char16_t* end;
    const uint32_t given = lfwcstol(column.userData.c_str(), &end, 10);
    if (end != column.userData.c_str()) field = std::min(given, kFieldBeyondAnyLine);
  }
  using enum CsvColumnInfo::Reading;
  const XoType type = column.type.code;
  const auto reading = isInteger(type)                       ? kInteger
                       : isFloating(type)                    ? kDouble
                       : isNarrowText(type) && !isLong(type) ? kText
                                                             : kOther;
  return {&column, field, slot, type, reading};
}

void RecordValues::failMissing(const CsvColumnInfo& column, const RawField* tooLong) const {
  if (tooLong) {
    TRACE(TM_ERROR, "Data for Column:[%d] exceeds supported length of %d. Data length is %d",
          column.field + 1, kMaxFieldBytes, tooLong->size);
  }
  failWithText(Message::General,
               formatted("Invalid data line. Data for Column:[%s] is not found.%s\n",
                         column.column->name, place()));
}

Value RecordValues::convertField(const CsvColumnInfo& column, const RawField& field) {
  const XoType type = column.type;
  if (!isStorable(type)) failUnsupported(*column.column);
  arenaUsed_ = true;
  std::string_view text = field.raw();
  if (field.hasQuotes) {
    char* copy = arena_.allocateArray<char>(field.size + 1);
    text = field.unquoted(copy);
    copy[text.size()] = 0;
  }

  Value value;
  try {
    value = readField(*column.column, text, arena_);
  } catch (const Failure&) {
    if (!currentErrors().empty()) currentErrors().back().text += place();
    throw;
  }
  if (isWideText(type) && value.wideText().size() > kMaxWideUnits) {
    failWithText(Message::General, formatted("Data for Column:[%d] exceeds supported length of %d",
                                             column.field + 1, kMaxWideUnits));
  }
  if (!isLong(type)) return value;
  DataChain* chain = newChain(arena_);
  appendPiece(*chain, value.bytes, value.length, arena_);
  return Value::ofChain(chain, type);
}

void addValue(RecordBuilder& record, const SqlColNode& column, const Value& value, Arena& scratch) {
  if (value.isNull()) return record.add("");
  const XoType type = column.type.code;
  if (!isStorable(type)) failUnsupported(column);
  const Arena::Scope scope(scratch);
  const Value whole = flatten(convert(value, type, scratch), scratch);
  // An empty field is read back as NULL.
  if (isText(type) && whole.length == 0 && !column.type.nullable)
    fail(Message::NullForNotNull, column.name);
  if (isWideText(type)) return record.add(fittedText(whole.wideText(), column));
  if (isNarrowText(type)) return record.add(fittedText(whole.text(), column));
  ShortText buffer;
  const std::string_view text =
      isFloating(type) ? exactText(whole, buffer) : formatValue(whole, buffer);
  // One number that is too long for the reader would fail every query of its column.
  if (isDecimal(type)) readField(column, text, scratch);
  record.add(text);
}

}  // namespace engine
