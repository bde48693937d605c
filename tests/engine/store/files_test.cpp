// What statements leave in the folder, byte for byte, and what is made of files that others wrote.
#include <sys/stat.h>
#include <unistd.h>

#include "tests/engine/store/store_fixture.h"
#include "tests/support/held_up_write.h"
#include "tests/support/own_process.h"

namespace store {
namespace {

// A line begins with ! while its record is live and with # once it is deleted. An UPDATE turns the
// old line's mark to # and puts the new version directly behind it, so record 1 appears twice and
// record 3 stays last. Quotes inside a value are doubled, and NULL is written as an empty pair of
// quotes.
TEST(StoreFiles, ChangesLeaveTheirLinesInPlace) {
  Store db;
  db.execute("CREATE TABLE Emp (id INTEGER, name VARCHAR(20), hired DATE)");
  db.execute(
      "INSERT INTO emp VALUES ((1, 'a \"b\", c', {d '2020-02-29'}), (2, '', NULL), (3, 'x', "
      "NULL))");
  // The mode is set before the first change so that the check further down can show that UPDATE
  // and DELETE both kept it.
  ASSERT_EQ(chmod(db.folder.pathOf("emp.csv").c_str(), 0664), 0);
  EXPECT_EQ(db.execute("UPDATE emp SET name = 'new' WHERE id = 1"), 1);
  // Record 2 was inserted with '' and not with NULL, yet it is the one deleted: the file holds the
  // same "" for both, and it reads back as NULL.
  EXPECT_EQ(db.execute("DELETE FROM emp WHERE name IS NULL"), 1);
  EXPECT_EQ(db.read("emp.csv"), R"(#"1","a ""b"", c","2020-02-29"
!"1","new","2020-02-29"
#"2","",""
!"3","x",""
)");

  struct stat before, after;
  stat(db.folder.pathOf("emp.csv").c_str(), &before);
  // No record has id 99, so the count is 0 and the file must not be replaced. An unchanged inode
  // number shows that.
  EXPECT_EQ(db.execute("UPDATE emp SET id = 0 WHERE id = 99"), 0);
  stat(db.folder.pathOf("emp.csv").c_str(), &after);
  EXPECT_EQ(after.st_ino, before.st_ino);
  EXPECT_EQ(after.st_mode & ALLPERMS, 0664u);

  support::Connection other(db.engine(), {.folder = db.folder.path()});
  EXPECT_THAT(other.rows("SELECT * FROM emp"), ElementsAre("1|new|2020-02-29", "3|x|NULL"));
  // With no live record left the file is emptied, where the earlier DELETE, which left live
  // records, only marked its line.
  EXPECT_EQ(other.execute("DELETE FROM emp"), 2);
  EXPECT_EQ(db.read("emp.csv"), "");

  // As an UPDATE leaves it that was killed, where the file system has no nameless files.
  stat(db.folder.pathOf("emp.csv").c_str(), &after);
  // The draft's name carries the inode number of the data file. It is taken afresh after the
  // DELETE, since a number from before might belong to a file that has been replaced.
  const std::string draft = ".saving" + std::to_string(after.st_ino);
  db.folder.write(draft, "!");
  db.execute("DROP TABLE emp");
  EXPECT_FALSE(db.has(draft));
}

TEST(StoreFiles, ADefinitionBecomesRowsOfTheSchemaFiles) {
  Store db;
  // No table named other exists here, and the reference to it is accepted all the same. Column b
  // lacks NOT NULL but belongs to the primary key, so it gets the same 0 as a behind its digits
  // and scale, where c and d get 1; UNIQUE alone leaves c nullable.
  db.execute(
      "CREATE TABLE kit (a INTEGER NOT NULL, b DECIMAL(8,2) REFERENCES other (z), c CHAR(10), d "
      "DOUBLE, "
      "PRIMARY KEY (a, b), UNIQUE (c))");
  EXPECT_THAT(db.linesWith("lf_tables.csv", "kit"),
              ElementsAre(R"(!"SCHEMA","LFUSER","kit","TABLE","","","","")"));
  EXPECT_THAT(
      db.linesWith("lf_columns.csv", "kit"),
      ElementsAre(
          R"(!"SCHEMA","LFUSER","kit","a","4","INTEGER","4","10","","0","0","0","","","","1","")",
          R"(!"SCHEMA","LFUSER","kit","b","3","DECIMAL","10","8","","2","1","0","","","","1","")",
          R"(!"SCHEMA","LFUSER","kit","c","1","CHAR","10","10","","","1","0","","","","1","")",
          R"(!"SCHEMA","LFUSER","kit","d","8","DOUBLE","8","15","","","1","0","","","","1","")"));
  // Each key column has a line of its own, with its place in the key before its name: a is 1 and b
  // is 2 in LF_PK_kit, and c starts again at 1 in LF_UK2_kit.
  EXPECT_EQ(db.read("lf_statistics.csv"),
            R"(!"SCHEMA","LFUSER","kit","0","SCHEMA","LF_PK_kit","3","1","a","A","","",""
!"SCHEMA","LFUSER","kit","0","SCHEMA","LF_PK_kit","3","2","b","A","","",""
!"SCHEMA","LFUSER","kit","0","SCHEMA","LF_UK2_kit","3","1","c","A","","",""
)");
  // The primary key's columns are listed first, with the referencing side left empty. The
  // reference itself names the table referred to, other.z, on the left and kit.b on the right.
  EXPECT_EQ(db.read("lf_fkeys.csv"), R"(!"SCHEMA","LFUSER","kit","a","","","","","1","","","",""
!"SCHEMA","LFUSER","kit","b","","","","","2","","","",""
!"SCHEMA","LFUSER","other","z","SCHEMA","LFUSER","kit","b","1","","","",""
)");

  // The name is given in capitals and still finds kit. Lines about it may stay in the schema
  // files, but then only marked as deleted.
  db.execute("DROP TABLE KIT");
  EXPECT_FALSE(db.has("kit.csv") || db.has("kit.csv.tmp"));
  for (const char* file : {"lf_tables.csv", "lf_columns.csv", "lf_statistics.csv", "lf_fkeys.csv"})
    EXPECT_THAT(db.linesWith(file, "kit"), testing::Each(testing::StartsWith("#")));
}

TEST(StoreFiles, EachTableHasAFileOfItsOwnInsideTheFolder) {
  Store db;
  // With its last letter each long name has 128 characters, and the two differ in that letter
  // alone. A file name cut any shorter would give both tables the same file.
  const std::string stem(127, 'n');
  const std::vector<std::string> tables = {"t", "\"t \"", "Sales.t", stem + "a", stem + "b"};
  for (size_t i = 0; i < tables.size(); ++i) {
    // Column name and value both carry the table's index, so two tables sharing a file would show
    // up as a wrong value or a failed statement.
    db.execute("CREATE TABLE " + tables[i] + " (c" + std::to_string(i) + " INTEGER)");
    db.execute("INSERT INTO " + tables[i] + " VALUES (" + std::to_string(i) + ")");
  }
  // The owner becomes a subfolder in lower case, which keeps Sales.t apart from the plain t. Index
  // 2 is its value.
  EXPECT_EQ(db.read("sales/t.csv"), "!\"2\"\n");
  for (size_t i = 0; i < tables.size(); ++i) {
    EXPECT_THAT(db.rows("SELECT * FROM " + tables[i]), ElementsAre(std::to_string(i)));
    db.execute("DROP TABLE " + tables[i]);
  }

  db.execute("CREATE TABLE \"Ärger\" (a INTEGER)");
  // The first case needs upper and lower case to be matched beyond ASCII, as Ä and ä are the same
  // letter here. The last two would lead out of the folder, once through the table's name and once
  // through its owner's.
  const std::pair<const char*, const char*> refused[] = {
      {"CREATE TABLE \"ärger\" (a INTEGER)", "already exists in the schema of user <LFUSER>"},
      {"CREATE TABLE SYSTEM.\"Ärger\" (a INTEGER)", "Datafile <"},
      {"CREATE TABLE lf_proc (a INTEGER)", "already exists in the schema of user <SYSTEM>"},
      {"CREATE TABLE twins (id INTEGER, ID INTEGER)", "Column <ID> is named more than once"},
      {"INSERT INTO \"Ärger\" (a, A) VALUES (1, 2)", "is named more than once"},
      {"DROP TABLE SYSTEM.LF_PROC", "cannot be dropped"},
      {"DROP TABLE lf_tables", "does not exist"},
      {"CREATE TABLE \"../out\" (a INTEGER)", "cannot be used as a file name"},
      {"CREATE TABLE \"..\".away (a INTEGER)", "cannot be used as a file name"}};
  for (const auto& [sql, message] : refused)
    EXPECT_THAT(db.refusal(sql), HasSubstr(message)) << sql;
}

TEST(StoreFiles, AColleagueCannotMakeATableOfCountlessColumns) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  std::string columns = db.read("lf_columns.csv");
  // The copied line is one the engine wrote itself, so each of the 100,001 column lines is valid
  // taken singly, and it is their number that gets refused.
  const std::string line = db.linesWith("lf_columns.csv", "\"t\"").at(0) + "\n";
  for (int i = 0; i < 100'000; ++i) columns += line;
  db.folder.write("lf_columns.csv", columns);
  EXPECT_THAT(db.refusal("SELECT a FROM t"), HasSubstr("<t> has too many columns"));
}

TEST(StoreFiles, AZeroCharacterDoesNotHideASchemaFileInAPath) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  support::Statement update(db, "UPDATE LF_TABLES SET TABLE_PATH = ? WHERE TABLE_NAME = 't'");
  // The bound value has eleven characters: nine for lf_tables, the zero and the x. Read as a C
  // string it would end at the zero and name the schema file, so the check has to look at the
  // whole length.
  update.bind(0, std::string("lf_tables") + '\0' + "x");
  EXPECT_THAT([&] { update.execute(); },
              testing::ThrowsMessage<support::EngineError>(HasSubstr("does not name a data file")));
}

TEST(StoreFiles, CreateClearsLeftoversButNeverSomebodysData) {
  Store db;
  // A file with content that no table owns is moved aside as t.csv.left1. It neither turns into
  // rows of the new table nor goes away when that table is dropped.
  db.folder.write("t.csv", "!\"precious\"\n");
  db.execute("CREATE TABLE t (a INTEGER)");
  EXPECT_THAT(db.rows("SELECT * FROM t"), IsEmpty());
  EXPECT_EQ(db.read("t.csv.left1"), "!\"precious\"\n");
  db.execute("DROP TABLE t");
  EXPECT_TRUE(db.has("t.csv.left1"));

  // This time the file found is empty, and LF_COLUMNS describes a column of a table T that does
  // not exist. CREATE has to clear that row, or the new t would have the column ghost beside a,
  // since the two names differ only in case.
  db.folder.write("t.csv", "");
  db.execute(
      "INSERT INTO LF_COLUMNS (TABLE_QUALIFIER, TABLE_OWNER, TABLE_NAME, COLUMN_NAME, DATA_TYPE, "
      "TYPE_NAME, LF_NULLABLE) "
      "VALUES ('SCHEMA', 'LFUSER', 'T', 'ghost', 4, 'INTEGER', 1)");
  db.execute("CREATE TABLE t (a INTEGER)");
  EXPECT_THAT(db.rows("SELECT COLUMN_NAME FROM LF_COLUMNS WHERE TABLE_OWNER = 'LFUSER'"),
              ElementsAre("a"));
}

TEST(StoreFiles, DropLeavesAFileThatATablePathNames) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  // From here on the table's rows are in shared.csv, which the SELECT proves by returning 7. DROP
  // must then spare both files: one was named by hand, and t.csv is no longer the table's.
  db.execute("UPDATE LF_TABLES SET TABLE_PATH = 'shared' WHERE TABLE_NAME = 't'");
  db.folder.write("shared.csv", "!\"7\"\n");
  db.folder.write("t.csv", "a stranger's");
  EXPECT_THAT(db.rows("SELECT * FROM t"), ElementsAre("7"));
  db.execute("DROP TABLE t");
  EXPECT_TRUE(db.has("shared.csv") && db.has("t.csv"));
}

