// How databases differ from each other and from the engine, as far as it decides which rows a text
// returns. Every default is the cautious one, and an unknown database gets only defaults.
#pragma once

#include <array>
#include <string_view>

#include "engine/types/value.h"

namespace engine {

struct Dialect {
  enum class NullOrder { kUnknown, kFirst, kOnRequest };
  enum class Encoding { kUnknown, kUtf8, kUtf16 };

  std::string_view name;  // SQL_DBMS_NAME

  // ---- What it computes as the engine does
  bool dividesIntegers = false;     // 5/2 is 2
  bool refusesZeroDivisor = false;  // instead of answering NULL
  bool refusesSecondRow = false;    // of a subquery that stands for one value
  bool hasQuantifiers = false;      // ANY, SOME and ALL
  bool averagesIntegers = false;    // with all the places that decide the whole part
  // Behind the operand of an AVG, for the places that decide how the result is rounded. Without it
  // decimals are not averaged there.
  std::string_view averageFactor;
  // Decimals are exact, a floating-point column holds no integers, and times are not texts.
  bool hasStrictTypes = false;
  bool makesDoubles = false;                  // of integers beside a double
  bool comparesBooleans = false;              // with 0 and 1, as they are written below
  NullOrder nullOrder = NullOrder::kUnknown;  // kOnRequest: it knows NULLS FIRST

  // ---- How it is written to
  // What its driver takes texts in. For a driver without wide functions unixODBC may keep only the
  // low byte of each character, which makes a quote of U+0127.
  Encoding encoding = Encoding::kUnknown;
  bool takesUnicodePrefix = true;
  bool backslashIsPlain = false;  // in a literal; otherwise such a text is bound to a marker
  bool selectsMarkers = false;    // its select list may have some
  // What a value of any type is cast to, to be compared as the text that its driver gives.
  std::string_view textType;
  // Stand around a text that is to be compared as the engine does, by its characters. Otherwise a
  // language decides the order, and where the second is true, Ann may equal ann.
  std::string_view beforeExact, afterExact;
  bool foldsTexts = false;
  // Follows a MIN or MAX of such texts, which else can't be compared with a column of its own
  // collation.
  std::string_view afterExtreme;
  // The native errors with which a column isn't compared with one of another collation, nor with a
  // text that its character set lacks, unless it is made exact. But then no index helps.
  std::array<int, 3> collationErrors{};
  // The SQLSTATE where no text may have a character that the database's encoding lacks. Columns are
  // then compared by the bytes of UTF-8, which these words make of them.
  std::string_view untranslatable, beforeUtf8, afterUtf8;
  std::string_view askEncoding;  // a query that gives UTF8 where that doesn't happen
  // Stand around a floating-point result whose last digits the driver would otherwise drop.
  std::string_view beforeFloating, afterFloating;
  // MONEY is a type that is compared only with itself, and the server's locale decides what its
  // texts mean: to a German one, 5.25 is 525. So it is written as the NUMERIC that it can be cast
  // to.
  bool hasMoney = false;
  // Make a number of a boolean column, to be compared with one.
  std::string_view beforeBoolean, afterBoolean;
  // An UPDATE or DELETE may compute a subquery when it has already changed some rows, which the
  // subquery then sees. It finds all rows first if a subquery reads the row, and computes all
  // values first if there is a FROM.
  bool seesOwnChanges = false;
  bool hasLimit = false;  // LIMIT 10
  // An index finds what the column would store of the value that is sought: 3 by 2.5, and the time
  // 10:00:00 by 10:00:00.5. In a list with a NULL the value is compared as it is.
  bool seeksAsStored = false;
  // Of k = (SELECT ...) AND k NOT IN (SELECT ...) it finds no row, unless the second k is computed.
  bool losesEqualColumn = false;
  // A data source of our own. It takes VALUES ((1, 'a'), (2, 'b')), and all else that we do.
  bool isOurs = false;

  // ---- What it or its driver makes of values
  // A column may hold a value of any type, which the driver would bend to the column's in silence.
  bool storesAnything = false;
  // Texts are exchanged as UTF-8. Of wide ones the driver takes some characters, such as U+00D8,
  // for two, and so adds what follows the text. It also reads past its own buffer when it cuts one.
  bool exchangesUtf8 = false;
  // Types of which the database has values that ODBC's records lack, such as a negative TIME, or
  // one with a fraction. The driver would bend them in silence, so they are fetched as text. That
  // fails to convert if the engine lacks them too.
  std::array<XoType, 3> fetchedAsText{};
  bool showsSmallUuids = false;  // where its driver gives capitals
  // Its CHAR values come without their padding, and its driver calls a selected marker CHAR, too,
  // whose last blanks belong to it.
  bool unpadsItself = false;

