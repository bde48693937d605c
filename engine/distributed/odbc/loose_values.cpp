#include "engine/distributed/odbc/loose_values.h"

#include "engine/distributed/sql_writer.h"

namespace engine {

std::set<std::u16string> LooseValues::numbersAmong(Name table,
                                                   const std::vector<std::u16string>& columns) {
  std::set<std::u16string> numbers;
  if (columns.empty()) {
    tables_.erase(table);
    return numbers;
  }
  Table& known = tables_[table];
  const std::u16string schema =
      session_.rowsOf(u"SELECT schema_version FROM pragma_schema_version").at(0).text(1);
  if (schema != known.schema) known = {.schema = schema};
  for (const std::u16string& column : columns) known.holdsNumbers.try_emplace(column, false);
  const std::u16string state = stateOfData();
  if (state != known.state) {
    known.state.clear();
    const size_t errors = currentErrors().size();
    try {
      examine(table, known);
      known.state = state;
    } catch (const BrokenView&) {
      // It may have a column that can't be computed, and others that can. After any other failure,
      // as that of a locked database, nothing is known of them.
      currentErrors().resize(errors);
    }
  }
  for (const auto& [column, holdsNumbers] : known.holdsNumbers)
    if (holdsNumbers) numbers.insert(column);
  return numbers;
}

// A column that has lost its values stays what it was, unless a table has been made anew.
void LooseValues::examine(Name table, Table& known) {
  std::vector<std::u16string> columns;
  for (const auto& [column, holdsNumbers] : known.holdsNumbers) columns.push_back(column);
  const auto answersTo = [&](auto question, const char16_t* limit) {
    std::u16string query;
    for (const std::u16string& column : columns)
      query += (query.empty() ? u"SELECT " : u", ") + question(quotedForDatabase(column));
    const std::vector<TextRow> answers =
        session_.rowsOf(query + u" FROM " + quotedForDatabase(table) + limit);
    return answers.empty() ? TextRow{std::vector<std::u16string>(columns.size())} : answers[0];
  };

  // A large table isn't looked at again before each statement, which would take long if one of its
  // columns is never used.
  known.isUnsettled = false;
  const bool isLarge =
      !session_.rowsOf(u"SELECT 1 FROM " + quotedForDatabase(table) + u" LIMIT 1 OFFSET 10000")
           .empty();
  // Many texts aren't read to their end, nor are long ones: what stands for a missing number is
  // short.
  const std::u16string shortest = isLarge ? u"1" : u"20";
  const TextRow first = answersTo(
      [&](const std::u16string& column) {
        return u"typeof(" + column + u") IN ('text', 'blob') AND length(" + column + u") >= " +
               shortest;
      },
      u" LIMIT 1");
  std::vector<std::u16string> unclear;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (first.text(i + 1) == u"1")
      known.holdsNumbers[columns[i]] = false;
    else
      unclear.push_back(columns[i]);
  }
  columns = std::move(unclear);
  if (columns.empty()) return;
  // 0 if all values are numbers, 1 if none is, and between them if some are.
  const TextRow all = answersTo(
      [](const std::u16string& column) {
        return u"AVG(CASE typeof(" + column +
               u") WHEN 'null' THEN NULL WHEN 'real' THEN 0 WHEN 'blob' THEN 1 WHEN 'integer' "
               u"THEN " +
               column + u" NOT BETWEEN -9007199254740992 AND 9007199254740992 ELSE NULLIF(" +
               column + u" <> '', 0) END)";
      },
      u"");
  for (size_t i = 0; i < columns.size(); ++i) {
    const std::u16string& answer = all.text(i + 1);
    if (!answer.empty()) known.holdsNumbers[columns[i]] = answer == u"0.0";
    known.isUnsettled |= !isLarge && answer != u"0.0" && answer != u"1.0";
  }
}

bool LooseValues::isExamined(Name table, Name column) const {
  const auto known = tables_.find(table);
  return known != tables_.end() && known->second.holdsNumbers.contains(column);
}

bool LooseValues::wasUnsettled(Name table) const {
  const auto known = tables_.find(table);
  return known != tables_.end() && known->second.isUnsettled;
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
