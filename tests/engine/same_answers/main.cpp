// Holds the engine against itself: statements.h says how.
#include <algorithm>
#include <iostream>
#include <ranges>
#include <regex>
#include <sstream>

#include "tests/engine/same_answers/sources.h"

namespace same_answers {
namespace {

constexpr char kUsage[] = R"(Usage: same_answers [--count N] [--seed N] SOURCE...
Tries N random statements (10,000) on each source. Whatever fails or is answered in two ways is
printed, in as few words and on as few rows as show it. Its seed with --count 100 repeats it.

  store        the built-in store
  1KB          the same with so little memory. With 24KB one of two joined tables mostly fits
  files        data files
  pg+maria...  tables in PostgreSQL (pg), MariaDB (maria), SQLite (lite), or in two or three of them
  store=pg...  two sources, each of which is asked in one way
  doubles      the store with the columns of data files, for doubles=files
)";

// One seed makes one set of tables and this many statements, so a count is rounded up to whole
// hundreds: --count 250 tries 300 with three seeds.
constexpr unsigned kStatementsPerSeed = 100, kSecondsPerStatement = 10;
const std::regex kParameter(R"(\?([^?]*)\?)");  // ?3? is a marker and its value
// Of 1 and 1.00 a DISTINCT keeps either. The driver shows both as 1.00.
const std::regex kLastZeros(R"((\.\d*[1-9])0+(?=\||$)|\.0+(?=\||$))");

// Two failures with the same SQLSTATE compare as equal, so hasDifference() looks at the SQLSTATEs
// as well.
struct Answer {
  std::string error;  // its SQLSTATE
  std::vector<std::string> rows;

  bool operator==(const Answer&) const = default;
  // A statement may look at a value that makes it fail, be no way to change another database, or
  // take too long.
  bool isRefused() const { return error.starts_with("22") || error == "HYC00" || error == "HYT00"; }
};

// Asks every statement twice, as written and as its twin, and counts over all seeds of one SOURCE.
// hasDifference() leaves isRefused_, failure_ and error_ behind, to be read before the next
// question overwrites them.
class Check {
 public:
  // The last source is asked in the second way.
  explicit Check(const std::string& names) {
    std::istringstream list(names);
    // Without an = there is one source, which is then both first and last and is asked in both
    // ways.
    for (std::string name; std::getline(list, name, '=');) sources_.push_back(openSource(name));
  }

  // The order of the draws has to stay as it is for a printed seed to repeat its statements. Rows
  // that report() takes out stay out for the rest of the seed.
  void run(unsigned seed) {
    Random random(seed);
    tables_ = randomTables(random);
    if (sources_.size() > 1) leaveOutMeantDifferences();
    fill();
    for (unsigned i = 0; i < kStatementsPerSeed; ++i) {
      Phrase statement = randomStatement(random, sources_.back()->mayChange());
      const bool isDifferent = hasDifference(statement);
      ++(isRefused_ ? refused_ : answered_);
      if (isRefused_) refusal_ = statement.write(true) + "\n" + error_;
      if (!isDifferent) continue;
      ++differences_;
      std::cout << "\nSeed " << seed << ":\n";
      report(statement);
    }
  }

  // Whether all went well. If many statements were refused, little has been tried.
  bool summarize() const {
    std::cout << answered_ << " answered, " << differences_ << " in two ways, " << refused_
              << " refused\n";
    if (refused_) std::cout << "The last of these was " << refusal_ << "\n";
    // This is whole division. Of 10,000 statements 900 may be refused, as 900 < 9100 / 10, but not
    // 910, as 9090 / 10 is 909.
    return differences_ == 0 && refused_ < answered_ / 10;
  }

 private:
  // The form of the literal decides the type: ?'ab'? is bound as the text ab, ?2.5? as a double
  // and ?1? as an integer.
  static void bind(support::Statement& statement, int marker, const std::string& literal) {
    if (literal.front() == '\'')
      statement.bind(marker, literal.substr(1, literal.size() - 2));
    else
      statement.bind(marker, literal,
                     literal.find('.') == literal.npos ? LFDS_TYPE_INTEGER : LFDS_TYPE_DOUBLE);
  }

  void fill() {
    for (const std::unique_ptr<Source>& source : sources_) source->fill(tables_);
  }

  // The store keeps an empty text as NULL, which no text of a data file can be, and ignores blanks
  // at a text's end. A mail address in PostgreSQL ignores case.
  void leaveOutMeantDifferences() {
    const char* const missing = sources_.back()->mayChange() ? "NULL" : "'-'";
    for (Row& row : tables_ | std::views::join) {
      for (size_t i = 0; i < row.size(); ++i) {
        if (!std::string_view(kColumns[i].type).starts_with("VARCHAR")) continue;
        if (row[i] == "''" || row[i] == "NULL") row[i] = missing;
        // Blanks inside a text go too, so 'a b' becomes 'ab'. Other types have been skipped above,
        // as a timestamp needs the blank before its time.
        std::erase(row[i], ' ');
        if (row[i].find('@') != row[i].npos)
          std::ranges::transform(row[i], row[i].begin(), tolower);
      }
    }
  }

