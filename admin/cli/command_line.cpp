// Finding the end of a word and removing its quotes follow the same rule, which `Quoting` keeps.
#include "admin/cli/command_line.h"

#include "admin/management/handle.h"
#include "platform/text.h"

namespace admin {
namespace {

struct Quoting {
  // Whether the character opens or closes a quoted part.
  bool isMark(char next) {
    if (open ? next != open : next != '"' && next != '\'') return false;
    open = open ? '\0' : next;
    return true;
  }

  char open = '\0';
};

}  // namespace

CommandLine::~CommandLine() { wipe(text_); }

std::string_view CommandLine::rest() const {
  const size_t start = text_.find_first_not_of(platform::kWhiteSpace, cursor_);
  return start == text_.npos || text_[start] == '#' ? "" : std::string_view(text_).substr(start);
}

std::string_view CommandLine::takeWord() {
  const std::string_view left = rest();
  size_t length = 0;
  for (Quoting quoting; length < left.size(); ++length)
    if (!quoting.isMark(left[length]) && !quoting.open &&
        platform::kWhiteSpace.find(left[length]) != left.npos)
      break;
  cursor_ = text_.size() - left.size() + length;
  return left.substr(0, length);
}

std::optional<std::string> withoutQuotes(std::string_view word) {
  std::string plain;
  plain.reserve(word.size());
  Quoting quoting;
  for (const char next : word)
    if (!quoting.isMark(next)) plain += next;
  if (quoting.open) return std::nullopt;
  return plain;
}

}  // namespace admin
