#include "engine/distributed/odbc/union_types.h"

#include "engine/distributed/odbc/odbc_values.h"
#include "engine/distributed/sql_writer.h"
#include "platform/text.h"

namespace engine {
namespace {

// The end of the name, text or comment that begins at `at`, or `at` itself.
size_t endOfQuoted(std::u16string_view text, size_t at) {
  const auto after = [&](std::u16string_view end, size_t from) {
    const size_t found = text.find(end, from);
    return found == text.npos ? text.size() : found + end.size();
  };
  const std::u16string_view rest = text.substr(at);
  if (rest.starts_with(u"--")) return after(u"\n", at);
  if (rest.starts_with(u"/*")) return after(u"*/", at + 2);
  if (rest[0] == u'[') return after(u"]", at);
  const bool isQuote = rest[0] == u'\'' || rest[0] == u'"' || rest[0] == u'`';
  return isQuote ? after(rest.substr(0, 1), at + 1) : at;
}

// The SELECTs that the text of a CREATE VIEW joins; none if some are joined within parentheses.
std::vector<std::u16string> membersOf(std::u16string_view text) {
  std::vector<std::u16string> members;
  size_t start = text.npos;
  int depth = 0;
  for (size_t at = 0, end; at < text.size(); at = end) {
    end = endOfQuoted(text, at);
    if (end > at) continue;
    depth += text[at] == u'(';
    depth -= text[at] == u')';
    while (end < text.size() && isOfWord(text[end])) ++end;
    const std::u16string word = platform::toLower(text.substr(at, end - at));
    end = std::max(end, at + 1);
    if (word == u"union" || word == u"except" || word == u"intersect") {
      if (depth > 0 || start == text.npos) return {};
      members.emplace_back(text.substr(start, at - start));
      start = end;
    } else if (text[at] == ';' || (depth == 0 && (word == u"order" || word == u"limit"))) {
      text = text.substr(0, at);  // it is for all of them, and SQLite reads nothing behind a ;
    } else if (depth == 0 &&
               (start == text.npos
                    ? word == u"as"
                    : word == u"all" &&
                          platform::trim(text.substr(start, at - start), u" \t\r\n").empty())) {
      start = end;
    }
  }
  if (start != text.npos) members.emplace_back(text.substr(start));
  return members;
}

// Also if there is no such table, as when a name with an umlaut has been garbled on its way.
bool mayLackTypes(OdbcSession& session, std::u16string_view table) {
  return session
      .rowsOf(u"SELECT MIN(type) FROM pragma_table_xinfo(" + quotedForDatabase(table, '\'') + u")")
      .at(0)
      .text(1)
      .empty();
}

// Nothing if it can't stand alone, or if its driver doesn't tell a varchar from a column without a
// type.
std::vector<CatalogColumn> columnsOf(OdbcSession& session, const std::u16string& query) {
  const OdbcHandle handle(SQL_HANDLE_STMT, session.database, &session.connection);
  const auto prepare = [&] { return session.prepareResult(handle, query); };
  if (!SQL_SUCCEEDED(session.describing(handle, prepare))) return {};
  std::vector<CatalogColumn> columns;
  for (const DescribedColumn& each : describedColumns(handle)) {
    columns.push_back(
        engineColumn(*session.dialect, each.type, each.typeName, each.size, each.scale));
    char16_t table[kMaxNameLength + 1] = {};
    SQLSMALLINT length = 0;
    odbc().ColAttributeW(handle, columns.size(), SQL_DESC_BASE_TABLE_NAME, table, sizeof table,
                         &length, nullptr);
    // What is computed is a varchar to it, too, but has no table.
    columns.back().hasUnknownType |= table[0] == 0;
    if (table[0] != 0 && each.typeName == u"varchar" && mayLackTypes(session, table)) return {};
  }
  return columns;
}

bool areAlike(const CatalogColumn& a, const CatalogColumn& b) {
  const auto both = [&](auto isOfKind) { return isOfKind(a.type) && isOfKind(b.type); };
  const auto isWhole = [](XoType type) { return isInteger(type) && type != SQL_BIT; };
  return a.hasUnknownType == b.hasUnknownType &&
         (a.type == b.type || both(isWhole) || both(isFloating) || both(isText));
}

}  // namespace

bool isOfWord(char16_t c) {
  return c == u'_' || c > 0x7F || (c >= u'0' && c <= u'9') ||
         ((c | 0x20) >= u'a' && (c | 0x20) <= u'z');
}

bool joinsTypes(OdbcSession& session, std::u16string_view text) {
  if (platform::toLower(text).find(u"union") == text.npos) return false;
  const std::vector<std::u16string> members = membersOf(text);
  if (members.empty()) return true;
  const std::vector<CatalogColumn> first = columnsOf(session, members.front());
  return first.empty() || std::ranges::any_of(members, [&](const std::u16string& member) {
           return !std::ranges::equal(columnsOf(session, member), first, areAlike);
         });
}

}  // namespace engine
