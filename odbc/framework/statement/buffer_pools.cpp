// Lending sinks and taking them back.
#include "odbc/framework/statement/buffer_pools.h"

#include "odbc/framework/connection/connection.h"

namespace odbc {

// Kinds 1 to 4 map to pools 0 to 3. The range check keeps a driver's higher numbers from indexing
// past the array.
std::vector<std::unique_ptr<KvDataSink>>* BufferPools::poolOf(StreamKind kind) {
  const int number = static_cast<int>(kind);
  return number >= 1 && number <= kPooledKinds ? &pools_[number - 1] : nullptr;
}

std::unique_ptr<KvDataSink> BufferPools::getSink(StreamKind kind) {
  if (auto* pool = poolOf(kind); pool && !pool->empty()) {
    std::unique_ptr<KvDataSink> sink = std::move(pool->back());
    pool->pop_back();
    return sink;
  }
  // Has no default on purpose: a kind that isn't listed falls through to the connection, even if
  // it has a pool of its own.
  switch (kind) {
    case StreamKind::kMemory: return std::make_unique<KvMemorySink>();
    case StreamKind::kMultiMemory: return std::make_unique<KvMultiMemorySink>();
    case StreamKind::kTmpFile: return std::make_unique<KvTmpFileSink>();
  }
  return connection_.createSink(static_cast<int>(kind));
}

std::unique_ptr<KvDataSink> BufferPools::getMemorySink(std::span<char> buffer) {
  std::unique_ptr<KvDataSink> sink = getSink(StreamKind::kMemory);
  // The cast holds because `releaseSink` files each sink under its own `kind()`. The assignment
  // replaces the sink's whole state with one over the caller's buffer.
  static_cast<KvMemorySink&>(*sink) = KvMemorySink(buffer);
  return sink;
}

// The sink must not be null. One of an unpooled kind, or one that finds 256 already waiting, is
// destroyed on return.
void BufferPools::releaseSink(std::unique_ptr<KvDataSink> sink) {
  auto* pool = poolOf(sink->kind());
  if (!pool || pool->size() >= kPoolSize) return;
  sink->rewind();
  // The buffer was its last user's.
  if (sink->kind() == StreamKind::kMemory) static_cast<KvMemorySink&>(*sink) = KvMemorySink();
  pool->push_back(std::move(sink));
}

}  // namespace odbc
