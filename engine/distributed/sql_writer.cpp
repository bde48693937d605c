// The statements. Their conditions are in sql_writer_conditions.cpp, and values and expressions in
// sql_writer_values.cpp.
#include "engine/distributed/sql_writer.h"

#include "engine/base/trace.h"
#include "engine/exec/direct_reader.h"
#include "engine/provider/loose_columns.h"
#include "engine/provider/stored_forms.h"
#include "engine/types/conversion.h"
#include "engine/validate/validate.h"
#include "platform/text.h"

namespace engine {
namespace {

// One that Latin-1 lacks.
bool hasRareCharacter(std::string_view utf8) {
  constexpr unsigned char kLastStartInLatin1 = 0xC3;
  return std::ranges::any_of(utf8, [](unsigned char byte) { return byte > kLastStartInLatin1; });
}

constexpr size_t kMostKeysInAnyCase = 1000;

bool isAscii(const Value& text) {
  return std::ranges::all_of(displayText(text), [](char c) { return c >= 0; });
}

// Databases cut long names, and not every character reaches them.
bool isTakenEverywhere(std::u16string_view alias) {
  constexpr size_t kLongestAlias = 30;
  return !alias.empty() && alias.size() <= kLongestAlias && alias.back() != ' ' &&
         std::ranges::all_of(alias, [](char16_t unit) { return unit >= ' ' && unit <= '~'; });
}

}  // namespace

std::u16string quotedForDatabase(std::u16string_view name, char16_t quote) {
  std::u16string quoted(1, quote);
  for (const char16_t unit : name) quoted.append(unit == quote ? 2 : 1, unit);
  return quoted + quote;
}

std::u16string fullName(const DamDqpDatabase& database, const Location& location) {
  std::u16string name;
  if (database.settings.bUseTableQualifier) name += quotedForDatabase(location.database) + u'.';
  const std::u16string owner =
      location.owner.empty() ? database.provider->schema() : location.owner;
  if (database.settings.bUseTableOwner && !owner.empty()) name += quotedForDatabase(owner) + u'.';
  return name + quotedForDatabase(location.name);
}

std::u16string formatCallStatement(const DamDqpDatabase& database, const Location& procedure,
                                   int arguments) {
  std::u16string text = u"{CALL " + fullName(database, procedure) + u'(';
  for (int i = 0; i < arguments; ++i) text += i > 0 ? u", ?" : u"?";
  return text + u")}";
}

void SqlWriter::add(std::string_view text) { platform::appendUtf16(out_.text, text); }

// For b and c in the example of table_group.h, and a block in which a.k is 1 or 2, this is in
// effect
//
//   SELECT b.k, c.k, c.x FROM b, c WHERE b.k IN (1, 2) AND c.k = b.k
DatabaseText SqlWriter::formatDatabaseQuery(const TableGroup& group, const OuterBlock& block) {
  outerRow_ = block.row;
  nameTables(group.members);
  soughtColumn_ = columnOfOnlyExtreme(group);
  selectList(group);
  from(group.members);
  const char* opening = " WHERE ";
  formatWhereJoinConditions(group.members, opening);
  for (size_t i = 0; i < group.sentKeys.size(); ++i) {
    const SqlCond& cond = *group.sentKeys[i].cond;
    // No index helps with these, so for many keys the table is read. Of letters beyond ASCII some
    // databases know no small ones.
    const bool isReadWhole =
        target_.isFoundInAnyCase(cond) &&
        (block.keys[i].size() > kMostKeysInAnyCase || !std::ranges::all_of(block.keys[i], isAscii));
    const bool isRoundedKey =
        target_.isFoundByDouble(cond) && std::ranges::any_of(block.keys[i], isRounded);
    if (isReadWhole || isRoundedKey) continue;
    put(std::exchange(opening, " AND "), "( ");
    formatInValues(cond, block.keys[i], true);
    put(" )");
  }
  for (SqlLogicExp* exp : {group.pushdownExp, block.row ? group.pushdownForRow : nullptr}) {
    if (!exp) continue;
    put(std::exchange(opening, " AND "));
    formatLogicExpression(*exp);
  }
  if (soughtColumn_) {
    put(opening, "+");
    formatColumn(*soughtColumn_);
    put(" <> ''");
  }
  if (group.pushes(kStepGroupBy)) grouping(group.query);
  if (group.pushes(kStepOrderBy)) formatOrderByList(group);
  const SqlStmtNode& query = group.query;
  if (query.top != kNotSet && target_.dialect().hasLimit && group.givesRowsOfQuery())
    put(formatted(" LIMIT %d", query.top));
  lockRows(group.members);
  return std::move(out_);
}

void SqlWriter::selectList(const TableGroup& group) {
  const bool isDistinct = group.pushes(kStepDistinct) && group.query.distinct;
  put(isDistinct ? "SELECT DISTINCT " : "SELECT ");
  if (group.outputs.empty()) put("1");
  const Dialect& dialect = target_.dialect();
  const char* separator = "";
  const bool isOnlyTested = isOnlyTestedForRows(group.query);
  for (const TableGroup::Output& output : group.outputs) {
    const auto& [slot, exp, column] = output;
    if (output.isAsStored()) {
      put(std::exchange(separator, ", "), "quote(");
      formatColumn(*output.source());
      put(")");
      continue;
    }
    const bool average = exp && target_.isAverageToCut(*exp);
    const bool floating = average || isFloating(exp ? exp->resultType.code : column->type.code);
    put(std::exchange(separator, ", "), floating ? dialect.beforeFloating : "");
    const bool isOfGroup = group.pushes(kStepSetFunctions) && isGrouped(group.query);
    // A text in a column that only COUNT(*) or EXISTS (SELECT *) reads is no reason to fail.
    const bool isUsed =
        column ? !column->isOnlyCounted && (!isOnlyTested || column->usage & kUsedInCondition)
               : !isOnlyTested;
    const bool isNeeded = isUsed || !dialect.storesAnything;
    const bool isExact = isDistinct && needsExact(exp->resultType.code, kOpEqual);
    exactly(isExact, [&] {
      if (!isNeeded)
        put("NULL");
      else if (column)
        formatColumnValue(*column);
      else if ((isOfGroup || isDistinct) && target_.hasUnknownType(*exp))
        toTellApart(*exp);
      else
        result(*exp, isOfGroup);
    });
    put(floating ? dialect.afterFloating : "");
  }
  out_.selectsMarkers = !out_.parameters.empty();
  const auto isRare = [](const Value& value) {
    return isText(value.type) && !value.isNull() && hasRareCharacter(displayText(value));
  };
  out_.selectsRareTexts =
      hasRareCharacter(platform::toUtf8(out_.text)) || std::ranges::any_of(out_.parameters, isRare);
}

void SqlWriter::subquery(SqlStmtNode& query, bool readsValues, LooseText loose, bool isExact) {
  const Target::Inside inside(target_, query);
  std::vector<TableGroup::Member> members;
  for (const SqlTableNode* table : query.tables)
    members.push_back({table, table->joinCondition, table->joinType == SqlJoinType::kLeft});
  nameTables(members);
  const char* opening = query.distinct ? "(SELECT DISTINCT " : "(SELECT ";
  if (readsValues || isGrouped(query)) {
    for (SqlValExp* item : query.selectList) {
      put(std::exchange(opening, ", "));
      exactly(isExact, [&] { formatValueExpression(*item, XO_TYPE_NONE, loose); });
    }
  } else {
    put("(SELECT 1");
  }
  from(members);
  opening = " WHERE ";
  formatWhereJoinConditions(members, opening);
  if (query.where) {
    put(opening);
    formatLogicExpression(*query.where);
  }
  grouping(query);
  lockRows(members);
  put(")");
}

// No two tables of a text are called alike, so no name can come to mean another table.
void SqlWriter::nameTables(Members members) {
  for (const TableGroup::Member& member : members) {
    const SqlTableNode& table = *member.table;
    if (names_.contains(&table)) continue;
    std::u16string name =
        isTakenEverywhere(table.alias) ? std::u16string(table.alias) : table.location->name;
    const auto isTaken = [&](const auto& entry) {
      return platform::equalsIgnoreCase(entry.second, name);
    };
    for (int number = 1; std::ranges::any_of(names_, isTaken); ++number)
      name = platform::toUtf16(formatted("T%d", number));
    names_[&table] = name;
  }
}

void SqlWriter::formatTableReference(const SqlTableNode& table) {
  put(fullName(target_.database(), *table.location));
  if (names_.at(&table) != table.location->name) put(" ", quotedForDatabase(names_.at(&table)));
}

// The tables up to the last one with an ON are one chain of joins, since an ON can't see past a
// comma. Of a, b and c, the four syntaxes make:
//   1  a JOIN b ON x JOIN c ON y      3  {OJ (a JOIN b ON x) JOIN c ON y }
//   2  a, b, c WHERE x AND y          4  (a JOIN b ON x) JOIN c ON y
void SqlWriter::from(Members members) {
  const int syntax = target_.database().settings.iSqlSyntaxType;
  TRACE(TM_DETAIL, "Query Join syntax format type:%d", syntax);
  size_t lastJoined = syntax == kJoinsInWhere ? 0 : members.size() - 1;
  while (lastJoined > 0 && !members[lastJoined].on) --lastJoined;
  const bool escaped = lastJoined > 0 && syntax == kEscapedJoins;
  const bool nested = lastJoined > 0 && syntax != kAnsiJoins;

  put(" FROM ", escaped ? "{OJ " : "", std::string(nested ? lastJoined - 1 : 0, '('));
  formatTableReference(*members.front().table);
  for (size_t i = 1; i < members.size(); ++i) {
    const auto& [table, on, outer] = members[i];
    put(i > lastJoined ? ", " : outer ? " LEFT OUTER JOIN " : " INNER JOIN ");
    formatTableReference(*table);
    if (i > lastJoined) continue;
    put(" ON ");
    on ? formatLogicExpression(*on) : put(" 1=1 ");
    put(i < lastJoined ? (nested ? ") " : "") : (escaped ? " }" : ""));
  }
}

void SqlWriter::formatWhereJoinConditions(Members members, const char*& opening) {
  if (target_.database().settings.iSqlSyntaxType != kJoinsInWhere) return;
  for (const auto& [table, on, outer] : members) {
    if (!on) continue;
    put(std::exchange(opening, " AND "));
    markedTable_ = outer ? table : nullptr;
    formatLogicExpression(*on);
    markedTable_ = nullptr;
  }
}

void SqlWriter::grouping(SqlStmtNode& query) {
  const char* opening = " GROUP BY ";
  for (SqlValExp* key : query.groupBy) {
    put(std::exchange(opening, ", "));
    SqlValExp& meant = meaningOf(*key, query);
    toTellApart(meant);
    // The first lets HAVING name the column, and the second tells Ann from ann.
    if (!needsExact(meant.resultType.code, kOpEqual)) continue;
    put(", ");
    exactly(true, [&] { toTellApart(meant); });
  }
  if (!query.having) return;
  put(" HAVING ");
  formatLogicExpression(*query.having);
}

// As Dialect::lockRows says. The text of a change locks what it reads by itself.
void SqlWriter::lockRows(Members members) {
  const Location* const held = target_.database().held;
  if (!held || isChange_) return;
  const auto isHeld = [&](const TableGroup::Member& member) {
    return *member.table->location == *held;
  };
  if (std::ranges::any_of(members, isHeld)) put(target_.dialect().lockRows);
}

void SqlWriter::formatOrderByList(const TableGroup& group) {
  const Dialect& dialect = target_.dialect();
  const char* opening = " ORDER BY ";
  for (SqlValExp* key : group.query.orderBy) {
    put(std::exchange(opening, ", "));
    SqlValExp& meant = meaningOf(*key, group.query);
    const XoType type = meant.resultType.code;
    const bool wrapped = target_.hasUnknownType(meant) ||
                         (isFloating(type) && !dialect.beforeFloating.empty()) ||
                         (group.query.distinct && needsExact(type, kOpEqual));
    // A select item goes by its number, unless the dialect's wrapping has given it another order.
    if (&meant != key && group.pushes(kStepSetFunctions) && !wrapped) {
      put(formatted("%d", key->column()->resultPosition + 1));
    } else {
      target_.hasUnknownType(meant) ? toTellApart(meant) : written(meant);
    }
    const bool descending = key->sortOrder == SqlSortOrder::kDescending;
    const char* const direction = descending                                   ? " DESC"
                                  : key->sortOrder == SqlSortOrder::kAscending ? " ASC"
                                                                               : "";
    put(direction);
    // The sizes S and M among numbers are no numbers, but not in a muddle either.
    if (mayBeLooseText(meant)) {
      put(", ");
      written(meant, LooseText::kStays);
      put(direction);
    }
    // The engine sorts NULL first. Asking for that where there is no NULL would keep an index from
    // being used.
    const bool mayBeNull = meant.evalClass != EvalClass::kColumn || meant.resultType.nullable;
    if (mayBeNull && dialect.nullOrder == Dialect::NullOrder::kOnRequest)
      put(descending ? " NULLS LAST" : " NULLS FIRST");
  }
}

DatabaseText SqlWriter::insert(const SqlStmtNode& node, size_t rows) {
  put("INSERT INTO ", fullName(target_.database(), *node.tables.front()->location));
  const char* opening = " (";
  for (const SqlColNode* column : node.insertColumns) {
    put(std::exchange(opening, ", "));
    formatColumn(*column);
  }
  std::string row;
  for (const SqlColNode* column : node.insertColumns) {
    row += row.empty() ? "(" : ", ";
    row += target_.isMoney(*column) ? "CAST(? AS NUMERIC)" : "?";
  }
  put(") VALUES ", rows > 1 ? "(" : "", row, ")");
  for (size_t i = 1; i < rows; ++i) put(", ", row, ")");
  put(rows > 1 ? ")" : "");
  return std::move(out_);
}

bool keepsColumn(const SqlUpdateSet& assignment) {
  const SqlValExp& value = *assignment.value;
  const SqlColNode* source = value.setFunctions || value.negated ? nullptr : value.column();
  const SqlColNode& target = *assignment.column;
  return source && !source->isCorrelated() &&
         (source->columnNumber == target.columnNumber ||
          (isLoose(*source) && (isLoose(target) || isText(target.type.code))));
}

DatabaseText SqlWriter::updateOrDelete(SqlStmtNode& node) {
  isChange_ = true;
  const SqlTableNode& table = *node.tables.front();
  const bool isUpdate = node.type == DAM_UPDATE;
  const bool maySeeChanges =
      target_.dialect().seesOwnChanges && nodesOf<SqlStmtNode>(&node).size() > 1;
  put(isUpdate ? "UPDATE " : "DELETE FROM ", fullName(target_.database(), *table.location));
  // The values that are computed first are kept in the order of the rows, not of an index.
  put(maySeeChanges && isUpdate && !node.where ? " NOT INDEXED" : "");
  const char* opening = " SET ";
  for (const SqlUpdateSet* assignment : node.setRow) {
    const SqlColNode& column = *assignment->column;
    SqlValExp& exp = *assignment->value;
    // Of several values for one column the last counts, and a database may take only one.
    if (node.setRow.find([&](const SqlUpdateSet* other) {
          return other->column->columnNumber == column.columnNumber &&
                 other->column->resultPosition > column.resultPosition;
        })) {
      continue;
    }
    put(std::exchange(opening, ", "));
    names_.erase(&table);  // the column before the = is written without its table
    formatColumn(column);
    names_[&table] = table.location->name;
    put(" = ");
    if (keepsColumn(*assignment)) {
      formatColumn(*exp.column());
      continue;
    }
    if (!target_.isFixed(exp)) {
      result(exp, false);
      continue;
    }
    const Value value =
        valueForColumn(target_.statement().connection, *target_.statement().executionTree, column,
                       valueOf(exp, typeStoredIn(column, exp.resultType.code)), exp.query());
    put(target_.isMoney(column) ? "CAST(" : "");
    marker(isTranslated(&column)
               ? target_.connection().translate(Direction::kToDatabase, column, value, memory_)
               : value);
    put(target_.isMoney(column) ? " AS NUMERIC)" : "");
  }
  names_[&table] = table.location->name;
  put(maySeeChanges && isUpdate ? " FROM (SELECT 1)" : "");
  if (node.where) {
    put(" WHERE ");
    formatLogicExpression(*node.where);
  }
  if (maySeeChanges && !isUpdate) {
    const SqlColNode& column = *table.columns.front();
    put(" AND (SELECT ");
    formatColumn(column);
    put(" IS ");
    formatColumn(column);
    put(")");
  }
  return std::move(out_);
}

}  // namespace engine
