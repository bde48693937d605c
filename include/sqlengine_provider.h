/* Everything that an interface provider needs: the entry points that it exports, and the engine's
 * functions that it calls back. Valid as C99 and as C++. Narrow text is UTF-8, wide text UTF-16. */
#ifndef SQLENGINE_PROVIDER_H
#define SQLENGINE_PROVIDER_H

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#define DAM_API __attribute__((visibility("default")))

#ifdef __cplusplus
typedef char16_t DAM_WCHAR;
#define DAM_HANDLE(Record, Name) \
  namespace engine {             \
  struct Record;                 \
  }                              \
  typedef engine::Record* Name
extern "C" {
#else
typedef uint16_t DAM_WCHAR;
#define DAM_HANDLE(Record, Name) typedef struct Record* Name
#endif

/* ---- Handles and results ------------------------------------------------------------------- */

/* A handle is the address of an engine object. The engine owns it, and doesn't check it. */
DAM_HANDLE(XmTree, XM_TREE);
DAM_HANDLE(DamConn, DAM_HDBC);
DAM_HANDLE(DamStmt, DAM_HDRVSTMT);  /* a whole statement, of the sqldrv_* functions */
DAM_HANDLE(SqlStmtNode, DAM_HSTMT); /* the part of a statement that the provider is to run */
DAM_HANDLE(SqlColNode, DAM_HCOL);

/* The provider's own handles, which the engine only passes back. */
typedef void* IP_HENV;
typedef void* IP_HDBC;

enum {
  DAM_SUCCESS = 0,
  DAM_FAILURE = 1,
  DAM_NOT_AVAILABLE = 2,
  DAM_ABORT_OPERATION = 3, /* stop producing rows */
  DAM_RESULT_PENDING = 4,  /* success, and more follows */
  DAM_NO_DATA_FOUND = 7,
  DAM_TRANSACTION_COMPLETE = 8, /* from a prepare: there is nothing left to commit */
  DAM_MORE_RESULT_SETS = 9
};
enum { DAM_FALSE = 0, DAM_TRUE = 1, DAM_ERROR = -1 };

/* Lengths with a meaning of their own. */
enum { DAM_NULL_DATA = -1, DAM_NTS = -3 };

typedef enum DamStmtType {
  DAM_SELECT = 1,
  DAM_INSERT = 2,
  DAM_UPDATE = 3,
  DAM_DELETE = 4,
  DAM_SELECT_FOR_UPDATE = 5,
  DAM_FETCH = 6,
  DAM_CLOSE = 7,
  DAM_START_QUERY = 8,
  DAM_END_QUERY = 9,
  DAM_TABLE = 10,
  DAM_CREATE_TABLE = 11,
  DAM_DROP_TABLE = 12,
  DAM_CREATE_INDEX = 13,
  DAM_DROP_INDEX = 14,
  DAM_CALL = 15,
  DAM_CREATE_VIEW = 16,
  DAM_DROP_VIEW = 17,
  DAM_CREATE_USER = 18,
  DAM_DROP_USER = 19,
  DAM_CREATE_ROLE = 20,
  DAM_DROP_ROLE = 21,
  DAM_GRANT = 22,
  DAM_REVOKE = 23,
  DAM_ALTER_TABLE = 24,
  DAM_SET_QUERY_MODE = 25,
  DAM_NATIVE_COMMAND = 50
} DamStmtType;

/* ---- Data types ---------------------------------------------------------------------------- */

/* Type codes ("XoType"). They are the SQL type codes of ODBC 2, so this header and <sql.h> can be
 * included together. Beside each: the form in which a value is passed. */
#define SQL_CHAR 1             /* narrow text */
#define SQL_NUMERIC 2          /* decimal text of at most 43 characters */
#define SQL_DECIMAL 3          /* the same */
#define SQL_INTEGER 4          /* int32_t */
#define SQL_SMALLINT 5         /* int16_t */
#define SQL_FLOAT 6            /* double */
#define SQL_REAL 7             /* float */
#define SQL_DOUBLE 8           /* double */
#define SQL_DATE 9             /* SqlDateTime */
#define SQL_TIME 10            /* SqlDateTime */
#define SQL_TIMESTAMP 11       /* SqlDateTime */
#define SQL_VARCHAR 12         /* narrow text */
#define SQL_LONGVARCHAR (-1)   /* narrow text, piece by piece */
#define SQL_BINARY (-2)        /* bytes */
#define SQL_VARBINARY (-3)     /* bytes */
#define SQL_LONGVARBINARY (-4) /* bytes, piece by piece */
#define SQL_BIGINT (-5)        /* int64_t */
#define SQL_TINYINT (-6)       /* uint8_t */
#define SQL_BIT (-7)           /* uint8_t, 0 or 1 */
#define SQL_WCHAR (-8)         /* wide text */
#define SQL_WVARCHAR (-9)      /* wide text */
#define SQL_WLONGVARCHAR (-10) /* wide text, piece by piece */
#define XO_TYPE_ANY (-12)      /* of a column: it takes values of any type unchanged */
#define XO_TYPE_COLUMN 99      /* of a value: it has the type of its column */
#define XO_TYPE_ARRAY 256      /* of a value: an array handle */
#define XO_TYPE_NONE (-999)

/* Lengths count bytes, and 16-bit units for wide text. Two have a meaning of their own: */
#define XO_NULL_DATA (-1) /* the value is NULL */
#define XO_NTS (-3)       /* the text ends at its terminator */

typedef struct SqlDateTime {
  int32_t second, minute, hour;
  int32_t day;     /* from 1 */
  int32_t month;   /* from 0 */
  int32_t year;    /* in full, such as 2024 */
  int32_t weekday; /* these three are never read by the engine */
  int32_t yearDay;
  int32_t daylight;
  int32_t fraction; /* nanoseconds */
} SqlDateTime;

/* The type of an array of `elementType`, and back. */
DAM_API int xo_make_array_type(int elementType);
DAM_API int xo_get_element_type(int arrayType);

/* ---- Memory trees, tracing, strings, mutexes and errors ------------------------------------ */

/* A tree owns items and other trees; freeing it frees them all. Without a parent, a node belongs to
 * the connection or environment that is being served. Null means that memory is exhausted. */
enum { XM_ZEROED = 1 };
DAM_API XM_TREE _xm_allocTree(XM_TREE parent);
DAM_API void _xm_freeTree(XM_TREE tree);
DAM_API void* _xm_allocItem(XM_TREE tree, size_t size, int flags);
DAM_API void* _xm_allocItemWithTree(size_t size, int flags);
DAM_API void _xm_freeItem(void* item);
DAM_API XM_TREE xm_getParentOfItem(void* item);
DAM_API XM_TREE xm_getParentOfTree(XM_TREE tree);
/* Cheaper than an item, but can only go with its tree. */
DAM_API void* xm_allocItemFromPage(XM_TREE tree, size_t size, int flags);

enum {
  TM_FATAL = 0x1,
  TM_WARNING = 0x2,
  TM_ERROR = 0x8,
  TM_INFORMATION = 0x10,
  TM_PROVIDER_RESULT = 0x20,
  TM_DETAIL = 0x40,
  TM_CALL = 0x80,
  TM_INTERNAL_CALL = 0x100,
  TM_TIMESTAMPS = 0x200, /* in a mask only */
  TM_HEX_DUMPS = 0x400   /* in a mask only: after each wide line */
};
enum { TM_FLAG_HEADER = 1, TM_FLAG_PREFIX = 2 };
typedef struct TmModule {
  const char* name;
  const char* prefix;
  uint32_t mask;
  uint32_t flags;
} TmModule;
DAM_API extern TmModule** tmModule;
DAM_API extern int tmNumModules;
DAM_API extern int tmlocked;
DAM_API extern void* hSerializeTmMutex;
#define TM_ENABLED(module, level)                                               \
  ((module) >= 0 && (module) < tmNumModules && !tmlocked && tmModule[module] && \
   (__atomic_load_n(&tmModule[module]->mask, __ATOMIC_RELAXED) & (level)))

/* A line is traced in two steps, after testing TM_ENABLED: its arguments, which are integers and
 * addresses, then its format. The format is printf's, with %ls for wide text. */
DAM_API void tm_setArgs(intptr_t a1, intptr_t a2, intptr_t a3, intptr_t a4, intptr_t a5,
                        intptr_t a6, intptr_t a7, intptr_t a8, intptr_t a9, intptr_t a10);
DAM_API void _tm_trace(int module, int level, const char* file, int line, const char* format);
DAM_API void _tm_tracew(int module, int level, const char* file, int line, const DAM_WCHAR* format);
DAM_API void tm_dump(int module, int level, const char* title, const void* data, int bytes,
                     const char* file, int line, int lock);
DAM_API int tm_openModule(const char* prefix, const char* name); /* its index, or -1 */
DAM_API void tm_closeModule(int module);
DAM_API void tm_setModuleLevel(int module, uint32_t mask);
DAM_API int tm_redirect(const char* file, int append, int closeAfterWrite);
DAM_API void timerStart(void);
DAM_API double timerStop(void); /* seconds since timerStart */

/* The comparisons by which the engine matches names; dam_setInfo replaces them. */
DAM_API extern int (*glf_strcmp)(const char*, const char*);
DAM_API extern int (*glf_strncmp)(const char*, const char*, size_t);
DAM_API extern int (*glf_stricmp)(const char*, const char*);
DAM_API extern int (*glf_strnicmp)(const char*, const char*, size_t);
DAM_API extern int (*glf_wstrcmp)(const DAM_WCHAR*, const DAM_WCHAR*);
DAM_API extern int (*glf_wstrncmp)(const DAM_WCHAR*, const DAM_WCHAR*, size_t);
DAM_API extern int (*glf_wstricmp)(const DAM_WCHAR*, const DAM_WCHAR*);
DAM_API extern int (*glf_wstrnicmp)(const DAM_WCHAR*, const DAM_WCHAR*, size_t);

/* The C library's functions, for 16-bit characters and whatever the locale. */
DAM_API DAM_WCHAR* lfwcscpy(DAM_WCHAR* target, const DAM_WCHAR* source);
DAM_API DAM_WCHAR* lfwcsncpy(DAM_WCHAR* target, const DAM_WCHAR* source, size_t count);
DAM_API DAM_WCHAR* lfwcscat(DAM_WCHAR* target, const DAM_WCHAR* source);
DAM_API DAM_WCHAR* lfwcsncat(DAM_WCHAR* target, const DAM_WCHAR* source, size_t count);
DAM_API int lfwcscmp(const DAM_WCHAR* a, const DAM_WCHAR* b);
DAM_API int lfwcsncmp(const DAM_WCHAR* a, const DAM_WCHAR* b, size_t count);
DAM_API int lfwcsicmp(const DAM_WCHAR* a, const DAM_WCHAR* b);
DAM_API int lfwcsnicmp(const DAM_WCHAR* a, const DAM_WCHAR* b, size_t count);
DAM_API DAM_WCHAR* lfwcschr(const DAM_WCHAR* text, DAM_WCHAR wanted);
DAM_API DAM_WCHAR* lfwcsstr(const DAM_WCHAR* text, const DAM_WCHAR* wanted);
DAM_API DAM_WCHAR* lfwcsistr(const DAM_WCHAR* text, const DAM_WCHAR* wanted);
DAM_API char* cv_stristr(const char* text, const char* wanted);
DAM_API int32_t lfwcstol(const DAM_WCHAR* text, DAM_WCHAR** end, int base);
DAM_API int lfiswspace(DAM_WCHAR character);
DAM_API size_t lfwcslen(const DAM_WCHAR* text);
DAM_API size_t lfmbstowcs(DAM_WCHAR* target, const char* source, size_t count);
DAM_API size_t lfwcstombs(char* target, const DAM_WCHAR* source, size_t count);
/* These two always terminate the target, which needs room for `count` units and the terminator. */
DAM_API size_t _lfmbstowcs(DAM_WCHAR* target, const char* source, size_t count);
DAM_API size_t _lfwcstombs(char* target, const DAM_WCHAR* source, size_t count);
/* The units written, with the terminator if the length is DAM_NTS, or needed if the size is 0;
 * 0 when the target is too small. What is malformed becomes U+FFFD. */
DAM_API int utf8towcs(const char* source, int length, DAM_WCHAR* target, int size);
DAM_API int wcstoutf8(const DAM_WCHAR* source, int length, char* target, int size);
DAM_API int plib_tolower(int character);
DAM_API int plib_wtolower(int character);
DAM_API int plib_stricmp(const char* a, const char* b);
DAM_API int plib_strnicmp(const char* a, const char* b, size_t count);
DAM_API int plib_wcsnicmp(const DAM_WCHAR* a, const DAM_WCHAR* b, size_t count);
DAM_API char* plib_strupr(char* text);
DAM_API char* plib_strlwr(char* text);
DAM_API int lf_getopt(int count, char* const* arguments, const char* letters);
DAM_API extern char* lf_optarg;
/* Sets the engine's own locale, never the process's. A null name only asks. */
DAM_API const char* lfsetlocale(int category, const char* name);

/* Type 1 is the configuration file's path. Returns 1, 2 if it doesn't fit, 0 for another type. */
enum { LF_INFO_CONFIGURATION_FILE = 1 };
DAM_API int lf_getInfo(int type, void* unused, char* buffer, int size, int traceModule);
DAM_API const char* lf_getPlatformName(void);
DAM_API const char* lf_getVersionText(void);

/* Recursive mutexes. */
DAM_API int LfIsMultiThreaded(void);
DAM_API void* LfCreateMutex(void);
DAM_API int LfWaitForSingleObject(void* mutex); /* 0 once the mutex is held */
DAM_API int LfReleaseMutex(void* mutex);        /* 1 on success */
DAM_API int LfCloseHandle(void* mutex);

/* An error goes to the statement if one is given, else to the connection. The message index gives
 * the SQLSTATE, the text if `text` is null, and the native error if that is 0. */
enum { DAM_IP_ERROR = 200 };
DAM_API void dam_addError(DAM_HDBC hdbc, DAM_HSTMT hstmt, int index, int nativeError,
                          const char* text);
DAM_API void dam_addErrorW(DAM_HDBC hdbc, DAM_HSTMT hstmt, int index, int nativeError,
                           const DAM_WCHAR* text);
DAM_API void dam_addErrorEx(DAM_HDBC hdbc, DAM_HSTMT hstmt, const char* sqlState, int nativeError,
                            const char* text);
DAM_API void dam_addErrorExW(DAM_HDBC hdbc, DAM_HSTMT hstmt, const DAM_WCHAR* sqlState,
                             int nativeError, const DAM_WCHAR* text);
DAM_API void dam_clearError(DAM_HDBC hdbc, DAM_HSTMT hstmt);

/* ---- Schema objects ------------------------------------------------------------------------ */

/* A schema object describes one table, column, index column, key column, procedure or procedure
 * column. The engine hands one to a provider as a request (a "search object", whose NULL fields
 * mean "any"), and the provider answers by adding objects to a list. The objects of a data-
 * definition statement describe what is to be created or dropped.
 *
 * Providers read and write the records directly. Every field `x` has an indicator `x_ind`:
 * DAMOBJ_PRESENT, or DAMOBJ_NULL, in which case the value means nothing. An object lives in the
 * memory tree it was made in. */

#define DAMOBJ_TYPE_TABLE 1
#define DAMOBJ_TYPE_COLUMN 2
#define DAMOBJ_TYPE_STAT 3
#define DAMOBJ_TYPE_FKEY 4
#define DAMOBJ_TYPE_PROC 5
#define DAMOBJ_TYPE_PROC_COLUMN 6
#define DAMOBJ_TYPE_CATALOG 7   /* table records of which only the qualifier counts */
#define DAMOBJ_TYPE_SCHEMA 8    /* table records of which only the owner counts */
#define DAMOBJ_TYPE_TABLETYPE 9 /* table records of which only the type counts */
#define DAMOBJ_TYPE_PKEY 10     /* foreign-key records whose foreign-key fields are NULL */

#define DAMOBJ_PRESENT 0
#define DAMOBJ_NULL (-1)             /* as an indicator, and as a number given to a setter */
#define DAMOBJ_NULL_DATA_TYPE (-999) /* the NULL of data types, among which -1 is valid */
#define DAMOBJ_MAX_NAME 128
#define DAMOBJ_MAX_TEXT 255

/* The `lf_type` of a row of statistics. The first describes the table itself and names no index;
 * the engine treats the next three alike. */
#define DAM_INDEX_TABLE_STAT 0
#define DAM_INDEX_CLUSTERED 1
#define DAM_INDEX_HASHED 2
#define DAM_INDEX_OTHER 3
/* The `lf_type` of an index that the engine may use but never shows in LF_STATISTICS. */
#define DAM_INDEX_QUERY_OPTIMIZATION 8
/* The `lf_type` of the keys of a table definition. */
#define DAM_KEY_PRIMARY 4
#define DAM_KEY_UNIQUE 5
#define DAM_KEY_PRIMARY_AND_UNIQUE 6

/* The `update_rule` and `delete_rule` of a foreign key. The engine only reports them. */
enum {
  DAM_RULE_CASCADE = 0,
  DAM_RULE_RESTRICT = 1,
  DAM_RULE_SET_NULL = 2,
  DAM_RULE_NO_ACTION = 3,
  DAM_RULE_SET_DEFAULT = 4
};

/* The `procedure_type` of a procedure, and the `lf_columntype` of its columns. A procedure with a
 * column that is both input and output is listed, but can't be called. */
enum { DAM_PROC_UNKNOWN = 0, DAM_PROC_PROCEDURE = 1, DAM_PROC_FUNCTION = 2 };
enum {
  DAM_PROC_COLUMN_INPUT = 1,
  DAM_PROC_COLUMN_INPUT_OUTPUT = 2,
  DAM_PROC_COLUMN_RESULT = 3,
  DAM_PROC_COLUMN_OUTPUT = 4,
  DAM_PROC_COLUMN_RETURN_VALUE = 5
};

/* Bits of a table's `lf_support`: what this table can do beyond what LFIP_getSupport has claimed
 * for all. */
enum {
  DAM_TABLE_SELECT = 0x1,
  DAM_TABLE_INSERT = 0x2,
  DAM_TABLE_UPDATE = 0x4,
  DAM_TABLE_DELETE = 0x8,
  DAM_TABLE_SELECT_FOR_UPDATE = 0x10,
  DAM_TABLE_START_QUERY = 0x20,
  DAM_TABLE_END_QUERY = 0x40,
  DAM_TABLE_UNION_CONDLIST = 0x80,
  DAM_TABLE_QUERY_VIEW = 0x8000
};
/* Bits of a column's `lf_support`. SQL_OP_EQUAL to SQL_OP_BETWEEN add operators in the same way. */
enum {
  DAM_COLUMN_HAS_DEFAULT = 0x1000, /* an INSERT may leave it out although it is NOT NULL */
  DAM_COLUMN_IGNORES_CASE = 0x2000,
  DAM_COLUMN_IGNORES_TRAILING_BLANKS = 0x4000,
  DAM_COLUMN_IGNORES_CASE_IN_LIKE = 0x8000
};

DAM_HANDLE(DamObj, DAM_OBJ);
DAM_HANDLE(DamObjList, DAM_OBJ_LIST);

/* The start of every record, so a DAM_OBJ can be cast to the record of its kind. */
#ifdef __cplusplus
#define DAMOBJ_HEADER struct engine::DamObj
#else
#define DAMOBJ_HEADER struct DamObj
#endif
DAMOBJ_HEADER {
  int32_t kind;
  void* reserved;
  DAM_OBJ next;
  DAM_OBJ previous;
  XM_TREE tree;
};

/* clang-format off */
#define DAMOBJ_FIELD(type, x) int32_t x##_ind; type x
#define DAMOBJ_NAME(unit, x) int32_t x##_ind; unit x[DAMOBJ_MAX_NAME + 1]
#define DAMOBJ_TEXT(unit, x) int32_t x##_ind; unit x[DAMOBJ_MAX_TEXT + 1]
/* A text in an item of the object's tree; its capacity is in bytes. */
#define DAMOBJ_ALLOCATED(unit, x) int32_t x##_ind; unit* x; int32_t x##_capacity

/* Everything below exists for wide text (DamTableObjW, dam_add_damobj_tableW ...) and for narrow
 * text (DamTableObj, dam_add_damobj_table ...). `is_pattern` is 1 in a search object whose names
 * are LIKE patterns, with the backslash as escape. The two `lf_support` texts hold a mask of
 * support bits as a decimal, octal or hexadecimal number. */
#define DAMOBJ_RECORDS(unit, W)                  \
  typedef struct DamTableObj##W {                \
    DAMOBJ_HEADER header;                        \
    int32_t is_pattern;                          \
    DAMOBJ_NAME(unit, table_qualifier);          \
    DAMOBJ_NAME(unit, table_owner);              \
    DAMOBJ_NAME(unit, table_name);               \
    DAMOBJ_NAME(unit, table_type);               \
    DAMOBJ_TEXT(unit, table_path);               \
    DAMOBJ_TEXT(unit, lf_userdata);              \
    DAMOBJ_NAME(unit, lf_support);               \
    DAMOBJ_TEXT(unit, remarks);                  \
  } DamTableObj##W;                              \
  typedef struct DamColumnObj##W {               \
    DAMOBJ_HEADER header;                        \
    int32_t is_pattern;                          \
    DAMOBJ_ALLOCATED(unit, table_qualifier);     \
    DAMOBJ_ALLOCATED(unit, table_owner);         \
    DAMOBJ_ALLOCATED(unit, table_name);          \
    DAMOBJ_ALLOCATED(unit, column_name);         \
    DAMOBJ_FIELD(int16_t, data_type);            \
    DAMOBJ_ALLOCATED(unit, type_name);           \
    DAMOBJ_FIELD(int32_t, lf_length);            \
    DAMOBJ_FIELD(int32_t, lf_precision);         \
    DAMOBJ_FIELD(int16_t, lf_radix);             \
    DAMOBJ_FIELD(int16_t, lf_scale);             \
    DAMOBJ_FIELD(int16_t, lf_nullable);          \
    DAMOBJ_FIELD(int16_t, lf_scope);             \
    DAMOBJ_ALLOCATED(unit, lf_userdata);         \
    DAMOBJ_ALLOCATED(unit, lf_support);          \
    DAMOBJ_FIELD(int16_t, pseudo_column);        \
    DAMOBJ_FIELD(int16_t, lf_columntype);        \
    DAMOBJ_ALLOCATED(unit, remarks);             \
  } DamColumnObj##W;                             \
  typedef struct DamStatObj##W {                 \
    DAMOBJ_HEADER header;                        \
    DAMOBJ_NAME(unit, table_qualifier);          \
    DAMOBJ_NAME(unit, table_owner);              \
    DAMOBJ_NAME(unit, table_name);               \
    DAMOBJ_FIELD(int16_t, non_unique);           \
    DAMOBJ_NAME(unit, index_qualifier);          \
    DAMOBJ_NAME(unit, index_name);               \
    DAMOBJ_FIELD(int16_t, lf_type);              \
    DAMOBJ_FIELD(int16_t, seq_in_index);         \
    DAMOBJ_NAME(unit, column_name);              \
    DAMOBJ_FIELD(char, lf_collation)[2];         \
    DAMOBJ_FIELD(int32_t, lf_cardinality);       \
    DAMOBJ_FIELD(int32_t, lf_pages);             \
    DAMOBJ_NAME(char, filter_conditions);        \
  } DamStatObj##W;                               \
  typedef struct DamFkeyObj##W {                 \
    DAMOBJ_HEADER header;                        \
    DAMOBJ_NAME(unit, pktable_qualifier);        \
    DAMOBJ_NAME(unit, pktable_owner);            \
    DAMOBJ_NAME(unit, pktable_name);             \
    DAMOBJ_NAME(unit, pkcolumn_name);            \
    DAMOBJ_NAME(unit, fktable_qualifier);        \
    DAMOBJ_NAME(unit, fktable_owner);            \
    DAMOBJ_NAME(unit, fktable_name);             \
    DAMOBJ_NAME(unit, fkcolumn_name);            \
    DAMOBJ_FIELD(int16_t, key_seq);              \
    DAMOBJ_FIELD(int16_t, update_rule);          \
    DAMOBJ_FIELD(int16_t, delete_rule);          \
    DAMOBJ_NAME(unit, fk_name);                  \
    DAMOBJ_NAME(unit, pk_name);                  \
  } DamFkeyObj##W;                               \
  typedef struct DamProcObj##W {                 \
    DAMOBJ_HEADER header;                        \
    int32_t is_pattern;                          \
    DAMOBJ_NAME(unit, lf_qualifier);             \
    DAMOBJ_NAME(unit, lf_owner);                 \
    DAMOBJ_NAME(unit, lf_name);                  \
    DAMOBJ_FIELD(int32_t, num_input_params);     \
    DAMOBJ_FIELD(int32_t, num_output_params);    \
    DAMOBJ_FIELD(int32_t, num_result_sets);      \
    DAMOBJ_FIELD(int16_t, procedure_type);       \
    DAMOBJ_TEXT(unit, lf_userdata);              \
    DAMOBJ_TEXT(unit, remarks);                  \
  } DamProcObj##W;                               \
  typedef struct DamProcColumnObj##W {           \
    DAMOBJ_HEADER header;                        \
    int32_t is_pattern;                          \
    DAMOBJ_NAME(unit, lf_qualifier);             \
    DAMOBJ_NAME(unit, lf_owner);                 \
    DAMOBJ_NAME(unit, lf_name);                  \
    DAMOBJ_NAME(unit, column_name);              \
    DAMOBJ_FIELD(int16_t, lf_columntype);        \
    DAMOBJ_FIELD(int16_t, data_type);            \
    DAMOBJ_NAME(unit, type_name);                \
    DAMOBJ_FIELD(int32_t, lf_precision);         \
    DAMOBJ_FIELD(int32_t, lf_length);            \
    DAMOBJ_FIELD(int16_t, lf_scale);             \
    DAMOBJ_FIELD(int16_t, lf_radix);             \
    DAMOBJ_FIELD(int16_t, lf_nullable);          \
    DAMOBJ_TEXT(unit, lf_userdata);              \
    DAMOBJ_TEXT(unit, remarks);                  \
  } DamProcColumnObj##W;