TEST(StoreFiles, AChangeGoesThroughASymbolicLink) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  const std::string target = db.folder.write("elsewhere/rows", "!\"1\"\n");
  // symlink fails if the name is taken, so the table's own file has to go first.
  platform::removeFile(db.folder.pathOf("t.csv"));
  ASSERT_EQ(symlink(target.c_str(), db.folder.pathOf("t.csv").c_str()), 0);
  // UPDATE marks "1" and writes "2" behind it, and INSERT adds "3", all in the link's target. DROP
  // leaves the target with these three lines.
  db.execute("UPDATE t SET a = 2");
  db.execute("INSERT INTO t VALUES (3)");
  db.execute("DROP TABLE t");
  EXPECT_EQ(db.read("elsewhere/rows"), "#\"1\"\n!\"2\"\n!\"3\"\n");

  // Unless somebody else has laid it there. Nor is a pipe waited for.
  db.execute("CREATE TABLE u (a INTEGER)");
  const std::string path = db.folder.pathOf("u.csv");
  platform::removeFile(path);
  // Opening a pipe for reading normally blocks until a writer comes, and none ever does here, so a
  // plain open would hang the query.
  ASSERT_EQ(mkfifo(path.c_str(), 0666), 0);
  EXPECT_THAT(db.refusal("SELECT * FROM u"), HasSubstr("could not be opened"));
  platform::removeFile(path);
  // Giving a link to another account takes privileges. Without them the rest is passed over and
  // what was checked so far still counts. lchown changes the link and not its target.
  if (symlink(target.c_str(), path.c_str()) != 0 || lchown(path.c_str(), 4711, 4711) != 0) return;
  EXPECT_THAT(db.refusal("SELECT * FROM u"), HasSubstr("could not be opened"));
  EXPECT_THAT(db.refusal("UPDATE u SET a = 2"), HasSubstr("could not be opened"));
}

