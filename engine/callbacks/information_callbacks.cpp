// What a provider can ask about its connection and statement, and the options that it can set.
#include <cstring>

#include "engine/base/preparation_budget.h"
#include "engine/base/settings.h"
#include "engine/callbacks/callbacks.h"
#include "engine/callbacks/restrictions.h"
#include "engine/provider/capabilities.h"

using namespace engine;

namespace {

// Answers a provider's questions about its connection and statement, and lets it set options.
// dam_getInfo wraps its arguments in a Question, finds the row for the information type, checks
// that the handle which the row needs is there, and lets the row's function fill the buffer.
// dam_setInfo stores the provider's pointer or replaces text functions. dam_setOption finds its
// option in a second table, and `setOption` applies it to the connection, the statement or the
// condition list. The steps that a provider takes over are recorded in the statement's run, so
// they need a running execution.
constexpr int kLastInfoType = DAM_INFO_SERVICE_IP_PATH;
constexpr int kAlwaysOne = 40;  // an information type without a name

// One call of dam_getInfo. Each way to answer returns the call's status.
struct Question {
  template <class T>
  int fixed(T value) const {
    // T decides how many bytes are written, so it is part of the interface: the buffer must have
    // room for 2 bytes from `small`, 4 from `large` and a pointer from `address`. Copying bytes
    // works for a buffer of any alignment.
    std::memcpy(buffer, &value, sizeof value);
    setOut(length, sizeof value);
    return DAM_SUCCESS;
  }
  // Caps large numbers instead of letting them wrap: 40000 is answered as 32767, where a plain
  // cast would give -25536. The lower end is not capped.
  int small(int64_t n) const { return fixed<int16_t>(std::min<int64_t>(n, INT16_MAX)); }
  int large(int64_t n) const { return fixed<int32_t>(std::min<int64_t>(n, INT32_MAX)); }
  int address(const void* pointer) const { return fixed(pointer); }

  // With `counted` 1 the length, and the room that is needed, count the terminator once more.
  template <class Char>
  int text(const std::basic_string<Char>& answer, int counted = 0) const {
    // Size and length count characters of type Char, not bytes. "abc" needs a size of at least 4
    // and reports length 3; with `counted` 1 it needs 5 and reports 4.
    if (static_cast<int64_t>(answer.size()) + counted >= size) return tooSmall();
    std::memcpy(buffer, answer.c_str(), (answer.size() + 1) * sizeof(Char));
    setOut(length, answer.size() + counted);
    return DAM_SUCCESS;
  }
  // The size is compared after the conversion, so a character that takes two bytes in UTF-8 counts
  // twice.
  int narrowed(std::u16string_view answer, int counted = 0) const {
    return text(platform::toUtf8(answer), counted);
  }

  // Nothing has been written to the buffer at this point, and the length stays at the 0 that
  // dam_getInfo has set.
  int tooSmall() const {
    TRACE(TM_ERROR, "dam_getInfo(): Insufficient buffer space for returning Information type:%d",
          type);
    return DAM_FAILURE;
  }

  // The steps come from the run if there is one, else from the result table, and without either
  // there are none. The rows for GROUP BY and ORDER BY thus answer 0 columns when the step is not
  // offered, even if the query has the clause.
  bool offers(Step step) const {
    const uint32_t steps = node->run           ? node->run->offeredSteps()
                           : node->resultTable ? node->resultTable->offeredSteps
                                               : 0;
    return steps & step;
  }
  // The members of a join chain are statements of their own, so it is the statement of the chain
  // that is compared. Otherwise the tables of a joined main query would count as nested.
  bool isNested() const { return (joinOf(*node) ? joinOf(*node) : node) != statement().query; }
  // Looks at the first column of the first table. A statement without tables, or a table without
  // columns, answers no.
  bool onlyCountsFirstColumn() const {
    if (node->tables.empty()) return false;
    const SqlColList& columns = node->tables.front()->columns;
    return !columns.empty() && columns.front()->isOnlyCounted;
  }
  DamStmt& statement() const { return *node->hstmt; }
  // While a provider describes tables, it knows only the connection.
  bool isAskedToStop() const {
    const DamStmt* const running = node ? node->hstmt : connection->describedFor;
    return running && running->isAskedToStop();
  }
  const Transaction& transaction() const { return connection->transaction; }

