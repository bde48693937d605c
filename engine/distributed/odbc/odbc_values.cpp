#include "engine/distributed/odbc/odbc_values.h"

#include "engine/types/conversion.h"
#include "engine/types/date_time.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

// What is said of a text or of bytes whose size the database doesn't limit.
constexpr int kUnlimitedText = 65535, kUnlimitedBytes = INT32_MAX;
// PostgreSQL's driver gives these sizes to a VARCHAR and a NUMERIC that have none.
constexpr int kSizeOfBareVarchar = 255, kSizeOfBareNumeric = 28, kScaleOfBareNumeric = 6;
constexpr int kMicrosecondDigits = 6, kNanosecondsPerMicrosecond = 1000;

struct FixedType {
  int sqlType;
  XoType type;
  int size;
};
// The engine's TINYINT has no sign, and most databases' has.
constexpr FixedType kFixedTypes[] = {
    {SQL_BIT, SQL_BIT, 1},          {SQL_TINYINT, SQL_SMALLINT, 5}, {SQL_SMALLINT, SQL_SMALLINT, 5},
    {SQL_INTEGER, SQL_INTEGER, 10}, {SQL_BIGINT, SQL_BIGINT, 19},   {SQL_REAL, SQL_REAL, 7},
    {SQL_FLOAT, SQL_DOUBLE, 15},    {SQL_DOUBLE, SQL_DOUBLE, 15},   {SQL_TYPE_DATE, SQL_DATE, 10},
    {SQL_DATE, SQL_DATE, 10},       {SQL_TYPE_TIME, SQL_TIME, 8},   {SQL_TIME, SQL_TIME, 8}};

// SQLite takes any name of a type. Its CREATE TABLE AS makes a NUM of a DATE, too.
bool isNameOfNumber(std::u16string_view name) {
  return (name.starts_with(u"num") && name != u"num") || name.starts_with(u"currency") ||
         name.starts_with(u"year") || name.find(u"money") != name.npos;
}

bool isNameOfDecimal(std::u16string_view name) {
  return name.starts_with(u"decimal") || name.substr(0, name.find(u'(')) == u"dec";
}

int sizeOfTimestamp(int scale) {
  constexpr int kSizeInSeconds = 19;
  return kSizeInSeconds + (scale > 0 ? 1 + scale : 0);
}

// Drivers give every type that they don't know as a text. PostgreSQL's _text is an array, and a
// LINESTRING is a shape on a map.
bool isNameOfText(std::u16string_view name) {
  return name.starts_with(u"string") ||
         (!name.starts_with(u'_') &&
          std::ranges::any_of(std::initializer_list<std::u16string_view>{u"char", u"text", u"clob"},
                              [&](auto word) { return name.find(word) != name.npos; }));
}

// The signed type that holds every value of the unsigned one.
int widenedForSign(int sqlType) {
  return sqlType == SQL_SMALLINT  ? SQL_INTEGER
         : sqlType == SQL_INTEGER ? SQL_BIGINT
         : sqlType == SQL_BIGINT  ? SQL_NUMERIC
                                  : sqlType;
}

template <class Record>
Record recordAt(const char* data) {
  Record record;
  std::memcpy(&record, data, sizeof record);
  return record;
}

SqlDateTime fetchedTime(XoType type, const char* data) {
  if (type == SQL_TIME) {
    const auto time = recordAt<SQL_TIME_STRUCT>(data);
    return {.second = time.second, .minute = time.minute, .hour = time.hour};
  }
  if (type == SQL_DATE) {
    const auto date = recordAt<SQL_DATE_STRUCT>(data);
    return {.day = date.day, .month = date.month - 1, .year = date.year};
  }
  const auto t = recordAt<SQL_TIMESTAMP_STRUCT>(data);
  return {.second = t.second,
          .minute = t.minute,
          .hour = t.hour,
          .day = t.day,
          .month = t.month - 1,
          .year = t.year,
          .fraction = static_cast<int32_t>(t.fraction)};
}

// Drivers cut a text at a NUL in silence.
bool holdsNul(const Value& value) {
  return isWideText(value.type)
             ? value.wideText().find(u'\0') != std::u16string_view::npos
             : isText(value.type) && value.text().find('\0') != std::string_view::npos;
}

// ODBC's record of a time has no fraction. SQLite's driver writes milliseconds: some of a second's
// digits would be lost, and other programs don't find 13:05:09.000 by at = '2024-02-29 13:05:09'.
bool needsOwnText(const SqlDateTime& time, XoType type, const Dialect& dialect) {
  const int places = time.fraction / kNanosecondsPerMicrosecond;
  return type == SQL_TIME ? places > 0
                          : type == SQL_TIMESTAMP && dialect.storesAnything &&
                                (places == 0 || places % 1000 > 0);
}

