// How a provider learns what it is asked for: the table or procedure, its columns and indexes, and
// the order and grouping of the result.
#include "engine/callbacks/callbacks.h"
#include "engine/catalog/view_file.h"
#include "engine/tree/factory.h"

using namespace engine;

namespace {

// A statement without a table has one without names or columns.
const SqlTableNode& tableOf(const SqlStmtNode& node) {
  // Callers keep a reference to the result, so the empty table has to outlive the call. All
  // statements without a table share it.
  static const SqlTableNode kNoTable;
  return node.tables.empty() ? kNoTable : *node.tables.front();
}

// A procedure comes before any table. The lookups by name and number, the count and the walk
// through the columns all start here, so they agree on which list is meant.
const SqlColList& columnsOf(const SqlStmtNode& node) {
  return node.procedure ? node.procedure->columns : tableOf(node).columns;
}

bool passes(const SqlColNode& column, int filter) {
  // DAM_COL_ALL is compared as a whole, because a column that the statement doesn't use has no
  // usage bit and would fail the second test. With other filters one common bit is enough.
  return filter == DAM_COL_ALL || column.usage & filter;
}

// Traces the outcome and hands the column on unchanged, so that an entry can end in a single
// return statement.
SqlColNode* found(const char* entry, SqlColNode* column) {
  TRACE(TM_CALL, "%s() returns. hcol=0x%lx. Name=<%ls>", entry, column,
        column ? column->name.c_str() : u"NULL");
  return column;
}

// Goes on with the walk that dam_getFirstCol began, using the filter and the place kept in the
// statement's CallbackState. At the end the place stays behind the last column, so further calls
// return null again.
SqlColNode* nextColumn(SqlStmtNode& node) {
  CallbackState& state = stateOf(node);
  const SqlColList& columns = columnsOf(node);
  while (state.nextColumn < static_cast<size_t>(columns.size())) {
    // The place moves on before the column is tested, so the next call starts behind the column
    // that is returned now.
    SqlColNode* column = columns[state.nextColumn++];
    // DAM_COL_IN_RESULT_ONLY demands that the usage is exactly DAM_COL_IN_RESULT. A column that is
    // also used in some other way is left out, though it has that bit.
    if (state.columnFilter == DAM_COL_IN_RESULT_ONLY ? column->usage == DAM_COL_IN_RESULT
                                                     : passes(*column, state.columnFilter))
      return column;
  }
  return nullptr;
}

// The table's own node for a column that may be a reference to it.
SqlColNode& ownColumn(const SqlStmtNode& node, const SqlColNode& column) {
  // The column is searched by number, and only if it belongs to this statement's table. A column
  // of another table in a join is a failure, so callers need a guard.
  const SqlTableNode& table = tableOf(node);
  SqlColNode* own = column.tableNumber == table.number
                        ? findColumnByNumber(column.columnNumber, table.columns)
                        : nullptr;
  if (!own)
    fail(Message::ColumnOfOtherTable, column.tableNumber, column.columnNumber, table.number);
  return *own;
}

// Describes one key of the ORDER BY or GROUP BY list. `keys` must be the node's own list and not a
// copy, because the function tells the two lists apart by their address.
template <class Char>
int describeKey(SqlStmtNode& node, const SqlValExpList& keys, int index, Message notAColumn,
                int* number, Char* name, int* sortOrder) {
  // An index past the end fails without recording an error, so a provider can count upwards until
  // the call fails.
  if (index < 0 || index >= keys.size()) return DAM_FAILURE;
  const SqlValExp* key = keys[index];
  // Read before `key` may be replaced below, since the direction belongs to the ORDER BY entry and
  // not to the expression in the select list.
  const bool descending = key->sortOrder == SqlSortOrder::kDescending;
  // An ORDER BY key can point to a result column. With a resultPosition of 1, the second
  // expression of the select list takes its place, and that one is then tested for being a plain
  // column.
  if (&keys == &node.orderBy && key->column() && key->column()->resultPosition != kNotSet)
    key = node.selectList[key->column()->resultPosition];
  // An expression such as a sum of two columns has no column number to report. This case records
  // an error, unlike an index out of range.
  if (key->evalClass != EvalClass::kColumn) {
    guarded([&] { addError(notAColumn); });
    return DAM_FAILURE;
  }
  // The key may be a reference, so number and name are taken from the table's own column. If the
  // table isn't one of this statement's, the call fails without an error on record.
  const SqlTableNode* table = findTableByNumber(key->column()->tableNumber, node.tables);
  const SqlColNode* column =
      table ? findColumnByNumber(key->column()->columnNumber, table->columns) : nullptr;
  if (!column) return DAM_FAILURE;
  setOut(number, column->columnNumber);
  putName(column->name, name);
  const int order = descending ? SQL_ORDER_DESC : SQL_ORDER_ASC;
  // dam_getGroupByCol passes null for `sortOrder`, as a group has no direction.
  setOut(sortOrder, order);
  if (&keys == &node.orderBy) {
    TRACE(TM_CALL,
          "dam_getOrderByCol() returns. iOrderByColNum=%d. iColNum=%d, pColName=%ls, iSortOrder=%d",
          index, column->columnNumber, column->name, order);
  } else {
    TRACE(TM_CALL, "dam_getGroupByCol() returns. iGroupByColNum=%d. iColNum=%d, pColName=%ls",
          index, column->columnNumber, column->name);
  }
  return DAM_SUCCESS;
}

// Reads the view at the connection's cursor without moving it. The end of the views gives
// DAM_NO_DATA_FOUND and an error DAM_FAILURE, so a provider can tell them apart. Each of the three
// buffers is filled with DAM_NAME_SIZE as its limit.
int readView(DamConn& connection, char* qualifier, char* owner, char* name) {
  return guarded(DAM_FAILURE, [&]() -> int {
    const std::optional<ViewRecord> view = readViewDefinition(connection, connection.viewCursor);
    if (!view) return DAM_NO_DATA_FOUND;
    copyOut(view->qualifier, qualifier, DAM_NAME_SIZE);
    copyOut(view->owner, owner, DAM_NAME_SIZE);
    copyOut(view->name, name, DAM_NAME_SIZE);
    return DAM_SUCCESS;
  });
}

}  // namespace

