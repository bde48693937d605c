#include "engine/distributed/odbc/loose_types.h"

#include "engine/distributed/odbc/odbc_values.h"
#include "engine/distributed/odbc/union_types.h"
#include "engine/distributed/sql_writer.h"

namespace engine {
namespace {

using Name = LooseValues::Name;
using Kind = LooseValues::Kind;

bool holdsPictures(Kind kind) {
  return kind == Kind::kPictures || kind == Kind::kLongPictures || kind == Kind::kPicturesAndOthers;
}

// Whether a view's column holds only what the first SELECT of its UNION declares.
bool isAsDeclared(XoType type, Kind kind) {
  if (isText(type) || kind == Kind::kUnknown) return kind == Kind::kUnknown || kind == Kind::kTexts;
  return kind == Kind::kSmallIntegers || kind == Kind::kIntegers ||
         (kind == Kind::kNumbers && !isInteger(type));
}

XoType typeOf(Kind kind) {
  switch (kind) {
    case Kind::kNumbers:
    case Kind::kSmallIntegers:
      return SQL_DOUBLE;
    case Kind::kIntegers:
      return SQL_BIGINT;
    case Kind::kPictures:
      return SQL_VARBINARY;
    case Kind::kLongPictures:
      return SQL_LONGVARBINARY;
    default:
      return SQL_VARCHAR;
  }
}

void giveType(const OdbcSession& session, CatalogColumn& column, XoType type) {
  constexpr int kMostBytes = 65535;
  const CatalogColumn found = engineColumn(*session.dialect, type, {}, kMostBytes, 0);
  column.type = found.type;
  column.size = found.size;
}

void giveTypeOfValues(const OdbcSession& session, CatalogColumn& column, Kind kind) {
  if (column.type == SQL_LONGVARBINARY && holdsPictures(kind)) {
    column.foreign = false;
    return;
  }
  if (!column.foreign && isAsDeclared(column.type, kind)) {
    if (column.type == SQL_DOUBLE && kind == Kind::kIntegers) giveType(session, column, SQL_BIGINT);
    return;
  }
  // SQLite compares them as texts, by the first SELECT.
  if (!column.foreign && isText(column.type)) kind = Kind::kMixed;
  const XoType type = typeOf(kind);
  column.foreign = type == SQL_VARCHAR;
  giveType(session, column, type);
  column.writtenAs |= kColumnTakesAnything;
  if (kind == Kind::kMixed || kind == Kind::kPicturesAndOthers) column.writtenAs |= kColumnIsMixed;
  if (kind == Kind::kUnknown) column.writtenAs |= kColumnIsEmpty;
}

// SQLite's NUMERIC, a DOUBLE here, may hold keys of 64 bits. Then the first rows have such, too.
void findLongKeys(OdbcSession& session, Name table, std::vector<CatalogColumn>& columns) {
  std::vector<CatalogColumn*> numerics;
  std::u16string query;
  for (CatalogColumn& column : columns) {
    if (column.type != SQL_DOUBLE || !(column.writtenAs & kColumnMakesNumbers) ||
        column.writtenAs & kColumnTakesAnything)
      continue;
    numerics.push_back(&column);
    query += query.empty() ? u"SELECT " : u", ";
    query += u"EXISTS (SELECT 1 FROM (SELECT ";
    query += quotedForDatabase(column.name);
    query += u" x FROM ";
    query += quotedForDatabase(table);
    query +=
        u" NOT INDEXED LIMIT 100) WHERE typeof(x) = 'integer' AND abs(x / 2) >= 4503599627370496)";
  }
  if (numerics.empty()) return;
  const TextRow row = session.rowsOf(query).at(0);
  for (size_t i = 0; i < numerics.size(); ++i)
    if (row.text(i + 1) == u"1") giveType(session, *numerics[i], SQL_BIGINT);
}

}  // namespace

void findLooseTypes(OdbcSession& session, LooseValues& values, Name table,
                    std::vector<CatalogColumn>& columns) {
  const std::vector<TextRow> views = session.rowsOf(
      u"SELECT CAST(substr(sqlite_version(), 3) AS INTEGER) > 40 "
      u"FROM sqlite_master WHERE type = 'view' AND name = " +
      quotedForDatabase(table, '\''));
  const bool isView = !views.empty();
  // SQLite 3.41 and later say BLOB of what a view selects without a type, too.
  const bool mayBeNoBlob = isView && views.front().text(1) == u"1";
  const bool joinsTypes = isView && mayJoinTypes(session, table);
  LooseValues::Kinds unclear;
  for (CatalogColumn& column : columns) {
    column.foreign |= mayBeNoBlob && column.type == SQL_LONGVARBINARY;
    if (column.foreign || (joinsTypes && (isNumber(column.type) || isText(column.type))))
      unclear[column.name] =
          column.foreign && column.type == SQL_DOUBLE ? Kind::kNumbers : Kind::kUnknown;
  }
  const LooseValues::Kinds kinds = values.kindsOf(table, unclear);
  for (CatalogColumn& column : columns)
    if (unclear.contains(column.name)) giveTypeOfValues(session, column, kinds.at(column.name));
  if (!isView) findLongKeys(session, table, columns);
}

}  // namespace engine
