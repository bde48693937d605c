/*
 * Answers queries on the type and information tables from rows built into the engine, with a few
 * values taken from the provider where it has them. A SELECT walks through these rows and hands
 * each to offerRow, which fills a row by column names and adds it if it meets the statement's
 * conditions. Other calls succeed with no rows, as the SELECT has already delivered them. The
 * single lookups search the same built-in rows, and textIn and bitmaskIn serve both ways, so that
 * a query and a direct question get their values by the same rules.
 */
#include "engine/provider/default_tables.h"

#include <cstring>

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/catalog/default_rows.h"
#include "engine/provider/calls.h"
#include "engine/provider/capabilities.h"
#include "engine/provider/table_run.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

// Rows of LF_INFO go by the numbers of SQLGetInfo.
constexpr int16_t kDatabaseNameNumber = 16, kReadOnlyNumber = 25, kDefaultIsolationNumber = 26,
                  kOwnerTermNumber = 39, kQualifierTermNumber = 42, kUserNameNumber = 47;

// The rows of LF_INFO whose text the provider may give.
constexpr struct {
  // The row's number in the table. The two items after it are what the provider is asked for, in
  // narrow and in wide form; the read-only item stands in both places.
  int16_t number;
  int narrowItem, wideItem;
} kProviderTexts[] = {
    {kDatabaseNameNumber, IP_INFO_QUALIFIER_NAME, IP_INFO_QUALIFIER_NAMEW},
    {kReadOnlyNumber, IP_INFO_READ_ONLY, IP_INFO_READ_ONLY},
    {kUserNameNumber, IP_INFO_OWNER_NAME, IP_INFO_OWNER_NAMEW},
    {kQualifierTermNumber, IP_INFO_QUALIFIER_TERM, IP_INFO_QUALIFIER_TERMW},
    {kOwnerTermNumber, IP_INFO_OWNER_TERM, IP_INFO_OWNER_TERMW},
};

// The provider's text goes before the built-in one. If it gives none, the loop runs out and the
// row's own text is used, or nothing if the row has none.
std::optional<std::u16string> textIn(const InfoRow& row, DamConn& connection) {
  for (const auto& [number, narrowItem, wideItem] : kProviderTexts) {
    if (number != row.number) continue;
    if (auto text = providerText(connection, narrowItem, wideItem)) return text;
  }
  return row.text ? std::optional(platform::toUtf16(row.text)) : std::nullopt;
}

std::optional<uint32_t> bitmaskIn(const InfoRow& row, DamConn& connection) {
  uint32_t isolation = 0;
  int length;
  // The number is tested first, so that the provider is called for the default isolation alone. If
  // it fails, the built-in bitmask stands. An answer of 0 is still an answer and doesn't become
  // null.
  const bool answered = row.number == kDefaultIsolationNumber &&
                        callProviderGetInfo(connection, IP_INFO_TXN_ISOLATION, &isolation,
                                            sizeof isolation, &length) == DAM_SUCCESS;
  return answered ? isolation : row.bitmask;
}

// A value for the column of that name. The constructors turn a null text or an empty number into
// an SQL null of the fitting type. The name is only a view, so it must outlive the field, as the
// literals used below do.
struct DefaultField {
  DefaultField(std::u16string_view column, Value value) : column(column), value(value) {}
  DefaultField(std::u16string_view column, const char* text)
      : DefaultField(column, text ? Value::ofText(text) : Value::null(SQL_VARCHAR)) {}
  DefaultField(std::u16string_view column, int32_t number)
      : DefaultField(column, Value::ofInteger(number)) {}
  // Bitmasks come through here too and are stored as signed numbers: 0x80000000 shows in a query
  // as -2147483648, while getDefaultInfo copies the unsigned bits.
  template <class Number>
  DefaultField(std::u16string_view column, std::optional<Number> number)
      : DefaultField(column, number ? Value::ofInteger(static_cast<int32_t>(*number))
                                    : Value::null(SQL_INTEGER)) {}

  std::u16string_view column;
  Value value;
};

// Offers a row to the statement's conditions, and returns how many rows that added.
int offerRow(SqlStmtNode& node, std::initializer_list<DefaultField> fields) {
  Arena scratch;
  // From here on the row must be either added or freed on each way out.
  SqlRow* row = node.run->newRow();
  for (const SqlColNode* column : node.resultTable->ownColumns) {
    for (const DefaultField& field : fields) {
      // Names are matched without regard to case, and the order of the columns in the table
      // doesn't matter. The value is converted to the type that the column has there.
      if (!platform::equalsIgnoreCase(column->name, field.column)) continue;
      row->set(node.resultTable->slotOf(*column), convert(field.value, column->type.code, scratch));
    }
  }
  if (node.run->isTargetRow(*row)) {
    // The failure leaves through the execute function, where `guarded` makes it DAM_FAILURE.
    if (!node.run->addRowToTable(row)) throw Failure{};
    return 1;
  }
  node.run->freeRow(row);
  return 0;
}

