#include "engine/base/masking.h"

#include "platform/text.h"

namespace engine {
namespace {

constexpr std::string_view kMask = "********";

bool namesSecret(std::string_view key) {
  const std::string lower = platform::toLower(key);
  return lower.find("password") != lower.npos || lower.find("pwd") != lower.npos;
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
  // BY may be left out, and comments may stand anywhere, so all that follows counts as the
  // password. What stands before it may be mistyped, so only a query is trusted to have none.
  constexpr std::string_view kIdentified = "IDENTIFIED", kBy = " BY ";
  const bool isQuery =
      platform::trim(upper).starts_with("SELECT") && upper.find("IDENTIFIED BY") == upper.npos;
  const size_t at = isQuery ? upper.npos : upper.find(kIdentified);
  if (at == upper.npos) return text;
  const size_t end = at + kIdentified.size();
  text.resize(upper.compare(end, kBy.size(), kBy) == 0 ? end + kBy.size() - 1 : end);
  return text.append(" ").append(kMask);
}

}  // namespace engine
