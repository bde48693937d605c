// What other databases understand and this dialect doesn't, with what to write instead. The errors
// that refuse it say so. What has no equivalent in one expression is missing here.
#pragma once

#include <algorithm>
#include <string>

#include "platform/text.h"

namespace engine {

// One row of the advice: `foreign` is the word or sign as the user wrote it, and `write` is the
// text that follows "Write" in the message, so it has to read well there. Both are views and need
// text that lives as long as the program, as literals do.
struct Equivalent {
  std::string_view foreign, write;
};
// Shared by the rows whose foreign words get the same answer, here IF and IIF.
inline constexpr const char* kChoice = "CASE WHEN condition THEN a ELSE b END";
// Seven characters of a date such as 2024-02-29 are its year and month, 2024-02.
inline constexpr const char* kMonthText = "CAST(x AS VARCHAR(7)) for a month such as 2024-02";
inline constexpr const char* kPartOfDate = "YEAR(x), MONTH(x) and the like";
// The search goes from the top and takes the first match, so the order is free but a second row
// for the same word would never be found. A key may also be a sign or a piece of syntax, such as
// "%" or ") t (".
inline constexpr Equivalent kEquivalents[] = {
    {"%", "MOD(a, b)"},
    {"%s", "? for a parameter"},
    {") t (", "the names inside, as in (SELECT x AS a FROM y) AS t"},
    {"BOOLEAN", "BIT"},
    {"CEIL", "CEILING(x)"},
    {"CHARINDEX", "POSITION(part, x)"},
    {"CHR", "NCHAR(x)"},
    {"COALESCE", "IFNULL(a, IFNULL(b, c))"},
    {"DATE", "CAST(x AS DATE)"},
    {"DATE_ADD", "DATEADD(day, 1, x)"},
    {"DATE_FORMAT", kMonthText},
    {"DATE_PART", kPartOfDate},
    {"DATE_SUB", "DATEADD(day, -1, x)"},
    {"DATE_TRUNC", kMonthText},
    {"DATEPART", kPartOfDate},
    {"DATETIME", "TIMESTAMP, as in CAST(x AS TIMESTAMP)"},
    {"DAY", "DAYOFMONTH(x)"},
    {"EXTRACT", kPartOfDate},
    {"FILTER", "SUM(CASE WHEN condition THEN x ELSE 0 END)"},
    {"GETDATE", "NOW()"},
    {"GREATEST", "CASE WHEN a > b OR b IS NULL THEN a ELSE b END"},
    {"IF", kChoice},
    {"IIF", kChoice},
    {"INSTR", "POSITION(part, x)"},
    {"INTERVAL", "INTERVAL '1' DAY"},
    {"LAST_DAY", "DATEADD(day, -1, DATEADD(month, 1, DATEADD(day, 1 - DAYOFMONTH(x), x)))"},
    {"LEAST", "CASE WHEN a < b OR b IS NULL THEN a ELSE b END"},
    {"LEN", "CHAR_LENGTH(RTRIM(x))"},
    {"LIMIT", "SELECT TOP 10"},
    {"LN", "LOG(x)"},
    {"LPAD", "LEFT(CONCAT(REPEAT('0', 5 - LENGTH(x)), x), 5)"},
    {"MID", "SUBSTRING(x, start, length)"},
    {"NULLIF", "CASE WHEN a = b THEN NULL ELSE a END"},
    {"NVARCHAR", "WVARCHAR(10)"},
    {"OVER",
     "SELECT a.id, SUM(b.x) FROM t a, t b WHERE b.id <= a.id GROUP BY a.id for a running total, "
     "and COUNT(*) in it for a row's number"},
    {"POW", "POWER(x, 2), with a whole exponent"},
    {"REPLICATE", "REPEAT(x, count)"},
    {"RPAD", "LEFT(CONCAT(x, REPEAT(' ', 5)), 5)"},
    {"STRFTIME", kMonthText},
    {"STRPOS", "POSITION(part, x)"},
    {"TEXT", "VARCHAR(100), or LONGVARCHAR for any length"},
    {"TIME", "CAST(x AS TIME)"},
    {"TO_CHAR", kMonthText},
    {"TO_DATE", "CAST(x AS DATE) for a text such as 2024-02-29"},
    {"TRIM", "LTRIM(RTRIM(x))"},
    {"TRUNC", "TRUNCATE(x, 0)"},
    // These take another number of arguments elsewhere.
    {"CONCAT", "CONCAT(a, CONCAT(b, c))"},
    {"DATEDIFF", "DATEDIFF(day, from, to)"},
    {"LOCATE", "POSITION(part, x)"},
    {"ROUND", "ROUND(x, 0)"},
    {"SUBSTR", "SUBSTR(x, start, CHAR_LENGTH(x))"},
    {"SUBSTRING", "SUBSTRING(x, start, CHAR_LENGTH(x))"},
};

// A sentence to put behind an error's text, or nothing.
inline std::string adviceFor(std::string_view foreign) {
  // Compares whole words without regard to case: "date_add" finds DATE_ADD, and DATE doesn't match
  // it.
  const auto* row = std::ranges::find_if(kEquivalents, [&](const Equivalent& each) {
    return platform::equalsIgnoreCase(each.foreign, foreign);
  });
  // The leading blank lets the caller append the result as it is. For "len" it is " Write
  // CHAR_LENGTH(RTRIM(x))."; for an unknown word it is empty and leaves the message unchanged.
  return row == std::end(kEquivalents) ? "" : " Write " + std::string(row->write) + '.';
}

}  // namespace engine
