// The worker thread.
#include "odbc/base/threads.h"

#include <gtest/gtest.h>

#include <set>

#include "odbc/base/test_support.h"

namespace odbc {
namespace {

TEST(Worker, RunsTheCallsOfAllThreadsOnItsOwn) {
  KvWorker worker;
  ASSERT_TRUE(worker.start());
  worker.idle();
  ASSERT_TRUE(worker.start());
  std::set<std::thread::id> runners;
  {
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < 4; ++caller) {
      callers.emplace_back([&, caller] {
        CapturedErrors errors;
        const int64_t result = worker.call([&] {
          runners.insert(std::this_thread::get_id());
          kvPostError(message::kDiskFull);
          return worker.call([caller] { return caller; });
        });
        EXPECT_EQ(result, caller);
        EXPECT_EQ(errors.size(), 1u);
      });
    }
  }
  EXPECT_EQ(runners.size(), 1u);
  EXPECT_THROW(worker.call([]() -> int64_t { throw std::bad_alloc(); }), std::bad_alloc);
  worker.stop();
  EXPECT_FALSE(worker.start());
  EXPECT_EQ(worker.call([] { return 0; }), -1);
}

}  // namespace
}  // namespace odbc
