// The store's entries other than those that run queries: start and end, connections, what it tells
// the engine about itself, transactions, definitions and access control.
#include "engine/csv/csv_provider.h"

#include <algorithm>
#include <cstring>

#include "engine/base/connection.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/schema_ddl.h"
#include "engine/csv/connection.h"
#include "platform/file.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

// Answers the engine's calls to the built-in store through the table of functions that csvProvider
// returns. csv_ip_init reads the configuration once into a CsvEnvironment, csv_ip_connect makes a
// CsvConnection that refers to it, and the later entries get these two back as handles and answer
// from them. Definitions are passed on to the schema's own code, while transactions and access
// control change nothing in the store. Work that may throw runs inside `guarded`, with DAM_FAILURE
// as the answer to the engine.
constexpr char kSection[] = "CSV";
// On an index's further columns: no LIKE, no IS NULL, no NOT, and ranges in one direction only.
constexpr int kEveryIndexFilter = 0xF;
constexpr char kTransactionLog[] = "lftxn.log";

const char* enabled(bool on) { return on ? "Enabled" : "Disabled"; }

// The environment is made in the engine's tree and handed out as the handle that later entries
// cast back to CsvEnvironment, so the pointer stored here must be of exactly that type.
int csv_ip_init(int, XM_TREE tree, IP_HENV* henv) {
  TRACE(TM_CALL, "csv_ip_init() has been called");
  return guarded(DAM_FAILURE, [&] {
    auto& environment = *tree->make<CsvEnvironment>();
    TRACE(TM_INFORMATION, "csv_ip_init() Configuration file:%s", configurationFile());
    environment.verbose = configuredNumber(kSection, "Verbose", 0);
    environment.multipleSchema = configuredNumber(kSection, "MultipleSchema", 0);
    // A number without an enumerator, such as 6, is kept as it is. It equals none of the modes,
    // but it isn't kNone either, so setOptions still marks the store as observed.
    environment.testMode = static_cast<TestMode>(configuredNumber(kSection, "TestMode", 0));
    environment.validateSchemaObjects = configuredNumber(kSection, "ValidateSchemaObjectInUse", 0);
    TRACE(TM_INFORMATION, "csv_ip_init() Multiple Schema :<%s>",
          enabled(environment.multipleSchema));
    TRACE(TM_INFORMATION, "ValidateSchemaObjectInUse :<%s>",
          enabled(environment.validateSchemaObjects));
    TRACE(TM_INFORMATION, "csv_ip_init() We are running in %s mode",
          settings().runMode == LFDS_MODE_SERVER ? "Server" : "Local");
    *henv = &environment;
    return DAM_SUCCESS;
  });
}

// Nothing to release: the environment belongs to the tree it was made in.
int csv_ip_exit(IP_HENV) {
  TRACE(TM_CALL, "csv_ip_exit() has been called");
  return DAM_SUCCESS;
}

// `set` turns its bits on or off and leaves the others alone, so options that aren't named here
// keep the value they had before the connection was made.
void setOptions(DamConn& connection, const CsvEnvironment& environment) {
  auto set = [&](uint32_t bits, bool on) {
    connection.options = on ? connection.options | bits : connection.options & ~bits;
  };
  set(kIgnoreTrailingBlanks | kConvertNegativeZero | kRoundNumericResults, true);
  set(kIgnoreCase, false);
  set(kIgnoreIndexes, environment.wantsUnionLists());
  // These settings are read in this mode only. The first three bits forbid something that the
  // configuration allows, hence the negation: the default of 1 clears them. The fourth is taken as
  // it is, with 0 as its default. Without any of the settings all four bits are therefore off.
  if (environment.testMode == TestMode::kJoinOrder) {
    set(kNoJoinOrderBySearchCondition,
        !configuredNumber(kSection, "JoinOrder_UseSearchCondition", 1));
    set(kNoJoinOrderByForeignKeys, !configuredNumber(kSection, "JoinOrder_UseFKEY", 1));
    set(kNoStarJoin, !configuredNumber(kSection, "JoinOrder_UseStarJoin", 1));
    set(kVerifyIndexOnJoinCondition, configuredNumber(kSection, "JoinOrder_verifyIndex", 0));
  }
  connection.storeIsObserved = environment.verbose || environment.testMode != TestMode::kNone;
}

