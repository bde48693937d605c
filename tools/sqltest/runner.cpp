// Printing values the way scripts have them, and comparing.
#include "tools/sqltest/runner.h"

#include <openssl/evp.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ostream>
#include <stdexcept>

#include "platform/text.h"

namespace sqltest {
namespace {

using Values = std::vector<std::string>;

// Judges each answer against its record. Runner::run obeys halt and hash-threshold, gives the
// other records to the database, and sends an unexpected error to noteRefusal and the rest to
// checkQuery or checkStatement, where an empty difference means a pass. Queries are compared as
// printed text, either value by value or by one hash line. Labels and the threshold last for one
// script, while totals and refusals gather over all runs until printSummary.
constexpr std::string_view kHashWords = " values hashing to ";
// Cuts long lists in reports; the comparison and the hash still take all values.
constexpr size_t kValuesShown = 40;

// The first call measures and the second writes, with its terminator landing on the string's own.
// The number 2 with 3 decimals gives "2.000".
std::string withDecimals(long double number, int decimals) {
  std::string text(std::snprintf(nullptr, 0, "%.*Lf", decimals, number), '\0');
  std::snprintf(text.data(), text.size() + 1, "%.*Lf", decimals, number);
  return text;
}

// Adding 0 turns a negative zero into zero.
std::string printed(const std::optional<std::string>& value, char type) {
  // NULL must be settled first, because the number formats read the text behind the pointer.
  if (!value) return "NULL";
  // Where long double is wider than double, 9007199254740993 keeps its last digit. -0.5 is cut to
  // -0 and printed as "0".
  if (type == 'I') return withDecimals(std::trunc(std::strtold(value->c_str(), nullptr)) + 0, 0);
  if (type == 'R') return withDecimals(std::strtod(value->c_str(), nullptr) + 0, 3);
  if (value->empty()) return "(empty)";
  std::string text = *value;
  // Works byte by byte, so one character of two UTF-8 bytes becomes "@@".
  std::ranges::replace_if(
      text, [](unsigned char byte) { return byte < ' ' || byte > '~'; }, '@');
  return text;
}

// The width is not zero, since a query head has at least one type letter. checkQuery has already
// compared it with the answer's column count, so the values fill whole rows.
Values printedValues(const Record& record, const Answer& answer) {
  const size_t width = record.types.size();
  std::vector<Values> rows(answer.values.size() / width);
  for (size_t i = 0; i < answer.values.size(); ++i)
    rows[i / width].push_back(printed(answer.values[i], record.types[i % width]));
  // Rows are compared as printed text, so "10" comes before "2".
  if (record.sortMode == SortMode::kRows) std::ranges::sort(rows);
  Values values;
  for (Values& row : rows) std::ranges::move(row, std::back_inserter(values));
  // This sort ignores rows: 2, y, 10, x becomes 10, 2, x, y.
  if (record.sortMode == SortMode::kValues) std::ranges::sort(values);
  return values;
}

// A newline follows each value, the last one too, so a single 1 is hashed as "1\n".
std::string hashLine(const Values& values) {
  std::string lines;
  for (const std::string& value : values) lines.append(value) += '\n';
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size;
  if (!EVP_Digest(lines.data(), lines.size(), digest, &size, EVP_md5(), nullptr))
    throw std::runtime_error("MD5 is not available");
  constexpr char kDigits[] = "0123456789abcdef";
  std::string line = std::to_string(values.size()).append(kHashWords);
  for (unsigned i = 0; i < size; ++i) line += {kDigits[digest[i] / 16], kDigits[digest[i] % 16]};
  return line;
}

// Rows are parted by a bar: with width 2 the values 2, y, 10, x give " 2 y | 10 x".
std::string shown(const Values& values, size_t width) {
  std::string text = values.empty() ? " no rows" : "";
  for (size_t i = 0; i < values.size() && i < kValuesShown; ++i)
    text.append(i % width ? " " : i ? " | " : " ").append(values[i]);
  if (values.size() > kValuesShown) text += " ... (" + std::to_string(values.size()) + " values)";
  return text;
}

// After such a statement has been refused, the script's expectations no longer hold.
bool changesData(std::string_view sql) {
  // `words` holds views into this string, so it has to stay alive beside them.
  const std::string upper = platform::toUpper(sql);
  const auto words = wordsOf(upper);
  auto wordIsOneOf = [&](size_t place, std::initializer_list<std::string_view> wanted) {
    return place < words.size() && std::ranges::count(wanted, words[place]);
  };
  return wordIsOneOf(0, {"INSERT", "UPDATE", "DELETE", "REPLACE", "MERGE", "TRUNCATE", "ALTER"}) ||
         (wordIsOneOf(0, {"CREATE", "DROP"}) && wordIsOneOf(1, {"TABLE", "TRIGGER"}));
}

std::ostream& operator<<(std::ostream& out, const Counts& counts) {
  return out << counts.passed << " passed, " << counts.wrong << " wrong, " << counts.refused
             << " refused, " << counts.skipped << " skipped";
}

// A malformed record counts as a test, so a misspelt head is reported as wrong and not passed
// over.
bool isTest(const Record& record) {
  return record.kind != Record::Kind::kHalt && record.kind != Record::Kind::kHashThreshold;
}

}  // namespace

std::string Runner::checkStatement(const Record& record, const Answer& answer) const {
  if (record.expectedError && !answer.error) return "it succeeded, but should have failed";
  // A plain "statement error" leaves an empty text here, which is found in any message.
  if (record.expectedError && answer.error->find(*record.expectedError) == std::string::npos)
    return "expected an error with: " + *record.expectedError + "\n  got: " + *answer.error;
  if (record.number && *record.number != answer.rowsChanged)
    return "expected " + std::to_string(*record.number) + " rows changed, got " +
           std::to_string(answer.rowsChanged);
  return {};
}

std::string Runner::checkQuery(const Record& record, const Answer& answer) {
  const size_t width = record.types.size();
  // Must come before printedValues, which relies on equal widths.
  if (answer.columnCount != width)
    return "expected " + std::to_string(width) + " columns, got " +
           std::to_string(answer.columnCount);
  const Values values = printedValues(record, answer);
  const Values& expected = record.expected;
  // The expected values decide whether hashes are compared; hash-threshold has no part in it.
  const bool hashed = expected.size() == 1 && expected[0].find(kHashWords) != std::string::npos;
  const std::string hash = hashLine(values);

  if (hashed ? expected[0] != hash : expected != values) {
    std::string difference =
        "expected:" + shown(expected, width) + "\n  got:" + shown(values, width);
    // The threshold matters here alone: it adds the hash to the report of a long result.
    if (hashed || (hashThreshold_ && values.size() > hashThreshold_))
      difference += "\n  that is " + hash;
    if (hashed) return difference;
    // If one list is the start of the other, the place is where the shorter ends: expected 2, got
    // 2 and 10, gives place 1, reported as value 2.
    const size_t place = std::ranges::mismatch(expected, values).in1 - expected.begin();
    return difference + "\n  the first difference is value " + std::to_string(place + 1);
  }
  // emplace keeps the first hash of a label, so later results are compared with that one. A result
  // that was wrong above is not remembered.
  if (!record.label.empty() && hashOfLabel_.emplace(record.label, hash).first->second != hash)
    return "the result differs from an earlier one labelled " + record.label;
  return {};
}

void Runner::noteRefusal(const std::string& place, const Record& record, const std::string& error) {
  // The rest of a long message tends to be the statement itself.
  constexpr size_t kMessageShown = 120;
  // Refusals are grouped by the first line of the message, cut at 120 characters. Without a
  // newline, find gives npos and the minimum is 120.
  Refusals& refusals = refusals_[error.substr(0, std::min(error.find('\n'), kMessageShown))];
  if (!refusals.count++) refusals.firstPlace = place;
  if (!allowUnsupported_) out_ << place << ": refused: " << record.sql << "\n  " << error << '\n';
}

void Runner::run(const std::string& name, const std::vector<Record>& records, Database& database) {
  using enum Record::Kind;
  // Runner outlives a script, so what belongs to the last one is cleared here.
  hashOfLabel_.clear();
  hashThreshold_ = 0;
  Counts counts;
  bool ended = false;
  for (const Record& record : records) {
    if (record.skipped || ended) {
      counts.skipped += isTest(record);
      continue;
    }
    if (record.kind == kHalt) ended = true;
    if (record.kind == kHashThreshold) hashThreshold_ = *record.number;
    if (!isTest(record)) continue;

    const std::string place = name + ":" + std::to_string(record.line);
    // A malformed record does not reach the database; its empty answer leads to "this is no
    // record" below.
    const Answer answer = record.kind == kMalformed ? Answer{} : database.run(record.sql);
    if (answer.error && !record.expectedError) {
      ++counts.refused;
      noteRefusal(place, record, *answer.error);
      // A refused SELECT lets the script go on, while after a refused INSERT the remaining tests
      // are counted as skipped.
      ended = changesData(record.sql);
      if (ended) out_ << place << ": the script ends here, because a change of data was refused\n";
      continue;
    }
    const std::string difference = record.kind == kQuery       ? checkQuery(record, answer)
                                   : record.kind == kStatement ? checkStatement(record, answer)
                                                               : "this is no record";
    ++(difference.empty() ? counts.passed : counts.wrong);
    if (!difference.empty())
      out_ << place << ": wrong: " << record.sql << "\n  " << difference << '\n';
  }
  out_ << name << ": " << counts << '\n' << std::flush;
  for (const auto count : {&Counts::passed, &Counts::wrong, &Counts::refused, &Counts::skipped})
    total_.*count += counts.*count;
}

void Runner::printSummary() const {
  std::vector<std::pair<std::string, Refusals>> sorted(refusals_.begin(), refusals_.end());
  // Equal counts keep the map's order, which is by message.
  std::ranges::stable_sort(sorted, std::greater(),
                           [](const auto& each) { return each.second.count; });
  if (!sorted.empty()) out_ << "Refusals:\n";
  for (const auto& [message, refusals] : sorted)
    out_ << "  " << refusals.count << " x " << message << " (first at " << refusals.firstPlace
         << ")\n";
  // Counts failures by the same rule as succeeded().
  out_ << "Total: " << total_ << "; " << total_.wrong + (allowUnsupported_ ? 0 : total_.refused)
       << " failed\n";
}

}  // namespace sqltest