std::string textWithPlaces(const SqlDateTime& t, XoType type) {
  const std::string date =
      type == SQL_TIME ? "" : formatted("%04d-%02d-%02d ", t.year, t.month + 1, t.day);
  const int places = t.fraction / kNanosecondsPerMicrosecond;
  return date + formatted("%02d:%02d:%02d", t.hour, t.minute, t.second) +
         (places > 0 ? formatted(".%06d", places) : "");
}

// Whether a value of `type` keeps all that the text of a date, a time or both says. Else conversion
// would cut the time of day off, or take the current day for a missing one.
bool keepsAllOf(std::string_view text, XoType type) {
  const size_t colon = text.find(':');
  if (colon == text.npos) return type != SQL_TIME;
  const size_t clock = text.find_last_of(" T", colon) + 1;  // 0 if it begins the text
  if (type == SQL_TIME) return clock == 0;
  return clock > 0 && (type == SQL_TIMESTAMP || text.find_first_not_of("0:.", clock) == text.npos);
}

// To the engine 01/05/24 is a day in the year 1. LibreOffice exports 5 January so.
bool saysWholeYear(std::string_view text) {
  constexpr int kDigitsOfYear = 4;
  int digits = 0;
  for (const char c : text.substr(0, text.find(':'))) {
    digits = c >= '0' && c <= '9' ? digits + 1 : 0;
    if (digits == kDigitsOfYear) return true;
  }
  return false;
}

SQLSMALLINT sqlTypeOf(XoType type) {
  return isDateTime(type) ? type - SQL_DATE + SQL_TYPE_DATE : isScalar(type) ? type : SQL_VARCHAR;
}

}  // namespace

CatalogColumn engineColumn(const Dialect& dialect, int sqlType, const std::u16string& typeName,
                           int64_t size, int scale) {
  const std::u16string name = platform::toLower(typeName);
  CatalogColumn column;
  if (name == u"bool") sqlType = SQL_BIT;
  // PostgreSQL's driver may have been told to call a BIGINT something else, for some old clients.
  if (name == u"int8") sqlType = SQL_BIGINT;
  // SQLite's driver knows NUMERIC as a double, but not its other name.
  if (isNameOfDecimal(name) && isText(sqlType)) sqlType = SQL_DOUBLE;
  // MariaDB's takes a FLOAT(7, 2) for a decimal, which its values aren't.
  if (isDecimal(sqlType) && name.starts_with(u"float")) sqlType = SQL_REAL;
  if (isDecimal(sqlType) && name.starts_with(u"double")) sqlType = SQL_DOUBLE;
  // To SQLite an INTEGER UNSIGNED is an INTEGER. Its driver may call it a BIGINT, which is enough.
  const bool isWideEnough = dialect.storesAnything && sqlType == SQL_BIGINT;
  if ((name.find(u"unsigned") != name.npos || name == u"oid") && !isWideEnough)
    sqlType = widenedForSign(sqlType);
  // SQLite stores the port 50000 in a SMALLINT.
  if (dialect.storesAnything && (sqlType == SQL_SMALLINT || sqlType == SQL_TINYINT))
    sqlType = SQL_INTEGER;
  if (const auto* fixed = std::ranges::find(kFixedTypes, sqlType, &FixedType::sqlType);
      fixed != std::end(kFixedTypes)) {
    column.type = fixed->type;
    column.size = fixed->size;
  } else if (sqlType == SQL_TYPE_TIMESTAMP || sqlType == SQL_TIMESTAMP) {
    // SQLite's driver gives sizes that mean nothing.
    column.type = SQL_TIMESTAMP;
    column.scale = size == sizeOfTimestamp(scale) ? scale : kMicrosecondDigits;
    column.size = sizeOfTimestamp(column.scale);
  } else if (isDecimal(sqlType)) {
    // To the engine, a DECIMAL of another database is one whose values keep the places they have.
    const bool bare = size == kSizeOfBareNumeric && scale == kScaleOfBareNumeric;
    column.type = bare ? SQL_DECIMAL : SQL_NUMERIC;
    column.size =
        size > 0 && !bare ? std::min<int64_t>(size, Decimal::kMaxDigits) : Decimal::kMaxDigits;
    column.scale = std::clamp(scale, 0, column.size);
  } else if (isBinary(sqlType)) {
    const bool limited = sqlType != SQL_LONGVARBINARY && size > 0 && name != u"blob";
    column.type = limited ? SQL_VARBINARY : SQL_LONGVARBINARY;
    column.size = limited ? std::min<int64_t>(size, kUnlimitedBytes) : kUnlimitedBytes;
  } else {
    column.type = isNarrowText(sqlType) ? SQL_VARCHAR : SQL_WVARCHAR;
    column.hasUnknownType = !isText(sqlType) || !isNameOfText(name);
    // SQLite stores longer texts than were declared.
    const bool limited = !dialect.storesAnything && size > 0 && !isLong(sqlType) &&
                         !column.hasUnknownType && name != u"citext" &&
                         !(typeName == u"varchar" && size == kSizeOfBareVarchar);
    column.size = limited ? std::min<int64_t>(size, kUnlimitedText) : kUnlimitedText;
    if (dialect.storesAnything && isNameOfNumber(name)) column.type = SQL_DOUBLE;
  }
  // To SQLite these are names like any other: a UUID may be written in capitals there.
  if (dialect.storesAnything) {
    const bool isNumeric = name.starts_with(u"numeric") || isNameOfDecimal(name);
    const bool makesNumbers = isNumeric || (column.hasUnknownType && !name.empty());
    column.traits = makesNumbers                       ? kColumnMakesNumbers
                    : column.type == SQL_LONGVARBINARY ? kColumnKeepsTexts
                                                       : 0;
  } else {
    column.traits = name == u"uuid"    ? kColumnIsUuid
                    : name == u"inet"  ? kColumnIsAddress
                    : name == u"money" ? kColumnIsMoney
                    : name == u"enum"  ? kColumnIsEnum
                                       : 0;
  }
  const bool computesAlike =
      column.type == sqlType || isDateTime(column.type) || isFloating(column.type);
  if (dialect.isOurs && !computesAlike) column.traits = kColumnIsConverted;
  if (dialect.isOurs && isText(column.type)) column.traits |= DAM_COLUMN_IGNORES_TRAILING_BLANKS;
  return column;
}

