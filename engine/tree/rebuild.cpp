// Rebuilt SQL has every name in quotes and every operand in parentheses, except along a chain such
// as a+b+c: that is written flat, since the parser's stack is too small for thousands of them.
//
// View mode writes from what validation has bound, not from what was written. Every table gets a
// name that no other table of the statement has, and every column is qualified with it. A merged
// table can then give way to its query's tables, and its columns to that query's select items,
// without any name coming to mean something else.
#include "engine/tree/rebuild.h"

#include <unordered_map>
#include <unordered_set>

#include "engine/base/errors.h"
#include "engine/base/strings.h"
#include "engine/tree/interval.h"
#include "engine/tree/spelling.h"
#include "engine/tree/walk.h"
#include "platform/text.h"

namespace engine {
namespace {

using Text = std::u16string_view;

// Joins of more tables than this go without their parentheses.
constexpr int kMaxParenthesizedJoin = 32;

// Only the first character is looked at: "A B" passes, " A" does not. quotedName() fails on what
// is refused here, so callers that have another way to write a name ask first.
bool isQuotable(Text name) { return !name.empty() && !platform::isSpace(name[0]); }

// In view mode a merged table's query is followed without a check, so the flag must not be set on
// a table that has none.
bool isMerged(const SqlTableNode* table) { return table->flags & kTableMerged; }

// Works on a copy, so the statement keeps its processing order. Tables numbered 2, 1, 3 come out
// as 1, 2, 3, but a single table with a join type leaves the whole list as it is.
std::vector<SqlTableNode*> inWrittenOrder(const SqlTableList& list) {
  std::vector<SqlTableNode*> tables(list.begin(), list.end());
  // Explicit joins are never reordered.
  if (std::ranges::all_of(tables, [](auto* t) { return t->joinType == SqlJoinType::kNone; }))
    std::ranges::stable_sort(tables, {}, &SqlTableNode::number);
  return tables;
}

// Builds one text and is then done with: the names, the marker count and the cached answers all
// belong to that text. nameTables() has to run before anything is written in view mode.
class Rebuilder {
 public:
  std::u16string take() { return std::move(out_); }

  // Switches view mode on for the statement that is about to be written.
  void nameTables(SqlStmtNode& root) {
    viewMode_ = true;
    std::unordered_set<std::u16string> taken;
    std::vector<SqlTableNode*> unnamed;
    // A DELETE can't give its table another name.
    if (root.type == DAM_UPDATE || root.type == DAM_DELETE) {
      // The changed table reserves its name before the walk, so that a table of the same name in a
      // subquery has to give way.
      const SqlTableNode* const changed = root.tables.front();
      // The name is kept as written but compared in capitals, so T and t count as the same.
      taken.insert(platform::toUpper(names_[changed] = changed->name));
    }
    // A table keeps its name if it is the first to have it. The others, and all that come out of a
    // merged query, are called SQT1, SQT2 and so on.
    for (SqlStmtNode* stmt : nodesOf<SqlStmtNode>(&root)) {
      // Set when the statement is the query of a table; for a subquery in an expression the cast
      // gives null.
      auto* holder = nodeCast<SqlTableNode>(stmt->parent);
      for (SqlTableNode* table : inWrittenOrder(stmt->tables)) {
        // A merged table is never written itself, only the tables of its query. The second test
        // skips the changed table, which has its name already.
        if (isMerged(table) || names_.contains(table)) continue;
        const Text name = table->visibleName();
        if (stmt->type == DAM_INSERT) {
          // Nothing refers to the target of an INSERT by this name: insert() writes it without an
          // alias and its columns unqualified. So it doesn't reserve the name either.
          names_[table] = name;
        } else if (!(holder && isMerged(holder)) && isQuotable(name) &&
                   taken.insert(platform::toUpper(name)).second) {
          // The insert into `taken` is the last part of the test, so a name turned down for
          // another reason stays free for a later table.
          names_[table] = name;
        } else {
          // Numbers must wait until the walk is over, as a table further on may really be called
          // SQT1.
          unnamed.push_back(table);
        }
      }
    }
    int count = 0;
    for (SqlTableNode* table : unnamed) {
      // If SQT1 is taken, the first unnamed table becomes SQT2. The count never goes back, so the
      // made-up names also differ from each other.
      do {
        names_[table] = platform::toUtf16(formatted("SQT%d", ++count));
      } while (taken.contains(names_[table]));
    }
  }

