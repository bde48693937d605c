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

bool isNumber(const std::string& word) { return platform::isDigit(word[word.starts_with('.')]); }
// A sign that has been accepted is no slip, save for one that ends a statement.
bool isWord(const std::string& word) {
  return platform::isLetter(static_cast<unsigned char>(word[0])) || word == ";";
}
bool isLiteral(const std::string& word) {
  return isNumber(word) || word.starts_with('\'') || word == "?";
}

}  // namespace

std::string adviceFor(std::string_view key) {
  const size_t open = key.find('(');
  const std::string anyCall = std::string(key.substr(0, open)) + "()";
  for (const auto& [keys, refused, write] : kAdvice)
    for (const auto part : std::views::split(keys, '|')) {
      const std::string_view known(part.begin(), part.end());
      if (!platform::equalsIgnoreCase(known, key) &&
          (open == key.npos || !platform::equalsIgnoreCase(known, anyCall)))
        continue;
      if (write.empty()) return formatted(" %s", refused);
      return refused.empty() ? formatted(" Write %s.", write)
                             : formatted(" %s is %s.", refused, write);
    }
  return "";
}

std::string adviceFor(std::span<const std::string> words) {
  // The calls around it, from the inside out, say more than the word itself.
  int closed = 0;
  for (size_t at = words.size(); at-- > 1;) {
    if (words[at] == ")" && at + 1 < words.size()) ++closed;
    if (words[at] != "(" || closed-- > 0) continue;
    closed = 0;
    if (std::string advice = adviceFor(words[at - 1] + "()"); !advice.empty()) return advice;
  }
  const std::string& refused = words.back();
  const bool isEnd = refused.empty() || refused == ";";
  std::string advice = isEnd ? "" : adviceFor(refused);
  // LIMIT 10, or INTERVAL '7 days' before another word.
  size_t before = words.size() - 1;
  while (before > 0 && isLiteral(words[--before])) {
  }
  if (advice.empty() && isWord(words[before])) advice = adviceFor(words[before]);
  if (!advice.empty()) return advice;
  return isEnd ? adviceFor("the end") : isNumber(refused) ? adviceFor("0") : "";
}

std::string advised(std::string text, std::string_view key) {
  const std::string advice = adviceFor(key);
  if (!advice.empty() && !text.empty() && !text.ends_with('.')) text += '.';
  return text + advice;
}

}  // namespace engine
