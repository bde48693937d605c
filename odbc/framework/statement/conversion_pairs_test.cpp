// Every pair of an SQL type and a C type, as a parameter and as a result, through the test driver.
#include "odbc/framework/conversion/test_values.h"
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

using namespace odbc;

// The number one, or a date, time or GUID, in a C type of fixed size.
std::string fixedSample(SQLSMALLINT cType) {
  if (const int code = baseIntervalCode(cType)) {
    constexpr int kLeadingField[] = {0, 0, 1, 0, 1, 2, 3, 0, 0, 0, 0, 1, 1, 2};
    std::string interval = raw(code) + std::string(24, '\0');
    interval[8 + 4 * kLeadingField[code]] = 1;
    return interval;
  }
  switch (cType) {
    case SQL_C_FLOAT: return raw(1.0f);
    case SQL_C_DOUBLE: return raw(1.0);
    case SQL_C_NUMERIC: return raw(SQL_NUMERIC_STRUCT{1, 0, 1, {1}});
    case SQL_C_TYPE_DATE: return raw(SQL_DATE_STRUCT{2002, 5, 15});
    case SQL_C_TYPE_TIME: return raw(SQL_TIME_STRUCT{});
    case SQL_C_TYPE_TIMESTAMP: return raw(SQL_TIMESTAMP_STRUCT{2002, 5, 15});
    default: return raw<__int128>(1).substr(0, baseCTypeSize(cType));
  }
}

// A value in the C type that suits the SQL type.
std::string sample(SQLSMALLINT cType, SQLSMALLINT sqlType) {
  if (baseCTypeSize(cType)) return fixedSample(cType);
  if (cType == SQL_C_BINARY) {
    const SQLSMALLINT own = baseDefaultCType(sqlType, false);
    if (isDecimalType(sqlType)) return std::string(9, '\0') + "\x1C";
    return baseCTypeSize(own) && !isIntervalType(own) ? fixedSample(own) : "'1'";
  }
  const std::string text = sqlType == SQL_GUID       ? "{00000001-0000-0000-0000-000000000000}"
                           : isDateTimeType(sqlType) ? "2002-05-15 00:00:00"
                           : isIntervalType(sqlType) ? "'1'"
                                                     : "01";
  return cType == SQL_C_CHAR ? text : wide(platform::toUtf16(text));
}

// Selects the sample as a parameter of the SQL type, and answers the outcome.
std::string select(Statement& query, SQLSMALLINT cType, SQLSMALLINT sqlType) {
  std::string value = sample(cType, sqlType);
  SQLLEN length = value.size();
  const SQLULEN size = isLengthFieldType(sqlType) ? 99 : sqlType == SQL_GUID ? 16 : 19;
  query.close();
  const SQLRETURN bound = SQLBindParameter(query, 1, SQL_PARAM_INPUT, cType, sqlType, size, 0,
                                           value.data(), length, &length);
  return bound == SQL_SUCCESS ? query.run("SELECT ?") : query(bound);
}

TEST(ConversionPairs, EachConvertsOrIsRefused) {
  Connection connection;
  Statement query(connection);
  for (const SQLSMALLINT sqlType : kAllSqlTypes) {
    for (const SQLSMALLINT cType : kAllCTypes) {
      SCOPED_TRACE(testing::Message() << "SQL type " << sqlType << ", C type " << cType);
      const bool allowed = baseCanConvert(1, sqlType, cType);
      // Between intervals, one of a finer unit is lost in a coarser one.
      const bool mayLose = isIntervalType(sqlType) && isIntervalType(cType);
      const auto expected =
          testing::AnyOf(allowed ? "ok" : "error 07006", allowed && mayLose ? "info 01S07" : "");
      EXPECT_THAT(select(query, cType, sqlType), expected);

      ASSERT_EQ(select(query, isCharacterType(sqlType) ? cType : baseDefaultCType(sqlType, false),
                       sqlType),
                "ok");
      ASSERT_EQ(query.fetch(), "ok");
      char buffer[200];
      SQLLEN length = 0;
      EXPECT_THAT(query(SQLGetData(query, 1, cType, buffer, sizeof buffer, &length)), expected);
      if (allowed && baseCTypeSize(cType) && !mayLose && sqlType != SQL_TYPE_TIME) {
        EXPECT_EQ(hexadecimal({buffer, static_cast<size_t>(length)}),
                  hexadecimal(fixedSample(cType)));
      }
    }
  }
}

}  // namespace
}  // namespace testdriver