  // Unions are written in a loop, with ORDER BY once at the end, taken from the first member. A
  // bare list of rows (DAM_TABLE) is refused here, so insert() and value() handle it before they
  // call this.
  void statement(SqlStmtNode& stmt, bool namedByPosition = false) {
    if (stmt.type == DAM_INSERT) return insert(stmt);
    if (stmt.type == DAM_UPDATE || stmt.type == DAM_DELETE) return updateOrDelete(stmt);
    if (!stmt.isQuery()) refuse("Invalid Stmt Type:%d", stmt.type);
    for (SqlStmtNode* member = &stmt; member; member = member->nextUnion) {
      select(*member, namedByPosition);
      if (member->nextUnion) put(member->unionAll ? " UNION ALL " : " UNION ");
    }
    list(stmt.orderBy, " ORDER BY ", [&](SqlValExp* key) {
      const SqlColNode* column = key->column();
      // A key that is a result column is written by its number, which holds whatever alias that
      // column gets. Position 1 becomes 2, since SQL counts from 1. With a set function the key is
      // no longer that column and is written out.
      if (column && column->resultPosition != kNotSet && !key->setFunctions) {
        put(formatted("%d", column->resultPosition + 1));
        // expression() would have added the direction; the number needs it separately.
        sortOrder(*key);
      } else {
        expression(*key);
      }
    });
  }

  void tableList(const SqlTableList& list) {
    const std::vector<SqlTableNode*> tables = inWrittenOrder(list);
    // The test of the count comes first below, which also keeps begin() + 1 within the list when
    // there are no tables.
    const int count = list.size();
    // A plain chain of joins is written ((a JOIN b ON ...) JOIN c ON ...) JOIN d ON ...
    const bool parenthesized =
        count > 2 && count <= kMaxParenthesizedJoin &&
        std::ranges::is_sorted(tables, {}, &SqlTableNode::writtenPosition) &&
        std::all_of(tables.begin() + 1, tables.end(), [](auto* t) { return t->joinCondition; });
    // Four tables open two parentheses here. They are closed after the second and the third table,
    // further down in the loop.
    if (parenthesized) out_.append(count - 2, '(');
    std::vector<size_t> starts;  // where each table's text begins in out_
    for (int i = 0; i < count; ++i) {
      SqlTableNode& current = *tables[i];
      if (i > 0 && !current.joinCondition) put(", ");
      // Noted after the comma, so that text cut from here on starts with the table itself.
      starts.push_back(out_.size());
      // The parser turns a RIGHT JOIN (b JOIN c) into b JOIN c LEFT JOIN a. For the columns of *,
      // such a table, written before those from `first` on, goes back in front of them. What is
      // bound has no *, and a (+) may have moved its tables.
      int first = i;
      // Steps back over the neighbours that were written after this table. If b, c and a are held
      // in this order but a was written first, `first` goes from 2 to 0.
      while (!viewMode_ && first > 0 &&
             tables[first - 1]->writtenPosition > current.writtenPosition)
        --first;
      if (!current.joinCondition) {
        table(current);
      } else if (i - first < 2) {
        put(" ", joinWords(current.joinType));
        table(current);
      } else {
        // The text of the tables stepped over is cut off and put back behind this one, in
        // parentheses. As the sides have changed places, the join is mirrored: b JOIN c LEFT JOIN
        // a becomes a RIGHT JOIN (b JOIN c).
        const std::u16string nested = out_.substr(starts[first]);
        out_.resize(starts[first]);
        table(current);
        put(" ", joinWords(mirrored(current.joinType)), "(", nested, ")");
      }
      if (current.joinCondition) {
        put(" ON ");
        logic(*current.joinCondition);
      }
      if (parenthesized && i > 0 && i < count - 1) put(") ");
    }
  }

