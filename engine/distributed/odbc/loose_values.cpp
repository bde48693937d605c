#include "engine/distributed/odbc/loose_values.h"

#include "engine/distributed/sql_writer.h"
#include "platform/text.h"

namespace engine {
namespace {

using Name = LooseValues::Name;

// The kind of a value is 0 for a fraction, 1 for an integer, 2 for one of more than 53 bits, 3 if
// no DOUBLE is equal to it, 4 for a text, 5 for binary data, as a picture, and 6 for what no
// VARBINARY holds. An empty text counts as no value. Of a column these tell the lowest and the
// highest, as 04 for numbers and texts. SQLite sorts values by their kinds, so an index finds them.
//
// $t is the table, and $x the column.
constexpr std::string_view kSeekKinds =
    "CASE WHEN EXISTS (SELECT 1 FROM $t WHERE $x > '' "
    "OR ($x > 9007199254740992 AND typeof($x) = 'integer') "
    "OR ($x < -9007199254740992 AND typeof($x) = 'integer')) THEN "
    "CASE WHEN NOT EXISTS (SELECT 1 FROM $t WHERE $x > '') "
    "THEN (NOT EXISTS (SELECT 1 FROM $t WHERE typeof($x) = 'real')) || "
    "(2 + EXISTS (SELECT 1 FROM $t WHERE typeof($x) = 'integer' "
    "AND CAST(CAST($x AS REAL) AS INTEGER) <> $x)) "
    "WHEN EXISTS (SELECT 1 FROM $t WHERE $x < '') THEN '04' "
    "WHEN NOT EXISTS (SELECT 1 FROM $t WHERE $x >= x'') THEN '44' "
    "WHEN EXISTS (SELECT 1 FROM $t WHERE $x > '' AND $x < x'') THEN '45' "
    "ELSE 55 + EXISTS (SELECT 1 FROM $t WHERE length($x) > 65535) END "
    "WHEN EXISTS (SELECT 1 FROM $t WHERE $x < '') THEN '00' END";
// In a view that joins a NUMBER to a TEXT by UNION, '300' would be less than '' but for the +.
constexpr std::string_view kKindOfValue =
    "CASE WHEN typeof($x) = 'blob' THEN 5 + (length($x) > 65535) WHEN +$x > '' THEN 4 "
    "WHEN typeof($x) = 'integer' "
    "THEN 1 + ($x NOT BETWEEN -9007199254740992 AND 9007199254740992) "
    "+ (CAST(CAST($x AS REAL) AS INTEGER) <> $x) WHEN +$x < '' THEN 0 END";
// There SQLite also compares the numbers of the second SELECT as texts, if the first gives texts.
constexpr std::string_view kIsComparedAsText = "typeof($x) IN ('integer', 'real') AND NOT $x < ''";

std::u16string filledIn(std::string_view pattern, Name table, Name column) {
  std::u16string text;
  for (size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] == '$')
      text += quotedForDatabase(pattern[++i] == 't' ? table : column);
    else
      text += pattern[i];
  }
  return text;
}

LooseValues::Kind kindOf(std::u16string_view range) {
  using enum LooseValues::Kind;
  const char16_t lowest = range.front(), highest = range.back();
  if (highest < u'2') return lowest == u'1' ? kSmallIntegers : kNumbers;
  if (highest < u'4')
    return lowest > u'0' ? kIntegers : highest == u'2' ? kNumbers : kTextsAndNumbers;
  if (lowest > u'4') return highest == u'5' ? kPictures : kLongPictures;
  return highest > u'4' ? kPicturesAndOthers : range == u"44" ? kTexts : kTextsAndNumbers;
}

}  // namespace

LooseValues::Kinds LooseValues::kindsOf(Name table, const Kinds& columns) {
  if (columns.empty()) {
    tables_.erase(table);
    return {};
  }
  Table& known = tables_[table];
  const TextRow schema =
      session_
          .rowsOf(u"SELECT schema_version, (SELECT type FROM sqlite_master WHERE name = " +
                  quotedForDatabase(table, '\'') + u") FROM pragma_schema_version")
          .at(0);
  if (schema.text(1) != known.schema)
    known = {.schema = schema.text(1), .isView = schema.text(2) == u"view"};
  Names names;
  for (const auto& [column, kind] : columns) {
    known.columns.try_emplace(column, Finding{.kind = kind});
    names.insert(column);
  }
  examine(table, known, std::move(names));
  Kinds kinds;
  for (const auto& [column, finding] : known.columns) kinds[column] = finding.kind;
  return kinds;
}

