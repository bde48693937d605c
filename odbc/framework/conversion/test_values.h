// Values for the conversion tests: made from literals, and shown as text without the code under
// test.
#pragma once

#include <cstdio>
#include <string>

#include "odbc/base/test_support.h"
#include "odbc/framework/conversion/parameters.h"
#include "odbc/framework/conversion/results.h"

namespace odbc {

// The numbers are the thirteen intervals.
// clang-format off
inline constexpr SQLSMALLINT kAllSqlTypes[] = {
    SQL_CHAR, SQL_VARCHAR, SQL_LONGVARCHAR, SQL_WCHAR, SQL_WVARCHAR, SQL_WLONGVARCHAR, SQL_BINARY,
    SQL_VARBINARY, SQL_LONGVARBINARY, SQL_BIT, SQL_TINYINT, SQL_SMALLINT, SQL_INTEGER, SQL_BIGINT,
    SQL_NUMERIC, SQL_DECIMAL, SQL_REAL, SQL_FLOAT, SQL_DOUBLE, SQL_TYPE_DATE, SQL_TYPE_TIME,
    SQL_TYPE_TIMESTAMP, SQL_GUID, 101, 102, 103, 104, 105, 106, 107, 108, 109, 110, 111, 112, 113};
// SQL_C_TINYINT, SQL_C_SHORT and SQL_C_LONG stand beside their signed and unsigned forms because
// baseCTypeKind lets a flag settle the sign of the plain codes alone.
inline constexpr SQLSMALLINT kAllCTypes[] = {
    SQL_C_CHAR, SQL_C_WCHAR, SQL_C_BINARY, SQL_C_BIT, SQL_C_TINYINT, SQL_C_STINYINT, SQL_C_UTINYINT,
    SQL_C_SHORT, SQL_C_SSHORT, SQL_C_USHORT, SQL_C_LONG, SQL_C_SLONG, SQL_C_ULONG, SQL_C_SBIGINT,
    SQL_C_UBIGINT, SQL_C_FLOAT, SQL_C_DOUBLE, SQL_C_NUMERIC, SQL_C_TYPE_DATE, SQL_C_TYPE_TIME,
    SQL_C_TYPE_TIMESTAMP, SQL_C_GUID, 101, 102, 103, 104, 105, 106, 107, 108, 109, 110, 111, 112,
    113};
// clang-format on

template <class T>
std::string raw(const T& value) {
  // The explicit length keeps zero bytes, which a string made from a pointer alone would stop at.
  // A uint16_t gives two bytes, in the machine's order; the padding of a struct comes along too.
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
inline std::string wide(std::u16string_view text) {
  // The size is in bytes, so u"ab" gives four, and no terminator is added.
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

template <class... Values>
std::string printed(const char* format, Values... values) {
  // A result may have at most 199 characters, since the return value of snprintf, which counts the
  // whole text without its terminator, becomes the length of the string.
  char text[200];
  return {text, static_cast<size_t>(snprintf(text, sizeof text, format, values...))};
}

inline std::string hexadecimal(std::string_view bytes) {
  std::string text;
  // The byte has to be unsigned: a negative char would be sign-extended to an int and 0xFF would
  // print as FFFFFFFF. As it is, the bytes 0A FF give "0AFF".
  for (const unsigned char byte : bytes) text += printed("%02X", byte);
  return text;
}

inline std::string shown(BaseValueKind kind, std::string_view bytes) {
  using enum BaseValueKind;
  const char* at = bytes.data();
  // Dates and times begin with three 16-bit fields, so field(2) reads at byte 4.
  const auto field = [at](int index) { return loadValue<uint16_t>(at + 2 * index); };
  switch (kind) {
    case kChar: return std::string(bytes);
    case kBit:
    case kUInt8: return std::to_string(loadValue<uint8_t>(at));
    case kSInt8: return std::to_string(loadValue<int8_t>(at));
    case kSInt16: return std::to_string(loadValue<int16_t>(at));
    case kUInt16: return std::to_string(loadValue<uint16_t>(at));
    case kSInt32: return std::to_string(loadValue<int32_t>(at));
    case kUInt32: return std::to_string(loadValue<uint32_t>(at));
    case kSInt64: return std::to_string(loadValue<int64_t>(at));
    case kUInt64: return std::to_string(loadValue<uint64_t>(at));
    case kFloat: return printed("%.7g", loadValue<float>(at));
    case kDouble: return printed("%.16g", loadValue<double>(at));
    case kDate:
    case kTime: return printed("%d,%d,%d", field(0), field(1), field(2));
    case kTimeWithFraction:
      // The three fields take bytes 0 to 5. The 32-bit fraction starts at its own alignment, byte
      // 8.
      return shown(kTime, bytes) + printed(",%u", loadValue<uint32_t>(at + 8));
    case kTimestamp:
      // The date fills bytes 0 to 5, the time 6 to 11 and the fraction starts at 12. The substring
      // moves the start, so that the kTime case finds its fields at index 0 again.
      return shown(kDate, bytes) + "," + shown(kTime, bytes.substr(6)) +
             printed(",%u", loadValue<uint32_t>(at + 12));
    case kDigitRecord: {
      const auto number = loadValue<BaseDigitRecord>(at);
      // The precision limits the output to digitCount characters, so the digits need no
      // terminator. The point stands before the first digit: 12345 with pointPosition 3 shows as
      // ".12345e3", which is 123.45.
      return printed("%s.%.*se%d", number.negative ? "-" : "", number.digitCount, number.digits,
                     number.pointPosition);
    }
    default: return hexadecimal(bytes);
  }
}

}  // namespace odbc