  // Operands joined by the same operator share one pair of parentheses: a AND b AND c gives "( ( a
  // )AND( b )AND( c ) )". The words need no spaces, since each operand brings its own parentheses.
  void logic(SqlLogicExp& exp) {
    put("( ");
    if (exp.type == SqlLogicType::kCond) {
      condition(*exp.cond);
    } else if (exp.type == SqlLogicType::kNot) {
      put("NOT");
      logic(*exp.left);
    } else {
      const char* separator = "";
      for (SqlLogicExp* operand : chainOperands(&exp, exp.type)) {
        put(std::exchange(separator, exp.type == SqlLogicType::kAnd ? "AND" : "OR"));
        logic(*operand);
      }
    }
    put(" )");
  }

  void expression(SqlValExp& exp) {
    operand(exp);
    sortOrder(exp);
  }

  void expressions(const SqlValExpList& items, const char* opening = "") {
    list(items, opening, [&](SqlValExp* exp) { expression(*exp); });
  }

  // A name that can't be quoted is written as a string instead, where quotedName() would fail. The
  // blanks around it let the callers go on without adding any.
  void alias(Text name) {
    if (name.empty()) return;
    put(" AS ");
    isQuotable(name) ? put(quotedName(name)) : string(name);
    put(' ');
  }

  bool keepsViews = false;      // view mode leaves them as names
  // Set by value() and read by rebuildForOthers() once the whole text is written.
  bool numbersMarkers = false;  // some that have been written

 private:
  template <class... Arguments>
  [[noreturn]] static void refuse(const char* pattern, const Arguments&... arguments) {
    failWithText(Message::General, formatted(pattern, arguments...));
  }

  void add(Text text) { out_ += text; }
  // Narrow text is converted on its way in; `out_` is UTF-16 throughout.
  void add(std::string_view text) { platform::appendUtf16(out_, text); }
  void add(char sign) { out_ += sign; }
  template <class... Pieces>
  void put(const Pieces&... pieces) {
    (add(pieces), ...);
  }

  // `opening` goes before the first item and a comma before the others, so an empty list writes
  // nothing, not even its keyword. The parameter is a copy: the exchange doesn't reach the caller.
  template <class List, class Write>
  void list(const List& items, const char* opening, Write write) {
    for (auto* item : items) {
      put(std::exchange(opening, ", "));
      write(item);
    }
  }

  // A quote inside is doubled: O'Neil becomes 'O''Neil'.
  void string(Text text) {
    put('\'');
    for (char16_t unit : text) out_.append(unit == '\'' ? 2 : 1, unit);
    put('\'');
  }

  void insert(SqlStmtNode& stmt) {
    put("INSERT INTO ");
    tableName(*stmt.tables.front());
    list(stmt.insertColumns, "( ", [&](SqlColNode* target) { put(quotedName(target->name)); });
    put(stmt.insertColumns.empty() ? " " : ")");
    // Rows of values are no statement of their own. Two rows of two are written as VALUES ((1, 2),
    // (3, 4)), with the outer parenthesis closed at the end.
    if (stmt.source->type != DAM_TABLE) return statement(*stmt.source);
    list(stmt.source->rows, "VALUES (", [&](SqlUpdateSetList* row) {
      list(*row, "(", [&](SqlUpdateSet* item) { bare(*item->value); });
      put(")");
    });
    put(")");
  }

  void updateOrDelete(SqlStmtNode& stmt) {
    put(stmt.type == DAM_UPDATE ? "UPDATE " : "DELETE FROM ");
    table(*stmt.tables.front());
    list(stmt.setRow, " SET ", [&](SqlUpdateSet* item) {
      // Columns being set are written without their table, also in view mode.
      put(quotedName(item->column->name), " = ");
      operand(*item->value);
    });
    const char* opening = " WHERE ";
    conditionsOf(stmt, opening);
  }

