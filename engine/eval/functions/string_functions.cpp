// The functions on text. Positions and lengths count characters in narrow text, which is UTF-8, and
// 16-bit units in wide text. A function that has both forms is written once, for a Form.
#include <algorithm>

#include "engine/eval/functions/call.h"
#include "engine/types/arithmetic.h"
#include "platform/text.h"
#include "platform/text_search.h"

namespace engine {

// Implements the SQL functions on text and lists them in one table, which stringFunctions() hands
// out. inEitherForm looks at the types of the deciding arguments and runs a generic body with a
// Narrow or a Wide form; functions that exist only for narrow text mostly go through ofText. The
// form fetches arguments as views, and its build and join make new text in the call's arena.
// Positions given in characters pass through unitsOf, which turns them into offsets and clamps
// them to the text, so bodies may hand it counts that are negative or too large.
size_t unitsOf(std::u16string_view text, int64_t count) {
  const size_t units = std::clamp<int64_t>(count, 0, text.size());
  // A cut between the halves of a surrogate pair moves behind the pair, so the result can be one
  // more than the count asked for.
  const bool splits = units > 0 && units < text.size() &&
                      platform::isLeadSurrogate(text[units - 1]) &&
                      platform::isTrailSurrogate(text[units]);
  return units + splits;
}
size_t unitsOf(std::string_view text, int64_t count) {
  // A negative count would become a huge length in substr.
  if (count <= 0) return 0;
  // In the ASCII run at the front a character is a byte, so it is skipped at once and the rest is
  // walked. For 4 characters of "abécd" the run is 2, then é leads to byte 4 and c to byte 5.
  size_t position = platform::asciiLength(text.substr(0, count));
  for (count -= position; count > 0 && position < text.size(); --count)
    platform::nextCharacter(text, position);
  return position;
}

namespace {

// The characters of a text.
int64_t lengthOf(std::u16string_view text) { return text.size(); }
int64_t lengthOf(std::string_view text) {
  // Counts the ASCII run at the front by its bytes and the rest character by character: "héllo"
  // has 6 bytes, of which the run gives 1 and the loop 4 more, so 5.
  size_t position = platform::asciiLength(text);
  int64_t count = position;
  for (; position < text.size(); ++count) platform::nextCharacter(text, position);
  return count;
}

// Making so long a text takes a while, and the next row, which asks whether to stop, may be
// hundreds of them away.
constexpr uint64_t kSlowText = 100'000;

// Gives a function body the arguments and results of one call in one character type. It only
// refers to the call, which must outlive it.
template <class Char>
struct Form {
  using Text = std::basic_string_view<Char>;
  static constexpr bool kWide = sizeof(Char) > 1;
  static constexpr XoType kType = kWide ? SQL_WVARCHAR : SQL_VARCHAR;

  std::optional<Text> text(int i) const {
    const Value value = call.argument(i, kType);
    if (value.isNull()) return std::nullopt;
    // Value::length counts bytes, so 10 bytes of wide text are 5 units.
    return Text(reinterpret_cast<const Char*>(value.bytes), value.length / sizeof(Char));
  }
  static Value null() { return Value::null(kType); }

  // A result of `size` units, which `fill` writes from the place that it is given.
  template <class Fill>
  Value build(uint64_t size, Fill fill) const {
    // The size is tested before memory is taken, so callers can pass a computed size unchecked.
    if (size > kMaxMadeText) {
      addTextTooLong(size);
      call.failInput();
    }
    if (size >= kSlowText) call.evaluator().statement().checkAbortAfterWait();
    // One more unit holds the closing zero, which isn't part of the result's length. `fill` must
    // write exactly `size` units, since nothing checks it afterwards.
    Char* units = call.arena().allocateArray<Char>(size + 1);
    fill(units);
    units[size] = 0;
    return Value::ofText(Text(units, size), kType);
  }
  Value join(std::initializer_list<Text> parts) const {
    // The parts are measured first, because build needs the whole size before it allocates. They
    // are copied, so they may be views of arguments or of a caller's local buffer.
    uint64_t size = 0;
    for (Text part : parts) size += part.size();
    return build(size, [&](Char* out) {
      for (Text part : parts) out = std::copy(part.begin(), part.end(), out);
    });
  }

