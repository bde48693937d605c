/*
 * Settles which types the columns of an SQLite table or view get where the declared type doesn't
 * tell what the values are. findLooseTypes gathers the doubtful columns, has LooseValues find the
 * kinds of their values, and giveTypeOfValues turns each kind into a type and traits. For a view,
 * the SQL of the views behind it decides how many columns are doubtful. For a table, the columns
 * that are still plain DOUBLE afterwards are sampled for long integers and may become BIGINT. The
 * results are written into the caller's columns.
 */
#include "engine/distributed/odbc/loose_types.h"

#include "engine/distributed/odbc/odbc_values.h"
#include "engine/distributed/odbc/union_types.h"
#include "engine/distributed/sql_writer.h"
#include "platform/text.h"

namespace engine {
namespace {

using Name = LooseValues::Name;
using Kind = LooseValues::Kind;

bool holdsPictures(Kind kind) {
  return kind == Kind::kPictures || kind == Kind::kLongPictures || kind == Kind::kPicturesAndOthers;
}

// Whether a view's column holds only what the first SELECT of its UNION declares.
bool isAsDeclared(XoType type, Kind kind) {
  // A column without known values keeps its declaration, whatever that is. Otherwise a text column
  // must hold only texts, and kNumbers suits a DOUBLE but not an integer type, which then becomes
  // a loose DOUBLE.
  if (isText(type) || kind == Kind::kUnknown) return kind == Kind::kUnknown || kind == Kind::kTexts;
  return kind == Kind::kSmallIntegers || kind == Kind::kIntegers ||
         (kind == Kind::kNumbers && !isInteger(type));
}

XoType typeOf(Kind kind) {
  switch (kind) {
    case Kind::kNumbers:
    case Kind::kSmallIntegers: return SQL_DOUBLE;
    case Kind::kIntegers: return SQL_BIGINT;
    case Kind::kPictures: return SQL_VARBINARY;
    case Kind::kLongPictures: return SQL_LONGVARBINARY;
    default: return SQL_VARCHAR;
  }
}

// Takes over only the type and the size, so the name, the traits and hasUnknownType stay as the
// caller has set them.
void giveType(const OdbcSession& session, CatalogColumn& column, XoType type) {
  constexpr int kMostBytes = 65535;
  const CatalogColumn found = engineColumn(*session.dialect, type, {}, kMostBytes, 0);
  column.type = found.type;
  column.size = found.size;
}

void giveTypeOfValues(const OdbcSession& session, CatalogColumn& column, Kind kind) {
  // Pictures, even mixed with others, leave a long binary column as it is. This also clears the
  // flag that findLooseTypes sets on the BLOB columns of a view.
  if (column.type == SQL_LONGVARBINARY && holdsPictures(kind)) {
    column.hasUnknownType = false;
    return;
  }
  if (!column.hasUnknownType && isAsDeclared(column.type, kind)) {
    // The declaration holds, but kIntegers needs BIGINT, since a DOUBLE is exact only up to 2^53.
    // The column doesn't become loose by this.
    if (column.type == SQL_DOUBLE && kind == Kind::kIntegers) giveType(session, column, SQL_BIGINT);
    return;
  }
  // SQLite compares them as texts, by the first SELECT.
  if (!column.hasUnknownType && isText(column.type)) kind = Kind::kTextsAndNumbers;
  const XoType type = typeOf(kind);
  // Only what ends as VARCHAR stays unknown: texts, mixtures and columns without known values.
  // This must follow the tests above, which still need the old flag.
  column.hasUnknownType = type == SQL_VARCHAR;
  giveType(session, column, type);
  column.traits |= kColumnIsLoose;
  if (kind == Kind::kTextsAndNumbers || kind == Kind::kPicturesAndOthers)
    column.traits |= kColumnHasNumbers;
  if (kind == Kind::kUnknown) column.traits |= kColumnIsEmpty;
}

// Loose columns are left out, so one that giveTypeOfValues has just made a DOUBLE isn't sampled
// for long keys.
bool isNumeric(const CatalogColumn& column) {
  return column.type == SQL_DOUBLE && column.traits & kColumnMakesNumbers &&
         !(column.traits & kColumnIsLoose);
}

// SQLite's NUMERIC, a DOUBLE here, may hold keys of 64 bits. Then the first or the last rows have
// such, too, and no fractions unless no DOUBLE is equal to the keys. This gives those columns.
std::vector<std::u16string> longKeysOf(OdbcSession& session, Name table,
                                       const std::vector<std::u16string>& numerics) {
  if (numerics.empty()) return {};
  const bool hasRowIds =
      session
          .rowsOf(
              u"SELECT 1 FROM sqlite_master WHERE (sql LIKE '%without%rowid%' OR "
              u"sql LIKE 'CREATE VIRTUAL%') AND name = " +
              quotedForDatabase(table, '\''))
          .empty();
  // One query serves all columns, with one aggregate for each, so it gives exactly one row even if
  // the table is empty. NOT INDEXED keeps SQLite from reading a column out of an index, whose
  // first rows would be the smallest values rather than the first of the table.
  std::u16string query;
  for (Name column : numerics) {
    const auto rows = [&](const char* order) {
      return formatted("SELECT * FROM (SELECT %ls x FROM %ls NOT INDEXED%s LIMIT 50)",
                       quotedForDatabase(column), quotedForDatabase(table), order);
    };
    // x is halved first because abs() fails for the smallest 64-bit integer. 9007199254740991 / 2
    // gives 4503599627370495 and doesn't count, while 9007199254740992, which is 2^53, does. If
    // fractions are among the rows, an integer must also change on its way through REAL, as
    // 9007199254740993 does.
    query += platform::toUtf16(formatted(
        "%s (SELECT MAX(typeof(x) = 'integer' AND abs(x / 2) >= 4503599627370496) AND "
        "(MAX(typeof(x) = 'integer' AND CAST(CAST(x AS REAL) AS INTEGER) <> x) OR NOT "
        "MAX(typeof(x) = 'real')) FROM (%s UNION ALL %s))",
        query.empty() ? "SELECT" : ",", rows(""), rows(hasRowIds ? " ORDER BY _rowid_ DESC" : "")));
  }
  const TextRow row = session.rowsOf(query).at(0);
  std::vector<std::u16string> found;
  for (size_t i = 0; i < numerics.size(); ++i)
    if (row.text(i + 1) == u"1") found.push_back(numerics[i]);
  return found;
}

// As a whole word, since `move` is none of `stock_moves`.
bool mentions(const std::vector<std::u16string>& texts, std::u16string_view name) {
  const std::u16string quoted = quotedForDatabase(platform::toLower(name));
  const std::u16string_view sought = std::u16string_view(quoted).substr(1, quoted.size() - 2);
  return std::ranges::any_of(texts, [&](std::u16string_view original) {
    // The added spaces give a name at either end of the text a neighbour to test, and let the
    // search start at 1.
    const std::u16string text = u' ' + platform::toLower(original) + u' ';
    size_t at = 0;
    while ((at = text.find(sought, at + 1)) != text.npos)
      if (!isOfWord(text[at - 1]) && !isOfWord(text[at + sought.size()])) return true;
    return false;
  });
}

// The text that has created the view, and those of the views that it reads.
std::vector<std::u16string> textsBehind(OdbcSession& session, Name view,
                                        const std::u16string& text) {
  std::vector<TextRow> others =
      session.rowsOf(u"SELECT name, sql FROM sqlite_master WHERE type = 'view' AND name <> " +
                     quotedForDatabase(view, '\''));
  std::vector<std::u16string> texts{text};
  // Repeats until a pass adds nothing, since a view may be listed before the one that reads it. If
  // the view reads a, a reads b, and b is listed first, the first pass takes a and the second b.
  // What is taken leaves `others`, so the loop ends.
  for (size_t known = 0; std::exchange(known, texts.size()) < texts.size();) {
    std::erase_if(others, [&](const TextRow& other) {
      const bool isRead = mentions(texts, other.text(1));
      if (isRead) texts.push_back(other.text(2));
      return isRead;
    });
  }
  return texts;
}

// To look for long keys in the view itself would take as long as to compute it.
bool readsLongKeys(OdbcSession& session, const std::vector<std::u16string>& texts) {
  std::map<std::u16string, std::vector<std::u16string>> numerics;
  for (const TextRow& row : session.rowsOf(
           u"SELECT t.name, c.name FROM sqlite_master t, pragma_table_xinfo(t.name) c WHERE "
           u"t.type = 'table' AND t.sql NOT LIKE 'CREATE VIRTUAL%' AND "
           u"(c.type LIKE 'NUMERIC%' OR c.type LIKE 'DEC%')"))
    numerics[row.text(1)].push_back(row.text(2));
  // The names are compared first, so only tables that the view reads are sampled. One long key in
  // any of them is enough, as it isn't known which column of the view it reaches.
  return std::ranges::any_of(numerics, [&](const auto& each) {
    return mentions(texts, each.first) && !longKeysOf(session, each.first, each.second).empty();
  });
}

}  // namespace

void findLooseTypes(OdbcSession& session, LooseValues& values, Name table,
                    std::vector<CatalogColumn>& columns) {
  // The version loses its first two characters, and the cast stops at the next point: 3.41.2
  // becomes 41.2, then 41, which is more than 40.
  const std::vector<TextRow> views = session.rowsOf(
      u"SELECT CAST(substr(sqlite_version(), 3) AS INTEGER) > 40, sql "
      u"FROM sqlite_master WHERE type = 'view' AND name = " +
      quotedForDatabase(table, '\''));
  const bool isView = !views.empty();
  // SQLite 3.41 and later say BLOB of what a view selects without a type, too.
  const bool mayBeNoBlob = isView && views.front().text(1) == u"1";
  const std::vector<std::u16string> texts =
      isView ? textsBehind(session, table, views.front().text(2)) : std::vector<std::u16string>();
  const bool mayBeOfAnyType =
      std::ranges::any_of(texts, [&](const auto& text) { return joinsTypes(session, text); });
  // The cheap tests come first, since readsLongKeys queries the tables.
  const bool mayHaveLongKeys =
      isView && std::ranges::any_of(columns, isNumeric) && readsLongKeys(session, texts);
  LooseValues::Kinds unclear;
  for (CatalogColumn& column : columns) {
    column.hasUnknownType |= mayBeNoBlob && column.type == SQL_LONGVARBINARY;
    if (column.hasUnknownType ||
        (mayBeOfAnyType && (isNumber(column.type) || isText(column.type))) ||
        (mayHaveLongKeys && isNumeric(column)))
      unclear[column.name] =
          column.hasUnknownType && column.type == SQL_DOUBLE ? Kind::kNumbers : Kind::kUnknown;
  }
  // The answer must have an entry for each name in `unclear`, or at() below throws.
  const LooseValues::Kinds kinds = values.kindsOf(table, unclear);
  for (CatalogColumn& column : columns) {
    if (!unclear.contains(column.name)) continue;
    giveTypeOfValues(session, column, kinds.at(column.name));
    if (isView && column.traits & kColumnIsLoose) column.traits |= kColumnIsComputed;
  }
  // For a view, long keys were already dealt with through `unclear`. A table is sampled only now,
  // when the loop above has marked its loose columns.
  if (isView) return;
  std::vector<std::u16string> numerics;
  for (const CatalogColumn& column : columns)
    if (isNumeric(column)) numerics.push_back(column.name);
  const std::vector<std::u16string> longKeys = longKeysOf(session, table, numerics);
  for (CatalogColumn& column : columns)
    if (std::ranges::count(longKeys, column.name)) giveType(session, column, SQL_BIGINT);
}

}  // namespace engine
