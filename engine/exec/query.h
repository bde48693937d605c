// Queries at work. A Query is what the statement or an expression sees: one Select or a UNION of
// them, with its finished rows. NestedQueries holds all those below the root of one execution.
#pragma once

#include <unordered_map>

#include "engine/exec/execution.h"
#include "engine/exec/indexed_values.h"
#include "engine/exec/select.h"
#include "engine/exec/union_reader.h"

namespace engine {

class Query : private BatchSink {
 public:
  Query(SqlStmtNode& node, NestedQueries& nested, bool passThrough = false);

  // Runs a nested query to its end, or until it has `enough` rows.
  RowBuffer& collect(size_t enough);
  RowBuffer& collected() const { return *buffer_; }

  // Runs the root as far as its first block.
  ResultState open();
  int64_t rowCount() const { return result_->size(); }
  // The rows of the current block, and whether a further block may follow.
  RowStream& rows() const { return *result_; }
  bool pending() const { return pending_; }
  void nextBlock();

  void close(bool forGood);

  bool isRepeatable() const { return std::ranges::all_of(members_, &Select::isRepeatable); }

 private:
  size_t top() const;
  void run(size_t wantedRows);
  void add(const SqlRow& row) override;
  bool full() const override;

  SqlStmtNode& node_;
  std::vector<std::unique_ptr<Select>> members_;
  std::optional<PostProcessing> steps_;
  MemoryLimit limit_;
  std::optional<UnionReader> union_;
  std::unique_ptr<RowBuffer> buffer_;
  std::unique_ptr<RowStage> lastStep_;
  RowStage* result_ = nullptr;
  size_t wantedRows_ = SIZE_MAX;
  size_t enoughRows_ = SIZE_MAX;  // nobody takes more of them
  bool pending_ = false;
};

class NestedQueries final : public Subqueries {
 public:
  explicit NestedQueries(DamStmt& statement) : statement_(statement), evaluator_(statement, this) {}

  // Runs every query below `root` that isn't correlated, the innermost first.
  void runAhead(SqlStmtNode& root);
  // Computes the constant calls and arithmetic of `node` itself. Those inside a CASE or a call may
  // never be needed, and so wait until they are.
  void precomputeConstants(SqlStmtNode& node);
  // Of a query that isn't correlated, which is run when it is first asked for.
  RowBuffer& resultOf(SqlStmtNode& query, size_t enough = kAllRows);
  std::span<SqlRow* const> rowsOf(SqlStmtNode& query, size_t enough) override;
  StoredValues* storedValuesOf(SqlStmtNode& query, XoType type, unsigned flags) override;
  bool isEmpty(SqlStmtNode& query) override { return resultOf(query).size() == 0; }
  bool canRepeatAnswers(SqlStmtNode& query) override;
  void close();

  Evaluator& evaluator() { return evaluator_; }

 private:
  Query& queryOf(SqlStmtNode& node);
  template <class Work>
  void keepFailure(const SqlStmtNode& query, Work work);

  DamStmt& statement_;
  Evaluator evaluator_;
  std::vector<std::unique_ptr<Query>> queries_;
  std::unordered_map<const SqlStmtNode*, Query*> byNode_;
  std::unordered_map<const SqlStmtNode*, ErrorList> failures_;
  std::unordered_map<const SqlStmtNode*, IndexedValues> stored_;
  std::unordered_map<const SqlStmtNode*, RowBuffer> broughtBack_;  // results that are on disk
};

}  // namespace engine