  Call& call;
};
using Narrow = Form<char>;
using Wide = Form<char16_t>;

// Runs `body` in the wide form if one of the `deciding` arguments is wide text.
template <auto body, int... deciding>
Value inEitherForm(Call& call) {
  // One wide argument among the deciding ones is enough, and the form then fetches its other texts
  // as wide too. LOCATE and POSITION decide by the text searched, not by the text sought.
  if (!(isWideText(call.actualType(deciding)) || ...)) return body(Narrow{call});
  // Comes before the body, so that the call already has its wide name if the body fails.
  call.useWideName();
  return body(Wide{call});
}

constexpr auto concat = [](auto form) {
  const auto a = form.text(0), b = form.text(1);
  return a && b ? form.join({*a, *b}) : form.null();
};

constexpr auto left = [](auto form) {
  const auto text = form.text(0);
  if (!text) return form.null();
  // A count of 0 or less gives an empty text, and one beyond the end the whole text.
  return form.join({text->substr(0, unitsOf(*text, form.call.requiredInteger(1)))});
};

constexpr auto right = [](auto form) {
  const auto text = form.text(0);
  if (!text) return form.null();
  // RIGHT('abcde', 2) starts behind 3 characters. A count above the length makes the difference
  // negative, which unitsOf turns into 0, so the whole text is returned. In wide text a start
  // inside a surrogate pair moves behind it, and the pair is left out.
  const size_t start = unitsOf(*text, lengthOf(*text) - form.call.requiredInteger(1));
  return Value::ofText(text->substr(start), form.kType);
};

// Only the narrow form leaves trailing blanks out.
constexpr auto length = [](auto form) {
  const auto text = form.text(0);
  // LENGTH(NULL) is 0 and not NULL.
  if (!text) return Value::ofInteger(0);
  return Value::ofInteger(lengthOf(form.kWide ? *text : platform::withoutTrailingBlanks(*text)));
};

// The position, from 1, of `wanted` behind the first `skipped` characters; 0 if it isn't there.
template <class Text>
Value positionIn(Text text, Text wanted, int64_t skipped) {
  const size_t found = platform::findText(text, wanted, unitsOf(text, skipped));
  // The offset found is in units and is counted back into characters: in "éa" the a is at byte 2,
  // one character precedes it, and the position is 2.
  return Value::ofInteger(found == text.npos ? 0 : lengthOf(text.substr(0, found)) + 1);
}

constexpr auto locate = [](auto form) {
  const auto wanted = form.text(0), text = form.text(1);
  // A NULL gives 0 here, while POSITION gives NULL.
  if (!wanted || !text) return Value::ofInteger(0);
  const int64_t skipped = form.call.requiredInteger(2) - 1;
  // Empty text is never found in narrow text. In wide text it is sought unless the start lies
  // beyond the end; without that test unitsOf would clamp such a start to the end and it would
  // pass for a valid one.
  if (wanted->empty() && (!form.kWide || skipped > lengthOf(*text))) return Value::ofInteger(0);
  return positionIn(*text, *wanted, skipped);
};

constexpr auto position = [](auto form) {
  const auto wanted = form.text(0), text = form.text(1);
  return wanted && text ? positionIn(*text, *wanted, 0) : Value::null(SQL_INTEGER);
};

constexpr auto repeat = [](auto form) {
  const auto text = form.text(0);
  if (!text) return form.null();
  // A negative count is taken as 0 and gives an empty text.
  const uint64_t size = std::max<int64_t>(form.call.requiredInteger(1), 0) * text->size();
  return form.build(size, [&](auto* out) {
    // The size is a multiple of the text's length, so `out` meets `end` exactly. For an empty text
    // both are equal from the start, and the loop doesn't run.
    for (auto* end = out + size; out != end;) out = std::copy(text->begin(), text->end(), out);
  });
};

constexpr auto replace = [](auto form) {
  const auto text = form.text(0), wanted = form.text(1), with = form.text(2);
  if (!text) return form.null();
  // A NULL among the last two arguments leaves the text unchanged and doesn't make the result
  // NULL. Empty `wanted` must stop here, as the search below would never move on.
  if (!wanted || !with || wanted->empty()) return Value::ofText(*text, form.kType);
  // The result's pieces are gone through twice: to measure them, and to copy them.
  auto forEachPart = [&](auto take) {
    size_t start = 0;
    // The search goes on behind each match, so matches don't overlap and inserted text isn't
    // searched again. REPLACE('abcab', 'b', 'xy') takes a, xy, ca, xy and an empty rest, 7 units
    // in all.
    for (size_t found; (found = platform::findText(*text, *wanted, start)) != text->npos;
         start = found + wanted->size()) {
      take(text->substr(start, found - start));
      take(*with);
    }
    take(text->substr(start));
  };
  uint64_t size = 0;
  forEachPart([&](auto part) { size += part.size(); });
  return form.build(size, [&](auto* out) {
    forEachPart([&](auto part) { out = std::copy(part.begin(), part.end(), out); });
  });
};

constexpr auto insert = [](auto form) {
  const auto text = form.text(0);
  const int64_t start = form.call.requiredInteger(1), count = form.call.requiredInteger(2);
  const auto with = form.text(3);
  // A NULL text wins over a bad start or count, which are checked only after it.
  if (!text) return form.null();
  if (start < 1) fail(form.kWide ? Message::WideInsertStart : Message::InsertStart);
  if (count < 0) fail(form.kWide ? Message::WideInsertLength : Message::InsertLength);
  const size_t kept = unitsOf(*text, start - 1);
  // A start behind the last character changes nothing, so INSERT can't append: INSERT('abc', 4, 0,
  // 'x') is 'abc'.
  if (!with || kept == text->size()) return Value::ofText(*text, form.kType);
  // INSERT('abcdef', 2, 3, 'XY') keeps a, leaves out bcd and goes on with ef, which makes 'aXYef'.
  // A count of 0 removes nothing.
  return form.join({text->substr(0, kept), *with, text->substr(unitsOf(*text, start - 1 + count))});
};

constexpr auto substring = [](auto form) {
  const auto text = form.text(0);
  if (!text) return form.null();
  const int64_t start = form.call.requiredInteger(1), count = form.call.requiredInteger(2);
  // A start below 1 gives NULL, even beside a negative count, which would otherwise be an error.
  if (start < 1) return form.null();
  if (count < 0) fail(form.kWide ? Message::WideSubstringLength : Message::SubstringLength);
  // Counted from the text's start, so that the next piece goes on where this one ends.
  const size_t begin = unitsOf(*text, start - 1), end = unitsOf(*text, start - 1 + count);
  // Starting behind the end gives NULL, so any piece of an empty text is NULL. A count of 0 inside
  // the text gives an empty text: SUBSTRING('abc', 2, 0).
  if (begin == text->size()) return form.null();
  return form.join({text->substr(begin, end - begin)});
};

Value ascii(Call& call) {
  // The first byte is taken as signed, so one above 127 comes out negative: é begins with 0xC3,
  // which gives -61.
  return Value::ofInteger(static_cast<signed char>(call.required(0, SQL_VARCHAR).bytes[0]));
}
// Gives the first 16-bit unit, which for a character outside the basic plane is only its lead
// surrogate.
Value unicode(Call& call) { return Value::ofInteger(call.required(0, SQL_WVARCHAR).units[0]); }

Value character(Call& call) {
  const int64_t code = call.requiredInteger(0);
  char bytes[platform::kMaxUtf8Bytes];
  // The code is a Unicode code point, written as UTF-8: 233 gives é in two bytes. Codes outside 1
  // to 255 give an empty text, not NULL.
  const size_t size = code > 0 && code <= UINT8_MAX ? platform::encodeCharacter(code, bytes) : 0;
  return Narrow{call}.join({{bytes, size}});
}

Value wideCharacter(Call& call) {
  const int64_t code = call.requiredInteger(0);
  const char16_t unit = code;
  // The full code is tested, not the unit, which has lost the upper bits: 65601 would pass for an
  // A. The comparison serves as the length, 0 or 1.
  return Wide{call}.join({{&unit, code > 0 && code <= UINT16_MAX}});
}

Value space(Call& call) {
  const size_t count = std::max<int64_t>(call.requiredInteger(0), 0);
  return Narrow{call}.build(count, [&](char* out) { std::fill_n(out, count, ' '); });
}

// A function of one narrow text that gives NULL for NULL.
template <Value (*body)(Narrow, std::string_view)>
Value ofText(Call& call) {
  // The body never sees NULL, and a wide argument is fetched as narrow text.
  const Narrow form{call};
  const std::optional<std::string_view> text = form.text(0);
  return text ? body(form, *text) : form.null();
}

// What is no UTF-8 stays as it is.
template <char (*mapAscii)(char), char32_t (*map)(char32_t)>
Value changeCase(Narrow form, std::string_view text) {
  // A character may change its size with its case, so a first run without `out` only measures.
  auto write = [&](char* out) {
    size_t size = 0;
    for (size_t position = 0; position < text.size();) {
      const size_t start = position;
      const char32_t c = platform::nextCharacter(text, position);
      char bytes[platform::kMaxUtf8Bytes];
      // Bytes that can't be decoded come back as the replacement character, so the source bytes
      // are copied. A real replacement character in the text is copied the same way and stays
      // itself.
      const std::string_view mapped =
          c == platform::kReplacementCharacter
              ? text.substr(start, position - start)
              : std::string_view(bytes, platform::encodeCharacter(map(c), bytes));
      if (out) mapped.copy(out + size, mapped.size());
      size += mapped.size();
    }
    return size;
  };
  // Text beyond ASCII is walked twice, to measure and to write. Pure ASCII keeps its length, so
  // one pass over the bytes is enough.
  if (platform::asciiLength(text) < text.size()) return form.build(write(nullptr), write);
  return form.build(text.size(), [&](char* out) { std::ranges::transform(text, out, mapAscii); });
}
constexpr auto lower = ofText<changeCase<platform::asciiLower<char>, platform::simpleLower>>;
constexpr auto upper = ofText<changeCase<platform::asciiUpper<char>, platform::simpleUpper>>;

Value trimLeft(Narrow, std::string_view text) {
  // For a text of blanks only the search gives npos, which substr would refuse with an exception;
  // the minimum makes it the end, and the result is empty.
  return Value::ofText(text.substr(std::min(text.find_first_not_of(' '), text.size())));
}
Value trimRight(Narrow form, std::string_view text) {
  return form.join({platform::withoutTrailingBlanks(text)});
}

Value characterCount(Narrow, std::string_view text) { return Value::ofInteger(lengthOf(text)); }
template <int perByte>
Value size(Narrow, std::string_view text) {
  // Dividing the limit avoids an overflow in the product: BIT_LENGTH takes up to 268435455 bytes.
  // Trailing blanks count here, unlike in LENGTH.
  if (text.size() > INT32_MAX / perByte) failOutOfRange();
  return Value::ofInteger(text.size() * perByte);
}

int64_t sizeReplaced(const ArgumentSizes& sizes) {
  // The longest result comes from replacing every single unit: a text of 10 with a replacement of
  // 3 can grow to 30. The minimum of 1 covers a text in which nothing is replaced.
  return sizes.each.size() == 3 ? sizes.each[0] * std::max<int64_t>(sizes.each[2], 1)
                                : largestSize(sizes);
}
int64_t sizeRepeated(const ArgumentSizes& sizes) {
  // REPEAT of a text of 10 by a known count of 3 declares 30; an unknown count is taken as 1.
  return std::max<int64_t>(largestSize(sizes), 1) *
         std::clamp<int64_t>(sizes.last.value_or(1), 0, INT32_MAX);
}
constexpr ResultType kJoinedFirst{kTypeOfFirst, totalSize},
    kReplacedFirst{kTypeOfFirst, sizeReplaced}, kRepeatedFirst{kTypeOfFirst, sizeRepeated},
    kSpaces{SQL_VARCHAR, sizeRepeated};

// Several names share a handler, such as LCASE and LOWER or SUBSTRING and SUBSTR. The indexes
// given to inEitherForm count arguments from 0, those of numbersAt from 1.
constexpr SqlScalarDesc kStringFunctions[] = {
    {"ASCII", ascii, SQL_INTEGER, 1, "ascii", kOfText},
    {"CHAR", character, SQL_VARCHAR, 1, "char", kOfText, numbersAt(1)},
    {"CONCAT", inEitherForm<concat, 0, 1>, kJoinedFirst, 2, "concat", kJoined},
    {"LCASE", lower, SQL_VARCHAR, 1, "lcase", kOfText},
    {"LOWER", lower, SQL_VARCHAR, 1, "lcase", kOfText},
    {"LEFT", inEitherForm<left, 0>, kTypeOfFirst, 2, "left", kOfText, numbersAt(2)},
    {"LENGTH", inEitherForm<length, 0>, SQL_INTEGER, 1, "length", kOfText},
    {"LOCATE", inEitherForm<locate, 1>, SQL_INTEGER, 3, "locate", kOfText, numbersAt(3)},
    {"LTRIM", ofText<trimLeft>, SQL_VARCHAR, 1, "ltrim", kOfText},
    {"REPEAT", inEitherForm<repeat, 0>, kRepeatedFirst, 2, "repeat", kOfText, numbersAt(2)},
    {"RIGHT", inEitherForm<right, 0>, kTypeOfFirst, 2, "right", kOfText, numbersAt(2)},
    {"RTRIM", ofText<trimRight>, SQL_VARCHAR, 1, "rtrim", kOfText},
    {"UCASE", upper, SQL_VARCHAR, 1, "ucase", kOfText},
    {"UPPER", upper, SQL_VARCHAR, 1, "ucase", kOfText},
    {"BIT_LENGTH", ofText<size<8>>, SQL_INTEGER, 1, "BIT_LENGTH", kOfText},
    {"CHAR_LENGTH", ofText<characterCount>, SQL_INTEGER, 1, "CHAR_LENGTH", kOfText},
    {"CHARACTER_LENGTH", ofText<characterCount>, SQL_INTEGER, 1, "CHAR_LENGTH", kOfText},
    {"INSERT", inEitherForm<insert, 0>, kJoinedFirst, 4, "INSERT", kOfText, numbersAt(2, 3)},
    {"OCTET_LENGTH", ofText<size<1>>, SQL_INTEGER, 1, "OCTET_LENGTH", kOfText},
    {"POSITION", inEitherForm<position, 1>, SQL_INTEGER, 2, "POSITION", kOfText},
    {"REPLACE", inEitherForm<replace, 0>, kReplacedFirst, 3, "REPLACE", kOfText},
    {"SPACE", space, kSpaces, -3, "SPACE", kOfText, numbersAt(1), kPerRow},
    {"SUBSTRING", inEitherForm<substring, 0>, kTypeOfFirst, 3, "SUBSTRING", kOfText,
     numbersAt(2, 3)},
    {"SUBSTR", inEitherForm<substring, 0>, kTypeOfFirst, 3, "SUBSTRING", kOfText, numbersAt(2, 3)},
    {"UNICODE", unicode, SQL_INTEGER, 1, "unicode", kOfText},
    {"NCHAR", wideCharacter, SQL_WVARCHAR, 1, "nchar", kOfText, numbersAt(1)},
};

}  // namespace

std::span<const SqlScalarDesc> stringFunctions() { return kStringFunctions; }

}  // namespace engine
