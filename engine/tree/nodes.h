// The query tree. The parser builds it, validation binds and types it, planning rewrites it, and
// providers see its nodes as opaque handles. Fields are grouped by the stage that writes them.
//
// Pointers that lead down to a child are listed in children.h, which drives walking, copying and
// the parent links. Pointers marked "refers to" lead elsewhere in the tree and are never followed.
#pragma once

#include "engine/tree/node.h"
#include "engine/types/value.h"
#include "sqlengine.h"
#include "sqlengine_provider.h"

namespace engine {

struct DamObjListSet;    // engine/catalog: the schema objects of a definition statement
struct CallbackState;    // engine/provider: what the callbacks remember about a statement
struct DamStmt;          // engine/base
struct SqlResultTable;   // the layout of a statement's rows
struct SqlScalarDesc;    // engine/eval: a built-in or provider function
struct TableLocation;    // engine/distributed
class DatabaseExchange;  // engine/provider
class TableRun;          // engine/exec

struct SqlCase;
struct SqlColNode;
struct SqlLogicExp;
struct SqlScalarCall;
struct SqlStmtNode;
struct SqlTableNode;
struct SqlValExp;

struct SqlTableList : NodeList<SqlTableNode, SqlNodeKind::kTableList> {};
struct SqlColList : NodeList<SqlColNode, SqlNodeKind::kColList> {};
struct SqlValExpList : NodeList<SqlValExp, SqlNodeKind::kValExpList> {};
struct SqlStmtList : NodeList<SqlStmtNode, SqlNodeKind::kStmtList> {};

constexpr int kMaxNameLength = 128;
// A table number, column number, position or process order that nothing has decided yet.
constexpr int kNotSet = -1;

// What the evaluator has worked out about a node during one execution. A copy starts without it.
struct ExecutionNote {
  ExecutionNote() = default;
  ExecutionNote(const ExecutionNote&) {}
  ExecutionNote& operator=(const ExecutionNote&) { return execution = 0, *this; }

  uint64_t execution = 0;
  void* data = nullptr;
};

struct SqlTypeInfo {
  XoType code = XO_TYPE_NONE;
  WideText name;
  int32_t length = 0;
  int32_t precision = 0;
  int32_t radix = 0;
  int32_t scale = 0;
  int32_t nullable = 0;
  // Of a DOUBLE that is made of decimals, as 0.1 and qty * 0.1: their places. Not set for others.
  int32_t exactPlaces = kNotSet;
  // Of a decimal: each value keeps the places that it has.
  bool keepsPlaces = false;

  // Those that all its values have, if it is a decimal.
  int32_t shownPlaces() const { return keepsPlaces ? kNotSet : scale; }
};

// ---- Columns and values

enum ColumnUsage : uint16_t {
  kUsedInResult = 1,     // select list, GROUP BY, HAVING, ORDER BY, target of INSERT or UPDATE
  kUsedInCondition = 2,  // WHERE, ON, or by a correlated subquery
  kExcludedFromResult = 4,
  kUsedAsOutputParameter = 8,
  kUsedInSetValue = 16,
};

enum ColumnResultFlags : uint32_t { kAddedByEngine = 1, kUniqueKeyColumn = 2 };

// SqlColNode::columnType of a procedure's columns.
enum ProcColumnType : int16_t {
  kProcInput = DAM_PROC_COLUMN_INPUT,
  kProcInputOutput = DAM_PROC_COLUMN_INPUT_OUTPUT,
  kProcResultColumn = DAM_PROC_COLUMN_RESULT,
  kProcOutput = DAM_PROC_COLUMN_OUTPUT,
  kProcReturnValue = DAM_PROC_COLUMN_RETURN_VALUE,
};
// The same of a pseudo column that identifies rows or their versions.
enum PseudoColumnType : int16_t { kBestRowIdentifier = 1, kRowVersion = 2 };

// A column of a table's own list, or a reference to one. Binding gives a reference the attributes
// of the table's column, and adds the reference's usage to that column's.
struct SqlColNode : NodeOfKind<SqlNodeKind::kCol> {
  SqlTableNode* qualifier = nullptr;  // the names written before the column's, if any
  WideText name;                      // empty for * and for ORDER BY 2
  bool outerJoinMarker = false;       // written with (+)
  int32_t arrayIndex = kNotSet;       // c[1] has the index 0

