// Search conditions in the flat form in which providers see them: lists of conditions joined all
// by AND or all by OR, and sets of such lists. Lists share their conditions with the query tree,
// and like its nodes they go with the memory tree that they were made in.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

enum class ListType : int32_t { kAnd = 1, kOr = 2 };
enum class SetType : int32_t {
  kIntersect = 1,  // an AND of OR lists
  kUnion = 2,      // an OR of AND lists
};

struct SqlCondList {
  explicit SqlCondList(ListType type) : type(type) {}

  ListType type;
  NodeList<SqlCond, SqlNodeKind::kCondList> conditions;
  bool appliedByProvider = false;  // the row test takes the list as satisfied

  // Providers get copies. A copy that means just what the planner's list does has that list as its
  // `origin`; `handedOutExactly`, on the planner's list, says that its latest copy was such a one.
  SqlCondList* origin = nullptr;
  bool handedOutExactly = false;
};

struct SqlSetOfCondLists {
  explicit SqlSetOfCondLists(SetType type) : type(type) {}
  ListType listType() const { return type == SetType::kUnion ? ListType::kAnd : ListType::kOr; }

  SetType type;
  NodeList<SqlCondList, SqlNodeKind::kItem> lists;
  bool appliedByProvider = false;
  bool claimedByProvider = false;  // it says that it applies what it was handed of this set
};

// One pass of a provider over its table. A row belongs to it when it meets `search` and `rest`.
struct SqlSubquery {
  SqlLogicExp* search = nullptr;  // alternatives on one indexed column
  SqlCondList* searchList = nullptr;
  SqlLogicExp* rest = nullptr;
  SqlSetOfCondLists* set = nullptr;  // `rest` in normal form; null when that is too large
};

// The conditions of a chain of ANDs or ORs, as `type` says, that has nothing else in it.
SqlCondList* generateConditionList(XmTree& tree, SqlLogicExp* exp, ListType type);

// The normal form of an expression without NOT nodes. Null when it would have more than `limit` + 1
// lists; a `limit` of 0 means none.
SqlSetOfCondLists* generateConditionLists(XmTree& tree, SqlLogicExp* exp, SetType type, int limit);

}  // namespace engine
