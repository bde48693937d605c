// The two conversion loops have three gears: runs of ASCII move eight characters at a time; a
// stretch of other well-formed characters of one UTF-16 unit moves without looking at the room,
// which was measured before; whatever is left goes one character at a time. They address UTF-16
// through `Unit`, so it need not be aligned.
#include "platform/text.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

#include "platform/bytes.h"
#include "platform/digits.h"

namespace platform {
namespace {

static_assert(std::endian::native == std::endian::little, "the ASCII runs assume this byte order");

using Unit [[gnu::aligned(1), gnu::may_alias]] = char16_t;

// This is also the size of a uint64_t, so one load covers a run of UTF-8, while a run of UTF-16
// takes two loads of kRun / 2 units.
constexpr size_t kRun = 8;
constexpr size_t kStretch = 64;  // units before the next look for a run
constexpr uint64_t kHighBitOfBytes = 0x8080808080808080;
// A unit below 0x80 has none of these bits, so one AND tests four units: 0x0041 & 0xFF80 is 0, but
// 0x00E9 leaves 0x0080.
constexpr uint64_t kHighBitsOfUnits = 0xFF80FF80FF80FF80;
// Lies outside Unicode, so that `isValidUtf8` can tell a broken sequence from a U+FFFD that really
// stands in the text. It must be replaced before anything measures or encodes it.
constexpr char32_t kMalformed = 0xFFFFFFFF;

#define INLINED [[gnu::always_inline]] inline

INLINED uint64_t load(const void* address) { return loadUnaligned<uint64_t>(address); }
// Holds only for values below 0x10000. The mask ignores higher bits, so the character U+1D800
// would pass as a surrogate too.
INLINED bool isSurrogate(char32_t unit) { return (unit & 0xF800) == 0xD800; }

using ByteRun [[gnu::vector_size(kRun), gnu::aligned(1), gnu::may_alias]] = uint8_t;
using UnitRun [[gnu::vector_size(2 * kRun), gnu::aligned(1), gnu::may_alias]] = uint16_t;

// A broken sequence is consumed as far as it could have been the start of a character.
INLINED char32_t decode(const char* text, size_t size, size_t& position) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text);
  const char32_t lead = bytes[position++];
  if (lead < 0x80) return lead;
  // 0x80 to 0xBF can't begin a character, 0xC0 and 0xC1 would only begin overlong forms, and from
  // 0xF5 on the result would exceed U+10FFFF. The lead byte is already consumed, so a caller's
  // loop moves on even here.
  if (lead < 0xC2 || lead > 0xF4 || position == size) return kMalformed;
  const char32_t second = bytes[position] ^ 0x80;  // 0 to 0x3F for a continuation byte
  // The second byte stays unread, as it may begin a character itself: of C3 41 only C3 is broken,
  // and the next call reads 41 as "A".
  if (second > 0x3F) return kMalformed;
  if (lead < 0xE0) {
    ++position;
    return (lead & 0x1F) << 6 | second;
  }
  // The first two bytes show whether the form is overlong, a surrogate or out of range. They give
  // the character without its last 6 bits, or its last 12 for one of four bytes: 0x20 is U+0800,
  // the first that needs three bytes; 0x360 to 0x37F are the surrogates; 0x10 to 0x10F are U+10000
  // to U+10FFFF.
  const bool isLong = lead >= 0xF0;
  char32_t character = (lead & 0x0F) << 6 | second;
  if (isLong ? character < 0x10 || character > 0x10F : character < 0x20 || character >> 5 == 0x1B)
    return kMalformed;
  ++position;
  // Each round adds 6 bits. For E2 82 AC the first two bytes gave 0x82, and AC makes it 0x82 << 6
  // | 0x2C, which is U+20AC. In E2 82 41 the loop stops before 41, so the two bytes in front count
  // as one malformed character.
  for (int missing = isLong ? 2 : 1; missing > 0; --missing) {
    if (position == size || !isUtf8Continuation(text[position])) return kMalformed;
    character = character << 6 | (bytes[position++] & 0x3F);
  }
  return character;
}

// Returns U+FFFD itself for an unpaired surrogate, never kMalformed. Only that one unit is
// consumed, so whatever follows a lone lead is read afresh.
INLINED char32_t decode(const Unit* text, size_t size, size_t& position) {
  const char32_t unit = text[position++];
  if (!isSurrogate(unit)) return unit;
  if (isLeadSurrogate(unit) && position < size && isTrailSurrogate(text[position]))
    return joinSurrogates(unit, text[position++]);
  return kReplacementCharacter;
}

