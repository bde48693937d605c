// One execution of a planned statement, as the statement driver sees it: run it, take its rows one
// at a time, close it. Whether the next row comes from memory, from the provider's next block or
// from disk is hidden here.
#pragma once

#include <cstdint>

#include "engine/base/statement.h"

namespace engine {

struct SqlRow;

// How far a result had come when it was opened.
enum class ResultState {
  kComplete = 0,
  kPending = 4,         // the provider holds more rows
  kOnDisk = 5,          // complete, and read back from the cache
  kMoreResultSets = 9,  // complete, and a procedure has another
};

// A function that isn't const may throw Failure; after that only `close` may be called.
class Execution {
 public:
  virtual ~Execution() = default;

  // Runs the statement up to its first block of rows, or to its end if it has none.
  virtual ResultState open() = 0;

  // The rows affected, or those of the current result set that were known when it was opened.
  virtual int64_t rowCount() const = 0;

  // The next row of the current result set, or null at its end. It has the layout of the root's
  // result table and stays valid until the next call. The root's TOP is the caller's to apply.
  virtual const SqlRow* nextRow() = 0;

  // Whether a procedure has announced another result set; the last block of rows can do so.
  virtual bool hasNextResultSet() const { return false; }
  // Drops the rows that the provider still holds. Only then is it certain what follows them.
  virtual void skipRestOfResultSet() {}
  virtual ResultState openNextResultSet() { return ResultState::kComplete; }
  // A procedure's output parameters, laid out by its output table; null without any.
  virtual const SqlRow* outputRow() const { return nullptr; }

  // Closes what the provider has pending and ends every query that was started, all of them even
  // if one fails. Closing again does nothing.
  virtual void close() = 0;
};

// Makes the execution of `statement.query`, not yet open. It lives in `statement.executionTree`,
// with all its rows and files.
Execution& executeStatement(DamStmt& statement);

}  // namespace engine
