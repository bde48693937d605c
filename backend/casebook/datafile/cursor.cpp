// Filling a cursor's buffer, and cutting texts to the fields of a file.
#include "backend/casebook/datafile/cursor.h"

#include "backend/casebook/datafile/failures.h"
#include "casebook/reading_monitor.h"
#include "hostlayer/strings.h"

namespace casebook {
namespace {

// A small file costs one small read; a large one is soon read in pieces that fit the CPU's cache.
constexpr std::size_t kFirstRead = 16 << 10;
constexpr std::size_t kUsualRead = 128 << 10;

}  // namespace

// The buffer's filled part ends at end_, so a position within it needs no new read. With 100 bytes
// filled up to position 1000, moving to 950 makes the last 50 the window. Any other position
// empties the window, and the next fill seeks there.
void Cursor::moveTo(std::int64_t position) {
  const std::int64_t back = end_ - position;
  if (back < 0 || back > static_cast<std::int64_t>(filled_)) {
    end_ = position;
    filled_ = 0;
    window_ = {};
  } else {
    window_ = std::string_view(buffer_).substr(filled_ - back, back);
  }
}

void Cursor::fill(std::size_t count) {
  if (!stream_) return;
  ReadingMonitor::Ask();
  // Decided before filled_ changes below. A buffer that the last read filled doubles, from 16 KB
  // up to 128 KB; beyond that it grows only if a single request needs more.
  bool grows = filled_ == buffer_.size() && filled_ < kUsualRead;
  filled_ = window_.size();
  if (filled_ > 0) std::memmove(buffer_.data(), window_.data(), filled_);
  stream_->Seek(end_, SeekFromStart);
  // A read of 0 bytes is the stream's end. The window then stays shorter than asked, and the
  // caller must check its size.
  for (std::size_t arrived = 1; arrived > 0 && filled_ < count;) {
    expect(end_ < last_, "a dictionary isn't much longer than any that is in use");
    if (std::exchange(grows, false) || filled_ == buffer_.size())
      buffer_.resize(std::max(kFirstRead, 2 * buffer_.size()));
    window_ = {buffer_.data(), filled_};  // stays true if the read throws
    arrived = stream_->Read(buffer_.data() + filled_, buffer_.size() - filled_);
    filled_ += arrived;
    end_ += static_cast<std::int64_t>(arrived);
  }
  window_ = {buffer_.data(), filled_};
}

void Cursor::failAtEnd() const {
  fail(stream_ ? SystemFileException::kEndsEarly : SystemFileException::kBadFormat,
       "a field lies within its file or record");
}

std::size_t Cursor::count() {
  const std::int32_t count = number();
  expect(count >= 0, "a count is not negative");
  return count;
}

std::string_view CutToCharacters(std::string_view text, std::size_t size) {
  if (text.size() <= size) return text;
  constexpr std::size_t kLongestCharacter = 4;
  std::size_t kept = 0;
  while (kept < size) {
    const bool isAscii = static_cast<signed char>(text[kept]) >= 0;
    const int room = static_cast<int>(std::min(kLongestCharacter, text.size() - kept));
    // A result of 0 or less from the length function counts as 1, so the loop moves on at every
    // byte.
    const std::size_t length = isAscii ? 1 : std::max(DORVMBmblen_A(&text[kept], room), 1);
    // With two bytes kept and a size of 3, a character of two bytes would end at 4, so it is left
    // out whole.
    if (kept + length > size) break;
    kept += length;
  }
  return text.substr(0, kept);
}

void putPadded(std::string& out, std::string_view text, std::size_t size) {
  // After the cut the text is no longer than the size, so the subtraction below can't wrap around.
  text = CutToCharacters(text, size);
  out.append(text).append(size - text.size(), ' ');
}

void writeAll(DORV_StrBaseIO& stream, std::string_view bytes) {
  expectWritten(stream.Write(bytes.data(), bytes.size()) == bytes.size());
}

}  // namespace casebook