INLINED size_t bytesOf(char32_t c) { return c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4; }
INLINED size_t unitsOf(char32_t c) { return c < 0x10000 ? 1 : 2; }

// Doesn't look at the room: the caller has to know that `bytesOf(c)` bytes are free.
INLINED size_t encode(char32_t c, char* target) {
  const auto tail = [c](int shift) { return static_cast<char>(0x80 | (c >> shift & 0x3F)); };
  if (c < 0x80) {
    target[0] = static_cast<char>(c);
    return 1;
  }
  if (c < 0x800) {
    target[0] = static_cast<char>(0xC0 | c >> 6);
    target[1] = tail(0);
    return 2;
  }
  if (c < 0x10000) {
    target[0] = static_cast<char>(0xE0 | c >> 12);
    target[1] = tail(6);
    target[2] = tail(0);
    return 3;
  }
  target[0] = static_cast<char>(0xF0 | c >> 18);
  target[1] = tail(12);
  target[2] = tail(6);
  target[3] = tail(0);
  return 4;
}

INLINED size_t encode(char32_t c, Unit* target) {
  if (c < 0x10000) {
    target[0] = static_cast<char16_t>(c);
    return 1;
  }
  // U+1F600 gives 0xF600 >> 10 = 0x3D and so 0xD83D, then 0x200 and so 0xDE00. The trail needs no
  // subtraction, since the low ten bits of 0x10000 are zero.
  target[0] = static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
  target[1] = static_cast<char16_t>(0xDC00 + (c & 0x3FF));
  return 2;
}

// Each round tries the fastest gear first and falls back to the next. `read` and `written` move
// only past whole characters, so the result is right wherever the loop ends, and a caller can go
// on from `read`.
Converted widen(const char* text, size_t size, Unit* target, size_t capacity) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text);
  size_t read = 0, written = 0;
  while (read < size && written < capacity) {
    const size_t safe = std::min(size - read, capacity - written);  // no byte gives two units
    if (safe >= kRun && !(load(text + read) & kHighBitOfBytes)) {
      *reinterpret_cast<UnitRun*>(target + written) =
          __builtin_convertvector(*reinterpret_cast<const ByteRun*>(text + read), UnitRun);
      read += kRun;
      written += kRun;
      continue;
    }
    // Each step below writes one unit for one byte or more, so up to `stop` the target can't
    // overflow.
    const size_t stop = read + std::min(safe, kStretch);
    while (read < stop) {
      const uint32_t lead = bytes[read];
      if (lead < 0x80) {
        target[written++] = static_cast<char16_t>(lead);
        ++read;
      } else if (lead < 0xE0) {
        // The end is checked against `size` and not `stop`, as a character may begin before `stop`
        // and end behind it. That is why `read` can pass `stop`.
        if (lead < 0xC2 || read + 1 == size || !isUtf8Continuation(text[read + 1])) break;
        target[written++] = static_cast<char16_t>((lead & 0x1F) << 6 | (bytes[read + 1] & 0x3F));
        read += 2;
      } else {
        if (lead > 0xEF || read + 2 >= size) break;
        // As in `decode`, the XOR leaves 0 to 0x3F for a continuation byte, so one comparison of
        // both values joined by OR finds a wrong byte in either place.
        const uint32_t second = bytes[read + 1] ^ 0x80, third = bytes[read + 2] ^ 0x80;
        const uint32_t unit = (lead & 0x0F) << 12 | second << 6 | third;
        if ((second | third) > 0x3F || unit < 0x800 || isSurrogate(unit)) break;
        target[written++] = static_cast<char16_t>(unit);
        read += 3;
      }
    }
    // Below `stop`, the stretch has met something that it doesn't handle: four bytes, a broken
    // sequence or one that the text's end cuts off. `decode` judges which it is.
    if (read >= stop) continue;
    size_t next = read;
    char32_t character = decode(text, size, next);
    // This has to come before `unitsOf`, which would count kMalformed as two units.
    if (character == kMalformed) character = kReplacementCharacter;
    // A surrogate pair with room for one unit only: `read` still points before the character, so
    // it is neither split nor lost.
    if (capacity - written < unitsOf(character)) break;
    written += encode(character, target + written);
    read = next;
  }
  return {read, written};
}