TEST(StoreFiles, WhatCouldNotBeReadBackIsRefusedWithItsWholeStatement) {
  Store db;
  db.execute(
      "CREATE TABLE t (a VARCHAR(4000), w WVARCHAR(300), b VARBINARY(9), k VARCHAR(9) NOT NULL, "
      "c VARCHAR(4000), d VARCHAR(4000), e VARCHAR(4000), f VARCHAR(4000), z DECIMAL(9,2))");
  // The letter goes into the SQL literal unescaped, so a single quote can't be passed.
  auto text = [](size_t length, char letter = 'x') {
    return "'" + std::string(length, letter) + "'";
  };
  const std::string longest = text(2048);
  db.execute("INSERT INTO t (k, a, w) VALUES ('n', " + longest + ", " + text(254) + ")");
  // Four columns now hold 2048 characters each, 8192 together, which still fits into a record.
  // Copying a into f as well makes 10240, over the limit of 10239 before any quotes or commas are
  // counted.
  db.execute("UPDATE t SET c = a, d = a, e = a");
  const std::string before = db.read("t.csv");
  // The number in a message is the column's place in the table, counted from 1, not in the
  // INSERT's list. 1025 quotes are too long because doubling makes them 2050 characters. An empty
  // k breaks NOT NULL, as it would read back as NULL. In the first case the faulty second row must
  // take the good first one with it.
  const std::pair<std::string, const char*> refused[] = {
      {"INSERT INTO t (k, a) VALUES (('n', 'fine'), ('n', 'two\nlines'))",
       "Column:[a] contains a line feed, which cannot be stored. Write REPLACE(?, CHAR(10), ' ')."},
      {"INSERT INTO t (k, a) VALUES ('n', " + text(2049) + ")",
       "Column:[1] exceeds supported length of 2048"},
      {"INSERT INTO t (k, a) VALUES ('n', " + text(1025, '"') + ")",
       "exceeds supported length of 2048"},
      {"INSERT INTO t (k, w) VALUES ('n', " + text(255) + ")",
       "Column:[2] exceeds supported length of 254"},
      {"INSERT INTO t (k, b) VALUES ('n', 0x01)", "unsupported schema type:<-3>"},
      {"INSERT INTO t (k) VALUES ('')", "23000"},
      {"INSERT INTO t (a) VALUES ('no n')", "23000"},
      {"UPDATE t SET k = ''", "23000"},
      {"UPDATE t SET z = 1E100", "22003"},
      {"UPDATE t SET f = a", "exceeds supported limit of 10239"}};
  for (const auto& [sql, message] : refused)
    EXPECT_THAT(db.refusal(sql), HasSubstr(message)) << sql.substr(0, 50);
  // The same bytes as before mean that no refused statement left even part of its work.
  EXPECT_EQ(db.read("t.csv"), before);
}

