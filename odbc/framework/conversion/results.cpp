// The routines that deliver a value in a C type, and the choice among them. The general routines go
// through the conversion core. The short cuts before them do only what cannot fail, and hand
// anything else to the general routine.
#include "odbc/framework/conversion/results.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <utility>

#include "odbc/base/numbers.h"
#include "odbc/framework/conversion/date_time.h"
#include "odbc/framework/conversion/digits.h"
#include "odbc/framework/conversion/intervals.h"
#include "odbc/framework/conversion/transcoding.h"
#include "platform/digits.h"
#include "platform/packed_decimal.h"

namespace odbc {
namespace {

using enum BaseValueKind;
using Routine = ResultConverter::Routine;

// Delivers one fetched value from the kind in which the driver holds it into the application's
// buffer, as the C type asked for. Building a ResultConverter runs `chooseRoutine` once, and the
// routine it picks then serves the values. The routines share one signature: they write the
// buffer, set the length, and answer false once an error has been posted. Most of the general ones
// call `convertTyped`, which first turns the value into what its SQL type means. Long text and
// binary data can be fetched in pieces, for which PieceProgress carries the position, and any
// transcoded text, from one call to the next.
constexpr size_t kMaxFormattedText = 1024;

// Answers false so that a routine can post the error and leave in one statement.
bool overflow() {
  refuse(SqlState::k22003, message::kNumericOverflow);
  return false;
}

// Leaves the last member of the rules, which parameters fill from `context.refusesLoss`, at its
// default.
ConversionRules rulesOf(const ResultConverter& how, Purpose purpose = Purpose::kResult) {
  return {purpose, how.context.odbc2, how.context.converters};
}

template <class T>
bool deliverFixed(const T& value, BaseOutString& output) {
  // The buffer's length plays no part, as ODBC ignores it for C types of a fixed size.
  storeValue(output.buffer, value);
  output.setLength(sizeof value);
  return true;
}

// The value as its SQL type means it: the text of an interval that is to become a number is that
// number, and a date that the driver holds in another form is that date.
class TypedValue {
 public:
  bool read(const ResultConverter& how, std::string_view bytes) {
    value = {how.kind, bytes, how.type.encoding, how.type.scale};
    const int code = baseIntervalCode(how.type.sqlType);
    // An interval of several fields has no single number and stays text. The text 12 of an HOUR
    // column becomes the digit record for 12.
    if (how.kind == kChar && isSingleFieldInterval(code)) {
      AsciiText text;
      if (!text.read(value, rulesOf(how))) return false;
      const auto interval = baseParseIntervalText(code, text.view());
      if (!interval) return false;
      value = SourceValue::of(kDigitRecord, number_ = numberOfInterval(code, *interval));
    } else if (isDateTimeType(how.type.sqlType) && !isDateTimeKind(how.kind)) {
      // The flag for unsigned has no meaning for a date or time, so it is simply false.
      const BaseValueKind ownKind = baseTransferKind(how.type.sqlType, false);
      if (!baseConvertValue(value, TargetValue::of(ownKind, moment_), rulesOf(how))) return false;
      value = SourceValue::of(ownKind, moment_);
    }
    return true;
  }

  SourceValue value;