  // From the schema.
  SqlTypeInfo type;
  WideText userData;
  uint32_t operatorSupport = 0;  // kOpServed bits
  uint32_t traits = 0;           // DAM_COLUMN_* bits, and others that engine/distributed knows
  int16_t pseudoColumn = 0;
  int16_t columnType = 0;

  // From validation.
  SqlTableNode* table = nullptr;  // refers to the FROM table, the enclosing query's when correlated
  int32_t tableNumber = kNotSet;
  int32_t columnNumber = kNotSet;  // index in table->columns
  // ORDER BY: the select item that is meant. INSERT and UPDATE: the place in the list of targets.
  int32_t resultPosition = kNotSet;
  uint16_t usage = 0;                // ColumnUsage bits
  bool isOnlyCounted = false;        // COUNT(*) has put it in use, and nothing refers to it
  SqlStmtNode* outerStmt = nullptr;  // refers to the enclosing query that a correlated column is of
  NarrowText elementText;            // the function whose result the provider gives as this column
  uint32_t resultFlags = 0;          // ColumnResultFlags bits

  // From planning: the table column's own name behind a result column's alias.
  WideText baseName;

  // For the provider: its own handle, and the type in the form in which it reads it.
  void* providerColumn = nullptr;
  DamTypeInfo publicType{};

  static constexpr int16_t kNotPseudo = 1, kPseudo = 2;
  bool isPseudo() const { return pseudoColumn == kPseudo; }
  bool isCorrelated() const { return outerStmt != nullptr; }
  bool isStar() const { return name.empty() && resultPosition == kNotSet; }
};

// What a parameter marker is described with. Its type is SqlParam::type.
struct SqlParam {
  int32_t number = kNotSet;  // from 0
  XoType type = XO_TYPE_NONE;
  // Free until it is typed, then a ProcColumnType, which is kProcInput outside a CALL, or
  // LFDS_PARAM_ANY_VALUE for a column that takes any.
  int32_t kind = LFDS_PARAM_FREE;
  int32_t nullable = 0;
  int32_t length = 0;
  int32_t precision = 0;
  int32_t scale = 0;
  // A side of a comparison, or an argument: what `type` can't hold exactly is kept as it is.
  bool compared = false;
  // No column describes it, so it counts as the literal of its value would.
  bool isFree = false;
  // The plan has been made for the type of that literal, which no context may replace.
  bool typedByValue = false;
  bool inQuotient = false;  // where 20 counts as 20.0
};

enum class SqlValType : int16_t {
  kNull = 1,
  kParam = 2,
  kQuery = 3,
  kColumn = 4,
  kLiteral = 5,
  kDataChain = 7,
  kInterval = 8,
  kArray = 9,
};

// The leaf of an expression.
struct SqlValNode : NodeOfKind<SqlNodeKind::kVal> {
  SqlValType type = SqlValType::kNull;
  Value value;      // kLiteral, kInterval; for kParam the value that is bound to it
  NarrowText text;  // a number, date or interval as it was written, or bound to a free marker
  SqlColNode* column = nullptr;  // kColumn
  SqlStmtNode* query = nullptr;  // kQuery: a subquery, or a value list as a TABLE statement
  SqlParam param;                // kParam
  bool freeAfterUse = false;     // an item of its own, which dam_freeVal frees
};

// ---- Value expressions

enum class SqlExpType : int32_t { kVal = 1, kAdd, kSub, kMul, kDiv, kScalar, kCase };
enum class SqlSortOrder : int16_t { kNone = 0, kAscending = 1, kDescending = 2 };

enum SqlSetFunc : uint32_t {
  kSetCountAll = 1,
  kSetCount = 2,
  kSetAvg = 4,
  kSetMax = 8,
  kSetMin = 16,
  kSetSum = 32,
  kSetDistinct = 0x1000,
};

// When an expression has to be computed.
enum class EvalClass : int32_t {
  kUnknown = 0,
  kConstant = 1,  // NULL, marker, literal, interval, subquery that is not correlated
  kColumn = 2,    // plain column of a FROM table, without a set function
  kConstantCall = 3,
  kPerRow = 4,
  kConstantArithmetic = 5,
  kOuterColumn = 6,
};

struct SqlValExp : NodeOfKind<SqlNodeKind::kValExp> {
  SqlExpType type = SqlExpType::kVal;
  SqlValExp* left = nullptr;  // arithmetic; a+b+c leans left, and may be thousands deep
  SqlValExp* right = nullptr;
  SqlValNode* value = nullptr;    // kVal
  SqlScalarCall* call = nullptr;  // kScalar
  SqlCase* caseExp = nullptr;     // kCase
  bool negated = false;           // only in pass-through mode; otherwise -x is parsed as 0 - x
  // SqlSetFunc bits. A set function has no node: SUM(a + b) is the addition with kSetSum.
  uint32_t setFunctions = 0;
  bool nestedSetFunction = false;  // as in SUM(SUM(a)), which validation refuses
  SqlSortOrder sortOrder = SqlSortOrder::kNone;
  WideText name;  // the alias; validation names every select item

