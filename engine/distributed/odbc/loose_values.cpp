#include "engine/distributed/odbc/loose_values.h"

#include "engine/distributed/sql_writer.h"
#include "platform/text.h"

namespace engine {

std::set<std::u16string> LooseValues::numbersAmong(Name table,
                                                   const std::vector<std::u16string>& columns) {
  std::set<std::u16string> numbers;
  if (columns.empty()) {
    tables_.erase(table);
    return numbers;
  }
  Table& known = tables_[table];
  const TextRow schema =
      session_
          .rowsOf(u"SELECT schema_version, (SELECT type FROM sqlite_master WHERE name = " +
                  quotedForDatabase(table, '\'') + u") FROM pragma_schema_version")
          .at(0);
  if (schema.text(1) != known.schema)
    known = {.schema = schema.text(1), .isView = schema.text(2) == u"view"};
  for (const std::u16string& column : columns) known.holdsNumbers.try_emplace(column, false);
  examine(table, known);
  for (const auto& [column, holdsNumbers] : known.holdsNumbers)
    if (holdsNumbers) numbers.insert(column);
  return numbers;
}

bool LooseValues::hasChanged(Name table) {
  const auto known = tables_.find(table);
  if (known == tables_.end() || known->second.isSettled) return false;
  const std::map<std::u16string, bool> before = known->second.holdsNumbers;
  examine(table, known->second);
  return known->second.holdsNumbers != before;
}

void LooseValues::examine(Name table, Table& known) {
  const std::u16string state = stateOfData();
  if (state == known.state) return;
  known.state.clear();
  const size_t errors = currentErrors().size();
  try {
    findNumbers(table, known);
    known.state = state;
  } catch (const BrokenView&) {
    // It may have a column that can't be computed, and others that can. After any other failure,
    // as that of a locked database, nothing is known of them.
    currentErrors().resize(errors);
  }
}

// A column that has lost its values stays what it was.
void LooseValues::findNumbers(Name table, Table& known) {
  constexpr int kManyRows = 10'000;
  // 0 for a number that a DOUBLE holds, 1 for another value, and NULL for a missing one.
  constexpr const char* kIsOther =
      "(CASE typeof(%ls) WHEN 'null' THEN NULL WHEN 'real' THEN 0 WHEN 'blob' THEN 1 "
      "WHEN 'integer' THEN %ls NOT BETWEEN -9007199254740992 AND 9007199254740992 "
      "ELSE NULLIF(%ls <> '', 0) END)";
  std::vector<std::u16string> columns;
  for (const auto& [column, holdsNumbers] : known.holdsNumbers) columns.push_back(column);
  // Many texts aren't read to their end: the first row tells of most.
  int64_t rows = 0;
  for (const bool isWhole : {false, true}) {
    if (columns.empty()) break;
    std::u16string query = isWhole ? u"SELECT COUNT(*)" : u"SELECT 1";
    for (const std::u16string& column : columns) {
      const std::u16string value = quotedForDatabase(column);
      query += isWhole ? u", MAX" : u", ";
      query += platform::toUtf16(formatted(kIsOther, value, value, value));
    }
    const std::vector<TextRow> answers = session_.rowsOf(
        query + u" FROM " + quotedForDatabase(table) + (isWhole ? u"" : u" LIMIT 1"));
    if (answers.empty()) continue;
    rows = answers[0].number(1);
    std::vector<std::u16string> unclear;
    for (size_t i = 0; i < columns.size(); ++i) {
      const std::u16string& answer = answers[0].text(i + 2);
      if (answer == u"1" || (isWhole && answer == u"0"))
        known.holdsNumbers[columns[i]] = answer == u"0";
      else
        unclear.push_back(columns[i]);
    }
    columns = std::move(unclear);
  }
  known.isSettled = rows > kManyRows || (known.isView && columns.empty());
}

bool LooseValues::isExamined(Name table, Name column) const {
  const auto known = tables_.find(table);
  return known != tables_.end() && known->second.holdsNumbers.contains(column);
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