DAMOBJ_RECORDS(DAM_WCHAR, W)
DAMOBJ_RECORDS(char, )

/* The values of each record, as arguments. A null text, DAMOBJ_NULL and, for a data type,
 * DAMOBJ_NULL_DATA_TYPE make a field NULL. A text is cut to its field. */
#define DAMOBJ_TABLE_VALUES(unit)                                                                  \
  const unit* qualifier, const unit* owner, const unit* table, const unit* type, const unit* path, \
  const unit* userData, const unit* support, const unit* remarks
#define DAMOBJ_COLUMN_VALUES(unit)                                                                 \
  const unit* qualifier, const unit* owner, const unit* table, const unit* column, int dataType,   \
  const unit* typeName, int length, int precision, int radix, int scale, int nullable, int scope,  \
  const unit* userData, const unit* support, int pseudoColumn, int columnType, const unit* remarks
#define DAMOBJ_STAT_VALUES(unit)                                                                   \
  const unit* qualifier, const unit* owner, const unit* table, int nonUnique,                      \
  const unit* indexQualifier, const unit* index, int type, int sequence, const unit* column,       \
  const char* collation, int cardinality, int pages, const char* filter
#define DAMOBJ_FKEY_VALUES(unit)                                                                   \
  const unit* pkQualifier, const unit* pkOwner, const unit* pkTable, const unit* pkColumn,         \
  const unit* fkQualifier, const unit* fkOwner, const unit* fkTable, const unit* fkColumn,         \
  int sequence, int updateRule, int deleteRule, const unit* fkName, const unit* pkName