TEST(StoreFiles, FloatingPointNumbersGetMoreDigitsOnlyWhereTheyNeedThem) {
  Store db;
  db.execute("CREATE TABLE t (r REAL, d DOUBLE)");
  // 0.30000000000000004 takes 17 digits, as 15 would give 0.3, which is a different DOUBLE. 0.1
  // must not grow a tail of digits in either type. 16777216 is 2 to the 24th and needs all eight
  // digits to come back exactly from a REAL.
  db.execute(
      "INSERT INTO t VALUES ((0.1, 0.1), (16777216, 0.30000000000000004E0), (1E30, -1E-300))");
  EXPECT_EQ(db.read("t.csv"), R"(!"0.1","0.1"
!"16777216","0.30000000000000004"
!"1E+30","-1E-300"
)");
  EXPECT_THAT(db.rows("SELECT * FROM t"),
              ElementsAre("0.1|0.1", "16777216|0.30000000000000004", "1e+30|-1e-300"));
}

TEST(StoreFiles, ADamagedRecordFailsTheStatementThatNeedsIt) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER, b SMALLINT)");
  // The index covers the column in the conditions below, so a lookup by b = 1 must not pass over
  // the damaged record either.
  db.execute("CREATE INDEX i ON t (b)");
  const std::pair<const char*, const char*> cases[] = {
      {"!\"1\",\"1\"\r\n!\"2\"\n", "Data for Column:[b] is not found"},
      {"!\"1\",\"1\"\n!\"2\",2\n", "Data for Column:[b] is not found"},
      {"!\"1\",\"1\"\n!\"2\",\"two\"\n", "Error converting the value for column:b"},
      {"!\"1\",\"1\"\r!\"2\",\"2\"\r", "Data for Column:[b] is not found"},
      {"!\"1\",\"1\"\n\n!\"2\",\"2\"\n", "Error reading record"}};
  for (const auto& [content, message] : cases) {
    db.folder.write("t.csv", content);
    const std::string place = std::string(content).find("\r!") == std::string::npos
                                  ? "t.csv>, line 2."
                                  : "t.csv>, line 1.";
    usleep(100'000);  // it is kept in memory once it has rested
    // The same SELECT runs twice because the second may be answered from memory, and has to fail
    // just as the first did. The UPDATE and DELETE must not write anything back.
    for (const char* sql : {"SELECT * FROM t WHERE b = 1", "SELECT * FROM t WHERE b = 1",
                            "UPDATE t SET a = 5 WHERE b = 1", "DELETE FROM t WHERE b = 1"})
      EXPECT_THAT(db.refusal(sql), testing::AllOf(HasSubstr(message), HasSubstr(place))) << sql;
    EXPECT_EQ(db.read("t.csv"), content);
  }
  // A text is no number in the wide types, either.
  db.execute("CREATE TABLE wide (i INTEGER, d DOUBLE)");
  for (const char* content : {"!\"drei\",\"1\"\n", "!\"1\",\"drei\"\n"}) {
    db.folder.write("wide.csv", content);
    EXPECT_THAT(db.refusal("SELECT * FROM wide"), HasSubstr("Error converting the value"));
  }
  // A fraction in an INTEGER column is no error, unlike a text: it is cut off, so 0.5 reads as 0
  // and 1.5 as 1.
  db.folder.write("wide.csv", "!\"0.5\",\"0.5\"\n!\"1.5\",\"1.5\"\n");
  EXPECT_THAT(db.rows("SELECT * FROM wide"), ElementsAre("0|0.5", "1|1.5"));
  // The record stops after the table's name, where the engine writes thirteen fields.
  db.folder.write("lf_statistics.csv", "!\"SCHEMA\",\"LFUSER\",\"t\"\n");
  support::Connection other(db.engine(), {.folder = db.folder.path()});
  EXPECT_THAT(other.errorOf("SELECT a FROM t").what(),
              HasSubstr("Error processing the LF_STATISTICS file"));
  // A bare # is passed over as a deleted record, but the empty line after it is reported, with its
  // own number.
  db.folder.write("lf_statistics.csv", "#\n\n#\n");
  EXPECT_THAT(other.errorOf("SELECT a FROM t").what(),
              testing::AllOf(HasSubstr("ip_schema_read_data_record_single() Error reading record."),
                             HasSubstr("lf_statistics.csv>, line 2.")));
}

