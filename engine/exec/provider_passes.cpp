#include "engine/exec/provider_passes.h"

#include "engine/base/trace.h"
#include "engine/provider/calls.h"

namespace engine {
namespace {

void resetConditionListMarks(SqlSubquery& pass) {
  const auto reset = [](SqlCondList* list) {
    list->appliedByProvider = list->handedOutExactly = false;
  };
  if (pass.searchList) reset(pass.searchList);
  if (!pass.set) return;
  pass.set->appliedByProvider = pass.set->claimedByProvider = false;
  std::ranges::for_each(pass.set->lists, reset);
}

}  // namespace

ProviderPasses::ProviderPasses(SqlStmtNode& node) : node_(node) {}

void ProviderPasses::rewind() {
  for (SqlSubquery& pass : plan_.passes) resetConditionListMarks(pass);
  current_ = nullptr;
}

void ProviderPasses::notify(int type) {
  TRACE(TM_DETAIL, "dam_notify_ip() calling IP execute to Notify %s Query on Table:<%ls>",
        type == DAM_START_QUERY ? "Start" : "End", node_.tables.front()->name);
  int64_t rows = 0;
  callProviderExecute(*node_.hstmt, node_, type, nullptr, &rows);
}

void ProviderPasses::sendStartQuery() {
  notify(DAM_START_QUERY);
  started_ = true;
}

void ProviderPasses::close() {
  if (std::exchange(pending_, false)) {
    // Whatever the provider says to CLOSE, its query ends.
    const size_t errors = currentErrors().size();
    int64_t rows = 0;
    guarded([&] { callProviderExecute(*node_.hstmt, node_, DAM_CLOSE, nullptr, &rows); });
    if (currentErrors().size() > errors) currentErrors().resize(errors);
  }
  if (std::exchange(started_, false)) notify(DAM_END_QUERY);
}

void ProviderPasses::announceCall(const SqlColNode* searchColumn) const {
  const std::u16string_view table = node_.tables.front()->name;
  const std::u16string_view column = searchColumn ? searchColumn->name : u"NULL";
  TRACE(TM_INFORMATION,
        "dam_execute_subquery() calling IP execute on Table:<%ls> with Search Column:<%ls>.", table,
        column);
  if (!verbose(kVerboseStatements)) return;
  dump(
      "********** IP is being called to %s SubQuery on Table:<%ls> with Search Column:<%ls>. "
      "hstmt:<0x%lx>\n",
      pending_ ? "fetch pending results of" : "execute", table, column, &node_);
}

// Which of a column's lists is handed out depends on the outer row, and the mark on one that an
// earlier row got says nothing about this row. A claim on the whole set keeps itself up to date.
void ProviderPasses::forgetListMarks() {
  if (!conditionsHandedOut_ || !current_ || !current_->set || current_->set->claimedByProvider)
    return;
  for (SqlCondList* list : current_->set->lists) list->appliedByProvider = false;
}

bool ProviderPasses::call() {
  if (!current_) goToFirst();
  SqlColNode* searchColumn = current_ && current_->search
                                 ? current_->searchList->conditions.front()->left->column()
                                 : nullptr;
  announceCall(searchColumn);
  const int type = pending_ && node_.isQuery() ? DAM_FETCH : node_.type;
  if (type != DAM_FETCH) {
    callTree_.reset();
    forgetListMarks();
  }
  blockTree_.reset();

  int64_t rows = 0;
  DamStmt& statement = *node_.hstmt;
  statement.currentTableStatement = nullptr;
  try {
    pending_ =
        callProviderExecute(statement, node_, type, searchColumn, &rows) == DAM_RESULT_PENDING;
  } catch (...) {
    // A provider that has failed holds nothing, unlike one that a cancel kept from being called.
    if (statement.currentTableStatement) pending_ = false;
    throw;
  }
  rowsAffected_ += rows;
  if (pending_) return true;
  current_ = !current_ || current_ == &plan_.passes.back() ? nullptr : current_ + 1;
  return current_;
}

}  // namespace engine