  // From validation.
  SqlTypeInfo resultType;             // with a set function, the type of its result
  XoType operandType = XO_TYPE_NONE;  // the type before any set function is applied
  // Computed as decimals are, and then rounded to so many places, if these are set.
  bool isExact = false;
  int32_t operandPlaces = kNotSet;
  // On the select items of a UNION's first member: the type that holds every member's values.
  SqlTypeInfo* unionType = nullptr;
  EvalClass evalClass = EvalClass::kUnknown;
  int32_t selectPosition = kNotSet;

  // From planning: the slot of the row that holds this set function's result.
  int32_t resultSlot = kNotSet;
  mutable ExecutionNote note;

  bool isArithmetic() const { return type >= SqlExpType::kAdd && type <= SqlExpType::kDiv; }
  bool isProduct() const { return type == SqlExpType::kMul || type == SqlExpType::kDiv; }
  // Whether the markers in it are of the type that it is wanted in, as in SET c = ? + 1. They
  // aren't in day + ? * 7.
  bool sharesType(XoType wanted) const {
    return isArithmetic() && !(isProduct() && isDateTime(wanted));
  }
  bool holds(SqlValType valueType) const { return value && value->type == valueType; }
  // A literal, or a marker that counts as one.
  bool isLiteral() const {
    return holds(SqlValType::kLiteral) || (holds(SqlValType::kParam) && value->param.typedByValue);
  }
  // The column or subquery that this expression is, or null.
  SqlColNode* column() const { return value ? value->column : nullptr; }
  SqlStmtNode* query() const { return value ? value->query : nullptr; }
  // The type under which a select item is described to the client.
  const SqlTypeInfo& describedType() const { return unionType ? *unionType : resultType; }
};

struct SqlScalarCall : NodeOfKind<SqlNodeKind::kScalarCall> {
  NarrowText name;
  SqlValExpList arguments;
  // Written in a CAST; otherwise validation takes them from the function.
  XoType resultType = XO_TYPE_NONE;
  int32_t length = kNotSet;
  int32_t precision = kNotSet;
  int32_t scale = kNotSet;

