// How parsing grows with threads and with the length of a list, and LIKE with its subject.
#include <benchmark/benchmark.h>

#include "engine/base/context.h"
#include "engine/parse/parse.h"
#include "engine/tree/like.h"

namespace {

using namespace engine;

// Times parseStatement on a fixed query and on growing lists, and a LIKE pattern on growing
// subjects. Both parser benchmarks go through parse, which raises the size limit to the length of
// the text and resets the tree after each iteration, so memory doesn't pile up. Every thread has
// its own settings, context and tree.
void parse(benchmark::State& state, const std::u16string& sql) {
  Settings settings;
  settings.config.queryMaxSize = static_cast<int>(sql.size());
  DamTls context(settings);
  ContextScope scope(context);
  XmTree tree;
  for (auto _ : state) {
    benchmark::DoNotOptimize(parseStatement(nullptr, tree, sql));
    tree.reset();
  }
  state.SetItemsProcessed(state.iterations());
}

void parseQuery(benchmark::State& state) {
  parse(state,
        u"SELECT c.name, SUM(o.price * o.amount) AS total FROM customers c JOIN orders o ON c.id = "
        u"o.customer WHERE o.placed >= {d '2020-01-01'} AND c.name LIKE 'A%' GROUP BY c.name");
}

void parseValueList(benchmark::State& state) {
  std::u16string sql = u"SELECT a FROM t WHERE a IN (0";
  // Starts at 1 because the 0 is already in the list: a range of 1000 gives 1000 values.
  for (int i = 1; i < state.range(); ++i) sql += u", 12345";
  parse(state, sql + u")");
  state.SetComplexityN(state.range());
}

// A pattern that makes a matcher that backtracks take cubic time.
void likeThatFails(benchmark::State& state) {
  // The subject has no b, so the match must fail.
  const LikePattern<char> pattern("%a%a_a%aab%", 0, kLikeIgnoreCase);
  const std::string subject(state.range(), 'a');
  for (auto _ : state) benchmark::DoNotOptimize(pattern.matches(subject));
  state.SetComplexityN(state.range());
}

BENCHMARK(parseQuery)->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(parseValueList)->RangeMultiplier(10)->Range(1000, 100000)->Complexity();
BENCHMARK(likeThatFails)->RangeMultiplier(10)->Range(1000, 1000000)->Complexity();

}  // namespace
