// Normalising search arguments, and matching against them.
#include "odbc/framework/catalog/search.h"

#include "odbc/base/scanner.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

// Turns the text of search arguments into names to look up, and decides whether a value matches
// them. SearchRules::load has to succeed first, since it fetches the quote, escape and case rules
// that the other steps read. normalize then unquotes, folds and checks an argument and leaves an
// identifier, and for patterns a pattern, in a SearchName, which matches compares with the values
// of rows. parseTableTypes is independent of these rules and turns a list of type names into bits.
bool isWildcard(char16_t unit) { return unit == u'%' || unit == u'_'; }

MessageId tooLongMessage(NameLevel level) {
  switch (level) {
    case NameLevel::kCatalog: return message::kQualifierTooLong;
    case NameLevel::kSchema: return message::kOwnerTooLong;
    case NameLevel::kTable: return message::kTableNameTooLong;
    case NameLevel::kProcedure: return message::kProcedureNameTooLong;
    default: return message::kColumnNameTooLong;
  }
}

}  // namespace

SearchRules::SearchRules(BaseStatement& statement)
    : connection_(statement.connection), metadataId_(statement.attributes.metadataId) {}

bool SearchRules::load() {
  const auto quote = connection_.infoCharacter(SQL_IDENTIFIER_QUOTE_CHAR);
  const auto escape = connection_.infoCharacter(SQL_SEARCH_PATTERN_ESCAPE);
  const auto plainCase = connection_.infoNumber(SQL_IDENTIFIER_CASE);
  const auto quotedCase = connection_.infoNumber(SQL_QUOTED_IDENTIFIER_CASE);
  // Nothing has been assigned yet, so a failed call leaves the members as they were.
  if (!quote || !escape || !plainCase || !quotedCase) return false;
  // ODBC reports a blank when the data source has no quoted identifiers.
  quote_ = *quote == u' ' ? 0 : *quote;
  escape_ = *escape;
  foldsIdentifiers_ = *plainCase != SQL_IC_SENSITIVE;
  // Case matters where plain names are folded but quoted ones can keep theirs.
  matchesCase_ = quote_ && foldsIdentifiers_ && *quotedCase != SQL_IC_UPPER &&
                 *quotedCase != SQL_IC_LOWER && *quotedCase != SQL_IC_MIXED;
  return true;
}

std::optional<uint32_t> SearchRules::maximumLength(NameLevel level) const {
  return connection_.infoNumber(static_cast<SQLUSMALLINT>(level));
}

bool SearchRules::isQuoted(std::u16string_view text) const {
  // The size keeps a lone quote from serving as both the opening and the closing one.
  return quote_ && text.size() >= 2 && text.front() == quote_ && text.back() == quote_;
}

std::u16string SearchRules::escaped(std::u16string_view text) const {
  std::u16string pattern;
  for (const char16_t unit : text) {
    // With "\" as the escape, "a_b" becomes "a\_b". Without an escape the text stays as it is, and
    // matches() compares it without wildcards.
    if (escape_ && (isWildcard(unit) || unit == escape_)) pattern += escape_;
    pattern += unit;
  }
  return pattern;
}

// The identifier loses all escapes, the pattern those that have nothing to escape. With "\" as the
// escape, "a\_b\c" is the identifier "a_bc" and the pattern "a\_bc".
void SearchRules::resolveEscapes(SearchName& name) const {
  const std::u16string given = std::exchange(*name.pattern, {});
  name.identifier->clear();
  for (size_t at = 0; at < given.size(); ++at) {
    if (given[at] == escape_) {
      // An escape at the very end has nothing to act on: it stays in the pattern and is missing
      // from the identifier. A doubled one stays double in the pattern and is single in the
      // identifier.
      const bool isLast = ++at == given.size();
      if (isLast || isWildcard(given[at]) || given[at] == escape_) *name.pattern += escape_;
      if (isLast) break;
    }
    *name.pattern += given[at];
    *name.identifier += given[at];
  }
}

bool SearchRules::checkLength(const std::u16string& identifier, NameLevel level) const {
  const auto maximum = maximumLength(level);
  if (!maximum) return false;
  // A maximum of 0 means no limit. The failure comes last, so it is posted only for a name that is
  // too long.
  return *maximum == 0 || kvCharCount(identifier) <= *maximum ||
         postFailure(SqlState::kHY090, tooLongMessage(level), identifier, *maximum);
}

