// What the host layer costs beside the bare calls of ICU and the C library. Times are those of the
// processor, in nanoseconds for one call; a ratio above 1 means that the host layer is slower.
#include "hostlayer/hostlayer.h"

#include <strings.h>
#include <unicode/uclean.h>
#include <unicode/ucnv.h>
#include <unicode/ucol.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <random>
#include <thread>
#include <vector>

namespace {

std::atomic<long> icuAllocations = 0;

void countIcuAllocations() {
  UErrorCode error = U_ZERO_ERROR;
  // ICU accepts these functions only before its first use, so main calls this before anything
  // else. Both new and resized blocks are counted; freed ones are not.
  u_setMemoryFunctions(
      nullptr, [](const void*, size_t size) { return ++icuAllocations, malloc(size); },
      [](const void*, void* block, size_t size) { return ++icuAllocations, realloc(block, size); },
      [](const void*, void* block) { free(block); }, &error);
}

// Keeps the compiler from dropping or hoisting the call that gave the value.
void use(int value) { asm volatile("" : : "r"(value) : "memory"); }

double threadNanoseconds() {
  // The clock of the calling thread alone: waiting and the work of other threads do not count.
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return now.tv_sec * 1e9 + now.tv_nsec;
}

double timeOf(int calls, auto work) {
  const double start = threadNanoseconds();
  for (int i = 0; i < calls; ++i) work(i);
  return (threadNanoseconds() - start) / calls;
}

// The best of several runs of each, taken in turns.
void compare(const std::string& name, double goal, int runs, int calls, auto ours, auto bare) {
  double ourTime = 1e18;
  double bareTime = 1e18;
  while (runs-- > 0) {
    ourTime = std::min(ourTime, timeOf(calls, ours));
    bareTime = std::min(bareTime, timeOf(calls, bare));
  }
  std::printf("%-50s %12.1f %12.1f   ratio %.2f (goal %.1f)\n", name.c_str(), ourTime, bareTime,
              ourTime / bareTime, goal);
}

// A text in UTF-8, and room for it in other encodings.
struct Sample {
  // Both buffers have one place more than the text has bytes, for the terminator. That is enough
  // because UTF-16 never needs more units than UTF-8 needs bytes.
  explicit Sample(int bytes) : size(bytes), wide(bytes + 1, 0), narrow(bytes + 1, 0) {
    while (std::ssize(utf8) < bytes) utf8 += "Größe in Metern ";
    // Leaves two bytes for the é at the end, so that the size is exact and the last character is
    // not ASCII. The cut may fall inside ö or ß: with 5 bytes it leaves G, r and a lone first
    // byte, which the next line turns into a space.
    utf8.resize(bytes - 2);
    if (utf8.back() == '\xC3') utf8.back() = ' ';
    utf8 += "é";
  }

  void toCodePageAndBack() {
    const int length =
        DORVMB8toCodePage(nullptr, narrow.data(), size + 1, utf8.data(), size, nullptr);
    use(DORVMBCodePageto16(nullptr, wide.data(), size + 1, narrow.data(), length, nullptr));
  }

