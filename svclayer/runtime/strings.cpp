// One formatter serves narrow and wide text. It writes straight into the caller's buffer and never
// allocates, since it also words the report that memory has run out.
#include "svclayer/runtime/strings.h"

#include <locale.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <utility>

#include "platform/digits.h"
#include "platform/text.h"
#include "platform/wildcard.h"
#include "svclayer/runtime/memory.h"

namespace {

// Makes the C library's texts independent of the host's locale while it lives.
class NeutralLocale {
 public:
  NeutralLocale() {
    static const locale_t neutral = newlocale(LC_ALL_MASK, "C", nullptr);
    previous_ = uselocale(neutral);
  }
  ~NeutralLocale() { uselocale(previous_); }

 private:
  locale_t previous_;
};

struct Conversion {
  bool left = false, plus = false, blank = false, zero = false, alternate = false;
  bool isShort = false, isLong = false;
  int64_t width = 0, precision = -1;
};

// Each step returns false when the buffer is full or the format is invalid.
template <typename Char>
class Formatter {
 public:
  Formatter(Char* buffer, uint32_t size, va_list arguments)
      : start_(buffer), next_(buffer), end_(buffer + size - 1) {
    va_copy(arguments_, arguments);
  }
  ~Formatter() { va_end(arguments_); }

  uint32_t run(const Char* format) {
    bool isSound = true;
    while (isSound && *format) {
      const Char* run = format;
      while (*format && *format != '%' && *format != '\\') ++format;
      if (format != run)
        isSound = write(std::basic_string_view<Char>(run, format));
      else
        isSound = *format++ == '%' ? convert(format) : escape(*format++);
    }
    *next_ = 0;
    return isSound ? static_cast<uint32_t>(next_ - start_) : GLIB_FORMAT_FAILED;
  }

 private:
  size_t room() const { return end_ - next_; }

  template <typename From>
  static size_t lengthOf(std::basic_string_view<From> text) {
    if constexpr (std::is_same_v<From, Char>)
      return text.size();
    else if constexpr (sizeof(Char) == 1)
      return platform::utf8Length(text);
    else
      return platform::utf16Length(text);
  }

  template <typename From>
  bool write(std::basic_string_view<From> text) {
    const size_t written = platform::copyTerminated(text, next_, room() + 1);
    next_ += written;
    return written == lengthOf(text);
  }

  bool repeat(char character, int64_t count) {
    const bool fits = count <= static_cast<int64_t>(room());
    next_ = std::fill_n(next_, std::min<int64_t>(count, room()), character);
    return fits;
  }

  // A format may spell a control character as C does: a backslash and "n" give a line feed.
  bool escape(Char letter) {
    constexpr std::string_view kLetters = "\\abfnrtv", kCharacters = "\\\a\b\f\n\r\t\v";
    const auto found = std::find(kLetters.begin(), kLetters.end(), letter);
    return found != kLetters.end() && repeat(kCharacters[found - kLetters.begin()], 1);
  }

  int64_t readCount(const Char*& format) {
    if (*format == '*') {
      ++format;
      return va_arg(arguments_, int);
    }
    int64_t count = 0;
    while (platform::isDigit(*format))
      count = std::min<int64_t>(count * 10 + (*format++ - '0'), INT32_MAX);
    return count;
  }

  Conversion readConversion(const Char*& format) {
    Conversion c;
    for (;; ++format) {
      if (*format == '-')
        c.left = true;
      else if (*format == '+')
        c.plus = true;
      else if (*format == ' ')
        c.blank = true;
      else if (*format == '0')
        c.zero = true;
      else if (*format == '#')
        c.alternate = true;
      else
        break;
    }
    c.width = readCount(format);
    c.left |= c.width < 0;
    c.width = std::abs(c.width);
    if (*format == '.') c.precision = readCount(++format);
    for (; *format == 'h' || *format == 'l'; ++format)
      (*format == 'h' ? c.isShort : c.isLong) = true;
    return c;
  }

