#include "engine/eval/remembered_answers.h"

#include <algorithm>

#include "engine/tree/walk.h"

namespace engine {
namespace {

// After so many different rows it must have paid: one answer in so many has served another row.
constexpr size_t kTrial = 1000, kFewestHits = 4;
constexpr size_t kBytesPerAnswer = 192;

}  // namespace

RememberedAnswers::RememberedAnswers(SqlStmtNode& query, size_t mostBytes)
    : mostBytes_(mostBytes),
      // A call whose result varies must be made for each row.
      isUseful_(std::ranges::all_of(nodesOf<SqlScalarCall>(&query), &SqlScalarCall::constant)) {
  const std::vector<SqlStmtNode*> inside = nodesOf<SqlStmtNode>(&query);
  for (const SqlColNode* column : nodesOf<SqlColNode>(&query)) {
    if (column->isCorrelated() && std::ranges::count(inside, column->outerStmt) == 0)
      outerColumns_.push_back(column);
  }
}

RememberedAnswers::Answer* RememberedAnswers::find(
    const std::function<Value(const SqlColNode&)>& read) {
  if (!isUseful_) return nullptr;
  if (memory_.reservedBytes() + answers_.size() * kBytesPerAnswer > mostBytes_) {
    answers_.clear();
    memory_.release();
  }
  key_.clear();
  for (size_t i = 0; i < outerColumns_.size(); ++i)
    writer_.appendField(key_, i, read(*outerColumns_[i]));
  Answer& answer = answers_[std::string(key_.view())];
  ++(answer.isKnown ? found_ : missed_);
  if (missed_ < kTrial || found_ > missed_ / kFewestHits) return &answer;
  isUseful_ = false;
  answers_.clear();
  memory_.release();
  return nullptr;
}

}  // namespace engine