// Defines these entries for one character type, with `W` as the suffix of their names. Lookup by
// process order picks the statement whose table has that place and returns DAM_NOT_AVAILABLE if
// there is none; the entry for joins first makes sure that there is a join, then forwards to it.
// Without a procedure, dam_describeProcedure leaves the caller's buffers as they were. The lines
// are joined into one by the backslashes, so a line comment inside would swallow the rest.
#define TABLE_CALLBACKS(W, Char)                                                                   \
  void dam_describeTable##W(DAM_HSTMT hstmt, Char* qualifier, Char* owner, Char* name, Char* path, \
                            Char* userData) {                                                      \
    TRACE_HANDLE(hstmt);                                                                           \
    putNames(tableOf(*hstmt), qualifier, owner, name, path, userData);                             \
  }                                                                                                \
  void dam_describeView##W(DAM_HSTMT hstmt, Char* qualifier, Char* owner, Char* name) {            \
    TRACE_HANDLE(hstmt);                                                                           \
    putNames(tableOf(*hstmt), qualifier, owner, name, nullptr, nullptr);                           \
  }                                                                                                \
  void dam_describeTableCorrelationName##W(DAM_HSTMT hstmt, Char* name) {                          \
    TRACE_HANDLE(hstmt);                                                                           \
    putName(tableOf(*hstmt).alias, name);                                                          \
  }                                                                                                \
  int dam_describeTableByProcessOrder##W(DAM_HSTMT hstmt, int iTableProcessOrder, int* number,     \
                                         Char* qualifier, Char* owner, Char* name, Char* path,     \
                                         Char* userData) {                                         \
    TRACE(TM_CALL, "%s(hstmt=0x%lx, iTableProcessOrder=%d) called.", __func__, hstmt,              \
          iTableProcessOrder);                                                                     \
    const SqlStmtNode* node =                                                                      \
        tableStatement(*hstmt, &SqlTableNode::processOrder, iTableProcessOrder);                   \
    if (!node) return DAM_NOT_AVAILABLE;                                                           \
    setOut(number, tableOf(*node).number);                                                         \
    putNames(tableOf(*node), qualifier, owner, name, path, userData);                              \
    return DAM_SUCCESS;                                                                            \
  }                                                                                                \
  int dam_describeJoinTable##W(DAM_HSTMT hstmt, int iTableProcessOrder, Char* qualifier,           \
                               Char* owner, Char* name, Char* path, Char* userData) {              \
    TRACE(TM_CALL, "%s(hstmt=0x%lx, iTableProcessOrder=%d) called.", __func__, hstmt,              \
          iTableProcessOrder);                                                                     \
    if (!joinOf(*hstmt)) return DAM_FAILURE;                                                       \
    return dam_describeTableByProcessOrder##W(hstmt, iTableProcessOrder, nullptr, qualifier,       \
                                              owner, name, path, userData);                        \
  }                                                                                                \
  void dam_describeProcedure##W(DAM_HSTMT hstmt, Char* qualifier, Char* owner, Char* name,         \
                                Char* userData) {                                                  \
    TRACE_HANDLE(hstmt);                                                                           \
    if (!hstmt->procedure) return;                                                                 \
    putName(hstmt->procedure->qualifier, qualifier);                                               \
    putName(hstmt->procedure->owner, owner);                                                       \
    putName(hstmt->procedure->name, name);                                                         \
    putText(hstmt->procedure->userData, userData);                                                 \
  }