  // This and `node` may be null. The rows name what they need, and dam_getInfo checks it before
  // the answer is computed, so a function that relies on a handle needs that entry in its row.
  DamConn* connection;
  SqlStmtNode* node;
  int type;
  void* buffer;
  int size;
  int* length;
};

// The order decides: an enlisted transaction is XA even if it has a guid, and one with a guid is
// distributed whatever `autocommit` says.
int transactionType(const Transaction& transaction) {
  if (transaction.enlisted()) return DAM_TXN_XA;
  if (!transaction.guid.empty()) return DAM_TXN_DISTRIBUTED;
  return transaction.autocommit ? DAM_TXN_AUTOCOMMIT : DAM_TXN_MANUAL;
}

// Returns what it is given, so that a row of the table can trace its answer within the expression.
int64_t traced(const char* name, int64_t answer) {
  TRACE(TM_INFORMATION, "DAM_INFO_%s=%d", name, answer);
  return answer;
}

// Stands outside the table because the answer depends on which handle was passed, and because it
// succeeds without any: then just the length, 2, is reported.
int fetchBlockSize(const Question& q, bool ofConnection) {
  if (q.connection)
    return q.small(ofConnection ? q.connection->properties.fetchBlockSize
                                : q.statement().fetchBlockSize);
  setOut(q.length, sizeof(int16_t));
  return DAM_SUCCESS;
}

// Null without a connection, which lets the rows for the client's address and language fall back
// to a fixed text.
const ClientInformation* clientOf(const Question& q) {
  return q.connection ? q.connection->client : nullptr;
}

// The values index the array `needed` in dam_getInfo, so the two must keep the same order.
enum Needs { kNothing, kStatement, kConnection, kClient };

// Puts "q." before the answer, which must therefore begin with a member of Question: small(1)
// becomes q.small(1). Further uses of the question within the expression need their own "q.". The
// lambda must capture nothing, or it would not convert to a function pointer.
#define ANSWER(name, needs, answer)                                    \
  {                                                                    \
    DAM_INFO_##name, needs, [](const Question& q) { return q.answer; } \
  }
// The first row with the type answers, so a type should appear once. A row must ask for the handle
// that its expression dereferences; kNothing still requires the buffer.
constexpr struct {
  int type;
  Needs needs;
  int (*answer)(const Question&);
} kAnswers[] = {
    ANSWER(QUERY_TYPE, kStatement, small(q.node->type)),
    ANSWER(ESTIMATED_SUBQUERIES, kStatement,
           large(q.node->run ? q.node->run->plan().passes.size() : 0)),
    ANSWER(GROUP_BY_COLUMNS, kStatement,
           small(q.offers(kStepGroupBy) ? q.node->groupBy.size() : 0)),
    ANSWER(ORDER_BY_COLUMNS, kStatement,
           small(q.offers(kStepOrderBy) ? q.node->orderBy.size() : 0)),
    ANSWER(DISTINCT, kStatement, small(q.offers(kStepDistinct))),
    ANSWER(TOP_ROWS, kStatement, large(q.node->run ? q.node->run->getTopRowsForProvider() : 0)),
    ANSWER(SEARCH_CONDITION, kStatement, small(q.node->where != nullptr)),
    ANSWER(NO_WAIT, kStatement, small(q.node->noWait)),
    ANSWER(SET_FUNCTIONS, kStatement,
           large(q.node->resultTable ? q.node->resultTable->setFunctions : 0)),
    ANSWER(FIRST_COLUMN_UNREAD, kStatement, small(q.onlyCountsFirstColumn())),
    ANSWER(NESTED_QUERY, kStatement, small(q.isNested())),
    ANSWER(TABLE_PROCESS_ORDER, kStatement,
           small(q.node->tables.empty() ? 0 : q.node->tables.front()->processOrder)),
    ANSWER(JOIN_TABLE_COUNT, kStatement,
           small(joinOf(*q.node) ? joinOf(*q.node)->joinStmts.size() : 1)),
    ANSWER(BLOCK_JOIN, kStatement, small(q.node->run&& q.node->run->isBlockJoin())),
    ANSWER(OUTER_TABLE_ROWCOUNT, kStatement, large(q.node->run ? q.node->run->outerRowCount() : 0)),
    ANSWER(IP_STMT_DATA, kStatement, address(q.statement().providerData)),
    ANSWER(QUERY_STRING, kStatement, narrowed(q.statement().text, 1)),
    ANSWER(QUERY_STRINGW, kStatement, text(q.statement().text)),
    ANSWER(QUERY_TIMEOUT, kStatement, large(q.statement().queryTimeout)),
    // A subquery that the engine runs for its post-processing is read table by table.
    ANSWER(PASSTHROUGH_MODE, kStatement, small(isPassThroughMode(q.statement()) && !q.isNested())),
    ANSWER(CANCEL_PENDING, kConnection, small(q.isAskedToStop())),
    ANSWER(PREPARATION, kConnection, large(PreparationBudget::currentNumber())),
    ANSWER(HDBC, kNothing, address(q.node ? &q.statement().connection : nullptr)),
    ANSWER(IP_HDBC, kNothing, address(q.connection ? q.connection->provider.hdbc : nullptr)),
    ANSWER(CONFIGURATION_FILE, kNothing, text(configurationFile())),
    ANSWER(SERVER_MODE, kNothing, small(settings().runMode)),
    ANSWER(CLIENT_ADDRESS, kNothing, text(clientOf(q) ? clientOf(q)->address : "0.0.0.0")),
    ANSWER(CLIENT_LANGUAGE, kNothing, text(clientOf(q) ? clientOf(q)->language : "")),
    ANSWER(USER, kConnection, narrowed(q.connection->user)),
    ANSWER(DATABASE_NAME, kConnection, narrowed(q.connection->dataSource)),
    ANSWER(SCHEMA_PATH, kConnection, text(q.connection->schemaPath)),
    ANSWER(IP_CLASS, kConnection, text(q.connection->providerClass)),
    ANSWER(CONNECT_CONTEXT, kConnection, address(q.connection->connectContext)),
    ANSWER(ODBC_VERSION, kConnection, small(kEngineLevel)),
    ANSWER(UNICODE_INFO_OPTIONS, kConnection, small(q.connection->properties.unicodeInformation)),
    ANSWER(CONNECTION_ALIVE, kConnection, small(isConnectionAlive(*q.connection))),
    ANSWER(TXN_TYPE, kConnection, small(traced("TXN_TYPE", transactionType(q.transaction())))),
    ANSWER(TXN_NESTING_LEVEL, kConnection,
           small(traced("TXN_NESTING_LEVEL", q.transaction().nestingLevel))),
    ANSWER(TXN_ISO_LEVEL, kConnection,
           large(traced("TXN_ISO_LEVEL", q.transaction().isolationLevel))),
    ANSWER(TXN_ID, kConnection, text(q.transaction().guid)),
    ANSWER(TXN_INFO, kConnection, text(q.transaction().prepareData)),
    ANSWER(RM_GUID, kConnection, text(q.transaction().resourceManagerGuid)),
    ANSWER(DTC_GUID, kConnection, text(q.transaction().coordinatorGuid)),
    ANSWER(XA_XID, kConnection,
           size < static_cast<int>(sizeof(DamXid)) ? q.tooSmall() : q.fixed(q.transaction().xid)),
    ANSWER(CONNECTION_MODEL, kClient, small(q.connection->settings().connectionModel)),
    ANSWER(CLIENT_TYPE, kClient, small(clientOf(q)->type)),
    ANSWER(CLIENT_APPLICATION, kClient, text(clientOf(q)->application)),
    ANSWER(SESSION_TOKEN, kClient, text(clientOf(q)->sessionToken)),
    ANSWER(SERVICE_IP_PATH, kClient, text(clientOf(q)->serviceIpPath)),
    {kAlwaysOne, kNothing, [](const Question& q) { return q.small(1); }},
};
#undef ANSWER

int refuseType(const char* entry, int type) {
  TRACE(TM_ERROR, "%s(): Information type:%d is out of range", entry, type);
  return DAM_FAILURE;
}

// For a connection's option, `bit` is set by the value `setBy`.
struct Option {
  // Together these two are the key by which dam_setOption finds the row.
  int type, number;
  const char *name, *valueNames[2];
  uint32_t bit = 0;
  // Some bits forbid something and so are set by switching off: POST_PROCESSING sets
  // kNoPostProcessing with DAM_PROCESSING_OFF and clears it with the other value.
  int setBy = 1;
};
// Makes the constants and the texts for the trace from the same words. The name for value 0 comes
// first, as the value indexes `valueNames`.
#define OPTION(type, name, off, on, ...)                                                \
  {                                                                                     \
    DAM_##type##_OPTION, DAM_##type##_OPTION_##name,                                    \
        "DAM_" #type "_OPTION, DAM_" #type "_OPTION_" #name, {"DAM_" #off, "DAM_" #on}, \
        __VA_ARGS__                                                                     \
  }
#define SWITCH(type, name, ...) OPTION(type, name, PROCESSING_OFF, PROCESSING_ON, __VA_ARGS__)
// For the grouping, ordering and distinct options of a statement, `bit` is a Step, which
// `setOption` casts back. Rows without a bit are recognised there by their type or number.
constexpr Option kOptions[] = {
    OPTION(CONN, BLANKS_IN_STRINGS, BIS_IGNORE_NONE, BIS_IGNORE_TRAILING, kIgnoreTrailingBlanks),
    OPTION(CONN, INDEX_OPTIMIZATION, INDEX_IGNORE_NONE, INDEX_IGNORE_ALL, kIgnoreIndexes),
    OPTION(CONN, CASE_IN_STRINGS, CIS_IGNORE_NONE, CIS_IGNORE_ALL, kIgnoreCase),
    OPTION(CONN, NEGATIVE_ZERO_RESULT, NZR_CONVERT_NONE, NZR_CONVERT_ALL, kConvertNegativeZero),
    OPTION(CONN, CASE_IN_LIKE, CIL_IGNORE_NONE, CIL_IGNORE_ALL, kIgnoreCaseInLike),
    OPTION(CONN, NUMERIC_RESULT, NR_ROUND_NONE, NR_ROUND_ALL, kRoundNumericResults),
    SWITCH(CONN, POST_PROCESSING, kNoPostProcessing, DAM_PROCESSING_OFF),
    SWITCH(CONN, JOINORDER_USING_SEARCHCONDITION, kNoJoinOrderBySearchCondition,
           DAM_PROCESSING_OFF),
    SWITCH(CONN, JOINORDER_USING_FKEY, kNoJoinOrderByForeignKeys, DAM_PROCESSING_OFF),
    SWITCH(CONN, JOINORDER_USING_STARJOIN, kNoStarJoin, DAM_PROCESSING_OFF),
    SWITCH(CONN, JOINORDER_VERIFY_INDEX_ON_JOIN_CONDITION, kVerifyIndexOnJoinCondition),
    SWITCH(STMT, GROUP_BY, kStepGroupBy),
    SWITCH(STMT, ORDER_BY, kStepOrderBy),
    SWITCH(STMT, DISTINCT, kStepDistinct),
    SWITCH(STMT, TABLE_ROWSET),
    SWITCH(STMT, SUBQUERY_CONDLISTS),
    SWITCH(STMT, PASSTHROUGH_QUERY),
    SWITCH(CONDLIST, EVALUATION),
};
#undef SWITCH
#undef OPTION

// Here the status is the answer: the provider learns from DAM_SUCCESS that rowsets are on. Without
// a run, or if the provider did not ask to switch them on, it gets DAM_NOT_AVAILABLE.
int startTableRowSet(SqlStmtNode& node, bool wanted) {
  const bool started = wanted && node.run && node.run->startTableRowSet();
  if (wanted && !started && node.run && node.run->plan().passes.size() > 1)
    TRACE(
        TM_INFORMATION,
        "dam_setOption() Query has multiple subqueries. Not Complaint for TableRowset processing");
  const char* outcome = started ? "is enabled" : "could not be enabled";
  TRACE(TM_INFORMATION, "dam_setOption() TableRowset processing %s", outcome);
  if (verbose(kVerboseRows))
    dump("********** TableRowset Processing %s for hstmt=0x%lx\n", outcome, &node);
  return started ? DAM_SUCCESS : DAM_NOT_AVAILABLE;
}

int setOption(const Option& option, void* object, int value) {
  const bool on = value == DAM_PROCESSING_ON;
  // `object` carries no type of its own. The option's type decides what it is cast to, so the
  // caller must pass the matching handle; `node` is used for statement options alone.
  auto* node = static_cast<SqlStmtNode*>(object);
  // Must come before the test of the value, as this option gives its own status for every value.
  if (option.type == DAM_STMT_OPTION && option.number == DAM_STMT_OPTION_TABLE_ROWSET)
    return startTableRowSet(*node, on);
  // Any other value changes nothing and still counts as success.
  if (!on && value != DAM_PROCESSING_OFF) return DAM_SUCCESS;

  if (option.type == DAM_CONN_OPTION) {
    uint32_t& options = static_cast<DamConn*>(object)->options;
    // One bit is changed and the others stay.
    options = value == option.setBy ? options | option.bit : options & ~option.bit;
  } else if (option.type == DAM_CONDLIST_OPTION) {
    // Switching the evaluation off means that the provider claims the list, hence the negation.
    // The same holds for the set and the steps below.
    claimList(*static_cast<SqlCondList*>(object), !on);
  } else if (option.number == DAM_STMT_OPTION_PASSTHROUGH_QUERY) {
    if (on) TRACE(TM_INFORMATION, "dam_setOption() Pass Through Query mode is enabled.");
    // Set on the whole statement, not just on this node, so it applies to its subqueries too.
    node->hstmt->passThrough = on;
  } else if (option.number == DAM_STMT_OPTION_SUBQUERY_CONDLISTS) {
    // Like the pass-through option, this one has no Step in its row, so it must be caught before
    // the last branch, which would read `bit` as one.
    claimSet(*node, !on);
  } else if (node->run) {
    // Without a run there is nothing to take over, and the call succeeds without effect.
    node->run->takeOver(static_cast<Step>(option.bit), !on);
  }
  return DAM_SUCCESS;
}

}  // namespace

int dam_getInfo(DAM_HDBC hdbc, DAM_HSTMT hstmt, int iInfoType, void* buffer, int size,
                int* length) {
  TRACE(TM_CALL, "%s(hdbc=0x%lx, hstmt=0x%lx, iInfoType=%d) called.", __func__, hdbc, hstmt,
        iInfoType);
  // These two types are accepted even where their numbers lie beyond kLastInfoType.
  const bool isAddition =
      iInfoType == DAM_INFO_FIRST_COLUMN_UNREAD || iInfoType == DAM_INFO_PREPARATION;
  if (iInfoType < 0 || (iInfoType > kLastInfoType && !isAddition))
    return refuseType(__func__, iInfoType);
  // Cleared before the lookup, so a failed question reports length 0. A type refused above leaves
  // the length untouched.
  setOut(length, 0);
  // A connection that is passed explicitly wins; otherwise the statement supplies its own. With
  // neither, the connection stays null.
  DamConn* connection = hdbc || !hstmt ? hdbc : &hstmt->hstmt->connection;
  const Question question{connection, hstmt, iInfoType, buffer, size, length};
  // Passes `hdbc` rather than `connection`, which is also filled in from the statement and could
  // not tell which of the two sizes is meant.
  if (iInfoType == DAM_INFO_FETCH_BLOCK_SIZE) return fetchBlockSize(question, hdbc);
  for (const auto& row : kAnswers) {
    if (row.type != iInfoType) continue;
    // By Needs.
    const void* const needed[] = {buffer, hstmt, connection, clientOf(question)};
    // The row's need picks the pointer that must not be null. This check is what allows the
    // answers to dereference their handles.
    if (buffer && needed[row.needs])
      return guarded(DAM_FAILURE, [&] { return row.answer(question); });
    TRACE(TM_ERROR, "%s(): Invalid arguments to function", __func__);
    return DAM_FAILURE;
  }
  // A number within the range may still have no row.
  return refuseType(__func__, iInfoType);
}