TEST(StoreFiles, WhatAnEditorHasSavedAsUtf16IsReportedAndLeftAlone) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  // The length is given because the text is full of zeros. \000 takes all three octal digits, so
  // the 1 behind it is the character 1. Together these are the six characters !"1"\r\n in two
  // bytes each, low byte first and without a byte order mark.
  const std::string line("!\0\"\0001\0\"\0\r\0\n\0", 12);
  std::string lines;
  // The lines add up to 6000 bytes. Cutting off the last four, as the second content does, removes
  // just the final line end.
  for (int i = 0; i < 500; ++i) lines += line;
  // The third has its bytes the other way round, and to the last only a line was added.
  for (const std::string& content : {lines, lines.substr(0, lines.size() - 4),
                                     '\0' + lines.substr(0, lines.size() - 1), "!\"1\"\n" + line}) {
    db.folder.write("t.csv", content);
    for (const char* sql : {"SELECT COUNT(*) FROM t", "INSERT INTO t VALUES (2)"})
      EXPECT_THAT(db.refusal(sql), HasSubstr("Save the file as UTF-8")) << sql;
    EXPECT_EQ(db.read("t.csv"), content);
  }
}

// Once a small file has rested it is kept in memory, and records are found by their numbers.
TEST(StoreFiles, AFileThatHasRestedGivesTheSameAnswers) {
  // Rows 1 and 6 have b = 0.5, and so has the deleted row 7, whose a is 2: dividing for any of
  // them would be a division by zero. 9007199254740993 is 2 to the 53rd plus 1, which a DOUBLE
  // can't hold, so comparing as DOUBLE would find row 5 as well.
  const std::pair<const char*, const char*> cases[] = {{"a = 2", "2 3"},
                                                       {"a = 2 AND s = 'x'", "3"},
                                                       {"a = 2 AND 1 / (b - 0.5) > 0", "2 3"},
                                                       {"2.0 = a", "2 3"},
                                                       {"a = 2.5", ""},
                                                       {"a = NULL", ""},
                                                       {"a = 9007199254740993", "6"},
                                                       {"b = 0.5", "1 6"},
                                                       {"b = '0.5'", "1 6"},
                                                       {"r = 0.1", "1"},
                                                       {"a = 2 OR id = 4", "2 3 4"}};
  Store db;
  db.execute("CREATE TABLE t (id INTEGER, a BIGINT, b DOUBLE, r REAL, s VARCHAR(9))");
  db.execute(
      "INSERT INTO t VALUES ((1, 1, 0.5, 0.1, 'x'), (2, 2, 1, 2, 'a \"b\"'), (3, 2, 2, 0, 'x'), "
      "(4, NULL, NULL, NULL, NULL), (5, 9007199254740992, 1, 1, 'x'), "
      "(6, 9007199254740993, 0.5, 1, 'x'), (7, 2, 0.5, 0.1, 'gone'))");
  // Row 7 would match several of the conditions, so a deleted record that is still looked at shows
  // up at once.
  db.execute("DELETE FROM t WHERE id = 7");
  // The first round follows the change directly, the second comes after a rest, and the third asks
  // again without a pause.
  for (const int milliseconds : {0, 100, 0}) {
    usleep(milliseconds * 1000);
    for (const auto& [condition, expected] : cases) {
      std::string found;
      for (const std::string& id : db.rows("SELECT id FROM t WHERE " + std::string(condition)))
        found += (found.empty() ? "" : " ") + id;
      EXPECT_EQ(found, expected) << condition;
    }
  }
}

