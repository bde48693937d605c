// Delivering values into the application's buffers.
#include "odbc/framework/string_arguments.h"

#include <algorithm>
#include <limits>

#include "odbc/framework/conversion/transcoding.h"
#include "odbc/framework/diagnostics.h"

namespace odbc {
namespace {

// Without the limit, 40000 bytes would show as a negative number in 16 bits; they are reported as
// 32767. Negative values such as SQL_NULL_DATA pass unchanged.
template <typename Narrow>
void storeClamped(void* address, SQLLEN length) {
  storeValue<Narrow>(address, std::min<SQLLEN>(length, std::numeric_limits<Narrow>::max()));
}

}  // namespace

// `setLength` handles 64 bits itself, so what isn't 16 bits here is 32.
void BaseOutString::setShortLength(SQLLEN length) {
  if (lengthBytes_ == sizeof(SQLSMALLINT)) {
    storeClamped<SQLSMALLINT>(length_, length);
  } else {
    storeClamped<SQLINTEGER>(length_, length);
  }
}

bool BaseOutString::setNull(int terminatorWidth) {
  if (!length_ && !indicator_) return postFailure(SqlState::k22002);
  setLength(SQL_NULL_DATA);
  // Has to follow `setLength`, which sets the indicator to zero.
  storeValue<SQLLEN>(indicator_, SQL_NULL_DATA);
  if (buffer && bufferLength > 0) {
    std::memset(buffer, 0, std::min<SQLLEN>(terminatorWidth, bufferLength));
  }
  return true;
}

void BaseOutString::setText(std::u16string_view text) {
  if (copyText(text)) basePostWarning(SqlState::k01004);
}

void BaseOutString::setTextBytes(std::u16string_view text) {
  if (copyTextBytes(text)) basePostWarning(SqlState::k01004);
}

bool BaseOutString::copyText(std::u16string_view text) {
  const bool cut = copyTextBytes(text);
  // Replaces the byte count that `copyTextBytes` reported: "Süd" in UTF-16 is first 6, then 3.
  if (kvIsUtf16(codePage)) setLength(text.size());
  return cut;
}

bool BaseOutString::copyTextBytes(std::u16string_view text) {
  const size_t capacity = buffer ? std::max<SQLLEN>(bufferLength, 0) : 0;
  const auto copied = baseTranscodeText(kCodePageUtf16Le, bytesOf(text), codePage,
                                        {buffer, capacity}, true, nullptr);
  setLength(copied ? copied->length : 0);
  // Without a buffer the application only asks for the length, so nothing counts as cut.
  return buffer && (!copied || copied->truncated);
}

void BaseOutString::setBytes(const void* data, size_t size, int terminatorWidth) {
  setLength(size);
  if (!buffer) return;
  const size_t capacity = std::max<SQLLEN>(bufferLength, 0);
  const size_t terminator = std::min<size_t>(terminatorWidth, capacity);
  // Five bytes and a terminator of two in a buffer of six: 7 exceeds 6, so four bytes are copied
  // and two zeros follow. In a buffer of seven, the five bytes left are rounded down to four.
  if (size + terminatorWidth > capacity) {
    basePostWarning(SqlState::k01004);
    size = capacity - terminator;
    if (terminatorWidth == 2) size -= size % 2;
  }
  if (size) std::memcpy(buffer, data, size);
  std::memset(buffer + size, 0, terminator);
}

}  // namespace odbc