  // From validation. No function: one that the engine doesn't know and has let through.
  const SqlScalarDesc* function = nullptr;
  bool constant = false;
  bool mapAsColumn = false;
};

struct SqlCaseWhen : NodeOfKind<SqlNodeKind::kCaseWhen> {
  SqlValExp* match = nullptr;        // CASE x WHEN match
  SqlLogicExp* condition = nullptr;  // CASE WHEN condition
  SqlValExp* result = nullptr;
  mutable ExecutionNote note;  // on x = match
};
struct SqlCaseWhenList : NodeList<SqlCaseWhen, SqlNodeKind::kCaseWhenList> {};

struct SqlCase : NodeOfKind<SqlNodeKind::kCase> {
  SqlValExp* operand = nullptr;
  SqlCaseWhenList whens;
  SqlValExp* otherwise = nullptr;

  // From validation: a column stores its results, each as it is. A call then has XO_TYPE_ANY.
  bool isStored = false;
};

// An assignment of UPDATE; without a column (until validation), a value of VALUES or an argument.
struct SqlUpdateSet : NodeOfKind<SqlNodeKind::kUpdateSet> {
  SqlColNode* column = nullptr;
  SqlValExp* value = nullptr;
};
struct SqlUpdateSetList : NodeList<SqlUpdateSet, SqlNodeKind::kUpdateSetList> {};
struct SqlValueRows : NodeList<SqlUpdateSetList, SqlNodeKind::kRowList> {};

// ---- Conditions

// <= is kOpLess | kOpEqual, <> is kOpNot | kOpEqual.
enum SqlCondOp : uint32_t {
  kOpEqual = 0x1,
  kOpLess = 0x2,
  kOpGreater = 0x4,
  kOpLike = 0x8,
  kOpIsNull = 0x10,
  kOpNot = 0x20,
  kOpBetween = 0x40,
  kOpIn = 0x80,
  kOpOpenLeft = 0x100,
  kOpOpenRight = 0x200,
  kOpAll = 0x400,
  kOpSome = 0x800,
  kOpAny = 0x1000,
  kOpExists = 0x2000,
  kOpUnique = 0x4000,
};
constexpr uint32_t kOpComparison = kOpEqual | kOpLess | kOpGreater;
constexpr uint32_t kOpOrder = kOpLess | kOpGreater | kOpBetween;
constexpr uint32_t kOpQuantifier = kOpAll | kOpSome | kOpAny;
// What a provider may test itself.
constexpr uint32_t kOpServed = kOpComparison | kOpNot | kOpLike | kOpIsNull | kOpBetween;

struct SqlCond : NodeOfKind<SqlNodeKind::kCond> {
  uint32_t op = 0;            // SqlCondOp bits
  SqlValExp* left = nullptr;  // also the subquery of EXISTS and UNIQUE
  SqlValExp* right = nullptr;
  SqlValExp* third = nullptr;  // the upper bound of BETWEEN, the ESCAPE of LIKE

