/* The SQL engine as its host sees it: load libsqlengine.so, call LFDS_GetFunctions, and use the
 * table. Valid as C99 and as C++.
 *
 * The order of calls: alloc_env, set_env_info, init; for each session alloc_connect,
 * set_connect_info, connect; statements; disconnect, free_connect; exit, free_env. Environments are
 * independent of each other. A connection and its statements are used by one thread at a time, and
 * only LFDS_cancel may come from another. After a failure, LFDS_error hands out the reasons. */
#ifndef SQLENGINE_H
#define SQLENGINE_H

#include <stdint.h>

#ifdef __cplusplus
typedef char16_t LFDS_WCHAR;
extern "C" {
#else
typedef uint16_t LFDS_WCHAR; /* wide text is UTF-16, narrow text UTF-8 */
#endif

typedef struct LfdsEnv LfdsEnv;
typedef struct LfdsConn LfdsConn;
typedef struct LfdsStmt LfdsStmt;

typedef int16_t LFDS_STATUS;
enum {
  LFDS_SUCCESS = 0,
  LFDS_ERROR = -1,
  LFDS_NOT_CONVERTED = 1, /* a failure of LFDS_init_param */
  LFDS_NO_DATA = 100,
  LFDS_END_OF_BLOCK = 101 /* from LFDS_fetch_row: no row is current, fetch again */
};

enum {
  LFDS_NULL_DATA = -1, /* as an indicator */
  LFDS_NTS = -3,       /* as a length: the text is terminated */
  LFDS_SQLSTATE_SIZE = 6,
  LFDS_MESSAGE_SIZE = 2049
};

/* Data types. The codes are those of ODBC 2. */
enum {
  LFDS_TYPE_NULL = 0,
  LFDS_TYPE_CHAR = 1,
  LFDS_TYPE_NUMERIC = 2,
  LFDS_TYPE_DECIMAL = 3,
  LFDS_TYPE_INTEGER = 4,
  LFDS_TYPE_SMALLINT = 5,
  LFDS_TYPE_FLOAT = 6,
  LFDS_TYPE_REAL = 7,
  LFDS_TYPE_DOUBLE = 8,
  LFDS_TYPE_DATE = 9,
  LFDS_TYPE_TIME = 10,
  LFDS_TYPE_TIMESTAMP = 11,
  LFDS_TYPE_VARCHAR = 12,
  LFDS_TYPE_LONGVARCHAR = -1,
  LFDS_TYPE_BINARY = -2,
  LFDS_TYPE_VARBINARY = -3,
  LFDS_TYPE_LONGVARBINARY = -4,
  LFDS_TYPE_BIGINT = -5,
  LFDS_TYPE_TINYINT = -6,
  LFDS_TYPE_BIT = -7,
  LFDS_TYPE_WCHAR = -8,
  LFDS_TYPE_WVARCHAR = -9,
  LFDS_TYPE_WLONGVARCHAR = -10,
  LFDS_TYPE_VARIANT = -12,
  LFDS_TYPE_ARRAY = 256
};

/* Keys of LFDS_set_env_info. Texts are narrow. */
enum {
  LFDS_ENV_INFO_LOGFILE = 1,             /* text */
  LFDS_ENV_INFO_LOGOPTION = 2,           /* integer: 0 fatal, 1 errors, 2 information, 3 calls */
  LFDS_ENV_INFO_MODE = 3,                /* integer: LFDS_MODE_* */
  LFDS_ENV_INFO_CONNECTION_MODEL = 5,    /* integer */
  LFDS_ENV_INFO_BREM_CHECKCLIENT_CB = 6, /* an LfdsCheckClient */
  LFDS_ENV_INFO_SQL_ENGINE_CONFIG = 7,   /* an SqlEngineConfig, valid until LFDS_init returns */
  LFDS_ENV_INFO_JAVA_SQL_CONFIG = 8,     /* a JavaSqlConfig, valid until LFDS_exit */
  LFDS_ENV_INFO_LOGFILE_CLOSE = 9,       /* integer: close the file after each line; -1 unset */
  LFDS_ENV_INFO_LOGFILE_MAXSIZE = 10,    /* integer: kilobytes, 0 no limit, -1 unset */
  LFDS_ENV_INFO_UNUSED = 11,
  LFDS_ENV_INFO_MESSAGE_FILE = 12, /* text: an ICU bundle with translated messages */
  LFDS_ENV_INFO_SERVICE_ID = 13    /* text */
};
enum { LFDS_MODE_SERVER = 1, LFDS_MODE_LOCAL = 2 };

/* The kinds of a parameter that LFDS_get_paramspec tells. The others are those of a procedure's
 * columns, of which 1 is any input. */
enum {
  LFDS_PARAM_ANY_VALUE = -1, /* goes as it is given, whatever its type */
  LFDS_PARAM_FREE = 0,       /* only its value will tell its type */
  LFDS_PARAM_INPUT = 1
};

/* Keys of LFDS_set_connect_info. The first three can also be read, and need LFDS_connect first.
 * The current qualifier is wide, its length in characters; the other texts are narrow. */
enum {
  LFDS_CONN_INFO_AUTOCOMMIT = 1,
  LFDS_CONN_INFO_CURRENT_QUALIFIER = 2,
  LFDS_CONN_INFO_TXN_ISOLATION = 3,
  LFDS_CONN_INFO_TXN_GUID = 4,
  LFDS_CONN_INFO_RM_GUID = 5,
  LFDS_CONN_INFO_DTC_GUID = 6,
  LFDS_CONN_INFO_LOGOPTION = 7,
  LFDS_CONN_INFO_LOGFILE = 8,
  LFDS_CONN_INFO_LOGJVM = 9,
  LFDS_CONN_INFO_LOGCLR = 10,
  LFDS_CONN_INFO_CLIENT_ADDRESS = 11,
  LFDS_CONN_INFO_CLIENT_TYPE = 12,
  LFDS_CONN_INFO_CLIENT_APPLICATION = 14,
  LFDS_CONN_INFO_SESSION_TOKEN = 15,
  LFDS_CONN_INFO_SQLENGINE_VERBOSE_LOGLEVEL = 16,
  LFDS_CONN_INFO_SQLENGINE_VERBOSE_LOGFILE = 17,
  LFDS_CONN_INFO_BREM_HDBC = 18, /* the pointer itself is kept, for LfdsCheckClient */
  LFDS_CONN_INFO_CONNECTION_MODEL = 19,
  LFDS_CONN_INFO_CONNECTION_ALIVE = 20,
  LFDS_CONN_INFO_SERVICEIPPATH = 21,
  LFDS_CONN_INFO_SETLOCALE = 22,
  LFDS_CONN_INFO_SOCKET = 23,
  LFDS_CONN_INFO_JAVA_SQL_CONFIG = 24,
  LFDS_CONN_INFO_LANGUAGE_ID = 25
};

enum {
  LFDS_STMT_INFO_NEXT_RESULT_SET_AVAILABLE = 1,
  LFDS_STMT_INFO_OUTPUT_RESULT_SET_AVAILABLE = 2,
  LFDS_STMT_INFO_QUERY_TIMEOUT = 3, /* seconds */
  LFDS_STMT_INFO_MAX_ROWS = 5,
  /* Set to 1 before executing a prepared statement for many sets of parameters, and to 0 after
   * them, on one thread and with no other statement in between. The built-in store then writes
   * their rows together. If setting it to 0 fails, none of the executions has taken effect. */
  LFDS_STMT_INFO_SERIES = 100,
  /* Fills the buffer with an int32_t for each column of a call's output row: the number of its
   * marker, from 1. That is 0 for an argument that is no marker, and for a return value without "?
   * =". */
  LFDS_STMT_INFO_OUTPUT_MARKERS = 101
};

enum {
  LFDS_COL_ATTR_CATALOG_NAME = 1,
  LFDS_COL_ATTR_SCHEMA_NAME = 2,
  LFDS_COL_ATTR_TABLE_NAME = 3,
  LFDS_COL_ATTR_BASE_COLUMN_NAME = 4,
  LFDS_COL_ATTR_TYPE_NAME = 5,
  LFDS_COL_ATTR_HIDDEN = 6,  /* integer: the engine added the column to the select list */
  LFDS_COL_ATTR_KEY = 7,     /* integer: the column belongs to the result's unique index */
  LFDS_COL_ATTR_BYTES = 8,   /* integer: the size of the narrow text counts bytes, not characters */
  LFDS_COL_ATTR_NUMBERED = 9 /* integer: its database gives a new row the next number */
};

/* Sets *status to 0 while the client behind LFDS_CONN_INFO_BREM_HDBC still waits. */
typedef int16_t (*LfdsCheckClient)(void* connection, int32_t* status);

/* The engine's settings. A null text is an empty one. */
typedef struct SqlEngineConfig {
  const char* cachePath; /* folder of the disk cache; empty switches it off */
  const char* errorFile;
  const char* providerMessagePrefix;
  const char* locale; /* empty: the process's environment; "None": leave it alone */
  const char* messagePrefix;
  const char* verboseMode; /* hexadecimal */
  int32_t cacheBlockRows;
  int32_t cacheMemoryKilobytes;
  int32_t cacheInitialMegabytes;
  int32_t cacheIncrementMegabytes;
  int32_t cacheMaxMegabytes;
  int32_t cacheDataBlockKilobytes;
  int32_t readSqlMaxLimits;
  int32_t fetchBlockSize;
  int32_t joinBlockSize;
  int32_t joinInQueryOrder;
  int32_t joinOrderUsingSearchCondition;
  int32_t pageSize;
  int32_t queryMaxSize;
  int32_t rowBlockSize;
  int32_t valueBlockSize;
  int32_t schemaCacheMaxSize;
  int32_t schemaUpdateAllowed;
  int32_t subqueryTransform;
  int32_t checkAlive;
  int32_t localeDecimalPoint;
  int32_t cancelSupport;
  int32_t translatedQueryMaxSize;
  int32_t pooling; /* of result nodes, and paging of memory trees */
  int32_t viewTransform;
  int32_t catalogHideQualifierOwner;
  int32_t reserved;
} SqlEngineConfig;

#define SQL_ENGINE_CONFIG_DEFAULTS                                                                 \
  {                                                                                                \
    "", "lferror.bin", "[Lumenforge IP]", "", "[Lumenforge SDK SQL Engine]", "", 10000, 32768, 10, \
        5, 50, 64, 0, 100, 10, 0, 1, 0, 32768, 0, 0, 4, 1, -1, 1, 0, 1, 32768, 1, -1, 0, 0         \
  }

/* Settings for providers that are written in Java. The engine only keeps the address. */
typedef struct JavaSqlConfig {
  const char* texts[2];
  int32_t numbers[6];
} JavaSqlConfig;

/* A DATE, TIME or TIMESTAMP value. */
typedef struct LfdsDateTime {
  int32_t second, minute, hour;
  int32_t day;   /* from 1 */
  int32_t month; /* from 0 */
  int32_t year;  /* in full */
  int32_t unused[3];
  int32_t fraction; /* nanoseconds */
} LfdsDateTime;

/* A long value: a ring of pieces. The last piece's `next` is the chain's own address. */
typedef struct LfdsDataPiece {
  struct LfdsDataPiece* next;
  struct LfdsDataPiece* previous;
  int32_t bytes;
  const void* data;
} LfdsDataPiece;

typedef struct LfdsDataChain {
  LfdsDataPiece* first;
  LfdsDataPiece* last;
  int32_t count;
  int32_t bytes;
} LfdsDataChain;

/* A search argument of a catalog query: a text or null, and its length in characters. */
#define LFDS_SEARCH(name) const LFDS_WCHAR *name, int16_t name##Length

/* Every slot of the table in its order, as ENTRY(name, parameters) or EMPTY(slot). An entry is also
 * exported as LFDS_name. Outputs that are not wanted may be null; buffer sizes count bytes.
 *
 * error          takes the oldest error of the most specific handle given; LFDS_NO_DATA: none left.
 * connect        `ipType` is "LFCSV" for the built-in store, "DAMIP" for the provider module.
 * get_paramspec  counts parameters from 1; init_param and all column numbers count from 0.
 *                `kind` is one of LFDS_PARAM_...
 * init_param     takes binary and wide values as they are (length in bytes), all others as text.
 *                Values are copied, and last for one execution.
 * execute_stmt   opens the cursor if the statement has a result.
 * get_colval     gives a value that lasts until the next fetch: text for the character types,
 *                NUMERIC and BIGINT; an LfdsDateTime; an LfdsDataChain for the long types, to be
 *                passed to free_colval; otherwise the C number. `type` is the value's own.
 * *_odbc3        open the result of the ODBC catalog function of that name. */
/* clang-format off */
#define LFDS_SLOTS(ENTRY, EMPTY)                                                                   \
  ENTRY(alloc_env, (LfdsEnv** env))                                                                \
  ENTRY(free_env, (LfdsEnv* env))                                                                  \
  ENTRY(set_env_info, (LfdsEnv* env, int32_t key, const void* value, int32_t length,               \
                       int64_t number))                                                            \
  ENTRY(init, (LfdsEnv* env, const LFDS_WCHAR* installPath, const LFDS_WCHAR* configurationFile,   \
               const LFDS_WCHAR* ipModulePath))                                                    \
  ENTRY(exit, (LfdsEnv* env))                                                                      \
  ENTRY(error, (LfdsEnv* env, LfdsConn* conn, LfdsStmt* stmt, LFDS_WCHAR* sqlState,                \
                int32_t* nativeError, LFDS_WCHAR* message))                                        \
  ENTRY(alloc_connect, (LfdsEnv* env, LfdsConn** conn))                                            \
  ENTRY(free_connect, (LfdsConn* conn))                                                            \
  ENTRY(connect, (LfdsConn* conn, const LFDS_WCHAR* dataSource, const LFDS_WCHAR* user,            \
                  const LFDS_WCHAR* password, const LFDS_WCHAR* catalog, const LFDS_WCHAR* ipType, \
                  const LFDS_WCHAR* schemaPath, const LFDS_WCHAR* ipClass,                         \
                  const LFDS_WCHAR* properties, const LFDS_WCHAR* customProperties,                \
                  void* connectContext))                                                           \
  ENTRY(disconnect, (LfdsConn* conn))                                                              \
  ENTRY(start_transaction, (LfdsConn* conn, int32_t nested, int16_t number))                       \
  ENTRY(commit, (LfdsConn* conn))                                                                  \
  ENTRY(rollback, (LfdsConn* conn))                                                                \
  ENTRY(prepare_to_commit, (LfdsConn* conn))                                                       \
  ENTRY(get_ds_info, (LfdsConn* conn, int16_t infoType, void* buffer, int16_t size,                \
                      int16_t* length))                                                            \
  ENTRY(get_connect_info, (LfdsConn* conn, int32_t key, void* buffer, int32_t size,                \
                           int32_t* length, int64_t* number))                                      \
  ENTRY(set_connect_info, (LfdsConn* conn, int32_t key, const void* value, int32_t length,         \
                           int64_t number))                                                        \
  ENTRY(get_stmt_info, (LfdsStmt* stmt, int32_t key, void* buffer, int32_t size, int32_t* length,  \
                        int64_t* number))                                                          \
  ENTRY(set_stmt_info, (LfdsStmt* stmt, int32_t key, const void* value, int32_t length,            \
                        int64_t number))                                                           \
  ENTRY(alloc_stmt, (LfdsConn* conn, LfdsStmt** stmt))                                             \
  ENTRY(free_stmt, (LfdsStmt* stmt))                                                               \
  ENTRY(execute_immed_stmt, (LfdsStmt* stmt, const LFDS_WCHAR* sql, int64_t* rowCount))            \
  ENTRY(prepare_stmt, (LfdsStmt* stmt, const LFDS_WCHAR* sql))                                     \
  ENTRY(get_numparams, (LfdsStmt* stmt, int32_t* count))                                           \
  ENTRY(get_paramspec, (LfdsStmt* stmt, int32_t number, int16_t* type, int16_t* nullable,          \
                        int64_t* length, int64_t* precision, int16_t* scale, int16_t* kind))       \
  ENTRY(init_param, (LfdsStmt* stmt, int32_t index, int16_t indicator, const void* value,          \
                     int16_t type, int64_t length))                                                \
  ENTRY(get_numcols, (LfdsStmt* stmt, int32_t* count))                                             \
  ENTRY(get_colspec, (LfdsStmt* stmt, int32_t column, int32_t* arraySize, int16_t* type,           \
                      int16_t* nullable, const LFDS_WCHAR** name, int64_t* precision,              \
                      int64_t* length, int16_t* scale))                                            \
  ENTRY(get_colattr, (LfdsStmt* stmt, int32_t column, int32_t attribute, LFDS_WCHAR* buffer,       \
                      int32_t size, int32_t* length, int32_t* number))                             \
  ENTRY(close_stmt, (LfdsStmt* stmt))                                                              \
  ENTRY(execute_stmt, (LfdsStmt* stmt, int64_t* rowCount))                                         \
  ENTRY(open_next_cursor, (LfdsStmt* stmt, int64_t* rowCount))                                     \
  ENTRY(open_output_cursor, (LfdsStmt* stmt, int64_t* rowCount))                                   \
  ENTRY(close_cursor, (LfdsStmt* stmt))                                                            \
  ENTRY(fetch_row, (LfdsStmt* stmt))                                                               \
  EMPTY(35)                                                                                        \
  ENTRY(get_colval, (LfdsStmt* stmt, int32_t column, int32_t requestedType, int16_t* type,         \
                     int16_t* indicator, const void** value, int64_t* length))                     \
  ENTRY(free_colval, (LfdsStmt* stmt, int16_t type, const void* value))                            \
  ENTRY(cancel, (LfdsConn* conn, LfdsStmt* stmt))                                                  \
  ENTRY(TypeInfo_odbc3, (LfdsStmt* stmt, int16_t dataType))                                        \
  ENTRY(Tables_odbc3, (LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),                  \
                       LFDS_SEARCH(table), LFDS_SEARCH(types)))                                    \
  ENTRY(Columns_odbc3, (LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),                 \
                        LFDS_SEARCH(table), LFDS_SEARCH(column)))                                  \
  ENTRY(Statistics_odbc3, (LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),              \
                           LFDS_SEARCH(table), int16_t unique, int16_t accuracy))                  \
  ENTRY(PrimaryKeys_odbc3, (LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),             \
                            LFDS_SEARCH(table)))                                                   \
  ENTRY(ForeignKeys_odbc3, (LfdsStmt* stmt, LFDS_SEARCH(primaryCatalog),                           \
                            LFDS_SEARCH(primarySchema), LFDS_SEARCH(primaryTable),                 \
                            LFDS_SEARCH(foreignCatalog), LFDS_SEARCH(foreignSchema),               \
                            LFDS_SEARCH(foreignTable)))                                            \
  ENTRY(SpecialColumns_odbc3, (LfdsStmt* stmt, int16_t identifierType, LFDS_SEARCH(catalog),       \
                               LFDS_SEARCH(schema), LFDS_SEARCH(table), int16_t scope,             \
                               int16_t nullable))                                                  \
  ENTRY(Procedures_odbc3, (LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),              \
                           LFDS_SEARCH(procedure)))                                                \
  ENTRY(ProcedureColumns_odbc3, (LfdsStmt* stmt, LFDS_SEARCH(catalog), LFDS_SEARCH(schema),        \
                                 LFDS_SEARCH(procedure), LFDS_SEARCH(column)))                     \
  EMPTY(48)                                                                                        \
  EMPTY(49)