// The engine's connection may be null, and then no options are set; the store's own connection is
// made all the same.
int csv_ip_connect(DAM_HDBC hdbc, IP_HENV henv, XM_TREE tree, const char* dataSource,
                   const char* user, const char*, const char* catalog, const char* properties,
                   const char* customProperties, IP_HDBC* ipHdbc) {
  return guarded(DAM_FAILURE, [&] {
    TRACE(TM_CALL, "csv_ip_connect() has been called");
    // The password is not even a named parameter, and the two property strings below pass through
    // their masks first. Whatever is added to these traces has to keep to that.
    TRACE(
        TM_CALL,
        "csv_ip_connect(sDatasourceName=<%s> sUserName=<%s> sPassWord=<********>) has been called",
        dataSource, user);
    TRACE(TM_CALL,
          "csv_ip_connect(sCurrentCatalog=<%s> sIPProperties=<%s> sIPCustomProperties=<%s>) has "
          "been called",
          catalog, maskProperties(textOf(properties)),
          maskCustomProperties(textOf(customProperties)));
    const auto& environment = *static_cast<const CsvEnvironment*>(henv);
    // The client is optional even when there is a connection.
    if (hdbc && hdbc->client) {
      TRACE(TM_INFORMATION, "csv_ip_connect() ServiceIPPath:%s", hdbc->client->serviceIpPath);
      TRACE(TM_INFORMATION, "csv_ip_connect() Connect Request from client at Address:%s",
            hdbc->client->address);
      TRACE(TM_INFORMATION, "Client Type:<%d>", hdbc->client->type);
    }
    if (hdbc) {
      TRACE(TM_INFORMATION, "csv_ip_connect() FilePath=<%s>", hdbc->schemaPath);
      setOptions(*hdbc, environment);
    }
    // With MultipleSchema on, the whole property string serves as the qualifier: "SALES" gives
    // SALES. When it is empty or the setting is off, the qualifier is SCHEMA. An empty user
    // becomes LFUSER in the same way.
    const bool namesQualifier = environment.multipleSchema && !textOf(properties).empty();
    // Each connection gets a child tree to itself and keeps the pointer to it, so that
    // csv_ip_disconnect can free one connection without touching the environment or other
    // connections.
    XmTree* own = tree->newChild();
    *ipHdbc = own->make<CsvConnection>(environment, own, namesQualifier ? properties : "SCHEMA",
                                       textOf(user).empty() ? "LFUSER" : user);
    return DAM_SUCCESS;
  });
}

int csv_ip_disconnect(DAM_HDBC, IP_HDBC ipHdbc) {
  TRACE(TM_CALL, "csv_ip_disconnect() has been called");
  // Frees the connection along with its tree, so the handle is invalid from here on.
  XmTree::free(static_cast<CsvConnection*>(ipHdbc)->tree);
  return DAM_SUCCESS;
}

// Tells the engine that the store has no answer, which is different from DAM_FAILURE for an answer
// that went wrong.
int notAnswered(const char* function, int item) {
  TRACE(TM_INFORMATION, "%s(): Information type:%d is out of range", function, item);
  return DAM_NOT_AVAILABLE;
}

