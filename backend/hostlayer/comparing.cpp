// The string functions that compare by code points.
#include <unicode/uchar.h>
#include <unicode/ustring.h>

#include "backend/hostlayer/encodings.h"
#include "backend/hostlayer/forms.h"
#include "hostlayer/strings.h"

using namespace hostlayer;

namespace {

// Compares texts by the code points of their characters, with or without regard to case. The
// functions of DEFINE_FORM turn their lengths into a bound for each text and go to compareExactly
// or compareWithoutCase. Both read characters through a Side for each text, in compareCharacters,
// except that caseless UTF-16 is left to ICU. A text ends at its bound or at a zero unit,
// whichever comes first. The order comes out as -1, 0 or 1, and an ill-formed character affects
// the status but doesn't stop the comparison.
enum class Case { kCounts, kIgnored };

template <typename Value>
int order(Value left, Value right) {
  // A subtraction would wrap for unsigned values such as char32_t; this gives exactly -1, 0 or 1.
  return (left > right) - (left < right);
}

// A text that is being read.
template <typename Unit>
struct Side {
  // The room is tested first, so the unit just past the bound isn't read.
  bool hasMore() const { return room > 0 && *text; }

  // Call only while hasMore(), since it decodes at `text` without a test of its own.
  char32_t take(const auto& encoding, Case letterCase, int* status) {
    const Character character = decodeLoosely(encoding, text, room);
    text += character.length;
    room -= character.length;
    // Only failures are recorded. Whoever wants a status must set it to success beforehand, as
    // compareWithoutCase does.
    if (!character.isWellFormed) setStatus(status, kConversionInvalid);
    if (letterCase == Case::kCounts) return character.value;
    // Lowers one code point to one code point, so no character expands: "ß" doesn't equal "ss"
    // here. ASCII is spared the call to ICU.
    return character.value < kAsciiEnd ? platform::asciiLower(character.value)
                                       : u_tolower(character.value);
  }