// The empty first argument gives the plain names, such as dam_describeTable, and the next use
// gives dam_describeTableW for wide characters.
TABLE_CALLBACKS(, char)
TABLE_CALLBACKS(W, DAM_WCHAR)

DAM_HQUERY dam_getViewQuery(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  return hstmt->source;
}

int dam_getFirstView(DAM_HDBC hdbc, char* qualifier, char* owner, char* name) {
  TRACE_CALL();
  // Views are counted from 1. The cursor belongs to the connection, so two walks over the same
  // connection disturb each other.
  hdbc->viewCursor = 1;
  return readView(*hdbc, qualifier, owner, name);
}

int dam_getNextView(DAM_HDBC hdbc, char* qualifier, char* owner, char* name) {
  TRACE_CALL();
  // Moves on before reading, so dam_getFirstView has to come first. The cursor advances even if
  // the previous read found nothing.
  ++hdbc->viewCursor;
  return readView(*hdbc, qualifier, owner, name);
}

// Defines the column entries for one character type. Names are searched in the list from
// columnsOf, and the variant with a type passes over columns that share no usage bit with it. The
// ORDER BY and GROUP BY entries hand the statement's own lists to describeKey, which depends on
// that.
#define COLUMN_CALLBACKS(W, Char)                                                                  \
  DAM_HCOL dam_getCol##W(DAM_HSTMT hstmt, const Char* name) {                                      \
    TRACE(TM_CALL, "%s(hstmt=0x%lx, sColName=%s) called.", __func__, hstmt, name);                 \
    return found(__func__, findByName(columnsOf(*hstmt), name));                                   \
  }                                                                                                \
  DAM_HCOL dam_getColByNameAndType##W(DAM_HSTMT hstmt, const Char* name, int iColType) {           \
    TRACE(TM_CALL, "%s(hstmt=0x%lx, sColName=%s, iColType=%d) called.", __func__, hstmt, name,     \
          iColType);                                                                               \
    return found(__func__, findByName(columnsOf(*hstmt), name,                                     \
                                      [&](auto& column) { return column.usage & iColType; }));     \
  }                                                                                                \
  void dam_describeCol##W(DAM_HCOL hcol, int* number, Char* name, int* type, int* usage) {         \
    TRACE_HANDLE(hcol);                                                                            \
    setOut(number, hcol->columnNumber);                                                            \
    putOwnName(*hcol, name);                                                                       \
    setOut(type, hcol->type.code);                                                                 \
    setOut(usage, hcol->usage);                                                                    \
  }                                                                                                \
  int dam_getOrderByCol##W(DAM_HSTMT hstmt, int iOrderByColNum, int* number, Char* name,           \
                           int* sortOrder) {                                                       \
    TRACE(TM_CALL, "%s(hstmt=0x%lx, iOrderByColNum=%d) called.", __func__, hstmt, iOrderByColNum); \
    return describeKey(*hstmt, hstmt->orderBy, iOrderByColNum, Message::OrderByNotAColumn, number, \
                       name, sortOrder);                                                           \
  }                                                                                                \
  int dam_getGroupByCol##W(DAM_HSTMT hstmt, int iGroupByColNum, int* number, Char* name) {         \
    TRACE(TM_CALL, "%s(hstmt=0x%lx, iGroupByColNum=%d) called.", __func__, hstmt, iGroupByColNum); \
    return describeKey(*hstmt, hstmt->groupBy, iGroupByColNum, Message::GroupByNotAColumn, number, \
                       name, nullptr);                                                             \
  }                                                                                                \
  void dam_describeResCol##W(DAM_HSTMT hstmt, int iResColNum, Char*, const DamTypeInfo** type) {   \
    TRACE(TM_CALL, "%s(hstmt=0x%lx, iResColNum=%d) called.", __func__, hstmt, iResColNum);         \
    setOut(type, nullptr);                                                                         \
  }
