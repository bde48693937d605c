// Sinks that have been given back wait here for their next value, so that a driver which spools
// many long values doesn't allocate blocks or open a file for each. A sink's source comes from the
// sink itself. The pools have no lock: they belong to whoever holds the statement's.
//
// Our driver spools nothing. The pools are offered to other drivers on the framework.
#pragma once

#include <memory>
#include <vector>

#include "odbc/base/streams.h"

namespace odbc {

class BaseConnection;

class BufferPools {
 public:
  static constexpr int kPooledKinds = 4;  // the three of `StreamKind` and one of the driver's
  static constexpr size_t kPoolSize = 256;

  explicit BufferPools(BaseConnection& connection) : connection_(connection) {}

  // An empty sink; other kinds than the framework's come from `createSink`. Null on failure.
  std::unique_ptr<KvDataSink> getSink(StreamKind kind);
  std::unique_ptr<KvDataSink> getMemorySink(std::span<char> buffer);
  void releaseSink(std::unique_ptr<KvDataSink> sink);

 private:
  // Null for a kind that isn't pooled.
  std::vector<std::unique_ptr<KvDataSink>>* poolOf(StreamKind kind);

  BaseConnection& connection_;
  std::vector<std::unique_ptr<KvDataSink>> pools_[kPooledKinds];
};

}  // namespace odbc
