// The default translation of escape clauses. Inner clauses are translated first; each is checked
// and classified here, and the driver's hook words it.
// In "{fn UCASE({fn LTRIM(a)})}" the hook first gets LTRIM(a), and then UCASE with what it made of
// that. A clause has also an older, long form:
//
//   --(* VENDOR(Microsoft), PRODUCT(ODBC) fn UCASE(a) *)--
#include "odbc/framework/sql/escapes.h"

#include "odbc/framework/connection/connection.h"
#include "odbc/framework/sql/sql_tokens.h"
#include "platform/digits.h"

namespace odbc {
namespace {

// The two must stay equally long, because `translate` cuts both ends off a clause with a single
// length.
constexpr std::u16string_view kVendorOpen = u"--(*", kVendorClose = u"*)--";
// LOCATE's number in the table of scalar functions, and the one that replaces it when the call has
// no start position.
constexpr int kLocate = 10, kLocateWithTwoArguments = 67;
constexpr size_t kDeepestNesting = 256;

constexpr std::pair<std::u16string_view, int> kScalarFunctions[] = {
#include "odbc/framework/sql/scalar_functions.inc"
};

// A whole token is compared, so "T" doesn't catch "TS" and the order is free. INTERVAL enters as
// the year kind, which `classifyInterval` then replaces by the exact one.
constexpr std::pair<std::u16string_view, EscapeKind> kEscapeKeywords[] = {
    {u"T", EscapeKind::kTime},       {u"D", EscapeKind::kDate},
    {u"TS", EscapeKind::kTimestamp}, {u"FN", EscapeKind::kFunction},
    {u"OJ", EscapeKind::kOuterJoin}, {u"ESCAPE", EscapeKind::kLikeEscape},
    {u"CALL", EscapeKind::kCall},    {u"INTERVAL", EscapeKind::kIntervalYear},
    {u"B", EscapeKind::kBinary},     {u"L", EscapeKind::kLiteral},
};

// The leading and the last field of each interval kind, by the start of their names.
constexpr std::pair<std::u16string_view, std::u16string_view> kIntervals[] = {
    {u"YEAR", u""},    {u"MONTH", u""},     {u"DAY", u""},     {u"HOUR", u""},   {u"MIN", u""},
    {u"SEC", u""},     {u"YEAR", u"MONTH"}, {u"DAY", u"HOUR"}, {u"DAY", u"MIN"}, {u"DAY", u"SEC"},
    {u"HOUR", u"MIN"}, {u"HOUR", u"SEC"},   {u"MIN", u"SEC"},
};

// Gives back the failure, so that a check can be written as `valid || refuse(id)`.
bool refuse(MessageId id) { return postFailure(SqlState::k42000, id); }

// Collects the words after the keyword except TO, which leaves out the value, precisions and
// parentheses. In "interval '1:2' hour(3) to minute" that gives HOUR and MINUTE. They match row 10
// of `kIntervals`, so the kind is 8 + 10 = 18.
bool classifyInterval(const SqlTokens& tokens, EscapeKind& kind) {
  std::vector<std::u16string> fields;
  for (size_t i = 1; i < tokens.size(); ++i) {
    if (tokens[i].isWord() && !tokens[i].is(u"TO")) fields.push_back(kvStrUpperW(tokens[i].text));
  }
  for (size_t i = 0; i < std::size(kIntervals); ++i) {
    const auto& [leading, last] = kIntervals[i];
    // The count is compared first, which also keeps `front` and `back` off an empty list. With a
    // single field both are the same word, and the empty `last` matches it.
    if (fields.size() == (last.empty() ? 1 : 2) && fields.front().starts_with(leading) &&
        fields.back().starts_with(last)) {
      // Holds only while `kIntervals` and the interval kinds of `EscapeKind` are in the same
      // order.
      kind = EscapeKind(static_cast<size_t>(EscapeKind::kIntervalYear) + i);
      return true;
    }
  }
  return refuse(message::kEscapeUnrecognized);
}

// Whether `value` has digits wherever `pattern` has "0".
bool hasDigitsOf(std::u16string_view value, std::string_view pattern) {
  // The size is checked first because `std::equal` runs over the whole value and would otherwise
  // read beyond the pattern.
  return value.size() <= pattern.size() &&
         std::equal(value.begin(), value.end(), pattern.begin(), [](char16_t unit, char wanted) {
           return wanted != '0' || platform::isDigit(unit);
         });
}

bool checkLiteral(EscapeKind kind, std::u16string_view& value) {
  // `value` is the clause's own body, so the driver's hook gets it without quotes. At least two
  // units are required, or a lone quote would count as both ends.
  if (value.size() >= 2 && value.starts_with(u'\'') && value.ends_with(u'\'')) {
    value = value.substr(1, value.size() - 2);
  }
  constexpr std::string_view kDate = "0000-00-00", kTime = "00:00:00";
  constexpr std::string_view kTimestamp = "0000-00-00 00:00:00.000000000";
  const size_t point = kTimestamp.find('.');
  switch (kind) {
    case EscapeKind::kDate:
      return (value.size() == kDate.size() && hasDigitsOf(value, kDate)) ||
             refuse(message::kInvalidDateEscape);
    case EscapeKind::kTime:
      return (value.size() == kTime.size() && hasDigitsOf(value, kTime)) ||
             refuse(message::kInvalidTimeEscape);
    case EscapeKind::kTimestamp:
      // The fraction is optional and may have one to nine digits. `point` is 19, so lengths of 19
      // and of 21 to 29 pass, while 20 would be a point with nothing after it.
      return (value.size() >= point && value.size() != point + 1 &&
              hasDigitsOf(value, kTimestamp)) ||
             refuse(message::kInvalidTimestampEscape);
    // Binary values come here just to lose their quotes.
    default: return true;
  }
}

// Translates one text in a single pass. Finished clauses are written back into the output, which
// is not scanned again, so an outer clause sees its inner ones already worded.
class Translator {
 public:
  Translator(BaseConnection& connection, EscapeMode mode, EscapeSummary& summary)
      : connection_(connection), mode_(mode), summary_(summary) {}