int dam_setInfo(DAM_HDBC hdbc, DAM_HSTMT hstmt, int iInfoType, void* value) {
  TRACE(TM_CALL, "%s(hdbc=0x%lx, hstmt=0x%lx, iInfoType=%d) called.", __func__, hdbc, hstmt,
        iInfoType);
  if (iInfoType == DAM_INFO_IP_STMT_DATA) {
    if (!hstmt) return DAM_FAILURE;
    // Stores the pointer alone. The provider gets it back as DAM_INFO_IP_STMT_DATA and remains the
    // owner of what it points to. Null is accepted and clears it.
    hstmt->hstmt->providerData = value;
    return DAM_SUCCESS;
  }
  // The types of each family must be numbered without gaps and in the order of its function table,
  // since the distance from the first one is the index: DAM_INFO_STRCMP replaces function 0.
  const bool narrow = iInfoType >= DAM_INFO_STRCMP && iInfoType <= DAM_INFO_TOUPPER;
  if (!narrow && (iInfoType < DAM_INFO_WSTRCMP || iInfoType > DAM_INFO_TOWUPPER))
    return refuseType(__func__, iInfoType);
  if (!value) return DAM_FAILURE;
  if (narrow) {
    // Neither handle plays a part, so the replacement is not bound to one connection or statement.
    narrowFunctions.replace(iInfoType - DAM_INFO_STRCMP, value);
  } else {
    wideFunctions.replace(iInfoType - DAM_INFO_WSTRCMP, value);
  }
  return DAM_SUCCESS;
}