TEST(StoreFiles, AReadOnlyFolderServesQueries) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  chmod(db.folder.path().c_str(), 0555);
  // Permission bits don't hold root back, so as root the checks run under this account. Otherwise
  // the current account will do.
  constexpr uid_t kNobody = 65534;
  // A change needs the right to write the folder, too, and says which of the two is missing.
  for (const auto& [mode, missing] : {std::pair(0444, "/t.csv"), std::pair(0666, "")}) {
    // With 0444 the file is what can't be written, and the message names it. With 0666 only the
    // folder is in the way, so the message ends with the folder's path.
    chmod(db.folder.pathOf("t.csv").c_str(), mode);
    const bool wasRoot = geteuid() == 0 && seteuid(kNobody) == 0;
    {
      support::Connection reader(db.engine(), {.folder = db.folder.path()});
      EXPECT_THAT(reader.rows("SELECT * FROM t"), ElementsAre("1"));
      EXPECT_THAT(reader.errorOf("DELETE FROM t").message,
                  HasSubstr(db.folder.path() + missing + "> could not be opened"));
    }
    // Root has to be regained before the next chmod, and going on without it would run everything
    // after this under the wrong account.
    ASSERT_TRUE(!wasRoot || seteuid(0) == 0);
  }
  // Entries can't be removed from a folder without write permission, so it is given back.
  chmod(db.folder.path().c_str(), 0700);
}

