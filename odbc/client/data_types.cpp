// The data types of a connection. The whole table costs a catalog request, so it is loaded only for
// SQLGetTypeInfo, or for an old service whose descriptions of columns say too little.
#include <algorithm>

#include "odbc/client/connection.h"
#include "odbc/client/wire_values.h"
#include "odbc/framework/catalog/layouts.h"

namespace odbc::client {
namespace {

using namespace column;

// The number of the last column that is read. Columns count from 1, so this is also how many are
// bound.
constexpr int kColumnCount = kInfoMaximumScale;
constexpr int32_t kLongestText = 128;
// In the order of the bits by which the service calls them unsigned.
constexpr SQLSMALLINT kSignedTypes[] = {SQL_TINYINT, SQL_SMALLINT, SQL_INTEGER,
                                        SQL_BIGINT,  SQL_NUMERIC,  SQL_DECIMAL};

// One value of a row of the type table.
struct Cell {
  // A negative indicator marks NULL; `bytes` and `length` mean nothing then.
  bool isNull() const { return indicator < 0; }
  // NULL reads as 0, which the flags of a type take as false.
  int32_t number() const { return isNull() ? 0 : loadValue<int32_t>(bytes); }

  // Holds either a text or an int32_t, as the column was bound. A char array need not be aligned
  // for an integer, hence loadValue.
  char bytes[kLongestText * platform::kMaxUtf8Bytes];
  uint32_t length;
  int32_t indicator;
};

SQLINTEGER columnSizeOf(SQLSMALLINT type, int32_t given) {
  return isApproximateType(type) ? baseColumnSize(type, given, BigintSize::kGiven, false) : given;
}

}  // namespace

// The lock is held during the whole load, so a second thread waits and then finds the table
// filled. Only a table with rows counts as loaded; after a failure the next call tries again.
bool CorvantisConnection::cacheTypeInfo() {
  const std::lock_guard held(typesLock_);
  if (!typeTable.empty()) return true;
  Handle cursor = 0;
  if (!session().requestOnLogon([&] { return CQOpen(session().logonNo, &cursor); })) return false;
  const bool loaded = succeeded(guarded([&] { return loadTypeInfo(cursor); }));
  // The close stands first so that the cursor is closed even when loading has failed; with the
  // operands exchanged, && would skip it.
  return session().requestOnLogon([&] { return CQClose(cursor); }) && loaded;
}

// Everything is gathered in local variables and moved to the connection at the end, so a failure
// on the way leaves the old table and texts as they were.
bool CorvantisConnection::loadTypeInfo(Handle cursor) {
  const auto request = [&](auto verb) {
    return session().request(cursor, ContextType::Cursor, verb);
  };
  // The request takes one input, the type wanted, and SQL_ALL_TYPES asks for the whole table. It
  // is bound by address, so it must live until the request has run.
  int16_t wanted = SQL_ALL_TYPES;
  uint32_t wantedLength = sizeof wanted;
  std::vector<CCVariableDescription> variables{{.ordinal = 1,
                                                .kind = VariableKind::Input,
                                                .type = ValueType::Int16,
                                                .values = &wanted,
                                                .lengths = &wantedLength,
                                                .sqlType = SQL_SMALLINT}};
  // Element 0 stays unused, so that a column's number is its index. Each fetch writes into these
  // same cells, so a row must be copied out before the next one.
  Cell row[kColumnCount + 1];
  for (uint16_t number = 1; number <= kColumnCount; ++number) {
    // The framework's list of columns starts at 0, the column numbers at 1.
    const bool isText = isCharacterType(catalogColumns(CatalogKind::kTypeInfo)[number - 1].sqlType);
    Cell& cell = row[number];
    variables.push_back({.ordinal = number,
                         .type = isText ? ValueType::Text : ValueType::Int32,
                         .length = kLongestText,
                         .values = cell.bytes,
                         .lengths = &cell.length,
                         .indicators = &cell.indicator,
                         .elementSize = sizeof cell.bytes});
  }
  if (!request([&] { return CQExtendedDefine(cursor, variables); }) ||
      !request([&] { return CQExecRSN(cursor, svclayer::protocol::CatalogRequest::TypeInfo); }))
    return false;

  // Collects the result of every translation in a row; one failure ends the loop and discards the
  // table.
  bool translated = true;
  const auto text = [&](int number) {
    OptionalText value;
    if (!row[number].isNull())
      translated &= toDriverText({row[number].bytes, row[number].length}, value.emplace());
    return value;
  };
  std::vector<std::u16string> texts;
  const auto message = [&](int number) -> MessageId {
    const OptionalText value = text(number);
    // Ids have to fit in 16 bits, and the last one given is 65535. After that, as for NULL, the id
    // is 0 and no text is stored.
    if (!value || texts.size() > size_t{UINT16_MAX - kFirstTypeText}) return 0;
    texts.push_back(*value);
    // The first text gets kFirstTypeText itself, the second the next id. getDriverResourceStrW
    // subtracts the same base to find the text again.
    return kFirstTypeText + texts.size() - 1;
  };
  std::vector<std::shared_ptr<const BaseTypeInfo>> table;
  for (uint32_t rows; translated;) {
    if (!request([&] { return CQFetch(cursor, FetchMode::Block, &rows); })) return false;
    if (rows == 0) break;
    const auto small = [&](int number) { return static_cast<SQLSMALLINT>(row[number].number()); };
    const SQLSMALLINT type = small(kInfoType);
    const bool hidesParameters = switches.accessCreateParams && type == SQL_TYPE_TIMESTAMP;
    table.push_back(std::make_shared<BaseTypeInfo>(BaseTypeInfo{
        .typeName = text(kInfoName).value_or(u""),
        .localNameMessage = message(kInfoLocalName),
        .sqlType = type,
        .columnSize = columnSizeOf(type, row[kInfoSize].number()),
        .literalPrefix = text(kInfoPrefix),
        .literalSuffix = text(kInfoSuffix),
        .createParamsMessage = hidesParameters ? MessageId{0} : message(kInfoCreateParams),
        .nullable = small(kInfoNullable),
        .searchable = small(kInfoSearchable),
        .isUnsigned = small(kInfoUnsigned) != 0,
        .caseSensitive = small(kInfoCaseSensitive) != 0,
        .fixedPrecisionScale = small(kInfoFixedScale) != 0,
        .autoUnique = small(kInfoAutoUnique) != 0,
        .minimumScale = small(kInfoMinimumScale),
        .maximumScale = small(kInfoMaximumScale)}));
  }
  if (!translated) return false;
  // The ids in the new table are places in the new texts, so both have to be replaced together.
  createParamTexts_ = std::move(texts);
  typeTable = std::move(table);
  return true;
}

std::shared_ptr<const BaseTypeInfo> CorvantisConnection::findTypeRecord(
    const CCDescription& column) {
  using enum DescribeId;
  const std::u16string name = utf8ToUtf16(column.text(TypeName));
  // Statements call this on any thread, and a type not met before is added to ownTypes_.
  const std::lock_guard held(typesLock_);
  for (const auto* table : {&ownTypes_, &typeTable}) {
    for (const auto& type : *table) {
      if (type->typeName == name) return type;
    }
    // From kVersion55 on, only ownTypes_ is searched, and the description supplies what is
    // missing. For an older service the loop goes on to typeTable, which helps only if
    // cacheTypeInfo has filled it.
    if (session().serverVersion >= kVersion55) break;
  }
  // An empty literal in the description becomes no value, as NULL does in the type table.
  const auto literal = [&](DescribeId id) {
    return column.text(id).empty() ? OptionalText() : utf8ToUtf16(column.text(id));
  };
  // The record is kept, so the next column of a type with this name gets the same object, with the
  // literals and scales of the first. Fields not named here, such as sqlType, keep their defaults.
  return ownTypes_.emplace_back(std::make_shared<BaseTypeInfo>(
      BaseTypeInfo{.typeName = name,
                   .literalPrefix = literal(LiteralPrefix),
                   .literalSuffix = literal(LiteralSuffix),
                   .minimumScale = static_cast<SQLSMALLINT>(column.integer(MinimumScale)),
                   .maximumScale = static_cast<SQLSMALLINT>(column.integer(MaximumScale))}));
}

// Types outside kSignedTypes are never unsigned. From kVersion55 on, the place in that list
// selects a bit: SQL_INTEGER is at 2, so a map of 4 makes it unsigned and leaves SQL_SMALLINT, at
// 1, signed.
bool CorvantisConnection::isUnsignedType(SQLSMALLINT sqlType) const {
  const auto* found = std::ranges::find(kSignedTypes, sqlType);
  if (found == std::end(kSignedTypes)) return false;
  if (session().serverVersion >= kVersion55)
    return server.number(kRSRVC_PID_UNSIGNED_TYPES_MAP) >> (found - kSignedTypes) & 1;
  // An older service has to be judged by its type table; while that is not loaded, the answer is
  // false.
  return std::ranges::any_of(
      typeTable, [&](const auto& type) { return type->sqlType == sqlType && type->isUnsigned; });
}

}  // namespace odbc::client