  bool convert(const Char*& format) {
    Conversion c = readConversion(format);
    const Char letter = *format++;
    switch (letter) {
      case '%': return repeat('%', 1);
      case 'd':
      case 'i': {
        const int argument = va_arg(arguments_, int);
        const int64_t value = c.isShort ? static_cast<int16_t>(argument) : argument;
        return integer(c, letter, std::abs(value),
                       value < 0 ? "-"
                       : c.plus  ? "+"
                       : c.blank ? " "
                                 : "");
      }
      case 'u':
      case 'o':
      case 'x':
      case 'X': {
        const unsigned value = va_arg(arguments_, unsigned) & (c.isShort ? UINT16_MAX : UINT32_MAX);
        const char* prefix = letter == 'x' ? "0x" : letter == 'X' ? "0X" : "";
        return integer(c, letter, value, c.alternate && value != 0 ? prefix : "");
      }
      case 'p':
        c.precision = 2 * sizeof(void*);
        return integer(c, 'X', reinterpret_cast<uintptr_t>(va_arg(arguments_, void*)), "");
      case 'c': {
        const int value = va_arg(arguments_, int);
        const auto byte = static_cast<char>(value);
        const auto unit = static_cast<char16_t>(value);
        return c.isLong || sizeof(Char) > 1 ? padded(c, std::u16string_view(&unit, 1))
                                            : padded(c, std::string_view(&byte, 1));
      }
      case 's':
        return c.isLong ? string(c, va_arg(arguments_, const char16_t*))
                        : string(c, va_arg(arguments_, const char*));
      case 'e':
      case 'E':
      case 'f':
      case 'g':
      case 'G': return floating(c, static_cast<char>(letter), va_arg(arguments_, double));
      default: return false;
    }
  }

  bool integer(const Conversion& c, Char letter, uint64_t value, std::string_view prefix) {
    char buffer[24];
    const int base = letter == 'o' ? 8 : letter == 'x' || letter == 'X' ? 16 : 10;
    const int64_t count =
        value == 0 ? 0 : std::to_chars(buffer, std::end(buffer), value, base).ptr - buffer;
    if (letter == 'X') platform::makeUpper(std::span(buffer, count));
    // The value 0 has no digits of its own, and gets one from the precision, which is 1 unless
    // given. An octal number always begins with a zero.
    int64_t zeros = std::max<int64_t>((c.precision < 0 ? 1 : c.precision) - count, letter == 'o');
    int64_t blanks = std::max<int64_t>(c.width - zeros - count - std::ssize(prefix), 0);
    if (c.zero && !c.left && c.precision < 0) zeros += std::exchange(blanks, 0);
    return repeat(' ', c.left ? 0 : blanks) && write(prefix) && repeat('0', zeros) &&
           write(std::string_view(buffer, count)) && repeat(' ', c.left ? blanks : 0);
  }

  template <typename From>
  bool padded(const Conversion& c, std::basic_string_view<From> text) {
    const int64_t blanks = c.width - static_cast<int64_t>(lengthOf(text));
    return repeat(' ', c.left ? 0 : blanks) && write(text) && repeat(' ', c.left ? blanks : 0);
  }

  // With a precision the text needs no terminator. Wide text in a narrow buffer is measured in
  // bytes, and its last character is taken whole.
  template <typename From>
  bool string(const Conversion& c, const From* text) {
    if (!text) return string(c, "(null)");
    size_t length = 0;
    for (int64_t used = 0; (c.precision < 0 || used < c.precision) && text[length];
         ++length, ++used) {
      if constexpr (sizeof(From) > sizeof(Char)) {
        const bool isPair =
            platform::isLeadSurrogate(text[length]) && platform::isTrailSurrogate(text[length + 1]);
        used += platform::utf8Length({text + length, size_t{1} + isPair}) - 1;
        length += isPair;
      }
    }
    return padded(c, std::basic_string_view<From>(text, length));
  }

  bool floating(const Conversion& c, char letter, double value) {
    constexpr int kMaxDigits = 128;
    if (c.width > kMaxDigits || c.precision > kMaxDigits) return false;
    char format[16], text[512];
    std::snprintf(format, sizeof format, "%%%s%s%s%s%s*.*%c", c.left ? "-" : "", c.plus ? "+" : "",
                  c.blank ? " " : "", c.zero ? "0" : "", c.alternate ? "#" : "", letter);
    const NeutralLocale neutral;
    std::snprintf(text, sizeof text, format, static_cast<int>(c.width),
                  static_cast<int>(c.precision), value);
    return write(std::string_view(text));
  }