Converted narrow(const Unit* text, size_t size, char* target, size_t capacity) {
  size_t read = 0, written = 0;
  while (read < size && written < capacity) {
    if (size - read >= kRun && capacity - written >= kRun &&
        !((load(text + read) | load(text + read + kRun / 2)) & kHighBitsOfUnits)) {
      *reinterpret_cast<ByteRun*>(target + written) =
          __builtin_convertvector(*reinterpret_cast<const UnitRun*>(text + read), ByteRun);
      read += kRun;
      written += kRun;
      continue;
    }
    const size_t start = read;
    // Counts three bytes for each unit, so that the loop below needs no check. With fewer than
    // three bytes left, `stop` equals `start`, and the exact check further down decides.
    const size_t stop =
        read + std::min({size - read, (capacity - written) / kMaxUtf8BytesPerUnit, kStretch});
    for (; read < stop; ++read) {
      const char16_t unit = text[read];
      if (unit >= 0x800 && isSurrogate(unit)) break;
      written += encode(unit, target + written);
    }
    // After any progress the fast run gets another try. Without progress the next unit is a
    // surrogate or the room is scarce, and the single step handles both, so the loop can't stall.
    if (read != start) continue;
    size_t next = read;
    const char32_t character = decode(text, size, next);
    // With two bytes left, U+00E9 still fits, but U+20AC ends the conversion.
    if (capacity - written < bytesOf(character)) break;
    written += encode(character, target + written);
    read = next;
  }
  return {read, written};
}

template <typename Char>
size_t copyWhole(std::basic_string_view<Char> text, Char* target, size_t capacity) {
  if (capacity == 0) return 0;
  // Leaves a unit for the terminator and cuts before a character that would be split. The caller
  // has excluded a capacity of 0, for which the subtraction would wrap round.
  text = cutText(text, capacity - 1);
  std::char_traits<Char>::move(target, text.data(), text.size());
  target[text.size()] = 0;
  return text.size();
}

template <typename View>
View trimmed(View text, View blanks) {
  // If there are only blanks, the search gives npos, and `min` turns that into the whole size. In
  // the next line npos + 1 is 0, so the result is empty.
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// Like `decode`, but an unpaired surrogate stays what it is.
INLINED char32_t decodeLeniently(const char16_t* text, size_t size, size_t& position) {
  const char32_t unit = text[position++];
  if (isLeadSurrogate(unit) && position < size && isTrailSurrogate(text[position]))
    return joinSurrogates(unit, text[position++]);
  return unit;
}

// Works in place, which needs a `map` that keeps the UTF-16 length of each character. A longer
// result would overwrite the next character before it is read.
template <char32_t (*map)(char32_t)>
void mapCharacters(std::span<char16_t> text) {
  for (size_t position = 0; position < text.size();) {
    // Taken before `decodeLeniently` moves `position` past the character.
    char16_t* place = &text[position];
    encode(map(decodeLeniently(text.data(), text.size(), position)), place);
  }
}

template <typename Char>
std::basic_string<Char> changed(std::basic_string_view<Char> text,
                                void (*change)(std::span<Char>)) {
  std::basic_string<Char> copy(text);
  change(copy);
  return copy;
}

}  // namespace

char32_t nextCharacter(std::string_view text, size_t& position) {
  const char32_t character = decode(text.data(), text.size(), position);
  return character == kMalformed ? kReplacementCharacter : character;
}
char32_t nextCharacter(std::u16string_view text, size_t& position) {
  return decode(text.data(), text.size(), position);
}

size_t encodeCharacter(char32_t character, char* target) { return encode(character, target); }
size_t encodeCharacter(char32_t character, char16_t* target) { return encode(character, target); }

Converted toUtf16(std::string_view text, std::span<char16_t> target) {
  return widen(text.data(), text.size(), target.data(), target.size());
}
Converted toUtf8(std::u16string_view text, std::span<char> target) {
  return narrow(text.data(), text.size(), target.data(), target.size());
}

Converted toUtf16Bytes(std::string_view text, std::span<char> target) {
  const auto [read, written] =
      widen(text.data(), text.size(), reinterpret_cast<Unit*>(target.data()), target.size() / 2);
  return {read, written * 2};
}
// Halving the size drops an odd last byte, which is then missing from the returned `read` as well.
Converted fromUtf16Bytes(std::string_view bytes, std::span<char> target) {
  const auto [read, written] = narrow(reinterpret_cast<const Unit*>(bytes.data()), bytes.size() / 2,
                                      target.data(), target.size());
  return {read * 2, written};
}

void appendUtf16(std::u16string& target, std::string_view text) {
  const size_t start = target.size();
  // One unit for each byte is the most that can come out, so one pass is enough, and the surplus
  // is cut off afterwards.
  target.resize(start + text.size());
  target.resize(start + toUtf16(text, std::span(target).subspan(start)).written);
}
void appendUtf8(std::string& target, std::u16string_view text) {
  const size_t start = target.size();
  // The length is measured first, as room for the worst case would be three times the units. It is
  // exact because `utf8Length` and `narrow` replace the same unpaired surrogates.
  target.resize(start + utf8Length(text));
  toUtf8(text, std::span(target).subspan(start));
}