bool SearchRules::normalize(BaseInStringW argument, NameLevel level, NameForm form,
                            SearchName& name) const {
  if (!argument.valid()) return postFailure(SqlState::kHY090);
  if (argument.isNull()) {
    if (!metadataId_) return true;
    const auto maximum = maximumLength(level);
    // With SQL_ATTR_METADATA_ID a null pointer is an error, except where a maximum of 0 says that
    // the data source may have no names of this level.
    return maximum && (*maximum == 0 || postFailure(SqlState::kHY009));
  }
  const bool isPattern = form != NameForm::kIdentifier;
  const bool isQualifier = level == NameLevel::kCatalog || level == NameLevel::kSchema;
  const std::u16string_view given = metadataId_ ? platform::trim(argument, u" ") : argument;
  // An application that has no catalog or schema in mind may pass an empty one: PHP has no null for
  // them. That asks for everything, as a null pointer does, so the name is left unset. So does "%".
  if (isQualifier && given.empty()) return true;
  if ((isPattern || isQualifier) && !metadataId_ && given == u"%") return true;

  // With SQL_ATTR_METADATA_ID the argument is an identifier, so its wildcards are escaped to stand
  // for themselves.
  std::u16string text = isPattern && metadataId_ ? escaped(given) : std::u16string(given);
  // Quotes protect the letter case: where plain names are folded, "Emp" in quotes stays Emp, while
  // a bare Emp becomes EMP.
  if (isQuoted(text)) {
    text = kvStrUnquoteW(text, quote_);
  } else if ((metadataId_ && foldsIdentifiers_) ||
             connection_.uses(Workaround::kUpperCaseSearchNames)) {
    text = kvStrUpperW(text);
  }
  if (level == NameLevel::kTable && connection_.stripTableExtension) {
    // "emp.dbf" becomes "emp". Without a dot, rfind gives npos and the whole name stays.
    text = text.substr(0, text.rfind(u'.'));
  }
  name.identifier = text;
  if (isPattern) name.pattern = text;
  // Comes before the length check, so that "a\_b" counts as three characters.
  if (form == NameForm::kPattern && escape_) resolveEscapes(name);
  return checkLength(*name.identifier, level);
}

void SearchRules::addLiteralPattern(SearchName& name) const {
  if (name.identifier) name.pattern = escaped(*name.identifier);
}

bool SearchRules::matches(const std::u16string* value, const SearchName& name,
                          NameLevel level) const {
  // The order matters: without a pattern even NULL matches, with one it never does.
  if (!name.pattern) return true;
  if (!value) return false;
  const bool isObject = level == NameLevel::kTable || level == NameLevel::kProcedure;
  const bool exactCase = matchesCase_ && !(isObject && connection_.caseBlindObjectNames);
  if (metadataId_ && !escape_) {
    return exactCase ? *value == *name.pattern : kvStrEqualNoCase(*value, *name.pattern);
  }
  return kvStrLikeW(*value, *name.pattern, {.escape = escape_, .caseSensitive = exactCase});
}

unsigned parseTableTypes(std::u16string_view list) {
  constexpr std::pair<std::u16string_view, TableTypeMark> kTypes[] = {
      {u"TABLE", kMarkTable},
      {u"VIEW", kMarkView},
      {u"SYSTEM TABLE", kMarkSystemTable},
      {u"ALIAS", kMarkAlias},
      {u"SYNONYM", kMarkSynonym},
      {u"GLOBAL_TEMPORARY", kMarkGlobalTemporary},
      {u"LOCAL_TEMPORARY", kMarkLocalTemporary}};
  if (list.empty()) return kAllTableTypeMarks;
  unsigned marks = 0;
  KvScannerW scanner(list);
  for (KvTokenW item; (item = scanner.nextValue(u',')).kind != token::kEnd;) {
    const std::u16string type = kvStrUnquoteW(item.text, u'\'');
    for (const auto& [name, mark] : kTypes) {
      // The comparison is exact and unknown types add nothing, so a list of unknown types gives 0,
      // unlike an empty list.
      if (type == name) marks |= mark;
    }
    scanner.seek(scanner.position() + 1);
  }
  return marks;
}

}  // namespace odbc
