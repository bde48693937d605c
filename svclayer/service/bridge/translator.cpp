// One pass over the tokens of a text, for bytes and for UTF-16 alike. The scanner knows quotes,
// bracketed names and comments as the engine's lexer does, because what lies inside them must reach
// the engine untouched and must not be taken for a word, a marker or the end of a statement.
// The first of these two texts becomes the second:
//
//   SELECT   --(* VENDOR(Microsoft), PRODUCT(ODBC) d '2024-06-03' *)--  FROM t
//   SELECT { d '2024-06-03'} FROM t
#include "svclayer/service/bridge/translator.h"

#include <unicode/uchar.h>

#include <unicode/utf16.h>
#include <algorithm>
#include <cctype>
#include <cstring>

#include "platform/code_page.h"
#include "platform/digits.h"
#include "platform/sql_words.h"
#include "platform/text.h"

namespace svclayer {
namespace {

using enum StatementKind;

constexpr struct {
  std::string_view first, second;
  StatementKind kind;
} kOpenings[] = {
    {"SELECT", "", kSelect},
    {"INSERT", "", kInsert},
    {"UPDATE", "", kUpdate},
    {"DELETE", "", kDelete},
    {"GRANT", "", kGrant},
    {"REVOKE", "", kRevoke},
    {"ALTER", "TABLE", kAlterTable},
    {"CREATE", "INDEX", kCreateIndex},
    {"CREATE", "UNIQUE", kCreateIndex},
    {"CREATE", "TABLE", kCreateTable},
    {"CREATE", "VIEW", kCreateView},
    {"DROP", "INDEX", kDropIndex},
    {"DROP", "TABLE", kDropTable},
    {"DROP", "VIEW", kDropView},
    {"{", "", kEscape},
    {"--(*", "", kEscape},
};

constexpr std::string_view kClauseOpens = "--(*";
constexpr std::string_view kClauseCloses = "*)--";
constexpr std::string_view kVendorWords[] = {"VENDOR",  "(", "MICROSOFT", ")", ",",
                                             "PRODUCT", "(", "ODBC",      ")"};

struct SingleBytes {
  using Unit = char;
  static bool isLetter(unsigned char unit) { return std::isalpha(unit); }
  static bool isDigit(unsigned char unit) { return std::isdigit(unit); }
  static bool isSpace(unsigned char unit) { return std::isspace(unit); }
};

struct Utf8 {
  using Unit = char;
  static bool isLetter(unsigned char unit) {
    return unit >= 0x80 || platform::asciiLower(unit) != platform::asciiUpper(unit);
  }
  static bool isDigit(unsigned char unit) { return platform::isDigit(unit); }
  static bool isSpace(unsigned char unit) { return unit == ' ' || (unit >= '\t' && unit <= '\r'); }
};

struct Utf16 {
  using Unit = char16_t;
  // Half a character may be half a letter. Where it is not, the engine refuses the text.
  static bool isLetter(Unit unit) { return U16_IS_SURROGATE(unit) || platform::isLetter(unit); }
  static bool isDigit(Unit unit) { return u_isdigit(unit); }
  static bool isSpace(Unit unit) { return u_isspace(unit); }
};

// Whether the text begins with an upper-case ASCII word, in any case.
template <typename View>
bool beginsWith(View text, std::string_view word) {
  return text.size() >= word.size() &&
         std::equal(word.begin(), word.end(), text.begin(),
                    [](char wanted, auto given) { return platform::asciiUpper(given) == wanted; });
}

// A value: a copy of it looks ahead.
template <typename Characters>
class Scanner {
 public:
  using View = std::basic_string_view<typename Characters::Unit>;
  struct Token {
    bool is(std::string_view word) const {
      return text.size() == word.size() && beginsWith(text, word);
    }
    // Empty at the end.
    View text;
    bool followsSpace, isComment;
  };

  explicit Scanner(View text)
      : rest_(text), unitsAfterBrackets_(text.size() - (text.rfind(']') + 1)) {}