COLUMN_CALLBACKS(, char)
COLUMN_CALLBACKS(W, DAM_WCHAR)

int dam_getColCount(DAM_HSTMT hstmt, int iColType, int* count) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, iColType=%d) called.", __func__, hstmt, iColType);
  // With DAM_COL_ALL this is the number of all columns in the list, also of those that the
  // statement doesn't use.
  setOut(count,
         std::ranges::count_if(columnsOf(*hstmt), [&](auto* c) { return passes(*c, iColType); }));
  return DAM_SUCCESS;
}

DAM_HCOL dam_getFirstCol(DAM_HSTMT hstmt, int iColType) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, iColType=%d) called.", __func__, hstmt, iColType);
  return found(__func__, guarded(nullptr, [&] {
                 // The filter is remembered for the calls of dam_getNextCol that follow. A
                 // statement has one such walk, so a new call here, even with another filter, ends
                 // the one in progress.
                 stateOf(*hstmt).columnFilter = iColType;
                 stateOf(*hstmt).nextColumn = 0;
                 return nextColumn(*hstmt);
               }));
}

DAM_HCOL dam_getNextCol(DAM_HSTMT hstmt) {
  TRACE_HANDLE(hstmt);
  // Takes no filter of its own and relies on what dam_getFirstCol has set.
  return found(__func__, guarded(nullptr, [&] { return nextColumn(*hstmt); }));
}

DAM_HCOL dam_getColByNum(DAM_HSTMT hstmt, int iColNum) {
  TRACE(TM_CALL, "%s(hstmt=0x%lx, iColNum=%d) called.", __func__, hstmt, iColNum);
  // Finds the column whatever its usage, unlike the walk, which filters.
  SqlColNode* column = findColumnByNumber(iColNum, columnsOf(*hstmt));
  TRACE(TM_CALL, "%s() returns. hcol=0x%lx. iColNum=%d Name=<%ls>", __func__, column, iColNum,
        column ? column->name.c_str() : u"NULL");
  return column;
}

int dam_compareCol(DAM_HCOL hcol1, DAM_HCOL hcol2) {
  TRACE(TM_CALL, "%s(hcol1=0x%lx, hcol2=0x%lx) called.", __func__, hcol1, hcol2);
  // One column may be represented by several nodes, for example in the table and in a condition,
  // so the numbers are compared and not the handles. A null handle equals nothing, not even
  // another null.
  return hcol1 && hcol2 && hcol1->tableNumber == hcol2->tableNumber &&
         hcol1->columnNumber == hcol2->columnNumber;
}

int dam_setIP_hcol(DAM_HSTMT hstmt, DAM_HCOL hcol, void* ip_hcol) {
  TRACE(TM_CALL, "%s() called. hcol=0x%lx. ip_hcol=0x%lx", __func__, hcol, ip_hcol);
  if (!hcol) return DAM_FAILURE;
  return guarded(DAM_FAILURE, [&] {
    // The pointer is kept at the table's own node. What is set through one reference to a column
    // can thus be read through any other by dam_getIP_hcol.
    ownColumn(*hstmt, *hcol).providerColumn = ip_hcol;
    return DAM_SUCCESS;
  });
}

void* dam_getIP_hcol(DAM_HSTMT hstmt, DAM_HCOL hcol) {
  TRACE_HANDLE(hcol);
  // Null can mean that nothing was stored, that there was no handle, or that the column belongs to
  // another table. Only the last case goes through a failure.
  void* stored =
      hcol ? guarded(nullptr, [&] { return ownColumn(*hstmt, *hcol).providerColumn; }) : nullptr;
  TRACE(TM_CALL, "%s() returns. hcol=0x%lx. ip_hcol=0x%lx", __func__, hcol, stored);
  return stored;
}

