// A word from the line and an answer to a prompt pass the same checks.
#include "admin/cli/arguments.h"

#include "admin/cli/displays.h"
#include "admin/management/attributes.h"
#include "platform/terminal.h"
#include "platform/text.h"

namespace admin {
namespace {

constexpr size_t kLongestNumber = 63, kLongestText = 1024;

std::string checkedWord(const ClaContext& context, std::string_view word, size_t longest) {
  if (word.find('\0') != word.npos) throw context.failure(Message::kZeroByte);
  if (countCharacters(word) > longest)
    throw context.failure(Message::kWordTooLong, {std::to_string(longest)});
  std::optional<std::string> plain = withoutQuotes(word);
  if (!plain) throw context.failure(Message::kOpenQuote);
  return std::move(*plain);
}

bool beginsWithQuote(std::string_view word) {
  return word.starts_with('"') || word.starts_with('\'');
}

void logArgument(std::string_view text) {
  if (!text.empty()) odbc::middleware::CQLogMessage("CCLA: ARG", text);
}

std::string promptFor(const ClaContext& context, Message name) { return context.text(name) + ": "; }

std::string nameOf(const ClaContext& context, Message name) {
  return platform::toLower(context.text(name));
}

// Of "Name[2]", or of a name alone.
void readAttributeWithIndex(ClaContext& context, const std::string& word, ValueEdit& edit) {
  const bool hasIndex = word.ends_with(']');
  const size_t bracket = hasIndex ? word.rfind('[') : word.size();
  if (hasIndex) {
    const auto index = parseDigits(word.substr(bracket + 1, word.size() - bracket - 2));
    if (bracket == 0 || bracket == word.npos || !index)
      throw context.failure(Message::kBadIndex, {word});
    edit.index = *index;
  }
  edit.attribute = MAM_Attribute_GetId(context.mam, word.substr(0, bracket));
  const std::string name = MAM_Attribute_GetName(context.mam, edit.attribute);
  if (MAM_Attribute_IsMultiValued(context.mam, edit.attribute) != hasIndex)
    throw context.failure(hasIndex ? Message::kIndexNotAllowed : Message::kIndexRequired,
                          {name, name});
}

std::string readValue(ClaContext& context, uint32_t attribute) {
  const BRADMCLT_AttrInfo& info = MAM_Attribute_GetInfo(context.mam, attribute);
  return readArgument(
      context,
      {.name = Message::kValue,
       .longest = info.type == kBREM_TYPE_STRING ? std::max<size_t>(info.size, kLongestText)
                                                 : kLongestNumber,
       .isSecret = attribute == kBREM_ATTRIB_BREMLF_IPPROPERTIES ||
                   attribute == kBREM_ATTRIB_BREMDATASOURCE_CUSTOMPROPERTIES,
       .mayBeEmpty = true,
       .help = [&] { describeAttribute(context, attribute); }});
}

std::string askForPassword(ClaContext& context) {
  context.output.flush();
  std::optional<std::string> answer;
  try {
    answer = platform::Terminal().ask(promptFor(context, Message::kPassword),
                                      platform::Terminal::Echo::kHidden);
  } catch (const std::system_error&) {
    throw context.failure(Message::kNoTerminal);
  }
  if (!answer) throw Failure({});
  logArgument(kHiddenSecret);
  return std::move(*answer);
}

}  // namespace

std::string readWord(ClaContext& context, size_t longest) {
  return checkedWord(context, context.line->takeWord(), longest);
}

Word readWordOrAsk(ClaContext& context, const Argument& argument) {
  std::string_view word = context.line->takeWord();
  std::string answer;
  if (word.empty() && argument.need != Argument::kUnprompted && context.isInteractive()) {
    if (argument.help) argument.help();
    answer = context.ask(promptFor(context, argument.name)).value_or("");
    word = platform::trim(answer);
  }
  std::string text = checkedWord(context, word, argument.longest);
  if (argument.need == Argument::kRequired && (argument.mayBeEmpty ? word.empty() : text.empty()))
    throw context.failure(Message::kMissingArgument, {nameOf(context, argument.name)});
  logArgument(argument.isSecret && !text.empty() ? kHiddenSecret : std::string_view(text));
  return {std::move(text), beginsWithQuote(word)};
}

std::string readArgument(ClaContext& context, const Argument& argument) {
  return readWordOrAsk(context, argument).text;
}

std::vector<Word> readAllWords(ClaContext& context, size_t longest) {
  std::vector<Word> words;
  for (;;) {
    const bool isQuoted = beginsWithQuote(context.line->rest());
    std::string text = readWord(context, longest);
    if (text.empty()) return words;
    logArgument(text);
    words.push_back({std::move(text), isQuoted});
  }
}

void requireEndOfLine(ClaContext& context) {
  if (!context.line->rest().empty()) throw context.failure(Message::kTooManyWords);
}

ServiceNames readService(ClaContext& context) {
  return {readArgument(context, {Message::kService, kLongestText})};
}

std::optional<ServiceNames> readServiceOrAll(ClaContext& context) {
  const Word word = readWordOrAsk(context, {Message::kService, kLongestText});
  if (meansAll(word.text) && !isQuotedService(context, word)) return std::nullopt;
  return ServiceNames{word.text};
}

bool isService(const ClaContext& context, const std::string& name) {
  return MAM_Entity_Exists(context.mam, kBREM_ENTITY_SERVICE, ServiceNames{name}.keys());
}

bool isQuotedService(const ClaContext& context, const Word& word) {
  return word.isQuoted && isService(context, word.text);
}

int32_t readSession(ClaContext& context) {
  const std::string word = readArgument(context, {Message::kSession, kLongestNumber});
  if (!isAllDigits(word))
    throw context.failure(Message::kNotANumber, {nameOf(context, Message::kSession)});
  if (const std::optional<int32_t> number = parseDigits(word)) return *number;
  throw context.failure(Message::kNumberTooLarge, {word});
}

ValueEdit readValueEdit(ClaContext& context, ValueEdit::Kind kind) {
  ValueEdit edit{kind};
  const std::string word = readArgument(context, {Message::kAttribute});
  if (kind == ValueEdit::kAdd)
    edit.attribute = MAM_Attribute_GetId(context.mam, word);
  else
    readAttributeWithIndex(context, word, edit);
  if (kind != ValueEdit::kDelete) edit.text = readValue(context, edit.attribute);
  return edit;
}

void readCredentials(ClaContext& context, MAM_Credentials& credentials) {
  if (context.userId)
    credentials.user = *std::exchange(context.userId, std::nullopt);
  else if (context.line)
    credentials.user = readArgument(context, {Message::kUser, kLongestText, Argument::kOptional});
  else
    credentials.user = context.ask(promptFor(context, Message::kUser)).value_or("");

  if (context.password) {
    credentials.password = *context.password;
    wipe(*context.password);
    context.password.reset();
  } else if (context.line) {
    credentials.password =
        readArgument(context, {Message::kPassword, SIZE_MAX, Argument::kUnprompted, true});
  }
  if (context.line) requireEndOfLine(context);
  if (credentials.password.empty()) credentials.password = askForPassword(context);
}

std::optional<std::pair<std::string, std::string>> splitAssignment(const std::string& word) {
  const size_t equals = word.find('=');
  if (equals == word.npos) return std::nullopt;
  return std::pair(word.substr(0, equals), word.substr(equals + 1));
}

bool meansAll(std::string_view name) { return platform::equalsIgnoreCase(name, "all"); }

bool isNamed(std::string_view word, std::string_view name, std::string_view abbreviation) {
  return platform::equalsIgnoreCase(word, name) || platform::equalsIgnoreCase(word, abbreviation);
}

}  // namespace admin
