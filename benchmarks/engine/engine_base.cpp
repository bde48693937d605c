// What every stage of the engine pays all the time: a trace site that is off, and a small block.

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "engine/base/memory_tree.h"
#include "engine/base/trace.h"

namespace {

// Sets each cost beside a baseline: emptyLoop shows what the loop itself takes of
// traceSiteThatIsOff, and blocksFromMalloc does the work of blocksFromPages with the C allocator.
constexpr int kBlocks = 1000;
constexpr size_t kBlockSize = 48;

void emptyLoop(benchmark::State& state) {
  for (auto _ : state) benchmark::ClobberMemory();
}

void traceSiteThatIsOff(benchmark::State& state) {
  for (auto _ : state) {
    // The string is too long for the buffer inside std::string, so evaluating the arguments would
    // show as an allocation in every iteration.
    TRACE(TM_DETAIL, "%s: %d", std::string(100, 'x'), state.iterations());
    benchmark::ClobberMemory();
  }
}

void blocksFromPages(benchmark::State& state) {
  engine::XmTree tree;
  // Counts a pass as kBlocks iterations, so the time is per block and includes its share of the
  // reset.
  while (state.KeepRunningBatch(kBlocks)) {
    for (int i = 0; i < kBlocks; ++i) benchmark::DoNotOptimize(tree.allocate(kBlockSize));
    tree.reset();
  }
}

void blocksFromMalloc(benchmark::State& state) {
  void* blocks[kBlocks];
  while (state.KeepRunningBatch(kBlocks)) {
    for (void*& block : blocks) benchmark::DoNotOptimize(block = std::malloc(kBlockSize));
    for (void* block : blocks) std::free(block);
  }
}

BENCHMARK(emptyLoop);
BENCHMARK(traceSiteThatIsOff);
BENCHMARK(blocksFromPages);
BENCHMARK(blocksFromMalloc);

}  // namespace
