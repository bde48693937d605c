// A folder of data files as an analyst meets it: a data source that make_data_source has made.
#include <fcntl.h>
#include <linux/magic.h>
#include <malloc.h>
#include <sys/inotify.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <future>
#include <numeric>
#include <sstream>
#include <thread>

#include "backend/casebook/datafile/testing/fixture.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "tests/support/counting_writers.h"
#include "tests/support/driver/application.h"
#include "tests/support/held_up_write.h"

// Takes the place of the C library's, also for the driver. A file system may have so coarse a
// clock, and give a new file the inode of the one that it has replaced.
static std::atomic<bool> hasCoarseClock = false;
extern "C" [[gnu::visibility("default")]] int stat(const char* path, struct stat* file) noexcept {
  // The call goes through fstatat, as a call of stat would come back to this function without end.
  const int result = fstatat(AT_FDCWD, path, file, 0);
  if (result == 0 && hasCoarseClock) {
    // Clearing the lowest bit rounds the seconds down to an even number, and the nanoseconds go:
    // 1001.7 becomes 1000, and so does 1000.2. Two changes within such a span of two seconds have
    // the same time.
    for (timespec* time : {&file->st_mtim, &file->st_ctim}) *time = {time->tv_sec & ~1, 0};
    // A file with this ending keeps one inode number through each replacement, so that neither its
    // inode nor, within two seconds, its time tells the new one from the old.
    if (std::string_view(path).ends_with("lf_columns.csv")) file->st_ino = 1;
  }
  return result;
}

static bool isOnServer = false;
extern "C" [[gnu::visibility("default")]] int statfs(const char* path,
                                                     struct statfs* facts) noexcept {
  // The raw system call, as the C library's function of this name is the one replaced here.
  const int result = syscall(SYS_statfs, path, facts);
  // Only the type of the file system is changed. It then reads as NFS wherever the path lies,
  // while the other facts stay those of the real one.
  if (isOnServer) facts->f_type = NFS_SUPER_MAGIC;
  return result;
}

namespace {

using namespace samples;
using namespace testdriver;
using namespace std::string_literals;
using testing::AllOf, testing::ElementsAre;

// Ends in a blank, as the arguments are appended to it as they are.
constexpr char kMake[] = SOURCE_FOLDER "/tools/make_data_source ";
constexpr char kDriver[] = LIBRARY_FOLDER "/libodbcdriver.so";

// Until a file's next change is sure to show in its time.
constexpr std::chrono::seconds kTimeToSettle(3);

// A date in a data file is a number of seconds, hence the 86400 per day. Noon of a day is day(...)
// + 43200, and the number 0 reads as 1582-10-14.
double day(long day, long month, long year) { return DayNumber(day, month, year) * 86400.; }

class DataSource : public testing::Test {
 protected:
  // The data source is made while the folder is still empty, so the files that a test writes later
  // have to be found without another setup.
  void SetUp() override {
    platform::createFolders(files);
    ASSERT_EQ(make("setup", files), "");
  }

  // What a shell command prints, if it fails.
  std::string shell(const std::string& command) const {
    // Each call starts with an empty odbc.ini. What one command has entered there is gone in the
    // next call, so commands that build on such an entry must be joined within one.
    const std::string settings =
        "export ODBCINI=" + folder.write("odbc.ini", "") + " LC_ALL=C.UTF-8; ";
    const std::string log = folder.pathOf("log");
    // The parentheses send the output of a whole chain such as "cd x; cp a b" to the log. Where
    // the parts are joined by semicolons, the status is that of the last one.
    const int status = std::system((settings + "(" + command + ") >" + log + " 2>&1").c_str());
    return status == 0 ? "" : "failed: " + platform::readFile(log);
  }
  // Takes the name of a setup folder within the temporary one, but the data folder as a full path.
  // With empty tables the last argument vanishes from the command line, and the data source gets a
  // store of its own, in which CREATE TABLE works.
  std::string make(const std::string& setup, const std::string& tables) const {
    return shell(kMake + " "s + kDriver + " test " + folder.pathOf(setup) + " " + tables);
  }
  // Names the driver and the setup's file directly instead of a DSN, so a connection needs no
  // entry in an odbc.ini.
  std::string connectString(const std::string& setup = "setup") const {
    return "DRIVER="s + kDriver + ";Port=Local;Host=" + folder.pathOf(setup + "/bremdm.ini");
  }

  struct Session : Connection {
    // Connects in the body and not in the base, so that a refusal is reported as a test failure
    // with the driver's message.
    explicit Session(const std::string& text) : Connection(Later()) {
      EXPECT_EQ(connectTo(text), "ok") << message();
    }
    // The state and text with which a query fails, be it while it is fetched.
    std::string failure(const std::string& sql) {
      Statement query(*this);
      // A query may run well and fail at a later row, so it is fetched until the outcome is no
      // longer "ok". If nothing fails, the result begins with "no data", and a test that looks for
      // an SQLSTATE in it fails.
      std::string outcome = query.run(sql);
      while (outcome == "ok") outcome = query.fetch();
      return outcome + " " + query.message();
    }
  };

  std::string pathOf(const std::string& name) const { return files + "/" + name; }

  // One number, x, in this format.
  void writeNumbers(const std::string& name, const std::vector<double>& numbers, Form form = {},
                    FormatType format = FMT_F) const {
    // Written outside the data folder and then renamed into it, so the folder has either the
    // former file or the complete new one. Since the name of the draft is the same for all calls,
    // two threads must not be in here at once.
    const auto file = newFile(folder.pathOf("new"), form);
    addVariable(*file, "x").SetFormat(format, 20, 0);
    file->CommitDictionary();
    // With one numeric variable a case is a single OBS, as large as a double, so the number itself
    // can be passed as the row.
    for (const double number : numbers) file->AddRow(reinterpret_cast<const OBS*>(&number));
    file->Close();
    // The rename gives the name to a new inode. Whoever has the former file open goes on reading
    // the former cases, which several tests rely on.
    platform::renameFile(folder.pathOf("new"), pathOf(name));
  }

  // One case, of 1 and 2.
  void writePair(const std::string& name, const char* first, const char* second) const {
    const auto file = newFile(pathOf(name), {});
    addVariable(*file, first);
    addVariable(*file, second);
    // Two numeric variables make a case of two doubles side by side, in the order in which the
    // variables were added.
    const double numbers[] = {1, 2};
    file->AddRow(reinterpret_cast<const OBS*>(numbers));
    file->Close();
  }

  // The driver is loaded into this process, so its descriptors are counted together with the
  // test's own. A deleted file that is still open counts too, as its link still begins with the
  // folder's path.
  int openFiles() const {
    int count = 0;
    // The listing may show a descriptor that is closed by the time its link is read. With an error
    // code this gives an empty path, which isn't counted, instead of an exception.
    std::error_code gone;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
      count += read_symlink(entry, gone).string().starts_with(files);
    return count;
  }

