/*
 * Builds the sentence that tells a user what to write in place of something this dialect refuses.
 * A key, or the words parsed so far, is matched to a row of a constant table, and the row is then
 * worded with a leading space, ready to follow an error's text. Where no row fits, a null pointer
 * is passed on and becomes an empty sentence.
 */
#include "engine/base/advice.h"

#include <ranges>

#include "platform/digits.h"
#include "platform/text.h"

namespace engine {
namespace {

struct Advice {
  std::string_view keys, refused, write;
};
constexpr Advice kAdvice[] = {
#include "engine/base/advice.inc"
};

// For ".5" the second character is tested; a lone "." meets the string's terminating null there
// and is no number.
bool isNumber(const std::string& word) { return platform::isDigit(word[word.starts_with('.')]); }
// A sign that has been accepted is no slip, save for one that ends a statement or begins a name.
bool isWord(const std::string& word) {
  return platform::isLetter(static_cast<unsigned char>(word[0])) || word == ";" || word == ":";
}
bool isLiteral(const std::string& word) {
  return isNumber(word) || word.starts_with('\'') || word == "?";
}

const Advice* rowOf(std::string_view key) {
  const size_t open = key.find('(');
  // "TRIM(2)" is also looked up as "TRIM()", so that one key can cover any number of arguments.
  const std::string anyCall = std::string(key.substr(0, open)) + (open == key.npos ? "" : "()");
  for (const Advice& row : kAdvice)
    for (const auto part : std::views::split(row.keys, '|')) {
      const std::string_view known(part.begin(), part.end());
      if (platform::equalsIgnoreCase(known, key) || platform::equalsIgnoreCase(known, anyCall))
        return &row;
    }
  return nullptr;
}

// Needs at least one word; the last is the refused one, empty or ";" at the end of the statement.
const Advice* rowOf(std::span<const std::string> words) {
  const std::string& refused = words.back();
  const bool isEnd = refused.empty() || refused == ";";
  const Advice* const own = isEnd ? nullptr : rowOf(refused);
  // The innermost call around it that has a row.
  const Advice* call = nullptr;
  // Calls already closed are skipped: in F ( G ( a ) b the ")" cancels G's "(", and F is looked
  // up. A ")" that is itself the refused word isn't counted, so its call still counts as open.
  int closed = 0;
  for (size_t at = words.size(); !call && at-- > 1;) {
    if (words[at] == ")" && at + 1 < words.size()) ++closed;
    if (words[at] != "(" || closed-- > 0) continue;
    closed = 0;
    call = rowOf(words[at - 1] + "()");
  }
  // Steps back over literals: for INTERVAL '7 days' AND, `next` goes from 2 to 1 and `last` is
  // INTERVAL.
  size_t next = words.size() - 1;
  while (next > 1 && isLiteral(words[next - 1])) --next;
  const std::string& last = words[next > 0 ? next - 1 : 0];
  const Advice* const before = isWord(last) ? rowOf(last) : nullptr;
  // What is written otherwise here says most, as in INTERVAL '7 days' AND.
  for (const Advice* row : {call, own, isLiteral(words[next]) ? before : nullptr})
    if (row && !row->write.empty()) return row;
  for (const Advice* row : {call, own, before})  // ORDER BY date name lacks a comma.
    if (row && (row->write.empty() || last == ":" || refused == "(")) return row;
  return isEnd ? rowOf("the end") : isNumber(refused) ? rowOf("0") : nullptr;
}

std::string sentenceOf(const Advice* row) {
  if (!row) return "";
  // Without `write`, `refused` is a whole sentence of its own.
  if (row->write.empty()) return formatted(" %s", row->refused);
  return row->refused.empty() ? formatted(" Write %s.", row->write)
                              : formatted(" %s is %s.", row->refused, row->write);
}

}  // namespace

std::string adviceFor(std::string_view key) { return sentenceOf(rowOf(key)); }
std::string adviceFor(std::span<const std::string> words) { return sentenceOf(rowOf(words)); }

std::string advised(std::string text, std::string_view key) {
  const std::string advice = adviceFor(key);
  if (!advice.empty() && !text.empty() && !text.ends_with('.')) text += '.';
  return text + advice;
}

}  // namespace engine