  // Keeps the clauses that are open on a stack, and replaces each in the output when it closes.
  bool translate(std::u16string_view text, std::u16string& output) {
    // The start is an offset and not a pointer, since the output may move in memory as it grows.
    struct Open {
      size_t start;  // in the output
      bool vendor;
    };
    std::vector<Open> open;
    while (!text.empty()) {
      const bool opensVendor = text.starts_with(kVendorOpen);
      // Only the innermost clause can close. A "}" inside a vendor clause, or with nothing open,
      // is ordinary text.
      const bool closes =
          !open.empty() && (open.back().vendor ? text.starts_with(kVendorClose) : text[0] == u'}');
      size_t length = 1;
      if (text[0] && std::ranges::count(connection_.quotes, text[0])) {
        // Quoted text is copied in one piece, so braces inside it don't count. Without a closing
        // quote `find` gives `npos`, and the minimum makes the length the whole rest of the text.
        length = std::min(text.find(closingQuote(text[0]), 1), text.size() - 1) + 1;
      } else if (opensVendor || text[0] == u'{') {
        if (open.size() == kDeepestNesting) return refuse(message::kEscapeUnrecognized);
        open.push_back({output.size(), opensVendor});
        if (opensVendor) length = kVendorOpen.size();
      } else if (closes && open.back().vendor) {
        length = kVendorClose.size();
      }
      // The closing mark is copied too before the clause is worded, so a clause that isn't ODBC's
      // stands complete in the output if no replacement comes.
      output += text.substr(0, length);
      text.remove_prefix(length);
      if (!closes) continue;

      const auto [start, vendor] = open.back();
      open.pop_back();
      std::optional<std::u16string> replacement;
      // In both forms the opening is as long as the closing, whose length we have.
      const std::u16string_view inside =
          std::u16string_view(output).substr(start + length, output.size() - start - 2 * length);
      if (!(vendor ? wordVendorClause(inside, replacement) : wordClause(inside, replacement)))
        return false;
      if (replacement) output.replace(start, output.npos, *replacement);
    }
    return open.empty() || refuse(message::kEscapeNotEnded);
  }

