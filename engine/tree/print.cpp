// The dumps of query trees. Their layout is fixed: providers' authors compare them between runs.
#include "engine/tree/print.h"

#include "engine/base/format.h"
#include "engine/tree/schema/object_dumps.h"
#include "engine/tree/spelling.h"
#include "engine/tree/walk.h"
#include "engine/types/date_time.h"
#include "platform/text.h"

namespace engine {
namespace {

// By privilege code, from 1.
constexpr const char* kSystemPrivileges[] = {
    "CREATE_ANY_INDEX", "ALTER_ANY_INDEX",      "DROP_ANY_INDEX",     "GRANT_ANY_PRIVILEGE",
    "CREATE_PROCEDURE", "CREATE_ANY_PROCEDURE", "DROP_ANY_PROCEDURE", "EXECUTE_ANY_PROCEDURE",
    "GRANT_ANY_ROLE",   "CREATE_TABLE",         "CREATE_ANY_TABLE",   "ALTER_ANY_TABLE",
    "DROP_ANY_TABLE",   "SELECT_ANY_TABLE",     "INSERT_ANY_TABLE",   "UPDATE_ANY_TABLE",
    "DELETE_ANY_TABLE", "CREATE_VIEW",          "CREATE_ANY_VIEW",    "DROP_ANY_VIEW",
    "CREATE_USER",      "CREATE_ANY_USER",      "DROP_ANY_USER",      "CREATE_ROLE",
    "CREATE_ANY_ROLE",  "DROP_ANY_ROLE"};
// Looked up by code - 1 like the list above, so ALTER is 1 and UPDATE is 7. A word put in the
// middle would rename those after it.
constexpr const char* kObjectPrivileges[] = {"ALTER",  "DELETE", "EXECUTE", "INDEX",
                                             "INSERT", "SELECT", "UPDATE"};

// The same code means different things in the two lists: 1 is ALTER when the grant names objects
// and CREATE_ANY_INDEX when it does not.
const char* privilegeWord(int code, bool onObjects) {
  if (onObjects && code == SqlPrivilege::kAll) return "ALL";
  using Words = std::span<const char* const>;
  const Words words = onObjects ? Words(kObjectPrivileges) : Words(kSystemPrivileges);
  // A code of 0 or below, or past the end of the list, gives UNKNOWN, so an odd tree can still be
  // dumped.
  return code >= 1 && code <= std::ssize(words) ? words[code - 1] : "UNKNOWN";
}

// The ending belongs to the layout: a space where the rest follows on the same line, a line break
// where a dump of its own comes next.
const char* commandWords(DamStmtType type) {
  switch (type) {
    case DAM_SELECT:
    case DAM_SELECT_FOR_UPDATE: return "SELECT ";
    case DAM_INSERT: return "INSERT INTO ";
    case DAM_UPDATE: return "UPDATE ";
    case DAM_DELETE: return "DELETE FROM ";
    case DAM_TABLE: return "TABLE\n";
    case DAM_CREATE_TABLE: return "CREATE TABLE\n";
    case DAM_DROP_TABLE: return "DROP TABLE\n";
    case DAM_CREATE_INDEX: return "CREATE INDEX\n";
    case DAM_DROP_INDEX: return "DROP INDEX\n";
    case DAM_ALTER_TABLE: return "ALTER TABLE\n";
    case DAM_CALL: return "CALL\n";
    case DAM_CREATE_VIEW: return "CREATE VIEW\n";
    case DAM_DROP_VIEW: return "DROP VIEW\n";
    case DAM_CREATE_USER: return "CREATE USER ";
    case DAM_DROP_USER: return "DROP USER ";
    case DAM_CREATE_ROLE: return "CREATE ROLE ";
    case DAM_DROP_ROLE: return "DROP ROLE ";
    case DAM_GRANT: return "GRANT ";
    case DAM_REVOKE: return "REVOKE ";
    // Null tells head() to write the number of the type instead.
    default: return nullptr;
  }
}

// `print` takes nodes of every kind, null pointers and texts, so that a layout reads as one call.
class Printer {
 public:
  // The comma fold writes the pieces strictly from left to right. The static type of each piece
  // picks its add(), and for a node pointer the show() behind it.
  template <class... Pieces>
  Printer& print(const Pieces&... pieces) {
    (add(pieces), ...);
    return *this;
  }
  // Moves the text out, so it has to be the last call on a printer.
  std::string take() { return std::move(out_); }

