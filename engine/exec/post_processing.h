// What happens to the rows of one SELECT after its tables: GROUP BY and the set functions, HAVING,
// DISTINCT and ORDER BY, in this order, each unless the provider has taken it over.
#pragma once

#include <memory>

#include "engine/exec/grouping.h"
#include "engine/exec/keys.h"
#include "engine/exec/table_reader.h"

namespace engine {

// The Step bits that the engine has to do for `node`, the last table statement of its query. Rows
// that the provider has grouped still have to be told apart; a UNION is ordered as a whole.
uint32_t stepsLeft(const SqlStmtNode& node, uint32_t takenOver);

// The limit above which the rows of `node` go to disk; none if they can't.
MemoryLimit memoryLimitOf(const SqlStmtNode& node);

// Whether these are rows for the built-in store. It takes them block by block.
bool isInsertedIntoStore(const SqlStmtNode& query);

// Stages that take rows in the layout of `table` and keep its output. DISTINCT is for the
// members of a UNION before `end`, the first of which has `table`.
std::unique_ptr<RowStage> makeDistinct(const SqlResultTable& table, MemoryLimit limit,
                                       const SqlStmtNode* end);
// Of the sorted rows only the first `wanted` are certain to be given.
std::unique_ptr<RowStage> makeOrderBy(const SqlResultTable& table, MemoryLimit limit,
                                      size_t wanted);
std::unique_ptr<RowBuffer> makeResultBuffer(const SqlResultTable& table, MemoryLimit limit);

void drain(RowStream& source, RowSink& sink);

// The steps are settled with the first row, since a provider decides during its first call.
class PostProcessing final : public BatchSink {
 public:
  // `run` is null when no provider has a say. Rows that need no step go to `result` at once, and
  // of the others it takes the first `wanted`.
  PostProcessing(const SqlStmtNode& node, const ProviderRun* run, uint32_t stepsAtDatabase,
                 size_t wanted, BatchSink& result)
      : node_(node),
        run_(run),
        stepsAtDatabase_(stepsAtDatabase),
        wanted_(wanted),
        result_(result) {}

  void add(const SqlRow& row) override {
    if (!first_) [[unlikely]]
      settleSteps();
    first_->add(row);
  }
  bool full() const override { return first_ == &result_ && result_.full(); }

  // Runs the steps. Returns the last of them with the finished rows still in it, or null if they
  // have gone to `result`.
  std::unique_ptr<RowStage> finish();

 private:
  void settleSteps();

  const SqlStmtNode& node_;
  const ProviderRun* run_;
  const uint32_t stepsAtDatabase_;
  const size_t wanted_;
  BatchSink& result_;
  RowSink* first_ = nullptr;
  uint32_t steps_ = 0;
  std::unique_ptr<Grouping> grouping_;
  std::unique_ptr<RowStage> distinct_, orderBy_;
  std::unique_ptr<RowSink> having_;
};

}  // namespace engine