  void select(SqlStmtNode& stmt, bool namedByPosition) {
    put(stmt.distinct ? "SELECT DISTINCT " : "SELECT ");
    // Compared with kNotSet and not with 0, so that TOP 0 is kept.
    if (stmt.top != kNotSet)
      put(formatted("TOP %d %s", stmt.top, stmt.topPercent ? "PERCENT " : ""));
    int position = 0;
    for (SqlValExp* item : stmt.selectList) {
      // Columns that the engine added are left out and not counted, so the positional names run on
      // without a gap.
      if (item->column() && item->column()->resultFlags & kAddedByEngine) continue;
      if (position > 0) put(", ");
      operand(*item);
      // Both arms become a view. The positional name is a temporary that lives until the call
      // ends, which is long enough because alias() copies it into the text.
      alias(namedByPosition ? positionalName(position) : Text(item->name));
      put(' ');
      ++position;
    }
    if (!stmt.tables.empty()) put(" FROM ");
    tableList(stmt.tables);
    const char* opening = " WHERE ";
    conditionsOf(stmt, opening);
    expressions(stmt.groupBy, " GROUP BY ");
    if (stmt.having) {
      put(" HAVING ");
      logic(*stmt.having);
    }
    if (stmt.type == DAM_SELECT_FOR_UPDATE) put(stmt.noWait ? " FOR UPDATE NOWAIT" : " FOR UPDATE");
    if (stmt.joinOrderHint.empty()) return;
    put(" HINT JOIN (");
    // In view mode the hint names the tables in the order of the statement's own list, and not in
    // written order as FROM does.
    viewMode_ ? processOrder(stmt) : tableList(stmt.joinOrderHint);
    put(")");
  }

  // The WHERE of each merged query, and then the statement's own.
  void conditionsOf(SqlStmtNode& stmt, const char*& opening) {
    // `opening` is shared by reference through the recursion, so whichever condition comes first
    // gets WHERE and the later ones AND. A merged query with x inside a statement with y gives "
    // WHERE ( x ) AND ( y )".
    for (SqlTableNode* table : stmt.tables) {
      if (viewMode_ && isMerged(table)) conditionsOf(*table->query, opening);
    }
    if (!stmt.where) return;
    put(std::exchange(opening, " AND "));
    logic(*stmt.where);
  }

  // A merged table is replaced by the tables of its query, at any depth. at() throws for a table
  // that nameTables() has not seen.
  void processOrder(SqlStmtNode& stmt) {
    list(stmt.tables, "", [&](SqlTableNode* table) {
      isMerged(table) ? processOrder(*table->query) : put(quotedName(names_.at(table)));
    });
  }

  // The qualifier is written only together with an owner.
  void tableName(const SqlTableNode& table) {
    if (!table.owner.empty()) {
      if (!table.qualifier.empty()) put(quotedName(table.qualifier), ".");
      put(quotedName(table.owner), ".");
    }
    put(quotedName(table.name));
  }

  void table(SqlTableNode& table) {
    // The tables of a merged query take its place in the list with no parentheses or alias; its
    // conditions are picked up by conditionsOf().
    if (viewMode_ && isMerged(&table)) return tableList(table.query->tables);
    // A derived table is always written as its query. A view stays a name outside view mode, and
    // also with keepsViews if its columns can be told by name; otherwise they need the positional
    // names that only a written query can give them.
    const bool isView = table.flags & kTableView;
    const bool asQuery =
        table.query && (!isView || (viewMode_ && !(keepsViews && hasUsableNames(table))));
    if (asQuery) {
      put(" ( ");
      // column() makes the same test when it refers to this table, so both sides use either the
      // real names or the positional ones.
      statement(*table.query, viewMode_ && !hasUsableNames(table));
      put(" ) ");
    } else {
      tableName(table);
    }
    if (!viewMode_) return alias(table.alias);
    // A table that kept its own name needs no alias. This is also what leaves the changed table of
    // an UPDATE or DELETE without one.
    if (asQuery || names_.at(&table) != table.name) alias(names_.at(&table));
  }