 private:
  void add(std::string_view text) { out_ += text; }
  void add(const char* text) { out_ += text; }
  void add(std::u16string_view text) { platform::appendUtf8(out_, text); }
  // A lone char would be promoted to int and come out here as its code, which is why operator
  // signs are wrapped in a string first.
  void add(int number) { out_ += std::to_string(number); }
  template <std::derived_from<SqlNode> Node>
  void add(Node* node) {
    // Optional children can thus be listed without a test. A word that belongs to such a child
    // still needs one, or it would stand alone.
    if (node) show(*node);
  }

  // The separator also follows the last item: a and b give "a, b, ".
  template <class List>
  void each(const List& items, const char* after = ", ") {
    for (auto* item : items) print(item, after);
  }
  // Here the comma stands between items only, since the first exchange hands out the empty text.
  // Nothing follows it, so `show` writes its own spaces.
  template <class List, class Show>
  void separated(const List& items, Show show) {
    const char* separator = "";
    for (auto* item : items) {
      print(std::exchange(separator, ","));
      show(*item);
    }
  }
  // An empty part takes its dot with it: without a qualifier the result is OWNER.NAME.
  template <class Named>
  void fullName(const Named& node) {
    for (WideText part : {node.qualifier, node.owner}) print(part, part.empty() ? "" : ".");
    print(node.name);
  }

  // Walks the members of a union in a loop, each with its own clauses. What comes after the loop
  // is read from the first member only, so VALUES and SET VALUES follow the whole union.
  void show(SqlStmtNode& first) {
    std::vector<SqlStmtNode*> members;
    for (SqlStmtNode* stmt = &first; stmt; stmt = stmt->nextUnion) {
      head(*stmt);
      print("\n");
      if (stmt->where) print("WHERE ", stmt->where, "\n");
      clause("GROUP BY ", stmt->groupBy);
      if (stmt->having) print("HAVING ", stmt->having, "\n");
      if (stmt->type == DAM_SELECT_FOR_UPDATE) print("FOR UPDATE\n");
      clause("ORDER BY ", stmt->orderBy);
      if (stmt->nextUnion) print(" UNION", stmt->unionAll ? "ALL" : "", "\n");
    }
    if (first.source) print("VALUES \n", first.source, "\n");
    // The address makes the list a node for print(). It is never null, so emptiness has to be
    // tested here to keep the words out.
    if (!first.setRow.empty()) print(" SET VALUES ", &first.setRow, "\n");
    if (first.rows.empty()) return;
    print(" ");
    each(first.rows, "\n");
    print("\n");
  }

  void clause(const char* words, const SqlValExpList& items) {
    if (items.empty()) return;
    print(words);
    each(items);
    print("\n");
  }

  void head(SqlStmtNode& stmt) {
    const char* words = commandWords(stmt.type);
    // Only the head is replaced: show() still goes on to write the clauses that the statement has.
    if (!words) return add(formatted("Invalid Stmt Type:%d\n", stmt.type));
    // At this point a GRANT has its privileges and objects written by show(SqlDclNode&); the
    // grantees are added further down.
    print(words, stmt.procedure, stmt.dcl);
    if (stmt.isQuery()) {
      print(stmt.distinct ? "DISTINCT " : "");
      each(stmt.selectList);
      print("\nFROM ");
      each(stmt.tables);
      print("\n");
    } else if (stmt.type <= DAM_DELETE) {
      // The test above relies on the order of DamStmtType: what is not a query and does not come
      // after DAM_DELETE is written as a change to a table.
      each(stmt.tables);
      if (stmt.insertColumns.empty()) return;
      print("( ");
      each(stmt.insertColumns);
      print(")");
    } else if (stmt.dcl && !stmt.dcl->grantees.empty()) {
      print(stmt.type == DAM_GRANT ? " TO " : " FROM ");
      separated(stmt.dcl->grantees, [&](SqlGrantee& grantee) { dclName(grantee); });
    } else if (stmt.ddl && stmt.type != DAM_DROP_VIEW) {
      print(dumpSchemaObjectSet(*stmt.ddl));
    }
  }

  // The leading space depends on the qualifier for a granted object and on the owner for the other
  // kinds. An object with just an owner gives "S.T ", a user with an owner gives " O.U ".
  template <class Named>
  void dclName(const Named& node) {
    const bool isObject = node.kind == SqlNodeKind::kGrantObject;
    if (!(isObject ? node.qualifier : node.owner).empty()) print(" ");
    fullName(node);
    print(" ");
  }

