/*
 * Expands a printf-like pattern with arguments that carry their own kind. The pattern is consumed
 * from left to right: each placeholder is read, then the next argument is taken, rendered and
 * padded. The argument's kind picks the way of rendering and the letter only refines it, so "%s"
 * with an integer prints the number. A word is the exception, as its letter decides whether it is
 * a number or the address of a text. Lacking arguments count as empty text, and surplus ones are
 * ignored.
 */
#include "engine/base/format.h"

#include <algorithm>
#include <charconv>

#include "platform/text.h"

namespace engine {
namespace {

using Kind = FormatArgument::Kind;

// Keeps a damaged format from asking for gigabytes of padding.
constexpr int kLargestWidth = 1 << 16;

struct Placeholder {
  bool leftAligned = false;
  bool zeroPadded = false;
  bool showSign = false;
  bool isLong = false;
  int width = 0;
  int precision = -1;
  char letter = 0;
};

class Formatter {
 public:
  Formatter(std::string_view pattern, FormatArguments arguments)
      : rest_(pattern), arguments_(arguments) {}

  std::string run() {
    std::string result;
    for (size_t percent; (percent = rest_.find('%')) != rest_.npos;) {
      result += rest_.substr(0, percent);
      rest_.remove_prefix(percent + 1);
      // "%%" gives one sign, and a lone "%" at the end of the pattern stands for itself.
      if (take("%") || rest_.empty()) {
        result += '%';
        continue;
      }
      // Read before the value is taken, because "*" uses up an argument too: "%*d" with 5 and 42
      // prints 42 behind three blanks.
      const Placeholder placeholder = readPlaceholder();
      result += padded(placeholder, render(placeholder, nextArgument()));
    }
    return result.append(rest_);
  }

