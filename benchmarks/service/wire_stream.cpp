// Strings through a stream, UTF-8 to UTF-16 and back, beside the same conversions by ICU alone; and
// the time to fill a growing stream. Ratios above 1 mean that the stream is faster.
#include <unicode/ucnv.h>
#include <unicode/ustring.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "platform/code_page.h"
#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/owned.h"

namespace {

using namespace svclayer;

// Times strings written to a stream and read back through a transliterator, against two ways of
// doing the same conversions with ICU, and then times streams filled with integers from a small
// and from a full-sized buffer. The replaced `operator new` counts allocations, and
// `compareStrings` takes the difference around its stream runs. `main` starts the buffer manager
// before any buffer is made and stops it after the last.
size_t allocations = 0;
constexpr int kStrings = 1000;

// The best of several runs, in nanoseconds.
template <typename Work>
double bestTime(int runs, Work work) {
  double best = 1e18;
  while (runs-- > 0) {
    const auto start = std::chrono::steady_clock::now();
    work();
    best = std::min(
        best,
        std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count());
  }
  return best;
}

void compareStrings(BUFMGR_Manager* buffers, const char* name, std::string text, int repeats) {
  // Appends a copy of the original text, not the growing one, so 40 repeats turn 18 bytes into
  // 720.
  for (const std::string unit = text; --repeats > 0;) text += unit;
  const TranslitCodePages names{"UTF-8", "UTF-16LE"};
  // Declared before the stream, so that it outlives the stream that uses it.
  const Owned<TransliterationHandle> handle(AllocTransliterationHandleIcu(&names, nullptr));
  const auto stream = makeStream();
  STRM_SetTransliterator(stream.get(), handle.get());
  // A byte of UTF-8 becomes at most one UTF-16 unit, so two bytes for each are enough. For 18
  // bytes of text this makes 1010 * 41 = 41,410 bytes.
  STRM_SetPutMode(stream.get(),
                  makeBuffer(buffers, (kStrings + 10) * (2 * text.size() + 5)).release());
  std::string back(text.size() + 1, 0);
  std::u16string wide(text.size() + 1, 0);

  // Taken after the setup, so the printed count is that of all 200 stream runs together, without
  // the making of the stream and its buffer.
  const size_t before = allocations;
  const double ours = bestTime(200, [&] {
    // Every run writes into the buffer that the stream already holds, then switches the same
    // buffer to reading.
    STRM_SetPutMode(stream.get(), stream->buffer);
    for (int i = 0; i < kStrings; ++i) STRM_PutPString(stream.get(), text.data(), text.size());
    STRM_SetGetMode(stream.get(), stream->buffer);
    for (uint32_t i = 0, size; i < kStrings; ++i)
      STRM_GetPString(stream.get(), back.data(), &(size = back.size()));
  });
  const size_t allocated = allocations - before;
  // Each string read overwrites the one before, so this compares the last. `c_str` ends the
  // comparison at the closing zero, as `back` is a byte longer than the text.
  if (stream->error != 0 || back.c_str() != text) std::abort();

  UErrorCode status = U_ZERO_ERROR;
  const auto utf8 = platform::CodePage::open("UTF-8");
  const double converter = bestTime(200, [&] {
    for (int i = 0; i < kStrings; ++i) {
      const int32_t length = ucnv_toUChars(utf8.converter(), wide.data(), wide.size(), text.data(),
                                           text.size(), &status);
      ucnv_fromUChars(utf8.converter(), back.data(), back.size(), wide.data(), length, &status);
    }
  });
  const double direct = bestTime(200, [&] {
    for (int32_t i = 0, length; i < kStrings; ++i) {
      u_strFromUTF8(wide.data(), wide.size(), &length, text.data(), text.size(), &status);
      u_strToUTF8(back.data(), back.size(), nullptr, wide.data(), length, &status);
    }
  });
  // The ratios divide ICU's time by the stream's: 300 ns against 200 ns prints 1.50.
  std::printf(
      "%-10s %5zu bytes %7.1f ns  %5.2f x ICU's converter  %5.2f x ICU's string functions  %zu "
      "allocations\n",
      name, text.size(), ours / kStrings, converter / ours, direct / ours, allocated);
}

void fill(BUFMGR_Manager* buffers, int megabytes) {
  // A megabyte holds 2^18 values of four bytes, so 1 MB takes 262,144 of them.
  const int count = megabytes << 18;
  const auto timeFrom = [&](uint32_t size) {
    const auto run = [&] {
      // Each run needs a new stream, for one that has grown would already have its room. Making
      // and destroying it is part of the time.
      const auto stream = makeStream();
      STRM_SetPutMode(stream.get(), makeBuffer(buffers, size).release());
      STRM_SetGrowSize(stream.get(), 512);
      for (int i = 0; i < count; ++i) STRM_PutFullInt32(stream.get(), i);
    };
    return bestTime(3, run) / count;
  };
  // Large blocks are fresh pages, whose first touch costs the same whether the block grew or not.
  std::printf(
      "filling %3d MB: %5.2f ns a value from 512 bytes, %5.2f ns with all the room at once\n",
      megabytes, timeFrom(512), timeFrom(megabytes << 20));
}

}  // namespace

// Counts the C++ allocations of the whole process.
[[gnu::noinline]] EXPORTED void* operator new(size_t size) {
  ++allocations;
  return std::malloc(size);
}
// The blocks come from `malloc`, so they must go back through `free`. The default array forms call
// these operators too, so arrays are counted as well.
[[gnu::noinline]] EXPORTED void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] EXPORTED void operator delete(void* block, size_t) noexcept { std::free(block); }

int main() {
  CNTXT_Context* root;
  BUFMGR_Manager* buffers;
  CNTXT_Init(&root, false, nullptr);
  BUFMGR_Create(root, &buffers, nullptr);
  BUFMGR_Start(buffers, nullptr);
  for (const int repeats : {1, 40}) {
    compareStrings(buffers, "English", "Customer no. 4711 ", repeats);
    compareStrings(buffers, "French", "Société à côté ", repeats);
    compareStrings(buffers, "Russian", "Москва Ленина ", repeats);
    compareStrings(buffers, "Japanese", "東京都千代田区", repeats);
  }
  for (const int megabytes : {1, 16, 64, 256}) fill(buffers, megabytes);
  BUFMGR_Stop(buffers, nullptr);
  BUFMGR_Destroy(buffers, nullptr);
  CNTXT_Exit(root, true, nullptr);
}