int resultColumnCount(const OdbcHandle& statement) {
  SQLSMALLINT count = 0;
  statement.check(odbc().NumResultCols(statement, &count));
  return count;
}

std::vector<DescribedColumn> describedColumns(const OdbcHandle& statement) {
  std::vector<DescribedColumn> columns;
  for (int number = 1, count = resultColumnCount(statement); number <= count; ++number) {
    char16_t name[kMaxNameLength + 1] = {}, typeName[kMaxNameLength + 1] = {};
    SQLSMALLINT length, type = 0, scale = 0, nullable;
    SQLULEN size = 0;
    statement.check(odbc().DescribeColW(statement, number, reinterpret_cast<SQLWCHAR*>(name),
                                        std::size(name), &length, &type, &size, &scale, &nullable));
    odbc().ColAttributeW(statement, number, SQL_DESC_TYPE_NAME, typeName, sizeof typeName, &length,
                         nullptr);
    columns.push_back({name, typeName, type, scale, size});
    std::u16string& fullType = columns.back().typeName;
    // MariaDB's driver says it in the name only in its catalog.
    SQLLEN isUnsigned = SQL_FALSE;
    odbc().ColAttributeW(statement, number, SQL_DESC_UNSIGNED, nullptr, 0, nullptr, &isUnsigned);
    if (isUnsigned == SQL_TRUE && widenedForSign(type) != type &&
        platform::toLower(fullType).find(u"unsigned") == fullType.npos)
      fullType += u" UNSIGNED";
  }
  return columns;
}

std::vector<CatalogColumn> engineColumns(const Dialect& dialect, const OdbcHandle& statement) {
  std::vector<CatalogColumn> columns;
  for (DescribedColumn& each : describedColumns(statement)) {
    columns.push_back(engineColumn(dialect, each.type, each.typeName, each.size, each.scale));
    columns.back().name = std::move(each.name);
  }
  return columns;
}

CType cTypeOf(XoType type) {
  if (isInteger(type)) return {SQL_C_SBIGINT, sizeof(int64_t)};
  if (isFloating(type)) return {SQL_C_DOUBLE, sizeof(double)};
  if (type == SQL_DATE) return {SQL_C_TYPE_DATE, sizeof(SQL_DATE_STRUCT)};
  if (type == SQL_TIME) return {SQL_C_TYPE_TIME, sizeof(SQL_TIME_STRUCT)};
  if (type == SQL_TIMESTAMP) return {SQL_C_TYPE_TIMESTAMP, sizeof(SQL_TIMESTAMP_STRUCT)};
  return {SQLSMALLINT(isBinary(type)     ? SQL_C_BINARY
                      : isWideText(type) ? SQL_C_WCHAR
                                         : SQL_C_CHAR),
          0};
}