  // Asks the first source for the plain statement or the last for the twin, and brings the rows
  // into a form that can be compared. An error of the engine is an answer too and does not end the
  // run.
  Answer answerTo(const Phrase& phrase, bool asTwin) {
    std::string sql = phrase.write(asTwin);
    Answer answer;
    Source& source = asTwin ? *sources_.back() : *sources_.front();
    support::Connection& connection = source.connection();
    try {
      if (const size_t end = sql.find("; "); end != sql.npos) {
        // An earlier statement may have left its view in this source.
        connection.errorOf("DROP VIEW v");
        connection.execute(sql.substr(0, end));
        // From here on sql is the query alone, which the markers and the tests for SELECT and
        // ORDER BY rely on.
        sql.erase(0, end + 2);
      }
      support::Statement statement(connection, std::regex_replace(sql, kParameter, "?"));
      statement.check(connection.engine().api().LFDS_set_stmt_info(
          statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, kSecondsPerStatement));
      int marker = 0;
      for (std::sregex_iterator found(sql.begin(), sql.end(), kParameter), end; found != end;
           ++found)
        bind(statement, marker++, found->str(1));
      const int64_t changed = statement.execute();
      if (sql.starts_with("SELECT")) {
        answer.rows = statement.rows();
      } else if (changed > 0) {
        // A change returns no rows of its own, so the contents of all tables are compared, each
        // row with the name of its table.
        for (size_t table = 0; table < kTables; ++table)
          for (const std::string& row : connection.rows("SELECT * FROM " + nameOf(table)))
            answer.rows.push_back(nameOf(table) + ": " + row);
        // Otherwise the next statement would see the changed rows.
        source.fill(tables_);
      }
    } catch (const support::EngineError& error) {
      answer = {.error = error.sqlState};
      error_ = error.what();
    }
    // 1.50 becomes 1.5 and 2.00 becomes 2, while 10 has no point and stays.
    for (std::string& row : answer.rows) row = std::regex_replace(row, kLastZeros, "$1");
    // Without ORDER BY the order of rows is left to the database, so it may not count as a
    // difference.
    if (sql.find(" ORDER BY ") == sql.npos) std::ranges::sort(answer.rows);
    return answer;
  }

  // A failure that is no refusal is reported even if both ways fail alike.
  bool hasDifference(const Phrase& statement) {
    const Answer answer = answerTo(statement, false), twin = answerTo(statement, true);
    isRefused_ = answer.isRefused() || twin.isRefused();
    failure_ = answer.error + twin.error;
    return !isRefused_ && (answer != twin || !failure_.empty());
  }

  void report(Phrase& statement) {
    // The failure is copied, as each hasDifference() overwrites failure_. Without comparing it, a
    // shortened statement that is merely bad SQL would pass for the difference looked for.
    const auto stillDiffers = [&, failure = failure_] {
      return hasDifference(statement) && failure_ == failure;
    };
    shorten(statement, stillDiffers);
    for (std::vector<Row>& rows : tables_) {
      // Going from the last row to the first, a row put back at i does not move those still to be
      // tried.
      for (size_t i = rows.size(); i-- > 0;) {
        const Row row = rows[i];
        rows.erase(rows.begin() + i);
        fill();
        if (!stillDiffers()) rows.insert(rows.begin() + i, row);
      }
    }
    // The last row tried may have been put back into tables_ but not yet into the sources.
    fill();
    for (size_t table = 0; table < kTables; ++table)
      if (!tables_[table].empty()) std::cout << insertion(table, tables_[table]) << "\n";
    for (const bool asTwin : {false, true}) {
      const Answer answer = answerTo(statement, asTwin);
      std::cout << statement.write(asTwin) << "\n";
      if (!answer.error.empty()) std::cout << "    " << error_ << "\n";
      for (const std::string& row : answer.rows) std::cout << "    " << row << "\n";
    }
  }

  std::vector<std::unique_ptr<Source>> sources_;
  Tables tables_;
  std::string error_, refusal_;
  bool isRefused_ = false;  // one of the last two statements
  std::string failure_;     // their SQLSTATEs
  unsigned answered_ = 0, refused_ = 0, differences_ = 0;
};

int run(const std::vector<std::string>& words) {
  unsigned count = 10'000, seed = std::random_device()();
  std::vector<std::string> sources;
  for (size_t i = 0; i < words.size(); ++i) {
    if (i + 1 < words.size() && (words[i] == "--count" || words[i] == "--seed")) {
      (words[i] == "--count" ? count : seed) = std::stoul(words[i + 1]);
      ++i;
    } else {
      sources.push_back(words[i]);
    }
  }
  if (sources.empty()) std::cout << kUsage;
  bool well = !sources.empty();
  for (const std::string& name : sources) {
    std::cout << name << ", from seed " << seed << ": " << std::flush;
    // Lives for one round of the loop, so the databases of one source are cleared before the next
    // makes its tables.
    Check check(name);
    for (unsigned i = 0; i < count; i += kStatementsPerSeed)
      check.run(seed + i / kStatementsPerSeed);
    // Unlike &&, this calls summarize(), which also prints, after an earlier source has failed.
    well &= check.summarize();
  }
  return well ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace
}  // namespace same_answers

int main(int count, char** words) {
  try {
    return same_answers::run({words + 1, words + count});
  } catch (const std::exception& error) {
    std::cerr << "same_answers: " << error.what() << '\n';
    return EXIT_FAILURE;
  }
}
