// The direct road: tables that the engine can scan at will, instead of calling a provider anew for
// each outer row. Those of a provider are among them if it says that it joins by any condition, and
// looks up none. A table is read alone (`direct_reader.cpp`) or joined with outer rows
// (`join_reader.h`).
#pragma once

#include "engine/eval/evaluator.h"
#include "engine/exec/table_reader.h"
#include "engine/tree/chains.h"

namespace engine {

// Whether only the presence of the query's rows counts, as in EXISTS (SELECT * FROM t), and not
// what is in them.
bool isOnlyTestedForRows(const SqlStmtNode& query);

// What both kinds of reader share: the row that is filled again and again, and the scan behind it.
class DirectReader : public TableReader, public RowStream {
 public:
  DirectReader(SqlStmtNode& node, RowBuffer* derived);

  RowStream* asSource() override { return this; }
  void close() override {
    if (scan_) scan_->close();
  }

 protected:
  template <class Next>
  bool produceFrom(Next next, BatchSink& sink) {
    while (next()) {
      const Arena::Scope scope(evaluator_.scratch());
      for (const auto& [slot, exp, source] : calculated_) {
        row_->cells()[slot] =
            source == RowLayout::kNoSlot ? evaluator_.evaluate(*exp, &*row_) : row_->read(source);
      }
      sink.add(*row_);
      if (sink.full()) return true;
    }
    return false;
  }

  bool allHold(const Operands& conjuncts) { return conjuncts.empty() || eachHolds(conjuncts); }

  // Of the records that meet `conditions`, which are always the same.
  void startScan(const Operands& conditions);

  double shareRead() const { return scan_->shareRead(); }

  // Puts the next record into the row's own slots.
  bool nextRecord() {
    while (scan_->next(row_->cells())) {
      statement_.checkAbort();
      if (!allHold(tests_)) continue;
      if (!late_.empty()) scan_->complete(row_->cells());
      return true;
    }
    return false;
  }

  SqlStmtNode& node_;
  const SqlResultTable& table_;
  DamStmt& statement_;
  Evaluator& evaluator_;
  ScratchRow row_;
  const bool givesValues_;  // otherwise only the columns of the conditions are read

 private:
  bool eachHolds(const Operands& conjuncts);

  struct Calculated {
    int slot;
    const SqlValExp* expression;
    int source;
  };

  RowBuffer* derived_;
  std::vector<ScanColumn> early_, late_;
  std::vector<Calculated> calculated_;
  std::unique_ptr<TableScan> scan_;
  Operands tests_;
};

}  // namespace engine
