// The engine's statement: a text, the query made of it, and one execution at a time.
//
// Three trees hold its memory. `tree` lasts as long as the statement, `queryTree` until the next
// prepare, `executionTree` until the execution is closed.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/connection.h"
#include "platform/scoped_value.h"

namespace engine {

class Evaluator;

// The type that the literal of a marker's value would have.
struct OperandType {
  int code = 0;    // 0: there is no value yet, or it is NULL
  int number = 0;  // for a text that says a number, the type of that number
  bool operator==(const OperandType&) const = default;
};

struct DamStmt {
  DamStmt(DamConn& connection, XmTree& tree)
      : connection(connection), tree(tree), fetchBlockSize(connection.properties.fetchBlockSize) {}

  // Fails if the statement was cancelled or its time is up. Cheap enough for every row that the
  // engine has at hand: it reads the clock only now and then.
  void checkAbort() {
    if (cancelled.load(std::memory_order_relaxed) ||
        ((deadline || showWork) && ++abortChecks_ % 256 == 0)) {
      checkCancelAndTimeout();
    }
  }
  // The same for a row that somebody else has brought, who may have been slow.
  void checkAbortAfterWait() {
    if (cancelled.load(std::memory_order_relaxed) || deadline || showWork) checkCancelAndTimeout();
  }
  void checkCancelAndTimeout();
  // Whether that would fail, for those who say so in their own way.
  bool isAskedToStop() const { return cancelled || isOutOfTime(); }
  bool isOutOfTime() const;
  // Starts the time-out of a prepare or an execution. The executions of a series share one.
  void startClock();
  // What passes between two fetches is the application's time, and doesn't count. Resuming fails
  // if the time was up already: `checkAbort` may not have noticed.
  void pauseClock();
  void resumeClock();

  DamConn& connection;
  XmTree& tree;
  XmTree* queryTree = nullptr;
  XmTree* executionTree = nullptr;
  ErrorList errors;

  std::u16string text;
  SqlStmtNode* query = nullptr;
  Evaluator* evaluator = nullptr;                // of the running execution
  SqlStmtNode* currentTableStatement = nullptr;  // the one last handed to the provider
  void* providerData = nullptr;                  // DAM_INFO_IP_STMT_DATA

  class FileChanges* fileChanges = nullptr;  // while it changes the built-in store
  class StoreView* storeView = nullptr;      // while it reads it
  // Called now and then, if other machines would else take a long change for an abandoned one.
  std::function<void()> showWork;

  int64_t maxRows = 0;  // 0 is no limit
  int fetchBlockSize;
  int queryTimeout = 0;  // seconds; 0 is none
  bool uniqueResultRequested = false;
  bool translatesView = false;  // it only validates the query of a coordinator's view

  // Cleared by each prepare.
  bool passThrough = false;  // the provider asked for it
  int derivedTableCount = 0;
  std::u16string wholeText;  // of a change that a listed data source of our own makes by itself
  std::vector<OperandType> operandTypes;          // by marker, as the plan assumes them; or empty
  struct BoundDefinition* definitions = nullptr;  // taken from the schema database; in `queryTree`
  bool hasOutdatedPlan = false;  // an execution has found that one of them has changed
  // An execution has undone its change, since others have changed what it had read. It can run
  // anew.
  bool wasOvertaken = false;
  int repeats = 0;          // for that reason, of the running one
  bool runsAtOnce = false;  // they were taken by the same call that now executes the statement

  int64_t deadline = 0;  // milliseconds of the coarse clock; 0 while no time-out runs
  int64_t seriesDeadline = 0;
  std::atomic<bool> cancelled = false;

 private:
  std::optional<int64_t> timeLeft_;  // of a clock that is paused; negative if it ran out before
  unsigned abortChecks_ = 0;
};

// While the provider describes tables for `statement`. It knows only the connection then, and has
// to stop for the statement's sake. Of nested ones, as for a view's query, the user's counts, which
// alone can be cancelled.
struct DescribingTables : platform::ScopedValue<DamStmt*> {
  explicit DescribingTables(DamStmt& statement)
      : DescribingTables(statement.connection.describedFor, statement) {}

 private:
  DescribingTables(DamStmt*& describedFor, DamStmt& statement)
      : ScopedValue(describedFor, describedFor ? describedFor : &statement) {}
};

// The clock of `DamStmt::deadline`.
int64_t coarseMilliseconds();

// The check before each call for rows: time-out, cancel, and whether the client is still there.
void checkQueryAbort(DamStmt& statement);

}  // namespace engine
