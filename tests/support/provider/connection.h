// One connection of the test provider: what its script has set, its log, and its open work.
// README.md describes the script.
#pragma once

#include <cstdio>
#include <set>

#include "tests/support/provider/tables.h"

namespace provider {

// The ways to read a table, beside scanning it. They can be combined.
enum Mode : unsigned {
  kSearchList = 1,
  kIndex = 2,
  kRestrictionLists = 4,
  kIntersectSets = 8,
  kUnionSets = 16,
  kFetchBlocks = 32,
  kBlockJoin = 64,
  kTableRowSet = 128,
  kJoinRowSets = 256,
  kOwnSteps = 512,
  kPassThrough = 1024,
  kBlind = 2048
};

struct Procedure {
  struct Parameter {
    Column column;
    int kind;
    std::string value;  // of an output: an input's name, or else a text
  };
  enum Kind { kInput = 1, kResultColumn = 3, kOutput = 4, kReturnValue = 5 };

  Name name;
  std::vector<Parameter> parameters;
  std::vector<std::string> results;  // tables
  std::string insertsInto;
  std::string omitted;  // a result column that gets no value
};

// What happens at an event whose line starts with `event`.
struct Trigger {
  std::string event;
  int64_t eventsToPass = 0;
  bool always = false;
  std::string errorState;  // empty for none
  bool wrongLength = false;
  std::optional<int> status;
  int sleepMilliseconds = 0;
};

// Work that goes on after DAM_RESULT_PENDING or DAM_MORE_RESULT_SETS.
struct Cursor {
  virtual ~Cursor() = default;
};

struct Connection {
  Connection(DAM_HDBC handle, std::shared_ptr<Database> database);
  ~Connection();

  void runScript(std::string_view script);
  bool supports(int question) const;
  bool has(unsigned wanted) const { return modes & wanted; }
  // Whether neither case nor trailing blanks are to be ignored, which `compare` can't do.
  bool comparesPlainly(DAM_HCOL column) const;
  // With the parts filled in that it leaves out.
  Name completed(Name name) const;

  // Logs an event, and does what the script has in store for it. False: spoil the next value.
  bool note(std::string_view event, std::string_view subject = {});
  // Logs how a query was served; with `Mode{}`, that it was scanned.
  void served(Mode mode, std::string_view table);

  // Null removes the row.
  void change(const TableRef& table, int64_t number, std::optional<Row> row);
  // Forgets a statement's cursor, and gives it away.
  std::unique_ptr<Cursor> takeCursor(DAM_HSTMT hstmt);

  const DAM_HDBC handle;
  const std::shared_ptr<Database> database;

  unsigned modes = 0;
  std::map<int, bool> support;
  std::map<int, std::string> information;
  std::vector<Procedure> procedures;
  std::vector<Trigger> triggers;
  bool postProcesses = false;  // in pass-through mode
  bool scriptJustRan = false;  // the commit that follows is no event

  UndoLog changes;
  std::vector<size_t> transactions;  // where in `changes` each has begun
  std::map<DAM_HSTMT, std::unique_ptr<Cursor>> cursors;
  std::set<DAM_HSTMT> startedQueries;

 private:
  void runCommand(const std::vector<std::vector<std::string>>& clauses);

  std::FILE* log_ = nullptr;
  std::string tallyFile_;
  std::map<std::string_view, int64_t> tally_;
};

// A number of dam_getInfo.
template <class Number>
Number ask(DAM_HDBC hdbc, DAM_HSTMT hstmt, int item) {
  Number number{};
  check(dam_getInfo(hdbc, hstmt, item, &number, sizeof number, nullptr));
  return number;
}

// The work of the entry points, by file.
int readTable(Connection& connection, DAM_HSTMT hstmt, int type);
int64_t changeTable(Connection& connection, DAM_HSTMT hstmt, int type);
bool canRunWholeQuery(Connection& connection, DAM_HSTMT hstmt);
int64_t runWholeStatement(Connection& connection, DAM_HSTMT hstmt, int type);
TableRef tableOfQuery(Connection& connection, DAM_HQUERY query);
int callProcedure(Connection& connection, DAM_HSTMT hstmt, int type, int64_t& rows);
// The table whose rows a dynamic procedure gives next, with the procedure's name.
std::pair<Name, TableRef> nextResultOf(Connection& connection, DAM_HSTMT hstmt);
void startTransaction(Connection& connection);
int endTransaction(Connection& connection, int kind);
int runXaOperation(Connection& connection, DAM_HSTMT hstmt, int operation, const DamXid* xid,
                   int flags);

}  // namespace provider