  // Whether each column of a table with a query can be told by its name.
  bool hasUsableNames(const SqlTableNode& table) {
    // This is asked for each column written, so the answer is kept. On a later call isNew is
    // false, the loop is skipped and the stored answer stands. One empty or repeated name settles
    // it: A and a together give false.
    auto [known, isNew] = usableNames_.try_emplace(&table, true);
    std::unordered_set<std::u16string> names;
    for (int i = 0; isNew && i < table.columns.size(); ++i) {
      const Text name = table.columns[i]->name;
      if (!isQuotable(name) || !names.insert(platform::toUpper(name)).second) known->second = false;
    }
    return known->second;
  }

  void condition(SqlCond& cond) {
    const char* negation = cond.op & kOpNot ? " NOT " : "";
    if (cond.op & (kOpExists | kOpUnique)) {
      put(negation, cond.op & kOpExists ? " EXISTS " : " UNIQUE ");
      return expression(*cond.left);
    }
    // Must come before the branches below, since a range with an open bound would otherwise be
    // written as a plain BETWEEN.
    if (cond.op & (kOpOpenLeft | kOpOpenRight)) return openRange(cond);
    if (cond.op & kOpComparison) return comparison(*cond.left, cond.op, *cond.right);
    expression(*cond.left);
    if (cond.op & kOpIsNull) {
      // Here the negation goes inside the words, while LIKE, IN and BETWEEN have it in front.
      put(cond.op & kOpNot ? " IS NOT NULL " : " IS NULL ");
    } else if (cond.op & kOpLike) {
      put(negation, " LIKE ");
      bare(*cond.right);
      if (!cond.third) return;
      put(" ESCAPE ");
      bare(*cond.third);
    } else if (cond.op & kOpIn) {
      put(negation, " IN ");
      expression(*cond.right);
    } else {
      // Whatever is left is taken for a range, so both `right` and `third` must be there.
      put(negation, " BETWEEN ");
      expression(*cond.right);
      put(" AND ");
      expression(*cond.third);
    }
  }

  void comparison(SqlValExp& left, uint32_t op, SqlValExp& right) {
    uint32_t relation = op & kOpComparison;
    // Flipping all three bits gives the opposite sign, so no NOT is written: < is 2, and 2 ^ 7 is
    // 5, which is >=.
    if (op & kOpNot) relation ^= kOpComparison;
    // By the bits kOpEqual, kOpLess and kOpGreater.
    constexpr const char* kSigns[] = {"", "=", "<", "<=", ">", ">=", "!=", ""};
    expression(left);
    put(" ", kSigns[relation], " ");
    for (const Spelling& quantifier : kQuantifierWords) {
      if (op & quantifier.bit) put(quantifier.word);
    }
    expression(right);
  }

  // SQL has no BETWEEN that leaves out a bound.
  void openRange(SqlCond& cond) {
    // The NOT has to go around both comparisons. Turning each sign instead would also need an OR
    // in place of the AND.
    put(cond.op & kOpNot ? "NOT( " : "( ");
    // An open side takes the strict sign: x from 1 to 5 with the left side open gives x > 1 AND x
    // <= 5. The left operand is written twice, and so is any marker in it.
    comparison(*cond.left, cond.op & kOpOpenLeft ? kOpGreater : kOpGreater | kOpEqual, *cond.right);
    put(" AND ");
    comparison(*cond.left, cond.op & kOpOpenRight ? kOpLess : kOpLess | kOpEqual, *cond.third);
    put(" )");
  }

  // Indexed by the value of the enum, so the words must stay in its order. No direction still
  // writes a blank.
  void sortOrder(const SqlValExp& exp) {
    constexpr const char* kWords[] = {" ", " ASC", " DESC"};
    put(kWords[static_cast<int>(exp.sortOrder)]);
  }

