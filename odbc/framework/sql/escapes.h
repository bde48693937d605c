// ODBC's escape clauses, "{d '2020-01-31'}" and the long vendor form. A connection that leaves
// `translateEscapes` alone has them found and checked here, and only words each one.
#pragma once

#include <string_view>

namespace odbc {

// The thirteen interval kinds follow kIntervalYear in the order of their SQL types.
enum class EscapeKind {
  kTime,
  kDate,
  kTimestamp,
  kFunction,
  kOuterJoin,
  kLikeEscape,
  kCall,
  kCallWithReturnValue,
  kIntervalYear,
  kBinary = kIntervalYear + 13,
  kLiteral
};

template <typename Char>
struct BasicEscapeClause {
  EscapeKind kind;
  int functionCode;  // of kFunction; 0 for a name that isn't one of ODBC's
  // What follows the keyword, with inner clauses translated; a date or time without its quotes.
  std::basic_string_view<Char> body;
};
using EscapeClauseW = BasicEscapeClause<char16_t>;
using EscapeClause = BasicEscapeClause<char>;

enum class EscapeMode { kPrepare, kNativeSql };

// What a translation found.
struct EscapeSummary {
  bool isCall = false;
  // The marker for a procedure's return value has left the text; it stays parameter 1.
  bool returnValueRemoved = false;
};

// How a data source without the standard syntax writes an outer join.
enum class OuterJoinStyle {
  kOuterKeyword,  // FROM a, OUTER (b) WHERE a.x = b.x
  kAsterisk,      // FROM a, b WHERE a.x *= b.x
  kPlusMarker,    // FROM a, b WHERE a.x = b.x(+)
};

// The number by which `formatEscapeW` knows a scalar function, or 0.
int scalarFunctionCode(std::u16string_view name);

}  // namespace odbc
