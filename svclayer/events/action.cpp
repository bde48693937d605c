// An action is split by the tokenizer of filters; then one of three translators types its
// parameters.
#include "svclayer/events/action.h"

#include <algorithm>
#include <charconv>
#include <tuple>

#include "svclayer/events/filter.h"

namespace svclayer {
namespace {

using Words = std::span<const std::string_view>;

bool isVariable(std::string_view word) { return word.starts_with("${") && word.ends_with('}'); }

std::string withoutQuotes(std::string_view word) {
  return word.starts_with('"') ? EventFilter_Unquote(word) : std::string(word);
}

BREV_TreePathDescriptor splitPath(std::string_view path) {
  if (path.starts_with('"')) path = path.substr(1, path.find('"', 1) - 1);
  BREV_TreePathDescriptor components;
  for (size_t start = 0, end; start <= path.size(); start = end + 1) {
    end = std::min(path.find('.', start), path.size());
    const std::string text(path.substr(start, end - start));
    components.push_back(
        {isVariable(text), isVariable(text) ? int32_t(variableId(text)) : -1, text});
  }
  return components;
}

ActionParamList ActionParamList_TranslateNo(Words words) {
  ActionParamList parameters;
  for (const std::string_view word : words) parameters.push_back({.text = withoutQuotes(word)});
  return parameters;
}

ActionParamList ActionParamList_TranslateGeneric(Words words) {
  ActionParamList parameters = ActionParamList_TranslateNo(words);
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string_view word = words[i];
    ActionParameter& parameter = parameters[i];
    if (word.starts_with('"')) continue;
    parameter.type = ActionParameter::kInteger;
    parameter.isVariable = isVariable(word);
    if (parameter.isVariable)
      parameter.integer = variableId(word);
    else if (word.find_first_not_of("0123456789") != word.npos ||
             std::from_chars(word.begin(), word.end(), parameter.integer).ec != std::errc())
      throw AdminError(kBREMDM_ERR_BAD_PARAMETER, parameter.text);
    parameter.text = std::to_string(parameter.integer);
  }
  return parameters;
}

ActionParamList ActionParamList_TranslateMonitor(Words words) {
  if (words.empty()) return {};
  ActionParameter path{ActionParameter::kTreePath, withoutQuotes(words[0]), splitPath(words[0])};
  ActionParamList parameters = ActionParamList_TranslateGeneric(words.subspan(1));
  parameters.insert(parameters.begin(), std::move(path));
  return parameters;
}

ProfileAction Action_Create(ActionKind kind, Words words, bool typed) {
  if (!typed) return {kind, ActionParamList_TranslateNo(words)};
  return {kind, keywordOf(kind).role == ActionRole::kNoObject
                    ? ActionParamList_TranslateGeneric(words)
                    : ActionParamList_TranslateMonitor(words)};
}

}  // namespace
}  // namespace svclayer

using namespace svclayer;

uint32_t ProfileAction_Parse(const char* text, bool typed, ProfileAction* action,
                             ERRLIB_ErrorStack* errors) {
  EventFilter_Token token{text ? text : ""};
  if (EventFilter_NextToken(&token) == kEventFilter_End) return kFailed;
  const auto requireSyntax = [&](bool holds) {
    if (!holds)
      throw AdminError(kBREMDM_ERR_SYNTAX_AT, std::to_string(token.text.data() - text + 1));
  };
  return reportingAdminErrors(errors, [&] {
    requireArguments(action);
    const auto keyword = std::ranges::find(kActionKeywords, token.text, &ActionKeyword::name);
    if (keyword == std::end(kActionKeywords))
      throw AdminError(kBREMDM_ERR_UNKNOWN_ACTION, std::string(token.text));
    requireSyntax(EventFilter_NextToken(&token) == kEventFilter_Open);

    std::vector<std::string_view> words;
    for (EventFilter_TokenKind kind;
         (kind = EventFilter_NextToken(&token)) != kEventFilter_Close;) {
      const bool isWord = kind == kEventFilter_Word || kind == kEventFilter_Quoted;
      requireSyntax(isWord || (kind == kEventFilter_Comma && !words.empty()));
      if (isWord) words.push_back(token.text);
    }
    const auto create = [&] {
      *action = Action_Create(ActionKind(keyword - kActionKeywords), words, typed);
    };
    requireSyntax(reportingAdminErrors(errors, create, kBREMDM_ERR_UNEXPECTED, "Action_Create") ==
                  0);
  });
}

int Action_Compare(const ProfileAction* left, const ProfileAction* right) {
  const auto compare = [](const ActionParameter& a, const ActionParameter& b) {
    return std::tie(a.type, a.integer, a.text) <=> std::tie(b.type, b.integer, b.text);
  };
  const ActionParamList &first = left->parameters, &second = right->parameters;
  const auto order = left->kind != right->kind
                         ? left->kind <=> right->kind
                         : std::lexicographical_compare_three_way(
                               first.begin(), first.end(), second.begin(), second.end(), compare);
  return (order > 0) - (order < 0);
}

uint32_t BREV_CreateTreePathDescriptor(std::string_view path, BREV_TreePathDescriptor* descriptor,
                                       ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(descriptor);
    *descriptor = splitPath(path);
  });
}