 private:
  // These leave `replacement` empty for a clause that is not ODBC's.
  bool wordVendorClause(std::u16string_view inside, std::optional<std::u16string>& replacement) {
    const SqlTokens tokens(inside, connection_.quotes);
    size_t next = 0;
    for (std::u16string_view word :
         {u"VENDOR", u"(", u"MICROSOFT", u")", u",", u"PRODUCT", u"(", u"ODBC", u")"}) {
      if (tokens[next++].is(word)) continue;
      // Another vendor or product makes the clause somebody else's, and it is left as it is. A
      // mismatch at any other place means that the clause is malformed.
      return word == u"MICROSOFT" || word == u"ODBC" || refuse(message::kVendorEscapeMalformed);
    }
    // Having named ODBC, the clause must have a keyword known here; in braces an unknown one is
    // simply left alone.
    return wordClause(inside.substr(tokens[next].position), replacement) &&
           (replacement || refuse(message::kEscapeUnrecognized));
  }

  bool wordClause(std::u16string_view inside, std::optional<std::u16string>& replacement) {
    const SqlTokens tokens(inside, connection_.quotes);
    const bool returnsValue = tokens.startsPhrase(0, {u"?", u"=", u"CALL"});
    const size_t keyword = returnsValue ? 2 : 0;
    const auto known = std::ranges::find_if(
        kEscapeKeywords, [&](auto& row) { return tokens[keyword].is(row.first); });
    if (known == std::end(kEscapeKeywords)) return true;

    // The body points into the output, so the wording goes to a string of its own before the
    // clause is overwritten.
    EscapeClauseW clause{known->second, 0, kvTrim(inside.substr(tokens[keyword].end()))};
    switch (clause.kind) {
      case EscapeKind::kFunction:
        if (clause.body.empty()) return refuse(message::kFunctionNameMissing);
        clause.functionCode = scalarFunctionCode(tokens[1].text);
        // Without a second comma it has no start position, and drivers word that form differently.
        if (clause.functionCode == kLocate &&
            tokens.find(tokens.find(0, 1, {u","}) + 1, 1, {u","}) == tokens.size()) {
          // Only commas directly within LOCATE's parentheses count, so "locate(a, f(b, c))" has
          // one and gets 67, while "locate(a, b, 2)" keeps 10.
          clause.functionCode = kLocateWithTwoArguments;
        }
        break;
      case EscapeKind::kCall:
        summary_.isCall = true;
        if (!returnsValue) break;
        // When preparing for a data source that can't take the marker, the kind stays `kCall` and
        // the summary tells the caller of the loss. SQLNativeSql's mode keeps the marker.
        summary_.returnValueRemoved =
            mode_ == EscapeMode::kPrepare && !connection_.returnValueInCall;
        if (!summary_.returnValueRemoved) clause.kind = EscapeKind::kCallWithReturnValue;
        break;
      case EscapeKind::kIntervalYear:
        if (!classifyInterval(tokens, clause.kind)) return false;
        break;
      case EscapeKind::kTime:
      case EscapeKind::kDate:
      case EscapeKind::kTimestamp:
      case EscapeKind::kBinary:
        if (!checkLiteral(clause.kind, clause.body)) return false;
        break;
      default: break;
    }
    // `emplace` makes the replacement present even if the hook leaves it empty, and that marks the
    // clause as ODBC's.
    return format(clause, replacement.emplace());
  }

  bool format(const EscapeClauseW& clause, std::u16string& replacement) {
    if (connection_.wideDriverHooks) return connection_.formatEscapeW(clause, replacement);
    std::string body, narrow;
    // The steps stop at the first failure, such as a body that can't be converted for the narrow
    // hook.
    return connection_.wideToAppString(clause.body, body) &&
           connection_.formatEscape({clause.kind, clause.functionCode, body}, narrow) &&
           connection_.appToWideString(narrow, replacement);
  }

  BaseConnection& connection_;
  EscapeMode mode_;
  EscapeSummary& summary_;
};

}  // namespace

int scalarFunctionCode(std::u16string_view name) {
  for (const auto& [known, code] : kScalarFunctions) {
    if (kvStrEqualNoCase(name, known)) return code;
  }
  return 0;
}

bool BaseConnection::translateEscapes(std::u16string& text, EscapeMode mode,
                                      EscapeSummary& summary) {
  // The result is built apart because the translator still reads `text`, which therefore stays
  // unchanged on failure.
  std::u16string translated;
  if (!Translator(*this, mode, summary).translate(text, translated)) return false;
  text = std::move(translated);
  return true;
}

}  // namespace odbc