int dam_setOption(int iOptionType, void* object, int iOption, int lOptionValue) {
  TRACE(TM_CALL, "%s(iOptionType=%d, ObjectHandle=0x%lx, iOption=%d, lOptionValue=%ld) called.",
        __func__, iOptionType, object, iOption, lOptionValue);
  if (!object) return DAM_FAILURE;
  for (const Option& option : kOptions) {
    if (option.type != iOptionType || option.number != iOption) continue;
    // `valueNames` has two entries, so other values are passed on without this trace.
    if (lOptionValue == 0 || lOptionValue == 1)
      TRACE(TM_CALL, "%s(%s, %s) called.", __func__, option.name, option.valueNames[lOptionValue]);
    return guarded(DAM_FAILURE, [&] { return setOption(option, object, lOptionValue); });
  }
  if (iOptionType < DAM_CONN_OPTION || iOptionType > DAM_CONDLIST_OPTION) {
    TRACE(TM_CALL, "%s(Invalid OptionType=%d, Option=%d) called.", __func__, iOptionType, iOption);
    TRACE(TM_ERROR, "%s(): Invalid option Type:%d", __func__, iOptionType);
  } else {
    // Indexed by the distance from DAM_CONN_OPTION, which the test above has limited to the three
    // types.
    constexpr const char* kTypeNames[] = {"CONN", "STMT", "CONDLIST"};
    TRACE(TM_CALL, "%s(DAM_%s_OPTION, Invalid Option=%d) called.", __func__,
          kTypeNames[iOptionType - DAM_CONN_OPTION], iOption);
    TRACE(TM_ERROR, "%s(): Invalid option=%d for Option Type:%d", __func__, iOption, iOptionType);
  }
  return DAM_FAILURE;
}