  // An expression in its parentheses, which are those of its set function if it has one.
  void operand(SqlValExp& exp) {
    // A star can't stand in parentheses, unless they are those of a function.
    if (exp.column() && exp.column()->isStar() && !exp.setFunctions) return bare(exp);
    if (exp.negated) put(" -");
    int open = 0;
    for (const Spelling& function : kSetFunctionWords) {
      if (!(exp.setFunctions & function.bit)) continue;
      // A nested function is written twice, but a count of all rows just once. For SUM over SUM of
      // x this gives "SUM ( SUM ( x))": `open` ends at 2 and so many parentheses are closed.
      for (int i = exp.nestedSetFunction && function.bit != kSetCountAll ? 2 : 1; i > 0; --i) {
        put(open++ ? "( " : "", function.word, function.bit == kSetCountAll ? "  " : " ");
      }
    }
    put(exp.setFunctions & kSetDistinct ? "( DISTINCT " : "( ");
    // The parentheses of the function don't count as those of the subquery, which needs a pair of
    // its own.
    const bool needsOwn = exp.setFunctions && exp.query();
    if (needsOwn) put("( ");
    bare(exp);
    // Without a function `open` is 0, yet the expression's own parenthesis has to be closed.
    out_.append(std::max(open, 1) + needsOwn, ')');
  }

  // Leaves out the parentheses, the sign and the set functions, which are the business of
  // operand(). All types not listed here must be arithmetic.
  void bare(SqlValExp& exp) {
    switch (exp.type) {
      case SqlExpType::kVal: return value(*exp.value);
      case SqlExpType::kScalar: return call(*exp.call);
      case SqlExpType::kCase: return caseExpression(*exp.caseExp);
      default: return arithmetic(exp);
    }
  }

  // Written in a loop along the left side. Right operands go through expression() and keep their
  // parentheses, so a-(b-c) doesn't turn into a-b-c.
  void arithmetic(SqlValExp& exp) {
    const std::vector<SqlValExp*> chain = arithmeticChain(&exp);
    // The chain is computed from the left, so only a sum that is then multiplied or divided needs
    // parentheses: (a + b) * c + d. They all open at the very start.
    auto isSumInProduct = [&](size_t i) {
      // For ((a + b) * c + d) * e the links are +, *, + and *. The first and the third are sums
      // followed by a product, so two parentheses open at the start and close after b and after d.
      return i + 1 < chain.size() && !chain[i]->isProduct() && chain[i + 1]->isProduct();
    };
    for (size_t i = 0; i < chain.size(); ++i) put(isSumInProduct(i) ? "( " : "");
    expression(*chain.front()->left);
    for (size_t i = 0; i < chain.size(); ++i) {
      put(operatorSign(chain[i]->type));
      expression(*chain[i]->right);
      put(isSumInProduct(i) ? ") " : "");
    }
  }

  void call(SqlScalarCall& call) {
    // Only a CAST with a known result type has the AS form; without one it is written as an
    // ordinary call.
    if (call.resultType == XO_TYPE_NONE || !sameName(call.name, "CAST")) {
      put(quotedName(platform::toUtf16(call.name)), "(");
      expressions(call.arguments);
      return put(")");
    }
    const char* type = call.resultType == XO_TYPE_ANY ? "VARIANT"
                       : call.resultType == 0         ? "NULL"
                                                      : getSqlTypeName(call.resultType);
    if (!type) refuse("Invalid Scalar function ResXoType:%d", call.resultType);
    put(call.name, "(");
    expressions(call.arguments);
    put(" AS ", type);
    // A decimal with a scale gets both numbers, with a negative precision written as 0. Other
    // types get a length only if it is above 0.
    if (call.scale != kNotSet && isDecimal(call.resultType)) {
      put(formatted("(%d, %d)", std::max(call.precision, 0), call.scale));
    } else if (call.precision > 0) {
      put(formatted("(%d)", call.precision));
    }
    put(")");
  }

  void caseExpression(SqlCase& node) {
    put(" CASE ");
    if (node.operand) expression(*node.operand);
    for (SqlCaseWhen* when : node.whens) {
      put(" WHEN ");
      // Without a value to match there must be a condition, as it is read unchecked.
      when->match ? expression(*when->match) : logic(*when->condition);
      put(" THEN ");
      expression(*when->result);
    }
    if (node.otherwise) {
      put(" ELSE ");
      expression(*node.otherwise);
    }
    put(" END ");
  }