#define DAMOBJ_PROC_VALUES(unit)                                                                   \
  const unit* qualifier, const unit* owner, const unit* procedure, int inputs, int outputs,        \
  int resultSets, int type, const unit* userData, const unit* remarks
#define DAMOBJ_PROC_COLUMN_VALUES(unit)                                                            \
  const unit* qualifier, const unit* owner, const unit* procedure, const unit* column,             \
  int columnType, int dataType, const unit* typeName, int precision, int length, int scale,        \
  int radix, int nullable, const unit* userData, const unit* remarks
/* clang-format on */

/* A new object whose fields are all NULL; null when memory is exhausted. */
DAM_API DamTableObjW* dam_new_damobj_tableW(XM_TREE tree);
DAM_API DamColumnObjW* dam_new_damobj_columnW(XM_TREE tree);
DAM_API DamStatObjW* dam_new_damobj_statW(XM_TREE tree);
DAM_API DamFkeyObjW* dam_new_damobj_fkeyW(XM_TREE tree);
DAM_API DamProcObjW* dam_new_damobj_procW(XM_TREE tree);
DAM_API DamProcColumnObjW* dam_new_damobj_proc_columnW(XM_TREE tree);

/* Set every field of an object. */
DAM_API int dam_set_damobj_tableW(DamTableObjW* object, DAMOBJ_TABLE_VALUES(DAM_WCHAR));
DAM_API int dam_set_damobj_columnW(DamColumnObjW* object, DAMOBJ_COLUMN_VALUES(DAM_WCHAR));
DAM_API int dam_set_damobj_statW(DamStatObjW* object, DAMOBJ_STAT_VALUES(DAM_WCHAR));
DAM_API int dam_set_damobj_fkeyW(DamFkeyObjW* object, DAMOBJ_FKEY_VALUES(DAM_WCHAR));
DAM_API int dam_set_damobj_procW(DamProcObjW* object, DAMOBJ_PROC_VALUES(DAM_WCHAR));
DAM_API int dam_set_damobj_proc_columnW(DamProcColumnObjW* object,
                                        DAMOBJ_PROC_COLUMN_VALUES(DAM_WCHAR));

/* Hands a wide object over to a list, if it matches `search` (which may be null). The object is no
 * longer the caller's. Anything but DAM_SUCCESS tells the provider to stop adding and to return
 * that result. */
DAM_API int dam_add_damobjW(int kind, DAM_OBJ_LIST list, const void* search, void* object);

/* Make, set and add an object in one call. `search` has the same form as the texts. */
DAM_API int dam_add_damobj_tableW(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                  DAMOBJ_TABLE_VALUES(DAM_WCHAR));
DAM_API int dam_add_damobj_table(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                 DAMOBJ_TABLE_VALUES(char));
DAM_API int dam_add_damobj_columnW(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                   DAMOBJ_COLUMN_VALUES(DAM_WCHAR));
DAM_API int dam_add_damobj_column(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                  DAMOBJ_COLUMN_VALUES(char));
DAM_API int dam_add_damobj_statW(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                 DAMOBJ_STAT_VALUES(DAM_WCHAR));
DAM_API int dam_add_damobj_stat(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                DAMOBJ_STAT_VALUES(char));
DAM_API int dam_add_damobj_fkeyW(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                 DAMOBJ_FKEY_VALUES(DAM_WCHAR));
DAM_API int dam_add_damobj_fkey(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                DAMOBJ_FKEY_VALUES(char));
DAM_API int dam_add_damobj_procW(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                 DAMOBJ_PROC_VALUES(DAM_WCHAR));
DAM_API int dam_add_damobj_proc(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                DAMOBJ_PROC_VALUES(char));
DAM_API int dam_add_damobj_proc_columnW(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                        DAMOBJ_PROC_COLUMN_VALUES(DAM_WCHAR));
DAM_API int dam_add_damobj_proc_column(XM_TREE tree, DAM_OBJ_LIST list, const void* search,
                                       DAMOBJ_PROC_COLUMN_VALUES(char));

/* Walk a list; null at its end. A list has one cursor. The narrow forms return copies, which go
 * with the object's tree or with dam_free_damobj. */
DAM_API void* dam_getFirstSchemaObjectW(DAM_OBJ_LIST list);
DAM_API void* dam_getNextSchemaObjectW(DAM_OBJ_LIST list);
DAM_API void* dam_getFirstSchemaObject(DAM_OBJ_LIST list);
DAM_API void* dam_getNextSchemaObject(DAM_OBJ_LIST list);

/* 1 when the names of a search object are patterns. */
DAM_API int dam_isSearchPatternObject(const void* search);
DAM_API int dam_isSearchPatternObjectW(const void* search);

/* Frees an object that is in no list, with its texts; and a list with its objects. */
DAM_API void dam_free_damobj(void* object);
DAM_API void dam_free_damobj_list(DAM_OBJ_LIST list);

/* The tables, columns, index columns or foreign-key columns (kinds 1 to 4) that a data-definition
 * statement speaks of. They are the statement's. Null for another kind. */
DAM_API DAM_OBJ_LIST dam_getSchemaObjectList(DAM_HSTMT hstmt, int kind);

/* The engine's own LFIP_ddl, which serves a static schema: CREATE and DROP of tables and indexes
 * change the schema database, while views and ALTER TABLE succeed and change nothing. */
DAM_API int dam_ip_ddl(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t* rows);

/* ---- The provider's entry points ----------------------------------------------------------- */

/* The questions of LFIP_getSupport. One that is left unanswered counts as 0. */
enum {
  IP_TABLE_SUPPORT_SELECT = 1,
  IP_TABLE_SUPPORT_INSERT = 2,
  IP_TABLE_SUPPORT_UPDATE = 3,
  IP_TABLE_SUPPORT_DELETE = 4,
  IP_SUPPORT_DYNAMIC_SCHEMA = 5,
  IP_TABLE_SUPPORT_PRIVILEGES = 6,
  IP_SUPPORT_OP_EQUAL = 7,
  IP_SUPPORT_OP_NOT = 8,
  IP_SUPPORT_OP_GREATER = 9,
  IP_SUPPORT_OP_SMALLER = 10,
  IP_SUPPORT_OP_BETWEEN = 11,
  IP_SUPPORT_OP_LIKE = 12,
  IP_SUPPORT_OP_NULL = 13,
  IP_TABLE_SUPPORT_SELECT_FOR_UPDATE = 14,
  IP_TABLE_SUPPORT_START_QUERY = 15,
  IP_TABLE_SUPPORT_END_QUERY = 16,
  IP_TABLE_SUPPORT_UNION_CONDLIST = 17,
  IP_TABLE_SUPPORT_CREATE_TABLE = 18,
  IP_TABLE_SUPPORT_DROP_TABLE = 19,
  IP_TABLE_SUPPORT_CREATE_INDEX = 20,
  IP_TABLE_SUPPORT_DROP_INDEX = 21,
  IP_TABLE_SUPPORT_PROCEDURE = 22,
  IP_TABLE_SUPPORT_CREATE_VIEW = 23,
  IP_TABLE_SUPPORT_DROP_VIEW = 24,
  IP_TABLE_SUPPORT_QUERY_VIEW = 25,
  IP_TABLE_SUPPORT_CREATE_USER = 26,
  IP_TABLE_SUPPORT_DROP_USER = 27,
  IP_TABLE_SUPPORT_CREATE_ROLE = 28,
  IP_TABLE_SUPPORT_DROP_ROLE = 29,
  IP_TABLE_SUPPORT_GRANT = 30,
  IP_TABLE_SUPPORT_REVOKE = 31,
  IP_SUPPORT_PASSTHROUGH_QUERY = 32,
  IP_SUPPORT_NATIVE_COMMAND = 33,
  IP_TABLE_SUPPORT_ALTER_TABLE = 34,
  IP_SUPPORT_BLOCK_JOIN = 35,
  IP_SUPPORT_XA = 36,
  IP_SUPPORT_QUERY_MODE_SELECTION = 37,
  IP_SUPPORT_VALIDATE_SCHEMA_OBJECTS = 38,
  IP_SUPPORT_UNICODE_INFO = 39,
  IP_SUPPORT_SIZES_IN_BYTES = 40 /* the precision of narrow text counts bytes, not characters */
};