  Token next() {
    const size_t spaces = lengthWhile(0, Characters::isSpace);
    rest_.remove_prefix(spaces);
    const size_t comment = commentLength();
    const Token token{rest_.substr(0, comment ? comment : tokenLength()), spaces > 0, comment > 0};
    rest_.remove_prefix(token.text.size());
    openClauses_ += token.is(kClauseOpens) - token.is(kClauseCloses);
    return token;
  }

  Token nextBesideComments() {
    Token token = next();
    while (token.isComment) token = next();
    return token;
  }

  Token peek() const { return Scanner(*this).nextBesideComments(); }

 private:
  template <typename Test>
  size_t lengthWhile(size_t length, Test test) const {
    while (length < rest_.size() && test(rest_[length])) ++length;
    return length;
  }

  // Up to and with the first `closing` from `from` on; 0 when there is none.
  size_t lengthThrough(size_t from, std::string_view closing) const {
    for (size_t at = from; at < rest_.size(); ++at)
      if (beginsWith(rest_.substr(at), closing)) return at + closing.size();
    return 0;
  }

  // A line comment keeps its line end.
  size_t commentLength() const {
    const bool isLine = beginsWith(rest_, "--") && !beginsWith(rest_, "--(");
    if (!isLine && !beginsWith(rest_, "/*")) return 0;
    const size_t length = lengthThrough(2, isLine ? "\n" : "*/");
    return length ? length : rest_.size();
  }

  size_t tokenLength() const {
    if (rest_.empty()) return 0;
    const auto first = rest_[0];
    // Outside a clause, "*)--" is the end of COUNT(*) and the start of a comment.
    if (beginsWith(rest_, kClauseOpens) || (openClauses_ > 0 && beginsWith(rest_, kClauseCloses)))
      return kClauseOpens.size();
    if (Characters::isDigit(first)) return lengthWhile(1, Characters::isDigit);
    if (Characters::isLetter(first) || first == '_')
      return lengthWhile(1, [](auto unit) {
        return Characters::isLetter(unit) || Characters::isDigit(unit) ||
               platform::isSqlWordSign(unit);
      });
    // A doubled quote ends one token and begins the next, which copies it just as well.
    if (first == '\'' || first == '"') {
      const size_t length = lengthThrough(1, first == '"' ? "\"" : "'");
      if (length == 0) throw TranslatorCode::kUnexpectedEnd;
      return length;
    }
    // "[" begins a name if a "]" follows somewhere, unless it looks like a subscript, as in a[1].
    const bool isBracketedName = first == '[' && rest_.size() > unitsAfterBrackets_ &&
                                 !Characters::isSpace(rest_[1]) && !Characters::isDigit(rest_[1]);
    return isBracketedName ? lengthThrough(1, "]") : 1;
  }