  void show(SqlDclNode& dcl) {
    if (dcl.user) {
      dclName(*dcl.user);
      // The stars are a fixed text, so neither the password nor its length shows in the dump.
      if (!dcl.user->password.empty()) print(" IDENTIFIED BY ******** ");
      if (!dcl.user->userData.empty()) print(" USERDATA '", dcl.user->userData, "' ");
    }
    if (dcl.role) dclName(*dcl.role);
    separated(dcl.privileges, [&](SqlPrivilege& privilege) {
      // Code 0 has no word in the lists: such an entry is granted by its own name.
      if (privilege.code == 0) return dclName(privilege);
      // Whether there are objects decides which list the code is looked up in.
      print(" ", privilegeWord(privilege.code, !dcl.objects.empty()), " ");
    });
    if (!dcl.objects.empty()) print(" ON ");
    separated(dcl.objects, [&](SqlGrantObject& object) { dclName(object); });
  }

  void show(SqlProcCall& call) {
    fullName(call);
    print("( ");
    each(call.columns);
    print(") \n");
  }

  // The columns are gone through twice, first for those used in the result and then, after "::",
  // for those used in conditions. A column with both bits appears in both groups, one with neither
  // in none. With A in the result and B in a condition, table 1 ends in "( 1.A, ::1.B, )".
  void show(SqlTableNode& table) {
    print(joinWords(table.joinType));
    fullName(table);
    print(" (", table.number, ")");
    if (!table.alias.empty()) print("AS ", table.alias, " ");
    if (table.joinCondition) print("ON ", table.joinCondition);
    if (table.columns.empty()) return;
    for (ColumnUsage usage : {kUsedInResult, kUsedInCondition}) {
      print(usage == kUsedInResult ? "( " : "::");
      for (SqlColNode* column : table.columns) {
        if (column->usage & usage) print(column, ", ");
      }
    }
    print(")");
  }

  void show(SqlColNode& column) {
    print(column.isCorrelated() ? "(correlated)" : "", column.tableNumber, ".", column.name);
    // A nameless column that is no star is shown by its position as stored, which counts from 0;
    // rebuilt SQL adds 1 to it.
    if (column.name.empty()) column.isStar() ? print("*") : print(column.resultPosition);
  }

  void show(SqlUpdateSetList& row) {
    for (SqlUpdateSet* item : row) print(item->column, "=", item->value, ", ");
  }

  // Goes down the left side in a loop, so a long chain of AND and OR costs no stack there. Each
  // link opens a parenthesis on the way down and closes it on the way back. For (a AND b) OR c the
  // text is "( ( ( a )AND( b ) )", a line break, "OR( c ) )" and another line break.
  void show(SqlLogicExp& exp) {
    std::vector<SqlLogicExp*> chain;
    SqlLogicExp* first = &exp;
    for (; first->right; first = first->left) {
      print("( ");
      chain.push_back(first);
    }
    // Without a right side the node is either a condition or a NOT, whose operand is in `left`.
    first->cond ? print("( ", first->cond, " )") : print("( NOT", first->left, " )");
    // The links were collected from the outside in, while the text needs the innermost operator
    // first.
    for (auto link = chain.rbegin(); link != chain.rend(); ++link) {
      print((*link)->type == SqlLogicType::kAnd ? "AND" : "OR", (*link)->right, " )\n");
    }
  }

  void show(SqlCond& cond) {
    // Each bit writes its own word, so <= comes out as " <  = ", from kOpLess and kOpEqual.
    auto word = [&](uint32_t bit, const char* text) { return cond.op & bit ? text : ""; };
    // These two stand before their operand, so they must be handled before `left` is written.
    if (cond.op & (kOpExists | kOpUnique)) {
      print(word(kOpNot, " NOT "), word(kOpExists, " EXISTS "), word(kOpUnique, " UNIQUE "),
            cond.left);
      return;
    }
    print(cond.left, word(kOpNot, " NOT "), word(kOpLess, " < "), word(kOpGreater, " > "),
          word(kOpEqual, " = "));
    for (const Spelling& quantifier : kQuantifierWords)
      print(word(quantifier.bit, quantifier.word));
    print(word(kOpLike, " LIKE "), word(kOpIsNull, " IS NULL "), word(kOpIn, " IN "),
          word(kOpBetween, " BETWEEN "), word(kOpOpenLeft, " OPEN_LEFT "),
          word(kOpOpenRight, " OPEN_RIGHT "), cond.right);
    // The third operand is the escape character of a LIKE or else the upper bound of a range.
    if (cond.third) print(cond.op & kOpLike ? " ESCAPE " : " AND ", cond.third);
  }