/* The items of LFIP_getInfo: texts for names and terms, 32 bits for the isolation, else 16 bits. */
enum {
  IP_INFO_QUALIFIER_NAME = 2,
  IP_INFO_FILTER_VIEWS_WITH_QUALIFIER_NAME = 3,
  IP_INFO_MULTI_COLUMN_INDEX_FILTER = 4,
  IP_INFO_SUPPORT_SCHEMA_SEARCH_PATTERN = 5,
  IP_INFO_SUPPORT_VALUE_FOR_RESULT_ALIAS = 6,
  IP_INFO_VALIDATE_TABLE_WITH_OWNER = 7,
  IP_INFO_OWNER_NAME = 8,
  IP_INFO_CONVERT_NUMERIC_VAL = 9,
  IP_INFO_TABLE_ROWSET_REPORT_MEMSIZE_LIMIT = 10,
  IP_INFO_COND_LIST_NORMALIZATION_LIMIT = 11,
  IP_INFO_QUALIFIER_TERM = 12,
  IP_INFO_OWNER_TERM = 13,
  IP_INFO_TXN_ISOLATION = 14,
  IP_INFO_ERROR_COUNT_LIMIT = 15,
  IP_INFO_USE_PKEY_FOR_INDEX_OPTIMIZATION = 16,
  IP_INFO_USE_ROWID_FOR_INDEX_OPTIMIZATION = 17,
  IP_INFO_ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND = 18,
  IP_INFO_VALIDATE_TABLE_WITH_QUALIFIER = 19,
  IP_INFO_USE_CURRENT_QUALIFIER_FOR_SYSTEM_SCHEMA = 20,
  IP_INFO_JOIN_ORDER_UNORDERED_PERCENT_LIMIT = 21,
  IP_INFO_ALLOW_SCHEMA_UPDATE = 22,
  IP_INFO_QUALIFIER_NAMEW = 23,
  IP_INFO_OWNER_NAMEW = 24,
  IP_INFO_QUALIFIER_TERMW = 25,
  IP_INFO_OWNER_TERMW = 26,
  IP_INFO_VALIDATE_SCALAR_FUNC = 27,
  IP_INFO_IN_COND_LIST_NORMALIZATION_LIMIT = 28,
  IP_INFO_VALIDATE_QUERY_SEMANTICS = 29,
  IP_INFO_READ_ONLY = 30 /* "Y" if no table can be changed, in the width of the other texts */
};

enum { DAM_COMMIT = 1, DAM_ROLLBACK = 2, DAM_PREPARE_TO_COMMIT = 3 };
enum { DAM_NC_VALIDATE = 1, DAM_NC_EXECUTE = 2 };
enum {
  DAM_XA_START = 1,
  DAM_XA_END = 2,
  DAM_XA_PREPARE = 3,
  DAM_XA_COMMIT = 4,
  DAM_XA_ROLLBACK = 5,
  DAM_XA_FORGET = 6,
  DAM_XA_RECOVER = 7 /* add the prepared branches as rows of LF_XA_LOG */
};
typedef struct DamXid {
  int32_t formatId;
  int32_t globalLength;
  int32_t branchLength;
  char data[128];
} DamXid;

DAM_HANDLE(ScalarFunctionList, DAM_HSCALARLIST);

/* An entry returns DAM_SUCCESS, or DAM_FAILURE after dam_addError. Where there is a wide twin and
 * the provider has both, the engine calls the wide one. These must exist (one of the connects): */
DAM_API int LFIP_init(int traceModule, XM_TREE tree, IP_HENV* henv);
DAM_API int LFIP_exit(IP_HENV henv);
/* DAM_NOT_AVAILABLE leaves the engine's default in force. */
DAM_API int LFIP_getInfo(IP_HENV henv, IP_HDBC ipHdbc, void* unused, int item, void* buffer,
                         int size, int* length);
DAM_API int LFIP_connect(DAM_HDBC hdbc, IP_HENV henv, XM_TREE tree, const char* dataSource,
                         const char* user, const char* password, const char* catalog,
                         const char* properties, const char* customProperties, IP_HDBC* ipHdbc);
DAM_API int LFIP_connectW(DAM_HDBC hdbc, IP_HENV henv, XM_TREE tree, const DAM_WCHAR* dataSource,
                          const DAM_WCHAR* user, const DAM_WCHAR* password,
                          const DAM_WCHAR* catalog, const DAM_WCHAR* properties,
                          const DAM_WCHAR* customProperties, IP_HDBC* ipHdbc);
DAM_API int LFIP_disconnect(DAM_HDBC hdbc, IP_HDBC ipHdbc);
DAM_API int LFIP_startTransaction(DAM_HDBC hdbc, IP_HDBC ipHdbc);
DAM_API int LFIP_endTransaction(DAM_HDBC hdbc, IP_HDBC ipHdbc, int kind);
/* Runs one table's part of a statement. After DAM_RESULT_PENDING, DAM_FETCH or DAM_CLOSE follows.
 */
DAM_API int LFIP_execute(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, DAM_HCOL searchColumn,
                         int64_t* rows);

/* These are optional. */
DAM_API void DllEnsureInit(void); /* called once after loading */
DAM_API int LFIP_setInfo(IP_HENV henv, IP_HDBC ipHdbc, void* unused, int item, const void* value,
                         int length);
DAM_API int LFIP_getSupport(IP_HDBC ipHdbc, int question, int* answer);
/* Adds the objects of a kind that match `search` (all, if it is null) to `list`. */
DAM_API int LFIP_schema(DAM_HDBC hdbc, IP_HDBC ipHdbc, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                        DAM_OBJ search);
DAM_API int LFIP_schemaW(DAM_HDBC hdbc, IP_HDBC ipHdbc, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                         DAM_OBJ search);
DAM_API int LFIP_schemaEx(DAM_HSTMT hstmt, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                          DAM_OBJ search);
DAM_API int LFIP_schemaExW(DAM_HSTMT hstmt, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                           DAM_OBJ search);
DAM_API int LFIP_procedure(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t* rows);
DAM_API int LFIP_procedure_dynamic(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t* rows);
/* CREATE, ALTER and DROP under a dynamic schema; dam_getSchemaObjectList says of what. */
DAM_API int LFIP_ddl(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t* rows);
/* Users, roles, GRANT and REVOKE. */
DAM_API int LFIP_dcl(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int type, int64_t* rows);
/* 0 allows the user to run a statement of this type on the object. */
DAM_API int LFIP_privilege(IP_HDBC ipHdbc, int type, const char* user, const char* qualifier,
                           const char* owner, const char* name);
DAM_API int LFIP_privilegeW(IP_HDBC ipHdbc, int type, const DAM_WCHAR* user,
                            const DAM_WCHAR* qualifier, const DAM_WCHAR* owner,
                            const DAM_WCHAR* name);
/* Is offered the texts that aren't SQL; DAM_NOT_AVAILABLE declines one. */
DAM_API int LFIP_native(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int mode, const char* command,
                        int64_t* rows);
DAM_API int LFIP_nativeW(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int mode, const DAM_WCHAR* command,
                         int64_t* rows);
/* Flags and results are those of X/Open XA. */
DAM_API int LFIP_xa(IP_HDBC ipHdbc, DAM_HSTMT hstmt, int operation, const DamXid* xid,
                    int32_t flags);
DAM_API int LFIP_init_scalar(IP_HDBC ipHdbc, XM_TREE tree, DAM_HSCALARLIST functions);
/* These replace the engine's own LF_TYPES and LF_INFO. The last one gives wide text, and returns
 * DAM_FAILURE for a buffer that is too small, DAM_NOT_AVAILABLE for an unknown number. */
DAM_API int LFIP_execute_system_table_lf_types(DAM_HSTMT hstmt, int type, int64_t* rows);
DAM_API const char* LFIP_map_system_table_lf_types(int16_t dataType);
DAM_API int LFIP_execute_system_table_lf_info(DAM_HSTMT hstmt, int type, int64_t* rows);
DAM_API int LFIP_get_system_table_lf_info(DAM_HDBC hdbc, int16_t number, void* buffer, int16_t size,
                                          int16_t* length);

/* ---- Running statements and transactions oneself -------------------------------------------- */

/* The layer below the host's function table (sqlengine.h describes the values and the order of the
 * calls). These return 0, -1 after an error, 100 for no more data, 101 at the end of a block. */
DAM_API int sqldrv_start_transaction(DAM_HDBC hdbc, int nested, const char* information);
DAM_API int sqldrv_commit(DAM_HDBC hdbc);
DAM_API int sqldrv_rollback(DAM_HDBC hdbc);
/* `information` is "(GUID,length,data)". */
DAM_API int sqldrv_prepare_to_commit(DAM_HDBC hdbc, const char* information, int* completed);
/* A text command: XA, TXN_GUID, STMT_MAXROWS, STMT_OPTIONS, SQL_AUTOCOMMIT, SQL_CURRENT_QUALIFIER
 * or SQL_TXN_ISOLATION, a blank, and its value, which but for XA stands in apostrophes. */
DAM_API int sqldrv_set_info(DAM_HDBC hdbc, DAM_HDRVSTMT statement, const char* command);
enum { SQLDRV_INFO_NEXT_RESULT_SET = 1, SQLDRV_INFO_OUTPUT_RESULT_SET, SQLDRV_INFO_TABLE_NAME };
/* An int32_t, or for the table's name a wide text of at most `size` units. */
DAM_API int sqldrv_get_info(DAM_HDBC hdbc, DAM_HDRVSTMT statement, int type, void* value, int size);

DAM_API int sqldrv_alloc_stmt(DAM_HDBC hdbc, DAM_HDRVSTMT* statement);
DAM_API int sqldrv_prepare_stmt(DAM_HDRVSTMT statement, const DAM_WCHAR* sql);
DAM_API DAM_HSTMT sqldrv_getQuery(DAM_HDRVSTMT statement);
DAM_API int sqldrv_get_numparams(DAM_HDRVSTMT statement, int* count);
DAM_API int sqldrv_get_paramspec(DAM_HDRVSTMT statement, int number, void* unused, int* type,
                                 int* nullable, int* length, int* precision, int* scale, int* kind,
                                 int* zero);
DAM_API int sqldrv_init_param(DAM_HDRVSTMT statement, int index, int indicator, const void* value,
                              int type, int length);
DAM_API int sqldrv_execute_stmt(DAM_HDRVSTMT statement, int* rows); /* one without a result */
DAM_API int sqldrv_declare_cursor(const char* name, DAM_HDRVSTMT statement);
DAM_API int sqldrv_open_cursor(DAM_HDRVSTMT statement, int* rows);
DAM_API int sqldrv_open_next_cursor(DAM_HDRVSTMT statement, int* rows);
DAM_API int sqldrv_open_output_cursor(DAM_HDRVSTMT statement, int* rows);
DAM_API int sqldrv_get_numcols(DAM_HDRVSTMT statement, int* count);
typedef struct SqlColumnSource {
  DAM_WCHAR baseName[129], table[129], qualifier[129], owner[129], unused[257], typeName[129];
} SqlColumnSource;
/* The name is a copy in `tree`. */
DAM_API int sqldrv_get_colspec(DAM_HDRVSTMT statement, int column, int* arraySize, int* type,
                               int* nullable, DAM_WCHAR** name, int* precision, int* length,
                               int* scale, int* digits, int* exponentRange, XM_TREE tree,
                               SqlColumnSource* source, int* resultFlags);
DAM_API int sqldrv_fetch_row(DAM_HDRVSTMT statement);
/* The value lasts until the next fetch, or if it is long and a tree is given, as long as that. */
DAM_API int sqldrv_get_colval(DAM_HDRVSTMT statement, int column, int requestedType, int* type,
                              int* indicator, const void** value, int* length, XM_TREE tree);
DAM_API int sqldrv_close_cursor(DAM_HDRVSTMT statement);
DAM_API int sqldrv_close_stmt(DAM_HDRVSTMT statement);
DAM_API int sqldrv_free_stmt(DAM_HDRVSTMT statement);
DAM_API int sqldrv_cancel(DAM_HDBC hdbc, DAM_HDRVSTMT statement); /* from any thread */

/* ---- Callbacks ----------------------------------------------------------------------------- */

/* Call these only from inside an entry point, on its thread. An output may be null unless it is
 * said to be required. Buffers for names hold DAM_NAME_SIZE characters, those for paths and user
 * data DAM_TEXT_SIZE; what is longer is cut, and always terminated. A "first" function restarts a
 * walk and a "next" function gives null or DAM_NO_DATA_FOUND at its end. Data that is handed out
 * belongs to the engine; unless more is said, it lasts until the entry point returns. */
enum { DAM_NAME_SIZE = 129, DAM_TEXT_SIZE = 255 };

