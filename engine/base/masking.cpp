#include "engine/base/masking.h"

#include <algorithm>

#include "platform/text.h"

namespace engine {
namespace {

constexpr std::string_view kMask = "********";
constexpr std::string_view kBlanks = " \t\n\v\f\r";
constexpr std::string_view kIdentified = "IDENTIFIED";
constexpr std::string_view kSecretKeyWords[] = {"passw", "passphrase", "pwd", "secret", "token"};

bool namesSecret(std::string_view key) {
  const std::string lower = platform::toLower(key);
  return std::ranges::any_of(kSecretKeyWords,
                             [&](std::string_view word) { return lower.find(word) != lower.npos; });
}

// The length of the value that `text` starts with. Quotes or braces may hide a separator; a doubled
// closing one stands for itself.
size_t valueLength(std::string_view text) {
  size_t end = text.find_first_not_of(" \t");
  if (end != text.npos && std::string_view("{'\"").find(text[end]) != text.npos) {
    const char closing = text[end] == '{' ? '}' : text[end];
    while ((end = text.find(closing, end + 1)) < text.size() - 1 && text[end + 1] == closing) ++end;
  }
  return std::min(text.find(';', end), text.size());
}

// "UID=me;PWD={a;b}}c};X=1" becomes "UID=me;PWD=********;X=1".
std::string maskValues(std::string_view text, bool (*isSecret)(std::string_view key)) {
  std::string masked;
  for (size_t end; (end = text.find_first_of("=;")) != text.npos;) {
    const bool secret = text[end] == '=' && isSecret(text.substr(0, end));
    masked += text.substr(0, end + 1);
    text.remove_prefix(end + 1);
    if (secret) {
      masked += kMask;
      text.remove_prefix(valueLength(text));
    }
  }
  return masked.append(text);
}

// Where `word` ends if it is the next thing from `at` on, blanks aside; else npos.
size_t behindWord(std::string_view text, size_t at, std::string_view word) {
  at = text.find_first_not_of(kBlanks, at);
  return at != text.npos && text.substr(at).starts_with(word) ? at + word.size() : text.npos;
}

// BY may be left out, and comments may stand anywhere, so all that follows counts as the password.
// What stands before it may be mistyped, so only a query is trusted to mean a column by the word.
size_t behindIdentified(std::string_view upper) {
  const bool isQuery = behindWord(upper, 0, "SELECT") != upper.npos;
  for (size_t at = 0; (at = upper.find(kIdentified, at)) != upper.npos;) {
    at += kIdentified.size();
    const size_t by = behindWord(upper, at, "BY");
    if (by < upper.size() && platform::isSpace(upper[by])) return by;
    if (!isQuery || by != upper.npos || upper.rfind("CREATE", at) != upper.npos) return at;
  }
  return upper.npos;
}

// IDENTIFIED may be the mistyped word itself: finds the end of the name in "CREATE USER name" when
// something else follows.
size_t behindUserName(std::string_view upper) {
  for (const std::string_view verb : {"CREATE", "ALTER"}) {
    const size_t user = behindWord(upper, behindWord(upper, 0, verb), "USER");
    const size_t end = upper.find_first_of(kBlanks, upper.find_first_not_of(kBlanks, user));
    if (upper.find_first_not_of(kBlanks, end) != upper.npos &&
        behindWord(upper, end, kIdentified) == upper.npos)
      return end;
  }
  return upper.npos;
}

}  // namespace

std::string maskProperties(std::string_view text) { return maskValues(text, namesSecret); }

std::string maskCustomProperties(std::string_view text) {
  return maskValues(text, [](std::string_view) { return true; });
}

std::string maskConfiguration(std::string_view text) {
  std::string masked;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const size_t equals = line.find('=');
    if (equals != line.npos && namesSecret(line.substr(0, equals))) {
      masked.append(line.substr(0, equals + 1)).append(kMask);
    } else {
      masked += maskProperties(line);
    }
    masked += '\n';
  }
  return masked;
}

std::string maskStatement(std::u16string_view sql) {
  std::string text = platform::toUtf8(sql);
  const std::string upper = platform::toUpper(text);
  const size_t start = std::min(behindIdentified(upper), behindUserName(upper));
  if (start == upper.npos) return text;
  text.resize(start);
  return text.append(" ").append(kMask);
}

}  // namespace engine
