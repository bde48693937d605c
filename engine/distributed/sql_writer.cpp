// The statements, and the conditions. Values and expressions are in sql_writer_values.cpp.
#include "engine/distributed/sql_writer.h"

#include <cmath>

#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/exec/direct_reader.h"
#include "engine/plan/chains.h"
#include "engine/tree/spelling.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "engine/validate/validate.h"
#include "platform/text.h"

namespace engine {
namespace {

// A longer chain of ANDs or ORs is written in halves, since databases limit the depth of a tree.
constexpr size_t kLongestFlatChain = 64;

const char* signOf(uint32_t op) {
  // By the bits kOpEqual, kOpLess and kOpGreater. NOT turns all three round.
  constexpr const char* kSigns[] = {"", " = ", " < ", " <= ", " > ", " >= ", " <> ", ""};
  return kSigns[op & kOpNot ? ~op & kOpComparison : op & kOpComparison];
}

// One that Latin-1 lacks.
bool hasRareCharacter(std::string_view utf8) {
  constexpr unsigned char kLastStartInLatin1 = 0xC3;
  return std::ranges::any_of(utf8, [](unsigned char byte) { return byte > kLastStartInLatin1; });
}

const char* truth(bool holds) { return holds ? " 1=1 " : " 0=1 "; }

bool isSameColumn(const SqlValExp& a, const SqlValExp& b) {
  return a.evalClass == EvalClass::kColumn && b.evalClass == EvalClass::kColumn &&
         a.column()->table == b.column()->table &&
         a.column()->columnNumber == b.column()->columnNumber;
}

// As databases write it: a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11.
bool isUuid(std::u16string_view text) {
  constexpr std::string_view kForm = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
  return std::ranges::equal(text, kForm, [](char16_t unit, char form) {
    return form == '-' ? unit == '-' : (unit >= '0' && unit <= '9') || (unit >= 'a' && unit <= 'f');
  });
}

// Databases cut long names, and not every character reaches them.
bool isTakenEverywhere(std::u16string_view alias) {
  constexpr size_t kLongestAlias = 30;
  return !alias.empty() && alias.size() <= kLongestAlias && alias.back() != ' ' &&
         std::ranges::all_of(alias, [](char16_t unit) { return unit >= ' ' && unit <= '~'; });
}

}  // namespace

std::u16string quotedForDatabase(std::u16string_view name) {
  std::u16string quoted = u"\"";
  for (const char16_t unit : name) quoted.append(unit == '"' ? 2 : 1, unit);
  return quoted + u'"';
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

// ---- Statements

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
    put(std::exchange(opening, " AND "), "( ");
    formatInValues(cond, block.keys[i]);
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
  return std::move(out_);
}

void SqlWriter::selectList(const TableGroup& group) {
  put(group.pushes(kStepDistinct) && group.query.distinct ? "SELECT DISTINCT " : "SELECT ");
  if (group.outputs.empty()) put("1");
  const Dialect& dialect = target_.dialect();
  const char* separator = "";
  const bool isOnlyTested = isOnlyTestedForRows(group.query);
  for (const auto& [slot, exp, column] : group.outputs) {
    const bool average = exp && target_.isAverageToCut(*exp);
    const bool floating = average || isFloating(exp ? exp->resultType.code : column->type.code);
    put(std::exchange(separator, ", "), floating ? dialect.beforeFloating : "");
    const bool isOfGroup = group.pushes(kStepSetFunctions) && isGrouped(group.query);
    // A text in a column that only COUNT(*) or EXISTS (SELECT *) reads is no reason to fail.
    const bool isUsed =
        column ? !column->isOnlyCounted && (!isOnlyTested || column->usage & kUsedInCondition)
               : !isOnlyTested;
    const bool isNeeded = isUsed || !dialect.storesAnything;
    !isNeeded ? put("NULL") : column ? formatColumn(*column) : result(*exp, isOfGroup);
    put(floating ? dialect.afterFloating : "");
  }
  out_.selectsMarkers = !out_.parameters.empty();
  const auto isRare = [](const Value& value) {
    return isText(value.type) && !value.isNull() && hasRareCharacter(displayText(value));
  };
  out_.selectsRareTexts =
      hasRareCharacter(platform::toUtf8(out_.text)) || std::ranges::any_of(out_.parameters, isRare);
}

void SqlWriter::subquery(SqlStmtNode& query, bool readsValues) {
  const Target::Inside inside(target_, query);
  std::vector<TableGroup::Member> members;
  for (const SqlTableNode* table : query.tables)
    members.push_back({table, table->joinCondition, table->joinType == SqlJoinType::kLeft});
  nameTables(members);
  const char* opening = query.distinct ? "(SELECT DISTINCT " : "(SELECT ";
  if (readsValues || isGrouped(query)) {
    for (SqlValExp* item : query.selectList) {
      put(std::exchange(opening, ", "));
      formatValueExpression(*item);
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
    on ? formatLogicExpression(*on) : put(truth(true));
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
    written(meaningOf(*key, query));
  }
  if (!query.having) return;
  put(" HAVING ");
  formatLogicExpression(*query.having);
}

void SqlWriter::formatOrderByList(const TableGroup& group) {
  const Dialect& dialect = target_.dialect();
  const char* opening = " ORDER BY ";
  for (SqlValExp* key : group.query.orderBy) {
    put(std::exchange(opening, ", "));
    SqlValExp& meant = meaningOf(*key, group.query);
    const bool wrapped = isFloating(meant.resultType.code) && !dialect.beforeFloating.empty();
    // A select item goes by its number, unless the dialect's wrapping has made a text of it.
    if (&meant != key && group.pushes(kStepSetFunctions) && !wrapped) {
      put(formatted("%d", key->column()->resultPosition + 1));
    } else {
      written(meant);
    }
    const bool descending = key->sortOrder == SqlSortOrder::kDescending;
    put(descending ? " DESC" : key->sortOrder == SqlSortOrder::kAscending ? " ASC" : "");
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

DatabaseText SqlWriter::updateOrDelete(SqlStmtNode& node) {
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
    if (!target_.isFixed(exp)) {
      result(exp, false);
      continue;
    }
    const Value value =
        valueForColumn(target_.statement().connection, *target_.statement().executionTree, column,
                       valueOf(exp, column.type.code));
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

// ---- Conditions

// Planning has left no NOT above a condition, so an unknown one may be written as false.
void SqlWriter::formatLogicExpression(SqlLogicExp& exp) {
  put("( ");
  if (exp.cond) {
    formatDatabaseQueryCondition(*exp.cond);
    leaveOutEmptyTexts(*exp.cond);
  } else {
    const Operands operands = chainOperands(&exp, exp.type);
    if (exp.type != SqlLogicType::kOr || !isInList(operands)) {
      chain(operands, exp.type == SqlLogicType::kAnd ? " AND " : " OR ");
    } else {
      inList(operands);
    }
  }
  put(" )");
}

void SqlWriter::chain(std::span<SqlLogicExp* const> operands, const char* word) {
  if (operands.size() > kLongestFlatChain) {
    put("( ");
    chain(operands.first(operands.size() / 2), word);
    put(" )", word, "( ");
    chain(operands.subspan(operands.size() / 2), word);
    return put(" )");
  }
  for (SqlLogicExp* each : operands) {
    if (each != operands.front()) put(word);
    formatLogicExpression(*each);
  }
}

// Whether they are what planning makes of `column IN (values)`, and may be written so.
bool SqlWriter::isInList(std::span<SqlLogicExp* const> alternatives) {
  const SqlCond* first = alternatives.front()->cond;
  // Some databases give the values of a list one type, in which a REAL is no longer itself.
  return first && first->compareType != SQL_REAL && !target_.isForeign(*first->left) &&
         target_.isWritten(*first->left, *first) &&
         std::ranges::all_of(alternatives, [&](const SqlLogicExp* each) {
           return each->cond && each->cond->op == kOpEqual &&
                  (!target_.namesCollations() || each->cond->compareType == first->compareType) &&
                  isSameColumn(*each->cond->left, *first->left) &&
                  each->cond->right->evalClass == EvalClass::kConstant &&
                  !each->cond->right->query();
         });
}

void SqlWriter::inList(std::span<SqlLogicExp* const> alternatives) {
  const SqlCond& first = *alternatives.front()->cond;
  if (target_.namesCollations()) {
    std::vector<Value> values;
    for (const SqlLogicExp* each : alternatives)
      values.push_back(valueOf(*each->cond->right, first.compareType));
    return formatInValues(first, std::move(values));
  }
  operand(*first.left, first);
  const char* opening = " IN (";
  for (const SqlLogicExp* each : alternatives) {
    put(std::exchange(opening, ", "));
    operand(*each->cond->right, *each->cond);
  }
  // The values may all be the same.
  const Value value =
      forComparison(valueOf(*alternatives.front()->cond->right, first.compareType), first);
  put(isFiner(value, first) ? ", NULL)" : ")");
}

void SqlWriter::formatDatabaseQueryCondition(const SqlCond& cond) {
  if (target_.isDecided(cond))
    return put(truth(target_.statement().evaluator->holds(cond, outerRow_)));
  const bool negated = cond.op & kOpNot;
  if (cond.op & (kOpExists | kOpUnique)) {
    put(negated ? " NOT " : "", cond.op & kOpExists ? " EXISTS " : " UNIQUE ");
    return subquery(*cond.left->query(), cond.op & kOpUnique);
  }
  if (rangeOf(cond)) return range(cond);
  if (cond.op & (kOpOpenLeft | kOpOpenRight) ||
      (cond.op & kOpBetween && !negated &&
       (isText(cond.compareType) ? target_.namesCollations() : target_.dialect().seeksAsStored))) {
    comparison(cond, cond.left, kOpGreater | (cond.op & kOpOpenLeft ? 0u : kOpEqual), cond.right);
    put(" AND ");
    return comparison(cond, cond.left, kOpLess | (cond.op & kOpOpenRight ? 0u : kOpEqual),
                      cond.third);
  }
  if (cond.op & (kOpComparison | kOpIn))
    return comparison(cond, cond.left, cond.op & kOpIn ? cond.op | kOpEqual : cond.op, cond.right);

  operand(*cond.left, cond);
  // A text such as N/A is no time, and greater than any to SQLite.
  const bool mayBeNoTime =
      target_.dialect().storesAnything && isDateTime(cond.left->resultType.code);
  if (cond.op & kOpIsNull)
    return put(!negated ? " IS NULL " : mayBeNoTime ? " < ':' " : " IS NOT NULL ");
  const bool like = cond.op & kOpLike;
  put(negated ? " NOT " : "", like ? " LIKE " : " BETWEEN ");
  operand(*cond.right, cond);
  if (!cond.third) return;
  put(like ? " ESCAPE " : " AND ");
  operand(*cond.third, cond);
}

void SqlWriter::comparison(const SqlCond& cond, SqlValExp* left, uint32_t op, SqlValExp* right) {
  // An index on a UUID doesn't help to find its text.
  if (target_.isUuid(*left)) {
    if (target_.isUuid(*right)) {
      written(*left);
      put(signOf(op));
      return written(*right);
    }
    const Value value = convert(valueOf(*right, SQL_WVARCHAR), SQL_WVARCHAR, memory_);
    if (!value.isNull() && isUuid(value.wideText())) {
      written(*left);
      put(signOf(op));
      return formatLiteral(value);
    }
  }
  // By custom the side with the "(+)" is the second.
  if (markedTable_ && left->column() && left->column()->table == markedTable_) {
    std::swap(left, right);
    if (op & (kOpLess | kOpGreater)) op ^= kOpLess | kOpGreater;
  }
  if (target_.namesCollations() && target_.isFixed(*right)) {
    const Value value = forComparison(valueOf(*right, cond.compareType), cond);
    if (isComparedByBytes(value)) {
      byBytes(*left, cond);
      put(signOf(op));
      return utf8Of(value);
    }
  }
  if (target_.dialect().seeksAsStored && target_.isFixed(*right) &&
      !target_.isWritten(*right, cond)) {
    const Value value = forComparison(valueOf(*right, cond.compareType), cond);
    // Nor does an unsigned column hold a negative number, or a YEAR what follows 2155.
    constexpr int kLastYear = 2155;
    const bool isBeyond =
        isInteger(value.type) && !value.isNull() &&
        (value.integer < 0 || (left->resultType.code == SQL_SMALLINT && value.integer > kLastYear));
    if (isFiner(value, cond) || (isBeyond && op & (kOpLess | kOpGreater)))
      return finerValue(cond, *left, op, value);
  }
  operand(*left, cond);
  put(signOf(op));
  operand(*right, cond);
}

// IN, ANY, SOME and ALL.
void SqlWriter::range(const SqlCond& cond) {
  SqlStmtNode& query = *rangeOf(cond);
  if (target_.mergesSubquery(cond)) {
    operand(*cond.left, cond);
    put(cond.op & kOpIn ? (cond.op & kOpNot ? " NOT IN " : " IN ") : signOf(cond.op));
    for (const Spelling& quantifier : kQuantifierWords) {
      if (cond.op & quantifier.bit) put(quantifier.word);
    }
    return subquery(query, true);
  }
  const std::span<const Value> found = target_.statement().evaluator->valuesOf(query, outerRow_);
  std::vector<Value> values(found.begin(), found.end());
  // A value that can't be compared counts as a NULL, with which these would find no row. As for the
  // engine, that is an error if it comes from a subquery.
  const bool needsAll = query.isQuery() && cond.op & (kOpNot | kOpAll);
  for (const Value& value : needsAll ? found : std::span<const Value>()) {
    Value compared = value;
    if (!makeComparable(compared, cond.compareType, memory_))
      convertFound(value, cond.compareType, memory_);
  }
  if (cond.op & kOpIn) return formatInValues(cond, std::move(values));
  if (values.empty()) return put(truth(cond.op & kOpAll));

  const char* separator = "";
  for (const Value& value : values) {
    put(std::exchange(separator, cond.op & kOpAll ? " AND " : " OR "), "( ");
    const Value compared = forComparison(value, cond);
    if (isFiner(compared, cond)) {
      finerValue(cond, *cond.left, cond.op, compared);
    } else {
      const bool asBytes = isComparedByBytes(compared);
      asBytes ? byBytes(*cond.left, cond) : operand(*cond.left, cond);
      put(signOf(cond.op));
      asBytes ? utf8Of(compared) : formatCompared(compared, cond);
    }
    put(" )");
  }
}

// The left side of `cond`, and the distinct values in order, NULL first.
void SqlWriter::formatInValues(const SqlCond& cond, std::vector<Value> values) {
  // Another text is no UUID's, and in the list it would be an error.
  const bool areUuids = target_.isUuid(*cond.left) && !(cond.op & kOpNot);
  if (areUuids) {
    std::erase_if(values, [&](const Value& value) {
      return value.isNull() || !isUuid(convert(value, SQL_WVARCHAR, memory_).wideText());
    });
  }
  if (values.empty()) return put(truth(cond.op & kOpNot));
  for (Value& value : values) value = forComparison(value, cond);
  const auto before = [](const Value& a, const Value& b) {
    if (a.isNull() || b.isNull()) return !b.isNull();
    const int order = compareValues(a, b);
    // The engine compares only the whole seconds of a TIME, and the database all.
    return order < 0 || (order == 0 && a.type == SQL_TIME && b.type == SQL_TIME &&
                         a.dateTime->fraction < b.dateTime->fraction);
  };
  std::ranges::sort(values, before);
  // The collation of one value would be that of the whole list, so those with one have their own.
  const auto others = std::stable_partition(values.begin(), values.end(), [&](const Value& value) {
    return !target_.namesCollationOf(value);
  });
  const std::span<const Value> all = values;
  const size_t plain = others - values.begin();
  const char* separator = "";
  for (const std::span<const Value> list : {all.first(plain), all.subspan(plain)}) {
    if (list.empty()) continue;
    const bool asBytes = isComparedByBytes(list.front());
    put(std::exchange(separator, cond.op & kOpNot ? " AND " : " OR "));
    asBytes    ? byBytes(*cond.left, cond)
    : areUuids ? written(*cond.left)
               : operand(*cond.left, cond);
    put(cond.op & kOpNot ? " NOT IN (" : " IN (");
    for (size_t i = 0; i < list.size(); ++i) {
      if (i > 0 && !before(list[i - 1], list[i])) continue;
      put(i > 0 ? ", " : "");
      asBytes ? utf8Of(list[i]) : formatCompared(list[i], cond);
    }
    put(!(cond.op & kOpNot) && isFiner(list.back(), cond) ? ", NULL)" : ")");
  }
}

bool SqlWriter::isFiner(const Value& value, const SqlCond& cond) const {
  constexpr int64_t kSecond = 1'000'000'000;
  const SqlTypeInfo& column = cond.left->resultType;
  if (!target_.dialect().seeksAsStored || value.isNull() || isFloating(column.code)) return false;
  if (isFloating(value.type)) return value.floating() != std::trunc(value.floating());
  int places = isDecimal(value.type) ? DecimalDigits(value.text()).places() : 0;
  if (isDateTime(value.type)) {
    const SqlDateTime& time = *value.dateTime;
    if (column.code == SQL_DATE && (time.hour || time.minute || time.second)) return true;
    for (int64_t rest = time.fraction; rest > 0; rest = rest * 10 % kSecond) ++places;
  }
  return places > std::max<int>(column.scale, 0);
}

// Beside a function of the column, no index gives the MIN or the MAX. No YEAR is less than 9999,
// but all are less than 9999.0.
void SqlWriter::finerValue(const SqlCond& cond, SqlValExp& column, uint32_t op,
                           const Value& value) {
  const bool isEquality = (op & (kOpComparison | kOpNot)) == kOpEqual;
  const char* const places = isInteger(value.type) ? ".0" : "";
  operand(column, cond);
  put(isEquality ? " IN (" : signOf(op));
  formatLiteral(value);
  if (isEquality) return put(places, ", NULL)");
  put(places, " AND COALESCE(");
  operand(column, cond);
  put(")", signOf(op));
  formatLiteral(value);
  put(places);
}

bool SqlWriter::isComparedByBytes(const Value& text) const {
  return !target_.dialect().beforeUtf8.empty() && target_.namesCollationOf(text);
}

void SqlWriter::byBytes(SqlValExp& exp, const SqlCond& cond) {
  put(target_.dialect().beforeUtf8);
  operand(exp, cond);
  put(target_.dialect().afterUtf8);
}

void SqlWriter::operand(SqlValExp& exp, const SqlCond& cond) {
  const Dialect& dialect = target_.dialect();
  if (target_.isForeign(exp) && !(cond.op & kOpIsNull)) {
    // To MariaDB an ENUM is its text beside another one, and only without a CAST an index helps.
    if (exp.column()->operatorSupport & kColumnIsEnum) return written(exp);
    // The text that PostgreSQL casts an address to has a mask, unlike the one that it gives.
    const bool isAddress = exp.column()->operatorSupport & kColumnIsAddress;
    put(isAddress ? "abbrev(" : "CAST(");
    written(exp);
    return isAddress ? put(")") : put(" AS ", dialect.textType, ")");
  }
  if (target_.isWritten(exp, cond)) {
    const bool asNumber = target_.isBoolean(exp) && !(cond.op & kOpIsNull);
    put(asNumber ? dialect.beforeBoolean : "");
    isSought(exp, cond) ? formatColumn(*exp.column()) : written(exp);
    return put(asNumber ? dialect.afterBoolean : "");
  }
  const Value value = forComparison(valueOf(exp, cond.compareType), cond);
  // A database takes a marker for a value of the column's type, which 2.5 beside an integer isn't.
  const bool besideColumn = cond.left->evalClass == EvalClass::kColumn &&
                            !target_.isFixed(*cond.left) && !target_.isMoney(*cond.left->column());
  const bool bound = exp.holds(SqlValType::kParam) && besideColumn && !value.isNull() &&
                     (isText(value.type) || value.type == cond.left->resultType.code) &&
                     !isDecimal(value.type) && value.type != SQL_BIT;
  bound ? marker(value) : formatCompared(value, cond);
}

// In the type of the comparison, and beside a translated column as its code. A value that can't be
// converted makes the comparison unknown, as a NULL does.
Value SqlWriter::forComparison(Value value, const SqlCond& cond) {
  if (!makeComparable(value, cond.compareType, memory_)) return Value::null(cond.compareType);
  const SqlColNode* column = cond.left->column();
  if (!isTranslated(column) || !target_.isOwn(*column)) return value;
  return target_.connection().translate(Direction::kToDatabase, *column, value, memory_);
}

// To PostgreSQL 5.0 is a NUMERIC, beside which it finds no integer by its index. From 2^53 on, that
// also differs from numbers that are the same double. MariaDB finds integers by a list of such
// numbers, but compares each with all of them.
void SqlWriter::formatCompared(const Value& value, const SqlCond& cond) {
  constexpr double kFirstRounded = int64_t{1} << 53;
  const Dialect& dialect = target_.dialect();
  const XoType column = cond.left->resultType.code;
  const bool isOrder = cond.op & (kOpLess | kOpGreater | kOpBetween);
  const bool isSoughtInList = dialect.seeksAsStored && column == SQL_INTEGER && !isOrder;
  if (!(dialect.makesDoubles ? isInteger(column) : isSoughtInList) || !isFloating(value.type) ||
      value.isNull()) {
    return formatLiteral(value);
  }
  const double number = value.floating();
  const bool isRounded = std::abs(number) >= kFirstRounded;
  const bool isWhole = !isRounded && number == std::trunc(number);
  const bool isCast = isRounded && dialect.makesDoubles;
  put(isCast ? "CAST(" : "");
  formatLiteral(isWhole ? Value::ofInteger(static_cast<int64_t>(number), SQL_BIGINT) : value);
  put(isCast ? " AS DOUBLE PRECISION)" : "");
}

}  // namespace engine
