// Random tables, and random statements on them as people write them. Each has a twin that must have
// the same answer.
//
// The twin of `WHERE p` is `WHERE (p) OR a.id < 0`, with an id that is never negative. No plan can
// take that apart, so each row is tried in the plainest way. This goes for every subquery, too, and
// the tables of FROM are in the opposite order. What can be said by another word has that, as NOT
// EXISTS for NOT IN.
#pragma once

#include <array>
#include <functional>
#include <random>
#include <string>
#include <vector>

namespace same_answers {

using Random = std::mt19937;

struct Column {
  const char* name;
  const char* type;
  std::vector<const char*> values;  // Some rows have NULL. Without values, it counts the rows.
};
extern const std::vector<Column> kColumns;

using Row = std::vector<std::string>;  // the literals of its values
constexpr size_t kTables = 3;
using Tables = std::array<std::vector<Row>, kTables>;  // t1, t2 and t3
Tables randomTables(Random& random);

// A row of the grammar in statements.cpp, with what has been chosen for its symbols.
struct Phrase {
  std::string_view symbol;
  std::string text;  // has kPart in place of each part
  std::vector<Phrase> parts;
  std::string neverTrue;  // a condition for the twin

  static constexpr char kPart = '\0';
  std::string write(bool asTwin) const;
};
Phrase randomStatement(Random& random, bool mayChange);

// Puts parts of phrases in their place as long as `fails` then holds.
void shorten(Phrase& statement, const std::function<bool()>& fails);

}  // namespace same_answers