DAM_HANDLE(SqlStmtNode, DAM_HQUERY);
DAM_HANDLE(SqlTableNode, DAM_HTABLE);
DAM_HANDLE(SqlIndexCol, DAM_HINDEX_COL);
DAM_HANDLE(SqlSetOfCondLists, DAM_HSET_OF_CONDLIST);
DAM_HANDLE(SqlCondList, DAM_HCONDLIST);
DAM_HANDLE(SqlCond, DAM_HCOND);
DAM_HANDLE(SqlLogicExp, DAM_HLOGEXP);
DAM_HANDLE(SqlValExp, DAM_HVALEXP);
DAM_HANDLE(SqlValNode, DAM_HVAL);
DAM_HANDLE(SqlScalarCall, DAM_HSCALAR_VALEXP);
DAM_HANDLE(SqlCase, DAM_HCASE_VALEXP);
DAM_HANDLE(SqlCaseWhen, DAM_HCASE_ELEM);
DAM_HANDLE(SqlRow, DAM_HROW);
DAM_HANDLE(SqlRowList, DAM_HROWSET);
DAM_HANDLE(SqlValueSet, DAM_HVALUESET);
DAM_HANDLE(ValueArray, DAM_HARRAY);
DAM_HANDLE(SqlNode, DAM_HLIST);
typedef DAM_HLIST DAM_HINDEX, DAM_HVALEXP_LIST, DAM_HCOL_LIST, DAM_HCASE_ELEM_LIST, DAM_HROW_LIST;

/* -- The statement */

/* A tree that goes when the statement is freed or prepared anew. */
DAM_API XM_TREE dam_getMemTree(DAM_HSTMT hstmt);
DAM_API DAM_HQUERY dam_getQuery(DAM_HSTMT hstmt);
/* A place for the provider's own handle, null at first. It outlasts an execution. */
DAM_API void dam_setIP_hstmt(DAM_HSTMT hstmt, void* ip_hstmt);
DAM_API void* dam_getIP_hstmt(DAM_HSTMT hstmt);
/* Asks the provider's own LFIP_getInfo. `length` is required. */
DAM_API int dam_getIPInfo(DAM_HDBC hdbc, DAM_HSTMT hstmt, int item, void* buffer, int size,
                          int* length);

DAM_API int dam_getParamCount(DAM_HSTMT hstmt, int* count);
/* Markers count from 0; DAM_ERROR for one that isn't there. The length is XO_NULL_DATA, the size of
 * binary data, or XO_NTS. A long value comes piece by piece, with DAM_RESULT_PENDING before the
 * last. */
DAM_API int dam_get_param_val(DAM_HSTMT hstmt, int iParam, int* type, const void** data,
                              int* length);

/* The comments of the SQL text. Both widths share one walk. */
DAM_API const char* dam_getFirstComment(DAM_HSTMT hstmt);
DAM_API const char* dam_getNextComment(DAM_HSTMT hstmt);
DAM_API const DAM_WCHAR* dam_getFirstCommentW(DAM_HSTMT hstmt);
DAM_API const DAM_WCHAR* dam_getNextCommentW(DAM_HSTMT hstmt);

/* -- Information and options */

/* What dam_getInfo answers, with the type of the answer and the handle that it needs: S is hstmt,
 * and C is hdbc or, in its place, hstmt. */
enum {
  DAM_INFO_FETCH_BLOCK_SIZE = 0,      /* C int16_t */
  DAM_INFO_QUERY_TYPE = 1,            /* S int16_t */
  DAM_INFO_ESTIMATED_SUBQUERIES = 2,  /* S int32_t */
  DAM_INFO_GROUP_BY_COLUMNS = 3,      /* S int16_t: 0 unless the provider may group */
  DAM_INFO_ORDER_BY_COLUMNS = 4,      /* S int16_t: 0 unless it may order */
  DAM_INFO_CLIENT_ADDRESS = 5,        /* C text */
  DAM_INFO_CONFIGURATION_FILE = 6,    /* text */
  DAM_INFO_USER = 8,                  /* C text */
  DAM_INFO_SEARCH_CONDITION = 9,      /* S int16_t */
  DAM_INFO_NO_WAIT = 10,              /* S int16_t */
  DAM_INFO_SERVER_MODE = 11,          /* int16_t */
  DAM_INFO_TABLE_PROCESS_ORDER = 12,  /* S int16_t */
  DAM_INFO_IP_STMT_DATA = 13,         /* S void*: what dam_setInfo has stored */
  DAM_INFO_DISTINCT = 14,             /* S int16_t: 1 if it may remove duplicates */
  DAM_INFO_IP_HDBC = 15,              /* C void* */
  DAM_INFO_QUERY_STRING = 16,         /* S text; the length counts the terminator */
  DAM_INFO_DATABASE_NAME = 17,        /* C text */
  DAM_INFO_SCHEMA_PATH = 18,          /* C text */
  DAM_INFO_SET_FUNCTIONS = 19,        /* S int32_t: SQL_F_* bits */
  DAM_INFO_TXN_ID = 31,               /* C text */
  DAM_INFO_TXN_INFO = 32,             /* C text */
  DAM_INFO_RM_GUID = 33,              /* C text */
  DAM_INFO_DTC_GUID = 34,             /* C text */
  DAM_INFO_CONNECT_CONTEXT = 36,      /* C void* */
  DAM_INFO_NESTED_QUERY = 37,         /* S int16_t */
  DAM_INFO_TXN_TYPE = 38,             /* C int16_t: DAM_TXN_* */
  DAM_INFO_CONNECTION_MODEL = 39,     /* C int16_t */
  DAM_INFO_JOIN_TABLE_COUNT = 42,     /* S int16_t */
  DAM_INFO_QUERY_TIMEOUT = 43,        /* S int32_t */
  DAM_INFO_TXN_NESTING_LEVEL = 44,    /* C int16_t */
  DAM_INFO_TXN_ISO_LEVEL = 45,        /* C int32_t */
  DAM_INFO_QUERY_STRINGW = 57,        /* S wide text */
  DAM_INFO_HDBC = 60,                 /* S void* */
  DAM_INFO_XA_XID = 61,               /* C DamXid */
  DAM_INFO_BLOCK_JOIN = 62,           /* S int16_t */
  DAM_INFO_OUTER_TABLE_ROWCOUNT = 63, /* S int32_t */
  DAM_INFO_ODBC_VERSION = 64,         /* C int16_t */
  DAM_INFO_PASSTHROUGH_MODE = 65,     /* S int16_t */
  DAM_INFO_CANCEL_PENDING = 66,       /* S int16_t; C while tables are described */
  DAM_INFO_TOP_ROWS = 67,             /* S int32_t: where it may stop; 0: nowhere */
  DAM_INFO_IP_CLASS = 68,             /* C text */
  DAM_INFO_CLIENT_TYPE = 69,          /* C int16_t */
  DAM_INFO_CLIENT_APPLICATION = 70,   /* C text */
  DAM_INFO_SESSION_TOKEN = 71,        /* C text */
  DAM_INFO_UNICODE_INFO_OPTIONS = 72, /* C int16_t */
  DAM_INFO_CONNECTION_ALIVE = 73,     /* C int16_t */
  DAM_INFO_CLIENT_LANGUAGE = 74,      /* C text */
  DAM_INFO_SERVICE_IP_PATH = 75,      /* C text */
  /* S int16_t: 1 if the table's first column is in use only for COUNT(*). Any value will do. */
  DAM_INFO_FIRST_COLUMN_UNREAD = 1000,
  /* C int32_t: the number of the prepare for which tables are described; 0 if there is none. */
  DAM_INFO_PREPARATION = 1001,
  /* For dam_setInfo: the string functions of the whole process, to be replaced at start-up. */
  DAM_INFO_STRCMP = 20,
  DAM_INFO_STRNCMP = 21,
  DAM_INFO_STRICMP = 22,
  DAM_INFO_STRNICMP = 23,
  DAM_INFO_MEMCMP = 24,
  DAM_INFO_ISLOWER = 25,
  DAM_INFO_ISUPPER = 26,
  DAM_INFO_STRLWR = 27,
  DAM_INFO_STRUPR = 28,
  DAM_INFO_TOLOWER = 29,
  DAM_INFO_TOUPPER = 30,
  DAM_INFO_WSTRCMP = 46,
  DAM_INFO_WSTRNCMP = 47,
  DAM_INFO_WSTRICMP = 48,
  DAM_INFO_WSTRNICMP = 49,
  DAM_INFO_WMEMCMP = 50,
  DAM_INFO_ISWLOWER = 51,
  DAM_INFO_ISWUPPER = 52,
  DAM_INFO_WSTRLWR = 53,
  DAM_INFO_WSTRUPR = 54,
  DAM_INFO_TOWLOWER = 55,
  DAM_INFO_TOWUPPER = 56
};
enum { DAM_TXN_AUTOCOMMIT = 1, DAM_TXN_MANUAL = 2, DAM_TXN_DISTRIBUTED = 3, DAM_TXN_XA = 4 };
/* `size` counts the characters of a text's buffer. A text that doesn't fit is DAM_FAILURE. */
DAM_API int dam_getInfo(DAM_HDBC hdbc, DAM_HSTMT hstmt, int iInfoType, void* buffer, int size,
                        int* length);
DAM_API int dam_setInfo(DAM_HDBC hdbc, DAM_HSTMT hstmt, int iInfoType, void* value);

enum { DAM_CONN_OPTION = 1, DAM_STMT_OPTION = 2, DAM_CONDLIST_OPTION = 3 };
enum {
  DAM_CONN_OPTION_BLANKS_IN_STRINGS = 1,
  DAM_CONN_OPTION_INDEX_OPTIMIZATION = 2,
  DAM_CONN_OPTION_CASE_IN_STRINGS = 3,
  DAM_CONN_OPTION_NEGATIVE_ZERO_RESULT = 4,
  DAM_CONN_OPTION_POST_PROCESSING = 5,
  DAM_CONN_OPTION_CASE_IN_LIKE = 6,
  DAM_CONN_OPTION_JOINORDER_USING_SEARCHCONDITION = 7,
  DAM_CONN_OPTION_JOINORDER_USING_FKEY = 8,
  DAM_CONN_OPTION_JOINORDER_VERIFY_INDEX_ON_JOIN_CONDITION = 9,
  DAM_CONN_OPTION_NUMERIC_RESULT = 10,
  DAM_CONN_OPTION_JOINORDER_USING_STARJOIN = 11
};
/* DAM_PROCESSING_OFF tells the engine that the provider groups, orders, removes duplicates or
 * applies conditions itself. That counts only for steps that dam_getInfo offers, and for conditions
 * that were handed out exactly. The two other options are switched on. */
enum {
  DAM_STMT_OPTION_GROUP_BY = 1,
  DAM_STMT_OPTION_ORDER_BY = 2,
  DAM_STMT_OPTION_DISTINCT = 3,
  DAM_STMT_OPTION_TABLE_ROWSET = 4, /* DAM_NOT_AVAILABLE where it isn't possible */
  DAM_STMT_OPTION_SUBQUERY_CONDLISTS = 5,
  DAM_STMT_OPTION_PASSTHROUGH_QUERY = 6
};
enum { DAM_CONDLIST_OPTION_EVALUATION = 1 };
enum { DAM_PROCESSING_OFF = 0, DAM_PROCESSING_ON = 1 };
enum { DAM_BIS_IGNORE_NONE = 0, DAM_BIS_IGNORE_TRAILING = 1 };
enum { DAM_INDEX_IGNORE_NONE = 0, DAM_INDEX_IGNORE_ALL = 1 };
enum { DAM_CIS_IGNORE_NONE = 0, DAM_CIS_IGNORE_ALL = 1 };
enum { DAM_CIL_IGNORE_NONE = 0, DAM_CIL_IGNORE_ALL = 1 };
enum { DAM_NZR_CONVERT_NONE = 0, DAM_NZR_CONVERT_ALL = 1 };
enum { DAM_NR_ROUND_NONE = 0, DAM_NR_ROUND_ALL = 1 };
/* `object` is a DAM_HDBC, a DAM_HSTMT or a DAM_HCONDLIST, as the option's type says. */
DAM_API int dam_setOption(int iOptionType, void* object, int iOption, int lOptionValue);

/* -- Tables, views and procedures. Their names, and those of columns, are spelled as the provider
 * has described them, whatever the statement says. */

DAM_API void dam_describeTable(DAM_HSTMT hstmt, char* qualifier, char* owner, char* name,
                               char* path, char* userData);
