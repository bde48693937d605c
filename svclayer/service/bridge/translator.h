// Looks a statement's text over before the engine gets it. It rewrites the long form of ODBC escape
// clauses into braces, which the engine's parser understands, brings white space down to single
// blanks, and says what kind of statement it is and where its FOR UPDATE begins.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace svclayer {

enum class CodeSet : uint32_t { kSingleByte = 0, kNamed = 5, kUtf8 = 6 };

enum TranslatorOption : uint32_t {
  kDescribeEachStatement = 4,
  kSemicolonEndsNothing = 8,
};

enum class StatementKind : uint16_t {
  kAlterTable = 1,
  kCreateIndex,
  kCreateTable,
  kCreateView,
  kDelete,
  kDropIndex,
  kDropTable,
  kDropView,
  kGrant,
  kInsert,
  kRevoke,
  kSelect,
  kUpdate,
  // It begins with an escape clause, as a procedure call does.
  kEscape = 16,
  // Anything else, and several statements together.
  kOther = 20,
};

enum class TranslatorCode {
  kNone = 0,
  kIncompleteEscape = 4,
  kNoScanner = 14,
  kUnexpectedEnd = 16,
};

struct LRXLT_Input {
  std::string_view text;
  CodeSet codeSet;
  // For CodeSet::kNamed.
  std::string codePage = {};
  uint32_t options = 0;
};

// Offsets and lengths count bytes of the translated text.
struct LRXLT_StmtDesc {
  StatementKind kind = StatementKind::kOther;
  uint32_t start = 0;
  uint32_t length = 0;
  uint32_t parameterMarkers = 0;
  // Of the blank before the FOR UPDATE of a SELECT; 0 when there is none.
  uint32_t forUpdateOffset = 0;

  bool operator==(const LRXLT_StmtDesc&) const = default;
};

// After a failure only the code is set.
struct LRXLT_Output {
  TranslatorCode code = TranslatorCode::kNone;
  // In the encoding of the input.
  std::string text = {};
  // One for the whole text, or one for each statement; none when the text holds no statement.
  std::vector<LRXLT_StmtDesc> descriptions = {};
};

LRXLT_Output LRXLT_Translate(const LRXLT_Input& input);
const char* errorTextOf(TranslatorCode code);

}  // namespace svclayer
