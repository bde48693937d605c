// The key query keeps the select list, because ORDER BY may refer to it by name or by position.
// With the identifier K:
//
//   the application's  SELECT A, B FROM T WHERE A > ? ORDER BY 2
//   the key query      SELECT K, A, B FROM T WHERE A > ? ORDER BY 3
//   the row query      SELECT A, B FROM T WHERE K = ?
#include "odbc/client/keyset_queries.h"

#include "odbc/base/errors.h"
#include "odbc/base/numbers.h"
#include "odbc/framework/sql/sql_tokens.h"

namespace odbc::client {

std::optional<KeysetQueries> keysetQueriesOf(const BaseSqlStringW& query, std::u16string_view key,
                                             bool keyStandsAlone) {
  const SqlTokens tokens(query.text, query.quotes);
  const size_t list = tokens[1].is(u"ALL") ? 2 : 1;
  const size_t from = tokens.find(list, 0, {u"FROM"});
  const size_t endOfTables = tokens.endOfTables(from);
  // A marker before the end of the tables would stay in the row query, whose only one must be the
  // key.
  if (!tokens[0].is(u"SELECT") || tokens[1].isAny({u"DISTINCT", u"UNIQUE"}) ||
      from == tokens.size() || query.combinesRows() || query.hasSeveralTables ||
      (!query.markers.empty() && query.markers.front() < tokens[endOfTables].position))
    return std::nullopt;

  const bool dropsList = keyStandsAlone && tokens[list].kind == '*' && from == list + 1;
  KeysetQueries queries{u"SELECT " + std::u16string(key) + (dropsList ? u" " : u", ")};
  size_t copied = tokens[dropsList ? from : list].position;
  // The identifier has moved every column one place on, so each item of ORDER BY that is a bare
  // number grows by one. Where "*" was dropped, there is no column left for it to name.
  for (size_t at = tokens.find(from, 0, {u"ORDER"}) + 2; at < tokens.size(); ++at) {
    const SqlToken &token = tokens[at], &next = tokens[at + 1];
    if (token.kind != token::kNumber || token.depth != 0 || !tokens[at - 1].isAny({u"BY", u","}) ||
        !(next.kind == token::kEnd || next.isAny({u",", u";", u"ASC", u"DESC", u"FOR"})))
      continue;
    KvErrorList unheard;
    const KvErrorScope scope(unheard);
    const auto position = kvParseUInt16W(token.text);
    if (!position || dropsList) return std::nullopt;
    queries.keyQuery +=
        query.text.substr(copied, token.position - copied) + kvFormatNumberW(*position + 1);
    copied = token.end();
  }
  queries.keyQuery += query.text.substr(copied);

  queries.rowQuery.append(tokens.textOf(0, endOfTables))
      .append(u" WHERE ")
      .append(key)
      .append(u" = ?");
  if (query.forUpdatePosition) queries.rowQuery += u" FOR UPDATE";
  return queries;
}

}  // namespace odbc::client