DAM_API void dam_describeTableW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* owner,
                                DAM_WCHAR* name, DAM_WCHAR* path, DAM_WCHAR* userData);
DAM_API void dam_describeTableCorrelationName(DAM_HSTMT hstmt, char* name);
DAM_API void dam_describeTableCorrelationNameW(DAM_HSTMT hstmt, DAM_WCHAR* name);
/* Another table of the join: DAM_NOT_AVAILABLE if none has that place. Outside a join the first
 * pair fails, and the second knows the statement's own table. */
DAM_API int dam_describeJoinTable(DAM_HSTMT hstmt, int iTableProcessOrder, char* qualifier,
                                  char* owner, char* name, char* path, char* userData);
DAM_API int dam_describeJoinTableW(DAM_HSTMT hstmt, int iTableProcessOrder, DAM_WCHAR* qualifier,
                                   DAM_WCHAR* owner, DAM_WCHAR* name, DAM_WCHAR* path,
                                   DAM_WCHAR* userData);
DAM_API int dam_describeTableByProcessOrder(DAM_HSTMT hstmt, int iTableProcessOrder, int* number,
                                            char* qualifier, char* owner, char* name, char* path,
                                            char* userData);
DAM_API int dam_describeTableByProcessOrderW(DAM_HSTMT hstmt, int iTableProcessOrder, int* number,
                                             DAM_WCHAR* qualifier, DAM_WCHAR* owner,
                                             DAM_WCHAR* name, DAM_WCHAR* path, DAM_WCHAR* userData);
DAM_API void dam_describeView(DAM_HSTMT hstmt, char* qualifier, char* owner, char* name);
DAM_API void dam_describeViewW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* owner,
                               DAM_WCHAR* name);
DAM_API DAM_HQUERY dam_getViewQuery(DAM_HSTMT hstmt);
DAM_API void dam_describeProcedure(DAM_HSTMT hstmt, char* qualifier, char* owner, char* name,
                                   char* userData);
DAM_API void dam_describeProcedureW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* owner,
                                    DAM_WCHAR* name, DAM_WCHAR* userData);
/* The views that the engine keeps for the connection. */
DAM_API int dam_getFirstView(DAM_HDBC hdbc, char* qualifier, char* owner, char* name);
DAM_API int dam_getNextView(DAM_HDBC hdbc, char* qualifier, char* owner, char* name);

/* -- Columns, of the statement's table or procedure */

/* How the statement uses a column, and the filters made of that. */
enum {
  DAM_COL_ALL = 0,
  DAM_COL_IN_RESULT = 1,
  DAM_COL_IN_CONDITION = 2,
  DAM_COL_IN_PROC_RESULT = 4, /* dropped from a procedure's result; what is left is IN_RESULT */
  DAM_COL_IN_PROC_OUTPUT = 8,
  DAM_COL_IN_UPDATE_SET = 16,
  DAM_COL_IN_USE = 19,        /* a row needs a value for each of these */
  DAM_COL_IN_RESULT_ONLY = 99 /* for dam_getFirstCol only */
};
DAM_API int dam_getColCount(DAM_HSTMT hstmt, int iColType, int* count);
DAM_API DAM_HCOL dam_getFirstCol(DAM_HSTMT hstmt, int iColType);
DAM_API DAM_HCOL dam_getNextCol(DAM_HSTMT hstmt);
DAM_API DAM_HCOL dam_getCol(DAM_HSTMT hstmt, const char* name);
DAM_API DAM_HCOL dam_getColW(DAM_HSTMT hstmt, const DAM_WCHAR* name);
DAM_API DAM_HCOL dam_getColByNum(DAM_HSTMT hstmt, int iColNum);
DAM_API DAM_HCOL dam_getColByNameAndType(DAM_HSTMT hstmt, const char* name, int iColType);
DAM_API DAM_HCOL dam_getColByNameAndTypeW(DAM_HSTMT hstmt, const DAM_WCHAR* name, int iColType);
/* One column may have several handles; this is 1 if the two mean the same. */
DAM_API int dam_compareCol(DAM_HCOL hcol1, DAM_HCOL hcol2);
DAM_API int dam_setIP_hcol(DAM_HSTMT hstmt, DAM_HCOL hcol, void* ip_hcol);
DAM_API void* dam_getIP_hcol(DAM_HSTMT hstmt, DAM_HCOL hcol);

typedef struct DamTypeInfo {
  int32_t type;
  const DAM_WCHAR* name;
  int32_t length, precision, radix, scale, nullable;
} DamTypeInfo;
DAM_API void dam_describeCol(DAM_HCOL hcol, int* number, char* name, int* type, int* usage);
DAM_API void dam_describeColW(DAM_HCOL hcol, int* number, DAM_WCHAR* name, int* type, int* usage);
DAM_API void dam_describeColDetail(DAM_HCOL hcol, const DamTypeInfo** type, int* pseudoColumn,
                                   int* columnType, char* userData);
/* 1 and its name if the column stands for a function that was registered to be mapped as one. */
DAM_API int dam_describeColScalar(DAM_HCOL hcol, char* functionName);
enum {
  DAM_COL_OPTION_CASE_IN_STRINGS = 1,
  DAM_COL_OPTION_BLANKS_IN_STRINGS = 2,
  DAM_COL_OPTION_CASE_IN_LIKE = 3
};
/* 1 if comparisons on the column ignore that. */
DAM_API int dam_getColOption(DAM_HDBC hdbc, DAM_HCOL hcol, int option, int* value);

enum { SQL_ORDER_ASC = 1, SQL_ORDER_DESC = 2 };
DAM_API int dam_getOrderByCol(DAM_HSTMT hstmt, int iOrderByColNum, int* number, char* name,
                              int* sortOrder);
DAM_API int dam_getOrderByColW(DAM_HSTMT hstmt, int iOrderByColNum, int* number, DAM_WCHAR* name,
                               int* sortOrder);
DAM_API int dam_getGroupByCol(DAM_HSTMT hstmt, int iGroupByColNum, int* number, char* name);
DAM_API int dam_getGroupByColW(DAM_HSTMT hstmt, int iGroupByColNum, int* number, DAM_WCHAR* name);
/* These only set `type` to null. */
DAM_API void dam_describeResCol(DAM_HSTMT hstmt, int iResColNum, char* name,
                                const DamTypeInfo** type);
DAM_API void dam_describeResColW(DAM_HSTMT hstmt, int iResColNum, DAM_WCHAR* name,
                                 const DamTypeInfo** type);
/* With IP_INFO_SUPPORT_VALUE_FOR_RESULT_ALIAS: the first or next select item that is this column.
 */
DAM_API int dam_describeColResAlias(DAM_HSTMT hstmt, DAM_HCOL hcol, int bFirst, char* alias,
                                    DAM_HCOL* hcolAlias);

/* -- Indexes */

/* The index on the column of the search list; null without such a list. */
DAM_API int dam_getSearchIndex(DAM_HSTMT hstmt, DAM_HINDEX* hindex);
DAM_API DAM_HINDEX_COL dam_getFirstIndexCol(DAM_HINDEX hindex);
DAM_API DAM_HINDEX_COL dam_getNextIndexCol(DAM_HINDEX hindex);
DAM_API int dam_describeIndex(DAM_HINDEX hindex, char* qualifier, char* name, int* type,
                              int* nonUnique, int* columnCount);
DAM_API int dam_describeIndexW(DAM_HINDEX hindex, DAM_WCHAR* qualifier, DAM_WCHAR* name, int* type,
                               int* nonUnique, int* columnCount);
DAM_API int dam_describeIndexCol(DAM_HINDEX_COL hindex_col, int* sequence, char* name,
                                 int* collation);
DAM_API int dam_describeIndexColW(DAM_HINDEX_COL hindex_col, int* sequence, DAM_WCHAR* name,
                                  int* collation);

/* -- Conditions. Whatever is handed out admits every row that qualifies, and may admit more: the
 * row test decides. Null means no restriction. Sets and lists last until the provider has given
 * its last row for this call, so through DAM_FETCH. */

/* An INTERSECT set is an AND of OR lists, a UNION set an OR of AND lists. A provider gets the
 * second kind if it supports IP_TABLE_SUPPORT_UNION_CONDLIST, else the first. */
enum { SQL_SET_INTERSECT = 1, SQL_SET_UNION = 2 };
enum { SQL_CONDLIST_AND = 1, SQL_CONDLIST_OR = 2 };
enum {
  SQL_OP_EQUAL = 0x1,
  SQL_OP_SMALLER = 0x2,
  SQL_OP_GREATER = 0x4,
  SQL_OP_LIKE = 0x8,
  SQL_OP_ISNULL = 0x10,
  SQL_OP_NOT = 0x20,
  /* Only damex_describeCond reports the following. */
  SQL_OP_BETWEEN = 0x40,
  SQL_OP_IN = 0x80,
  SQL_OP_OPEN_LEFT = 0x100,
  SQL_OP_OPEN_RIGHT = 0x200,
  SQL_OP_ALL = 0x400,
  SQL_OP_SOME = 0x800,
  SQL_OP_ANY = 0x1000,
  SQL_OP_EXISTS = 0x2000,
  SQL_OP_UNIQUE = 0x4000
};

/* The alternatives on the search column. They are not part of the sets. */
DAM_API DAM_HCONDLIST dam_getSearchList(DAM_HSTMT hstmt);
/* Alternatives on one column. */
DAM_API DAM_HCONDLIST dam_getRestrictionList(DAM_HSTMT hstmt, DAM_HCOL hcol);
/* The conditions on one column, or on all if `hcol` is null. A partial set has weakened lists; the
 * first function gives null in its place. */
DAM_API DAM_HSET_OF_CONDLIST dam_getSetOfConditionLists(DAM_HSTMT hstmt, int iType, DAM_HCOL hcol);
DAM_API DAM_HSET_OF_CONDLIST dam_getSetOfConditionListsEx(DAM_HSTMT hstmt, int iType, DAM_HCOL hcol,
                                                          int* pbPartialLists);
/* Also the conditions that only damex_describeCond can describe. */
DAM_API DAM_HSET_OF_CONDLIST damex_getSetOfConditionLists(DAM_HSTMT hstmt, int iType);
/* The best index and a UNION set on its columns, or null twice. */
DAM_API int dam_getOptimalIndexAndConditions(DAM_HSTMT hstmt, DAM_HINDEX* phindex,
                                             DAM_HSET_OF_CONDLIST* phset_of_condlist);
DAM_API int dam_freeSetOfConditionList(DAM_HSET_OF_CONDLIST hset_of_condlist);

DAM_API DAM_HCONDLIST dam_getFirstCondList(DAM_HSET_OF_CONDLIST hset_of_condlist);
DAM_API DAM_HCONDLIST dam_getNextCondList(DAM_HSET_OF_CONDLIST hset_of_condlist);
/* IN comes as one equality for each value. */
DAM_API DAM_HCOND dam_getFirstCond(DAM_HSTMT hstmt, DAM_HCONDLIST hlist);
DAM_API DAM_HCOND dam_getNextCond(DAM_HSTMT hstmt, DAM_HCONDLIST hlist);
DAM_API DAM_HCOL dam_getColInCond(DAM_HCOND hcond);
/* A condition has up to two parts, each an operator and a value in the column's type, with null
 * data for NULL. The second is the upper bound of BETWEEN, or LIKE's escape as SQL_CHAR without an
 * operator. NOT BETWEEN has SQL_OP_NOT in both, of which one must hold. The first function requires
 * the outputs of the parts that the condition has, an escape aside; the second requires all. */
DAM_API int dam_describeCond(DAM_HCOND hcond, int* piType, const void** ppLeftData,
                             int* piLeftXoType, int* piRightType, const void** ppRightData,
                             int* piRightXoType);
DAM_API int dam_describeCondEx(DAM_HSTMT hstmt, DAM_HCOND hcond, int iCondPart, int* piType,
                               const void** ppData, int* piXoType, int* plValLen, DAM_HVAL* phVal);

/* These answer DAM_TRUE, DAM_FALSE or DAM_ERROR. A row needs its DAM_COL_IN_CONDITION values. */
DAM_API int dam_isTargetRow(DAM_HSTMT hstmt, DAM_HROW hrow);
DAM_API int dam_isTargetRowForConditionList(DAM_HSTMT hstmt, DAM_HROW hrow,
                                            DAM_HCONDLIST hCondList);