  // From planning.
  XoType compareType = XO_TYPE_NONE;
  mutable ExecutionNote note;
};

enum class SqlLogicType : int32_t { kCond = 1, kAnd, kOr, kNot };

struct SqlLogicExp : NodeOfKind<SqlNodeKind::kLogicExp> {
  SqlLogicType type = SqlLogicType::kCond;
  SqlLogicExp* left = nullptr;  // also the operand of NOT; chains may be thousands deep
  SqlLogicExp* right = nullptr;
  SqlCond* cond = nullptr;
  mutable ExecutionNote note;
};

// ---- Tables

// One row of a table's statistics.
struct SqlIndexCol : NodeOfKind<SqlNodeKind::kIndexCol> {
  int16_t type = 0;  // 0: the row describes the table, not an index
  int16_t nonUnique = 0;
  WideText qualifier;
  WideText name;
  int16_t ordinal = 0;
  WideText columnName;
  int32_t columnNumber = kNotSet;  // from validation
  int16_t collation = 0;
  int32_t cardinality = 0;
  int32_t pages = 0;
  NarrowText filter;
};
struct SqlIndex : NodeList<SqlIndexCol, SqlNodeKind::kIndexList> {};
struct SqlIndexSet : NodeList<SqlIndex, SqlNodeKind::kIndexSet> {};

enum SqlTableFlags : uint16_t {
  kTableNamed = 0x1,
  kTableSubquery = 0x2,  // the rows of `query`, which is executed ahead, are the table
  kTableSystem = 0x10,
  kTableBase = 0x20,
  kTableView = 0x40,
  kTableMerged = 0x100,         // `query` takes this table's place when the statement is rebuilt
  kTableWholeViewText = 0x200,  // `viewText` is a query, not the fields of a stored view
};

enum class SqlJoinType : int16_t { kInner = 1, kLeft, kRight, kFull, kNone };

// What an outer row is joined for: the values that match it, or only to know whether any does.
enum class SqlJoinPurpose : int16_t { kValues, kHasMatch, kHasNoMatch };

// The same join, seen from its other side.
constexpr SqlJoinType mirrored(SqlJoinType type) {
  using enum SqlJoinType;
  return type == kLeft ? kRight : type == kRight ? kLeft : type;
}

struct SqlTableNode : NodeOfKind<SqlNodeKind::kTable> {
  uint16_t flags = 0;  // SqlTableFlags bits
  WideText qualifier;
  WideText owner;
  WideText name;
  WideText alias;                // the correlation name
  SqlStmtNode* query = nullptr;  // of a derived table, or of a view that the engine keeps
  int32_t writtenPosition = 0;   // orders the tables as the text does; a nested join can differ
  // How this table is joined to those before it.
  SqlJoinType joinType = SqlJoinType::kNone;
  SqlLogicExp* joinCondition = nullptr;
  SqlJoinPurpose joinPurpose = SqlJoinPurpose::kValues;  // from planning

  // From the schema.
  WideText path;
  WideText userData;
  uint32_t functionSupport = 0;
  SqlColList columns;  // for a table with a query, column i is its result column i
  bool columnsComplete = false;
  SqlIndexSet indexes;
  WideText viewText;
  const TableLocation* location = nullptr;  // of a table in one of several databases

  // From validation.
  int32_t number = kNotSet;        // the place in FROM as parsed
  int32_t processOrder = kNotSet;  // the place in the join

  int32_t walkedUsage = 0;  // the filter of a provider's walk over the columns

  WideText visibleName() const { return alias.empty() ? name : alias; }
};

// ---- Procedure calls and access control

struct SqlProcCall : NodeOfKind<SqlNodeKind::kProcCall> {
  WideText qualifier;
  WideText owner;
  WideText name;
  SqlValNode* returnValue = nullptr;  // the marker of {? = CALL ...}

  // From the schema.
  WideText userData;
  int32_t resultSetCount = 0;
  SqlColList columns;  // parameters and result columns