// A write moves the file's time when it begins, and may take long.
TEST(StoreFiles, ASandboxKeepsNobodyFromReadingWhatItChanges) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  // The view has to exist before the loop, which adds a reader to view.dat.
  db.execute("CREATE VIEW v AS SELECT * FROM t");
  for (const char* name : {"t.csv", "view.dat"})
    if (!support::nameReader(db.folder.pathOf(name)))
      GTEST_SKIP() << "This file system has no access control lists.";
  // What is given up inside the block stays in that process, so the query after it runs as before
  // and can show that the refused UPDATE left the 1.
  support::inOwnProcess([&] {
    if (!support::forgetOtherAccounts()) return;
    for (const char* change : {"UPDATE t SET a = 2", "CREATE VIEW w AS SELECT * FROM t"})
      EXPECT_THAT(db.refusal(change), HasSubstr("they could no longer read it")) << change;
  });
  EXPECT_THAT(db.rows("SELECT * FROM t"), ElementsAre("1"));
}

TEST(StoreFiles, AFileIsNotRememberedWhileAnotherProgramWrites) {
  Store db;
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES (1)");
  // The write has begun but is held up, so the file's time has already moved while "2" is yet to
  // come.
  support::HeldUpWrite write(db.folder.pathOf("t.csv"), "!\"2\"\n");
  if (!write.hasBegun()) GTEST_SKIP() << "This account can't hold up a write.";
  std::thread finishing([&] {
    usleep(300'000);
    write.finish();
  });
  // Unless a query waits, the three start at about 0, 60 and 120 milliseconds, all before the
  // write ends at 300. Their answers are not checked. What counts is that none of them is kept and
  // given out later.
  for (int round = 0; round < 3; ++round) {
    db.rows("SELECT a FROM t");
    usleep(60'000);
  }
  // The last query must not start before the write is complete, or an old answer would prove
  // nothing.
  finishing.join();
  EXPECT_THAT(db.rows("SELECT a FROM t"), ElementsAre("2"));
}

}  // namespace
}  // namespace store