DAM_API int dam_evaluateColCond(DAM_HSTMT hstmt, DAM_HCOND hcond, int type, const void* data,
                                int length);

/* 0 if the text matches, whatever its case and trailing blanks. The escape is the backslash. */
DAM_API int dam_strlikecmp(const char* pattern, const char* text);
DAM_API int dam_strlikecmpW(const DAM_WCHAR* pattern, const DAM_WCHAR* text);

/* -- Rows. A row is the provider's until it is added or freed. Values are copied and converted to
 * their column's type; a long value may come in several calls. A column that the statement doesn't
 * use takes anything and keeps nothing. */

DAM_API DAM_HROW dam_allocRow(DAM_HSTMT hstmt);
DAM_API DAM_HROW dam_copyRow(DAM_HSTMT hstmt, DAM_HROW hrow);
DAM_API int dam_freeRow(DAM_HROW hrow);
DAM_API int dam_addValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcol, int type,
                            const void* data, int length);
DAM_API int dam_addColAliasValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcolAlias, int type,
                                    const void* data, int length);
/* For distributed connections; it fails on any other. */
DAM_API int dam_addResValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, int resultColumn, int type,
                               const void* data, int length);
/* Wide text as SQL_CHAR, through the function that the flags choose. With `passThrough` and
 * `resultColumn`, `hcol` is the number of a result column. */
DAM_API int dam_addCharValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcol, int type,
                                const DAM_WCHAR* data, int length, int alias, int passThrough,
                                int resultColumn);
/* DAM_ABORT_OPERATION: stop, and fail the entry point; the reason is recorded. Free the row only
 * after DAM_FAILURE. */
DAM_API int dam_addRowToTable(DAM_HSTMT hstmt, DAM_HROW hrow);
/* A procedure's output parameters. */
DAM_API DAM_HROW dam_allocOutputRow(DAM_HSTMT hstmt);
DAM_API int dam_addOutputRow(DAM_HSTMT hstmt, DAM_HROW hrow);

/* The rows of a pass-through query, which need only the values of the result columns. */
DAM_API DAM_HROW damex_allocRow(DAM_HSTMT hstmt);
DAM_API int damex_freeRow(DAM_HROW hrow);
DAM_API int damex_addResValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, int resultColumn, int type,
                                 const void* data, int length);
DAM_API int damex_addColValToRow(DAM_HSTMT hstmt, DAM_HROW hrow, DAM_HCOL hcol, int type,
                                 const void* data, int length);
DAM_API int damex_addRowToTable(DAM_HSTMT hstmt, DAM_HROW hrow);

/* Fill an array, then store its handle as data of the type XO_TYPE_ARRAY. It lasts until the entry
 * point returns, and ends at the element stored last. A capacity below 1 means the column's. Blocks
 * are of integers or floating-point numbers. */
DAM_API DAM_HARRAY dam_allocArray(DAM_HSTMT hstmt, DAM_HCOL hcol, int capacity);
DAM_API int dam_addValToArray(DAM_HSTMT hstmt, DAM_HARRAY hArray, DAM_HCOL hcol, int element,
                              int type, const void* data, int length);
DAM_API int dam_addBlockValuesToArray(DAM_HSTMT hstmt, DAM_HARRAY hArray, DAM_HCOL hcol, int count,
                                      int firstElement, int type, const void* block, int length);
DAM_API DAM_HARRAY damex_allocArray(DAM_HSTMT hstmt, int capacity);
DAM_API int damex_addResValToArray(DAM_HSTMT hstmt, DAM_HARRAY hArray, int resultColumn,
                                   int element, int type, const void* data, int length);
DAM_API int damex_addBlockResValuesToArray(DAM_HSTMT hstmt, DAM_HARRAY hArray, int resultColumn,
                                           int count, int firstElement, int type, const void* block,
                                           int length);

/* -- Joins */

enum {
  SQL_JOIN_INNER = 1,
  SQL_JOIN_LEFT_OUTER = 2,
  SQL_JOIN_RIGHT_OUTER = 3,
  SQL_JOIN_FULL_OUTER = 4,
  SQL_JOIN_NONE = 5
};
/* The next table's statement, if the provider may join it itself: it then gathers that table's rows
 * for each of its own in a row set, and attaches the set, which is the engine's from then on. */
DAM_API DAM_HSTMT dam_getNextJoinStmt(DAM_HSTMT hstmt);
DAM_API DAM_HROWSET dam_allocRowSet(DAM_HSTMT hstmt);
DAM_API int dam_addRowToRowSet(DAM_HROWSET hrowset, DAM_HROW hrow);
DAM_API int dam_addJoinRowSet(DAM_HROWSET hrowset, DAM_HROW hrow);
DAM_API int dam_freeRowSet(DAM_HROWSET hrowset);
DAM_API DAM_HSTMT dam_getTableStmt(DAM_HSTMT hstmt, int iTableNum);
/* A table's own conditions and those that join it, for the damex_ functions. */
DAM_API int dam_getTableSearchExp(DAM_HSTMT hstmt, int iTableProcessOrder, DAM_HLOGEXP* phSearchExp,
                                  int* piJoinType, DAM_HLOGEXP* phJoinExp, int* pbPartialExp);
/* A condition between a column of this table and one of an earlier table, whose values the first
 * one's type holds exactly; DAM_NOT_AVAILABLE without one. */
DAM_API int dam_describeJoinCond(DAM_HSTMT hstmt, int* piColNum, int* piOpType,
                                 int* piOuterTableProcessOrder, int* piOuterColNum);
/* A value of the outer row, handed out as by dam_getValueToSet. */
DAM_API int dam_getJoinColValue(DAM_HSTMT hstmt, DAM_HCOL hcol, int iXoType, const void** data,
                                int* length);

/* -- The values of INSERT, UPDATE and CALL, none longer than its column. These rows are lists of
 * pairs of a column and a value. They are the engine's, and are not for the functions on rows
 * above. */

DAM_API DAM_HROW dam_getFirstInsertRow(DAM_HSTMT hstmt);
DAM_API DAM_HROW dam_getNextInsertRow(DAM_HSTMT hstmt);
/* The new values for `hrow`, which holds the old ones. They last until the next call. */
DAM_API DAM_HROW dam_getUpdateRow(DAM_HSTMT hstmt, DAM_HROW hrow);
/* The assignments as they were written, for damex_getFirstUpdateSet. */
DAM_API DAM_HROW dam_getUpdateRowAsExp(DAM_HSTMT hstmt);
DAM_API DAM_HROW dam_getInputRow(DAM_HSTMT hstmt);
/* A pair lasts until the next walk begins. */
DAM_API DAM_HVALUESET dam_getFirstValueSet(DAM_HSTMT hstmt, DAM_HROW hrow);
DAM_API DAM_HVALUESET dam_getNextValueSet(DAM_HSTMT hstmt);
DAM_API DAM_HCOL dam_getColToSet(DAM_HVALUESET hValueSet);
/* The value in the type asked for. The length is XO_NULL_DATA, XO_NTS for text and decimals, or the
 * size. A value that is held in pieces can be had only as a binary type, piece by piece, with
 * DAM_RESULT_PENDING before the last. Both outputs are required. */
DAM_API int dam_getValueToSet(DAM_HVALUESET hValueSet, int type, const void** data, int* length);

/* -- Scalar functions. Register them in LFIP_init_scalar. One returns a value made in `tree`, or
 * null after dam_addError. An argument count of -n means at most n. */

typedef DAM_HVAL (*DAM_SCALAR_FUNCTION)(DAM_HSTMT hstmt, XM_TREE tree, DAM_HVALEXP_LIST arguments);
DAM_API int dam_add_scalar(XM_TREE tree, DAM_HSCALARLIST functions, const char* name,
                           int iConstantFunc, int iResXoType, int iNumInputParams,
                           DAM_SCALAR_FUNCTION function);
DAM_API int dam_add_scalarEx(XM_TREE tree, DAM_HSCALARLIST functions, const char* name,
                             int iMapAsColumn, int iConstantFunc, int iResXoType, int iLength,
                             int iPrecision, int iScale, int iNumInputParams,
                             DAM_SCALAR_FUNCTION function);
DAM_API int dam_describeScalar(DAM_HVALEXP_LIST hValExpList, char* name, int* argumentCount);
DAM_API int dam_describeScalarEx(DAM_HVALEXP_LIST hValExpList, char* name, int* argumentCount,
                                 int* type, int* length, int* precision, int* scale);
DAM_API DAM_HVALEXP dam_getFirstValExp(DAM_HVALEXP_LIST hValExpList);
DAM_API DAM_HVALEXP dam_getNextValExp(DAM_HVALEXP_LIST hValExpList);
/* An argument, handed out as by dam_getValueToSet. It lies in `tree`; the second function gives a
 * handle with which dam_freeVal takes it out again. */
DAM_API int dam_getValueOfExp(XM_TREE tree, DAM_HVALEXP_LIST hValExpList, DAM_HVALEXP hValExp,
                              int type, const void** data, int* length);
DAM_API int dam_getValueOfExpEx(XM_TREE tree, DAM_HVALEXP_LIST hValExpList, DAM_HVALEXP hValExp,
                                int type, const void** data, int* length, DAM_HVAL* hval);
/* 0 if it can't be computed. */
DAM_API int dam_getValueTypeOfExp(XM_TREE tree, DAM_HVALEXP_LIST hValExpList, DAM_HVALEXP hValExp);
DAM_API DAM_HVAL dam_createVal(XM_TREE tree, int type, const void* data, int length);
/* Harmless for any value. */
DAM_API void dam_freeVal(DAM_HVAL hval);
/* Counts, from 1, the calls that have come in a row with this name. */
DAM_API int dam_get_cur_ordinal(DAM_HSTMT hstmt, const DAM_WCHAR* name);

/* -- Users, roles and privileges, in LFIP_dcl. DAM_NO_DATA_FOUND: the statement has no such part.
 */

/* A privilege is one on objects if the statement names any, else one on the system. */
enum {
  DAM_PRIVILEGE_ROLE = 0, /* the role that is named */
  DAM_OBJECT_PRIVILEGE_ALTER = 1,
  DAM_OBJECT_PRIVILEGE_DELETE = 2,
  DAM_OBJECT_PRIVILEGE_EXECUTE = 3,
  DAM_OBJECT_PRIVILEGE_INDEX = 4,
  DAM_OBJECT_PRIVILEGE_INSERT = 5,
  DAM_OBJECT_PRIVILEGE_SELECT = 6,
  DAM_OBJECT_PRIVILEGE_UPDATE = 7,
  DAM_OBJECT_PRIVILEGE_ALL = 255,
  DAM_SYSTEM_PRIVILEGE_CREATE_ANY_INDEX = 1,
  DAM_SYSTEM_PRIVILEGE_ALTER_ANY_INDEX = 2,
  DAM_SYSTEM_PRIVILEGE_DROP_ANY_INDEX = 3,
  DAM_SYSTEM_PRIVILEGE_GRANT_ANY_PRIVILEGE = 4,
  DAM_SYSTEM_PRIVILEGE_CREATE_PROCEDURE = 5,
  DAM_SYSTEM_PRIVILEGE_CREATE_ANY_PROCEDURE = 6,
  DAM_SYSTEM_PRIVILEGE_DROP_ANY_PROCEDURE = 7,
  DAM_SYSTEM_PRIVILEGE_EXECUTE_ANY_PROCEDURE = 8,
  DAM_SYSTEM_PRIVILEGE_GRANT_ANY_ROLE = 9,
  DAM_SYSTEM_PRIVILEGE_CREATE_TABLE = 10,
  DAM_SYSTEM_PRIVILEGE_CREATE_ANY_TABLE = 11,
  DAM_SYSTEM_PRIVILEGE_ALTER_ANY_TABLE = 12,
  DAM_SYSTEM_PRIVILEGE_DROP_ANY_TABLE = 13,
  DAM_SYSTEM_PRIVILEGE_SELECT_ANY_TABLE = 14,
  DAM_SYSTEM_PRIVILEGE_INSERT_ANY_TABLE = 15,
  DAM_SYSTEM_PRIVILEGE_UPDATE_ANY_TABLE = 16,
  DAM_SYSTEM_PRIVILEGE_DELETE_ANY_TABLE = 17,
  DAM_SYSTEM_PRIVILEGE_CREATE_VIEW = 18,
  DAM_SYSTEM_PRIVILEGE_CREATE_ANY_VIEW = 19,
  DAM_SYSTEM_PRIVILEGE_DROP_ANY_VIEW = 20,
  DAM_SYSTEM_PRIVILEGE_CREATE_USER = 21,
  DAM_SYSTEM_PRIVILEGE_CREATE_ANY_USER = 22,
  DAM_SYSTEM_PRIVILEGE_DROP_ANY_USER = 23,
  DAM_SYSTEM_PRIVILEGE_CREATE_ROLE = 24,
  DAM_SYSTEM_PRIVILEGE_CREATE_ANY_ROLE = 25,
  DAM_SYSTEM_PRIVILEGE_DROP_ANY_ROLE = 26
};
DAM_API int dam_getUser(DAM_HSTMT hstmt, char* qualifier, char* name, char* password,
                        char* userData);