// Nothing is cut short: a buffer that is too small fails and stays untouched. The sign of `size`
// is tested before the cast, as -1 would otherwise become a huge size that fits everything.
int putAnswer(const void* answer, size_t bytes, void* buffer, int16_t size, int16_t* length) {
  if (!buffer || size < 0 || static_cast<size_t>(size) < bytes) return DAM_FAILURE;
  std::memcpy(buffer, answer, bytes);
  setOut(length, bytes);
  return DAM_SUCCESS;
}

}  // namespace

int executeDefaultTypes(DAM_HSTMT hstmt, int type, int64_t* rows) {
  *rows = 0;
  if (type != DAM_SELECT) return DAM_SUCCESS;
  return guarded(DAM_FAILURE, [&] {
    const bool testMode = configuredNumber("KRT", "TestMode", 0) != 0;
    for (const TypeRow& row : defaultTypeRows()) {
      // Dates and times are listed a second time, under the codes of ODBC 3.
      if (isDateTime(row.dataType)) continue;
      // The test mode leaves out long and binary types from the query only; mapDefaultTypes still
      // finds them.
      if (testMode && (isLong(row.dataType) || isBinary(row.dataType))) continue;
      *rows += offerRow(*hstmt, {{u"type_name", row.name},
                                 {u"data_type", row.dataType},
                                 {u"lf_precision", row.precision},
                                 {u"literal_prefix", row.literalPrefix},
                                 {u"literal_suffix", row.literalSuffix},
                                 {u"create_params", row.createParams},
                                 {u"lf_nullable", 1},
                                 {u"case_sensitive", row.caseSensitive},
                                 {u"lf_searchable", row.searchable},
                                 {u"unsigned_attrib", row.dataType == SQL_TINYINT ? 1 : 0},
                                 {u"lf_money", 0},
                                 {u"auto_increment", 0},
                                 {u"minimum_scale", row.minimumScale},
                                 {u"maximum_scale", row.maximumScale},
                                 {u"local_type_name", row.name}});
    }
    return DAM_SUCCESS;
  });
}

// The first row with the code wins. The codes that the query skips are found here as well, and an
// unknown one gives null.
const char* mapDefaultTypes(int16_t dataType) {
  for (const TypeRow& row : defaultTypeRows()) {
    if (row.dataType == dataType) return row.name;
  }
  return nullptr;
}

int executeDefaultInfo(DAM_HSTMT hstmt, int type, int64_t* rows) {
  *rows = 0;
  if (type != DAM_SELECT) return DAM_SUCCESS;
  return guarded(DAM_FAILURE, [&] {
    DamConn& connection = hstmt->hstmt->connection;
    for (const InfoRow& row : defaultInfoRows()) {
      const auto text = textIn(row, connection);
      *rows +=
          offerRow(*hstmt, {{u"info_name", row.name},
                            {u"info_num", row.number},
                            {u"info_int", row.integer},
                            {u"info_bitmask", bitmaskIn(row, connection)},
                            {u"info_text", text ? Value::ofText(*text) : Value::null(SQL_VARCHAR)},
                            {u"remarks", row.remarks}});
    }
    return DAM_SUCCESS;
  });
}

// A row answers in the first form that it has: integer, then bitmask, then text. `length` is in
// bytes, and a number without a row is not available, which differs from a failure.
int getDefaultInfo(DAM_HDBC hdbc, int16_t number, void* buffer, int16_t size, int16_t* length) {
  const auto rows = defaultInfoRows();
  const auto row = std::find_if(rows.begin(), rows.end(), [&](const InfoRow& candidate) {
    return candidate.number == number;
  });
  if (row == rows.end()) return DAM_NOT_AVAILABLE;
  if (row->integer) return putAnswer(&*row->integer, sizeof(int16_t), buffer, size, length);
  // The bitmask goes out with four bytes, the integer above with two, so the caller's buffer has
  // to suit the number asked for.
  if (const auto bitmask = bitmaskIn(*row, *hdbc)) {
    return putAnswer(&*bitmask, sizeof(uint32_t), buffer, size, length);
  }
  return guarded(DAM_FAILURE, [&] {
    // A row without any text answers with an empty one and not with a failure.
    const std::u16string text = textIn(*row, *hdbc).value_or(u"");
    const size_t bytes = text.size() * sizeof(char16_t);
    // The closing zero must fit but isn't counted. A text of three characters needs a buffer of 8
    // bytes and reports a length of 6.
    const int status = putAnswer(text.c_str(), bytes + sizeof(char16_t), buffer, size, length);
    if (status == DAM_SUCCESS) setOut(length, bytes);
    return status;
  });
}

}  // namespace engine