 private:
  bool take(std::string_view text) {
    if (!rest_.starts_with(text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }

  FormatArgument nextArgument() { return used_ < arguments_.size() ? arguments_[used_++] : ""; }

  int readNumber() {
    int64_t number = 0;
    if (take("*")) {
      const FormatArgument argument = nextArgument();
      // A text given for "*" leaves the number at 0.
      if (argument.kind != Kind::Narrow && argument.kind != Kind::Wide) number = argument.integer;
    } else if (!rest_.starts_with('-')) {
      // Without digits the number stays 0. So it does when they overflow 64 bits, as from_chars
      // then leaves it unchanged but still moves past them.
      rest_.remove_prefix(std::from_chars(rest_.begin(), rest_.end(), number).ptr - rest_.begin());
    }
    // A negative "*" becomes 0, and 70000 becomes 65536.
    return static_cast<int>(std::clamp<int64_t>(number, 0, kLargestWidth));
  }

  Placeholder readPlaceholder() {
    Placeholder placeholder;
    for (;;) {
      if (take("-")) {
        placeholder.leftAligned = true;
      } else if (take("0")) {
        placeholder.zeroPadded = true;
      } else if (take("+")) {
        placeholder.showSign = true;
      } else if (!take(" ") && !take("#")) {
        break;
      }
    }
    // The flags have already taken leading zeros: "%05d" sets `zeroPadded` and has the width 5.
    placeholder.width = readNumber();
    if (take(".")) placeholder.precision = readNumber();
    while (take("I64") || take("l") || take("z")) placeholder.isLong = true;
    while (take("h")) continue;
    // If the pattern ends here the letter stays 0, and an integer is then printed in decimal.
    if (!rest_.empty()) {
      placeholder.letter = rest_.front();
      rest_.remove_prefix(1);
    }
    return placeholder;
  }

  static std::string render(const Placeholder& placeholder, const FormatArgument& argument) {
    // Without a precision, -1 becomes the largest size.
    const auto limit = static_cast<size_t>(placeholder.precision);
    switch (argument.kind) {
      // The precision cuts texts, so "%.3s" makes "abc" of "abcdef". Integers ignore it.
      case Kind::Narrow: return std::string(platform::cutText(argument.narrow, limit));
      case Kind::Wide: return platform::toUtf8(platform::cutText(argument.wide, limit));
      case Kind::Real: return renderReal(placeholder, argument.real);
      case Kind::Word: return render(placeholder, meaningOfWord(placeholder, argument.integer));
      default: return renderInteger(placeholder, argument);
    }
  }

  // With "s" or "S" the word must be the address of a text that is still alive, in UTF-16 for "S"
  // and "ls".
  static FormatArgument meaningOfWord(const Placeholder& placeholder, int64_t word) {
    if (placeholder.letter == 'S' || (placeholder.letter == 's' && placeholder.isLong)) {
      return reinterpret_cast<const char16_t*>(word);
    }
    if (placeholder.letter == 's') return reinterpret_cast<const char*>(word);
    if (placeholder.isLong || placeholder.letter == 'p') return word;
    // Keeps the low 32 bits: 4294967295 prints as -1 under "%d", but in full under "%ld".
    return static_cast<int32_t>(word);
  }

  static std::string renderInteger(const Placeholder& placeholder, const FormatArgument& argument) {
    // Narrowing first keeps the sign from spreading into the upper half: a 32-bit -1 prints as
    // ffffffff under "%x", not as sixteen digits.
    const uint64_t bits = argument.kind == Kind::Integer32 ? static_cast<uint32_t>(argument.integer)
                                                           : argument.integer;
    // The longest case is 64 bits in octal, with 22 digits.
    char digits[24];
    const auto inBase = [&](int base) {
      return std::string(digits, std::to_chars(digits, std::end(digits), bits, base).ptr);
    };
    switch (placeholder.letter) {
      case 'c': {
        const char16_t unit = argument.integer < 0 ? u'?' : static_cast<char16_t>(bits);
        return platform::toUtf8({&unit, 1});
      }
      case 'u': return inBase(10);
      case 'o': return inBase(8);
      case 'x': return inBase(16);
      case 'X':
      case 'p': return platform::toUpper(inBase(16));
      default:
        return (placeholder.showSign && argument.integer >= 0 ? "+" : "") +
               std::to_string(argument.integer);
    }
  }

  static std::string renderReal(const Placeholder& placeholder, double value) {
    constexpr size_t kLongestWholePart = 320;  // a double has up to 309 digits before the point
    const char letter = platform::asciiLower(placeholder.letter);
    const auto style = letter == 'f'   ? std::chars_format::fixed
                       : letter == 'e' ? std::chars_format::scientific
                                       : std::chars_format::general;
    const int precision = placeholder.precision < 0 ? 6 : placeholder.precision;
    // Large enough for the sign, the whole part, the point and the decimals in each style, so the
    // result of to_chars needs no check for lack of room.
    std::string text(kLongestWholePart + precision, 0);
    char* const start = text.data();
    text.resize(std::to_chars(start, start + text.size(), value, style, precision).ptr - start);
    // "%E" is rendered as "%e" and then put in capitals.
    return letter == placeholder.letter ? text : platform::toUpper(text);
  }

  static std::string padded(const Placeholder& placeholder, std::string text) {
    // The width counts bytes of UTF-8: "größe" has seven and gets no padding under "%7s".
    if (text.size() >= static_cast<size_t>(placeholder.width)) return text;
    const size_t missing = placeholder.width - text.size();
    if (placeholder.leftAligned) return text.append(missing, ' ');
    if (!placeholder.zeroPadded) return text.insert(0, missing, ' ');
    // A sign makes the position 1 instead of 0, so that the zeros follow it: "-42" at width 6
    // becomes "-00042".
    return text.insert(text.starts_with('-') || text.starts_with('+'), missing, '0');
  }

  std::string_view rest_;
  FormatArguments arguments_;
  size_t used_ = 0;
};

}  // namespace

std::string formatText(std::string_view pattern, FormatArguments arguments) {
  return Formatter(pattern, arguments).run();
}

}  // namespace engine