void dam_describeColDetail(DAM_HCOL hcol, const DamTypeInfo** type, int* pseudoColumn,
                           int* columnType, char* userData) {
  TRACE_HANDLE(hcol);
  const SqlTypeInfo& t = hcol->type;
  // The description is written into the column node itself, because the caller receives a pointer
  // to it. That pointer, and the type name inside, last no longer than the column, and another
  // call for the same column fills the same record again.
  hcol->publicType = {t.code, t.name.c_str(), t.length, t.precision, t.radix, t.scale, t.nullable};
  setOut(type, &hcol->publicType);
  setOut(pseudoColumn, hcol->pseudoColumn);
  setOut(columnType, hcol->columnType);
  putText(hcol->userData, userData);
}

int dam_describeColScalar(DAM_HCOL hcol, char* functionName) {
  TRACE_HANDLE(hcol);
  copyOut(hcol->elementText, functionName, DAM_NAME_SIZE);
  // The answer is 1 if the column has an element text and 0 if it is empty. The buffer is written
  // in both cases, with DAM_NAME_SIZE as its limit.
  return !hcol->elementText.empty();
}

int dam_getColOption(DAM_HDBC hdbc, DAM_HCOL hcol, int option, int* value) {
  // Pairs each option with the connection's flag and the column's trait that switch it on. A new
  // option needs just another row here.
  constexpr struct {
    int option;
    uint32_t ofConnection, ofColumn;
  } kBits[] = {
      {DAM_COL_OPTION_CASE_IN_STRINGS, kIgnoreCase, DAM_COLUMN_IGNORES_CASE},
      {DAM_COL_OPTION_BLANKS_IN_STRINGS, kIgnoreTrailingBlanks, DAM_COLUMN_IGNORES_TRAILING_BLANKS},
      {DAM_COL_OPTION_CASE_IN_LIKE, kIgnoreCaseInLike, DAM_COLUMN_IGNORES_CASE_IN_LIKE}};
  // The option is on if either the connection or the column says so, and either handle may be
  // null. An option that isn't in the table gives 0, still with DAM_SUCCESS.
  setOut(value, std::ranges::any_of(kBits, [&](const auto& bits) {
           return bits.option == option && ((hdbc && hdbc->hasOption(bits.ofConnection)) ||
                                            (hcol && hcol->traits & bits.ofColumn));
         }));
  return DAM_SUCCESS;
}

// Finds the aliases under which a column stands in the select list, one a call. In SELECT a AS x,
// b, a AS y, the first call for a gives x, the second passes over b and gives y, and the third
// returns DAM_NOT_AVAILABLE.
int dam_describeColResAlias(DAM_HSTMT hstmt, DAM_HCOL hcol, int bFirst, char* alias,
                            DAM_HCOL* hcolAlias) {
  TRACE(TM_CALL, "%s(hcol=0x%lx, bFirst=%d) called.", __func__, hcol, bFirst);
  if (!hstmt->hstmt->connection.properties.supportValueForResultAlias) return DAM_FAILURE;
  return guarded(DAM_FAILURE, [&]() -> int {
    // The select list and result table of a join are those of its last statement, the same choice
    // as in dam_addColAliasValToRow, which takes the handle found here.
    const SqlStmtNode& last = joinOf(*hstmt) ? *joinOf(*hstmt)->joinStmts.back() : *hstmt;
    if (last.selectList.empty() || !last.resultTable) fail(Message::ResultNotFound);
    // The place is kept with the statement and not with the column, so a search for another column
    // has to begin with `bFirst` set.
    size_t& next = stateOf(*hstmt).nextAlias;
    if (bFirst) next = 0;
    while (next < static_cast<size_t>(last.selectList.size())) {
      const SqlValExp& item = *last.selectList[next++];
      // Expressions are passed over, even if the column occurs in them, because their value isn't
      // the column's value.
      if (item.evalClass != EvalClass::kColumn || !dam_compareCol(item.column(), hcol)) continue;
      putName(item.name, alias);
      // `next` has already moved on, so the item just matched is at next - 1. The result columns
      // stand in the order of the select list, which lets one index serve both.
      SqlColNode* result = last.resultTable->outputColumns[next - 1];
      setOut(hcolAlias, result);
      TRACE(TM_CALL,
            "dam_describeColResAlias() returns. hcol=0x%lx. hcolAlias=0x%lx AliasName=<%s>", hcol,
            result, item.name);
      return DAM_SUCCESS;
    }
    TRACE(TM_CALL, "dam_describeColResAlias() returns DAM_NOT_AVAILABLE.");
    return DAM_NOT_AVAILABLE;
  });
}