  Char *start_, *next_, *end_;
  va_list arguments_;
};

}  // namespace

uint32_t GLIB_vsnprintf(char* buffer, uint32_t size, const char* format, va_list arguments) {
  return size == 0 ? 0 : Formatter<char>(buffer, size, arguments).run(format);
}

uint32_t GLIB_vsnprintfU2(char16_t* buffer, uint32_t size, const char16_t* format,
                          va_list arguments) {
  return size == 0 ? 0 : Formatter<char16_t>(buffer, size, arguments).run(format);
}

uint32_t GLIB_snprintf(char* buffer, uint32_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const uint32_t result = GLIB_vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  return result;
}

void GLIB_strtrim(char* text, uint32_t options) {
  const auto isBlank = [options](char c) {
    return c == ' ' || (options & GLIB_TRIM_TABS && c == '\t') ||
           (options & GLIB_TRIM_LINE_ENDS && (c == '\r' || c == '\n'));
  };
  std::string_view kept(text);
  while (options & GLIB_TRIM_LEADING && !kept.empty() && isBlank(kept.front()))
    kept.remove_prefix(1);
  while (options & GLIB_TRIM_TRAILING && !kept.empty() && isBlank(kept.back()))
    kept.remove_suffix(1);
  platform::copyTerminated(kept, text, kept.size() + 1);
}

bool GLIB_AreDigits(const char* text) { return text[std::strspn(text, "0123456789")] == '\0'; }

bool GLIB_strlike(const char* pattern, const char* text, char anyRun, char anyOne, char escape,
                  bool ignoreCase) {
  return platform::matchesWildcards(
      text, pattern, {uint8_t(anyRun), uint8_t(anyOne), uint8_t(escape), ignoreCase});
}

bool GLIB_wcslike(const char16_t* pattern, const char16_t* text) {
  return platform::matchesWildcards(text, pattern, {.escape = '\\'});
}

char* GLIB_ctime(int64_t time, char* buffer, uint32_t size) {
  if (!buffer) return nullptr;
  const time_t seconds = time;
  char text[64] = "";
  const NeutralLocale neutral;
  if (tm parts; localtime_r(&seconds, &parts))
    std::strftime(text, sizeof text, "%a %b %e %H:%M:%S %Y", &parts);
  platform::copyTerminated(text, buffer, size);
  return buffer;
}

char* GLIB_getenv(const char* name, ERRLIB_ErrorStack* stack) {
  const char* value = std::getenv(name);
  return value ? MMFLAT_StrDup(value, stack) : nullptr;
}

size_t GLIB_wcslen(const char16_t* text) { return platform::viewOf(text).size(); }

char16_t* GLIB_wcscpy(char16_t* target, const char16_t* source) {
  return GLIB_wcsncpy(target, source, GLIB_wcslen(source) + 1);
}

char16_t* GLIB_wcsncpy(char16_t* target, const char16_t* source, size_t count) {
  for (size_t i = 0; i < count; ++i) target[i] = *source ? *source++ : 0;
  return target;
}

int GLIB_wcscmp(const char16_t* left, const char16_t* right) {
  return std::clamp(std::u16string_view(left).compare(right), -1, 1);
}

int GLIB_wcsicmp(const char16_t* left, const char16_t* right) {
  while (*left && platform::asciiLower(*left) == platform::asciiLower(*right)) ++left, ++right;
  return platform::asciiLower(*left) - platform::asciiLower(*right);
}

int32_t GLIB_wtoi(const char16_t* text) {
  char narrow[21] = {};
  for (size_t i = 0; i + 1 < sizeof narrow && text[i]; ++i) narrow[i] = static_cast<char>(text[i]);
  return static_cast<int32_t>(
      std::clamp<int64_t>(std::strtoll(narrow, nullptr, 10), INT32_MIN, INT32_MAX));
}

void GLIB_AsciiToWide(char16_t* target, const char* text) {
  do *target++ = static_cast<uint8_t>(*text) < 0x80 ? *text : '?';
  while (*text++);
}

const char* CVPASSTR_cvpVerbAsString(uint32_t verb, const char* fallback) {
  switch (verb) {
#define VERB(constant, number, name) \
  case number:                       \
    return name;
#include "svclayer/protocol/verbs.inc"
#undef VERB
  }
  return fallback;
}
