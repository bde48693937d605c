// The text forms of values.
#include "svclayer/service/value.h"

#include <charconv>
#include <cstdio>

#include "platform/text.h"

namespace svclayer {

// Stores UTF-16 as raw bytes and turns the other forms into text on demand. narrowText() does the
// formatting, and wideText() converts its result unless the value is wide already. Views they
// return last only until the value or the scratch changes.
Value Value::ofText(std::u16string_view text) { return ofBytes(kWideText, bytesOf(text)); }

std::string_view Value::narrowText(std::string& scratch) const {
  char text[64];
  char* end = text;
  switch (form) {
    case kNull: break;
    case kDecimal:
    case kNarrowText:
    case kBinary: return bytes;
    case kWideText:
      scratch.clear();
      platform::appendUtf8(scratch, units());
      return scratch;
    case kInteger: end = std::to_chars(text, std::end(text), integer).ptr; break;
    // Back to float first, for the shortest digits that restore it: 0.1f gives "0.1", not
    // "0.10000000149011612".
    case kReal: end = std::to_chars(text, std::end(text), static_cast<float>(number)).ptr; break;
    case kDouble: end = std::to_chars(text, std::end(text), number).ptr; break;
    case kDate: end += sprintf(text, "%04d-%02d-%02d", time.year, time.month, time.day); break;
    case kTime: end += sprintf(text, "%02d:%02d:%02d", time.hour, time.minute, time.second); break;
    case kTimestamp:
      end += sprintf(text, "%04d-%02d-%02d %02d:%02d:%02d.%09u", time.year, time.month, time.day,
                     time.hour, time.minute, time.second, time.nanoseconds);
  }
  // Null left `end` at the start, so it gives an empty text.
  return scratch.assign(text, end);
}

std::u16string_view Value::wideText(std::u16string& scratch) const {
  if (form == kWideText) return units();
  std::string narrow;
  scratch.clear();
  platform::appendUtf16(scratch, narrowText(narrow));
  return scratch;
}

std::u16string Value::wideText() const {
  std::u16string scratch;
  // Copied, because the view may lie in the local scratch.
  return std::u16string(wideText(scratch));
}

}  // namespace svclayer