std::u16string toUtf16(std::string_view text) {
  std::u16string wide;
  appendUtf16(wide, text);
  return wide;
}
std::string toUtf8(std::u16string_view text) {
  std::string bytes;
  appendUtf8(bytes, text);
  return bytes;
}

size_t utf16Length(std::string_view text) {
  // In the ASCII part both encodings have the same length, so the count starts there and only the
  // rest is decoded.
  size_t position = asciiLength(text), length = position;
  while (position < text.size()) length += unitsOf(nextCharacter(text, position));
  return length;
}
size_t utf8Length(std::u16string_view text) {
  size_t position = asciiLength(text), length = position;
  while (position < text.size()) length += bytesOf(decode(text.data(), text.size(), position));
  return length;
}

size_t asciiLength(std::string_view text) {
  size_t length = 0;
  // Collects 128 bytes before it tests them once. If a high bit turns up, the two loops below find
  // the place: for a first such byte at 20 they advance to 16 by eights, then singly to 20.
  for (constexpr size_t kBlock = 16 * kRun; text.size() - length >= kBlock; length += kBlock) {
    uint64_t seen = 0;
#pragma GCC unroll 16
    for (size_t at = 0; at < kBlock; at += kRun) seen |= load(&text[length + at]);
    if (seen & kHighBitOfBytes) break;
  }
  while (text.size() - length >= kRun && !(load(&text[length]) & kHighBitOfBytes)) length += kRun;
  while (length < text.size() && static_cast<uint8_t>(text[length]) < 0x80) ++length;
  return length;
}
size_t asciiLength(std::u16string_view text) {
  size_t length = 0;
  while (text.size() - length >= kRun / 2 && !(load(&text[length]) & kHighBitsOfUnits))
    length += kRun / 2;
  while (length < text.size() && text[length] < 0x80) ++length;
  return length;
}

bool isValidUtf8(std::string_view text) {
  for (size_t position = asciiLength(text); position < text.size();)
    if (decode(text.data(), text.size(), position) == kMalformed) return false;
  return true;
}

size_t completeLength(std::string_view text) {
  // Three bytes back are enough: if the last three are all continuation bytes, even a character of
  // four bytes can't lack one.
  for (size_t back = 1; back < kMaxUtf8Bytes && back <= text.size(); ++back) {
    const char byte = text[text.size() - back];
    if (isUtf8Continuation(byte)) continue;
    // A lead byte begins with as many one bits as its character has bytes.
    const size_t promised = std::countl_one(static_cast<uint8_t>(byte));
    // For "a" E2 82 the lead is found at `back` 2 and promises 3, so the length is 1. With AC
    // behind them `back` is 3, and everything stays. An ASCII byte promises 0.
    return promised > back && promised <= kMaxUtf8Bytes ? text.size() - back : text.size();
  }
  return text.size();
}
size_t completeLength(std::u16string_view text) {
  return !text.empty() && isLeadSurrogate(text.back()) ? text.size() - 1 : text.size();
}

std::string_view cutText(std::string_view text, size_t limit) {
  if (text.size() <= limit) return text;
  const std::string_view start = text.substr(0, limit);
  // Only a continuation byte right after the cut shows that a character may be split. Otherwise
  // the start stays as it is, even with a broken sequence at its end, which nothing behind it
  // would complete.
  return isUtf8Continuation(text[limit]) ? start.substr(0, completeLength(start)) : start;
}
std::u16string_view cutText(std::u16string_view text, size_t limit) {
  if (text.size() <= limit) return text;
  const std::u16string_view start = text.substr(0, limit);
  return isTrailSurrogate(text[limit]) ? start.substr(0, completeLength(start)) : start;
}

size_t copyTerminated(std::string_view text, char* target, size_t capacity) {
  return copyWhole(text, target, capacity);
}
size_t copyTerminated(std::u16string_view text, char16_t* target, size_t capacity) {
  return copyWhole(text, target, capacity);
}
size_t copyTerminated(std::string_view text, char16_t* target, size_t capacity) {
  if (capacity == 0) return 0;
  // The conversion stops at a whole character by itself, so no `cutText` is needed here.
  const size_t length = toUtf16(text, {target, capacity - 1}).written;
  target[length] = 0;
  return length;
}
size_t copyTerminated(std::u16string_view text, char* target, size_t capacity) {
  if (capacity == 0) return 0;
  const size_t length = toUtf8(text, {target, capacity - 1}).written;
  target[length] = 0;
  return length;
}

