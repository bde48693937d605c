// The driver's buffers as their contents grow: the process's peak memory must stay where it is
// while a file sink or a temporary store takes a gigabyte, and editing a string must take linear
// time.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include "odbc/base/streams.h"
#include "odbc/base/temporary_file.h"
#include "odbc/base/text.h"

namespace odbc {
namespace {

template <class Write>
void fill(benchmark::State& state, Write write) {
  const std::string piece(10'000, 'x');
  const uint64_t total = state.range(0) << 20;
  for (auto _ : state) {
    for (uint64_t offset = 0; offset < total; offset += piece.size()) {
      if (!write(offset, piece)) return state.SkipWithError("cannot write a temporary file");
    }
  }
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  state.counters["peak KB"] = usage.ru_maxrss;
  state.SetBytesProcessed(total);
}

void fileSink(benchmark::State& state) {
  KvTmpFileSink sink;
  fill(state,
       [&](uint64_t, const std::string& piece) { return sink.write(piece.data(), piece.size()); });
}

void temporaryStore(benchmark::State& state) {
  KvTmpFile store;
  fill(state, [&](uint64_t offset, const std::string& piece) {
    return store.write(offset, piece.data(), piece.size());
  });
}

void appendAndInsert(benchmark::State& state) {
  for (auto _ : state) {
    KvStringW text;
    for (int64_t i = 0; i < state.range(0); ++i) text += u"a'";
    kvReplaceAllW(text, u"'", u"''");
    benchmark::DoNotOptimize(text.data());
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

// The arguments of the first two are megabytes.
BENCHMARK(fileSink)->Arg(16)->Arg(1024)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(temporaryStore)->Arg(16)->Arg(1024)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(appendAndInsert)->Arg(10'000)->Arg(1'000'000)->MinTime(0.2);

}  // namespace
}  // namespace odbc

BENCHMARK_MAIN();