  const Unit* text;
  int room;
};

template <Case letterCase, typename Unit>
[[gnu::noinline]] int compareCharacters(const auto& encoding, Side<Unit> left, Side<Unit> right,
                                        int* status) {
  while (left.hasMore() && right.hasMore()) {
    const char32_t leftValue = left.take(encoding, letterCase, status);
    const char32_t rightValue = right.take(encoding, letterCase, status);
    if (leftValue != rightValue) return order(leftValue, rightValue);
  }
  // At least one text has ended by now, and the one that goes on is the greater: "ab" against
  // "abc" gives order(false, true), which is -1.
  return order(left.hasMore(), right.hasMore());
}

int compareExactly(const auto& encoding, const auto* left, int leftLength, const auto* right,
                   int rightLength) {
  return compareCharacters<Case::kCounts>(encoding, Side{left, roomOf(leftLength)},
                                          Side{right, roomOf(rightLength)}, nullptr);
}

// For each byte the ASCII letter's lower case, or the printable character itself; 0 for all others.
constexpr auto kPlainLowerCase = [] {
  std::array<char, 256> table{};
  // Ends at '~', so `byte` reaches 127 at most, which even a signed char holds. Entries outside
  // the range stay 0, that of the terminator included; the entry of 'A' is 'a'.
  for (char byte = ' '; byte <= '~'; ++byte) table[byte] = platform::asciiLower(byte);
  return table;
}();

bool hasPlainAscii(Utf8Text) { return true; }
// UTF-8 bytes below 128 stand for themselves, but a code page has to be asked whether its
// printable bytes do.
bool hasPlainAscii(const CodePageText& encoding) { return encoding.page().hasPrintableAscii(); }

[[gnu::always_inline]] inline int compareWithoutCase(const auto& encoding, const char* left,
                                                     int leftLength, const char* right,
                                                     int rightLength, int* status) {
  // Set at the start, because the quick returns below don't touch the status and compareCharacters
  // only ever worsens it.
  setStatus(status, kConversionDone);
  const int leftRoom = roomOf(leftLength);
  const int rightRoom = roomOf(rightLength);
  // Names are looked up all the time, and most are ASCII: those need no decoding.
  int done = 0;
  if (hasPlainAscii(encoding)) {
    for (const int room = std::min(leftRoom, rightRoom); done < room; ++done) {
      const char leftLetter = kPlainLowerCase[valueOf(left[done])];
      const char rightLetter = kPlainLowerCase[valueOf(right[done])];
      if (leftLetter == rightLetter && leftLetter) [[likely]]
        continue;
      // Both bytes are plain characters, so their lower-case values are their code points and
      // decide the order without decoding.
      if (leftLetter && rightLetter) return order(leftLetter, rightLetter);
      // One of the bytes isn't plain. If either is the terminator, its text ends here, and the
      // text that goes on is the greater; two terminators make the texts equal.
      if (!left[done] || !right[done]) return order(left[done] != 0, right[done] != 0);
      // Some other byte needs decoding. The bytes before it were whole one-byte characters, so
      // `done` lies on a character boundary in both texts.
      break;
    }
  }
  // Also reached when the shorter room is used up: "ab" with length 2 against "abc" with length 3
  // leaves rooms of 0 and 1, hence -1.
  return compareCharacters<Case::kIgnored>(encoding, Side{left + done, leftRoom - done},
                                           Side{right + done, rightRoom - done}, status);
}

int compareWithoutCase(Utf16Text, const char16_t* left, int leftLength, const char16_t* right,
                       int rightLength, int* status) {
  UErrorCode error = U_ZERO_ERROR;
  // ICU takes given lengths literally and would read on past a zero unit, so they are cut at the
  // terminator first. Full case folding makes "ß" equal "ss", unlike in the overload above. Code
  // point order puts surrogate pairs after U+FFFF, where a comparison of units would put them
  // before U+E000.
  const int result = u_strCaseCompare(left, lengthWithin(left, roomOf(leftLength)), right,
                                      lengthWithin(right, roomOf(rightLength)),
                                      U_FOLD_CASE_DEFAULT | U_COMPARE_CODE_POINT_ORDER, &error);
  setStatus(status, U_FAILURE(error) ? kConversionInvalid : kConversionDone);
  return order(result, 0);
}

template <typename Encoding, typename Unit>
int compareUnits(const Encoding& encoding, const Unit* left, const Unit* right, int length) {
  const auto lengthOf = [&](const Unit* text) {
    // Code page texts are shortened by wholePrefix, each by itself, so the two may end up with
    // different lengths under the same bound.
    return Encoding::kIsCodePage ? encoding.wholePrefix(text, roomOf(length)) : length;
  };
  return compareExactly(encoding, left, lengthOf(left), right, lengthOf(right));
}

int compareLeading(const auto& encoding, const auto* left, const auto* right, int count) {
  // `count` is in characters, so each text gets its own length in units. For 2 characters of
  // UTF-8, "é1" takes 3 bytes where "e1" takes 2.
  return compareExactly(encoding, left, leadingCharacters(encoding, left, roomOf(count)).length,
                        right, leadingCharacters(encoding, right, roomOf(count)).length);
}

}  // namespace

// The bound of strnbcmp and strnicmp is in units, that of strnccmp in characters. The qstricmp
// form answers a question instead of giving an order: 1 when the texts are equal, else 0.
#define DEFINE_FORM(FORM, Unit)                                                                   \
  int DORVMBstrcmp_##FORM(const Unit* left, const Unit* right) {                                  \
    return IN_##FORM(compareExactly, left, -1, right, -1);                                        \
  }                                                                                               \
  int DORVMBstrnbcmp_##FORM(const Unit* left, const Unit* right, int length) {                    \
    return IN_##FORM(compareUnits, left, right, length);                                          \
  }                                                                                               \
  int DORVMBstrnccmp_##FORM(const Unit* left, const Unit* right, int count) {                     \
    return IN_##FORM(compareLeading, left, right, count);                                         \
  }                                                                                               \
  int DORVMBstricmp_##FORM(const Unit* left, const Unit* right) {                                 \
    return IN_##FORM(compareWithoutCase, left, -1, right, -1, nullptr);                           \
  }                                                                                               \
  int DORVMBstrnicmp_##FORM(const Unit* left, const Unit* right, int length) {                    \
    return IN_##FORM(compareWithoutCase, left, length, right, length, nullptr);                   \
  }                                                                                               \
  int DORVMBqstricmp_##FORM(const Unit* left, int leftLength, const Unit* right, int rightLength, \
                            int* status) {                                                        \
    return IN_##FORM(compareWithoutCase, left, leftLength, right, rightLength, status) == 0;      \
  }
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM
