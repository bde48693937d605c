// The store's execute entry: one table's part of a statement, between START QUERY and END QUERY. A
// SELECT hands over a block of rows a call and keeps its place in the file for the next.
#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/csv/row_changes.h"
#include "engine/csv/test_modes.h"
#include "engine/eval/comparison.h"
#include "engine/plan/result_table.h"
#include "engine/plan/search_plan.h"
#include "engine/tree/print.h"

namespace engine {
namespace {

// The ORDER BY list is recognised by its address, so `keys` must be the node's own list and no
// copy. Otherwise positions are not resolved and no sort order is written.
void traceKeys(const SqlStmtNode& node, const SqlValExpList& keys, const char* clause,
               const char* noun) {
  TRACE(TM_PROVIDER_RESULT,
        "csv_init_stmt(). %s Processing can be Optmized by IP. Number of %s Columns=%d", clause,
        noun, keys.size());
  const bool ordered = &keys == &node.orderBy;
  for (int i = 0; i < keys.size(); ++i) {
    const SqlColNode* column = keys[i]->column();
    // An ORDER BY key can point at an entry of the select list: a resultPosition of 2 takes the
    // column of selectList[2]. If that entry is no plain column, the next line skips the key.
    if (ordered && column && column->resultPosition != kNotSet)
      column = node.selectList[column->resultPosition]->column();
    if (!column) continue;
    TRACE(TM_PROVIDER_RESULT,
          ordered ? "csv_init_stmt(). %s ColNum=%d (SchemaNum=%d, ColName=%s, SortOrder=%d)"
                  : "csv_init_stmt(). %s ColNum=%d (SchemaNum=%d, ColName=%s)",
          clause, i, column->columnNumber, column->name,
          keys[i]->sortOrder == SqlSortOrder::kDescending ? SQL_ORDER_DESC : SQL_ORDER_ASC);
  }
}

// What the store could take over. It leaves all of it to the engine.
void traceOfferedSteps(const SqlStmtNode& node) {
  if (!tracing(TM_PROVIDER_RESULT) || !node.resultTable) return;
  const uint32_t offered = node.run->offeredSteps();
  if (offered & kStepGroupBy) traceKeys(node, node.groupBy, "Group By", "GroupBy");
  if (offered & kStepOrderBy) traceKeys(node, node.orderBy, "Order By", "OrderBy");
  if (offered & kStepDistinct)
    TRACE(TM_PROVIDER_RESULT, "csv_init_stmt(). DISTINCT Processing can be Optmized by IP. ");
  if (const uint32_t functions = node.resultTable->setFunctions)
    TRACE(TM_PROVIDER_RESULT, "csv_init_stmt(). Set Functions(0x%lX) are being used in query. ",
          functions);
}

// The lists are alternatives, parted by a dashed line, while the conditions within one list must
// all hold.
void traceIndexConditions(const DamConn& connection, const SqlSetOfCondLists& set) {
  if (!tracing(TM_PROVIDER_RESULT)) return;
  TRACE(TM_PROVIDER_RESULT, "Optimized condition lists:");
  for (const SqlCondList* list : set.lists) {
    for (SqlCond* cond : list->conditions) {
      TRACE(TM_PROVIDER_RESULT, "IgnoreCase=%d",
            (comparisonFlags(connection, *cond) & kCompareIgnoresCase) != 0);
      TRACE(TM_PROVIDER_RESULT, "%s AND ", printCondition(cond));
    }
    TRACE(TM_PROVIDER_RESULT, "-----------");
  }
}

void traceIndex(const SqlStmtNode& node, const SqlIndex& index, const SqlSetOfCondLists& set) {
  const std::u16string_view indexName = index.front()->name;
  TRACE(TM_PROVIDER_RESULT, "csv_ip_execute(). Query can be optimized using index:%s", indexName);
  TRACE(TM_CALL, "csv_optimize_exec() called. StmtType:[%d]", node.type);
  TRACE(TM_PROVIDER_RESULT,
        "csv_optimize_exec(). Query can be optmized using index:%s of Length:%d", indexName,
        index.size());
  for (const SqlIndexCol* column : index) {
    TRACE(TM_PROVIDER_RESULT, "csv_optimize_exec(). SeqInIndex:%d. column of index is:%s",
          column->ordinal, column->columnName);
  }
  traceIndexConditions(node.hstmt->connection, set);
}

// Lives from START QUERY to END QUERY and can serve several passes between them. The pass of a
// SELECT is the pair source_ and reader_: select() fills both, fetch() goes on with them, and
// close() drops them. An empty reader_ means that no SELECT is under way.
class CsvStatement {
 public:
  CsvStatement(const CsvEnvironment& environment, SqlStmtNode& node, XmTree* tree)
      : environment_(environment), node_(node), name_(node.tables.front()->name), tree_(tree) {}

  XmTree* tree() const { return tree_; }

  int select(int64_t& rows) {
    close();
    const DataTable table(node_);
    traceOfferedSteps(node_);
    startPass(table);
    // The values keep a pointer to the reader for their error messages, so the reader is put in
    // its lasting place first and that address is passed on.
    source_->values().readFrom(reader_.emplace(table.open()));
    return addBlock(rows);
  }

  int fetch(int64_t& rows) {
    progress("[CSV IP] Processing query on Table:%s - return next set of results.\n", name_);
    if (environment_.joinsInBlocks()) {
      progress(
          "[CSV IP] Block Join Test: IP Execute called with table <%s> for more data - Fetch "
          "Mode\n",
          name_);
    }
    // The last block closes the reader. A FETCH after it gets success and no rows instead of a
    // second reading of the file.
    return reader_ ? addBlock(rows) : DAM_SUCCESS;
  }

  // Runs a whole INSERT, UPDATE or DELETE in one call. The caller handles the other types itself,
  // so what is neither INSERT nor UPDATE here is a DELETE.
  int64_t change(int type) {
    const DataTable table(node_);
    // A plug-in's statement on a system table has no changes of its own to join.
    std::optional<FileChanges> own;
    FileChanges* changes = node_.hstmt->fileChanges;
    // Changes that the statement already has are joined, and their commit is left to their owner.
    // Otherwise `own` holds changes for this call alone.
    if (!changes) changes = &own.emplace(table.folder(), node_.hstmt);
    int64_t rows;
    if (type == DAM_INSERT) {
      progress("[CSV IP] Processing query on Table:%s\n", name_);
      TRACE(TM_CALL, "csv_exec() called. StmtType:[%d]", type);
      rows = insertRows(node_, table, *changes);
    } else {
      // Must precede the next line, which uses the RowSource made here. An INSERT has no stored
      // rows to test and does without.
      startPass(table);
      rows = (type == DAM_UPDATE ? updateRows : deleteRows)(node_, table, *source_, *changes);
      close();
    }
    // Reached only when no exception was thrown, so a statement that fails halfway does not commit
    // changes of its own.
    if (own) own->commit();
    return rows;
  }

  void close() {
    reader_.reset();
    source_.reset();
  }

 private:
  template <class... Arguments>
  void progress(std::string_view pattern, const Arguments&... arguments) const {
    if (environment_.verbose) printProgress(pattern, arguments...);
  }

  // Makes the RowSource for one pass and decides how its rows are first sifted. The table rowset
  // option is tried before an index, and with neither no index conditions are set. An index does
  // not choose which lines are read: they all still pass through wantedRow(), and its conditions
  // only turn rows down sooner.
  void startPass(const DataTable& table) {
    TableRun& run = *node_.run;
    const TestMode mode = environment_.testMode;
    TRACE(TM_PROVIDER_RESULT, "csv_ip_execute().  Block Join is  %s",
          run.isBlockJoin() ? "Enabled" : "Disabled");
    TRACE(TM_PROVIDER_RESULT, "csv_ip_execute().  Outer Table RowCount=%d", run.outerRowCount());
    TRACE(TM_PROVIDER_RESULT, "csv_ip_execute(). Process Order for Table%s is :%d", name_,
          node_.tables.front()->processOrder);
    if (environment_.joinsInBlocks())
      progress("[CSV IP] Block Join Test: IP Execute called with table <%s> \n", name_);
    const auto* takenOver = mode == TestMode::kPrintLists ? printConditionLists(node_) : nullptr;
    progress("[CSV IP] Processing query on Table:%s\n", name_);

    source_.emplace(node_, table);
    // Without an index every column is filled in before the lists are tested. Index conditions set
    // below replace these lists, since the source keeps one set at a time.
    if (takenOver) source_->filterBy(nullptr, *takenOver);
    if (mode == TestMode::kTestEachList) source_->reportOn(unionListsOf(node_));
    // The option is set as part of the test, and only for tables after the first of a join, whose
    // processOrder is 0. If it is accepted, no index is looked up at all.
    if (mode == TestMode::kTableRowSet && node_.tables.front()->processOrder > 0 &&
        dam_setOption(DAM_STMT_OPTION, &node_, DAM_STMT_OPTION_TABLE_ROWSET, DAM_PROCESSING_ON) ==
            DAM_SUCCESS) {
      progress("[CSV IP] Block Join Test: ** Table Rowset option enabled **\n");
    } else if (const auto [index, set] = run.getOptimalIndexConditions(); index && set) {
      traceIndex(node_, *index, *set);
      progress("[CSV IP] Indexed processing using Index:%s\n", index->front()->name);
      if (const auto* lists = run.expandBlockJoinConditionSets(set))
        source_->filterBy(index, *lists);
      return;
    }
    TRACE(TM_PROVIDER_RESULT, "csv_ip_execute(). Query cannot be optimized");
    TRACE(TM_CALL, "csv_exec() called. StmtType:[%d]", node_.type);
    progress("[CSV IP] Non-Indexed processing\n");
  }

  // Reads on until the block is full or the file ends. With a fetchBlockSize of 100 and 250 wanted
  // rows, the calls give 100 and pending, 100 and pending, then 50 and success. With exactly 100
  // wanted rows the first call still says pending, and the next one finds the end and returns
  // success with none. `rows` must start at 0.
  int addBlock(int64_t& rows) {
    for (std::string_view line; reader_->next(line);) {
      OwnedRow row = source_->wantedRow(line);
      if (!row) continue;
      addToResult(std::move(row));
      if (++rows >= node_.hstmt->fetchBlockSize) return DAM_RESULT_PENDING;
    }
    TRACE(TM_DETAIL, "csv_read_data_record_single() Reached end of original data file.");
    close();
    return DAM_SUCCESS;
  }

  const CsvEnvironment& environment_;
  SqlStmtNode& node_;
  std::u16string_view name_;
  XmTree* tree_;  // that holds it, and nothing else
  std::optional<RowSource> source_;
  std::optional<RecordReader> reader_;
};

// The names stand in the order of the call codes and are looked up by their distance from
// DAM_SELECT, so a new code in the range needs its name in the same place.
const char* nameOfCall(int type) {
  static constexpr const char* kNames[] = {
      "SELECT", "INSERT", "UPDATE",      "DELETE",   "SELECT FOR UPDATE",
      "FETCH",  "CLOSE",  "START QUERY", "END QUERY"};
  return type >= DAM_SELECT && type <= DAM_END_QUERY ? kNames[type - DAM_SELECT] : "NOT DOCUMENTED";
}

void traceQuery(const SqlStmtNode& node) {
  constexpr int kLevel = TM_PROVIDER_RESULT;
  if (!tracing(kLevel)) return;
  const SqlTableNode& table = *node.tables.front();
  TRACE(kLevel, "csv_alloc_stmt(). Executing query on table:<%s>.<%s>.<%s> AS <%s>. ",
        table.qualifier, table.owner, table.name, table.alias);
  TRACE(kLevel, "csv_alloc_stmt() FilePath=<%s>", node.hstmt->connection.schemaPath);
  TRACE(kLevel, "csv_alloc_stmt().  Query is %s",
        node.flags & kStmtNested ? "Nested query" : "not a Nested query");
  TRACE(kLevel, "csv_alloc_stmt() Current Fetch Block Size is set to %d rows",
        node.hstmt->fetchBlockSize);
  if (node.resultTable)
    TRACE(kLevel, "csv_alloc_stmt().  Join Query Size: %d", node.resultTable->query->tables.size());
  TRACE(kLevel, "csv_alloc_stmt(). Process Order for Table:%d", table.processOrder);
  if (table.processOrder == 0)
    TRACE(kLevel, "csv_alloc_stmt(). The First  table processed in this JOIN:%s", table.name);
  const std::string text = maskStatement(node.hstmt->text);
  TRACE(kLevel, "csv_alloc_stmt():Query string: <%s>", text);
  TRACE(kLevel, "Unicode Query string: <%ls>", text);
  TRACE(kLevel, "csv_alloc_stmt():Query Type=%d", node.type);
  if (node.top != kNotSet) TRACE(kLevel, "csv_init_stmt(). Top Rows=%ld", node.top);
  if (node.noWait) TRACE(kLevel, "csv_alloc_stmt():Query has NO WAIT clause");
  TRACE(kLevel, "csv_alloc_stmt():Query has %s search condition", node.where ? "" : "NO");
  TRACE(kLevel, "csv_alloc_stmt():Estimated Number of SubQueries=%d",
        node.run->plan().passes.size());
}

// startQuery() fills this untyped pointer with a CsvStatement, which makes the cast right. It is
// null once endQuery() has run.
CsvStatement* statementOf(const SqlStmtNode& node) {
  return static_cast<CsvStatement*>(node.run->providerStatement);
}

// The statement lives in the tree it names, so freeing the tree ends it too, along with its open
// reader. Clearing the pointer lets this run twice, and lets processRows() see that no query is
// under way.
void endQuery(SqlStmtNode& node) {
  if (statementOf(node)) XmTree::free(statementOf(node)->tree());
  node.run->providerStatement = nullptr;
}

void startQuery(const CsvEnvironment& environment, SqlStmtNode& node) {
  // A second START QUERY without an END QUERY would otherwise leave the earlier statement, and
  // perhaps its open file, in the execution's tree.
  endQuery(node);
  traceQuery(node);
  if (environment.testMode == TestMode::kComments) traceComments(*node.hstmt->query);
  // The execution's tree closes the file if the end of the query never comes.
  XmTree* tree = node.hstmt->executionTree->newChild();
  node.run->providerStatement = tree->make<CsvStatement>(environment, node, tree);
}

int processRows(const CsvEnvironment& environment, SqlStmtNode& node, int type, int64_t& rows) {
  // Whether a system table's query is announced depends on the plug-in.
  if (!statementOf(node) && (node.tables.front()->flags & kTableSystem))
    startQuery(environment, node);
  CsvStatement* statement = statementOf(node);
  if (!statement)
    failWithText(Message::General, "Statement is not initailized. START_QUERY was not called.");
  rows = 0;
  try {
    if (type == DAM_FETCH) return statement->fetch(rows);
    if (type == DAM_SELECT || type == DAM_SELECT_FOR_UPDATE) return statement->select(rows);
    rows = statement->change(type);
    return DAM_SUCCESS;
  } catch (...) {
    TRACE(TM_DETAIL, "csv_ip_execute() Error processing the query");
    // Drops the half-finished pass but keeps the statement, so the file does not stay open and a
    // later FETCH cannot go on from the middle.
    statement->close();
    throw;
  }
}

}  // namespace

int csv_ip_execute(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, DAM_HCOL, int64_t* rows) {
  TRACE(TM_CALL, "csv_ip_execute() has been called.");
  if (type == DAM_SET_QUERY_MODE) return DAM_SUCCESS;
  TRACE(TM_DETAIL, "Pass Through Mode:<%d>", hstmt->hstmt->passThrough);
  TRACE(TM_PROVIDER_RESULT, "csv_ip() has been called for %s. ", nameOfCall(type));
  const CsvEnvironment& environment = static_cast<const CsvConnection*>(ipHdbc)->environment;
  return guarded(DAM_FAILURE, [&]() -> int {
    // Done before failOnPurpose(), so that the statement is released even if that call throws.
    if (type == DAM_END_QUERY) endQuery(*hstmt);
    failOnPurpose(environment.testMode, type);
    if (type == DAM_START_QUERY) startQuery(environment, *hstmt);
    // CLOSE ends the pass but not the statement: a new SELECT may follow without another START
    // QUERY.
    if (type == DAM_CLOSE && statementOf(*hstmt)) statementOf(*hstmt)->close();
    if (type < DAM_SELECT || type > DAM_FETCH) return DAM_SUCCESS;
    int64_t count;
    const int status = processRows(environment, *hstmt, type, count);
    TRACE(TM_DETAIL, "csv_ip_execute() Query executed successfully");
    setOut(rows, count);
    return status;
  });
}

}  // namespace engine
