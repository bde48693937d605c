// One row for each database that something is known of.
#include "engine/distributed/dialects.h"

#include "platform/text.h"

namespace engine {
namespace {

constexpr Dialect kCautious;

constexpr Dialect kDialects[] = {
    {.name = "PostgreSQL",
     .dividesIntegers = true,
     .refusesZeroDivisor = true,
     .refusesSecondRow = true,
     .hasQuantifiers = true,
     .averagesIntegers = true,
     .averageFactor = " * 1.000000000000000000",
     .hasStrictTypes = true,
     .makesDoubles = true,
     .comparesBooleans = true,
     .nullOrder = Dialect::NullOrder::kOnRequest,
     .encoding = Dialect::Encoding::kUtf16,
     .backslashIsPlain = true,
     .selectsMarkers = true,
     .textType = "TEXT",
     .afterExact = " COLLATE \"C\"",
     .afterExtreme = " COLLATE \"default\"",
     .untranslatable = "22P05",
     .beforeUtf8 = "convert_to(",
     .afterUtf8 = ", 'UTF8')",
     .askEncoding = "SHOW server_encoding",
     .hasMoney = true,
     .beforeBoolean = "CAST(",
     .afterBoolean = " AS INTEGER)",
     .hasLimit = true,
     .fetchedAsText = {SQL_DATE, SQL_TIME, SQL_TIMESTAMP},
     .showsSmallUuids = true,
     .failuresEndCursors = true,
     .beginHeld = {"SET TRANSACTION ISOLATION LEVEL SERIALIZABLE"},
     .lockTable = "SET LOCAL lock_timeout = 1000; LOCK TABLE %ls IN SHARE ROW EXCLUSIVE MODE; "
                  "SET LOCAL lock_timeout TO DEFAULT",
     // With the last setting on, as for some old clients, NULL = NULL would hold. Of dates in
     // another style its driver makes wrong ones. With ReadOnly=1 it lets no SET through.
     .sessionSetup = "SELECT set_config(name, value, false) FROM (VALUES "
                     "('standard_conforming_strings', 'on'), ('extra_float_digits', '3'), "
                     "('DateStyle', 'ISO'), ('transform_null_equals', 'off')) AS s (name, value)",
     .enterTimeZone = "SELECT set_config('TimeZone', %ls, false)",
     .askClock = "to_char(to_timestamp(%d), 'HH24MI')",
     .zonedType = "timestamptz",
     .zoneHint = "Set the variable TZ to a zone that it knows.",
     .askSchema = "SELECT current_schema()",
     // What triggers, operators and functions are sought in stays behind it. A pooled connection
     // may have it already.
     .enterSchema = "SELECT set_config('search_path', concat_ws(', ', own, "
                    "NULLIF(current_setting('search_path'), '')), false) "
                    "FROM (VALUES ($$%ls$$)) AS s (own) "
                    "WHERE strpos(current_setting('search_path'), own) <> 1",
     .findsOtherSchemas = true,
     .numberedField = 21,
     .domainField = 24,
     // Old versions have no collations that ignore case, nor that field.
     .askCaseless = "SELECT name, typname FROM (WITH RECURSIVE base (name, type, collation_) AS ("
                    "SELECT attname, atttypid, attcollation FROM pg_attribute "
                    "WHERE attrelid = to_regclass(%ls) AND attnum > 0 UNION ALL "
                    "SELECT name, typbasetype, collation_ FROM base JOIN pg_type t ON t.oid = type "
                    "WHERE typtype = 'd') SELECT * FROM base) b JOIN pg_type t ON t.oid = type "
                    "LEFT JOIN pg_collation c ON c.oid = collation_ WHERE typtype <> 'd' AND "
                    "(typname = 'citext' OR to_jsonb(c) ->> 'collisdeterministic' = 'false')",
     .askSession = "SELECT pg_backend_pid()",
     .cancelSession = "SELECT pg_cancel_backend(%ls)",
     .endCancelled = "ROLLBACK",
     .outputsAreColumns = true},
    // Its driver looks for markers and braces as if a backslash were still an escape.
    {.name = "MariaDB",
     .refusesSecondRow = true,
     .hasQuantifiers = true,
     .averagesIntegers = true,
     .averageFactor = " * 1.000000000000000000",
     .hasStrictTypes = true,
     .comparesBooleans = true,
     .nullOrder = Dialect::NullOrder::kFirst,
     .encoding = Dialect::Encoding::kUtf16,
     .selectsMarkers = true,
     .textType = "CHAR",
     .beforeExact = "CONVERT(",
     .afterExact = " USING utf8mb4) COLLATE utf8mb4_nopad_bin",
     .foldsTexts = true,
     .collationErrors = {1267, 1270, 1271},
     .hasLimit = true,
     .seeksAsStored = true,
     .losesEqualColumn = true,
     .exchangesUtf8 = true,
     .fetchedAsText = {SQL_TIME},
     .unpadsItself = true,
     .warnsOfFailures = true,
     .beginHeld = {"SET TRANSACTION ISOLATION LEVEL REPEATABLE READ"},
     .lockRows = " FOR UPDATE",
     .listsWarnings = true,
     .askUnicode = "SELECT @@character_set_client = 'utf8mb4' AND HEX('\u00E4') = 'C3A4'",
     .unicodeWords = ";Charset=utf8mb4",
     // A server's init_connect may name other characters, and the driver takes no SET NAMES. Only
     // warnings say that a ROLLBACK has kept rows. Two modes are taken away, of which the second
     // would make '' a NULL, here as well. What a correlated subquery has found for AB1 it would
     // take for ab1's, too, if the column's collation does.
     .sessionSetup =
         "SET sql_select_limit = 18446744073709551615, max_error_count = 64, sql_notes = ON, "
         "optimizer_switch = 'subquery_cache=off', "
         "NAMES utf8mb4, sql_mode = "
         "CONCAT(REPLACE(REPLACE(@@sql_mode, 'PAD_CHAR_TO_FULL_LENGTH', 'ANSI_QUOTES'), "
         "'EMPTY_STRING_IS_NULL', 'ANSI_QUOTES'), ',ANSI_QUOTES,IGNORE_SPACE,NO_BACKSLASH_ESCAPES,"
         "NO_UNSIGNED_SUBTRACTION,NO_AUTO_VALUE_ON_ZERO,SIMULTANEOUS_ASSIGNMENT,STRICT_ALL_TABLES'"
         ")",
     .enterTimeZone = "SET time_zone = %ls",
     .askClock = "FROM_UNIXTIME(%d, '%%H%%i')",
     .zonedType = "timestamp",
     .zoneHint = "Its administrator loads the zones with mysql_tzinfo_to_sql. Or add "
                 "InitStmt=SET time_zone='%s' to its Connect, which is right for times in this "
                 "half of the year.",
     .askSchema = "SELECT DATABASE()",
     .enterSchema = "USE %ls",
     .askNumbered = "SELECT column_name FROM information_schema.columns WHERE table_schema = "
                    "DATABASE() AND table_name = %ls AND extra LIKE '%%auto_increment%%'",
     .askOpenTransaction = "SELECT @@in_transaction OR NOT @@autocommit",
     .neededOptions = "Option=2;",
     .schemaIsCatalog = true},
    {.name = "SQLite",
     .dividesIntegers = true,
     .averagesIntegers = true,
     .comparesBooleans = true,
     .nullOrder = Dialect::NullOrder::kFirst,
     .encoding = Dialect::Encoding::kUtf8,
     .takesUnicodePrefix = false,
     .backslashIsPlain = true,
     .selectsMarkers = true,
     .textType = "TEXT",
     .afterExact = " COLLATE BINARY",
     .foldsTexts = true,
     .beforeFloating = "NULLIF(quote(",
     .afterFloating = "), 'NULL')",
     .seesOwnChanges = true,
     .hasLimit = true,
     .storesAnything = true,
     .endsTransactions = true,
     // Its driver has begun a transaction of its own before the first text, which locks nothing.
     .beginHeld = {"COMMIT", "BEGIN IMMEDIATE"},
     .shortSleep = "Timeout=100;",
     .lockedError = 5,
     .isInProcess = true,
     .brokenViewError = 1,
     .askTables = "SELECT name FROM sqlite_master WHERE type IN ('table', 'view') AND "
                  "substr(name, 1, 7) <> 'sqlite_' ORDER BY name",
     // An INTEGER PRIMARY KEY. Its driver tells only of those with AUTOINCREMENT.
     .askNumbered = "SELECT name FROM pragma_table_info(%ls) WHERE pk GROUP BY pk > 0 "
                    "HAVING COUNT(*) = 1 AND lower(type) = 'integer'",
     .neededOptions = "StepAPI=0;NoTXN=0;NoCreat=1;"},
    // A data source of our own.
    {.name = "Lumenforge",
     .dividesIntegers = true,
     .refusesZeroDivisor = true,
     .hasStrictTypes = true,
     .comparesBooleans = true,
     .encoding = Dialect::Encoding::kUtf16,
     .backslashIsPlain = true,
     .isOurs = true},
};

}  // namespace

const Dialect& dialectOf(std::string_view dbmsName) {
  for (const Dialect& dialect : kDialects) {
    if (platform::equalsIgnoreCase(dialect.name, dbmsName)) return dialect;
  }
  return kCautious;
}

}  // namespace engine
