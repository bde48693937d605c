// Turns a query into a view's stored form and back. Quotes and parentheses aside,
//
//   SELECT DISTINCT a FROM t WHERE b > 1 UNION ALL SELECT c FROM u
//
// has the text "2;t;b > 1;#LF#1 1;u;;", and its one column the definition "a#LF#c".
//
// A view exists when the schema database lists it. Its text is therefore written first and removed
// last, and a text that a killed process has left behind is replaced by the next CREATE VIEW.
#include "engine/validate/views.h"

#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/catalog/schema_database.h"
#include "engine/parse/parse.h"
#include "engine/storage/folder_lock.h"
#include "engine/tree/rebuild.h"
#include "engine/tree/walk.h"
#include "platform/text.h"

namespace engine {
namespace {

void checkClauseLength(std::u16string_view text, Message message) {
  if (text.size() > kMaxClauseLength) fail(message, kMaxClauseLength);
}

using Text = std::u16string_view;

constexpr int kAllOperators = 0xff;
enum MergedClause { kQuantifier, kFrom, kWhere, kGroupBy, kFieldCount };

std::vector<Text> splitOutsideQuotes(Text text, Text separator) {
  std::vector<Text> pieces;
  size_t start = 0;
  for (size_t at = 0; at < text.size();) {
    if (text.substr(at).starts_with(separator)) {
      pieces.push_back(text.substr(start, at - start));
      start = at += separator.size();
    } else if (const char16_t c = text[at++]; c == '\'') {
      at = std::min(text.find(c, at), text.size()) + 1;
    } else if (c == '"' || c == '[') {
      // A name's first character never closes it.
      at = std::min(text.find(c == '[' ? u']' : c, at + 1), text.size()) + 1;
    }
  }
  pieces.push_back(text.substr(start));
  return pieces;
}

[[noreturn]] void failMalformed(const std::string& text) { failWithText(Message::General, text); }

std::u16string queryOf(Text view, Text text, const std::vector<ViewColumn>& columns) {
  std::vector<std::vector<Text>> definitions;
  definitions.reserve(columns.size());
  for (const ViewColumn& column : columns) {
    definitions.push_back(splitOutsideQuotes(column.definition, kViewSeparator));
  }
  std::u16string sql;
  size_t number = 0;
  for (Text member : splitOutsideQuotes(text, kViewSeparator)) {
    if (number > 0) {
      // A later member begins with "0 " or "1 ".
      sql += member.starts_with('0') ? u" UNION " : u" UNION ALL ";
      member.remove_prefix(std::min<size_t>(2, member.size()));
    }
    const std::vector<Text> fields = splitOutsideQuotes(member, u";");
    if (fields.size() != kFieldCount) {
      failMalformed(formatted(
          "View text not in correct format. Found %d semicolons instead of %d semicolons.",
          fields.size() - 1, kFieldCount - 1));
    }
    sql += fields[kQuantifier] == u"2" ? u"SELECT DISTINCT " : u"SELECT ";
    for (size_t i = 0; i < columns.size(); ++i) {
      const Text name = columns[i].name;
      if (number >= definitions[i].size()) {
        failMalformed(formatted("Column:%ls of view:%ls has no definition.", name, view));
      }
      sql.append(i > 0 ? u" ," : u"").append(definitions[i][number]).append(aliasClause(name));
    }
    for (auto [field, words] :
         {std::pair(kFrom, u" FROM "), {kWhere, u" WHERE "}, {kGroupBy, u" GROUP BY "}}) {
      if (!platform::trim(fields[field]).empty()) sql.append(words).append(fields[field]);
    }
    ++number;
  }
  return sql;
}

// Whether a member is said in full by four fields and its validated select list.
bool fitsFields(const SqlStmtNode& written) {
  if (written.top != kNotSet || (written.having && written.groupBy.empty())) return false;
  // The columns behind a * are written as table.column, which needs names that tell them apart.
  const bool hasStar = written.selectList.find([](SqlValExp* item) {
    return item->column() && item->column()->isStar() && !item->setFunctions;
  });
  for (SqlTableNode* table : written.tables) {
    auto hasSameName = [&](SqlTableNode* other) {
      return other != table &&
             platform::equalsIgnoreCase(other->visibleName(), table->visibleName());
    };
    if (hasStar && (table->query || written.tables.find(hasSameName))) return false;
  }
  return true;
}

std::u16string memberText(SqlStmtNode& member) {
  const std::u16string from = rebuildTableList(member.tables);
  checkClauseLength(from, Message::TranslatedFromLimit);
  return (member.distinct ? u"2;" : u"1;") + from + u";" + rebuildLogicExpression(member.where) +
         u";" + rebuildValueExpressionList(member.groupBy) + (member.having ? u" HAVING " : u"") +
         rebuildLogicExpression(member.having);
}

struct ViewDefinition {
  std::u16string text;
  std::vector<ViewColumn> columns;
};

// A name without an owner may mean another table to another reader, or once a namesake is made. A
// view goes on meaning the one that it was defined on.
void keepOwners(SqlStmtNode& written, SqlStmtNode& validated) {
  // The tables that the text names, without those inside the views that it reads.
  const auto namedTables = [](SqlStmtNode& root) {
    std::vector<SqlTableNode*> tables;
    for (SqlStmtNode* query : nodesOf<SqlStmtNode>(&root)) {
      SqlTableNode* holder = findAncestor<SqlTableNode>(query);
      while (holder && !(holder->flags & kTableView))
        holder = findAncestor<SqlTableNode>(holder->parent);
      if (!holder) tables.insert(tables.end(), query->tables.begin(), query->tables.end());
    }
    return tables;
  };
  const std::vector<SqlTableNode*> bound = namedTables(validated);
  for (SqlTableNode* table : namedTables(written)) {
    const auto same =
        std::ranges::find(bound, table->writtenPosition, &SqlTableNode::writtenPosition);
    if (table->owner.empty() && !table->query && same != bound.end()) table->owner = (*same)->owner;
  }
}

// Planning has rewritten the statement's own query, so its clauses are taken from a fresh parse.
ViewDefinition define(DamStmt& statement, SqlStmtNode& node) {
  XmTree tree;
  SqlStmtNode* written = parseStatement(nullptr, tree, statement.text)->source;
  SqlStmtNode& query = *node.source;
  if (!statement.connection.properties.validateTableWithOwner) keepOwners(*written, query);
  bool fits = true;
  for (SqlStmtNode* member = written; member; member = member->nextUnion)
    fits &= fitsFields(*member);

  ViewDefinition view;
  for (SqlStmtNode* member = written; fits && member; member = member->nextUnion) {
    view.text += memberText(*member);
    if (member->nextUnion)
      view.text.append(kViewSeparator).append(member->unionAll ? u"1 " : u"0 ");
  }
  // What the fields can't hold, such as TOP, is stored whole as a derived table in the FROM field.
  if (!fits) {
    const std::u16string from = u"( " + rebuildWithPositionalNames(query) + u" ) AS \"SQT\"";
    checkClauseLength(from, Message::TranslatedFromLimit);
    view.text = u"1;" + from + u";;";
  }
  for (int i = 0; i < query.resultColumnCount; ++i) {
    const SqlTypeInfo& type = query.selectList[i]->describedType();
    const Text name =
        node.insertColumns.empty() ? query.selectList[i]->name : node.insertColumns[i]->name;
    view.columns.push_back({std::u16string(name), type.code, type.length, type.precision,
                            type.radix, type.scale, type.nullable,
                            fits ? columnDefinition(query, i) : quotedName(positionalName(i))});
  }
  TRACE(TM_INFORMATION, "%ls", view.text);
  return view;
}

}  // namespace

std::u16string columnDefinition(SqlStmtNode& query, int position) {
  std::u16string text;
  for (SqlStmtNode* member = &query; member; member = member->nextUnion) {
    text += rebuildValueExpression(*member->selectList[position]);
    if (member->nextUnion) text += kViewSeparator;
  }
  return text;
}

std::u16string rebuildViewQuery(const SqlTableNode& view) {
  if (view.flags & kTableWholeViewText) return std::u16string(view.viewText);
  std::vector<ViewColumn> columns;
  for (const SqlColNode* column : view.columns) {
    columns.push_back(
        {.name = std::u16string(column->name), .definition = std::u16string(column->userData)});
  }
  return queryOf(view.name, view.viewText, columns);
}

void createView(DamStmt& statement, SqlStmtNode& node) {
  TRACE(TM_CALL, "dam_set_view_info() called.");
  const SqlTableNode& view = *node.tables.front();
  const ObjectName name = nameOf(view);
  const ViewDefinition definition = define(statement, node);
  // A view that is too long or too deeply nested to be read again is not stored.
  tryToRead(statement, queryOf(view.name, definition.text, definition.columns));

  const std::string& folder = statement.connection.schemaPath;
  const FolderLock lock(folder, FolderLock::kChange, &statement);
  if (isTableListed(statement, name)) fail(Message::ViewExists, view.name);
  const ViewFile before(folder);
  ViewFile after = before;
  after.remove(name);
  after.add(name, definition.text);
  TRACE(TM_DETAIL, "dam_set_view_info() calling view_record_operation.");
  after.save(lock);
  try {
    storeViewRows(statement,
                  {name, view.path, {}, kSupportSelect, kAllOperators, definition.columns});
  } catch (...) {
    TRACE(TM_ERROR, "dam_set_view_info() ip_set_view_info() returned error.");
    guarded([&] { before.save(lock); });
    throw;
  }
}

void dropView(DamStmt& statement, const SqlTableNode& view) {
  const ObjectName name = nameOf(view);
  // Before the lock, which would leave its file in a folder that is only read.
  if (!isTableListed(statement, name)) fail(Message::ViewNotFound, view.name);
  const std::string& folder = statement.connection.schemaPath;
  const FolderLock lock(folder, FolderLock::kChange, &statement);
  ViewFile file(folder);
  const bool wasListed = removeViewRows(statement, name);
  // The view is gone with its rows. A text that can't be removed now is one that was left behind.
  ErrorList errors = currentErrors();
  if (file.remove(name)) guarded([&] { file.save(lock); });
  currentErrors() = std::move(errors);
  if (!wasListed) fail(Message::ViewNotFound, view.name);
}

}  // namespace engine
