// The value formats beside the C library, and YMDHMS beside a bare call of its Java method.
#include <jni.h>
#include <unistd.h>

#include <atomic>
#include <ctime>
#include <fstream>
#include <random>
#include <thread>
#include <vector>

#include "backend/java/host/own_classes.h"
#include "benchmarks/support/timing.h"
#include "jvmhost/jvmhost.h"
#include "valformat/valformat.h"

namespace {

constexpr int kValues = 4096;
constexpr int kCalls = 500'000;
constexpr int kJavaCallsForMemory = 10'000'000;
constexpr int kRuns = 7;
constexpr int kThreads = 8;
// The moments are seconds on the scale of the formats. Subtracting this constant turns one into
// the time_t that the C library expects.
constexpr double kStartOf1970 = DayNumber(1, 1, 1970) * kSecondsPerDay;

std::atomic<long> allocations;
double numbers[kValues], moments[kValues];
char texts[kValues][32];

void write(double value, int64_t type, int64_t width, int64_t decimals, char* text) {
  int64_t error;
  OBOCV(&value, &type, &width, &decimals, text, &error, &width);
  // A conversion that fails stops the program, so a failing path is never timed as if it were the
  // normal one.
  if (error != IOCV_OK) std::abort();
}

// `call` gets the index of a value and a buffer.
template <typename Call>
Work repeated(Call call, int count = kCalls) {
  // Captures by value, since the work is run after the arguments of this function are gone.
  return [=] {
    char text[32];
    for (int i = 0; i < count; ++i) {
      call(i % kValues, text);
      // Tells the compiler that the text may be read and any memory changed here, so it can
      // neither drop the call nor move it out of the loop.
      asm volatile("" : : "r"(text) : "memory");
    }
  };
}

void compareWithTheCLibrary() {
  const Work output = repeated([](int i, char* text) { write(numbers[i], FMT_F, 8, 2, text); });
  // The buffer receives the binary number, and the input is the text that main wrote with the same
  // format.
  const Work input = repeated([](int i, char* value) {
    int64_t type = FMT_F, width = 8, decimals = 2, error;
    OBICV(texts[i], &type, &width, &decimals, value, &error, &width);
  });
  const Work dateTime =
      repeated([](int i, char* text) { write(moments[i], FMT_DATETIME, 20, 0, text); });
  compare("F8.2 output", output, "snprintf",
          repeated([](int i, char* text) { std::snprintf(text, 32, "%8.2f", numbers[i]); }), kRuns);
  compare("F8.2 input", input, "strtod",
          repeated([](int i, char*) { std::strtod(texts[i], nullptr); }), kRuns);
  compare("DATETIME20 output", dateTime, "gmtime_r and strftime", repeated([](int i, char* text) {
            const time_t time = time_t(moments[i] - kStartOf1970);
            tm parts;
            std::strftime(text, 32, "%d-%b-%Y %H:%M:%S", gmtime_r(&time, &parts));
          }),
          kRuns);

  // Each of the three runs once more outside the timing, which makes 1.5 million calls. Even one
  // allocation for each call would show clearly.
  const long before = allocations;
  for (const Work* work : {&output, &input, &dateTime}) (*work)();
  std::printf("C++ allocations in these three: %ld\n", allocations - before);

  const auto onThreads = [&](int count) {
    return [&, count] {
      // The vector joins its threads when it is destroyed at the end of the lambda, so the work is
      // over only when the slowest thread is done.
      std::vector<std::jthread> threads;
      for (int i = 0; i < count; ++i) threads.emplace_back([&] { output(), input(), dateTime(); });
    };
  };
  compare("8 threads, each with the work of one", onThreads(kThreads), "one thread", onThreads(1),
          kRuns);
}

double residentMegabytes() {
  // The first two fields of statm are the total and the resident pages; the total is read only to
  // get past it.
  long size = 0, pages = 0;
  std::ifstream("/proc/self/statm") >> size >> pages;
  return double(pages * getpagesize()) / (1 << 20);
}

void compareWithBareJava() {
  const auto ours = [](int i, char* text) { write(moments[i], FMT_YMDHMS, 19, 0, text); };
  JNIEnv* env = nullptr;
  // A JNIEnv belongs to the thread it was attached for, so the bare calls below must stay on this
  // one.
  if (!JvmHost::GetInstance()->StartJVMAndAttachThread(&env)) std::abort();
  JNIAccessor accessor(env);
  accessor.setClass(java::kFormatClass);
  accessor.setStaticMethod("toCustomDateString", "(DLjava/lang/String;)Ljava/lang/String;");
  const jstring pattern = accessor.ToJString("yyyy-MM-dd HH:mm:ss");
  compare("YMDHMS19 output", repeated(ours), "the bare call", repeated([&](int i, char*) {
            // Each call makes a local reference to its result. This loop does not return to Java
            // in between, so without the delete the references would pile up.
            env->DeleteLocalRef(env->CallStaticObjectMethod(
                accessor.getClass(), accessor.getMethodID(), moments[i], pattern));
          }),
          3);

  constexpr int kSteps = 5;
  // Prints one figure before the calls and one after each two million. Figures that level off show
  // that the calls keep no memory.
  std::printf("resident MB over ten million calls: %.0f", residentMegabytes());
  for (int step = 0; step < kSteps; ++step) {
    repeated(ours, kJavaCallsForMemory / kSteps)();
    std::printf(" %.0f", residentMegabytes());
  }
  std::puts("");
}

}  // namespace

#pragma GCC visibility push(default)
// Replaces the global operator of the whole program, so allocations inside the formats are counted
// too. The memory comes from malloc, so both forms of delete below must give it to free.
[[gnu::noinline]] void* operator new(size_t size) {
  allocations.fetch_add(1, std::memory_order_relaxed);
  return std::malloc(size);
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }
#pragma GCC visibility pop

int main() {
  // The texts need a decimal point, as strtod reads and snprintf writes one in the C locale.
  IOCVSETDECCHARDOT();
  std::mt19937 random(1);
  for (int i = 0; i < kValues; ++i) {
    // The range is chosen for the width: -9999.00 is exactly eight characters.
    numbers[i] = std::uniform_real_distribution(-9999.0, 9999.0)(random);
    // The generator gives 0 to 2^32 - 1 seconds, so the moments run from 1970 into 2106.
    moments[i] = kStartOf1970 + double(random());
    // The array starts as zeros and the text takes eight of its 32 bytes, so strtod finds an end.
    write(numbers[i], FMT_F, 8, 2, texts[i]);
  }
  compareWithTheCLibrary();
  compareWithBareJava();
}