Value fetchedValue(XoType type, const char* data, size_t bytes, Arena& arena) {
  if (isInteger(type)) {
    const auto number = recordAt<int64_t>(data);
    if (!fitsInteger(number, type)) failOutOfRange();
    return Value::ofInteger(number, type);
  }
  if (isFloating(type)) return Value::ofDouble(recordAt<double>(data) + 0.0, type);  // no -0
  if (isDateTime(type)) return copyDateTime(fetchedTime(type, data), type, arena);
  if (isBinary(type)) return copyData(type, data, bytes, arena);
  return Value::pointingTo(data, bytes, type);
}

std::optional<Value> valueOfText(XoType type, std::string_view text, Arena& arena) {
  if (isInteger(type) && text.find_first_not_of("-0123456789") != text.npos) return std::nullopt;
  if (isDateTime(type) && !keepsAllOf(text, type)) return std::nullopt;
  if (hasDate(type) && !saysWholeYear(text)) return std::nullopt;
  Value value;
  const Conversion outcome =
      convertForStoring(copyText(text, SQL_VARCHAR, arena), type, arena, value);
  return outcome == Conversion::Done ? std::optional(value) : std::nullopt;
}

BoundParameters::BoundParameters(const OdbcHandle& statement, std::span<const Value> values,
                                 const Dialect& dialect)
    : buffers_(values.size()) {
  for (size_t i = 0; i < values.size(); ++i) {
    const Value& value = values[i];
    Buffer& buffer = buffers_[i];
    CType cType = cTypeOf(value.type);
    const void* data = &buffer.integer;
    SQLSMALLINT sqlType = sqlTypeOf(value.type);
    SQLULEN size = std::max(value.length, 1);
    SQLSMALLINT scale = 0;
    buffer.indicator = value.isNull() ? SQL_NULL_DATA : cType.bytes ? cType.bytes : value.length;
    const auto asText = [&](std::string text) {
      buffer.text = std::move(text);
      cType = {SQL_C_CHAR, 0};
      sqlType = SQL_VARCHAR;
      data = buffer.text.c_str();
      buffer.indicator = buffer.text.size();
      size = std::max<SQLULEN>(buffer.text.size(), 1);
      scale = 0;
    };
    if (value.isNull() || isInteger(value.type)) {
      buffer.integer = value.integer;
    } else if (isFloating(value.type)) {
      buffer.real = value.floating();
    } else if (!isDateTime(value.type)) {
      if (holdsNul(value))
        failWithText(Message::General,
                     "A text with the character NUL cannot be sent to a database.");
      data = value.bytes;
      if (isDecimal(value.type)) scale = DecimalDigits(value.text()).places();
      if (isWideText(value.type) && dialect.exchangesUtf8)
        asText(platform::toUtf8(value.wideText()));
    } else {
      const SqlDateTime& t = *value.dateTime;
      const auto part = [](int number) { return static_cast<SQLUSMALLINT>(number); };
      const SQLSMALLINT year = t.year;
      const SQLUINTEGER fraction = t.fraction - t.fraction % kNanosecondsPerMicrosecond;
      buffer.timestamp = {year,           part(t.month + 1), part(t.day), part(t.hour),
                          part(t.minute), part(t.second),    fraction};
      if (value.type == SQL_DATE) buffer.date = {year, part(t.month + 1), part(t.day)};
      if (value.type == SQL_TIME) buffer.time = {part(t.hour), part(t.minute), part(t.second)};
      if (value.type == SQL_TIMESTAMP) scale = kMicrosecondDigits;
      if (needsOwnText(t, value.type, dialect)) asText(textWithPlaces(t, value.type));
    }
    statement.check(odbc().BindParameter(statement, i + 1, SQL_PARAM_INPUT, cType.code, sqlType,
                                         size, scale, const_cast<void*>(data),
                                         std::max<SQLLEN>(buffer.indicator, 0), &buffer.indicator));
  }
}

bool readWhole(const OdbcHandle& statement, int column, CType cType, std::string& bytes) {
  constexpr size_t kFirstPiece = 512;
  const size_t terminator = cType.code == SQL_C_WCHAR ? sizeof(SQLWCHAR) : cType.code == SQL_C_CHAR;
  bytes.clear();
  for (size_t room = cType.bytes ? cType.bytes : kFirstPiece;;) {
    const size_t known = bytes.size();
    bytes.resize(known + room + terminator);
    SQLLEN left = 0;
    const bool read = statement.check(odbc().GetData(
        statement, column, cType.code, bytes.data() + known, room + terminator, &left));
    if (read && left == SQL_NULL_DATA) return false;
    const bool complete = !read || (left != SQL_NO_TOTAL && static_cast<size_t>(left) <= room);
    bytes.resize(known + (!read ? 0 : complete ? left : room));
    if (complete) return true;
    // `left` counts what there was before this piece, if the driver knows.
    room = left == SQL_NO_TOTAL ? 2 * room : left - room;
  }
}

}  // namespace engine
