// The file is walked through backwards, from its end to the last line that is whole.
#include "engine/storage/sound_end.h"

#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <utility>

namespace engine {
namespace {

constexpr size_t kShortTailBytes = 64;
constexpr std::string_view kBlanks("\r\n\0", 3), kLineStops("\n\0", 2);

// Zeros are a hole if they reach from one block to another. Two characters of one block have them
// between them where an editor has saved the file as UTF-16.
void checkHole(const RecordFile& file, uint64_t before, uint64_t after) {
  if (after - before == 1 || before / kSmallestBlock != after / kSmallestBlock) return;
  failWithText(Message::General,
               formatted("The last line of the file <%s> has zeros between its characters, as "
                         "UTF-16 has. Save the file as UTF-8, without a byte order mark.",
                         file.path));
}

// Where the records that end there with `line` began, if they aren't all there; else there.
uint64_t withoutOpenRecords(std::string line, uint64_t end) {
  uint64_t start = 0;
  std::sscanf(line.c_str(), "#open from %" SCNu64, &start);
  return line == openLine(start, end - line.size()) ? std::min(start, end) : end;
}

bool isRecord(const RecordFile& file, std::string_view line) {
  RecordFields fields(file.fieldCount);
  if (!line.empty()) fields.start(line);
  return !line.empty() && fields.isComplete();
}

// Goes back over a hole, in steps that grow and shrink. Anybody can make one of terabytes, and
// reading it would take hours.
uint64_t startOfHole(const platform::File& opened, uint64_t end) {
  for (uint64_t step = kTransferBytes; end > 0 && step >= kTransferBytes;) {
    const uint64_t start = end - std::min(step, end);
    const bool isHole = opened.skipHole(start) >= end;
    if (isHole) end = start;
    step = isHole ? 2 * step : step / 2;
  }
  return end;
}

}  // namespace

std::string openLine(uint64_t from, uint64_t to) {
  char line[kOpenLineBytes + 1];
  std::snprintf(line, sizeof line, "#open from %020" PRIu64 " to %020" PRIu64 "\n", from, to);
  return line;
}

std::string bytesBefore(const platform::File& opened, uint64_t end, size_t count) {
  std::string bytes(std::min<uint64_t>(count, end), '\0');
  opened.readExactlyAt(end - bytes.size(), bytes.data(), bytes.size());
  return bytes;
}

SoundPart soundPart(const RecordFile& file, const platform::File& opened, uint64_t size) {
  uint64_t end = size;
  size_t tailBytes = kShortTailBytes;
  bool isSynced = false;
  uint64_t next = size;  // the first character behind `end` that is no zero
  // `end` walks back over blanks to the last text. If a line feed follows that text, the file is
  // sound up to there. Otherwise the last line is kept if it is complete, or the walk goes on
  // before it. Of a text without a line feed, `lineEnd` is 0.
  for (uint64_t lineEnd = 0; end > 0; tailBytes = kTransferBytes) {
    const std::string tail = bytesBefore(opened, end, tailBytes);
    const uint64_t tailEnd = end;
    const size_t text = tail.find_last_not_of(kBlanks) + 1;
    if (const size_t stop = tail.find_first_not_of('\r', text); stop != std::string::npos) {
      lineEnd = tail[stop] == '\n' ? end - tail.size() + stop + 1 : 0;
    }
    if (const size_t after = tail.find_first_not_of('\0', text); after != std::string::npos)
      next = end - tail.size() + after;
    end -= tail.size() - text;
    if (text == 0) {
      // Some file systems take what they have yet to write for a hole.
      if (!std::exchange(isSynced, true)) fsync(opened.descriptor());
      const uint64_t start = startOfHole(opened, end);
      if (start < end) lineEnd = 0;
      end = start;
      continue;
    }
    if (next < size) checkHole(file, end - 1, next);
    if (lineEnd) {
      const bool isLastLine = lineEnd == tailEnd && tail.size() >= kOpenLineBytes;
      const uint64_t length =
          withoutOpenRecords(isLastLine ? tail.substr(tail.size() - kOpenLineBytes)
                                        : bytesBefore(opened, lineEnd, kOpenLineBytes),
                             lineEnd);
      return {length, length == lineEnd || length == 0 || bytesBefore(opened, length, 1) == "\n"};
    }

    std::string line = bytesBefore(opened, end, kMaxLineBytes);
    line.erase(0, line.find_last_of(kLineStops) + 1);
    // No writer of ours leaves a line that long, or one with the line ends of another system. So it
    // is reported rather than cut off.
    if (line.size() > kMaxRecordBytes || isRecord(file, line) ||
        isRecord(file, std::string_view(line).substr(0, line.find('\r'))))
      return {end, false};
    next = end -= line.size();
  }
  return {0, true};
}

}  // namespace engine
