// Pairing the items of a select list with the columns of its result.
#include "odbc/framework/cursors/column_sources.h"

#include <algorithm>

#include "odbc/framework/sql/sql_tokens.h"

namespace odbc {
namespace {

// The tokens from `first` up to `end`, which is left out.
struct Item {
  size_t first, end;
};

std::u16string quotedName(std::u16string_view name, char16_t quote) {
  const bool bare = name.empty() || quote == u' ' || quote == 0;
  return bare ? std::u16string(name) : kvStrQuoteW(name, quote);
}

// Empty for a text that is no query.
std::vector<Item> selectList(const SqlTokens& tokens) {
  const size_t from = tokens.outerFrom();
  const int depth = tokens[from].depth;
  size_t first = tokens.find(0, depth, {u"SELECT"}) + 1;
  for (;; ++first) {
    if (tokens[first].is(u"TOP") && tokens[first + 1].kind == token::kNumber) {
      ++first;
    } else if (!tokens[first].isAny({u"ALL", u"DISTINCT", u"UNIQUE"})) {
      break;
    }
  }
  std::vector<Item> items;
  for (; first < from; first = items.back().end + 1) {
    items.push_back({first, std::min(tokens.find(first, depth, {u","}), from)});
  }
  return items;
}

bool isName(const SqlToken& token) {
  return token.isWord() || (token.kind == token::kQuoted && token.text[0] != u'\'');
}

bool spells(const SqlToken& token, std::u16string_view name) {
  return token.kind == token::kQuoted
             ? kvStrEqualNoCase(kvStrUnquoteW(token.text, token.text[0]), name)
             : token.is(name);
}

bool isQualifiedName(const SqlTokens& tokens, Item item) {
  for (size_t i = item.first; i < item.end; ++i) {
    if ((i - item.first) % 2 ? !tokens[i].is(u".") : !isName(tokens[i])) return false;
  }
  return true;
}

// For a result column named N, the item "t.a AS N" gives the stored column a, and "a + 1 N" the
// expression (a + 1).
ColumnSource sourceOf(const SqlTokens& tokens, Item item, std::u16string_view name,
                      char16_t quote) {
  if (!isQualifiedName(tokens, item) && item.end > item.first + 1 &&
      spells(tokens[item.end - 1], name)) {
    item.end -= tokens[item.end - 2].is(u"AS") ? 2 : 1;
  }
  if (item.end > item.first && isQualifiedName(tokens, item)) {
    const SqlToken& column = tokens[item.end - 1];
    return {spells(column, name) ? quotedName(name, quote) : std::u16string(column.text), true};
  }
  // An expression with a marker or of the time cannot be repeated: the value that it had is gone.
  for (size_t i = item.first; i < item.end; ++i) {
    if (tokens[i].kind == '?' ||
        tokens[i].isAny({u"NOW", u"CURDATE", u"CURRENT_DATE", u"CURTIME", u"CURRENT_TIME",
                         u"CURTIMESTAMP", u"CURRENT_TIMESTAMP"}))
      return {};
  }
  return {u'(' + std::u16string(tokens.textOf(item.first, item.end)) + u')'};
}

}  // namespace

std::vector<ColumnSource> columnSources(const BaseSqlStringW& query, const BaseIRD& columns,
                                        char16_t quote) {
  const SqlTokens tokens(query.text, query.quotes);
  const std::vector<Item> items = selectList(tokens);
  const auto isStar = [&](Item item) { return tokens[item.end - 1].kind == '*'; };
  // A star stands for any number of columns, so the items around it are counted from both ends: of
  // "a, t.*, b", a is the first column and b the last. Between two stars nothing can be paired, and
  // unless only stars stand there, those columns get no source.
  const ptrdiff_t count = columns.count(), listed = std::ssize(items);
  const ptrdiff_t leading = std::ranges::find_if(items, isStar) - items.begin();
  const ptrdiff_t trailing = std::find_if(items.rbegin(), items.rend(), isStar) - items.rbegin();
  const bool onlyStarsBetween =
      leading == listed || std::all_of(items.begin() + leading, items.end() - trailing, isStar);

  std::vector<ColumnSource> sources(count + 1);
  for (ptrdiff_t index = 0; index < count; ++index) {
    const BaseIRDRecord& column = columns.record(index + 1);
    ColumnSource& source = sources[index + 1];
    if (column.effectiveName().empty()) continue;
    if (!column.baseColumnName.empty()) {
      source = {quotedName(column.baseColumnName, quote), true};
    } else if (index < leading) {
      source = sourceOf(tokens, items[index], column.name, quote);
    } else if (leading < listed && count - index <= trailing) {
      source = sourceOf(tokens, items[listed - (count - index)], column.name, quote);
    } else if (onlyStarsBetween) {
      source = {quotedName(column.name, quote), true};
    }
  }
  return sources;
}

std::vector<std::u16string> baseColumnNames(const BaseSqlStringW& query, const BaseIRD& columns) {
  std::vector<std::u16string> names;
  for (const ColumnSource& source : columnSources(query, columns, u'"')) {
    const BaseIRDRecord& column = columns.record(names.size());
    std::u16string& name = names.emplace_back(column.baseColumnName);
    if (!name.empty() || column.tableName.empty() || !source.isStored) continue;
    const char16_t first = source.text.front();
    const bool isQuoted = first == u'"' || first == u'`' || first == u'[';
    name = isQuoted ? kvStrUnquoteW(source.text, first) : source.text;
  }
  return names;
}

}  // namespace odbc
