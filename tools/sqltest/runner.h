// Runs the records of scripts, says what differs, and counts. An answer that is wrong is counted
// apart from a refusal, which only says that the dialect lacks something.
#pragma once

#include <iosfwd>
#include <map>

#include "tools/sqltest/database.h"
#include "tools/sqltest/script.h"

namespace sqltest {

struct Counts {
  int passed = 0;
  int wrong = 0;
  int refused = 0;
  int skipped = 0;  // by a condition, or because the script ended early
};

class Runner {
 public:
  // With `allowUnsupported` a refusal is no failure, and is only counted.
  Runner(std::ostream& out, bool allowUnsupported)
      : out_(out), allowUnsupported_(allowUnsupported) {}

  void run(const std::string& name, const std::vector<Record>& records, Database& database);
  void printSummary() const;

  const Counts& total() const { return total_; }
  bool succeeded() const { return !total_.wrong && (allowUnsupported_ || !total_.refused); }

 private:
  struct Refusals {
    int count = 0;
    std::string firstPlace;
  };

  // These return the difference, which is empty when there is none.
  std::string checkStatement(const Record& record, const Answer& answer) const;
  std::string checkQuery(const Record& record, const Answer& answer);
  void noteRefusal(const std::string& place, const Record& record, const std::string& error);

  std::ostream& out_;
  const bool allowUnsupported_;
  Counts total_;
  std::map<std::string, Refusals> refusals_;  // by message

  // Of the running script.
  std::map<std::string, std::string> hashOfLabel_;
  size_t hashThreshold_ = 0;
};

}  // namespace sqltest
