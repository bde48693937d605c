#include "engine/distributed/odbc/loose_values.h"

#include "engine/distributed/sql_writer.h"
#include "platform/text.h"

namespace engine {
namespace {

// Each %ls is the column or the table. The answer is 0 if there are only numbers that a DOUBLE
// holds, 1 if there are only binary values, as pictures, and none if there are no values, for which
// an empty text counts, too. Otherwise it is greater. To SQLite texts and pictures are greater than
// any number, so an index finds them.
constexpr const char* kSeekKinds =
    "CASE WHEN EXISTS (SELECT 1 FROM %ls WHERE %ls > '' "
    "OR (%ls > 9007199254740992 AND typeof(%ls) = 'integer') "
    "OR (%ls < -9007199254740992 AND typeof(%ls) = 'integer')) "
    "THEN 1 + EXISTS (SELECT 1 FROM %ls WHERE typeof(%ls) <> 'blob' AND %ls <> '') "
    "WHEN EXISTS (SELECT 1 FROM %ls WHERE %ls < '') THEN 0 END";
// The same of a single value.
constexpr const char* kKind =
    "CASE WHEN typeof(%ls) = 'blob' THEN 1 WHEN %ls > '' THEN 2 WHEN typeof(%ls) = 'integer' "
    "THEN 2 * (%ls NOT BETWEEN -9007199254740992 AND 9007199254740992) WHEN %ls < '' THEN 0 END "
    "AS k%d";

}  // namespace

LooseValues::Types LooseValues::typesOf(Name table, const Types& columns) {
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
  for (const auto& [column, type] : columns) {
    known.columns.try_emplace(column, Finding{.type = type});
    names.insert(column);
  }
  examine(table, known, std::move(names));
  Types types;
  for (const auto& [column, finding] : known.columns) types[column] = finding.type;
  return types;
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
      hasChanged |= std::exchange(finding->second.type, SQL_DOUBLE) != SQL_DOUBLE;
  }
  return hasChanged;
}

bool LooseValues::examine(Name table, Table& known, Names columns) {
  if (columns.empty()) return false;
  const std::u16string state = stateOfData();
  std::erase_if(columns, [&](Name column) { return known.columns[column].state == state; });
  if (columns.empty()) return false;
  bool hasChanged = false;
  const size_t errors = currentErrors().size();
  try {
    if (!known.isView) known.isLarge = hasManyRows(table);
    // An index can only help to seek, which else reads the table twice for each column.
    constexpr size_t kFewColumns = 8;
    const Answers answers = known.isView || columns.size() > kFewColumns
                                ? answersByReading(table, std::move(columns))
                                : answersBySeeking(table, columns);
    for (const auto& [column, kind] : answers) {
      Finding& finding = known.columns[column];
      finding.state = state;
      // A column that has lost its values stays what it was.
      if (kind.empty()) continue;
      const XoType type = kind == u"0" ? SQL_DOUBLE : kind == u"1" ? SQL_VARBINARY : SQL_VARCHAR;
      finding.hasHadValues = true;
      hasChanged |= std::exchange(finding.type, type) != type;
    }
  } catch (const BrokenView&) {
    // It may have a column that can't be computed, and others that can. After any other failure,
    // as that of a locked database, nothing is known of them.
    currentErrors().resize(errors);
  }
  return hasChanged;
}

bool LooseValues::hasManyRows(Name table) {
  constexpr int kManyRows = 10'000;
  const std::string query = formatted("SELECT COUNT(*) > %d FROM (SELECT 1 FROM %ls LIMIT %d)",
                                      kManyRows, quotedForDatabase(table), kManyRows + 1);
  return session_.rowsOf(platform::toUtf16(query)).at(0).text(1) == u"1";
}

LooseValues::Answers LooseValues::answersBySeeking(Name table, const Names& columns) {
  const std::u16string from = quotedForDatabase(table);
  std::u16string query;
  for (Name column : columns) {
    query += query.empty() ? u"SELECT " : u", ";
    const std::u16string value = quotedForDatabase(column);
    query += platform::toUtf16(formatted(kSeekKinds, from, value, value, value, value, value, from,
                                         value, value, from, value));
  }
  const TextRow row = session_.rowsOf(query).at(0);
  Answers answers;
  for (Name column : columns) answers[column] = row.text(answers.size() + 1);
  return answers;
}

// A view is computed, or a table read, once for all, if the first row doesn't tell enough.
LooseValues::Answers LooseValues::answersByReading(Name table, Names columns) {
  Answers answers;
  for (const bool isWhole : {false, true}) {
    if (columns.empty()) break;
    std::string kinds, summary;
    int number = 0;
    for (Name column : columns) {
      const std::u16string value = quotedForDatabase(column);
      const std::string separator = number++ > 0 ? ", " : "SELECT ";
      kinds += separator + formatted(kKind, value, value, value, value, value, number);
      summary += separator + formatted("MAX(k%d) + (MIN(k%d) < MAX(k%d))", number, number, number);
    }
    kinds += formatted(" FROM %ls", quotedForDatabase(table));
    const std::vector<TextRow> rows = session_.rowsOf(platform::toUtf16(
        isWhole ? formatted("%s FROM (%s)", summary, kinds) : formatted("%s LIMIT 1", kinds)));
    number = 0;
    for (Name column : columns) answers[column] = rows.empty() ? u"" : rows[0].text(++number);
    std::erase_if(columns, [&](Name column) { return answers[column] == u"2"; });
  }
  return answers;
}

bool LooseValues::hasOddValues(Name table, Name column, XoType type) {
  Oddity& known = oddities_[{table, column}];
  const std::u16string state = stateOfData();
  if (state == known.state) return known.isFound;
  const std::u16string value = quotedForDatabase(column);
  // Conditions pass over an empty text. Others are greater than it, and numbers less.
  const std::u16string isOdd = type == SQL_DATE
                                   ? value + u" NOT LIKE '____-__-__' AND " + value + u" <> ''"
                                   : value + u" > ''";
  const std::u16string query =
      u"SELECT 1 FROM " + quotedForDatabase(table) + u" WHERE " + isOdd + u" LIMIT 1";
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
