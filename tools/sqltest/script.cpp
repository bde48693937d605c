// Taking a script apart.
#include "tools/sqltest/script.h"

#include <algorithm>
#include <charconv>
#include <span>

#include "platform/text.h"

namespace sqltest {
namespace {

// Cuts a script into blocks at blank lines and reads the records of each block. parseScript drops
// comments and line ends but keeps line numbers for the reports; readRecord takes conditions,
// head, SQL and expected values, and hands back the lines behind a halt or hash-threshold. A head
// that cannot be read gives a malformed record and no exception, so the runner can report its
// place.
struct Line {
  int number;
  std::string_view text;
};
using Words = std::vector<std::string_view>;

// The whole word must be a number that fits: "12x" and an overflow both give nullopt.
std::optional<int64_t> numberIn(std::string_view word) {
  int64_t number;
  const auto [end, error] = std::from_chars(word.begin(), word.end(), number);
  return error == std::errc() && end == word.end() ? std::optional(number) : std::nullopt;
}

bool readStatementHead(std::string_view line, const Words& words, Record& record) {
  if (words.size() < 2) return false;
  if (words[1] == "error") {
    // The word is a view into `line`, so the distance between them finds the text behind "error".
    // A comment there counts as no text.
    record.expectedError = platform::trim(line.substr(words[1].end() - line.begin()));
    if (record.expectedError->starts_with('#')) record.expectedError->clear();
    return true;
  }
  if (words[1] == "count" && words.size() == 3) record.number = numberIn(words[2]);
  return words[1] == "ok" || record.number;
}

bool readQueryHead(const Words& words, Record& record) {
  if (words.size() < 2 || words[1].find_first_not_of("IRT") != std::string_view::npos) return false;
  record.types = words[1];
  if (words.size() > 3) record.label = words[3];
  if (words.size() == 2 || words[2] == "nosort") return true;
  // An unknown word sets kValues as well, but the next line then returns false and the record
  // becomes malformed.
  record.sortMode = words[2] == "rowsort" ? SortMode::kRows : SortMode::kValues;
  return words[2] == "rowsort" || words[2] == "valuesort";
}

Record::Kind readHead(std::string_view line, Words words, Record& record) {
  using enum Record::Kind;
  // Drops the first word that starts with '#' and all behind it.
  words.erase(std::ranges::find_if(words, [](auto word) { return word.starts_with('#'); }),
              words.end());
  if (words.empty()) return kMalformed;
  if (words[0] == "statement")
    return readStatementHead(line, words, record) ? kStatement : kMalformed;
  if (words[0] == "query") return readQueryHead(words, record) ? kQuery : kMalformed;
  if (words[0] == "halt") return kHalt;
  if (words[0] == "hash-threshold" && words.size() == 2) record.number = numberIn(words[1]);
  return record.number ? kHashThreshold : kMalformed;
}

// Reads one record from the start of `lines`, and returns the lines that are left.
std::span<const Line> readRecord(std::span<const Line> lines, Record& record) {
  using enum Record::Kind;
  Words words;
  for (;; lines = lines.subspan(1)) {
    words = wordsOf(lines[0].text);
    const bool only = words[0] == "onlyif";
    // The last line of a block is not taken as a condition, so a line is left for the head; a lone
    // "skipif x" becomes malformed.
    if (lines.size() == 1 || words.size() < 2 || (!only && words[0] != "skipif")) break;
    // For lumen, "skipif" gives true != false and skips, while "onlyif" gives true != true and
    // does not. One condition that skips is enough.
    record.skipped |= platform::equalsIgnoreCase(words[1], kEngineName) != only;
  }
  record.line = lines[0].number;
  record.kind = readHead(lines[0].text, words, record);
  // These take no SQL, so another record may follow without a blank line.
  if (record.kind == kHalt || record.kind == kHashThreshold) return lines.subspan(1);

  bool inResult = false;
  for (const Line& line : lines.subspan(1)) {
    if (inResult) {
      record.expected.emplace_back(line.text);
    } else if (line.text == "----") {
      inResult = true;
    } else {
      record.sql.append(record.sql.empty() ? "" : "\n").append(line.text);
    }
  }
  if (record.sql.empty() || (inResult && record.kind != kQuery)) record.kind = kMalformed;
  // The runner prints `sql` in its report, so a malformed record shows its head there.
  if (record.kind == kMalformed) record.sql = lines[0].text;
  return {};
}

}  // namespace

// Newlines are blanks too, because changesData passes SQL of several lines.
std::vector<std::string_view> wordsOf(std::string_view line) {
  constexpr std::string_view kBlanks = " \t\n";
  Words words;
  while (!(line = platform::trim(line, kBlanks)).empty()) {
    words.push_back(line.substr(0, line.find_first_of(kBlanks)));
    line.remove_prefix(words.back().size());
  }
  return words;
}

std::vector<Record> parseScript(std::string_view text) {
  std::vector<Record> records;
  std::vector<Line> block;
  bool inResult = false;
  auto endBlock = [&] {
    // Each call uses up at least one line, so the loop ends; an empty block adds no record.
    for (std::span<const Line> rest = block; !rest.empty();)
      rest = readRecord(rest, records.emplace_back());
    block.clear();
    inResult = false;
  };
  for (int number = 1; !text.empty(); ++number) {
    std::string_view line = text.substr(0, text.find('\n'));
    // The last line may lack its newline, and then size + 1 would reach past the end.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    // An expected value may consist of blanks.
    if (inResult ? line.empty() : platform::trim(line).empty()) {
      endBlock();
    } else if (inResult || line[0] != '#') {
      block.push_back({number, line});
      // From here to the next empty line, a line that starts with '#' is a value and no comment.
      inResult |= line == "----";
    }
  }
  // The last block may end without a blank line.
  endBlock();
  return records;
}

}  // namespace sqltest