// The connection may be null here: its two names are then not available and the isolation is 1.
// The type of the answer depends on the item: a text, a number of two bytes, or four bytes for the
// isolation.
int csv_ip_getInfo(IP_HENV henv, IP_HDBC ipHdbc, void*, int item, void* buffer, int size,
                   int* length) {
  TRACE(TM_CALL, "%s() called for InfoType.", __func__);
  const auto& environment = *static_cast<const CsvEnvironment*>(henv);
  const auto* connection = static_cast<const CsvConnection*>(ipHdbc);
  const TestMode mode = environment.testMode;
  // Set for numbers too; only a missing term replaces it, with DAM_NULL_DATA.
  setOut(length, DAM_NTS);

  // Fails without writing when the buffer is too small. The copy goes byte by byte, as nothing is
  // known about the alignment of the buffer.
  auto bytes = [&](auto value) {
    if (size < static_cast<int>(sizeof value)) return DAM_FAILURE;
    std::memcpy(buffer, &value, sizeof value);
    return DAM_SUCCESS;
  };
  // Items are answered in 16 bits, so a value above 32767 would not arrive as it is.
  auto number = [&](int value) { return bytes(static_cast<int16_t>(value)); };
  // A negative size counts as no room at all.
  auto text = [&](std::string_view value) {
    copyOut(value, static_cast<char*>(buffer), std::max(size, 0));
    return DAM_SUCCESS;
  };
  // In its own test mode, or when all terms are off, the term is reported as null and the buffer
  // gets an empty text. With kNoOwnerTerm, for example, the owner term is null while the qualifier
  // term is still "database".
  auto term = [&](std::string_view value, TestMode without) {
    if (mode != without && mode != TestMode::kNoTerms) return text(value);
    setOut(length, DAM_NULL_DATA);
    return text("");
  };

  switch (item) {
    case IP_INFO_QUALIFIER_NAME:
      return connection ? text(connection->qualifier) : DAM_NOT_AVAILABLE;
    case IP_INFO_OWNER_NAME: return connection ? text(connection->user) : DAM_NOT_AVAILABLE;
    case IP_INFO_QUALIFIER_TERM: return term("database", TestMode::kNoQualifierTerm);
    case IP_INFO_OWNER_TERM: return term("owner", TestMode::kNoOwnerTerm);
    // Both branches give a uint32_t, so the answer has four bytes with or without a connection.
    case IP_INFO_TXN_ISOLATION: return bytes(connection ? connection->isolation : 1);
    case IP_INFO_VALIDATE_TABLE_WITH_OWNER:
    case IP_INFO_VALIDATE_TABLE_WITH_QUALIFIER: return number(environment.multipleSchema);
    case IP_INFO_FILTER_VIEWS_WITH_QUALIFIER_NAME:
    case IP_INFO_CONVERT_NUMERIC_VAL:
    case IP_INFO_TABLE_ROWSET_REPORT_MEMSIZE_LIMIT: return number(1);
    case IP_INFO_USE_PKEY_FOR_INDEX_OPTIMIZATION:
    case IP_INFO_USE_ROWID_FOR_INDEX_OPTIMIZATION: return number(0);
    case IP_INFO_MULTI_COLUMN_INDEX_FILTER:
      return number(environment.wantsUnionLists() ? 0 : kEveryIndexFilter);
    case IP_INFO_COND_LIST_NORMALIZATION_LIMIT: return number(1024);
    case IP_INFO_ERROR_COUNT_LIMIT: return number(5);
    case IP_INFO_JOIN_ORDER_UNORDERED_PERCENT_LIMIT: return number(25);
    case IP_INFO_ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND:
      return number(mode == TestMode::kBlockJoinOnAnyOperator);
    case IP_INFO_VALIDATE_SCALAR_FUNC: return number(mode != TestMode::kUnknownFunctions);
    default: return notAnswered(__func__, item);
  }
}

// Unlike csv_ip_getInfo this needs a connection, since both items it knows are kept there.
int csv_ip_setInfo(IP_HENV, IP_HDBC ipHdbc, void*, int item, const void* value, int length) {
  TRACE(TM_CALL, "%s() called for InfoType.", __func__);
  auto& connection = *static_cast<CsvConnection*>(ipHdbc);
  if (item == IP_INFO_TXN_ISOLATION) {
    // Takes four bytes whatever `length` says, so the caller has to provide that many.
    std::memcpy(&connection.isolation, value, sizeof connection.isolation);
    return DAM_SUCCESS;
  }
  if (item != IP_INFO_QUALIFIER_NAME) return notAnswered(__func__, item);
  return guarded(DAM_FAILURE, [&] {
    // Assigning the string may allocate and thus throw, which is why only this item runs inside
    // `guarded`.
    connection.qualifier = textOf(static_cast<const char*>(value), length);
    return DAM_SUCCESS;
  });
}