  // ---- How it fails
  // Its driver gives some failures as warnings, such as a value that an ENUM lacks.
  bool warnsOfFailures = false;
  // Its driver may read a result from a cursor, which the failure of any other text ends, as if the
  // last row had come.
  bool failuresEndCursors = false;
  // It ends a transaction by itself after some errors, and its driver doesn't notice.
  bool endsTransactions = false;
  // Begin a transaction in which no reading of the table that a change is for is outdated when that
  // follows: others wait, or the database ends one of the two with an error of class 40.
  std::array<std::string_view, 2> beginHeld;
  // Follows a query on that table. Whoever waits for a row that is only shared would have to be
  // ended when it is changed.
  std::string_view lockRows;
  // Lets nobody else change that table. It gives up soon, as others would wait behind it for
  // whoever has an old transaction open.
  std::string_view lockTable;
  bool listsWarnings = false;  // by SHOW WARNINGS, also that a ROLLBACK could not undo everything
  // Its driver sleeps while another program has locked the database, and nothing ends that. With
  // these words in the connection string it soon gives up, with this native error.
  std::string_view shortSleep;
  int lockedError = 0;
  // It runs in this process: a file's maker would have the rights of its readers (sqlite_guard.h),
  // and a fork would leave a connection without its locks.
  bool isInProcess = false;
  // With this native error the catalog functions fail for a view whose table is gone.
  int brokenViewError = 0;

  // ---- Its sessions and its catalog
  // A query whose answer is 1 if texts travel as Unicode, and words of a connection string that see
  // to it. Otherwise the driver would change characters in silence, and a DSN may ask for that.
  std::string_view askUnicode, unicodeWords;
  std::string_view sessionSetup;
  // Has the session's times be those of a zone, and what tells the hour and the minute at a number
  // of seconds since 1970. The type whose values depend on that. What the user may do if it lacks
  // the zone.
  std::string_view enterTimeZone, askClock, zonedType, zoneHint;
  std::string_view askSchema;    // a query for the schema that bare names are sought in
  std::string_view askTables;    // where SQLTables passes over a failure
  std::string_view enterSchema;  // makes the one of that name, in quotes, that schema
  // A bare name may also mean a temporary table, or one of another schema if its own is gone. So
  // tables are written with that schema.
  bool findsOtherSchemas = false;
  // Tell which columns of a table get their numbers from the database: a field that its driver adds
  // to SQLColumns, or a query. Otherwise a text is prepared, which here would wait, past a time-out
  // and a cancel, for whoever has locked the table.
  int numberedField = 0;
  std::string_view askNumbered;
  // A field that its driver adds there for a column whose type is a DOMAIN, which has a name of its
  // own. A result shows the type that this stands for.
  int domainField = 0;
  // A query for the columns of a table that ignore case, with the types behind their DOMAINs.
  std::string_view askCaseless;
  // A query for the session's number, and one that ends what the session of that number is running.
  // For a driver that passes over SQLCancel while it fetches.
  std::string_view askSession, cancelSession;
  // A query whose answer is 1 if a procedure has left a transaction open, or autocommit off.
  std::string_view askOpenTransaction;
  // Sent if the session refuses texts after a cancelled statement. As a cancel is repeated, it may
  // also hit the ROLLBACK that the driver sends then, and nothing else would end that.
  std::string_view endCancelled;
  // Words in front of the user's connection string. SQLite's count before his. They have the driver
  // read whole results, since with its other way a change ends those that are open, as if the last
  // row had come; have transactions, without which a change that fails would stay in part; and make
  // no new file where a path is wrong. MariaDB's count after his, but before a DSN's. They have an
  // UPDATE count the rows that it leaves as they are, too: clients take none for a failure.
  std::string_view neededOptions;
  bool schemaIsCatalog = false;    // in the arguments of the catalog functions
  bool outputsAreColumns = false;  // a procedure's output parameters come as its result
};

// The row for a database that calls itself `dbmsName`, or the cautious one.
const Dialect& dialectOf(std::string_view dbmsName);

}  // namespace engine