  View rest_;
  size_t unitsAfterBrackets_;  // behind the last "]", where no name needs to look for one
  int openClauses_ = 0;
};

template <typename Characters>
struct Translated {
  std::basic_string<typename Characters::Unit> text;
  // In units of `text`.
  std::vector<LRXLT_StmtDesc> statements;
};

template <typename Characters>
StatementKind kindOf(const typename Scanner<Characters>::Token& first,
                     const Scanner<Characters>& scanner) {
  for (const auto& opening : kOpenings)
    if (first.is(opening.first) && (opening.second.empty() || scanner.peek().is(opening.second)))
      return opening.kind;
  return kOther;
}

template <typename Characters>
Translated<Characters> LRXLT_TranslateStatements(typename Scanner<Characters>::View input,
                                                 uint32_t options) {
  Translated<Characters> result;
  auto& [text, statements] = result;
  text.reserve(input.size());
  Scanner<Characters> scanner(input);
  bool isInStatement = false;
  uint32_t nextStart = 0;

  for (auto token = scanner.next(); !token.text.empty(); token = scanner.next()) {
    const uint32_t before = text.size();
    if (token.followsSpace && !token.is(kClauseCloses)) text += ' ';
    if (token.isComment) {
      text += token.text;
      continue;
    }
    if (!isInStatement) statements.push_back({kindOf(token, scanner), nextStart});
    LRXLT_StmtDesc& statement = statements.back();

    if (token.is(kClauseOpens)) {
      for (std::string_view word : kVendorWords)
        if (!beginsWith(scanner.nextBesideComments().text, word))
          throw TranslatorCode::kIncompleteEscape;
      text += '{';
    } else if (token.is(kClauseCloses)) {
      text += '}';
    } else {
      text += token.text;
    }
    statement.parameterMarkers += token.is("?");
    if (statement.kind == kSelect && statement.forUpdateOffset == 0 && token.is("FOR") &&
        scanner.peek().is("UPDATE"))
      statement.forUpdateOffset = before;

    isInStatement = !token.is(";") || (options & kSemicolonEndsNothing);
    nextStart = text.size();
    statement.length =
        nextStart - statement.start - (!isInStatement && (options & kDescribeEachStatement));
  }
  return result;
}

// `encode` gives the bytes of a start of the translated text in the input's encoding.
template <typename Characters, typename Encode>
LRXLT_Output translate(typename Scanner<Characters>::View input, uint32_t options, Encode encode) {
  auto [text, statements] = LRXLT_TranslateStatements<Characters>(input, options);
  if (statements.size() > 1 && !(options & kDescribeEachStatement)) {
    LRXLT_StmtDesc whole;
    for (const LRXLT_StmtDesc& each : statements) {
      whole.length += each.length;
      whole.parameterMarkers += each.parameterMarkers;
    }
    statements = {whole};
  }
  const typename Scanner<Characters>::View view = text;
  const auto bytesBefore = [&](size_t units) -> uint32_t {
    return encode(view.substr(0, units)).size();
  };
  for (LRXLT_StmtDesc& each : statements) {
    const uint32_t end = bytesBefore(each.start + each.length);
    each.start = bytesBefore(each.start);
    each.length = end - each.start;
    each.forUpdateOffset = bytesBefore(each.forUpdateOffset);
  }
  return {TranslatorCode::kNone, std::string(encode(view)), std::move(statements)};
}

LRXLT_Output translateNamed(const LRXLT_Input& input) {
  std::u16string text;
  // The bridge's own code page needs no converter.
  if (input.codePage == "UTF-16LE") {
    text.resize(input.text.size() / sizeof(char16_t));
    std::copy_n(input.text.data(), text.size() * sizeof(char16_t),
                reinterpret_cast<char*>(text.data()));
    return translate<Utf16>(text, input.options, [](std::u16string_view units) {
      return std::string_view(reinterpret_cast<const char*>(units.data()),
                              units.size() * sizeof(char16_t));
    });
  }
  platform::CodePage codePage = platform::CodePage::open(input.codePage);
  if (!codePage || !codePage.decode(input.text, text)) return {TranslatorCode::kNoScanner};
  return translate<Utf16>(text, input.options, [&](std::u16string_view units) {
    std::string bytes;
    codePage.encode(units, bytes);
    return bytes;
  });
}

}  // namespace

LRXLT_Output LRXLT_Translate(const LRXLT_Input& input) try {
  const auto unchanged = [](std::string_view bytes) { return bytes; };
  switch (input.codeSet) {
    case CodeSet::kSingleByte: return translate<SingleBytes>(input.text, input.options, unchanged);
    case CodeSet::kUtf8: return translate<Utf8>(input.text, input.options, unchanged);
    case CodeSet::kNamed: return translateNamed(input);
  }
  return {TranslatorCode::kNoScanner};
} catch (TranslatorCode code) {
  return {code};
}

const char* errorTextOf(TranslatorCode code) {
  switch (code) {
    case TranslatorCode::kNone: return "No error occured";
    case TranslatorCode::kIncompleteEscape: return "The standard escape is not complete";
    case TranslatorCode::kNoScanner: return "Failed to construct Scanner object";
    case TranslatorCode::kUnexpectedEnd: return "Unexpected end of statement";
  }
  return "Error code is not recognised";
}

}  // namespace svclayer