  const int utf8 = SetUTF8mode(1);  // for the files that the tests write
  // Must stand before files, since members are initialized in the order of their declaration and
  // files is made from it.
  const platform::TemporaryFolder folder;
  const std::string files = folder.pathOf("files");
};

// Puts the same cases into the built-in store by SQL and into a data file by writeSurvey, and
// takes the store's answers as the expected ones.
TEST_F(DataSource, EveryFormOfFileAnswersAsTheBuiltInStoreDoes) {
  ASSERT_EQ(make("store", ""), "");
  Session store(connectString("store")), session(connectString());
  store.run(
      "CREATE TABLE t (age DOUBLE, Income_Household DOUBLE, YEAR_ DOUBLE, \"都市の名前\" "
      "VARCHAR(12))");
  constexpr int kCases = 260;
  for (int row = 0; row < kCases; ++row) {
    // Ages run from -105 to 154, so negative ones and zero are among them. Those that are NULL
    // here, -1 and 97 to 99, belong to rows 104 and 202 to 204, and must be missing in the survey
    // file too.
    const int age = row - 105;
    const bool ageIsMissing = age == -1 || (age >= 97 && age <= 99);
    // Row 7, for example, has the age -98, no income as 7 % 5 is 2, the YEAR_ 7 and the town 東京,
    // as it is odd.
    store.run("INSERT INTO t VALUES (" + (ageIsMissing ? "NULL" : std::to_string(age)) + ", " +
              (row % 5 == 2 ? "NULL" : std::to_string(row * 1000.25)) + ", " + std::to_string(row) +
              (row % 2 ? ", '東京')" : ", 'Lyon')"));
  }
  // Answers are compared as text. A query without ORDER BY therefore also requires that the rows
  // come in the same order from both.
  const char* const queries[] = {
      "SELECT age, Income_Household, \"都市の名前\" FROM t",
      "SELECT \"都市の名前\", COUNT(*), COUNT(age), AVG(Income_Household) FROM t GROUP BY "
      "\"都市の名前\" ORDER BY 1",
      "SELECT a.YEAR_, b.age FROM t a, t b WHERE a.age = b.YEAR_ AND b.\"都市の名前\" = '東京' "
      "ORDER BY 1",
      "SELECT a.YEAR_, b.YEAR_ FROM t a LEFT JOIN t b ON a.age = b.YEAR_ + 100 ORDER BY 1",
      "SELECT COUNT(*) FROM t a, t b, t c WHERE a.age < b.age AND c.YEAR_ = a.age",
      "SELECT YEAR_ FROM t a WHERE NOT EXISTS (SELECT * FROM t b WHERE b.age = a.YEAR_) ORDER BY 1",
      "SELECT TOP 3 age FROM t WHERE age > (SELECT AVG(age) FROM t) OR age IS NULL ORDER BY 1 DESC",
      "SELECT age FROM t WHERE age IN (SELECT YEAR_ FROM t) UNION SELECT -1.5 FROM t ORDER BY 1",
      "SELECT CAST(YEAR_ AS NUMERIC(8, 2)) / 3, CAST(age * 0 AS VARCHAR(9)) FROM t",
      "SELECT AVG(CAST(YEAR_ AS NUMERIC(8, 2))), SUM(CAST(YEAR_ AS NUMERIC(8, 2)) / 3) FROM t "
      "WHERE YEAR_ < 6 AND YEAR_ <> 1"};
  for (const char* encoding : {"UTF-8", "windows-932"}) {
    for (const int form : {0, 1, 2, 3, 4, 5}) {
      {
        // Only the writing takes place in this encoding. The block ends before the queries, so the
        // driver has to find out from the file how its texts are encoded.
        const InEncoding active(encoding);
        writeSurvey(pathOf("t.sav"), {form % 3}, kCases);
      }
      // Forms 3 to 5 are forms 0 to 2 once more, with the bytes passed through reversed: 4 is 1 so
      // changed.
      if (form >= 3)
        platform::replaceFile(pathOf("t.sav"), reversed(platform::readFile(pathOf("t.sav"))));
      // The session stays open while the file is replaced twelve times, so an answer kept from the
      // file before would show here as well.
      for (const char* query : queries)
        ASSERT_EQ(session.rows(query), store.rows(query)) << encoding << form << ": " << query;
    }
  }
  // The connection still exists, but with its statements finished it must not hold a file open.
  EXPECT_EQ(openFiles(), 0);
}

TEST_F(DataSource, AnInnerFileBeyondMemoryIsReadOnlyAFewTimes) {
  std::vector<double> numbers(30'000);
  // The numbers 0.5, 1.5 and so on are all different. Each row has just one partner in the join,
  // which makes 30,000 pairs whose differences add up to 0.
  std::iota(numbers.begin(), numbers.end(), 0.5);
  writeNumbers("t.sav", numbers, {0});
  const std::string setup = folder.pathOf("setup/bremdm.ini");
  // The limits are made tiny before the session connects, so that the 240,000 bytes of numbers are
  // far more than may be kept in memory.
  ASSERT_EQ(
      shell("sed -i 's/MemorySize=.*/MemorySize=2000/; s/FetchBlockSize=.*/FetchBlockSize=10/' " +
            setup),
      "");
  const auto bytesRead = [] {
    // The first line is "rchar: " and a number. Seven characters are skipped, and stoll stops at
    // the end of the line. The count is of the calling thread, so the query has to read on this
    // one.
    return std::stoll(platform::readFile("/proc/thread-self/io").substr(7));
  };
  Session session(connectString());
  const long long before = bytesRead();
  EXPECT_EQ(session.rows("SELECT COUNT(*), SUM(a.x - b.x) FROM t a, t b WHERE a.x = b.x"),
            "30000,0");
  // Reading the inner file anew for each outer row would take it 30,000 times. Here 30 times its
  // numbers are allowed, which is 7,200,000 bytes.
  EXPECT_LT(bytesRead() - before, 30 * std::ssize(numbers) * 8);
  EXPECT_THAT(platform::listFolder(folder.pathOf("setup")),
              testing::Not(testing::Contains(testing::EndsWith("-IP.log"))));
}

TEST_F(DataSource, ThePrintFormatDecidesWhatANumberIs) {
  Session session(connectString());
  const double noon = day(29, 2, 2024) + 43200;
  // The same noon is a mere date in a quarterly format and a time stamp in the others. Times go to
  // the nearest millisecond: 0.1234 s becomes .123, and 0.0004 s before noon becomes noon, not
  // 11:59:59.999. A duration stays a number.
  const std::tuple<FormatType, std::vector<double>, const char*> table[] = {
      {FMT_F, {1.5, kSystemMissing, std::nan("")}, "1.5;NULL;NULL"},
      {FMT_DTIME, {90000}, "90000"},
      {FMT_QYR, {noon, 0, day(31, 12, 9999)}, "2024-02-29;1582-10-14;9999-12-31"},
      {FMT_DATETIME,
       {noon + 0.1234, noon - 0.0004},
       "2024-02-29 12:00:00.123;2024-02-29 12:00:00.000"},
      {FMT_YMDHMS, {noon + 59.5}, "2024-02-29 12:00:59.500"}};
  for (const auto& [format, numbers, rows] : table) {
    writeNumbers("t.sav", numbers, {}, format);
    EXPECT_EQ(session.rows("SELECT x FROM t"), rows);
  }
  // One number just before the first date, which is 0, one far beyond the year 9999 and infinity.
  for (const double wrong : {-1., 1e300, HUGE_VAL}) {
    // The good number comes first, so the message has to count the cases to name the second one.
    writeNumbers("t.sav", {noon, wrong}, {}, FMT_DATETIME);
    EXPECT_THAT(
        session.failure("SELECT x FROM t"),
        AllOf(HasSubstr("22008"), HasSubstr("case 2 of"), HasSubstr("t.sav\", the variable x")));
  }
}

TEST_F(DataSource, ACountDoesNotReadTheFirstColumnUnlessSomethingElseDoes) {
  // The -1 is no date, so converting column x of this file fails. A query that answers 3 has
  // counted the cases without converting it.
  writeNumbers("t.sav", {day(1, 1, 2024), -1, day(2, 1, 2024)}, {}, FMT_DATE);
  writeNumbers("u.sav", {1, 2});
  Session session(connectString());
  // With three cases in t and two in u, the pairs are 3 * 2 = 6, and the sum of u.x over them is 3
  // * (1 + 2) = 9. In the outer join the 1 finds three partners and the 2 is kept alone, which
  // makes 4.
  const std::pair<const char*, const char*> table[] = {
      {"SELECT COUNT(*) FROM t", "3"},
      {"SELECT COUNT(*), COUNT(*) FROM t a, t b", "9,9"},
      {"SELECT COUNT(*), SUM(u.x) FROM t, u", "6,9"},
      {"SELECT COUNT(*) FROM u LEFT OUTER JOIN t ON u.x = 1", "4"},
      {"SELECT x FROM u WHERE 3 = (SELECT COUNT(*) FROM t WHERE u.x = 2)", "2"},
      {"SELECT COUNT(*) FROM (SELECT * FROM t) v", "3"},
      {"SELECT COUNT(*), MAX(x) FROM u", "2,2"},
      {"SELECT MAX(x), COUNT(*) FROM u", "2,2"},
      {"SELECT COUNT(*) FROM u WHERE x = 2", "1"},
      {"SELECT COUNT(*) FROM u GROUP BY x", "1;1"},
      {"SELECT COUNT(*) FROM u HAVING MAX(x) = 2", "2"},
      {"SELECT COUNT(*) FROM u a WHERE EXISTS (SELECT 1 FROM u b WHERE b.x > a.x)", "1"}};
  for (const auto& [query, rows] : table) EXPECT_EQ(session.rows(query), rows) << query;
  // The opposite case: COUNT(x) must look for missing values and so meets the -1, even with a
  // COUNT(*) before it.
  EXPECT_THAT(session.failure("SELECT COUNT(*), COUNT(x) FROM t"), HasSubstr("22008"));
}

TEST_F(DataSource, TextIsWellFormedAndMayBeEmptyOrMissing) {
  const auto file = newFile(pathOf("t.sav"), {});
  // Five bytes are stored as a whole OBS of eight, so the cells below have eight bytes, with
  // blanks after the text.
  addVariable(*file, "s", 5).SetMissingValues("n/a");
  // The length is given to the string, as some cells contain zero bytes. One literal is split
  // because the b after \xFF would otherwise be read as a further hexadecimal digit.
  for (const char* cell : {"        ", "n/a     ", " a b    ",
                           "a\xFF"
                           "b     ",
                           "abc\xE8\xAA   ", "ab \0\0   ", "a\0b     ", "M\xFCnch   "})
    file->AddRow(reinterpret_cast<const OBS*>(std::string(cell, sizeof(OBS)).data()));
  file->Close();
  // Blanks at the end go, those at the start stay, and a text of blanks is empty but not NULL.
  // U+FFFD takes three bytes in UTF-8: "a", U+FFFD and "b" just fill the variable's five, while
  // "abc" or "Mnch" with it would exceed them, and "?" stands there instead.
  EXPECT_EQ(Session(connectString()).rows("SELECT s FROM t"),
            ";NULL; a b;a\uFFFDb;abc?;ab;a\uFFFDb;M?nch");
// isql can't load such a driver.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  // isql's columns are as wide as the variable has bytes, and a cast has characters.
  for (const auto& [column, width] : {std::pair("s", 5), {"CAST(s AS VARCHAR(5)) s", 20}}) {
    // The heading is padded to the width of the column. Five characters of up to four bytes each
    // make the 20 of the cast. As grep takes whole lines, a column wider or narrower by one fails.
    const std::string head = "| s" + std::string(width - 1, ' ') + "|";
    EXPECT_EQ(shell("echo 'SELECT "s + column + " FROM t' | isql -b -k '" + connectString() +
                    "' | grep -Fx '" + head + "'"),
              "");
  }
#endif
}

// R's buffer for a longer text than 255 bytes has no room for the terminator.
TEST_F(DataSource, ALongTextFitsABufferOfItsColumnsSize) {
  // The shortest text beyond 255 bytes.
  const std::string answer(256, 'x');
  {
    // The file is finished when it goes out of scope, so the block must end before the query.
    const auto file = newFile(pathOf("t.sav"), {});
    addVariable(*file, "s", answer.size());
    DORV_Case row(*file);
    row.SetColumnValue(0, answer.c_str());
    file->AddCase(row);
  }
  Session session(connectString());
  Statement query(session);
  ASSERT_EQ(query.run("SELECT s FROM t"), "ok");
  SQLSMALLINT unused;
  SQLULEN size = 0;
  // Just the size matters. The other results may overwrite each other in one variable.
  SQLDescribeColW(query, 1, nullptr, 0, &unused, &unused, &size, &unused, &unused);
  std::string buffer(size, '\0');
  // The buffer has exactly 256 bytes, so a terminator written by the driver would cost the last
  // letter.
  query.bindColumn(1, SQL_C_CHAR, buffer.data(), buffer.size());
  EXPECT_EQ(query.fetch(), "ok");
  // The terminator that c_str relies on is the string's own, behind the 256 bytes. If the last
  // byte had been set to zero, the text would end after 255 letters and differ.
  EXPECT_EQ(buffer.c_str(), answer);
}

TEST_F(DataSource, ACodePageLosesNeitherMissingValuesNorTheEndOfAText) {
  const InEncoding cyrillic("windows-1251");  // in which the application goes on
  {
    const auto file = newFile(pathOf("t.sav"), {});
    addVariable(*file, "s", 12).SetMissingValues(active("отказ").c_str(), active("не м").c_str());
    addVariable(*file, "essay", 20'000);
    DORV_Case row(*file);
    // A Cyrillic letter is one byte in the file and two in UTF-8. The three essays thus grow from
    // 16,382, 16,383 and 16,384 bytes to 32,764, 32,766 and 32,768, and the last is refused.
    std::size_t letters = 16'382;
    for (const char* answer : {"отказ", "не м а", "не м"}) {
      row.SetColumnValue(0, active(answer).c_str());
      row.SetColumnValue(1, std::string(letters++, active("ж")[0]).c_str());
      file->AddCase(row);
    }
  }
  Session session(connectString());
  // The second text begins like the missing value "не м" but goes on, so it must not become NULL.
  EXPECT_EQ(session.rows("SELECT s FROM t"), "NULL;не м а;NULL");
  // Leaves one case. The third, whose essay is too long, drops out by its s, so its essay must not
  // make the query fail.
  EXPECT_EQ(session.rows("SELECT LENGTH(essay) FROM t WHERE s IS NOT NULL"), "16383");
  // The essay that is too long must be reported and not cut, whether it is fetched, measured or
  // searched.
  for (const char* query : {"SELECT essay FROM t", "SELECT MAX(LENGTH(essay)) FROM t",
                            "SELECT s FROM t WHERE essay LIKE '%x'"})
    EXPECT_THAT(session.failure(query), AllOf(HasSubstr("22001"), HasSubstr("case 3 of")));
  // The driver works in UTF-8, but the mode belongs to the whole process and must be as the
  // application left it.
  EXPECT_FALSE(qUTF8mode());
}

// Files that name their code page, number it, or do neither, as those from before there was UTF-8.
TEST_F(DataSource, AFileIsInOneEncodingForQueriesAndCopies) {
  enum Naming { kNamed, kNumbered, kNameless };
  const auto write = [&](const std::string& encoding, int codePage, Naming naming,
                         const std::string& name, const std::vector<std::string>& towns,
                         int others = 0) {
    // Holds for the whole function, as the name, the label and the towns all pass through active.
    const InEncoding ofFile(encoding);
    {
      const auto file = newFile(pathOf("t.sav"), {});
      addVariable(*file, active(name), 12).SetLabel(active(name + " of birth").c_str());
      // Wide variables that push the size of a single case up: 33 of them take 1,056,000 bytes,
      // more than the 1,048,576 of a megabyte.
      for (int i = 0; i < others; ++i) addVariable(*file, "other" + std::to_string(i), 32'000);
      DORV_Case row(*file);
      for (const std::string& town : towns) {
        row.SetColumnValue(0, active(town).c_str());
        file->AddCase(row);
      }
    }
    if (naming == kNamed) return;
    std::string bytes = platform::readFile(pathOf("t.sav"));
    // The four numbers are the head of a record and take 16 bytes. Seven of its eight values
    // follow, 28 bytes, so 44 is where the eighth begins, the one for the code page.
    const std::size_t number = bytes.find(numbers({7, 3, 4, 8})) + 44;
    bytes.replace(number, 4, numbers({naming == kNumbered ? codePage : 2}));
    // The record that names the encoding gets another subtype, under which it is not taken for the
    // name. Its length stays, so all that follows is still found.
    bytes.replace(bytes.find(numbers({7, 20, 1})), 8, numbers({7, 98}));
    platform::replaceFile(pathOf("t.sav"), bytes);
  };
  const auto answers = [&](const std::string& encoding) {
    Session session(connectString() + ";CustomProperties={FileEncoding=" + encoding + "}");
    return session.rows("SELECT * FROM t");
  };
  const auto joined = [](const std::vector<std::string>& towns, const char* separator) {
    std::string all;
    for (const std::string& town : towns) all += (all.empty() ? "" : separator) + town;
    return all;
  };
  // Several towns are chosen because their bytes could mislead a guess: "Ã¼" in windows-1252 has
  // the bytes of "ü" in UTF-8.
  const struct {
    const char* encoding;
    int number;
    std::vector<std::string> towns;
  } table[] = {{"windows-1250", 1250, {"PÓŁNOC", "POŁUDNIE", "Łódź"}},  // the first is valid UTF-8
               {"windows-1251", 1251, {"Нерль", "ЛІМІТІ", "Тверь"}},
               {"windows-1252", 1252, {"Köln", "Malmö", "Ulm", "Ã¼"}},
               {"windows-936", 936, {"北京", "上海", "猫è"}},
               {"ISO-8859-2", 28592, {"Łódź", "PÓŁNOC", "Kraków"}}};
  for (const auto& [encoding, codePage, towns] : table) {
    for (const Naming naming : {kNamed, kNumbered, kNameless}) {
      SCOPED_TRACE(encoding + std::to_string(naming));
      write(encoding, codePage, naming, "town", towns);
      // What the user states must count for a file that says nothing, and must not count for one
      // that names or numbers its code page. Those two are therefore given a wrong encoding.
      const std::string other = naming == kNameless ? encoding : "windows-1253";
      EXPECT_EQ(answers(other), joined(towns, ";"));
      const std::string casedump = PROGRAM_FOLDER "/casedump --encoding " + other + " ";
      const std::string cases = "[\"" + joined(towns, "\"]\n[\"") + "\"]\n";
      // The copy takes the file's place, so the second round reads and copies a copy.
      for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(shell("cd " + files + "; " + casedump + "t.sav >../out && " + casedump +
                        "--copy copy t.sav && mv copy t.sav"),
                  "");
        EXPECT_THAT(platform::readFile(folder.pathOf("out")), testing::EndsWith(cases));
      }
      // Now even the nameless file is read rightly under a wrong setting, as the copy states its
      // encoding itself.
      EXPECT_EQ(answers("windows-1253"), joined(towns, ";"));
    }
  }

  // One that names none is in UTF-8 if all its texts are, as far as the first megabyte tells.
  std::vector<std::string> many(1'001, "Ulm");
  // The one telling text is in case 1,001, so looking at the first few cases would not be enough.
  many.back() = "Köln";
  write("UTF-8", 65001, kNameless, "town", many);
  EXPECT_THAT(answers("windows-1252"), testing::EndsWith(";Ulm;Köln"));
  // In UTF-8, and the second was cut before it came into this wider field.
  write("windows-1252", 1252, kNameless, "town", {"KÃ¶ln", "SaarbrÃ"});
  // The bytes are UTF-8 in spite of the windows-1252 that was asked for. The last one is the first
  // half of "ü", which must not turn the whole file into windows-1252.
  EXPECT_EQ(answers("windows-1252"), "Köln;Saarbr\uFFFD");
  write("UTF-8", 65001, kNameless, "größe", {"Ulm"});
  Session session(connectString());
  EXPECT_EQ(session.rows("SELECT größe FROM t"), "Ulm");
  write("UTF-8", 65001, kNameless, "town", {"Köln"}, 33);  // in one case of more than a megabyte
  EXPECT_EQ(session.rows("SELECT town FROM t"), "Köln");
  // The town alone would be valid UTF-8, but the variable's name is not, so the file as a whole is
  // read as windows-1252 and "KÃ¶ln" stays as it is.
  write("windows-1252", 1252, kNameless, "GRÖßE", {"Ulm", "KÃ¶ln"});
  EXPECT_EQ(session.rows("SELECT größe FROM t"), "Ulm;KÃ¶ln");
  // The variables are also listed if only half of the file has been copied.
  std::filesystem::resize_file(pathOf("t.sav"), std::filesystem::file_size(pathOf("t.sav")) - 8);
  Statement list(session);
  list(SQLColumnsW(list, nullptr, 0, nullptr, 0, Wide("t"), SQL_NTS, nullptr, 0));
  EXPECT_EQ(list.fetch(), "ok");
  // Column 12 of SQLColumns holds the remarks, which is where the variable's label goes.
  EXPECT_EQ(list.text(12), "GRÖßE of birth");
  list.close();

  Connection refused{Connection::Later()};
  // Begins with a known number, so the whole value has to be checked and not just its digits.
  EXPECT_NE(refused.connectTo(connectString() + ";CustomProperties={FileEncoding=1252x}"), "ok");
  EXPECT_THAT(refused.message(), HasSubstr("FileEncoding names no known encoding: \"1252x\""));
}

TEST_F(DataSource, ListsWhatIsNamedLikeADataFile) {
  writeSurvey(pathOf("survey.2024.SAV"), {}, 1);
  for (const char* name : {".hidden.sav", "lf_tables.sav", "bare.zsav", "twin.sav", "TWIN.zsav"})
    writeNumbers(name, {1});
  // Neighbours of the files above without the ending of a data file. They hold a 2, so an answer
  // of 2 would betray that one of them was read.
  for (const char* backup : {"bare", "link.bak", "twin.old", "cut.sav~", "cut.sav.bak"})
    writeNumbers(backup, {2});
  platform::writeFile(pathOf("cut.sav"), "$FL2");
  platform::writeFile(pathOf("empty.sav"), "");
  // Joined by a single |, so that both calls are made and the result is 0 only if both succeed. A
  // pipe must not even be opened, as that would wait for somebody to write into it.
  ASSERT_EQ(
      symlink("bare.zsav", pathOf("link.sav").c_str()) | mkfifo(pathOf("pipe.sav").c_str(), 0600),
      0);

  Session session(connectString());
  Statement list(session);
  list(SQLTablesW(list, nullptr, 0, nullptr, 0, nullptr, 0, Wide("TABLE"), SQL_NTS));
  // Files that can't be read are listed all the same, without a label. The two twins share one
  // entry, and the order disregards case.
  EXPECT_EQ(list.rows(),
            "SCHEMA,LFUSER,bare,TABLE,NULL;SCHEMA,LFUSER,cut,TABLE,NULL;"
            "SCHEMA,LFUSER,empty,TABLE,NULL;SCHEMA,LFUSER,link,TABLE,NULL;"
            "SCHEMA,LFUSER,survey.2024,TABLE,調査 2024;"
            "SCHEMA,LFUSER,TWIN,TABLE,NULL");
  list.close();
  list(SQLColumnsW(list, nullptr, 0, nullptr, 0, nullptr, 0, Wide("age"), SQL_NTS));
  ASSERT_EQ(list.fetch(), "ok");
  for (const auto& [column, text] :
       {std::pair{3, "survey.2024"}, {6, "DOUBLE"}, {12, "年齢 in years"}})
    EXPECT_EQ(list.text(column), text);
  EXPECT_EQ(list.fetch(), "no data");
  EXPECT_EQ(session.rows("SELECT l.x, s.age FROM LINK l, \"survey.2024\" s"), "1,-105");
  // Both files would answer to the name, so neither is chosen, and the message names the two.
  EXPECT_THAT(session.failure("SELECT * FROM twin"),
              AllOf(HasSubstr("twin.sav"), HasSubstr("TWIN.zsav")));
  EXPECT_THAT(session.failure("SELECT * FROM empty"), HasSubstr("empty.sav"));
  // What isn't listed can't be queried either, and a quoted name can't lead to a file by way of
  // another folder.
  for (const char* name : {"pipe", "\".hidden\"", "\"../files/bare\""})
    EXPECT_THAT(session.failure("SELECT * FROM "s + name), HasSubstr("42S02")) << name;
}

TEST_F(DataSource, AConnectionKeepsNothingOfFilesThatAreGone) {
  // A file with 500 variables and no cases, kept outside the data folder until it is copied there
  // under many names.
  const auto file = newFile(folder.pathOf("wide"), {});
  for (int i = 0; i < 500; ++i) addVariable(*file, ("v" + std::to_string(i)).c_str());
  file->Close();
  Session session(connectString());
  const auto bytesAfterListing = [&] {
    Statement list(session);
    list(SQLTablesW(list, nullptr, 0, nullptr, 0, nullptr, 0, Wide("TABLE"), SQL_NTS));
    list.close();
    list(SQLColumnsW(list, nullptr, 0, nullptr, 0, nullptr, 0, Wide("x"), SQL_NTS));
    list.close();
    // The bytes that the process has allocated and not freed. They are taken after the statements
    // are closed, so what remains is what the connection keeps.
    return mallinfo2().uordblks;
  };
  const auto nameOf = [](int number) { return "wave" + std::to_string(number); };
  constexpr int kFiles = 50, kColumns = 500, kBytesOfColumn = 30;
  writeNumbers("x.sav", {1});
  // A first query and a first listing bring in what is allocated once, before the amount to
  // compare with is taken.
  session.rows("SELECT x FROM x");
  // 50 files of 500 columns at 30 bytes make 750,000 bytes. Keeping all the columns would take
  // more than that.
  const size_t before = bytesAfterListing(), few = kFiles * kColumns * kBytesOfColumn;
  for (int i = 0; i < kFiles; ++i)
    std::filesystem::copy_file(folder.pathOf("wide"), pathOf(nameOf(i) + ".sav"));
  EXPECT_LT(bytesAfterListing(), before + few);
  for (int i = 0; i < kFiles; ++i) {
    Statement columns(session);
    columns(SQLColumnsW(columns, nullptr, 0, nullptr, 0, Wide(nameOf(i)), SQL_NTS, nullptr, 0));
    // The file goes while the statement that has just listed its columns still exists.
    std::filesystem::remove(pathOf(nameOf(i) + ".sav"));
  }
  EXPECT_LT(bytesAfterListing(), before + few);
}

// As Macs write names: "o" and two dots for "ö".
TEST_F(DataSource, AFileIsFoundByItsNameHoweverItsLettersAreComposed) {
  writeNumbers("Ko\u0308ln.sav", {1});
  Session session(connectString());
  Statement list(session);
  list(SQLTablesW(list, nullptr, 0, nullptr, 0, nullptr, 0, Wide("TABLE"), SQL_NTS));
  // The name is shown in the composed form, although the file's own has a separate U+0308.
  EXPECT_EQ(list.rows(), "SCHEMA,LFUSER,K\u00F6ln,TABLE,NULL");
  for (const char* name : {"K\u00F6ln", "K\u00D6LN", "\"Ko\u0308ln\""})
    EXPECT_EQ(session.rows("SELECT x FROM "s + name), "1") << name;
  // Differs from the first in case and in composition, so the file system has two files where SQL
  // sees one name.
  writeNumbers("k\u00F6ln.sav", {2});
  EXPECT_THAT(session.failure("SELECT x FROM K\u00F6ln"), HasSubstr("Rename one"));
}

// By POSIX, closing a file gives up all the process's locks on it.
TEST_F(DataSource, TheApplicationKeepsItsLocksOnOtherFilesThere) {
  writeNumbers("answers.sav", {1});
  platform::writeFile(pathOf("answers.db"), "SQLite format 3");
  platform::writeFile(pathOf("run.lock"), "1");
  const platform::File database = platform::File::open(pathOf("answers.db"), O_RDWR),
                       log = platform::File::open(pathOf("run.lock"), O_WRONLY);
  // Start and length are zero, which means the whole file, however far it grows.
  struct flock lock = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
  for (const auto* file : {&database, &log})
    ASSERT_EQ(fcntl(file->descriptor(), F_SETLK, &lock), 0);

  Session session(connectString());
  EXPECT_EQ(session.rows("SELECT x FROM answers"), "1");
  Statement list(session);
  // Listing all kinds of tables makes the driver go through the folder, where it might open the
  // other files just to look at them.
  list(SQLTablesW(list, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0));
  list.rows();
  for (const char* name : {"answers.db", "run.lock"}) {
    const platform::File other = platform::File::open(pathOf(name));
    struct flock found = {.l_type = F_RDLCK, .l_whence = SEEK_SET};
    // A process is never told of its own locks by F_GETLK. Asking for an open file description
    // instead makes the process's lock show up as a conflict. The closing of this descriptor then
    // gives the lock up, but by that time the file has been checked.
    EXPECT_EQ(fcntl(other.descriptor(), F_OFD_GETLK, &found), 0);
    EXPECT_EQ(found.l_type, F_WRLCK) << name;
  }
}

// As a file server has them on the files that a client has open.
TEST_F(DataSource, ManyLeasedFilesAreWaitedForTogether) {
  // The kernel tells the holder of a lease by SIGIO that somebody wants the file, and by default
  // this signal ends the process.
  const auto formerHandler = signal(SIGIO, SIG_IGN);
  constexpr const char* kNames[] = {"a.sav", "b.sav", "c.sav"};
  for (const char* name : kNames) writeNumbers(name, {1});
  std::this_thread::sleep_for(kTimeToSettle);
  Session session(connectString());
  // The second time, only the labels are remembered.
  for (const bool asksForColumns : {false, true}) {
    std::promise<bool> holdsAll;
    // Gives none up before it has been asked for all. As another program, it has its own
    // descriptors.
    const std::jthread server([&](const std::stop_token& end) {
      // When the thread ends, these are closed, which gives up the leases and lets the waiting
      // driver go on.
      std::vector<platform::File> holders;
      // The thread gets its own table of descriptors, so the files it holds are not open in the
      // rest of the process.
      bool holds = unshare(CLONE_FILES) == 0;
      for (const char* name : kNames) {
        holders.push_back(platform::File::open(pathOf(name)));
        holds = holds && fcntl(holders.back().descriptor(), F_SETLEASE, F_WRLCK) == 0;
      }
      holdsAll.set_value(holds);
      // Once another opening has asked for the file, F_GETLEASE no longer gives F_WRLCK. The loop
      // below thus ends when all three have been asked for. A driver that waited for the first
      // before it asked for the second would be stuck until the kernel breaks the lease.
      const auto isHeld = [](const platform::File& file) {
        return fcntl(file.descriptor(), F_GETLEASE) == F_WRLCK;
      };
      while (std::ranges::any_of(holders, isHeld) && !end.stop_requested()) usleep(1000);
    });
    // The listing must not begin before the leases are held. If it is skipped, the jthread's
    // destructor asks the server to stop.
    if (!holdsAll.get_future().get()) GTEST_SKIP() << "no leases here";
    Statement list(session);
    // The pattern "_" stands for any single character and so matches all three tables.
    if (asksForColumns)
      list(SQLColumnsW(list, nullptr, 0, nullptr, 0, Wide("_"), SQL_NTS, nullptr, 0));
    else
      list(SQLTablesW(list, nullptr, 0, nullptr, 0, nullptr, 0, Wide("TABLE"), SQL_NTS));
    const std::string found = list.rows();
    for (const char* table : {"LFUSER,a,", "LFUSER,b,", "LFUSER,c,"})
      EXPECT_THAT(found, HasSubstr(table)) << asksForColumns;
  }
  signal(SIGIO, formerHandler);
}

TEST_F(DataSource, CannotBeChangedButItsCursorsMoveWithinTheirRows) {
  writeNumbers("few.sav", {1, 2, 3});
  Session session(connectString());
  EXPECT_THAT(session.failure("DELETE FROM few"),
              AllOf(HasSubstr("HYC00"), HasSubstr("only be read")));
  char readOnly[2] = "";
  SQLGetInfo(session, SQL_DATA_SOURCE_READ_ONLY, readOnly, sizeof readOnly, nullptr);
  EXPECT_STREQ(readOnly, "Y");
  Statement query(session);
  // Cursor type and row count must be set before the query is run. The three rows then come in one
  // fetch, and setPos moves among them.
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, 3);
  ASSERT_EQ(query.run("SELECT x FROM few"), "ok");
  EXPECT_EQ(query.fetch(), "ok");
  EXPECT_EQ(query.setPos(3, SQL_POSITION), "ok");
  EXPECT_EQ(query.text(1), "3");
}

TEST_F(DataSource, ABadFileFailsOnlyItsOwnStatementsAndLeavesTheHostAlone) {
  writeNumbers("good.sav", {1, 2, 3}, {0});
  const std::string good = platform::readFile(pathOf("good.sav"));
  // The numbers are stored uncompressed, so the last eight bytes are the last case: one file lacks
  // a whole case and the other half of one.
  platform::writeFile(pathOf("short.sav"), good.substr(0, good.size() - 8));
  platform::writeFile(pathOf("torn.sav"), good.substr(0, good.size() - 4));
  platform::writeFile(pathOf("half_saved.sav"), std::string(100, '\0'));
  // The suffix s keeps the zero bytes, at the first of which a plain literal would end.
  platform::writeFile(pathOf("secret.sav"), "\x1C\0\0\0\0\0\0\0ENCRYPTEDSAV and so on"s);
  writeSurvey(pathOf("sets.sav"), {}, 1);
  std::string sets = platform::readFile(pathOf("sets.sav"));
  // Exchanged for a text of the same length, so just the definition of the set is damaged. The
  // cases can still be read, and the count below expects 1 * 3 = 3.
  platform::writeFile(pathOf("sets.sav"), sets.replace(sets.find("$kinds=C"), 8, "$kinds=?"));
  // Stays open for writing during the whole test, so its table has to be refused as long as it is
  // unfinished.
  const auto locked = newFile(pathOf("locked.sav"), {});
  locked->CommitDictionary();
  // A copy of the environment's texts. The end for the search is far out, as the array ends at its
  // null pointer.
  const std::vector<std::string> environment(environ, std::find(environ, environ + 9999, nullptr));
  const std::vector<std::string> entries = platform::listFolder(files);

  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  Session session(connectString());
  for (const auto& [table, number] : {std::pair{"short"s, 1205},
                                      {"torn", 1205},
                                      {"half_saved", 1204},
                                      {"secret", 1214},
                                      {"locked", 1201}}) {
    Statement query(session);
    // The failure may come when the query is run or when it is first fetched. In the first case
    // the message and the number below tell whether it was the right one.
    EXPECT_EQ(query.run("SELECT MAX(g.x) FROM good g, " + table + " b") == "ok" ? query.fetch()
                                                                                : "error HY000",
              "error HY000");
    EXPECT_THAT(query.message(), HasSubstr(table + ".sav"));
    EXPECT_EQ(query.diagnostic(SQL_DIAG_NATIVE, 1), number);
    EXPECT_EQ(openFiles(), 2);  // the test's own
  }
  EXPECT_EQ(session.rows("SELECT COUNT(*) FROM sets, good"), "3");
  for (const char* change : {"INSERT INTO good VALUES (4)", "UPDATE good SET x = 1",
                             "DELETE FROM good", "DROP TABLE good", "CREATE TABLE more (x INTEGER)",
                             "CREATE INDEX i ON good (x)", "CREATE VIEW v AS SELECT * FROM good"})
    EXPECT_THAT(session.failure(change), HasSubstr("HYC00")) << change;
  EXPECT_EQ(testing::internal::GetCapturedStderr() + testing::internal::GetCapturedStdout(), "");
  // Compares all the texts and then looks for the null pointer at the same place, so an added
  // variable is noticed too.
  EXPECT_TRUE(std::equal(environment.begin(), environment.end(), environ) &&
              !environ[environment.size()]);
  EXPECT_FALSE(
      platform::pathExists(platform::temporaryFolder() + "/dorv" + std::to_string(getpid())));
  EXPECT_EQ(platform::listFolder(files), entries);
}

TEST_F(DataSource, EachExecutionSeesTheFileAsItIsThen) {
  writeNumbers("t.sav", std::vector<double>(50'000, 1));
  Session session(connectString());
  Statement query(session);
  const SQLINTEGER least = 1;
  // Prepared once and executed again after each change of the file below.
  ASSERT_EQ(query.prepare("SELECT x FROM t WHERE x >= ?"), "ok");
  query.bind(1, &least);
  EXPECT_EQ(query.execute(), "ok");
  EXPECT_EQ(query.fetch(), "ok");
  query.close();
  EXPECT_EQ(openFiles(), 0);

  // A file that takes the place of the one being read does no harm, unlike bytes written into it.
  const std::pair<const char*, const char*> kChanges[] = {
      {"mv other.sav t.sav", "no data"},
      {"cp other.sav t.sav", "error HY000"},
      {"mv t.sav aside; cp other.sav aside", "error HY000"}};
  for (const auto& [change, expected] : kChanges) {
    // So many cases that after the first fetch most of the file is still to be read.
    writeNumbers("t.sav", std::vector<double>(200'000, 1));
    ASSERT_EQ(query.execute(), "ok");
    std::string outcome = query.fetch();
    writeNumbers("other.sav", std::vector<double>(200'008, 2));
    ASSERT_EQ(shell("cd " + files + "; " + change), "");
    // Until the outcome changes, each row must be of the old file. A single 2 would mean that two
    // states were mixed.
    for (; outcome == "ok"; outcome = query.fetch()) ASSERT_EQ(query.text(1), "1");
    EXPECT_EQ(outcome, expected) << change;
    query.close();
  }

  writeNumbers("t.sav", {0, 7});
  EXPECT_EQ(query.execute(), "ok");
  EXPECT_EQ(query.rows(), "7");
  query.close();
  // The column x is now a date and no longer a number. The prepared statement can't follow this,
  // while the change of cases just before needed nothing.
  writeNumbers("t.sav", {7}, {}, FMT_DATE);
  EXPECT_EQ(query.execute(), "error HY000");
  EXPECT_THAT(query.message(), HasSubstr("Prepare it again"));
  platform::removeFile(pathOf("t.sav"));
  EXPECT_THAT(session.failure("SELECT x FROM t"), HasSubstr("42S02"));
}

TEST_F(DataSource, AStatementReadsOneStateOfEachFile) {
  constexpr int kCases = 200;
  Session session(connectString());
  writeNumbers("many.sav", std::vector<double>(5000, 7));  // several blocks
  writeNumbers("few.sav", {8, 9});
  Statement ofUnion(session);
  ASSERT_EQ(ofUnion.run("SELECT x FROM many UNION ALL SELECT x FROM few"), "ok");
  ASSERT_EQ(ofUnion.fetch(), "ok");
  // By now only the first row of many has been fetched. The second half of the union must still
  // give the 8 and 9 that few.sav had when the statement began.
  writeNumbers("few.sav", {1, 2, 3});
  EXPECT_THAT(ofUnion.rows(), testing::EndsWith(";7;8;9"));

  std::string ofAll = "SELECT x FROM many";
  for (int number = 0; number < 150; ++number) {
    writeNumbers("n" + std::to_string(number) + ".sav", {1});
    ofAll += " UNION ALL SELECT x FROM n" + std::to_string(number);
  }
  // 5,000 rows and 150 files of one case make 5,150 rows with 5,149 separators between them.
  EXPECT_EQ(std::ranges::count(session.rows(ofAll), ';'), 5149);
  ofUnion.close();
  ASSERT_EQ(ofUnion.run(ofAll), "ok");
  // The statement reads 151 files but must not hold them all open, as descriptors are limited.
  EXPECT_LE(openFiles(), 101);
  // Replaced before its turn. The statement can't have the former state any more, so it must fail
  // and name the file rather than give a 2.
  writeNumbers("n149.sav", {2});
  std::string outcome = "ok";
  while (outcome == "ok") outcome = ofUnion.fetch();
  EXPECT_THAT(outcome + ofUnion.message(), AllOf(HasSubstr("HY000"), HasSubstr("n149.sav")));
  ofUnion.close();

  // All cases of a file are equal, and those of the next one differ.
  writeNumbers("t.sav", std::vector<double>(kCases, 0));
  std::jthread replacing([&](const std::stop_token& stop) {
    for (int number = 1; !stop.stop_requested(); ++number)
      writeNumbers("t.sav", std::vector<double>(kCases, number));
  });
  // Each query reads the file more than once. With two states, the maximum of one would be found
  // in none of the other's cases, and the first count would be 0 instead of 200.
  const std::pair<const char*, const char*> table[] = {
      {"SELECT COUNT(*) FROM t WHERE x = (SELECT MAX(x) FROM t)", "200"},
      {"SELECT COUNT(*) FROM t a WHERE NOT EXISTS (SELECT * FROM t b WHERE b.x = a.x)", "0"},
      {"SELECT COUNT(*) FROM t WHERE CASE WHEN x IN (SELECT x FROM t) THEN 1 ELSE 0 END = 1",
       "200"},
      {"SELECT COUNT(*) FROM t a LEFT JOIN t b ON a.x = b.x WHERE b.x IS NULL", "0"},
      {"SELECT COUNT(*) FROM (SELECT x FROM t UNION SELECT x FROM t) v", "1"}};
  for (const auto& [query, rows] : table) {
    for (int round = 0; round < 200; ++round) ASSERT_EQ(session.rows(query), rows) << query;
  }
}

// A small file that rests between two statements is read once, and its cases are found by number.
TEST_F(DataSource, ASmallFileIsRememberedOnlyAsItIs) {
  writeNumbers("t.sav", {1, 2, 2.5, 2, kSystemMissing, 0});
  // In the fifth query one file is searched for two different numbers at once. In the sixth x is
  // the file's x plus 1, so the condition x = 2 has to find the case with 1 and not those with 2.
  const std::pair<const char*, const char*> cases[] = {
      {"SELECT x FROM t WHERE x = 2", "2;2"},
      {"SELECT x FROM t WHERE x = 2.5 AND x > 0", "2.5"},
      {"SELECT COUNT(*) FROM t WHERE x = 2 OR x = 1", "3"},
      {"SELECT x FROM t WHERE x = 1 UNION SELECT x FROM t WHERE x = 0", "0;1"},
      {"SELECT a.x FROM t a, t b WHERE a.x = 1 AND b.x = 0", "1"},
      {"SELECT x FROM (SELECT x + 1 AS x FROM t WHERE x > 0) v WHERE x = 2", "2"},
      {"SELECT COUNT(*) FROM t", "6"}};
  Session session(connectString()), other(connectString());
  for (int round = 0; round < 4; ++round) {
    for (Session* each : {&session, &other}) {
      for (const auto& [query, rows] : cases) EXPECT_EQ(each->rows(query), rows) << query;
    }
    // The pause lets the file come to rest, so that later rounds can answer from memory what the
    // first had to read.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }

  const char* const query = "SELECT x FROM t WHERE x = 2";
  // Two cases had a 2 before. An answer from the remembered cases would be "2;2".
  writeNumbers("t.sav", {2});
  EXPECT_EQ(session.rows(query), "2");

  // cp writes into the file, which changes nothing in the folder.
  writeNumbers("dates.sav", {day(1, 1, 2024)}, {}, FMT_DATE);
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  // Repeated so that the new file is remembered too before cp writes over it.
  for (int round = 0; round < 3; ++round) EXPECT_EQ(session.rows("SELECT x FROM t"), "2");
  ASSERT_EQ(shell("cp " + pathOf("dates.sav") + " " + pathOf("t.sav")), "");
  EXPECT_EQ(session.rows("SELECT x FROM t"), "2024-01-01");

  // Whoever has mapped the file moves its time by the first of several changes.
  writeNumbers("t.sav", {1}, {0});
  const platform::File writer = platform::File::open(pathOf("t.sav"), O_RDWR);
  const size_t size = writer.size();
  void* const mapped = mmap(nullptr, size, PROT_WRITE, MAP_SHARED, writer.descriptor(), 0);
  ASSERT_NE(mapped, MAP_FAILED);
  for (const double number : {2, 3, 4}) {
    // The single number is the last eight bytes of the uncompressed file, so it can be changed in
    // place, without any call that writes.
    memcpy(static_cast<char*>(mapped) + size - sizeof number, &number, sizeof number);
    // Asking several times gives the driver a chance to remember the number just before the next
    // one is stored, perhaps without a change of the time.
    for (int round = 0; round < 4; ++round) {
      EXPECT_EQ(session.rows("SELECT x + 0 FROM t"), std::to_string(int(number)));
      std::this_thread::sleep_for(std::chrono::milliseconds(30));
    }
  }
  munmap(mapped, size);
}

// A killed save may have left it without one, on a file server. If the new file has had the name,
// it was deleted since.
TEST_F(DataSource, AFileIsFoundByItsSpareNameWhileTheNewOneIsADraft) {
  writeNumbers("t.sav", {1});
  platform::renameFile(pathOf("t.sav"), pathOf(".t.sav.before"));
  isOnServer = true;
  // With the spare name alone the table is missing. It takes a draft beside it, as below, to tell
  // a killed save from a deleted file.
  EXPECT_THAT(Session(connectString()).failure("SELECT x FROM t"), HasSubstr("42S02"));
  EXPECT_EQ(ERROR_OF(SystemFileDataSource(pathOf("t.sav"), "", false)), 1201);
  platform::writeFile(pathOf(".saving1"), "");
  EXPECT_EQ(Session(connectString()).rows("SELECT x FROM t"), "1");
  EXPECT_EQ(SystemFileDataSource(pathOf("t.sav"), "", false).RowCount(), 1);
  isOnServer = false;
  // The file has its own name again, and no second one.
  EXPECT_EQ(platform::FileStatus::of(pathOf("t.sav")).st_nlink, 1);
}

// A write moves the file's time when it begins, and may take long.
TEST_F(DataSource, AFileIsNotRememberedWhileSomebodyWrites) {
  writeNumbers("t.sav", {2});
  const std::string after = platform::readFile(pathOf("t.sav"));
  writeNumbers("t.sav", {1});
  Session session(connectString());
  // Begins to write the bytes with the 2 into the file, and gets stuck until finish is called.
  support::HeldUpWrite write(pathOf("t.sav"), after);
  if (!write.hasBegun()) GTEST_SKIP() << "This account can't hold up a write.";
  std::thread finishing([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    write.finish();
  });
  // The four rounds take about 240 ms and fall into the 500 ms during which the write is held up.
  // Their answers don't matter, but one of them might be remembered under the time that the file
  // already has.
  for (int round = 0; round < 4; ++round) {
    session.rows("SELECT x FROM t");
    std::this_thread::sleep_for(std::chrono::milliseconds(60));
  }
  finishing.join();
  EXPECT_EQ(session.rows("SELECT x FROM t"), "2");
}

TEST_F(DataSource, NoAnswerIsOlderThanItsStatement) {
  const auto replace = [&](int writer, int count) {
    // Each writer has its own draft. With writeNumbers and its single draft, writers at work at
    // the same time would spoil each other's files.
    const std::string name = "t" + std::to_string(writer) + ".sav", draft = folder.pathOf(name);
    const auto file = newFile(draft, {});
    addVariable(*file, "x");
    const double number = count;
    file->AddRow(reinterpret_cast<const OBS*>(&number));
    file->Close();
    platform::renameFile(draft, pathOf(name));
  };
  std::string all;
  for (int writer = 0; writer < support::kCountingWriters; ++writer) {
    replace(writer, 0);
    all +=
        (all.empty() ? "SELECT x FROM t" : " UNION ALL SELECT x FROM t") + std::to_string(writer);
  }
  support::expectNoOldAnswers([&](bool) -> support::CountingWorker {
    // Shared, as the function that is returned is copied and has to keep the session alive.
    const auto session = std::make_shared<Session>(connectString());
    return {replace, [=] {
              std::vector<int> counts;
              std::istringstream rows(session->rows(all));
              // The union follows the order of the writers, so "4;0;7" becomes the counts of
              // writers 0, 1 and 2.
              for (std::string row; std::getline(rows, row, ';');) counts.push_back(std::stoi(row));
              return counts;
            }};
  });
}

TEST_F(DataSource, QueriesGoOnWhileAFileIsExtendedAndSavedAnew) {
  const std::string query = "SELECT COUNT(*), MAX(x) FROM t";
  writeNumbers("t.sav", std::vector<double>(200'000, 1));
  Session session(connectString());
  Statement cursor(session);
  ASSERT_EQ(cursor.run("SELECT x FROM t"), "ok");
  ASSERT_EQ(cursor.fetch(), "ok");

  // Opens the existing file to add cases to it. What is added must not be seen before Close.
  SystemFileDataSource extended(pathOf("t.sav"), "", false);
  const OBS cell{2};
  extended.AddRow(&cell);
  EXPECT_EQ(session.rows(query), "200000,1");
  extended.Close();
  EXPECT_EQ(session.rows(query), "200001,2");

  // A new file under the same name, which takes the place of the old one when it is closed.
  const auto saved = newFile(pathOf("t.sav"), {});
  addVariable(*saved, "x");
  saved->AddRow(&cell);
  EXPECT_EQ(session.rows(query), "200001,2");
  saved->Close();
  EXPECT_EQ(session.rows(query), "1,2");
  // The cursor has had its first row before any change. It must come to the 200,000 cases of the
  // file as it was then, without the added one.
  int rows = 1;
  while (cursor.fetch() == "ok") ++rows;
  EXPECT_EQ(rows, 200'000);
}

TEST_F(DataSource, AChangeShowsAtOnceInAFolderThatHasLongBeenTheSame) {
  writeNumbers("t.sav", {1});
  std::this_thread::sleep_for(kTimeToSettle);
  // Both sessions ask once while the folder is at rest, so each may have remembered what is in it.
  Session first(connectString()), second(connectString());
  for (Session* session : {&first, &second}) ASSERT_EQ(session->rows("SELECT x FROM t"), "1");
  writeNumbers("u.sav", {2});
  EXPECT_EQ(first.rows("SELECT x FROM u"), "2");
  // Another session than the one that has just looked at the folder anew, so it must notice the
  // change for itself.
  writeNumbers("T.zsav", {3});
  EXPECT_THAT(second.failure("SELECT x FROM t"), HasSubstr("Rename one"));
}

TEST_F(DataSource, ACoarseClockHidesNoChange) {
  const std::string others = folder.pathOf("other");  // as long a name
  platform::createFolders(others);
  writeNumbers("../other/t.sav", {3});
  const std::string setup = folder.pathOf("setup/bremdm.ini");
  std::string settings = platform::readFile(setup);
  // Just the folder's path is exchanged, for one of equal length, so the size of the setup's file
  // does not give the change away.
  settings.replace(settings.find(files), files.size(), others);

  ASSERT_EQ(make("store", ""), "");
  Session store(connectString("store"));

  // The two loops wait for the start of an even second. This leaves two seconds for the steps up
  // to the sleep, in which the files that change get equal times.
  hasCoarseClock = true;
  while (time(nullptr) % 2 == 0) usleep(1000);
  while (time(nullptr) % 2 != 0) usleep(1000);  // a tick begins
  platform::writeFile(setup, platform::readFile(setup));
  writePair("t.sav", "x", "y");
  Session session(connectString());
  EXPECT_EQ(session.rows("SELECT * FROM t"), "1,2");
  // As large as the file before it, and cp keeps that one's inode, so time, size and inode are all
  // the same. Just the names and their order differ: x is now the second number.
  writePair("new", "z", "x");
  ASSERT_EQ(shell("cp " + pathOf("new") + " " + pathOf("t.sav")), "");
  EXPECT_EQ(session.rows("SELECT x, z FROM t"), "2,1");
  platform::writeFile(setup, settings);

  for (const char* sql : {"CREATE TABLE t (x INTEGER)", "INSERT INTO t VALUES (4)",
                          "CREATE VIEW v AS SELECT x FROM t"})
    store.run(sql);
  Statement query(store);
  // Prepared while the view exists. The view is then dropped within the same tick.
  ASSERT_EQ(query.prepare("SELECT x FROM v"), "ok");
  store.run("DROP VIEW v");

  std::this_thread::sleep_for(kTimeToSettle);
  EXPECT_EQ(Session(connectString()).rows("SELECT x FROM t"), "3");
  EXPECT_EQ(query.execute(), "error 42S02");
  hasCoarseClock = false;
}

TEST_F(DataSource, AChangeShowsAtOnceInAFileWhoseDictionaryIsRemembered) {
  for (const char* name : {"moved.sav", "copied.sav", "extended.sav"}) writeNumbers(name, {1, 2});
  writePair("disguised.sav", "x", "y");
  // With a time in the future, a file looks newer than any change made to it now.
  ASSERT_EQ(shell("touch -d tomorrow " + pathOf("disguised.sav")), "");
  writeNumbers("same.zsav", {1, 2}, {2});
  std::this_thread::sleep_for(kTimeToSettle);
  Session session(connectString());
  const auto sum = [&](const char* table) {
    return session.rows("SELECT SUM(x) FROM " + std::string(table));
  };
  // In the second round the dictionaries can come from memory.
  for (int i = 0; i < 2; ++i) {
    for (const char* table : {"moved", "copied", "extended", "same"}) EXPECT_EQ(sum(table), "3");
    EXPECT_EQ(sum("disguised"), "1");
  }
  EXPECT_EQ(openFiles(), 0);

  writeNumbers("new", {1, 4});
  // The copy writes into the old inode and the move brings a new one. Both end with the cases 1
  // and 4, whose sum is 5.
  ASSERT_EQ(shell("cd " + files + "; cp new copied.sav; mv new moved.sav"), "");
  SystemFileDataSource file(pathOf("extended.sav"), "", false);
  const OBS cell{2};
  file.AddRow(&cell);
  file.Close();
  for (const char* table : {"moved", "copied", "extended"}) EXPECT_EQ(sum(table), "5");
  EXPECT_EQ(sum("same"), "3");
  // Of the same size, and the copy keeps the time.
  writePair("new", "y", "x");
  // Size and modification time are as before. The time of the last change of the inode can't be
  // set by touch or cp, and so still tells of it.
  ASSERT_EQ(shell("cd " + files + "; touch -r disguised.sav new; cp -p new disguised.sav"), "");
  EXPECT_EQ(sum("disguised"), "2");
}

TEST_F(DataSource, ACorrelatedSubqueryDoesNotOpenItsFileForEachRow) {
  writeNumbers("many.sav", std::vector<double>(500, 1));
  writeNumbers("few.sav", {1});
  Session session(connectString());
  // Non-blocking, so that the read at the end returns even if nothing has happened.
  const int watch = inotify_init1(IN_NONBLOCK);
  // Without the closings between them, the openings would be merged into one event.
  ASSERT_GE(inotify_add_watch(watch, pathOf("few.sav").c_str(), IN_OPEN | IN_CLOSE), 0);
  EXPECT_EQ(session.rows(
                "SELECT COUNT(*) FROM many WHERE EXISTS (SELECT * FROM few WHERE few.x = many.x)"),
            "500");
  // Room for 100 events. Opening the file for each of the 500 rows would fill it, so a read that
  // returns less shows that this didn't happen.
  char events[100 * sizeof(inotify_event)];
  EXPECT_LT(read(watch, events, sizeof events), std::ssize(events));
  close(watch);
  EXPECT_EQ(openFiles(), 0);
}

// On a file server each opening takes a while.
TEST_F(DataSource, AListOpensOnlyFilesThatHaveChanged) {
  for (const char* name : {"a.sav", "b.sav"}) writeNumbers(name, {1});
  std::this_thread::sleep_for(kTimeToSettle);
  Session session(connectString());
  const auto list = [&] {
    Statement tables(session);
    tables(SQLTablesW(tables, nullptr, 0, nullptr, 0, nullptr, 0, Wide("TABLE"), SQL_NTS));
    return tables.rows();
  };
  const std::string before = list();
  writeNumbers("b.sav", {2});
  // The watches come after the replacement of b.sav, as a watch belongs to an inode and not to a
  // name.
  const int watch = inotify_init1(IN_NONBLOCK);
  ASSERT_GE(inotify_add_watch(watch, pathOf("a.sav").c_str(), IN_OPEN), 0);
  const int changed = inotify_add_watch(watch, pathOf("b.sav").c_str(), IN_OPEN);
  EXPECT_EQ(list(), before);
  inotify_event events[9];  // one, as the same one after another are merged
  // Exactly one event, without a name behind it since a file is watched and not a folder. The next
  // line checks that it was for the changed file.
  EXPECT_EQ(read(watch, events, sizeof events), sizeof *events);
  EXPECT_EQ(events->wd, changed);
  close(watch);
}

TEST_F(DataSource, ACancelOrATimeOutEndsAScanThatFindsNothing) {
  writeNumbers("t.sav", std::vector<double>(100'000, 1));
  Session session(connectString());
  Statement query(session);
  // There are 10,000,000,000 pairs, and each sum is 2, so no row is ever found at which the scan
  // could stop to look for a cancel.
  const char endless[] = "SELECT COUNT(*) FROM t a, t b WHERE a.x + b.x < 0";
  auto outcome = std::async(std::launch::async, [&] { return query.run(endless); });
  // Cancels over and over, since one that arrives before the query has started has no effect.
  while (outcome.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready)
    SQLCancel(query);
  EXPECT_EQ(outcome.get(), "error HY008");
  // The same statement goes on after its cancel, so the cancel must not stick to it.
  query.set(SQL_ATTR_QUERY_TIMEOUT, 1);
  EXPECT_EQ(query.run(endless), "error HYT00");
  EXPECT_EQ(openFiles(), 0);
}

TEST_F(DataSource, EightConnectionsReadThreeEncodingsAtOnce) {
  // The text serves as the variable's name and as its value, so both have to be converted for the
  // answer to be right.
  const std::pair<const char*, std::string> texts[] = {
      {"UTF-8", "é語😀"}, {"windows-932", "日本語"}, {"windows-1251", "Привет"}};
  for (const auto& [encoding, text] : texts) {
    const InEncoding activeEncoding(encoding);
    const auto file = newFile(pathOf(encoding + ".sav"s), {});
    addVariable(*file, active(text), 12);
    DORV_Case row(*file);
    row.SetColumnValue(0, active(text).c_str());
    for (int count = 0; count < 500; ++count) file->AddCase(row);
  }
  std::vector<std::unique_ptr<Session>> sessions;
  while (sessions.size() < 8) sessions.push_back(std::make_unique<Session>(connectString()));
  // Declared after the sessions, so the threads are joined before the connections go.
  std::vector<std::jthread> threads;
  for (int first = 0; first < 8; ++first) {
    threads.emplace_back([&, first] {
      // Fifteen rounds take each encoding five times. The threads start with different ones, so
      // files of several encodings are read at the same time.
      for (int round = first; round < first + 15; ++round) {
        const auto& [encoding, text] = texts[round % 3];
        EXPECT_EQ(
            sessions[first]->rows("SELECT DISTINCT \"" + text + "\" FROM \"" + encoding + "\""),
            text);
      }
    });
  }
}

TEST_F(DataSource, CanBeOneOfMany) {
  const auto command = [this](const std::string& name) {
    return kMake + " "s + kDriver + " " + name + " " + folder.pathOf("setup") + " " + files;
  };
  // The format takes two numbers at a time, so 800 of them give 400 sections, each with a note of
  // 900 digits. The new entry has to be made in a file of more than 360,000 bytes.
  const std::string others = "printf '[other%s]\\nNote=%0900d\\n' $(seq 800) >>$ODBCINI";
  EXPECT_EQ(shell(command("first") + " && " + others + " && " + command("last")), "");
}

TEST_F(DataSource, AFolderThatIsSetUpForOthersIsRefusedUntilTheyMove) {
  EXPECT_EQ(make("setup", files), "");
  EXPECT_THAT(make("setup", ""), HasSubstr("is set up for"));
  EXPECT_THAT(make("setup", "/usr"), HasSubstr("is set up for"));
  EXPECT_THAT(make("files/inside", files), HasSubstr("must lie outside"));
  EXPECT_THAT(make("other", files + "/none"), HasSubstr("no folder"));
  // The refused commands have left nothing behind, not even the folder "inside".
  EXPECT_THAT(platform::listFolder(files), ElementsAre());

  const std::string moved = folder.pathOf("moved");
  writePair("t.sav", "a", "b");
  // Setup and data folder are swapped here. The message shows the right order, and the file in the
  // folder is untouched.
  EXPECT_THAT(make("files", ""), HasSubstr("./run dsn test ~/.test " + files + "\n"));
  EXPECT_THAT(platform::listFolder(files), ElementsAre("t.sav"));
  // The former folder no longer exists, so the setup can now be given to another.
  platform::renameFile(files, moved);
  EXPECT_EQ(make("setup", moved), "");
  EXPECT_EQ(Session(connectString()).rows("SELECT a, b FROM t"), "1,2");
}

#ifdef RUNS_CLIENTS
TEST_F(DataSource, WideFilesReachPythonThroughAMovedInstallation) {
  const auto file = newFile(pathOf("wide.sav"), {});
  addVariable(*file, "essay", 32767);
  for (int number = 1; number < 5000; ++number) addVariable(*file, "q" + std::to_string(number));
  std::string essay;
  while (essay.size() < 32766) essay += "語";
  // The essay is 10,922 characters of three bytes and one "!", which fills its 32,767 bytes. The
  // last variable has the index 4999, as the essay is number 0.
  DORV_Case row(*file);
  row.SetColumnValue(0, (essay + "!").c_str());
  row.SetColumnValue(4999, 4999.);
  file->AddCase(row);
  file->Close();

  const std::string install = "cmake --install " LIBRARY_FOLDER "/.. --prefix first";
  // All in one call, since the entries in odbc.ini must last from the first setup to the Python
  // client. The second setup runs from the moved folder and must keep the added line of 600
  // digits. The data folder is made read-only, so nothing may be written there.
  EXPECT_EQ(shell("cd " + folder.path() +
                  " && " PROGRAM_FOLDER "/survey_files files && chmod -R a-w files && " + install +
                  " && " + install + " --component backend && " +
                  "first/bin/make_data_source first/lib/libodbcdriver.so moved home files && mv "
                  "first moved && printf Added=%0600d 1 >>$ODBCINI && "
                  "moved/bin/make_data_source moved/lib/libodbcdriver.so moved home files && "
                  "grep -xE 'Added=0{599}1' $ODBCINI && "
                  "/usr/bin/python3 " SOURCE_FOLDER
                  "/tests/backend/data_source/python_client.py DSN=moved"),
            "");
  // Gives back the right to write, without which the files couldn't be removed from the folder.
  chmod(files.c_str(), 0700);
}
#endif

TEST_F(DataSource, FillingWithoutEndHeedsTheTimeOut) {
  writeNumbers("t.sav", {1}, {1});
  // The added part takes no room on the disk and reads as zeros. No case comes out of it, so the
  // time must be checked while a case is being filled and not just between cases.
  std::filesystem::resize_file(pathOf("t.sav"),
                               std::uintmax_t{1} << 40);  // of codes that say nothing
  Session session(connectString());
  Statement query(session);
  query.set(SQL_ATTR_QUERY_TIMEOUT, 1);
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THAT(query.run("SELECT COUNT(*) FROM t") + query.message(), HasSubstr("HYT00"));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST_F(DataSource, AnEndlessDictionaryHeedsTheTimeOut) {
  std::string bytes = header();
  // A million variables and then 99 records of names make the dictionary alone take longer than
  // the second that is allowed.
  for (int index = 0; index < 1'000'000; ++index) bytes += variable('V' + std::to_string(index));
  for (int time = 0; time < 99; ++time) bytes += extension(13, 1, "V1=v1");
  platform::writeFile(pathOf("t.sav"), bytes + kEnd);
  Session session(connectString());
  Statement query(session);
  query.set(SQL_ATTR_QUERY_TIMEOUT, 1);
  // Even a query of the list of tables has to read the dictionary, and it must heed the limit
  // while doing so.
  EXPECT_EQ(query.run("SELECT table_name FROM lf_tables"), "error HYT00");
}

TEST_F(DataSource, AnothersConfigurationLoadsOnlyWhatIsInstalled) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files away.";
  writeNumbers("t.sav", {1});
  ASSERT_EQ(make("other", files), "");
  const std::string own = folder.pathOf("setup/bremdm.ini"),
                    other = folder.pathOf("other/bremdm.ini");
  // The setup now belongs to another account than root, which runs this test. It still works with
  // the module that is installed.
  ASSERT_EQ(chown(own.c_str(), 4711, 4711), 0);
  EXPECT_EQ(Session(connectString()).rows("SELECT x FROM t"), "1");

  const std::string copy = folder.pathOf("copy.so");
  std::filesystem::copy_file(LIBRARY_FOLDER "/libdatafiles.so", copy);
  // Names a copy of the module outside the installation. The file still belongs to root, so the
  // connection below succeeds.
  ASSERT_EQ(shell("sed -i 's|^ServiceIPModule=.*|ServiceIPModule=" + copy + "|' " + other), "");
  EXPECT_EQ(Session(connectString("other")).rows("SELECT x FROM t"), "1");
  ASSERT_EQ(make("third", files), "");
  const std::string third = folder.pathOf("third/bremdm.ini");
  // The same settings as in the one that has just worked, but the group may write to the file, and
  // this alone gets it refused.
  ASSERT_EQ(shell("cp " + other + " " + third + "; chmod 664 " + third), "");
  Connection refused{Connection::Later()};
  EXPECT_NE(refused.connectTo(connectString("third")), "ok");
  EXPECT_THAT(refused.message(), AllOf(HasSubstr(third), HasSubstr("Have root own the file")));
}

}  // namespace
