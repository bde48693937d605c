// Reading a table through its provider. The first table of a query is called until it has nothing
// more; an inner one so for each outer row, or for each block of them. A reader can stop between
// any two calls and go on there later.
#include "engine/base/trace.h"
#include "engine/exec/provider_run.h"
#include "engine/exec/table_reader.h"

namespace engine {
namespace {

void traceReading(const ProviderRun& run, const SqlRow* outerRow) {
  TRACE(TM_CALL | TM_INFORMATION,
        "dam_execute_single_table_stmt(hstmt=0x%lx, outer table hrow=0x%lx) called.", &run.node(),
        outerRow);
}

class FirstTableReader final : public TableReader {
 public:
  explicit FirstTableReader(ProviderRun& run) : run_(run) {}

  void open() override { traceReading(run_, nullptr); }
  bool produce(BatchSink& sink) override {
    run_.sendRowsTo(&sink);
    while (run_.callProvider()) {
      if (sink.full()) return true;
    }
    return false;
  }

 private:
  ProviderRun& run_;
};

class InnerTableReader final : public TableReader {
 public:
  InnerTableReader(ProviderRun& run, OuterRows& outer, ProviderRun* before)
      : run_(run), join_(run.join()), outer_(outer), before_(before) {}

  void open() override {
    waiting_ = {};
    calling_ = false;
    outerRowsDone_ = 0;
  }

  bool produce(BatchSink& sink) override {
    run_.sendRowsTo(&sink);
    do {
      if (waiting_.empty() && !takeOuterRows()) {
        // The batch of outer rows is used up. Rows that wait in the sink go on before more are
        // read.
        if (sink.hasRowsToJoin()) return true;
        const BlockJoin* join = join_.blocks();
        if (!outer_.nextBatch(join ? join->outerRowsWanted() : 0)) return false;
        join_.setOuterRowCount(outer_.batch().size());
        TRACE(TM_CALL, "dam_execute_inner_stmt(hstmt=0x%lx) called.", &run_.node());
      } else if (const BlockJoin* blockJoin = join_.blocks()) {
        const size_t size = std::min(blockJoin->blockSize(), waiting_.size());
        join_.joinBlock(waiting_.first(size));
        pass(size);
      } else {
        stepThroughOuterRow();
      }
    } while (!sink.full());
    return true;
  }

 private:
  bool takeOuterRows() {
    waiting_ = outer_.batch().nextBlock();
    if (join_.blocks() && before_ && before_->rowSets().areHandedOver()) {
      TRACE(TM_INFORMATION,
            "Outer table results include Rowset. Disabling BlockJoin mode for inner table:%ls.",
            run_.node().tables.front()->name);
      join_.stopJoiningInBlocks();
    }
    if (join_.blocks()) join_.blocks()->sortByKeys(waiting_);
    return !waiting_.empty();
  }

  // Makes one call at most.
  void stepThroughOuterRow() {
    if (!calling_) {
      traceReading(run_, waiting_.front());
      join_.begin(waiting_.front());
      calling_ =
          !join_.joinWithoutCall(before_ ? before_->rowSets().take(outerRowsDone_) : nullptr);
    }
    calling_ = calling_ && run_.callProvider();
    if (calling_) return;
    join_.end();
    pass(1);
  }

  void pass(size_t rows) {
    waiting_ = waiting_.subspan(rows);
    outerRowsDone_ += static_cast<int64_t>(rows);
  }

  ProviderRun& run_;
  OuterRowJoin& join_;
  OuterRows& outer_;
  ProviderRun* before_;
  std::span<SqlRow*> waiting_;
  bool calling_ = false;  // the first of the waiting rows needs more calls
  int64_t outerRowsDone_ = 0;
};

}  // namespace

std::unique_ptr<TableReader> makeProviderReader(ProviderRun& run, OuterRows* outer,
                                                ProviderRun* before) {
  if (!outer) return std::make_unique<FirstTableReader>(run);
  return std::make_unique<InnerTableReader>(run, *outer, before);
}

}  // namespace engine
