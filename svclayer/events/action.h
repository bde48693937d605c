// The actions of a profile, which a service runs when an event occurs. The configuration holds each
// as a text: a keyword, whose case matters, and parameters in parentheses.
//
//   CreateCounter (root.Services.${ServiceName}, "fetched rows")
//   IncreaseCounter ( "root.Services.${ServiceName}.fetched rows", ${RowsFetched})
//
// An action that creates an object names its parent and then the object; all others that have an
// object give its whole path. Commas may be left out or repeated, and what follows ")" is ignored.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "svclayer/runtime/api.h"

enum class ActionKind : int32_t {
#define PROFILE_ACTION(keyword, role) keyword,
#include "svclayer/events/actions.inc"
#undef PROFILE_ACTION
};

// In the order in which the actions of one event are stored.
enum class ActionRole { kCreates, kChanges, kNoObject, kDestroys };

struct ActionKeyword {
  std::string_view name;
  ActionRole role;
};
inline constexpr ActionKeyword kActionKeywords[] = {
#define PROFILE_ACTION(keyword, role) {#keyword, ActionRole::role},
#include "svclayer/events/actions.inc"
#undef PROFILE_ACTION
};
constexpr const ActionKeyword& keywordOf(ActionKind kind) {
  return kActionKeywords[static_cast<size_t>(kind)];
}

struct BREV_TreePathComponent {
  bool isVariable = false;
  int32_t attributeId = -1;  // of a variable
  std::string text;
};
using BREV_TreePathDescriptor = std::vector<BREV_TreePathComponent>;

struct ActionParameter {
  enum Type : int32_t { kText = 4, kTreePath = 102, kInteger = 103 };
  Type type = kText;
  // Of every type: a text without its quotes, a path with its dots, an integer in decimal.
  std::string text = {};
  BREV_TreePathDescriptor path = {};
  int32_t integer = 0;
  bool isVariable = false;  // the integer is then the identifier of an event's attribute
};
using ActionParamList = std::vector<ActionParameter>;

struct ProfileAction {
  ActionKind kind{};
  ActionParamList parameters;
};

// With `typed`, the first parameter of an action that has an object is a path, and every other one
// a variable, a quoted text or a number. Without it all are texts. A blank text fails without a
// record.
SVCLAYER_API uint32_t ProfileAction_Parse(const char* text, bool typed, ProfileAction* action,
                                          ERRLIB_ErrorStack* errors);
// -1, 0 or 1: by kind, then parameter by parameter.
SVCLAYER_API int Action_Compare(const ProfileAction* left, const ProfileAction* right);

// Splits a path, which may be in double quotes, at its dots.
SVCLAYER_API uint32_t BREV_CreateTreePathDescriptor(std::string_view path,
                                                    BREV_TreePathDescriptor* descriptor,
                                                    ERRLIB_ErrorStack* errors);
