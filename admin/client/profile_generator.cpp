// A profile has some hundred actions, so they lie in one list and are searched. All are parsed with
// texts as parameters, and compared that way.
#include "admin/client/profile_generator.h"

#include <algorithm>
#include <tuple>

namespace admin {
namespace {

using Action = PROFGEN_Generator::Action;
using Result = BRADMCLT_Result;

ActionRole roleOf(const Action& action) { return keywordOf(action.parsed.kind).role; }

bool hasObject(const Action& action) { return !action.name.empty(); }

std::optional<Action> parse(int32_t event, int32_t level, std::string text, std::string filter) {
  Action action{event, level, std::move(text), std::move(filter), {}};
  if (ProfileAction_Parse(action.text.c_str(), false, &action.parsed, nullptr) != svclayer::kOk)
    return std::nullopt;
  const ActionParamList& parameters = action.parsed.parameters;
  if (roleOf(action) == ActionRole::kNoObject || parameters.empty()) return action;
  const std::string& path = parameters[0].text;
  if (roleOf(action) == ActionRole::kCreates) {
    action.parentPath = path;
    if (parameters.size() > 1) action.name = parameters[1].text;
  } else if (const size_t dot = path.rfind('.'); dot != path.npos) {
    action.parentPath = path.substr(0, dot);
    action.name = path.substr(dot + 1);
  }
  return action;
}

// The blanks differ from keyword to keyword, as they do in the profiles that are stored.
std::string argumentsOf(const PROFGEN_Entry& entry, const PROFGEN_Row& row) {
  std::string path = '"' + entry.parentPath + '.' + entry.name + '"';
  const std::string rest = row.parameter.empty() ? "" : ", " + row.parameter;
  switch (keywordOf(row.kind).role) {
    case ActionRole::kCreates: {
      const bool isReady = entry.name.starts_with('"') || entry.name.starts_with("${");
      return entry.parentPath + ", " + (isReady ? entry.name : '"' + entry.name + '"') + rest;
    }
    case ActionRole::kChanges:
      if (row.kind == ActionKind::SetAttribute) return path + rest;
      return ' ' + path + (rest.empty() ? " " : rest);
    case ActionRole::kDestroys: return path;
    case ActionRole::kNoObject: break;
  }
  return " ";
}

Action render(const PROFGEN_Entry& entry, const PROFGEN_Row& row) {
  const std::string keyword(keywordOf(row.kind).name);
  return parse(row.event, row.level, keyword + " (" + argumentsOf(entry, row) + ')', {}).value();
}

bool isStoredBefore(const Action* left, const Action* right) {
  const auto rank = [](const Action* action) {
    const ActionRole role = roleOf(*action);
    return std::tuple(action->event, action->level,
                      role == ActionRole::kNoObject ? ActionRole::kChanges : role);
  };
  if (rank(left) != rank(right)) return rank(left) < rank(right);
  if (roleOf(*left) == ActionRole::kCreates)
    return std::tie(left->parentPath, left->name) < std::tie(right->parentPath, right->name);
  if (roleOf(*left) == ActionRole::kDestroys) return left->parentPath > right->parentPath;
  return left->parsed.kind < right->parsed.kind;
}

}  // namespace

void PROFGEN_Clear(PROFGEN_Generator& generator) { generator.actions.clear(); }

void PROFGEN_CounterSet_Apply(PROFGEN_Generator& generator, const PROFGEN_CounterSet& set) {
  for (const PROFGEN_Entry& entry : set.entries) {
    const auto isOfEntry = [&](const Action& action) {
      return hasObject(action) && action.name == entry.name &&
             action.parentPath == entry.parentPath;
    };
    if (!entry.enabled || std::ranges::any_of(generator.actions, isOfEntry)) continue;
    for (const PROFGEN_Row& row : entry.rows) generator.actions.push_back(render(entry, row));
  }
}

Result PROFGEN_Profile_Load(PROFGEN_Generator& generator, int32_t profile,
                            const Entities& entries) {
  for (const auto& [type, entry] : entries) {
    const BREM_Attr* number = entry.find(kBREM_ATTRIB_PROFILEID);
    if (profile >= 0 && number && BREM_Attr_GetInteger(number) != profile) continue;
    for (const BREM_Attr* text : valuesOf(entry, kBREM_ATTRIB_PROFILEEVENTACTION)) {
      if (text->type != kBREM_TYPE_STRING) return Result::Unexpected;
      if (auto action =
              parse(entry.integer(kBREM_ATTRIB_PROFILEENTRYEVENTID),
                    entry.integer(kBREM_ATTRIB_PROFILEENTRYDESTINATION), BREM_Attr_GetString(text),
                    entry.text(kBREM_ATTRIB_PROFILEENTRYFILTER)))
        generator.actions.push_back(std::move(*action));
    }
  }
  return Result::Success;
}

PROFGEN_CounterSet PROFGEN_CounterSet_FromProfile(const PROFGEN_Generator& generator,
                                                  const PROFGEN_CounterSet& set) {
  PROFGEN_CounterSet found = set;
  for (PROFGEN_Entry& entry : found.entries) {
    entry.enabled = std::ranges::all_of(entry.rows, [&](const PROFGEN_Row& row) {
      const Action wanted = render(entry, row);
      return std::ranges::any_of(generator.actions, [&](const Action& action) {
        return action.event == row.event && action.level == row.level &&
               Action_Compare(&action.parsed, &wanted.parsed) == 0;
      });
    });
  }
  return found;
}

Result PROFGEN_Profile_Write(const PROFGEN_Generator& generator, int32_t profile,
                             BRADMCLT_Admin& admin, BRADMCLT_AdminList& list) {
  std::vector<const Action*> actions;
  actions.reserve(generator.actions.size());
  for (const Action& action : generator.actions) actions.push_back(&action);
  std::ranges::stable_sort(actions, isStoredBefore);

  AttributeList keys;
  keys.add(kBREM_ATTRIB_PROFILEID, profile);
  Result result = BRADMCLT_Admin_Entity_DeleteAll(admin, &list, kBREM_ENTITY_PROFILEENTRY, keys);
  for (auto next = actions.begin(); next != actions.end() && result == Result::Success;) {
    const Action& first = **next;
    AttributeList entry = keys;
    entry.add(kBREM_ATTRIB_PROFILEENTRYEVENTID, first.event)
        .add(kBREM_ATTRIB_PROFILEENTRYDESTINATION, first.level);
    if (!first.filter.empty()) entry.add(kBREM_ATTRIB_PROFILEENTRYFILTER, first.filter);
    for (; next != actions.end() && (*next)->event == first.event && (*next)->level == first.level;
         ++next)
      entry.add(kBREM_ATTRIB_PROFILEEVENTACTION, (*next)->text);
    result = BRADMCLT_Admin_Entity_Add(admin, &list, kBREM_ENTITY_PROFILEENTRY, entry);
  }
  return result;
}

Result PROFGEN_GetActionParam(const PROFGEN_Generator& generator, int32_t event, int32_t level,
                              std::string& filter) {
  filter.clear();
  if (event == kBREV_ANY_EVENT) return Result::Failed;
  if (std::ranges::any_of(generator.actions, hasObject)) return Result::NotImplemented;
  const auto first = std::ranges::find_if(generator.actions, [&](const Action& action) {
    return action.event == event && action.level == level;
  });
  if (first != generator.actions.end()) filter = first->filter;
  return Result::Success;
}

Result PROFGEN_SetActionParam(PROFGEN_Generator& generator, int32_t event, int32_t level,
                              const std::string& filter) {
  if (std::ranges::any_of(generator.actions, hasObject)) return Result::NotImplemented;
  for (Action& action : generator.actions)
    if (action.level == level &&
        (event == kBREV_ANY_EVENT ? action.event >= 0 : action.event == event))
      action.filter = filter;
  return Result::Success;
}

}  // namespace admin
