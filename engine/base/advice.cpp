// A row is found by the words around the one at which a statement was refused, so that a slip
// elsewhere gets no advice by it.
#include "engine/base/advice.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "platform/digits.h"
#include "platform/text.h"

namespace engine {
namespace {

struct Advice {
  std::string_view refused, write;
};
constexpr Advice kAdvice[] = {
#include "engine/base/advice.inc"
};

auto piecesOf(std::string_view text, std::string_view separator) {
  return std::views::split(text, separator) | std::views::transform([](auto piece) {
           return std::string_view(piece.begin(), piece.end());
         });
}

bool standsFor(std::string_view word, std::string_view found) {
  const auto isFound = [&](auto each) { return platform::equalsIgnoreCase(each, found); };
  if (word == "_" || isFound(word) || std::ranges::any_of(piecesOf(word, "|"), isFound))
    return true;
  const bool isNumber = platform::isDigit(found[0]);
  if (word == "0@") return isNumber && found.find_first_not_of("0123456789.") != found.npos;
  if (word == ".0") return found[0] == '.' && found.size() > 1;
  if (word == "0") return isNumber || found == "?";
  if (word == "'") return found[0] == '\'';
  return word == "@" && (platform::isLetter(static_cast<unsigned char>(found[0])) ||
                         found[0] == '_' || found[0] == '"' || found[0] == '[');
}

// Whether the words from `at` on are those of `pattern`, and the refused one is among them.
bool fits(std::string_view pattern, std::span<const std::string> words, size_t at, size_t refused) {
  for (const std::string_view word : piecesOf(pattern, " ")) {
    if (word == "...") {
      if (at > refused) return false;
      at = refused;
    } else if (at == words.size() || !standsFor(word, words[at++])) {
      return false;
    }
  }
  return at > refused;
}

}  // namespace

std::string adviceFor(std::span<const std::string> words, size_t refused) {
  constexpr size_t kMostWords = 8;  // of a pattern; a statement may have thousands
  for (const auto& [patterns, write] : kAdvice)
    for (const std::string_view pattern : piecesOf(patterns, "  ")) {
      const bool reachesFar = pattern.find("...") != pattern.npos;
      for (size_t start = reachesFar || refused < kMostWords ? 0 : refused - kMostWords;
           start <= refused; ++start) {
        if (!fits(pattern, words, start, refused)) continue;
        std::string advice(write);
        for (size_t at = 0; (at = advice.find('@', at)) != advice.npos;) {
          const std::string& word = words[start + advice[at + 1] - '1'];
          advice.replace(at, 2, word);
          at += word.size();
        }
        return " Write " + advice + '.';
      }
    }
  // The calls around it, from the inside out.
  int closed = 0;
  for (size_t at = refused; at-- > 1;) {
    closed += words[at] == ")" ? 1 : words[at] == "(" ? -1 : 0;
    if (closed >= 0) continue;
    closed = 0;
    const std::string advice = adviceFor(std::array{words[at - 1], words[at]}, 1);
    if (!advice.empty()) return advice;
  }
  return "";
}

std::string advised(std::string text, std::string_view refused) {
  std::vector<std::string> words;
  for (const std::string_view word : piecesOf(refused, " "))
    if (!word.empty()) words.emplace_back(word);
  const std::string advice = adviceFor(words, 0);
  if (!advice.empty() && !text.empty() && !text.ends_with('.')) text += '.';
  return text + advice;
}

}  // namespace engine
