// One link of a join's chain: it reads one table and joins it with the rows of the link before.
// The first link has none before it, and a query on one table has only that.
#pragma once

#include <memory>

#include "engine/exec/row_buffer.h"
#include "engine/exec/table_scan.h"

namespace engine {

class ProviderRun;

// A sink that takes its rows in batches.
class BatchSink : public RowSink {
 public:
  // Whether the reader should stop as soon as it can.
  virtual bool full() const = 0;
  // Whether it should stop rather than ask the link before it for more.
  virtual bool hasRowsToJoin() const { return false; }
};

class TableReader {
 public:
  virtual ~TableReader() = default;

  // Starts from the beginning; a correlated subquery does so many times.
  virtual void open() = 0;
  // Adds rows until the sink is full. Returns whether more may follow.
  virtual bool produce(BatchSink& sink) = 0;
  // The same rows one by one, if the reader can give them without keeping any.
  virtual RowStream* asSource() { return nullptr; }
  // Drops the rows that a provider or a database still holds for it.
  virtual void close() {}
};

// The reader of one table, or of several neighbours, in a database of a distributed connection.
class RemoteReader : public TableReader {
 public:
  virtual int tableCount() const = 0;
  // The Step bits that the database does.
  virtual uint32_t takenOver() const = 0;
};

// A reader's rows, kept batch by batch for the next link.
class OuterRows final : public RowStream, private BatchSink {
 public:
  OuterRows(TableReader& reader, SqlStmtNode& node);

  void open();
  // False at the end. A batch is a fetch block, or `leastRows` if that is more.
  bool nextBatch(int64_t leastRows = 0);
  RowBuffer& batch() { return batch_; }
  const SqlRow* next() override;

 private:
  void add(const SqlRow& row) override { batch_.add(row); }
  bool full() const override;
  bool hasRowsToJoin() const override { return batch_.size() > leastRows_; }

  TableReader& reader_;
  SqlStmtNode& node_;
  RowBuffer batch_;
  bool more_ = false;
  int64_t leastRows_ = 0;
};

// Whether `rows` are a block at which `node` may pause. A nested statement never does.
bool isFullBlock(const SqlStmtNode& node, int64_t rows);

// Calls the provider. `outer` and `before` are null for the first table.
std::unique_ptr<TableReader> makeProviderReader(ProviderRun& run, OuterRows* outer,
                                                ProviderRun* before);

// Pulls from the store, from a provider that is read for all outer rows at once, or from `derived`,
// the rows of a subquery in FROM.
std::unique_ptr<TableReader> makeDirectReader(SqlStmtNode& node, RowStream* outer,
                                              RowBuffer* derived);

}  // namespace engine
