// The records of a script in the sqllogictest format. Blank lines separate them, and a line that
// starts with "#" is a comment, except among the expected values.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace sqltest {

// What `skipif` and `onlyif` call us.
inline constexpr std::string_view kEngineName = "lumen";

enum class SortMode { kNone, kRows, kValues };

struct Record {
  enum class Kind { kStatement, kQuery, kHashThreshold, kHalt, kMalformed };

  Kind kind = Kind::kMalformed;
  int line = 0;
  bool skipped = false;  // by its conditions
  std::string sql;       // of a malformed record: its first line

  std::optional<std::string> expectedError;  // a part of the error's text, which may be empty
  std::optional<int64_t> number;             // the rows changed, or the threshold

  std::string types;  // I, R or T for each column
  SortMode sortMode = SortMode::kNone;
  std::string label;
  std::vector<std::string> expected;
};

std::vector<Record> parseScript(std::string_view text);

// The words of a line.
std::vector<std::string_view> wordsOf(std::string_view line);

}  // namespace sqltest
