// Numbers to and from text, and packed decimals. Nothing here depends on a locale or takes an error
// stack: the result is a ConversionResult.
//
// A packed decimal (BCD) is a precision byte, a signed scale byte, and precision / 2 + 1 bytes of
// digits, two a byte, whose last nibble is the sign (0xC plus, 0xD minus): -12.5 is 03 01 12 5D.
#pragma once

#include "svclayer/runtime/api.h"

namespace svclayer {

// Shared with date_text.h.
enum ConversionResult : uint32_t {
  kConverted = 0,
  kBadDay = 2,
  kBadMonth = 3,
  kBadYear = 4,
  kBadWeekday = 5,
  kBadSecond = 6,
  kBadMinute = 7,
  kBadHour = 8,
  kBadClockHour = 9,
  kBadFraction = 10,
  kBadFractionDigits = 11,
  kFieldRepeated = 12,
  kOutputFull = 13,
  kTextTooShort = 14,
  kTextLeftOver = 15,
  kFractionCut = 16,  // a success with loss
  kTextMismatch = 17,
  kNoMemoryToConvert = 18,
  kTextTooLong = 19,
  kNumberOverflow = 20,
  kNotANumber = 21,
  kNumberUnderflow = 22,
  kBeforeFirstEra = 23,
  kNoEraNames = 24,
  kNoFirstYearWord = 25,
};

enum NumberOption : uint32_t {
  kSkipLeadingBlanks = 0x001,
  kSkipTrailingBlanks = 0x002,
  kAllowFraction = 0x004,
  kAllowExponent = 0x008,
  kTabIsBlank = 0x010,
  kLineFeedIsBlank = 0x020,
  kAllowExponentD = 0x040,
  kUnchecked = 0x100,
};

constexpr size_t bcdSize(uint8_t precision) { return precision / 2 + 3; }
inline constexpr size_t kMaxBcdSize = bcdSize(255);
// With its terminator: a sign, 255 digits and 128 zeros.
inline constexpr size_t kMaxBcdTextSize = 1 + 255 + 128 + 1;

}  // namespace svclayer

SVCLAYER_API uint32_t CONV_Trim(char* text, uint8_t options);
SVCLAYER_API uint32_t CONV_RTrimLength(const char* text, uint32_t length);
// The bytes of the first characters; the last one counted may end beyond the byte limit.
SVCLAYER_API uint32_t CONV_UTF8PrefixBytes(const char* text, uint32_t byteLimit,
                                           uint32_t characterLimit);

SVCLAYER_API uint32_t CONV_IsNumber(const char* text, uint32_t options, char decimalCharacter);
SVCLAYER_API uint32_t CONV_StringToInt32(int32_t* value, const char* text, uint32_t options,
                                         char decimalCharacter);
SVCLAYER_API uint32_t CONV_StringToDouble(double* value, const char* text, uint32_t options,
                                          char decimalCharacter);
SVCLAYER_API uint32_t CONV_FloatFromDouble(float* target, double value);
SVCLAYER_API uint32_t CONV_Int16FromInt32(int16_t* target, int32_t value);
SVCLAYER_API uint32_t CONV_Int8FromInt32(int8_t* target, int32_t value);

// At most 127 significant digits; trailing zeros go into the scale. The targets have no size: see
// kMaxBcdSize and kMaxBcdTextSize.
SVCLAYER_API uint32_t CONV_StringToCVPBCD(uint8_t* bcd, const char* text);
SVCLAYER_API uint32_t CONV_CVPBCDToString(char* text, const uint8_t* bcd);

// Packed digits and sign without the two header bytes. An even number of digits gets one more zero
// as a fraction digit: 12 is 12 0C, with 3 digits of which 1 is a fraction digit.
SVCLAYER_API uint32_t CONV_StringToPacked(uint8_t* packed, const char* text, uint32_t capacity,
                                          int16_t* digits, int16_t* fractionDigits);
SVCLAYER_API uint32_t CONV_DoubleToPacked(uint8_t* packed, double value, uint32_t capacity,
                                          int16_t* digits, int16_t* fractionDigits);
SVCLAYER_API uint32_t CONV_Int32ToPacked(uint8_t* packed, int32_t value, uint32_t capacity,
                                         int16_t* digits, int16_t* fractionDigits);

SVCLAYER_API uint32_t CONV_WCharToUTF8(char16_t unit, char* bytes, uint32_t capacity,
                                       uint32_t* needed);
SVCLAYER_API uint32_t CONV_WCharToUTF8_BytesNeeded(char16_t unit);
// Stops at a zero unit or at the limit, and writes no terminator.
SVCLAYER_API uint32_t CONV_WChar16StrToUTF8(const char16_t* text, uint32_t unitLimit, char* bytes,
                                            uint32_t capacity, uint32_t* written);