  bool ignoreReturnValue = false;  // the procedure has one that the call doesn't take
};

// A user, role, grantee, privilege or granted object. Each uses the names that it has.
template <SqlNodeKind Kind>
struct SqlDclName : NodeOfKind<Kind> {
  WideText qualifier;  // the first of three parts
  WideText owner;      // the part before the name
  WideText name;
};
struct SqlUser : SqlDclName<SqlNodeKind::kUser> {
  WideText password;
  WideText userData;
};
struct SqlPrivilege : SqlDclName<SqlNodeKind::kPrivilege> {
  static constexpr int32_t kAll = 255;
  int32_t code = 0;  // 0: the role that is named
};
struct SqlRole : SqlDclName<SqlNodeKind::kRole> {};
struct SqlGrantee : SqlDclName<SqlNodeKind::kGrantee> {};
struct SqlGrantObject : SqlDclName<SqlNodeKind::kGrantObject> {};

struct SqlPrivilegeList : NodeList<SqlPrivilege, SqlNodeKind::kPrivilegeList> {};
struct SqlGranteeList : NodeList<SqlGrantee, SqlNodeKind::kGranteeList> {};
struct SqlGrantObjectList : NodeList<SqlGrantObject, SqlNodeKind::kGrantObjectList> {};

struct SqlDclNode : NodeOfKind<SqlNodeKind::kDcl> {
  SqlUser* user = nullptr;
  SqlRole* role = nullptr;
  SqlPrivilegeList privileges;
  SqlGranteeList grantees;
  SqlGrantObjectList objects;  // empty when the privileges are system privileges
};

struct SqlComment : NodeOfKind<SqlNodeKind::kComment> {
  NarrowText narrow;
  WideText wide;
};
struct SqlCommentList : NodeList<SqlComment, SqlNodeKind::kCommentList> {};

// ---- Statements

enum SqlStmtFlags : uint32_t {
  kStmtNested = 0x1,  // set at creation; planning clears it on the root
  kStmtNeedsPostProcessing = 0x2,
  kStmtJoinMember = 0x4,
  kStmtInnerJoinMember = 0x8,
  // Uses columns of the enclosing query. Set on every member of a UNION when one of them does.
  kStmtCorrelated = 0x10,
  kStmtTableSubquery = 0x20,  // stands in FROM and is executed ahead of its statement
};

struct SqlStmtNode : NodeOfKind<SqlNodeKind::kStmt> {
  // DAM_TABLE: the rows of VALUES, or the value list of IN, ALL, SOME or ANY.
  DamStmtType type = DAM_SELECT;
  int32_t top = kNotSet;
  bool topPercent = false;
  bool distinct = false;
  bool noWait = false;
  SqlTableList tables;  // FROM or the target; after validation in process order
  SqlValExpList selectList;
  SqlLogicExp* where = nullptr;
  SqlValExpList groupBy;
  SqlLogicExp* having = nullptr;
  // On the first member of a UNION. After validation an item that names or equals a select item is
  // a column with a resultPosition, and of the class kColumn whatever that select item is.
  SqlValExpList orderBy;
  SqlStmtNode* nextUnion = nullptr;
  bool unionAll = false;  // how nextUnion is joined to the members up to this one
  SqlTableList joinOrderHint;
  SqlColList insertColumns;       // INSERT (validation fills an empty one), CREATE VIEW
  bool insertsInOrder = false;    // the user's text had no such list
  SqlStmtNode* source = nullptr;  // INSERT: a query or a TABLE statement. CREATE VIEW: the query
  SqlValueRows rows;              // TABLE
  SqlUpdateSetList setRow;        // UPDATE: the assignments. CALL: the arguments
  SqlProcCall* procedure = nullptr;
  DamObjListSet* ddl = nullptr;
  bool definesCheck = false;  // which ddl lacks
  SqlDclNode* dcl = nullptr;

  // On the root only.
  int32_t paramCount = 0;
  SqlCommentList comments;
  bool hasTableQueries = false;  // validation met a derived table or one of the engine's views
  bool viewsReplaced = false;    // parsed from a text that was rebuilt in view mode

  // From validation.
  uint32_t flags = kStmtNested;  // SqlStmtFlags bits
  bool validated = false;
  int32_t resultColumnCount = 0;

  // From planning and execution.
  DamStmt* hstmt = nullptr;
  SqlStmtList joinStmts;
  SqlLogicExp* joinExp = nullptr;
  SqlResultTable* resultTable = nullptr;
  TableRun* run = nullptr;
  SqlStmtNode* scan = nullptr;  // reads the table on its own, for all rows that it is joined to
  DatabaseExchange* exchange = nullptr;  // while a database runs a text for this node
  CallbackState* callbackState = nullptr;

  bool isQuery() const { return type == DAM_SELECT || type == DAM_SELECT_FOR_UPDATE; }
  bool isCorrelated() const { return flags & kStmtCorrelated; }
};

}  // namespace engine
