// Queries at work. A Select is the chain of readers of one SELECT. A Query is what the statement or
// an expression sees: one Select or a UNION of them, with its finished rows. NestedQueries holds
// all those below the root of one execution.
#pragma once

#include <unordered_map>

#include "engine/exec/execution.h"
#include "engine/exec/post_processing.h"
#include "engine/exec/provider_run.h"

namespace engine {

class NestedQueries;

class Select {
 public:
  Select(SqlStmtNode& node, NestedQueries& nested, bool passThrough);

  // Starts the query of every table. False if no row can meet the condition.
  bool open();
  bool produce(BatchSink& sink) { return links_.back().reader->produce(sink); }
  bool isDirect() const { return std::ranges::all_of(links_, &Link::direct); }
  // Ends the queries; those of the direct road only `forGood`, since they are scanned again.
  void close(bool forGood);

  SqlStmtNode& node() const { return node_; }
  SqlStmtNode& lastNode() const { return *node_.resultTable->statement; }
  const ProviderRun* lastRun() const { return links_.back().run.get(); }
  // The Step bits that a database does.
  uint32_t stepsAtDatabase() const {
    return links_.back().remote ? links_.back().remote->takenOver() : 0;
  }

 private:
  struct Link {
    std::unique_ptr<ProviderRun> run;  // null where there is no provider
    bool direct = false, started = false;
    std::unique_ptr<OuterRows> outerRows;
    std::unique_ptr<TableReader> reader;
    RemoteReader* remote = nullptr;  // the reader, if it is one
  };

  // These take the table at `place` in the chain. A remote link may take its successors too.
  void addLink(int place, NestedQueries& nested);
  void addRemoteLink(int place);

  SqlStmtNode& node_;
  const bool passThrough_;
  std::vector<Link> links_;
};

class Query : private BatchSink {
 public:
  Query(SqlStmtNode& node, NestedQueries& nested, bool passThrough = false);
  ~Query();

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

  // Whether all its tables are read on the direct road, and so give the same rows each time.
  bool isDirect() const { return std::ranges::all_of(members_, &Select::isDirect); }

 private:
  void run(size_t wantedRows);
  void add(const SqlRow& row) override;
  bool full() const override;

  SqlStmtNode& node_;
  std::vector<std::unique_ptr<Select>> members_;
  std::optional<PostProcessing> steps_;
  MemoryLimit limit_;
  std::unique_ptr<class UnionReader> union_;  // null unless it is one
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
  // Computes the constant calls and arithmetic of `node` itself. Those
  // inside a CASE or a call may never be needed, and so wait until they are.
  void precomputeConstants(SqlStmtNode& node);
  // Of a query that isn't correlated, which is run when it is first asked for.
  RowBuffer& resultOf(SqlStmtNode& query, size_t enough = kAllRows);
  std::span<SqlRow* const> rowsOf(SqlStmtNode& query, size_t enough) override;
  bool canRepeatAnswers(SqlStmtNode& query) override;
  void close();

  Evaluator& evaluator() { return evaluator_; }

 private:
  Query& queryOf(SqlStmtNode& node);

  DamStmt& statement_;
  Evaluator evaluator_;
  std::vector<std::unique_ptr<Query>> queries_;
  std::unordered_map<const SqlStmtNode*, Query*> byNode_;
};

// Does `close` for every item, and afterwards fails if any of them did.
template <class Items, class Close>
void closeAll(Items&& items, Close close) {
  bool closed = true;
  for (auto& item : items) closed &= succeeds([&] { close(item); });
  if (!closed) throw Failure{};
}

}  // namespace engine