DAM_API int dam_getUserW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* name,
                         DAM_WCHAR* password, DAM_WCHAR* userData);
DAM_API int dam_getRole(DAM_HSTMT hstmt, char* qualifier, char* name);
DAM_API int dam_getRoleW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* name);
DAM_API int dam_getFirstPrivilege(DAM_HSTMT hstmt, int* code, char* qualifier, char* name);
DAM_API int dam_getFirstPrivilegeW(DAM_HSTMT hstmt, int* code, DAM_WCHAR* qualifier,
                                   DAM_WCHAR* name);
DAM_API int dam_getNextPrivilege(DAM_HSTMT hstmt, int* code, char* qualifier, char* name);
DAM_API int dam_getNextPrivilegeW(DAM_HSTMT hstmt, int* code, DAM_WCHAR* qualifier,
                                  DAM_WCHAR* name);
DAM_API int dam_getFirstGrantee(DAM_HSTMT hstmt, char* qualifier, char* name);
DAM_API int dam_getFirstGranteeW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* name);
DAM_API int dam_getNextGrantee(DAM_HSTMT hstmt, char* qualifier, char* name);
DAM_API int dam_getNextGranteeW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* name);
DAM_API int dam_getFirstGrantedObject(DAM_HSTMT hstmt, char* qualifier, char* owner, char* name);
DAM_API int dam_getFirstGrantedObjectW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* owner,
                                       DAM_WCHAR* name);
DAM_API int dam_getNextGrantedObject(DAM_HSTMT hstmt, char* qualifier, char* owner, char* name);
DAM_API int dam_getNextGrantedObjectW(DAM_HSTMT hstmt, DAM_WCHAR* qualifier, DAM_WCHAR* owner,
                                      DAM_WCHAR* name);

/* -- The query tree, for providers that run whole queries. A clause that isn't there is null. */

enum { SQL_SELECT_ALL = 1, SQL_SELECT_DISTINCT = 2 };
enum { SQL_EXP_COND = 1, SQL_EXP_AND = 2, SQL_EXP_OR = 3, SQL_EXP_NOT = 4 };
enum {
  SQL_VAL_EXP_VAL = 1,
  SQL_VAL_EXP_ADD = 2,
  SQL_VAL_EXP_SUBTRACT = 3,
  SQL_VAL_EXP_MULTIPLY = 4,
  SQL_VAL_EXP_DIVIDE = 5,
  SQL_VAL_EXP_SCALAR = 6,
  SQL_VAL_EXP_CASE = 7
};
enum {
  SQL_F_COUNT_ALL = 0x1,
  SQL_F_COUNT = 0x2,
  SQL_F_AVG = 0x4,
  SQL_F_MAX = 0x8,
  SQL_F_MIN = 0x10,
  SQL_F_SUM = 0x20,
  SQL_F_DISTINCT = 0x1000
};
enum {
  SQL_VAL_NULL = 1,
  SQL_VAL_PARAMETER = 2,
  SQL_VAL_QUERY = 3,
  SQL_VAL_COL = 4,
  SQL_VAL_LITERAL = 5,
  SQL_VAL_DATA_CHAIN = 7,
  SQL_VAL_INTERVAL = 8,
  SQL_VAL_ARRAY = 9
};

/* The whole statement, whichever of its tables `hstmt` is. */
DAM_API DAM_HQUERY damex_getQuery(DAM_HSTMT hstmt);
DAM_API DAM_HQUERY damex_getParentQuery(DAM_HQUERY hquery);
DAM_API int damex_getQueryType(DAM_HQUERY hquery);
/* 0 on a connection that isn't distributed. */
DAM_API int damex_isDQPViewTranslateMode(DAM_HSTMT hstmt);
DAM_API int damex_describeSelectQuery(DAM_HQUERY hquery, int* quantifier,
                                      DAM_HVALEXP_LIST* selectList, DAM_HLOGEXP* where,
                                      DAM_HVALEXP_LIST* groupBy, DAM_HLOGEXP* having,
                                      DAM_HVALEXP_LIST* orderBy);
/* -1 rows without TOP. */
DAM_API int damex_describeSelectTopClause(DAM_HQUERY hquery, int* rows, int* percent);
DAM_API int damex_describeUnionQuery(DAM_HQUERY hquery, int* all, DAM_HQUERY* next);
DAM_API int damex_describeInsertQuery(DAM_HQUERY hquery, DAM_HTABLE* table, DAM_HCOL_LIST* columns,
                                      DAM_HROW_LIST* rows, DAM_HQUERY* source);
DAM_API int damex_describeUpdateQuery(DAM_HQUERY hquery, DAM_HTABLE* table, DAM_HROW* assignments,
                                      DAM_HLOGEXP* where);
DAM_API int damex_describeDeleteQuery(DAM_HQUERY hquery, DAM_HTABLE* table, DAM_HLOGEXP* where);
/* The list of an IN is a query of the type DAM_TABLE. The walks give its values, or those of the
 * first column of a subquery that isn't correlated; they last until the next walk begins. */
DAM_API int damex_describeTableQuery(DAM_HQUERY hquery, DAM_HROW_LIST* rows);
DAM_API DAM_HVAL damex_getFirstTableQueryVal(DAM_HQUERY hquery);
DAM_API DAM_HVAL damex_getNextTableQueryVal(DAM_HQUERY hquery);
DAM_API int dam_getQueryFirstResultValue(DAM_HQUERY hquery, int* type, const void** data,
                                         int* length);
DAM_API int dam_getQueryNextResultValue(DAM_HQUERY hquery, int* type, const void** data,
                                        int* length);

DAM_API DAM_HTABLE damex_getTable(DAM_HSTMT hstmt, const char* name);
DAM_API DAM_HTABLE damex_getTableW(DAM_HSTMT hstmt, const DAM_WCHAR* name);
DAM_API DAM_HTABLE damex_getTableByNum(DAM_HQUERY hquery, int iTableNum);
DAM_API DAM_HTABLE damex_getFirstTable(DAM_HQUERY hquery);
DAM_API DAM_HTABLE damex_getNextTable(DAM_HQUERY hquery);
DAM_API void damex_describeTable(DAM_HTABLE hTable, int* number, char* qualifier, char* owner,
                                 char* name, char* path, char* userData);
DAM_API void damex_describeTableW(DAM_HTABLE hTable, int* number, DAM_WCHAR* qualifier,
                                  DAM_WCHAR* owner, DAM_WCHAR* name, DAM_WCHAR* path,
                                  DAM_WCHAR* userData);
DAM_API DAM_HQUERY damex_isTableSubQuery(DAM_HTABLE hTable);
DAM_API void damex_describeTableJoinInfo(DAM_HTABLE hTable, int* joinType, DAM_HLOGEXP* condition);

DAM_API DAM_HCOL damex_getFirstCol(DAM_HTABLE hTable, int iColType);
DAM_API DAM_HCOL damex_getNextCol(DAM_HTABLE hTable);
DAM_API DAM_HCOL damex_getCol(DAM_HTABLE hTable, const char* name);
DAM_API DAM_HCOL damex_getColW(DAM_HTABLE hTable, const DAM_WCHAR* name);
DAM_API DAM_HCOL damex_getColByNum(DAM_HTABLE hTable, int number);
DAM_API DAM_HCOL damex_getFirstColInList(DAM_HCOL_LIST hColList);
DAM_API DAM_HCOL damex_getNextColInList(DAM_HCOL_LIST hColList);
DAM_API int damex_describeCol(DAM_HCOL hCol, int* tableNumber, int* number, char* name, int* type,
                              int* usage, char* userData, int* rowPosition);
DAM_API int damex_describeColW(DAM_HCOL hCol, int* tableNumber, int* number, DAM_WCHAR* name,
                               int* type, int* usage, DAM_WCHAR* userData, int* rowPosition);
DAM_API int damex_isCorrelatedCol(DAM_HCOL hCol);

DAM_API DAM_HVALEXP damex_getFirstValExp(DAM_HVALEXP_LIST hValExpList);
DAM_API DAM_HVALEXP damex_getNextValExp(DAM_HVALEXP_LIST hValExpList);
/* A set function has no node of its own: SUM(a + b) is the addition with SQL_F_SUM. */
DAM_API int damex_describeValExp(DAM_HVALEXP hValExp, int* type, int* setFunctions,
                                 DAM_HVALEXP* left, DAM_HVALEXP* right, DAM_HVAL* value,
                                 DAM_HSCALAR_VALEXP* call, DAM_HCASE_VALEXP* choice);
DAM_API int damex_describeValExpEx(DAM_HVALEXP hValExp, char* alias, int* negated);
DAM_API int damex_describeValExpExW(DAM_HVALEXP hValExp, DAM_WCHAR* alias, int* negated);
DAM_API int damex_describeScalarValExp(DAM_HSCALAR_VALEXP hScalarValExp, char* name,
                                       DAM_HVALEXP_LIST* arguments);
DAM_API int damex_describeCaseValExp(DAM_HCASE_VALEXP hCaseValExp, DAM_HVALEXP* operand,
                                     DAM_HCASE_ELEM_LIST* elements, DAM_HVALEXP* otherwise);
DAM_API DAM_HCASE_ELEM damex_getFirstCaseElem(DAM_HCASE_ELEM_LIST hCaseElemList);
DAM_API DAM_HCASE_ELEM damex_getNextCaseElem(DAM_HCASE_ELEM_LIST hCaseElemList);
DAM_API int damex_describeCaseElem(DAM_HCASE_ELEM hCaseElem, DAM_HVALEXP* match,
                                   DAM_HLOGEXP* condition, DAM_HVALEXP* result);
/* The result column is -1 unless the item stands for a select item. */
DAM_API int damex_describeOrderByExp(DAM_HVALEXP hValExp, int* resultColumn, int* sortOrder);
DAM_API int damex_describeLogicExp(DAM_HLOGEXP hLogExp, int* type, DAM_HLOGEXP* left,
                                   DAM_HLOGEXP* right, DAM_HCOND* condition);
DAM_API int damex_describeCond(DAM_HCOND hCond, int* op, DAM_HVALEXP* left, DAM_HVALEXP* right,
                               DAM_HVALEXP* third);
/* A marker is described as its value, once it has one. An interval's data is its text. */
DAM_API int damex_describeVal(DAM_HVAL hVal, int* kind, int* type, const void** data, int* length,
                              DAM_HCOL* column, DAM_HQUERY* query);
DAM_API int damex_describeDataChainVal(DAM_HVAL hVal, const void** data, int* length);
DAM_API int damex_describeParamVal(DAM_HVAL hVal, int* number);

DAM_API DAM_HROW damex_getFirstInsertRow(DAM_HROW_LIST hRowList);
DAM_API DAM_HROW damex_getNextInsertRow(DAM_HROW_LIST hRowList);
DAM_API DAM_HVALEXP damex_getFirstInsertValueExp(DAM_HQUERY hquery, DAM_HROW hrow);
DAM_API DAM_HVALEXP damex_getNextInsertValueExp(DAM_HQUERY hquery);
DAM_API DAM_HVALEXP damex_getFirstUpdateSet(DAM_HQUERY hquery, DAM_HROW hrow, DAM_HCOL* column);
DAM_API DAM_HVALEXP damex_getNextUpdateSet(DAM_HQUERY hquery, DAM_HCOL* column);

#ifdef __cplusplus
}
#endif

#endif /* SQLENGINE_PROVIDER_H */