  void value(SqlValNode& node) {
    switch (node.type) {
      case SqlValType::kNull: return put("NULL");
      case SqlValType::kColumn: return column(*node.column);
      case SqlValType::kLiteral: return literal(node);
      case SqlValType::kInterval: return interval(*node.value.interval);
      case SqlValType::kParam:
        // Where rewriting has moved or repeated a marker, it is written with its number.
        if (node.param.number == markers_++) return put("?");
        numbersMarkers = true;
        return put(formatted(":%d", node.param.number));
      case SqlValType::kQuery:
        // The rows of a list such as IN (1, 2) are no statement. Just the first value of each row
        // is written.
        if (node.query->type != DAM_TABLE) return statement(*node.query);
        return list(node.query->rows, "", [&](SqlUpdateSetList* row) {
          SqlValExp& element = *row->front()->value;
          const bool plain = element.holds(SqlValType::kLiteral) && !element.setFunctions;
          // bare() would lose a minus or a set function, so only a plain literal goes without
          // parentheses.
          plain && !element.negated ? bare(element) : operand(element);
        });
      default: refuse("Invalid Value Type:%d", node.type);
    }
  }

  void literal(const SqlValNode& node) {
    const Value& v = node.value;
    if (isText(v.type)) {
      if (isNarrowText(v.type)) return string(platform::toUtf16(v.text()));
      put("N ");
      return string(v.wideText());
    }
    if (!isNumber(v.type) && !isDateTime(v.type)) refuse("Invalid Xo Value Type:%d", v.type);
    // The text as it was written is preferred, which keeps its digits; the value is formatted only
    // if there is none.
    const std::string text = node.text.empty() ? displayText(v) : std::string(node.text);
    if (isDateTime(v.type)) {
      put(v.type == SQL_DATE ? "{d " : v.type == SQL_TIME ? "{t " : "{ts ");
      string(platform::toUtf16(text));
      return put("}");
    }
    // Without a point it would be read back as an integer.
    put(text, isFloating(v.type) && text.find_first_of(".eE") == text.npos ? ".0" : "");
  }

  void interval(const SqlInterval& node) {
    // The text may carry a minus of its own. One is added only if the two disagree: a negative
    // interval whose text is '5' needs it, and so does a positive one whose text is '-5', where
    // the two cancel out.
    put(node.negative != hasMinusInText(node) ? "INTERVAL - " : "INTERVAL ");
    string(platform::toUtf16(node.text));
    put(" ", platform::toUpper(intervalFieldName(node.leading)));
    // An interval of a single field has the same leading and trailing field, and no TO.
    if (node.trailing == node.leading) return;
    put(" TO ", platform::toUpper(intervalFieldName(node.trailing)));
  }

  void column(const SqlColNode& node) {
    if (!node.elementText.empty()) put(quotedName(platform::toUtf16(node.elementText)), "(");
    if (viewMode_ && node.table && isMerged(node.table)) {
      // A quotient is rounded where it stands, as the column that it was shows it.
      SqlValExp& item = *node.table->query->selectList[node.columnNumber];
      const bool isRounded = item.isExact && !item.value && losesDigits(item);
      put(isRounded ? "\"lf_finished\"(" : "");
      bare(item);
      put(isRounded ? ")" : "");
    } else if (viewMode_ && node.table && !node.isStar()) {
      // A table without a query has only its real names. For the others this must agree with what
      // table() chose when it wrote the query.
      const bool byName = !node.table->query || hasUsableNames(*node.table);
      put(quotedName(names_.at(node.table)), ".",
          quotedName(byName ? Text(node.name) : positionalName(node.columnNumber)));
    } else {
      // Outside view mode, or where nothing is bound, the column is written with the qualifier it
      // was given, if any.
      if (node.qualifier) {
        tableName(*node.qualifier);
        put(".");
      }
      put(node.isStar() ? u"*" : quotedName(node.name), node.outerJoinMarker ? "(+)" : "");
    }
    // Stored from 0 and written from 1, so index 0 is [1].
    if (node.arrayIndex != kNotSet) put(formatted("[%d]", node.arrayIndex + 1));
    if (!node.elementText.empty()) put(")");
  }

