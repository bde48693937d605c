// Holds the engine against itself: statements.h says how.
#include <algorithm>
#include <iostream>
#include <regex>

#include "tests/engine/same_answers/sources.h"

namespace same_answers {
namespace {

constexpr char kUsage[] = R"(Usage: same_answers [--count N] [--seed N] SOURCE...
Tries N random statements (10,000) on each source. Whatever is answered in two ways is printed, in as
few words and on as few rows as show it. Its seed with --count 100 repeats it.

  store        the built-in store
  1KB          the same with so little memory. With 24KB one of two joined tables mostly fits
  files        data files
  pg+maria...  tables in PostgreSQL (pg), MariaDB (maria), SQLite (lite), or in two or three of them
)";

constexpr unsigned kStatementsPerSeed = 100, kSecondsPerStatement = 10;
const std::regex kParameter(R"(\?([^?]*)\?)");  // ?3? is a marker and its value
// Of 1 and 1.00 a DISTINCT keeps either. The driver shows both as 1.00.
const std::regex kLastZeros(R"((\.\d*[1-9])0+\||\.0+\|)");

struct Answer {
  std::string error;  // its SQLSTATE
  std::vector<std::string> rows;

  bool operator==(const Answer&) const = default;
  // One of two ways may look at a value that makes it fail, be no way to change another database,
  // or take too long.
  bool mayFailAlone() const {
    return error.starts_with("22") || error == "HYC00" || error == "HYT00";
  }
};

class Check {
 public:
  explicit Check(Source& source) : source_(source) {}

  void run(unsigned seed) {
    Random random(seed);
    tables_ = randomTables(random);
    source_.fill(tables_);
    for (unsigned i = 0; i < kStatementsPerSeed; ++i) {
      Phrase statement = randomStatement(random, source_.mayChange());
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
    return differences_ == 0 && refused_ < answered_ / 10;
  }

 private:
  static void bind(support::Statement& statement, int marker, const std::string& literal) {
    if (literal.front() == '\'')
      statement.bind(marker, literal.substr(1, literal.size() - 2));
    else
      statement.bind(marker, literal,
                     literal.find('.') == literal.npos ? LFDS_TYPE_INTEGER : LFDS_TYPE_DOUBLE);
  }

  Answer answerTo(const std::string& sql) {
    Answer answer;
    support::Connection& connection = source_.connection();
    try {
      support::Statement statement(connection, std::regex_replace(sql, kParameter, "?"));
      statement.check(connection.engine().api().LFDS_set_stmt_info(
          statement.handle(), LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, kSecondsPerStatement));
      int marker = 0;
      for (std::sregex_iterator found(sql.begin(), sql.end(), kParameter), end; found != end;
           ++found)
        bind(statement, marker++, found->str(1));
      const int64_t changed = statement.execute();
      if (sql.starts_with("SELECT")) {
        for (const std::string& row : statement.rows())
          answer.rows.push_back(std::regex_replace(row, kLastZeros, "$1|"));
      } else if (changed > 0) {
        for (size_t table = 0; table < kTables; ++table)
          for (const std::string& row : connection.rows("SELECT * FROM " + nameOf(table)))
            answer.rows.push_back(nameOf(table) + ": " + row);
        source_.fill(tables_);
      }
    } catch (const support::EngineError& error) {
      answer = {.error = error.sqlState};
      error_ = error.what();
    }
    std::ranges::sort(answer.rows);
    return answer;
  }

  bool hasDifference(const Phrase& statement) {
    const Answer answer = answerTo(statement.write(false)), twin = answerTo(statement.write(true));
    isRefused_ = !answer.error.empty() && !twin.error.empty();
    failure_ = answer.error + twin.error;
    return !isRefused_ && answer != twin && !answer.mayFailAlone() && !twin.mayFailAlone();
  }

  void report(Phrase& statement) {
    const auto stillDiffers = [&, failure = failure_] {
      return hasDifference(statement) && failure_ == failure;
    };
    shorten(statement, stillDiffers);
    for (std::vector<Row>& rows : tables_) {
      for (size_t i = rows.size(); i-- > 0;) {
        const Row row = rows[i];
        rows.erase(rows.begin() + i);
        source_.fill(tables_);
        if (!stillDiffers()) rows.insert(rows.begin() + i, row);
      }
    }
    source_.fill(tables_);
    for (size_t table = 0; table < kTables; ++table)
      if (!tables_[table].empty()) std::cout << insertion(table, tables_[table]) << "\n";
    for (const bool asTwin : {false, true}) {
      const std::string sql = statement.write(asTwin);
      const Answer answer = answerTo(sql);
      std::cout << sql << "\n";
      if (!answer.error.empty()) std::cout << "    " << error_ << "\n";
      for (const std::string& row : answer.rows) std::cout << "    " << row << "\n";
    }
  }

  Source& source_;
  Tables tables_;
  std::string error_, refusal_;
  // Whether both of the last two statements have failed, and the SQLSTATE of one that has.
  bool isRefused_ = false;
  std::string failure_;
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
    const std::unique_ptr<Source> source = openSource(name);
    std::cout << name << ", from seed " << seed << ": " << std::flush;
    Check check(*source);
    for (unsigned i = 0; i < count; i += kStatementsPerSeed)
      check.run(seed + i / kStatementsPerSeed);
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