bool LooseValues::hasChanged(Name table, const DamDbIpInterface::Uses& uses) {
  const auto found = tables_.find(table);
  if (found == tables_.end()) return false;
  Table& known = found->second;
  Names columns;
  for (const auto& [column, finding] : known.columns) {
    const bool isKnown = known.isView ? finding.hasHadValues : known.isLarge;
    if (!isKnown || uses.contains(column)) columns.insert(column);
  }
  bool hasChanged = examine(table, known, std::move(columns));
  for (const auto& [column, isNumber] : uses) {
    const auto finding = known.columns.find(column);
    if (isNumber && finding != known.columns.end() && !finding->second.hasHadValues)
      hasChanged |= std::exchange(finding->second.kind, Kind::kNumbers) != Kind::kNumbers;
  }
  return hasChanged;
}

bool LooseValues::examine(Name table, Table& known, Names columns) {
  if (columns.empty()) return false;
  const std::u16string state = stateOfData();
  std::erase_if(columns, [&](Name column) { return known.columns[column].state == state; });
  if (columns.empty()) return false;
  bool hasChanged = false;
  // A view may have a column that can't be computed, and others that can. After any other failure,
  // as that of a locked database, nothing is known of them.
  succeedsQuietly<BrokenView>([&] {
    if (!known.isView) known.isLarge = hasManyRows(table);
    // An index can only help to seek, which else reads the table twice for each column.
    constexpr size_t kFewColumns = 8;
    const Answers answers = known.isView || columns.size() > kFewColumns
                                ? answersByReading(table, columns)
                                : answersBySeeking(table, columns);
    for (const auto& [column, range] : answers) {
      Finding& finding = known.columns[column];
      finding.state = state;
      // A column that has lost its values stays what it was.
      if (range.empty()) continue;
      finding.hasHadValues = true;
      hasChanged |= std::exchange(finding.kind, kindOf(range)) != kindOf(range);
    }
  });
  return hasChanged;
}

bool LooseValues::hasManyRows(Name table) {
  constexpr int kManyRows = 10'000;
  const std::string query = formatted("SELECT COUNT(*) > %d FROM (SELECT 1 FROM %ls LIMIT %d)",
                                      kManyRows, quotedForDatabase(table), kManyRows + 1);
  return session_.rowsOf(platform::toUtf16(query)).at(0).text(1) == u"1";
}

LooseValues::Answers LooseValues::answersBySeeking(Name table, const Names& columns) {
  std::u16string query;
  for (Name column : columns) {
    query += query.empty() ? u"SELECT " : u", ";
    query += filledIn(kSeekKinds, table, column);
  }
  const TextRow row = session_.rowsOf(query).at(0);
  Answers answers;
  for (Name column : columns) answers[column] = row.text(answers.size() + 1);
  return answers;
}

LooseValues::Answers LooseValues::answersByReading(Name table, const Names& columns) {
  std::u16string query;
  for (Name column : columns) {
    const std::u16string kind = filledIn(kKindOfValue, table, column);
    query += query.empty() ? u"SELECT MIN(" : u", MIN(";
    query += kind;
    query += u") || MAX(CASE WHEN ";
    query += filledIn(kIsComparedAsText, table, column);
    query += u" THEN 4 ELSE ";
    query += kind;
    query += u" END";
    query += u')';
  }
  const TextRow row = session_.rowsOf(query + u" FROM " + quotedForDatabase(table)).at(0);
  Answers answers;
  for (Name column : columns) answers[column] = row.text(answers.size() + 1);
  return answers;
}

bool LooseValues::hasLooseValues(Name table, Name column, XoType type) {
  Look& known = looks_[{table, column}];
  const std::u16string state = stateOfData();
  if (state == known.state) return known.isFound;
  const std::u16string value = quotedForDatabase(column);
  // Conditions pass over an empty text. Others are greater than it, and numbers less.
  const std::u16string condition = type == SQL_DATE
                                       ? value + u" NOT LIKE '____-__-__' AND " + value + u" <> ''"
                                       : value + u" > ''";
  const std::u16string query =
      u"SELECT 1 FROM " + quotedForDatabase(table) + u" WHERE " + condition + u" LIMIT 1";
  known.isFound = !session_.rowsOf(query).empty();
  known.state = state;
  return known.isFound;
}

// Another one after each change, by others or through this connection.
std::u16string LooseValues::stateOfData() {
  return session_.rowsOf(u"SELECT data_version || ' ' || total_changes() FROM pragma_data_version")
      .at(0)
      .text(1);
}

}  // namespace engine
