// Drives a stream and its copies at random, beside a string that holds what they should.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <memory>
#include <random>
#include <string>

#include "errtexts/error_text.h"
#include "filestream/filestream.h"

namespace stream_testing {

inline constexpr size_t kBlock = DORV_FileStream::kBufferSize;

// No two places look alike. Without `dense` it shrinks well, and zlib is quick with it.
inline std::string sampleBytes(size_t size, uint64_t seed, bool dense = false) {
  std::mt19937_64 random(seed);
  std::string bytes(size, static_cast<char>(seed));
  // Dense text is random throughout. Otherwise 8 random bytes are followed by 243 fill bytes, and
  // as 251 is odd, the pattern shifts against blocks whose size is a power of two. The last word
  // is cut to fit: with 255 bytes, the one at 251 gets 4.
  for (size_t at = 0; at < size; at += dense ? 8 : 251) {
    const uint64_t word = random();
    std::memcpy(&bytes[at], &word, std::min(sizeof word, size - at));
  }
  return bytes;
}

inline std::string readAt(DORV_StrBaseIO& stream, int64_t position, size_t count) {
  std::string bytes(count, '?');
  stream.Seek(position, SeekFromStart);
  // Cut to what was read, so a read across the end gives a shorter string and no leftover question
  // marks.
  bytes.resize(stream.Read(bytes.data(), count));
  return bytes;
}

inline size_t writeAll(DORV_StrBaseIO& stream, std::string_view bytes) {
  return stream.Write(bytes.data(), bytes.size());
}

// The number of the message that `call` raises or throws; 0 for none.
inline int errorOf(const std::function<void()>& call) {
  const QuietErrors quiet;
  try {
    call();
    return 0;
  } catch (const ErrorText& error) {
    return error._number;
  } catch (const SystemFileException& error) {
    return error.Number();
  }
}

// The thread sanitizer takes some twenty times as long over each megabyte.
#ifdef __SANITIZE_THREAD__
inline constexpr int kModelSteps = 20;
#else
inline constexpr int kModelSteps = 100;
#endif

// With `appendOnly` a write anywhere but at the end must be refused.
template <typename Stream>
void compareWithModel(Stream& stream, bool appendOnly, unsigned seed, size_t largest = 3 * kBlock) {
  std::mt19937 random(seed);
  // Gives a number close to a size where buffers or blocks may end. A unit of 512 taken once gives
  // 510 to 514. The result is at least 1 unless `limit` is 0, and it never exceeds `limit`.
  const auto nearBorder = [&](size_t limit) {
    constexpr size_t kUnits[] = {1, 1, 16, 512, 0x4000, 0x10000, 0x30000, kBlock, 0x3FFC00};
    const size_t place = kUnits[random() % std::size(kUnits)] * (1 + random() % 2) + random() % 5;
    return std::min(limit, place - std::min<size_t>(place - 1, 2));
  };
  std::string model;
  std::unique_ptr<Stream> copy;
  for (int step = 0; step < kModelSteps; ++step) {
    SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << step);
    // The end stands here twice to make appending frequent. The last place may lie behind the end,
    // which leaves a gap when written to.
    const size_t places[] = {model.size(), model.size(), nearBorder(model.size()),
                             model.size() - nearBorder(model.size()), nearBorder(largest)};
    const size_t position = places[random() % std::size(places)];
    const unsigned action = random() % 10;
    if (action < 4) {
      const size_t room = position < largest ? largest - position : 100;
      const std::string bytes = sampleBytes(nearBorder(room), random(), random() % 8 == 0);
      // The subtraction may wrap round, but as a signed offset it comes out right: 10 - 30 becomes
      // -20.
      stream.Seek(position - model.size(), SeekFromEnd);
      if (appendOnly && position != model.size()) {
        ASSERT_EQ(writeAll(stream, bytes), 0u);
        ASSERT_EQ(errno, EINVAL);
        // The model stays as it was, so later reads also show that the refused write changed
        // nothing.
        continue;
      }
      ASSERT_EQ(writeAll(stream, bytes), bytes.size());
      ASSERT_EQ(stream.Tell(), static_cast<int64_t>(position + bytes.size()));
      // Growing the string fills a gap with zero bytes, which the stream must then give back too.
      model.resize(std::max(model.size(), position + bytes.size()));
      model.replace(position, bytes.size(), bytes);
    } else if (action == 4) {
      copy = std::make_unique<Stream>(stream);
      ASSERT_EQ(copy->Tell(), 0);
    } else {
      const bool throughCopy = copy && action >= 8;
      // A copy is read after a flush, except with `appendOnly`: there it must find the written
      // bytes without one.
      if (action == 5 || (throughCopy && !appendOnly)) {
        ASSERT_EQ(stream.Flush(), 1);
      }
      Stream& reader = throughCopy ? *copy : stream;
      const size_t count = nearBorder(largest);
      // The position is capped because `substr` throws behind the end, where the stream should
      // simply read nothing.
      const auto expected = std::string_view(model).substr(std::min(position, model.size()), count);
      ASSERT_TRUE(readAt(reader, position, count) == expected);
      // A read that stops exactly at the end hasn't met it yet; only one that gets less than it
      // asked for has.
      ASSERT_EQ(reader.EndOfFile(), expected.size() < count);
    }
  }
  // A fresh copy reads everything while the stream is still open. Asking for one byte more than
  // the model has would reveal surplus bytes at the end.
  Stream last(stream);
  ASSERT_TRUE(readAt(last, 0, model.size() + 1) == model);
  ASSERT_TRUE(stream.Good() && stream.Close());
}

}  // namespace stream_testing