  const int size;
  std::string utf8;
  std::u16string wide;
  std::string narrow;
};

void compareConversions(int bytes) {
  Sample sample(bytes);
  const char* const utf8 = sample.utf8.data();
  char16_t* const wide = sample.wide.data();
  char* const narrow = sample.narrow.data();
  const int room = bytes + 1;
  // Longer texts get fewer calls, so that both sizes take similar time: 16 bytes give 50,000 calls
  // and 4000 give 497.
  const int calls = 2'000'000 / (bytes + 24);
  const std::string ofSize = ", " + std::to_string(bytes) + " bytes";
  compare(
      "UTF-8 to UTF-16 and back" + ofSize, 1.3, 30, calls,
      [&](int) {
        int status;
        const int length = DORVMB8to16(wide, room, utf8, bytes, &status);
        use(DORVMB16to8(narrow, room, wide, length, &status));
      },
      [&](int) {
        UErrorCode error = U_ZERO_ERROR;
        int length;
        u_strFromUTF8(wide, room, &length, utf8, bytes, &error);
        u_strToUTF8(narrow, room, &length, wide, length, &error);
      });

  const DORVMBConverter kept;
  // Fills the wide text and gives its length in units, which is less than the bytes: 16 bytes make
  // 13 units.
  const int units = DORVMB8to16(wide, room, utf8, bytes, nullptr);
  // A run before the count starts, so that what is set up only on first use is not taken for a
  // cost of each call.
  sample.toCodePageAndBack();
  const long allocationsBefore = icuAllocations;
  compare(
      "UTF-16 to the default code page and back" + ofSize, 1.3, 30, calls,
      [&](int) {
        int status;
        const int length = DORVMB16toCodePage(nullptr, narrow, room, wide, units, &status);
        // Writes over the wide text that the next call reads. This works because windows-1252 has
        // all the characters of the sample, so the way back restores the same units.
        use(DORVMBCodePageto16(nullptr, wide, room, narrow, length, &status));
      },
      [&](int) {
        UErrorCode error = U_ZERO_ERROR;
        const int length = ucnv_fromUChars(kept, narrow, room, wide, units, &error);
        use(ucnv_toUChars(kept, wide, room, narrow, length, &error));
      });
  // The count printed next covers the host layer's calls, the bare ones and this further pass. A
  // cost of each call would therefore show as hundreds or thousands.
  timeOf(calls, [&](int) { sample.toCodePageAndBack(); });
  std::printf("  allocations meanwhile: %ld\n", icuAllocations - allocationsBefore);
}

// By the clock, this needs eight idle cores. By the processors' time it shows only what the threads
// cost each other.
void measureThreads(int bytes) {
  const auto run = [bytes](int count) {
    std::atomic<double> processorTime = 0;
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::jthread> threads;
    for (int i = 0; i < count; ++i) {
      threads.emplace_back([&] {
        // Each thread has buffers of its own, so the threads meet only inside the host layer.
        Sample sample(bytes);
        processorTime +=
            timeOf(200'000'000 / (bytes + 64), [&](int) { sample.toCodePageAndBack(); });
      });
    }
    // Clearing the vector joins the threads. Only then is the sum of their times complete and the
    // elapsed time that of all the work.
    threads.clear();
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
    // processorTime is the sum of each thread's mean time for a call, so the second figure is the
    // count divided by the average of these. Eight threads at 100 ns give 64 / 800 = 0.08 against
    // 0.01 for one, a ratio of 8; if they slowed each other to 200 ns, it would be 4.
    return std::pair(count / elapsed.count(), count * count / processorTime);
  };
  const auto one = run(1);
  const auto eight = run(8);
  std::printf(
      "  eight threads do the work of %.1f by the clock, of %.1f by processor time (goal 6)\n",
      eight.first / one.first, eight.second / one.second);
}

std::vector<std::string> randomWords(int count) {
  const char* const letters[] = {"a", "b", "e", "h", "i", "k", "n", "o",
                                 "r", "s", "t", "A", "S", "ä", "é"};
  // A fixed seed gives the same words in each run. They have 3 to 10 letters, of which some take
  // two bytes.
  std::mt19937 random(1);
  std::vector<std::string> words(count);
  for (std::string& word : words) {
    for (int length = 3 + random() % 8; length > 0; --length)
      word += letters[random() % std::size(letters)];
  }
  return words;
}

void compareSorting(const std::string& mode) {
  // Made on the first call and shared by both modes, so their times are for the same words.
  static const std::vector<std::string> words = randomWords(1'000'000);
  DORVMBCollator collator;
  collator.Init();
  UErrorCode error = U_ZERO_ERROR;
  // Works on a clone, because changing the strength of the default collator would change it for
  // its other users as well.
  UCollator* const bare = ucol_clone(DORVMBGetDefaultCollator(), &error);
  ucol_setStrength(bare, UCOL_IDENTICAL);
  const auto sortBy = [](auto compareWords) {
    return [=](int) {
      // Sorting needs an unsorted copy in each run. The copying is inside the timed part, but it
      // is the same for both sides.
      std::vector<std::string> sorted = words;
      std::ranges::sort(sorted, [&](auto& a, auto& b) { return compareWords(a, b) < 0; });
    };
  };
  compare("sorting a million words" + mode, 1.3, 2, 1,
          sortBy([&](auto& a, auto& b) { return collator.Compare(a, b); }),
          sortBy([&](auto& a, auto& b) {
            return ucol_strcollUTF8(bare, a.data(), a.size(), b.data(), b.size(), &error);
          }));
  ucol_close(bare);
}

void compareNames(const std::string& mode) {
  // Each name meets itself in other letters, and its neighbour.
  const std::string names[] = {"age",      "AGE",      "Income",   "income",  "region_1",
                               "REGION_1", "Region_2", "region_2", "region_2"};
  compare(
      "stricmp of short names" + mode, 3, 30, 100'000,
      [&](int i) { use(DORVMBstricmp_A(names[i % 8].c_str(), names[i % 8 + 1].c_str())); },
      [&](int i) { use(strcasecmp(names[i % 8].c_str(), names[i % 8 + 1].c_str())); });
}

void compareLocks() {
  // Nobody else wants either lock, so this is the cost of taking and releasing a free one, not of
  // waiting.
  CriticalSection section;
  std::recursive_mutex mutex;
  compare(
      "a free CriticalSection", 1.5, 30, 100'000, [&](int) { CriticalSection::Lock lock(section); },
      [&](int) { const std::lock_guard lock(mutex); });
}

}  // namespace

int main() {
  countIcuAllocations();
  std::printf("%-50s %12s %12s\n", "", "host layer", "bare");
  // The conversions run with windows-1252 as the code page, so that they have real work to do; the
  // later switch to UTF-8 is for sorting and comparing names.
  DORVMBConverterSet_A("1252");
  for (const int bytes : {16, 4000}) {
    compareConversions(bytes);
    measureThreads(bytes);
  }
  DORVMBConverterSet_A("UTF-8");
  for (const bool isUtf8Mode : {true, false}) {
    // The mode is set before the collators are made, so that each is initialised in the mode it is
    // measured in.
    SetUTF8mode(isUtf8Mode);
    const std::string mode = isUtf8Mode ? ", UTF-8 mode" : ", code-page mode";
    compareSorting(mode);
    compareNames(mode);
  }
  compareLocks();
}