std::string_view trim(std::string_view text, std::string_view blanks) {
  return trimmed(text, blanks);
}
std::u16string_view trim(std::u16string_view text, std::u16string_view blanks) {
  return trimmed(text, blanks);
}

bool isLetter(char32_t character) {
  if (character < 0x80) return asciiLower(character) >= 'a' && asciiLower(character) <= 'z';
  // Unicode's Alphabetic property is wider than the letter categories: the Roman numeral U+2160
  // has it too.
  return u_isUAlphabetic(static_cast<UChar32>(character));
}

bool isSpace(char32_t character) {
  // '\t' to '\r' includes the vertical tab and the form feed. U+001C to U+001F are no space here,
  // though ICU's function would say yes to them.
  if (character < 0x80) return character == ' ' || (character >= '\t' && character <= '\r');
  return u_isWhitespace(static_cast<UChar32>(character));
}

// A result can cross the ASCII border: U+212A, the Kelvin sign, becomes "k". In UTF-16 that is one
// unit for one, but in UTF-8 one byte for three.
char32_t simpleLower(char32_t c) { return c < 0x80 ? asciiLower(c) : u_tolower(c); }
char32_t simpleUpper(char32_t c) { return c < 0x80 ? asciiUpper(c) : u_toupper(c); }

void makeLower(std::span<char> text) {
  // Bytes of longer UTF-8 characters lie outside "A" to "Z" and so stay as they are.
  for (char& byte : text) byte = asciiLower(byte);
}
void makeUpper(std::span<char> text) {
  for (char& byte : text) byte = asciiUpper(byte);
}
void makeLower(std::span<char16_t> text) { mapCharacters<simpleLower>(text); }
void makeUpper(std::span<char16_t> text) { mapCharacters<simpleUpper>(text); }

std::string toLower(std::string_view text) { return changed<char>(text, makeLower); }
std::string toUpper(std::string_view text) { return changed<char>(text, makeUpper); }
std::u16string toLower(std::u16string_view text) { return changed<char16_t>(text, makeLower); }
std::u16string toUpper(std::u16string_view text) { return changed<char16_t>(text, makeUpper); }

int compareIgnoreCase(std::string_view left, std::string_view right) {
  const size_t shared = std::min(left.size(), right.size());
  for (size_t i = 0; i < shared; ++i) {
    // As uint8_t, bytes from 0x80 on sort behind ASCII, also where char is signed. Lower case
    // decides the order: "_" (0x5F) comes before "A", which counts as 0x61.
    const int difference = asciiLower<uint8_t>(left[i]) - asciiLower<uint8_t>(right[i]);
    if (difference != 0) return difference;
  }
  return (left.size() > shared) - (right.size() > shared);
}

// Orders by character and not by unit: U+1F600 comes after U+FFFD, although its first unit,
// 0xD83D, is smaller. Unpaired surrogates keep their own values, so different ones don't compare
// as equal.
int compareIgnoreCase(std::u16string_view left, std::u16string_view right) {
  size_t i = 0, j = 0;
  while (i < left.size() && j < right.size()) {
    const char32_t a = decodeLeniently(left.data(), left.size(), i);
    const char32_t b = decodeLeniently(right.data(), right.size(), j);
    if (a == b) continue;
    const int difference = static_cast<int>(simpleLower(a)) - static_cast<int>(simpleLower(b));
    if (difference != 0) return difference;
  }
  // At least one side is used up here, so the one with text left is the greater, and 0 means that
  // both have ended.
  return (i < left.size()) - (j < right.size());
}

std::string escapeControls(std::string_view text) {
  // U+0080 to U+009F, of which some terminals take U+009B for an escape sequence's start.
  constexpr char kLeadOfMore = '\xC2';
  std::string escaped;
  for (size_t at = 0; at < text.size(); ++at) {
    const bool isMore =
        text[at] == kLeadOfMore && at + 1 < text.size() && (text[at + 1] & 0xE0) == 0x80;
    // For a pair this steps onto the second byte, and C2 is dropped: its value equals the code
    // point, so C2 9B becomes "\x9B".
    const auto byte = static_cast<unsigned char>(text[isMore ? ++at : at]);
    if (isMore || byte < ' ' || byte == 0x7F) {
      escaped.append("\\x").append({hexDigit(byte >> 4), hexDigit(byte)});
    } else {
      escaped += text[at];
    }
  }
  return escaped;
}

}  // namespace platform