int dam_getSearchIndex(DAM_HSTMT hstmt, DAM_HINDEX* hindex) {
  TRACE_HANDLE(hstmt);
  // Cleared first, so that the caller doesn't find an old handle after an early return or a
  // failure.
  setOut(hindex, nullptr);
  const SqlSubquery* pass = hstmt->run ? hstmt->run->currentPass() : nullptr;
  // No pass or no search list is a normal case: DAM_SUCCESS with a null handle says that there is
  // no index to search by.
  if (!pass || !pass->searchList) return DAM_SUCCESS;
  return guarded(DAM_FAILURE, [&] {
    // The first condition stands for the list, and its left side must be a column. The index is
    // chosen by that column alone.
    const SqlColNode& column = *pass->searchList->conditions.front()->left->column();
    // An index on that column alone is preferred to one that only begins with it.
    SqlIndex* index = tableOf(*hstmt).indexes.find([&](const SqlIndex* candidate) {
      // An entry of type DAM_INDEX_TABLE_STAT holds statistics of the table and is no index that
      // could be searched.
      return candidate->size() == 1 && candidate->front()->type != DAM_INDEX_TABLE_STAT &&
             candidate->front()->columnNumber == column.columnNumber;
    });
    if (!index) index = findIndexOnColumn(tableOf(*hstmt), column.columnNumber);
    // Once there is a search list, a missing index is an error and not a null handle, since the
    // provider couldn't carry out the search.
    if (!index) fail(Message::NoSearchIndex, column.name);
    setOut(hindex, index);
    TRACE(TM_CALL, "dam_get_search_index() returns. hindex=0x%lx", index);
    return DAM_SUCCESS;
  });
}

DAM_HINDEX_COL dam_getFirstIndexCol(DAM_HINDEX hindex) {
  TRACE_HANDLE(hindex);
  return firstOf<SqlIndex>(hindex);
}

DAM_HINDEX_COL dam_getNextIndexCol(DAM_HINDEX hindex) {
  TRACE_HANDLE(hindex);
  // The call gets nothing but the index, so the place in it is remembered between calls.
  // dam_getFirstIndexCol has to come first, and a second walk over the same index would disturb
  // the first.
  return nextOf<SqlIndex>(hindex);
}

// An index is a list with one entry for each of its columns. Facts about the index as a whole,
// such as name, type and uniqueness, are read from the first entry, so the list must not be empty.
// The column count is the list's length: 2 for an index on a and b. The handle of a single entry
// comes from dam_getFirstIndexCol or dam_getNextIndexCol.
#define INDEX_CALLBACKS(W, Char)                                                      \
  int dam_describeIndex##W(DAM_HINDEX hindex, Char* qualifier, Char* name, int* type, \
                           int* nonUnique, int* columnCount) {                        \
    TRACE_HANDLE(hindex);                                                             \
    const SqlIndex& index = *static_cast<SqlIndex*>(hindex);                          \
    putName(index.front()->qualifier, qualifier);                                     \
    putName(index.front()->name, name);                                               \
    setOut(type, index.front()->type);                                                \
    setOut(nonUnique, index.front()->nonUnique);                                      \
    setOut(columnCount, index.size());                                                \
    return DAM_SUCCESS;                                                               \
  }                                                                                   \
  int dam_describeIndexCol##W(DAM_HINDEX_COL hindex_col, int* sequence, Char* name,   \
                              int* collation) {                                       \
    TRACE_HANDLE(hindex_col);                                                         \
    setOut(sequence, hindex_col->ordinal);                                            \
    putName(hindex_col->columnName, name);                                            \
    setOut(collation, hindex_col->collation);                                         \
    return DAM_SUCCESS;                                                               \
  }
INDEX_CALLBACKS(, char)
INDEX_CALLBACKS(W, DAM_WCHAR)