 private:
  // After `read`, `value` may view one of these two members. A TypedValue must therefore outlive
  // each use of its `value`, and a copy of it would view the members of the first one.
  BaseDigitRecord number_;
  SQL_TIMESTAMP_STRUCT moment_;
};

std::optional<Written> convertTyped(const ResultConverter& how, std::string_view bytes,
                                    const TargetValue& target, Purpose purpose = Purpose::kResult) {
  // Lives until the conversion below is done, because the source may view its members.
  TypedValue typed;
  if (!typed.read(how, bytes)) return std::nullopt;
  return baseConvertValue(typed.value, target, rulesOf(how, purpose));
}

// ---- Text and binary data ----

// Delivers the bytes from where the last piece ended. A piece fills the buffer, even if that ends
// it inside a character.
bool deliverPiece(std::string_view bytes, int terminator, BaseOutString& output,
                  PieceProgress* progress) {
  // The `min` keeps an offset at or past the end from removing more than there is; the piece is
  // then empty.
  if (progress) bytes.remove_prefix(std::min(progress->offset, bytes.size()));
  // Gets all that is left, not just what fits, so that the length can tell the application how
  // much remains.
  output.setBytes(bytes.data(), bytes.size(), terminator);
  if (progress) {
    const SQLLEN capacity = output.buffer ? output.bufferLength : 0;
    // Ten bytes with a terminator of one need 11, so a buffer of 8 leaves more to fetch. A missing
    // buffer or a negative length counts as 0. An empty value without a terminator is complete
    // even then, but one with a terminator is not.
    progress->more = static_cast<SQLLEN>(bytes.size() + terminator) > std::max<SQLLEN>(capacity, 0);
    const size_t taken = progress->more ? baseOutputRoom(capacity, terminator) : bytes.size();
    // Offset and delivered bytes advance alike here, as the bytes go out unchanged. In
    // `writeHexadecimal` they differ.
    progress->offset += taken;
    progress->delivered += taken;
  }
  return true;
}

// The terminator is 0 for binary data, 1 for single-byte text and 2 for UTF-16.
template <int terminator>
bool copyBytes(const ResultConverter&, std::string_view bytes, BaseOutString& output,
               PieceProgress* progress) {
  return deliverPiece(bytes, terminator, output, progress);
}

// The part of the application's buffer that text may fill.
struct TextRoom {
  // `bytes` leaves out the room for the terminator, so it is empty both for a buffer that holds
  // just a terminator and for one too small even for that. `canTerminate` tells these two apart.
  TextRoom(const ResultConverter& how, const BaseOutString& output)
      : encoding(how.context.encodingOf(how.cType)),
        unit(how.context.terminatorSize(how.cType)),
        bytes(output.buffer, output.buffer ? baseOutputRoom(output.bufferLength, unit) : 0),
        canTerminate(output.buffer && output.bufferLength >= static_cast<SQLLEN>(unit)),
        converters(how.context.converters) {}

  // Both write at a byte offset.
  bool putAscii(std::string_view text, size_t offset) const {
    // ASCII is valid UTF-8 as it stands and needs no converter. The plain copy below doesn't check
    // the room, so the caller must have limited the text to it.
    if (encoding != kCodePageUtf8) {
      return baseTranscodeBytes(kCodePageUtf8, text, encoding, bytes.subspan(offset), converters)
          .has_value();
    }
    text.copy(bytes.data() + offset, text.size());
    return true;
  }
  void terminate(size_t offset) const {
    // Clears the first and the last byte of the unit: the same byte for a unit of 1, both bytes
    // for a unit of 2.
    if (canTerminate) bytes.data()[offset] = bytes.data()[offset + unit - 1] = 0;
  }

