/*
 * Splits a text by walking one index forward over sign, digits, point and exponent. Both parts are
 * views into the caller's characters, so those must outlive the result. readNumber decides only
 * how far the number reaches; endsThere then judges from the two parts whether what follows would
 * continue it.
 */
#include "engine/types/number_text.h"

#include "engine/base/settings.h"
#include "platform/digits.h"
#include "platform/text.h"

namespace engine {

NumberText readNumber(std::string_view text) {
  // White space and the plus all lie at or below '+', and the digits, '-' and '.' above it.
  if (!text.empty() && (text.front() <= '+' || text.back() <= '+')) {
    text = platform::trim(text, platform::kWhiteSpace);
    // "+-5" keeps its plus and so yields no number, instead of passing as -5.
    if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  }
  size_t end = 0;
  const auto isAt = [&](auto... any) { return end < text.size() && ((text[end] == any) || ...); };
  const auto takeDigits = [&] {
    const size_t start = end;
    while (end < text.size() && platform::isDigit(text[end])) ++end;
    return end - start;
  };
  end += isAt('-');
  size_t digits = takeDigits();
  if (isAt('.') || (end < text.size() && text[end] == settings().decimalPoint)) {
    ++end;
    digits += takeDigits();
  }
  if (digits == 0) return {{}, text};
  const size_t beforeExponent = end;
  if (isAt('e', 'E')) {
    ++end;
    end += isAt('+', '-');
    // An "e" without digits belongs to the rest: "2em" gives "2" and "em".
    if (takeDigits() == 0) end = beforeExponent;
  }
  return {text.substr(0, end), text.substr(end)};
}

bool NumberText::endsThere() const {
  if (number.empty()) return false;
  if (rest.empty()) return true;
  if (platform::trim(rest) == "-") return false;
  if ((number == "0" || number == "-0") && (rest[0] == 'x' || rest[0] == 'X')) return false;
  size_t position = 0;
  const char32_t next = platform::nextCharacter(rest, position);
  // A blank may be one of several that aren't ASCII.
  const bool separates = next > 0x7F || std::string_view(",.' _").find(next) != rest.npos;
  // A separator counts against the number only directly before a digit: "19,99" fails, "19, 99"
  // passes.
  return !separates || position == rest.size() || !platform::isDigit(rest[position]);
}

}  // namespace engine
