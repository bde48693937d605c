// What the files of this folder share: the state of one validation, the scope in which names are
// looked up, and each file's entries.
#pragma once

#include <map>
#include <vector>

#include "engine/base/advice.h"
#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/provider/loose_columns.h"
#include "engine/tree/factory.h"
#include "engine/tree/schema/table_definition.h"
#include "engine/tree/walk.h"
#include "engine/validate/validate.h"

namespace engine {

struct Validation {
  Validation(DamStmt& hstmt, XmTree& tree, SqlStmtNode& root);

  DamStmt& hstmt;
  const DamConn& connection;
  XmTree& tree;
  SqlStmtNode& root;
  const bool passThrough;
  // The provider computes all expressions itself, so some of the dialect's limits don't apply.
  const bool providerComputes;
  int viewDepth = 0;
};

// A statement whose tables are bound, and the one around it.
struct Scope {
  SqlStmtNode& stmt;
  const Scope* outer = nullptr;
  bool mayUseOuter = false;           // its conditions may name the columns of `outer`
  std::vector<SqlTableNode*> tables;  // in written order
};

// The clause in which an expression stands.
enum class Place { kSelectList, kWhere, kOn, kSetValue, kGroupBy, kHaving, kOrderBy, kValues };

// Fails with the text of one message under the SQLSTATE and number of another.
template <class... Arguments>
[[noreturn]] void failUnder(Message recordedAs, Message text, const Arguments&... arguments) {
  failWithText(recordedAs, formatted(damdrv_getErrorString(text), arguments...));
}

// Refuses a call, and says what to write instead if this is known.
template <class... Arguments>
[[noreturn]] void refuseCall(const SqlScalarCall& call, Message text,
                             const Arguments&... arguments) {
  failWithText(Message::UnsupportedFunction,
               advised(formatted(damdrv_getErrorString(text), call.name, arguments...),
                       formatted("%s(%d)", call.name, call.arguments.size())));
}

// ---- statements.cpp

// Any statement, with the rest of its UNION.
void validateSingleStatement(Validation& v, SqlStmtNode& stmt, const Scope* outer = nullptr,
                             bool mayUseOuter = false);

// ---- select.cpp

void validateSelectStatement(Validation& v, Scope& scope);
[[noreturn]] void refuseOuterJoinMarker();
// What concerns all members of a UNION, or a single query: common types, and ORDER BY.
void validateUnionAndOrder(Validation& v, const Scope& firstMember);

// ---- tables.cpp

// Whether the schema database or the provider has a table of this name.
bool isInSchema(Validation& v, const SqlTableNode& table);
// Fills a named table from the schema. Its columns may be left to be loaded on demand.
void getTableSchemaInfo(Validation& v, SqlTableNode& table, bool needsAllColumns);
void getDynamicColumnInfo(Validation& v, SqlTableNode& table, WideText nameOrAll = {});
SqlColNode* findTableColumn(Validation& v, SqlTableNode& table, WideText name);
void bindIndexColumns(Validation& v, SqlTableNode& table);
// Numbers `column` and makes it the table's last.
void addColumn(XmTree& tree, SqlTableNode& table, SqlColNode* column);
void getTableForeignKeyInfo(Validation& v, const SqlTableNode& table, DamObjList& keys);
void validateProcedureHeader(Validation& v, SqlProcCall& procedure);
void reloadResultColumns(DamStmt& hstmt, XmTree& tree, SqlStmtNode& call);

// ---- table_queries.cpp

// Binds any table of FROM: a named one, a view, or a derived table.
void validateTableHeader(Validation& v, const Scope& scope, SqlTableNode& table);
// Once `stmt` is validated: marks those of its views and derived tables that are to be merged.
void chooseMergedTables(Validation& v, SqlStmtNode& stmt);
void validateCreateView(Validation& v, SqlStmtNode& stmt);

// ---- columns.cpp

// Binds a reference and records its use. False when there is no such column.
bool validateColumn(Validation& v, const Scope& scope, SqlColNode& reference, uint16_t usage,
                    bool mayBeCorrelated = false);
void bindColumn(SqlColNode& reference, SqlTableNode& table, SqlColNode& column, uint16_t usage);
// The tables that * or t.* stands for.
std::vector<SqlTableNode*> tablesOfStar(const Scope& scope, const SqlColNode& star);
// Whether the qualifiers and owners of two tables are equal where both have them.
bool haveSameSchema(const SqlTableNode& a, const SqlTableNode& b);

// ---- expressions.cpp

void validateExpression(Validation& v, const Scope& scope, SqlValExp& exp, Place place);
void validateCondition(Validation& v, const Scope& scope, SqlLogicExp* exp, Place place);
// The first select item that goes by the name of an unqualified reference, or null.
SqlValExp* selectItemNamed(const SqlStmtNode& stmt, const SqlColNode& reference);

// ---- markers.cpp

void describeMarker(SqlParam& marker, const SqlTypeInfo& type, int kind = kProcInput);
// Has a marker count as the literal of its value, once that is known.
void freeMarker(const Validation& v, SqlParam& marker);

// The comparisons that share a marker as their left side, as those of an IN list do: those in which
// a column or the like tells the marker's type, and those of nothing but markers.
struct MarkerGroup {
  std::vector<SqlCond*> typed, untyped;
};
using MarkerGroups = std::map<const SqlValExp*, MarkerGroup>;

// Before the operands of a clause's conditions are validated: frees the markers that nothing beside
// them describes. Returns the groups in which some comparisons tell the type of the others, which
// they do once all operands are validated.
MarkerGroups freeComparedMarkers(const Validation& v, const std::vector<SqlCond*>& conditions);
void shareComparisonTypes(const MarkerGroups& groups);

// Has a marker's text stand for the number that it says, also where a CASE or a function hands it
// on. So it does beside numbers, in arithmetic and in a CASE.
void takeAsNumber(const Validation& v, SqlValExp& exp);
// The same only for ? + ?, which would join the texts of two numbers: 20 and 19.99 as 2019.99.
void takeSumAsNumber(const Validation& v, SqlValExp& exp);

// ---- result_types.cpp

SqlTypeInfo typeOfColumn(const SqlColNode& column);
// Has a computed number, which is to become one of that type, go there with more digits than it
// shows if the type has more places. Elsewhere its own count: 9.995 becomes 10.00.
void keepDigitsFor(const SqlTypeInfo& type, SqlValExp& exp);
// Both need the operands done.
void generateValueType(XmTree& tree, SqlValExp& exp);
void setValueExpressionClass(SqlValExp& exp);
// Binds a call to its function; then, once the arguments are typed, settles its result type.
void validateScalarFunction(const Validation& v, SqlScalarCall& call);
void validateScalarFunctionResultType(const SqlValExp& exp);
SqlTypeInfo typeOfCall(XmTree& tree, const SqlValExp& exp);
// What to write where `text`, which may be a column, has been refused as a number.
std::string adviceToCast(const SqlValExp& text);
// What `resultsOfChoice` gives, or the argument of which a call of `function` has its type.
std::vector<SqlValExp*> typingOperands(const SqlValExp& exp, const SqlScalarDesc* function);
// The type for values that are of `a` or of `b`, as in a CASE or a UNION; XO_TYPE_NONE if there is
// none.
XoType typeOfEither(XoType a, XoType b);
// A type of `code` that holds every value of `a` and of `b`.
SqlTypeInfo widened(XmTree& tree, XoType code, const SqlTypeInfo& a, const SqlTypeInfo& b);

// ---- grouping.cpp

// The row of advice for an item of the select list that is no column of GROUP BY: neither its name
// nor its number can stand there, nor can a CASE.
std::string adviceToGroup(SqlValExp& item);
bool matchValueExpression(const SqlValExp& a, const SqlValExp& b);
void validateHavingExpression(Validation& v, const Scope& scope);
void validateGrouping(const Validation& v, SqlStmtNode& stmt);

// ---- result_names.cpp

std::u16string makeResultColumnName(SqlValExp& item, int position);

// ---- join_order.cpp

// Gives each table its process order, and sorts the statement's list by it.
void orderJoinTableList(Validation& v, SqlStmtNode& stmt);

}  // namespace engine
