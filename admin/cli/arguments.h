// The arguments of a command, read from the rest of its line. At the prompt, one that is left out
// is asked for. Each goes into the client's log, a secret as "*****".
#pragma once

#include <climits>

#include "admin/cli/context.h"
#include "admin/management/entities.h"

namespace admin {

inline constexpr char kHiddenSecret[] = "*****";
inline constexpr size_t kLongestName = 256, kLongestPath = PATH_MAX;

struct Argument {
  enum Need { kRequired, kOptional, kUnprompted };

  Message name;
  size_t longest = kLongestName;  // in characters, its quotes included
  Need need = kRequired;
  bool isSecret = false;
  bool mayBeEmpty = false;          // written as "", even if it is required
  std::function<void()> help = {};  // printed before the prompt
};

struct Word {
  std::string text;       // without its quotes
  bool isQuoted = false;  // from its first character on
};

// The next word without its quotes; empty at the end of the line. It is not logged.
std::string readWord(ClaContext& context, size_t longest);
// Empty when it is left out and may be.
Word readWordOrAsk(ClaContext& context, const Argument& argument);
std::string readArgument(ClaContext& context, const Argument& argument);
// All that are left, for commands that take them in any order.
std::vector<Word> readAllWords(ClaContext& context, size_t longest);
void requireEndOfLine(ClaContext& context);

ServiceNames readService(ClaContext& context);
// Nothing when all are meant.
std::optional<ServiceNames> readServiceOrAll(ClaContext& context);
bool isService(const ClaContext& context, const std::string& name);
// Whether a word that may mean something else is the name of a service: it must be in quotes, and
// there must be one.
bool isQuotedService(const ClaContext& context, const Word& word);
int32_t readSession(ClaContext& context);
// The attribute, its index where one is needed, and the new value unless one is deleted.
ValueEdit readValueEdit(ClaContext& context, ValueEdit::Kind kind);

// The user id and the password come from the options, from the rest of the line, or from the
// person.
void readCredentials(ClaContext& context, MAM_Credentials& credentials);

// Splits at the first "=". Nothing when there is none.
std::optional<std::pair<std::string, std::string>> splitAssignment(const std::string& word);

bool meansAll(std::string_view name);
// Rows that have a `name` and an `abbreviation`.
bool isNamed(std::string_view word, std::string_view name, std::string_view abbreviation);
template <typename Row, size_t kCount>
const Row* findByName(const Row (&rows)[kCount], std::string_view word) {
  for (const Row& row : rows)
    if (isNamed(word, row.name, row.abbreviation)) return &row;
  return nullptr;
}

}  // namespace admin
