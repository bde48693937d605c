// The type rules as tables. Types fall into a few families, and a conversion is allowed when the
// family of one side is in the set that the family of the other side names.
#include "odbc/framework/conversion/type_rules.h"

#include <limits>

#include "odbc/base/errors.h"

namespace odbc {
namespace {

using enum BaseValueKind;

// Each family is one bit, so a set of families is an unsigned number and membership is a bitwise
// AND. kNoFamily has no bit and therefore matches no set, not even its own.
enum Family : unsigned {
  kNoFamily = 0,
  kExact = 1 << 0,
  kInexact = 1 << 1,  // floating-point numbers and the bit, which never meet an interval
  kDates = 1 << 2,
  kTimes = 1 << 3,
  kTimestamps = 1 << 4,
  kGuids = 1 << 5,
  kYearOrMonth = 1 << 6,
  kYearToMonth = 1 << 7,
  kOneDayTimeField = 1 << 8,
  kDayTimeFields = 1 << 9,
};

// The families that a family converts to and from: the relation is the same in both directions.
unsigned partnersOf(Family family) {
  // Each pair is written twice, once in the case of either side, so a change to one case needs the
  // same change in its partner's. Exact numbers meet only intervals of a single field: an integer
  // can become a number of days, but not days to seconds. A date and a time never meet directly,
  // only through timestamps.
  switch (family) {
    case kExact: return kExact | kInexact | kYearOrMonth | kOneDayTimeField;
    case kInexact: return kExact | kInexact;
    case kDates:
    case kTimes: return family | kTimestamps;
    case kTimestamps: return kDates | kTimes | kTimestamps;
    case kYearOrMonth: return kExact | kYearOrMonth | kYearToMonth;
    case kYearToMonth: return kYearOrMonth | kYearToMonth;
    case kOneDayTimeField: return kExact | kOneDayTimeField | kDayTimeFields;
    case kDayTimeFields: return kOneDayTimeField | kDayTimeFields;
    default: return family;
  }
}

Family familyOfKind(BaseValueKind kind) {
  // The bit and the floating-point kinds are taken out first, wherever they stand in the
  // enumeration. The range test after it depends on the order of BaseValueKind, so a kind inserted
  // between kSInt8 and kDigitRecord becomes an exact number.
  if (kind == kBit || kind == kFloat || kind == kDouble) return kInexact;
  if (kind >= kSInt8 && kind <= kDigitRecord) return kExact;
  switch (kind) {
    case kDate: return kDates;
    case kTime: return kTimes;
    case kTimestamp: return kTimestamps;
    case kGuid: return kGuids;
    default: return kNoFamily;
  }
}

Family familyOf(SQLSMALLINT type, BaseValueKind kind) {
  // Intervals are sorted by their code, since their kind does not tell them apart.
  // SQL_INTERVAL_MONTH, 102, has code 2 and is kYearOrMonth; 106 has code 6 and is
  // kOneDayTimeField; 107 has code 7 and is kYearToMonth; the later ones are kDayTimeFields.
  const int code = baseIntervalCode(type);
  if (code == 0) return familyOfKind(kind);
  if (code <= SQL_CODE_MONTH) return kYearOrMonth;
  if (code <= SQL_CODE_SECOND) return kOneDayTimeField;
  return code == SQL_CODE_YEAR_TO_MONTH ? kYearToMonth : kDayTimeFields;
}

bool areCompatible(SQLSMALLINT sqlType, SQLSMALLINT cType) {
  // Character columns go to every C type, and every SQL type goes to text, binary data and the
  // default type, so these are settled before the families are asked.
  if (isCharacterType(sqlType) || cType == SQL_C_CHAR || cType == SQL_C_WCHAR ||
      cType == SQL_C_BINARY || cType == SQL_C_DEFAULT) {
    return true;
  }
  // For SQL_DOUBLE and SQL_INTERVAL_DAY the set is kExact and kInexact, the other family is
  // kOneDayTimeField, and the AND gives 0: not allowed.
  return partnersOf(familyOf(sqlType, baseTransferKind(sqlType, false))) &
         familyOf(cType, baseCTypeKind(cType, false));
}

bool refuse(MessageId id, int number, SQLSMALLINT from, SQLSMALLINT to) {
  // The types are posted in the direction of the data, so a column passes its SQL type first and a
  // parameter its C type. The constant false lets callers put this behind `||`.
  basePostError(SqlState::k07006, id).addParam(number).addParam(from).addParam(to);
  return false;
}

// The SQL types with rules of their own.
constexpr int kGiven = -1;
// kGiven in a size means that the caller's value is passed through. It is negative because 0 is a
// rule of its own, as in the decimal digits of the integers.
struct SqlTypeRules {
  SQLSMALLINT sqlType;
  SQLSMALLINT defaultCType;
  int columnSize, octetLength, decimalDigits;
};
constexpr SqlTypeRules kSqlTypes[] = {
    {SQL_GUID, SQL_C_GUID, 16, 38, 0},
    {SQL_BIT, SQL_C_BIT, 1, 1, 0},
    {SQL_TINYINT, SQL_C_TINYINT, 3, 1, 0},
    {SQL_SMALLINT, SQL_C_SHORT, 5, 2, 0},
    {SQL_INTEGER, SQL_C_LONG, 10, 4, 0},
    {SQL_BIGINT, SQL_C_SBIGINT, 19, 20, 0},
    {SQL_REAL, SQL_C_FLOAT, 7, 4, kNotApplicable},
    {SQL_FLOAT, SQL_C_DOUBLE, 15, 8, kNotApplicable},
    {SQL_DOUBLE, SQL_C_DOUBLE, 15, 8, kNotApplicable},
    {SQL_TYPE_DATE, SQL_C_TYPE_DATE, 10, 6, kNotApplicable},
    {SQL_TYPE_TIME, SQL_C_TYPE_TIME, kGiven, 6, kGiven},
    {SQL_TYPE_TIMESTAMP, SQL_C_TYPE_TIMESTAMP, kGiven, 16, kGiven},
};

SqlTypeRules rulesOf(SQLSMALLINT sqlType) {
  for (const SqlTypeRules& rules : kSqlTypes) {
    if (rules.sqlType == sqlType) return rules;
  }
  // The interval codes are the same for SQL and C, so an interval is its own default C type.
  if (isIntervalType(sqlType)) {
    return {sqlType, sqlType, kGiven, sizeof(SQL_INTERVAL_STRUCT), kGiven};
  }
  const SQLSMALLINT cType = isBinaryType(sqlType) ? SQL_C_BINARY : SQL_C_CHAR;
  // Whatever is in neither the table nor the intervals ends here: text, binary data, decimals and
  // unknown codes. Decimals thus default to SQL_C_CHAR and keep the given size and scale.
  return {sqlType, cType, kGiven, kGiven, isLengthFieldType(sqlType) ? kNotApplicable : kGiven};
}

SQLLEN fixedOr(int fixed, SQLLEN given) { return fixed == kGiven ? given : fixed; }

}  // namespace

SQLSMALLINT baseDefaultCType(SQLSMALLINT sqlType, bool narrowForWide) {
  // With `narrowForWide` a wide type falls through to rulesOf, which has no row for it and answers
  // SQL_C_CHAR.
  return isWideCharacterType(sqlType) && !narrowForWide ? SQL_C_WCHAR
                                                        : rulesOf(sqlType).defaultCType;
}

size_t baseCTypeSize(SQLSMALLINT cType) {
  // These two are answered before the kind is asked: SQL_C_NUMERIC has the kind kDigitRecord,
  // whose record is not the ODBC structure, and intervals have only kBinary.
  if (cType == SQL_C_NUMERIC) return sizeof(SQL_NUMERIC_STRUCT);
  if (isIntervalType(cType)) return sizeof(SQL_INTERVAL_STRUCT);
  return baseKindSize(baseCTypeKind(cType, false));
}

BaseValueKind baseCTypeKind(SQLSMALLINT cType, bool isUnsigned) {
  switch (cType) {
    case SQL_C_CHAR:
    case SQL_C_WCHAR: return kChar;
    case SQL_C_BIT: return kBit;
    case SQL_C_TINYINT: return isUnsigned ? kUInt8 : kSInt8;
    case SQL_C_STINYINT: return kSInt8;
    case SQL_C_UTINYINT: return kUInt8;
    case SQL_C_SHORT: return isUnsigned ? kUInt16 : kSInt16;
    case SQL_C_SSHORT: return kSInt16;
    case SQL_C_USHORT: return kUInt16;
    case SQL_C_LONG: return isUnsigned ? kUInt32 : kSInt32;
    case SQL_C_SLONG: return kSInt32;
    case SQL_C_ULONG: return kUInt32;
    case SQL_C_SBIGINT: return kSInt64;
    case SQL_C_UBIGINT: return kUInt64;
    case SQL_C_NUMERIC: return kDigitRecord;
    case SQL_C_FLOAT: return kFloat;
    case SQL_C_DOUBLE: return kDouble;
    case SQL_C_TYPE_DATE: return kDate;
    case SQL_C_TYPE_TIME: return kTime;
    case SQL_C_TYPE_TIMESTAMP: return kTimestamp;
    case SQL_C_GUID: return kGuid;
    default: return kBinary;
  }
}

BaseValueKind baseTransferKind(SQLSMALLINT sqlType, bool isUnsigned) {
  // The first three answers differ from what the default C type would give: kChar for decimals,
  // kBinary for intervals, and kSInt64 for a bigint, because SQL_C_SBIGINT ignores the flag.
  if (isDecimalType(sqlType)) return kDigitRecord;
  if (isIntervalType(sqlType)) return kChar;
  if (sqlType == SQL_BIGINT && isUnsigned) return kUInt64;
  return baseCTypeKind(rulesOf(sqlType).defaultCType, isUnsigned);
}

bool baseCanConvert(int column, SQLSMALLINT sqlType, SQLSMALLINT cType) {
  // SQL_ARD_TYPE names no type itself but refers to the row descriptor, so there is nothing to
  // compare here.
  return cType == SQL_ARD_TYPE || areCompatible(sqlType, cType) ||
         refuse(message::kColumnNotConvertible, column, sqlType, cType);
}

bool baseCanConvertParameter(int parameter, SQLSMALLINT cType, SQLSMALLINT sqlType) {
  return areCompatible(sqlType, cType) ||
         refuse(message::kParameterNotConvertible, parameter, cType, sqlType);
}

SQLLEN baseColumnSize(SQLSMALLINT sqlType, SQLLEN given, BigintSize bigint, bool binaryPrecision) {
  constexpr int kUnsignedBigintDigits = 20;
  // Only kSigned reaches the table, with 19 digits. The largest unsigned value,
  // 18446744073709551615, has 20.
  if (sqlType == SQL_BIGINT && bigint == BigintSize::kGiven) return given;
  if (sqlType == SQL_BIGINT && bigint == BigintSize::kUnsigned) return kUnsignedBigintDigits;
  // In binary precision SQL_REAL reports 24 bits and the two double types 53, in place of the
  // table's 7 and 15 digits.
  if (binaryPrecision && isApproximateType(sqlType))
    return sqlType == SQL_REAL ? std::numeric_limits<float>::digits
                               : std::numeric_limits<double>::digits;
  return fixedOr(rulesOf(sqlType).columnSize, given);
}

SQLLEN baseOctetLength(SQLSMALLINT sqlType, SQLLEN columnSize, SQLSMALLINT decimalDigits,
                       SQLLEN given) {
  if (isLengthFieldType(sqlType)) return columnSize;
  // DECIMAL(10,2) gives 12 and a scale of 0 gives 11. A scale of -3 gives 10 + 1 + 3 = 14. A
  // length other than 0 is kept.
  if (isDecimalType(sqlType) && given == 0) {
    // As a text: the digits, a sign, and either the zeros of a negative scale or a point.
    return decimalDigits < 1 ? columnSize + 1 - decimalDigits : columnSize + 2;
  }
  return fixedOr(rulesOf(sqlType).octetLength, given);
}

SQLSMALLINT baseDecimalDigits(SQLSMALLINT sqlType, SQLSMALLINT given) {
  return fixedOr(rulesOf(sqlType).decimalDigits, given);
}

SQLSMALLINT baseNumPrecRadix(SQLSMALLINT sqlType, SQLSMALLINT given, bool binaryPrecision) {
  // The radix says how to read baseColumnSize, so both need the same `binaryPrecision`: 53 goes
  // with 2, and 15 with 10.
  if (isApproximateType(sqlType)) return binaryPrecision ? 2 : 10;
  if (sqlType == SQL_BIT || isIntegerType(sqlType) || isDecimalType(sqlType)) return 10;
  // Intervals are not among the date and time types here, so they keep the given radix, as unknown
  // types do.
  const bool hasNone = sqlType == SQL_GUID || isLengthFieldType(sqlType) || isDateTimeType(sqlType);
  return hasNone ? kNotApplicable : given;
}

}  // namespace odbc