// Three answers depend on the configuration; the others come from the list. A question that isn't
// in it gets a no, so a new ability stays unknown to the engine until it is added here.
bool supports(const CsvEnvironment& environment, int question) {
  static constexpr int kAlways[] = {IP_TABLE_SUPPORT_SELECT,
                                    IP_TABLE_SUPPORT_INSERT,
                                    IP_TABLE_SUPPORT_UPDATE,
                                    IP_TABLE_SUPPORT_DELETE,
                                    IP_SUPPORT_OP_EQUAL,
                                    IP_SUPPORT_OP_NOT,
                                    IP_SUPPORT_OP_GREATER,
                                    IP_SUPPORT_OP_SMALLER,
                                    IP_SUPPORT_OP_BETWEEN,
                                    IP_SUPPORT_OP_LIKE,
                                    IP_SUPPORT_OP_NULL,
                                    IP_TABLE_SUPPORT_SELECT_FOR_UPDATE,
                                    IP_TABLE_SUPPORT_START_QUERY,
                                    IP_TABLE_SUPPORT_END_QUERY,
                                    IP_TABLE_SUPPORT_CREATE_TABLE,
                                    IP_TABLE_SUPPORT_DROP_TABLE,
                                    IP_TABLE_SUPPORT_CREATE_INDEX,
                                    IP_TABLE_SUPPORT_DROP_INDEX,
                                    IP_TABLE_SUPPORT_PROCEDURE,
                                    IP_TABLE_SUPPORT_CREATE_USER,
                                    IP_TABLE_SUPPORT_DROP_USER,
                                    IP_TABLE_SUPPORT_CREATE_ROLE,
                                    IP_TABLE_SUPPORT_DROP_ROLE,
                                    IP_TABLE_SUPPORT_GRANT,
                                    IP_TABLE_SUPPORT_REVOKE,
                                    IP_SUPPORT_QUERY_MODE_SELECTION};
  switch (question) {
    case IP_TABLE_SUPPORT_UNION_CONDLIST: return environment.wantsUnionLists();
    case IP_SUPPORT_BLOCK_JOIN: return environment.joinsInBlocks();
    case IP_SUPPORT_VALIDATE_SCHEMA_OBJECTS: return environment.validateSchemaObjects;
    default: return std::ranges::count(kAlways, question);
  }
}

// Always succeeds: an unknown question is answered with 0, not with DAM_NOT_AVAILABLE as in
// csv_ip_getInfo.
int csv_ip_getSupport(IP_HDBC ipHdbc, int question, int* answer) {
  *answer = supports(static_cast<const CsvConnection*>(ipHdbc)->environment, question);
  return DAM_SUCCESS;
}

// There is nothing to begin, for the same reason that there is nothing to commit.
int csv_ip_startTransaction(DAM_HDBC, IP_HDBC) {
  TRACE(TM_CALL, "%s() has been called. ", __func__);
  return DAM_SUCCESS;
}

// Writes the four values to the trace and then as one line to the log in the schema folder.
void logPreparedTransaction(const DamConn& connection) {
  const Transaction& transaction = connection.transaction;
  TRACE(TM_INFORMATION, "TXN_ID: %s. ", transaction.guid);
  TRACE(TM_INFORMATION, "TXN_INFO: %s. ", transaction.prepareData);
  TRACE(TM_INFORMATION, "RM_GUID: %s. ", transaction.resourceManagerGuid);
  TRACE(TM_INFORMATION, "DTC_GUID: %s. ", transaction.coordinatorGuid);
  // The log is a courtesy: nothing is recovered from it, so it can't fail a transaction.
  try {
    // Opened anew for each transaction. O_CREAT makes the file on first use, and O_APPEND puts
    // each line behind those already there, including those of other processes.
    platform::tryOpenShared(connection.schemaPath + kTransactionLog, O_WRONLY | O_CREAT | O_APPEND)
        .write(formatted("TxnId = %s,TxnInfo = %s, RmGuid = %s, DtcGuid = %s\n", transaction.guid,
                         transaction.prepareData, transaction.resourceManagerGuid,
                         transaction.coordinatorGuid));
  } catch (const std::exception& error) {
    TRACE(TM_ERROR, "%s", error.what());
  }
}

