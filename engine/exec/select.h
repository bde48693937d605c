// One SELECT at work: the chain of readers that joins its tables.
#pragma once

#include "engine/exec/provider_run.h"
#include "engine/exec/table_reader.h"

namespace engine {

class NestedQueries;

class Select {
 public:
  Select(SqlStmtNode& node, NestedQueries& nested, bool passThrough);

  // Starts the query of every table. False if no row can meet the condition.
  bool open();
  bool produce(BatchSink& sink) { return links_.back().reader->produce(sink); }
  // Whether its tables are read on the direct road or from other databases. These give the same
  // rows each time, and nobody there waits to be asked for each.
  bool isRepeatable() const {
    return std::ranges::all_of(links_, [](auto& link) { return link.direct || link.remote; });
  }
  // Ends the queries; those of the direct road only `forGood`, since they are scanned again.
  void close(bool forGood);

  SqlStmtNode& node() const { return node_; }
  // The most rows that it gives.
  size_t top() const { return node_.top == kNotSet ? SIZE_MAX : node_.top; }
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

// Does `close` for every item, and afterwards fails if any of them did.
template <class Items, class Close>
void closeAll(Items&& items, Close close) {
  bool closed = true;
  for (auto& item : items) closed &= succeeds([&] { close(item); });
  if (!closed) throw Failure{};
}

}  // namespace engine