  void show(SqlValExp& exp) {
    for (const Spelling& function : kSetFunctionWords) {
      if (exp.setFunctions & function.bit)
        print(function.word, function.bit == kSetCountAll ? " * " : " ");
    }
    print(exp.setFunctions & kSetDistinct ? "DISTINCT " : "", exp.negated ? "-" : "");
    // The chain runs from the innermost operation outwards and is empty for anything but
    // arithmetic. For A+B+C it has two links, giving "( ( ( 1.A)+( 1.B))+( 1.C))" if all are
    // columns of table 1.
    const std::vector<SqlValExp*> chain = arithmeticChain(&exp);
    if (chain.empty()) {
      print("( ", exp.value, exp.call, exp.caseExp, ")");
    } else {
      for (size_t i = 0; i < chain.size(); ++i) print("( ");
      print(chain.front()->left);
      for (SqlValExp* link : chain)
        print(std::string(1, operatorSign(link->type)), link->right, ")");
    }
    if (exp.sortOrder == SqlSortOrder::kNone) return;
    print(exp.sortOrder == SqlSortOrder::kAscending ? " ASC" : " DESC");
  }

  void show(SqlScalarCall& call) {
    print(call.name, "(");
    each(call.arguments);
    print(")");
  }

  void show(SqlCase& node) {
    print("CASE ", node.operand, "\n");
    for (SqlCaseWhen* when : node.whens) {
      // A branch has a condition or, in a CASE with an operand, a value to match; the null one
      // adds nothing.
      print("WHEN ", when->condition, when->match, " THEN ", when->result, "\n");
    }
    print(node.otherwise ? " ELSE " : "", node.otherwise, " END");
  }

  void show(SqlValNode& node) {
    // A column or a query goes before the value, which is read only when the node has neither.
    if (node.column || node.query) {
      print(node.column, node.query);
    } else {
      print(node.type == SqlValType::kParam ? "?" : printValue(node.value));
    }
  }

  std::string out_;
};

// The one list of types that both printValue() and printTypedValue() put into words; others are
// shown by number.
bool isPrintable(XoType type) { return isText(type) || isNumber(type) || isDateTime(type); }

}  // namespace

// The order of the tests matters: null and empty come first, whatever the type, and the type is
// looked at only once the value is known to be a literal.
std::string printValue(const Value& value) {
  if (value.isNull() || value.isEmpty()) return "NULL";
  if (value.kind == ValueKind::Interval) return formatted("INTERVAL '%s'", value.interval->text);
  if (!value.isLiteral()) return formatted("Invalid Value Type:%d", value.kind);
  if (!isPrintable(value.type)) return formatted("Invalid Xo Value Type:%d", value.type);
  // More digits would show the noise of the binary form: 0.1 as a REAL would be 0.100000001490116
  // with 15 digits.
  if (isFloating(value.type))
    return formatted(value.type == SQL_REAL ? "%.7G" : "%.15G", value.floating());
  if (isInteger(value.type)) return displayText(value);
  std::string text = "'" + displayText(value) + "'";
  // Wide text is followed by its bytes in hex, in the order in which they are stored.
  if (!isWideText(value.type)) return text;
  text += "(0x";
  // Unsigned, because a negative char would be widened and E9 printed as ffffffe9.
  for (unsigned char byte : value.text()) text += formatted("%02x", byte);
  return text + ")";
}

// A null is passed on even if its type can't be printed, so it reads NULL and not a type number.
std::string printTypedValue(const Value& value) {
  return formatted(" Value:<%s>\n", value.isNull() || isPrintable(value.type)
                                        ? printValue(value)
                                        : formatted("Xo Value Type:%d", value.type));
}

std::string printStatement(SqlStmtNode* stmt) { return Printer().print(stmt).take(); }
std::string printTable(SqlTableNode* table) { return Printer().print(table).take(); }
std::string printLogicExpression(SqlLogicExp* exp) { return Printer().print(exp).take(); }
std::string printCondition(SqlCond* cond) { return Printer().print(cond).take(); }
std::string printValueExpression(SqlValExp* exp) { return Printer().print(exp).take(); }

std::string printStatementList(const SqlStmtList& list) {
  Printer printer;
  for (SqlStmtNode* stmt : list) {
    printer.print("************************************\n", stmt);
    // The join expression is dumped apart from the statement, which doesn't show it. It is read
    // without a check, so the list must not hold null pointers.
    if (stmt->joinExp) printer.print("Join Expression:\n", stmt->joinExp, "\n");
  }
  return printer.take();
}

// The separator goes before each condition but the first, so one condition stands alone and an
// empty span gives an empty text.
std::string printConditionList(std::span<SqlCond* const> conds, bool joinedByAnd) {
  Printer printer;
  const char* separator = "";
  for (SqlCond* cond : conds)
    printer.print(std::exchange(separator, joinedByAnd ? " AND " : " OR "), cond);
  return printer.take();
}

}  // namespace engine
