// The calls for the query of one table: a cursor over its passes. A condition such as
// id = 1 OR name = 'x' takes two, one for each index that the provider can look it up in
// (plan/search_plan.h). In each the provider is called once, and again for as long as it says that
// it holds more rows.
#pragma once

#include "engine/base/memory_tree.h"
#include "engine/plan/search_plan.h"

namespace engine {

class ProviderPasses {
 public:
  explicit ProviderPasses(SqlStmtNode& node);

  // Without it there is one pass without a condition.
  void plan() { plan_ = planSearch(planTree_, node_); }
  const SearchPlan& searchPlan() const { return plan_; }
  size_t size() const { return plan_.passes.size(); }

  // Forgets what the provider has decided.
  void rewind();
  void sendStartQuery();
  // Makes one call, in the current pass. False when that was the end of the last pass.
  bool call();
  // Sends CLOSE if the provider holds rows, and END QUERY if the query was started.
  void close();

  int64_t rowsAffected() const { return rowsAffected_; }

  // ---- The pass in progress

  // Null when there is none, or no condition.
  SqlSubquery* current() const { return current_; }
  bool isInFirst() const { return current_ && current_ == plan_.passes.data(); }
  void goToFirst() { current_ = plan_.passes.empty() ? nullptr : &plan_.passes.front(); }
  std::span<const SqlSubquery> passesBefore() const {
    return {plan_.passes.data(), current_ ? current_ : plan_.passes.data()};
  }

  // Only a provider that has got conditions can have marked any as applied.
  void noteThatConditionsAreHandedOut() { conditionsHandedOut_ = true; }
  // Whether the provider has said that it applies some of the pass's conditions itself.
  bool hasMarks() const { return conditionsHandedOut_ && isMarked(*current_); }

  // ---- Memory

  XmTree& planTree() { return planTree_; }
  // Emptied before each call that is not a FETCH or a CLOSE, and before a FETCH too.
  XmTree& callTree() { return callTree_; }
  XmTree& blockTree() { return blockTree_; }

 private:
  static bool isMarked(const SqlSubquery& pass);
  void notify(int type);
  void announceCall(const SqlColNode* searchColumn) const;
  void forgetListMarks();

  SqlStmtNode& node_;
  XmTree planTree_, callTree_, blockTree_;
  SearchPlan plan_;
  SqlSubquery* current_ = nullptr;
  bool started_ = false;
  bool pending_ = false;  // the provider expects FETCH or CLOSE
  bool conditionsHandedOut_ = false;
  int64_t rowsAffected_ = 0;
};

inline bool ProviderPasses::isMarked(const SqlSubquery& pass) {
  if (pass.searchList && pass.searchList->appliedByProvider) return true;
  return pass.set && (pass.set->appliedByProvider ||
                      pass.set->lists.find([](auto* list) { return list->appliedByProvider; }));
}

}  // namespace engine
