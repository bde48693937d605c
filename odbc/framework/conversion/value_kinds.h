// The forms in which values travel between the framework and a driver, and what a conversion has to
// know about the value's type and about the connection. Values may lie at any address.
#pragma once

#include <cstddef>
#include <cstdint>

#include "odbc/base/char_conv.h"
#include "odbc/framework/odbc_api.h"

namespace odbc {

enum class BaseValueKind : uint8_t {
  kBinary = 0,
  kChar = 1,  // text in the type's encoding; its length counts bytes
  kBit = 2,
  kSInt8 = 3,
  kUInt8 = 4,
  kSInt16 = 5,
  kUInt16 = 6,
  kSInt32 = 7,
  kUInt32 = 8,
  kSInt64 = 9,
  kUInt64 = 10,
  // Two digits a byte, the high half first; the last half is the sign, 12 for plus and 13 for
  // minus. The type's scale places the point.
  kPackedDecimal = 11,
  kDigitRecord = 12,
  kFloat = 13,
  kDouble = 14,
  kDate = 15,       // SQL_DATE_STRUCT
  kTime = 16,       // SQL_TIME_STRUCT
  kTimestamp = 17,  // SQL_TIMESTAMP_STRUCT
  kGuid = 20,       // SQLGUID
  kTimeWithFraction = 25,
};

// An exact decimal number: 0.d1d2...dn times ten to the pointPosition. Zero is "0" with position 1.
struct BaseDigitRecord {
  static constexpr int kCapacity = 80;

  int16_t pointPosition;
  uint16_t digitCount;
  uint16_t negative;
  uint16_t approximate;    // it came from a floating-point value or from text with an exponent
  char digits[kCapacity];  // '0' to '9', without leading zeros
};

struct BaseTimeWithFraction {
  uint16_t hour, minute, second;
  uint32_t fraction;  // nanoseconds
};

// The bytes of a value of this kind; 0 where that depends on the value.
constexpr size_t baseKindSize(BaseValueKind kind) {
  using enum BaseValueKind;
  switch (kind) {
    case kBit:
    case kSInt8:
    case kUInt8: return 1;
    case kSInt16:
    case kUInt16: return 2;
    case kSInt32:
    case kUInt32:
    case kFloat: return 4;
    case kSInt64:
    case kUInt64:
    case kDouble: return 8;
    case kDate:
    case kTime: return 6;
    case kTimestamp:
    case kGuid: return 16;
    case kTimeWithFraction: return sizeof(BaseTimeWithFraction);
    case kDigitRecord: return sizeof(BaseDigitRecord);
    default: return 0;
  }
}

// The SQL side of a conversion: a column or parameter as its implementation record describes it.
struct SqlTypeDescription {
  SQLSMALLINT sqlType = 0;
  SQLULEN size = 0;  // the length of character and binary types, else the precision
  SQLSMALLINT scale = 0;
  bool isUnsigned = false;  // also decides the sign of SQL_C_TINYINT, SQL_C_SHORT and SQL_C_LONG
  CodePage encoding = kCodePageUtf8;  // of the driver's text; 0 reads as UTF-8
};

// What a conversion needs of the connection.
struct ConversionContext {
  bool odbc2 = false;                        // the application declared ODBC 2 behaviour
  CodePage narrowEncoding = kCodePageUtf8;   // of SQL_C_CHAR
  CodePage wideEncoding = kCodePageUtf16Le;  // of SQL_C_WCHAR
  bool trimFractionZeros = false;            // WORKAROUNDS bit 0x10000
  bool positiveScale = false;                // USEPOSITIVESCALE
  KvIcuCache* converters = nullptr;          // used only for code pages other than UTF-8 and UTF-16
  bool refusesLoss = false;                  // of a parameter's value, for ODBC 2 too

  CodePage encodingOf(SQLSMALLINT cType) const {
    return cType == SQL_C_WCHAR ? wideEncoding : narrowEncoding;
  }
  // The bytes of the terminator that ends a value of this C type.
  int terminatorSize(SQLSMALLINT cType) const {
    if (cType != SQL_C_CHAR && cType != SQL_C_WCHAR) return 0;
    return kvIsUtf16(encodingOf(cType)) ? 2 : 1;
  }
};

}  // namespace odbc