  CodePage encoding;
  size_t unit;
  std::span<char> bytes;
  bool canTerminate;
  KvIcuCache* converters;
};

bool transcodeText(const ResultConverter& how, std::string_view text, BaseOutString& output,
                   PieceProgress* progress) {
  const TextRoom room(how, output);
  // Once the whole text is kept, the offset counts bytes of that result, so later pieces must come
  // from it and not from the source.
  if (progress && progress->isTranscoded) {
    return deliverPiece(progress->transcoded, room.unit, output, progress);
  }
  // Most texts fit, and are converted straight into the buffer. One that doesn't is converted whole
  // and kept, because its full length must be reported and its pieces cut from one result.
  if (room.canTerminate && (!progress || progress->offset == 0)) {
    // Remembers how many diagnostics there were before the attempt, so that those of an attempt
    // that turns out too long can be taken back.
    KvErrorList* diagnostics = kvThreadErrorList();
    const size_t posted = diagnostics ? diagnostics->size() : 0;
    const auto done =
        baseTranscodeBytes(how.type.encoding, text, room.encoding, room.bytes, room.converters);
    if (!done) return false;
    if (!done->truncated) {
      room.terminate(done->length);
      output.setLength(done->length);
      if (progress) {
        // The text went out in one go. The offset is set all the same, so that the progress shows
        // what has been delivered.
        progress->offset = progress->delivered = done->length;
        progress->more = false;
      }
      return true;
    }
    if (diagnostics) diagnostics->truncate(posted);  // the whole text will report the same
  }
  // Serves a call without progress, which has no later pieces to keep the text for.
  std::string ownBuffer;
  std::string& whole = progress ? progress->transcoded : ownBuffer;
  if (!baseTranscodeAll(how.type.encoding, text, room.encoding, whole, room.converters))
    return false;
  // Set only after success, so that a failed conversion isn't taken for a finished text by the
  // next call.
  if (progress) progress->isTranscoded = true;
  return deliverPiece(whole, room.unit, output, progress);
}

// Wide text as binary data is UTF-16, however the driver holds it.
bool copyWideText(const ResultConverter& how, std::string_view text, BaseOutString& output,
                  PieceProgress* progress) {
  std::string ownBuffer;
  std::string& whole = progress ? progress->transcoded : ownBuffer;
  // Converted on the first piece only; later ones are cut from the kept result.
  if (!(progress && progress->isTranscoded) &&
      !baseTranscodeAll(how.type.encoding, text, kCodePageUtf16Le, whole, how.context.converters))
    return false;
  if (progress) progress->isTranscoded = true;
  return deliverPiece(whole, 0, output, progress);
}

bool writeHexadecimal(const ResultConverter& how, std::string_view bytes, BaseOutString& output,
                      PieceProgress* progress) {
  const TextRoom room(how, output);
  // A source byte becomes two digits of `unit` bytes each: 2 bytes of output in UTF-8, 4 in
  // UTF-16.
  const size_t bytesPerByte = 2 * room.unit;
  if (progress) bytes.remove_prefix(std::min(progress->offset, bytes.size()));
  // Rounds down to whole source bytes, so that a piece never ends between the two digits of one. A
  // room of 10 bytes in UTF-16 takes 10 / 4 = 2 of them.
  const size_t taken = std::min(bytes.size(), room.bytes.size() / bytesPerByte);
  // Goes in steps of up to 256 bytes, whose digits fill the local array.
  for (size_t done = 0, count; done < taken; done += count) {
    char digits[512];
    count = std::min(taken - done, sizeof digits / 2);
    kvHexify(digits, &bytes[done], count);
    if (!room.putAscii({digits, 2 * count}, done * bytesPerByte)) return false;
  }
  room.terminate(taken * bytesPerByte);
  // The length of everything from this piece on, even if only a part of it was written.
  output.setLength(bytes.size() * bytesPerByte);
  // A value also counts as unfinished when there was no room for the terminator, even if no bytes
  // are left.
  const bool more = taken < bytes.size() || !room.canTerminate;
  // Without a buffer the application only asks for the length, and nothing has been cut.
  if (more && output.buffer) basePostWarning(SqlState::k01004);
  if (progress) {
    progress->more = more;
    // The offset counts source bytes, the other counts bytes of output.
    progress->offset += taken;
    progress->delivered += taken * bytesPerByte;
  }
  return true;
}

// The characters that a date, time or GUID cannot do without; 0 for a number.
size_t essentialTextLength(BaseValueKind kind) {
  switch (kind) {
    case kDate: return kDateTextLength;
    case kTime:
    // The fraction isn't counted, as a text may lose that and still give the time.
    case kTimeWithFraction: return kTimeTextLength;
    case kTimestamp: return kTimestampTextLength;
    case kGuid: return kGuidTextLength;
    default: return 0;
  }
}

// Numbers, dates and GUIDs as text.
bool formatText(const ResultConverter& how, std::string_view value, BaseOutString& output,
                PieceProgress*) {
  const TextRoom room(how, output);
  char text[kMaxFormattedText];
  // Counts characters, not bytes. Without a buffer the whole local array is allowed, because the
  // length still has to be found.
  size_t characters =
      output.buffer ? std::min(room.bytes.size() / room.unit, sizeof text) : sizeof text;
  // A date cut short would read as another value, so it is an error rather than a warning.
  if (characters < essentialTextLength(how.kind)) return overflow();
  int scale = how.type.scale;
  if (isApproximateType(how.type.sqlType)) {
    // A REAL gets a tighter limit than the other approximate types, since its further digits would
    // be noise.
    characters = std::min(characters, how.type.sqlType == SQL_REAL ? kMaxRealText : kMaxDoubleText);
    scale = 0;
  } else if (isDecimalType(how.type.sqlType) && how.context.trimFractionZeros) {
    scale = 0;
  }
  // UTF-8 is formatted straight into the application's buffer. Any other encoding is formatted in
  // the local array first and then transcoded.
  const bool inPlace = output.buffer && room.encoding == kCodePageUtf8;
  const auto size = static_cast<int>(how.type.size);
  const TargetValue target{kChar, {inPlace ? output.buffer : text, characters}, size, scale};
  const auto written = convertTyped(how, value, target, Purpose::kResultText);
  if (!written) return false;
  // The text is ASCII, so each character takes one unit. The full length may exceed what was
  // written, which is what the warning below goes by.
  output.setLength(written->fullLength * room.unit);
  if (!output.buffer) return true;
  if (!inPlace && !room.putAscii({text, written->length}, 0)) return false;
  room.terminate(written->length * room.unit);
  if (written->fullLength > written->length) basePostWarning(SqlState::k01004);
  return true;
}

// ---- Values of a fixed size ----

bool convertToFixed(const ResultConverter& how, std::string_view value, BaseOutString& output,
                    PieceProgress*) {
  // Of the fixed types only a GUID has its buffer length checked here; a negative length skips the
  // check.
  if (how.cType == SQL_C_GUID && output.bufferLength >= 0 &&
      output.bufferLength < static_cast<SQLLEN>(sizeof(SQLGUID))) {
    return overflow();
  }
  const BaseValueKind kind = baseCTypeKind(how.cType, how.type.isUnsigned);
  // Without a buffer the value is still converted, into this scratch space, so that its errors and
  // its length are reported all the same.
  char unwanted[sizeof(SQLGUID)];
  const auto written = convertTyped(
      how, value, {kind, {output.buffer ? output.buffer : unwanted, baseKindSize(kind)}});
  if (written) output.setLength(written->length);
  return written.has_value();
}

// Mirrors `fromBinary` in the parameter conversion, which reads a decimal's bytes as packed too.
// The two have to change together, or fetched bytes can't be bound again.
BaseValueKind binaryFormOf(const SqlTypeDescription& type) {
  return isDecimalType(type.sqlType) ? kPackedDecimal
                                     : baseTransferKind(type.sqlType, type.isUnsigned);
}

bool convertToBinaryForm(const ResultConverter& how, std::string_view value, BaseOutString& output,
                         PieceProgress*) {
  const BaseValueKind kind = binaryFormOf(how.type);
  const int precision = std::min<SQLULEN>(how.type.size, INT16_MAX);
  // Two digits to a byte and a half byte for the sign: precision 5 needs 5 / 2 + 1 = 3 bytes.
  const size_t size = kind == kPackedDecimal ? precision / 2 + 1 : baseKindSize(kind);
  if (output.buffer) {
    // Part of a number's bytes would be worthless, so a short buffer is an error and not a cut.
    if (output.bufferLength < static_cast<SQLLEN>(size)) return overflow();
    if (!convertTyped(how, value, {kind, {output.buffer, size}, precision, how.type.scale}))
      return false;
  }
  output.setLength(size);
  return true;
}

// The precision and scale of a SQL_NUMERIC_STRUCT when the application has set none: those of the
// number's own digits, as far as 128 bits hold them. 12.5 gets (3, 1) and 0.005 gets (3, 3); 1200
// gets (2, -2), or (4, 0) where the scale must not be negative. An amount has its column's places,
// with which programs bind it again: 7.70 gets (3, 2).
NumericShape naturalShape(const ResultConverter& how, const BaseDigitRecord& number) {
  // The value is a point followed by the digits, times ten to this power: 12.5 has the digits 125
  // and position 2, 0.005 has the digit 5 and position -2.
  const int point = number.pointPosition;
  // So small that its first digit lies beyond the places 128 bits can hold. The shape is then that
  // of a plain 0.
  if (point <= -kMaxUInt128Digits) return {1, 0};
  // Zeros between the point and the first digit count toward the precision: 0.005 has two of them
  // and one digit, hence 3.
  const int leadingZeros = std::max(-point, 0);
  int digits = std::min<int>(number.digitCount, kMaxUInt128Digits - leadingZeros);
  // The comparison relies on the order of BaseValueKind, with the integers between kBit and
  // kUInt64. Widening the digits up to the point makes the scale 0 for 1200, whose own digits are
  // just 12.
  if (how.context.positiveScale || (how.kind >= kBit && how.kind <= kUInt64)) {
    digits = std::max(digits, point);
  }
  if (isDecimalType(how.type.sqlType))
    digits = std::max(digits, std::min(point + how.type.scale, kMaxUInt128Digits - leadingZeros));
  // The largest count of digits doesn't fit 128 bits for every number, so one place of the
  // fraction may have to go. Whole digits are never dropped here; a number too large is left for
  // the caller to refuse.
  if (digits > point && !scaledMagnitude(number, digits - point)) --digits;
  return {digits + leadingZeros, digits - point};
}

bool convertToNumeric(const ResultConverter& how, std::string_view value, BaseOutString& output,
                      PieceProgress*) {
  BaseDigitRecord number;
  if (!convertTyped(how, value, TargetValue::of(kDigitRecord, number))) return false;
  // Comes before the shape is worked out, as no scale down to 0 could hold such a number.
  if (number.pointPosition > kMaxUInt128Digits) return overflow();
  const NumericShape shape = how.shape ? *how.shape : naturalShape(how, number);
  const auto magnitude = scaledMagnitude(number, shape.scale);
  // The whole part must fit as well as the 128 bits: with shape (5, 2) three whole digits are
  // allowed, so 1234.5, with its point at 4, overflows. A zero has no whole digits, whatever its
  // point position says.
  if (!magnitude || (!isZero(number) && number.pointPosition > shape.precision - shape.scale)) {
    return overflow();
  }
  // Posted after the checks for overflow, so that a refused number doesn't also bring a warning
  // about its fraction.
  if (cutToScale(number, shape.scale)) basePostWarning(SqlState::k01S07);
  // The sign field is 1 for a positive number and 0 for a negative one, hence the negation.
  SQL_NUMERIC_STRUCT numeric{static_cast<SQLCHAR>(shape.precision),
                             static_cast<SQLSCHAR>(shape.scale), !number.negative};
  storeValue(numeric.val, *magnitude);
  return deliverFixed(numeric, output);
}

bool convertToInterval(const ResultConverter& how, std::string_view value, BaseOutString& output,
                       PieceProgress*) {
  const SQLSMALLINT sqlType = how.type.sqlType;
  const int wanted = baseIntervalCode(how.cType);
  // Text of an interval column is in that column's fields and is converted at the end. Any other
  // text is read directly as the interval wanted.
  const int code = isIntervalType(sqlType) ? baseIntervalCode(sqlType) : wanted;
  std::optional<Interval> interval;
  // The text of a decimal or integer column is a number, not a literal, and takes the numeric way
  // below.
  if (how.kind == kChar && !isDecimalType(sqlType) && !isIntegerType(sqlType)) {
    AsciiText text;
    if (!text.read({kChar, value, how.type.encoding}, rulesOf(how))) return false;
    interval = baseParseIntervalText(code, text.view());
  } else if (BaseDigitRecord number; !isSingleFieldInterval(code)) {
    // A plain number can't say which of several fields it counts. `interval` stays empty, and so
    // the routine fails.
    refuse(SqlState::k07006);
  } else if (convertTyped(how, value, TargetValue::of(kDigitRecord, number))) {
    interval = intervalOfNumber(code, number);
  }
  // An HOUR column fetched as minutes was read as hours above; 2 hours become 120 minutes here.
  if (interval && code != wanted) interval = baseConvertInterval(code, *interval, wanted);
  return interval && deliverFixed(*interval, output);
}

// ---- Short cuts ----

bool wantsUtf8(const ResultConverter& how) {
  // The terminator's size is 0 for a C type that isn't text, which rules out those before the
  // encoding is looked at.
  return how.context.terminatorSize(how.cType) &&
         how.context.encodingOf(how.cType) == kCodePageUtf8;
}

template <size_t size>
bool copyFixed(const ResultConverter&, std::string_view value, BaseOutString& output,
               PieceProgress*) {
  // Without a buffer only the length is reported. Nothing else is checked, so this fits only where
  // the source and target kinds are equal.
  if (output.buffer) std::memcpy(output.buffer, value.data(), size);
  output.setLength(size);
  return true;
}

// Reads an integer of a binary kind.
template <class Integer>
struct BinaryInteger {
  static std::optional<Integer> read(std::string_view value) {
    return loadValue<Integer>(value.data());
  }
};

// Reads a double that is a whole number, as are the codes and keys of a data file.
struct WholeDouble {
  static std::optional<int64_t> read(std::string_view value) {
    const double number = loadValue<double>(value.data());
    // Written as a negation so that a NaN fails too. The bound keeps the cast below within the
    // range of int64_t.
    if (!(std::fabs(number) < 0x1p63)) return std::nullopt;
    const auto whole = static_cast<int64_t>(number);
    // Casting back shows whether a fraction was lost: 2.5 becomes 2 and no longer matches, so the
    // general routine takes it.
    return static_cast<double>(whole) == number ? std::optional(whole) : std::nullopt;
  }
};

// Reads a well-formed packed decimal without a fraction, of at most 17 digits after its zeros.
struct PackedInteger {
  static std::optional<int64_t> read(std::string_view value) {
    // 17 digits stay well below the limit of int64_t, so the sum in the loop can't overflow.
    constexpr size_t kMostDigits = 17;
    if (value.empty()) return std::nullopt;
    const platform::PackedDecimal packed(value, platform::PackedDecimal::SignRule::kOnlyMinus);
    // Leading zeros don't count against the limit, so a small number in a wide column still takes
    // the short cut.
    size_t place = packed.firstSignificantPlace();
    if (packed.places() - place > kMostDigits) return std::nullopt;
    int64_t number = 0;
    for (; place < packed.places(); ++place) {
      // A half byte above 9 is no digit. The general routine then decides what becomes of the
      // value.
      if (packed.digit(place) > 9) return std::nullopt;
      number = 10 * number + packed.digit(place);
    }
    return packed.isNegative() ? -number : number;
  }
};

template <class Source, class Target>
bool castInteger(const ResultConverter& how, std::string_view value, BaseOutString& output,
                 PieceProgress* progress) {
  const auto number = Source::read(value);
  // `in_range` compares correctly across signs and widths. With 70000 for an int16_t the test
  // fails, and `convertToFixed` deals with the overflow.
  if (number && std::in_range<Target>(*number)) return deliverFixed(Target(*number), output);
  return convertToFixed(how, value, output, progress);
}

template <class Source>
bool printInteger(const ResultConverter& how, std::string_view value, BaseOutString& output,
                  PieceProgress* progress) {
  if (const auto number = Source::read(value); number && output.buffer && output.bufferLength > 0) {
    // One byte is held back for the terminator. With a buffer of 4, 12345 doesn't fit into the
    // remaining 3, and `formatText` starts again from the beginning of the buffer.
    const auto [end, error] =
        std::to_chars(output.buffer, output.buffer + output.bufferLength - 1, *number);
    if (error == std::errc()) {
      *end = 0;
      output.setLength(end - output.buffer);
      return true;
    }
  }
  return formatText(how, value, output, progress);
}

// For doubles of everyday size, whose shortest digits need no rounding or a simple one.
bool printDouble(const ResultConverter& how, std::string_view value, BaseOutString& output,
                 PieceProgress* progress) {
  const double number = loadValue<double>(value.data()), magnitude = std::fabs(number);
  const auto general = [&] { return formatText(how, value, output, progress); };
  // Zero and NaN fail this test too and go to the general routine, as does a call that only wants
  // the length.
  if (!(magnitude >= 1e-4 && magnitude < 1e14) || !output.buffer) return general();
  char text[32];
  // Leaves a free place in front for the minus sign.
  char* start = text + 1;
  char* end = std::to_chars(start, std::end(text), magnitude, std::chars_format::fixed).ptr;
  start += magnitude < 1;  // ".5" for "0.5"
  // `limit` becomes the place of the first digit too many: leading zeros and the point don't count.
  char* limit = magnitude < 1 ? start + std::strspn(start, ".0") : start + 1;
  // For 1 and above, the extra place added before is that of the point. The sum 0.1 + 0.2 prints
  // as 0.30000000000000004; its digits are cut here and its zeros removed below, which leaves .3.
  if (limit += kDoubleDigits; end > limit) {
    const bool roundsUp = *limit >= '5';
    // A carry, or a 5 at the very end, of which the shortest digits don't tell on which side it
    // lies.
    if (roundsUp && (limit[-1] == '9' || (*limit == '5' && end == limit + 1))) return general();
    // A 9 that would need a carry has already left, so adding one stays within this digit.
    limit[-1] += roundsUp;
    // Cutting can leave zeros at the end, and then a bare point, which the line after the loop
    // takes off. The loop stops at the point, so zeros of the whole part stay.
    for (end = limit; end[-1] == '0';) --end;
    end -= end[-1] == '.';
  }
  if (number < 0) *--start = '-';
  // Equal isn't enough, as the terminator needs a place too.
  if (end - start >= output.bufferLength) return general();
  *std::copy(start, end, output.buffer) = 0;
  output.setLength(end - start);
  return true;
}

// For an exact digit record without spare zeros, whose fraction is within the column's scale.
bool printDecimal(const ResultConverter& how, std::string_view value, BaseOutString& output,
                  PieceProgress* progress) {
  const auto general = [&] { return formatText(how, value, output, progress); };
  const auto number = loadValue<BaseDigitRecord>(value.data());
  const int count = number.digitCount, point = number.pointPosition,
            scale = filledPlaces(number, static_cast<int>(how.type.size), how.type.scale);
  // The count is checked here before the loop below uses it to index the digits.
  if (count < 1 || count > BaseDigitRecord::kCapacity || number.approximate || isZero(number) ||
      count - point > scale) {
    return general();
  }
  // The sign, the whole digits, then the point with its places: -12.5 with two places takes 1 + 2
  // + 3 = 6, as -12.50. No zero stands before the point, so 0.05 takes 3.
  const int length = (number.negative != 0) + std::max(point, 0) + (scale > 0 ? 1 + scale : 0);
  if (!output.buffer || length >= output.bufferLength || length > int{kMaxFormattedText})
    return general();
  char* next = output.buffer;
  if (number.negative) *next++ = '-';
  // With the point at -1 and two places, as for 0.05, `place` runs from -1 to 0: first the point
  // and a filling 0, then the digit 5. Places past the last digit become zeros as well.
  for (int place = std::min(point, 0); place < point + scale; ++place) {
    const char digit = place >= 0 && place < count ? number.digits[place] : '0';
    // Leaves with the buffer partly written, which does no harm as `formatText` writes from its
    // start.
    if (!platform::isDigit(digit)) return general();
    if (place == point) *next++ = '.';
    *next++ = digit;
  }
  *next = 0;
  output.setLength(length);
  return true;
}

template <class Source>
Routine* integerShortCut(const ResultConverter& how, BaseValueKind wanted) {
  // Kinds not listed here, such as the unsigned ones, have no short cut and get the general
  // routine.
  switch (wanted) {
    case kSInt16: return castInteger<Source, int16_t>;
    case kSInt32: return castInteger<Source, int32_t>;
    case kSInt64: return castInteger<Source, int64_t>;
    case kChar: return wantsUtf8(how) ? printInteger<Source> : nullptr;
    default: return nullptr;
  }
}

Routine* chooseShortCut(const ResultConverter& how) {
  const SQLSMALLINT sqlType = how.type.sqlType;
  const BaseValueKind wanted = baseCTypeKind(how.cType, how.type.isUnsigned);
  // A GUID is left to `convertToFixed`, which looks at the buffer's length, as `copyFixed`
  // doesn't.
  if (wanted == how.kind && wanted != kBit && wanted != kGuid) {
    // A size without a case falls through to the choices below.
    switch (baseKindSize(wanted)) {
      case 1: return copyFixed<1>;
      case 2: return copyFixed<2>;
      case 4: return copyFixed<4>;
      case 6: return copyFixed<6>;
      case 8: return copyFixed<8>;
      case 16: return copyFixed<16>;
    }
  }
  // A REAL held as a double isn't taken, since its text has a tighter limit of digits, which
  // `formatText` applies.
  if (how.kind == kDouble && (sqlType == SQL_DOUBLE || sqlType == SQL_FLOAT)) {
    return wantsUtf8(how) ? printDouble : integerShortCut<WholeDouble>(how, wanted);
  }
  // A column of another type, such as a date, may be held as an integer too, but that isn't the
  // number the application should get.
  if (!isIntegerType(sqlType) && !isDecimalType(sqlType)) return nullptr;
  switch (how.kind) {
    case kSInt16: return integerShortCut<BinaryInteger<int16_t>>(how, wanted);
    case kSInt32: return integerShortCut<BinaryInteger<int32_t>>(how, wanted);
    case kSInt64: return integerShortCut<BinaryInteger<int64_t>>(how, wanted);
    case kPackedDecimal:
      // PackedInteger ignores the scale, so it would misread a column with decimal places.
      return how.type.scale == 0 ? integerShortCut<PackedInteger>(how, wanted) : nullptr;
    case kDigitRecord:
      return wantsUtf8(how) && how.type.scale >= 0 && !how.context.trimFractionZeros ? printDecimal
                                                                                     : nullptr;
    default: return nullptr;
  }
}

Routine* chooseTextRoutine(const ResultConverter& how) {
  const SQLSMALLINT sqlType = how.type.sqlType;
  // Bytes held for a column that isn't of characters are shown as hexadecimal digits too.
  if (isBinaryType(sqlType) || (how.kind == kBinary && !isCharacterType(sqlType))) {
    return writeHexadecimal;
  }
  // A number held as text still goes through `formatText`, so that the column's scale and the
  // limits on digits apply to it.
  const bool isNumber = sqlType == SQL_BIT || isIntegerType(sqlType) || isDecimalType(sqlType) ||
                        isApproximateType(sqlType);
  if (isNumber || (how.kind != kChar && how.kind != kBinary)) return formatText;
  const CodePage encoding = how.context.encodingOf(how.cType);
  // Only text whose encoding already matches can be copied byte by byte.
  if (encoding != how.type.encoding) return transcodeText;
  return kvIsUtf16(encoding) ? copyBytes<2> : copyBytes<1>;
}

Routine* chooseRoutine(const ResultConverter& how) {
  if (Routine* shortCut = chooseShortCut(how)) return shortCut;
  switch (how.cType) {
    case SQL_C_CHAR:
    case SQL_C_WCHAR: return chooseTextRoutine(how);
    case SQL_C_NUMERIC: return convertToNumeric;
    case SQL_C_BINARY: {
      if (isWideCharacterType(how.type.sqlType) && !kvIsUtf16(how.type.encoding))
        return copyWideText;
      const BaseValueKind form = binaryFormOf(how.type);
      // Text, binary data and GUIDs go out as their bytes without a terminator. Other types have a
      // form in memory of a fixed size.
      return form == kChar || form == kBinary || form == kGuid ? copyBytes<0> : convertToBinaryForm;
    }
    default: return isIntervalType(how.cType) ? convertToInterval : convertToFixed;
  }
}

}  // namespace

ResultConverter::ResultConverter(const ConversionContext& context, const SqlTypeDescription& type,
                                 BaseValueKind kind, SQLSMALLINT cType,
                                 std::optional<NumericShape> shape)
    : fixedSize(baseKindSize(kind)),
      context(context),
      type(type),
      kind(kind),
      cType(cType),
      shape(shape) {
  // Has to come before the choice of the routine, which compares this encoding with the
  // application's.
  if (type.encoding == 0) this->type.encoding = kCodePageUtf8;
  // Comes last, because the choice reads the other members.
  routine = chooseRoutine(*this);
}

// Changes only the diagnostics from `first` on, so a caller takes the list's size before a
// conversion and passes it afterwards. If nothing was posted in between, the loop doesn't run.
void baseTagDiagnostics(KvErrorList& list, size_t first, MessageId tag, int number) {
  for (; first < list.size(); ++first) list.at(first)->appendMessage(tag).addParam(number);
}

}  // namespace odbc