#define LFDS_API __attribute__((visibility("default")))
#define LFDS_DECLARE_MEMBER(name, parameters) LFDS_STATUS (*LFDS_##name) parameters;
#define LFDS_DECLARE_EMPTY(slot) void* empty##slot;
#define LFDS_DECLARE_EXPORT(name, parameters) LFDS_API LFDS_STATUS LFDS_##name parameters;
#define LFDS_DECLARE_NOTHING(slot)

typedef struct LfdsFunctionTable {
  LFDS_SLOTS(LFDS_DECLARE_MEMBER, LFDS_DECLARE_EMPTY)
} LfdsFunctionTable;

LFDS_SLOTS(LFDS_DECLARE_EXPORT, LFDS_DECLARE_NOTHING)
/* clang-format on */

/* Fills the table and returns 0. `module` is not used. */
LFDS_API LFDS_STATUS LFDS_GetFunctions(void* module, LfdsFunctionTable* table);
typedef LFDS_STATUS (*LfdsGetFunctions)(void* module, LfdsFunctionTable* table);

/* Not in the table. The engine keeps no privileges to list, so both return LFDS_ERROR. */
LFDS_API LFDS_STATUS LFDS_TablePrivileges_odbc3(LfdsStmt* stmt, LFDS_SEARCH(catalog),
                                                LFDS_SEARCH(schema), LFDS_SEARCH(table));
LFDS_API LFDS_STATUS LFDS_ColumnPrivileges_odbc3(LfdsStmt* stmt, LFDS_SEARCH(catalog),
                                                 LFDS_SEARCH(schema), LFDS_SEARCH(table),
                                                 LFDS_SEARCH(column));

#ifdef __cplusplus
}
#endif

#endif /* SQLENGINE_H */
