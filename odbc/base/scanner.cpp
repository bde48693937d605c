// The scanner, written once for UTF-16 and UTF-8. Quotes, brackets and operators are single units
// in both, so only words, numbers and white space are read by whole characters.
#include "odbc/base/scanner.h"

#include <algorithm>

#include "odbc/base/text.h"
#include "platform/digits.h"

namespace odbc {
namespace {

using platform::nextCharacter;

constexpr std::string_view kSingleOperators = "?,().=+&|-/*><!;:{}$#%@\"'`";
constexpr std::string_view kDoubleOperators[] = {
    "==", "=*", "=<", "=>", "++", "&&", "||", "--", "//",
    "**", "*=", ">=", "<=", "<>", "!=", "!<", "!>"};
constexpr std::string_view kRunStoppers = ",/()|";

template <class Char>
bool holds(std::basic_string_view<Char> set, char32_t code) {
  for (size_t at = 0; at < set.size();) {
    if (nextCharacter(set, at) == code) return true;
  }
  return false;
}

// In narrow text everything outside ASCII belongs to words.
template <class Char>
bool isWordStart(char32_t code) {
  return code == '_' || kvIsAlpha(code) || (sizeof(Char) == 1 && code >= 0x80);
}

template <class Char>
bool isWordChar(char32_t code) {
  return isWordStart<Char>(code) || platform::isDigit(code);
}

}  // namespace

template <class Char>
KvBasicScanner<Char> KvBasicScanner<Char>::editing(String& target) {
  KvBasicScanner scanner(target);
  scanner.target_ = &target;
  return scanner;
}

template <class Char>
void KvBasicScanner<Char>::reset(View text) {
  text_ = text;
  position_ = 0;
  target_ = nullptr;
}

template <class Char>
bool KvBasicScanner<Char>::isQuote(char32_t code) const {
  return code != 0 && std::any_of(quotes.begin(), quotes.end(), [code](Char quote) {
           return static_cast<char32_t>(quote) == code;
         });
}

template <class Char>
template <class Predicate>
void KvBasicScanner<Char>::skipWhile(Predicate predicate) {
  for (size_t next = position_; !atEnd() && predicate(nextCharacter(text_, next));)
    position_ = next;
}

// Each of the three is called after the opening character. The first two say whether it was closed.
template <class Char>
bool KvBasicScanner<Char>::skipQuoted(Char quote) {
  const Char closing = closingQuote(quote);
  while (!atEnd()) {
    if (text_[position_++] != closing) continue;
    if (peek() != closing) return true;
    ++position_;
  }
  return false;
}

template <class Char>
bool KvBasicScanner<Char>::skipGroup(Char open, Char close) {
  for (size_t depth = 1; !atEnd();) {
    const Char unit = text_[position_++];
    if (isQuote(unit)) {
      skipQuoted(unit);
    } else if (unit == close) {
      if (--depth == 0) return true;
    } else if (unit == open) {
      ++depth;
    }
  }
  return false;
}

// Answers where the comment ends: a line feed is consumed, but is no part of it.
template <class Char>
size_t KvBasicScanner<Char>::skipComment(Char first) {
  static constexpr Char kBlockEnd[] = {'*', '/', 0};
  const size_t found =
      first == '-' ? text_.find('\n', position_) : text_.find(kBlockEnd, position_ + 1);
  if (found == View::npos) return position_ = text_.size();
  position_ = found + (first == '-' ? 1 : 2);
  return first == '-' ? found : position_;
}

template <class Char>
uint32_t KvBasicScanner<Char>::scanNumber(bool afterPoint) {
  skipWhile(kvIsDigit);
  if (!afterPoint && decimalNumbers && peek() == '.') {
    ++position_;
    return scanNumber(true);
  }
  return afterPoint && atEnd() ? token::kFinalDecimal : token::kNumber;
}

// Reads the rest of a token that is neither quoted nor a comment, and answers its kind.
template <class Char>
uint32_t KvBasicScanner<Char>::scanRest(char32_t first, ScanMode mode) {
  const auto continuesWord = [this](char32_t code) {
    if (!delimiters.empty()) return !holds<Char>(delimiters, code);
    return isWordChar<Char>(code) || holds<Char>(wordExtras, code);
  };
  if (mode == ScanMode::kRuns && !holds(kRunStoppers, first)) {
    skipWhile([](char32_t code) { return code > ' ' && !holds(kRunStoppers, code); });
    return token::kRun;
  }
  if (mode == ScanMode::kNames && (isWordStart<Char>(first) || first == '#')) {
    skipWhile([&](char32_t code) {
      return isWordChar<Char>(code) || code == '#' || code == '$' || continuesWord(code);
    });
    return token::kName;
  }
  if ((!delimiters.empty() && !holds<Char>(delimiters, first)) || isWordStart<Char>(first) ||
      holds<Char>(wordStartExtras, first)) {
    skipWhile(continuesWord);
    return token::kWord;
  }
  if (kvIsDigit(first)) return scanNumber(false);
  if (decimalNumbers && first == '.' && kvIsDigit(peek())) return scanNumber(true);
  if (first == '(' && peek() == '+' && peek(1) == ')') {
    position_ += 2;
    return token::kOuterJoinMarker;
  }
  if (!holds(kSingleOperators, first)) return token::kOther;
  for (const std::string_view both : kDoubleOperators) {
    if (first == static_cast<char32_t>(both[0]) && peek() == both[1]) {
      ++position_;
      return token::pair(both[0], both[1]);
    }
  }
  return first;
}

template <class Char>
KvBasicToken<Char> KvBasicScanner<Char>::nextToken(ScanMode mode) {
  for (;;) {
    skipWhile(
        [this](char32_t code) { return kvIsSpace(code) && !holds<Char>(wordStartExtras, code); });
    const size_t start = position_;
    if (atEnd()) return tokenOf(start, start, token::kEnd);
    const char32_t first = nextCharacter(text_, position_);
    const auto enclosed = [&](bool closed) {
      return tokenOf(start, position_, closed ? token::kQuoted : token::kUnclosed);
    };
    if (isQuote(first)) return enclosed(skipQuoted(first));
    if (first == '(' && parenthesisGroups) return enclosed(skipGroup('(', ')'));
    if (first == '{' && braceGroups) return enclosed(skipGroup('{', '}'));
    if (groupOpen && text_[start] == groupOpen) return enclosed(skipGroup(groupOpen, groupClose));

    const bool isComment = (first == '-' && peek() == '-') || (first == '/' && peek() == '*');
    if (isComment && commentTokens) return tokenOf(start, skipComment(first), token::kComment);
    if (isComment && skipComments) {
      skipComment(first);
      mode = ScanMode::kOrdinary;
      continue;
    }
    const uint32_t kind = scanRest(first, mode);
    return tokenOf(start, position_, kind);
  }
}

template <class Char>
KvBasicToken<Char> KvBasicScanner<Char>::nextValue(Char stop) {
  skipWhile(
      [stop](char32_t code) { return code != static_cast<char32_t>(stop) && kvIsSpace(code); });
  const size_t start = position_;
  if (atEnd()) return tokenOf(start, start, token::kEnd);
  if (peek() == stop) return tokenOf(start, start, token::kEmptyValue);

  Char openQuote = isQuote(peek()) ? peek() : 0;
  for (++position_; !atEnd() && (openQuote || peek() != stop);) {
    const Char unit = text_[position_++];
    if (openQuote) {
      if (unit == openQuote) openQuote = 0;
    } else if (unit == '(' && parenthesisGroups) {
      skipGroup('(', ')');
    } else if (unit == '{' && braceGroups) {
      skipGroup('{', '}');
    } else if (isQuote(unit)) {
      openQuote = unit;
    }
  }
  return {kvTrimRight(text_.substr(start, position_ - start)), token::kValue, start};
}

template <class Char>
bool KvBasicScanner<Char>::matchPhrase(Token& token, View phrase) {
  const size_t saved = position_;
  for (Token word = token;; word = nextToken()) {
    const size_t blank = phrase.find(' ');
    if (!kvStrEqualNoCase(word.text, phrase.substr(0, blank))) break;
    if (blank == View::npos) {
      token = tokenOf(token.position, word.end(), token.kind);
      return true;
    }
    phrase.remove_prefix(blank + 1);
  }
  position_ = saved;
  return false;
}

template <class Char>
bool KvBasicScanner<Char>::matchAnyPhrase(Token& token, std::initializer_list<View> phrases) {
  return std::any_of(phrases.begin(), phrases.end(),
                     [&](View phrase) { return matchPhrase(token, phrase); });
}

template <class Char>
void KvBasicScanner<Char>::replaceToken(const Token& token, View replacement) {
  target_->replace(token.position, token.text.size(), replacement);
  position_ += replacement.size() - token.text.size();
  text_ = *target_;
}

template class KvBasicScanner<char16_t>;
template class KvBasicScanner<char>;

}  // namespace odbc