  std::u16string out_;
  // The number that the next marker must have to be written as a plain ?.
  int markers_ = 0;
  bool viewMode_ = false;
  // Filled by nameTables() for all but merged tables. The keys are addresses of nodes, so the tree
  // must stay as it is until the text is written.
  std::unordered_map<const SqlTableNode*, std::u16string> names_;
  std::unordered_map<const SqlTableNode*, bool> usableNames_;
};

// The common course of the functions below: a fresh writer, one piece of work, and the text moved
// out.
template <class Write>
std::u16string written(Write write) {
  Rebuilder writer;
  write(writer);
  return writer.take();
}

}  // namespace

// Quotes inside the name are doubled, so A"B becomes "A""B". A name that is empty or starts with a
// space fails with an error.
std::u16string quotedName(std::u16string_view name) {
  if (!isQuotable(name)) {
    failWithText(Message::General, formatted("The name <%ls> cannot be written in SQL.", name));
  }
  std::u16string quoted = u"\"";
  for (const char16_t unit : name) quoted.append(unit == '"' ? 2 : 1, unit);
  return quoted + u'"';
}

std::u16string aliasClause(std::u16string_view name) {
  return written([&](Rebuilder& writer) { writer.alias(name); });
}

// Takes a position from 0 and names from 1: 0 gives ResCol1. select() defines columns by this name
// and column() refers to them by it, so the two must not build it separately.
std::u16string positionalName(int position) {
  return platform::toUtf16(formatted("ResCol%d", position + 1));
}

// Looks at the expression and all that is nested in it: one division, or one floating operand that
// isn't exact, is enough.
bool losesDigits(SqlValExp& exp) {
  return std::ranges::any_of(nodesOf<SqlValExp>(&exp), [](const SqlValExp* part) {
    return part->type == SqlExpType::kDiv || (isFloating(part->operandType) && !part->isExact);
  });
}

// Takes INSERT, UPDATE and DELETE as well, since it goes through statement().
std::u16string rebuildSelectStatement(SqlStmtNode& stmt, bool viewMode) {
  return written([&](Rebuilder& writer) {
    if (viewMode) writer.nameTables(stmt);
    writer.statement(stmt);
  });
}

// An empty result means that some marker could only be written with its number, so the caller must
// not take it for SQL. The flag is complete only after the whole statement has been written, hence
// the test at the end.
std::u16string rebuildForOthers(SqlStmtNode& stmt, bool viewMode) {
  Rebuilder writer;
  if (viewMode) writer.nameTables(stmt);
  writer.statement(stmt);
  return writer.numbersMarkers ? u"" : writer.take();
}

// Naming the result columns ResCol1, ResCol2 and so on lets them be referred to even if the query
// gives them no names or the same one twice. All members of a union get these names.
std::u16string rebuildWithPositionalNames(SqlStmtNode& query) {
  return written([&](Rebuilder& writer) {
    writer.keepsViews = true;
    writer.nameTables(query);
    writer.statement(query, true);
  });
}

std::u16string rebuildTableList(const SqlTableList& tables) {
  return written([&](Rebuilder& writer) { writer.tableList(tables); });
}

// Null stands for no condition and gives an empty text.
std::u16string rebuildLogicExpression(SqlLogicExp* exp) {
  return exp ? written([&](Rebuilder& writer) { writer.logic(*exp); }) : u"";
}

std::u16string rebuildValueExpression(SqlValExp& exp) {
  return written([&](Rebuilder& writer) { writer.expression(exp); });
}

std::u16string rebuildValueExpressionList(const SqlValExpList& list) {
  return written([&](Rebuilder& writer) { writer.expressions(list); });
}

}  // namespace engine