// Statements write through, so there is nothing to commit and nothing can be undone.
int csv_ip_endTransaction(DAM_HDBC hdbc, IP_HDBC, int kind) {
  if (kind == DAM_COMMIT) TRACE(TM_CALL, "%s() has been called for COMMIT. ", __func__);
  if (kind == DAM_ROLLBACK) TRACE(TM_CALL, "%s() has been called FOR ROLLBACK. ", __func__);
  // The only kind that uses `hdbc`, which must not be null here. A kind that is none of the three
  // succeeds without a trace.
  if (kind == DAM_PREPARE_TO_COMMIT) {
    TRACE(TM_CALL, "%s() has been called FOR PREPARE_TO_COMMIT. ", __func__);
    logPreparedTransaction(*hdbc);
  }
  return DAM_SUCCESS;
}

int csv_ip_ddl(IP_HDBC, DAM_HSTMT hstmt, int type, int64_t* rows) {
  return guarded(DAM_FAILURE, [&] {
    lfip_schema_ddl(*hstmt, type, TableData::kInFolder);
    // Reached only when the definition has succeeded; it changes no rows, so the count is 0.
    setOut(rows, 0);
    return DAM_SUCCESS;
  });
}

// The store has no users: it accepts these statements, says so and changes nothing.
int csv_ip_dcl(IP_HDBC, DAM_HSTMT, int type, int64_t* rows) {
  // In the order of the DAM_ constants from DAM_CREATE_USER to DAM_REVOKE, since the distance from
  // the first is the index: 0 is CREATE USER, 4 is GRANT. The check below keeps it within 0 to 5.
  static constexpr const char* kCommands[] = {"CREATE USER", "DROP USER", "CREATE ROLE",
                                              "DROP ROLE",   "GRANT",     "REVOKE"};
  if (type < DAM_CREATE_USER || type > DAM_REVOKE) {
    std::printf("Invalid DCL command:%d\n", type);
    return DAM_FAILURE;
  }
  const char* command = kCommands[type - DAM_CREATE_USER];
  TRACE(TM_INFORMATION, "%s():%s command is being processed", __func__, command);
  setOut(rows, 0);
  return guarded(DAM_FAILURE, [&] {
    // 01000 is the SQL state of a general warning, so the statement still succeeds and the
    // application can read why nothing happened.
    addErrorWithState("01000",
                      formatted("Without effect in the store: %s. Who may read and change its "
                                "tables follows from the rights to their folder.",
                                command));
    return DAM_SUCCESS;
  });
}

}  // namespace

// Designated initializers have to follow the order of the members in DamIpInterface, and members
// not named here are zero or keep their defaults. The functions for queries, procedures and scalar
// functions are those declared in connection.h.
DamIpInterface csvProvider() {
  return {.name = kBuiltInProvider,
          .init = csv_ip_init,
          .exit = csv_ip_exit,
          .getInfo = csv_ip_getInfo,
          .setInfo = csv_ip_setInfo,
          .getSupport = csv_ip_getSupport,
          .connect = csv_ip_connect,
          .disconnect = csv_ip_disconnect,
          .startTransaction = csv_ip_startTransaction,
          .endTransaction = csv_ip_endTransaction,
          .execute = csv_ip_execute,
          .procedure = csv_ip_procedure,
          .ddl = csv_ip_ddl,
          .dcl = csv_ip_dcl,
          .init_scalar = csv_ip_init_scalar};
}

}  // namespace engine
