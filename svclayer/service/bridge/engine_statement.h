// One statement handle of the engine, and the values that come out of it.
#pragma once

#include "svclayer/service/bridge/database_logon.h"

namespace svclayer {

// Owns the handle. What fails in the engine is thrown as its Diagnostic.
class EngineStatement {
 public:
  explicit EngineStatement(BREMDBLOGON& database);
  EngineStatement(const EngineStatement&) = delete;
  ~EngineStatement();

  LfdsStmt* handle() const { return handle_; }
  BREMIPENV& environment() const { return database_.environment; }
  void check(LFDS_STATUS status, const char* call) const {
    if (status != LFDS_SUCCESS) database_.check(status, call, handle_);
  }
  bool warnUnless(LFDS_STATUS status, const char* call) const {
    return database_.warnUnless(status, call, handle_);
  }

  // Runs an engine call that may take long, so that an interrupt can cancel it.
  template <typename Call>
  LFDS_STATUS interruptible(Call call) const {
    database_.activeStatement.store(handle_, std::memory_order_release);
    const LFDS_STATUS status = call();
    database_.activeStatement.store(nullptr, std::memory_order_relaxed);
    return status;
  }

  int32_t columnCount() const;
  // One of the yes-or-no keys of LFDS_get_stmt_info.
  bool has(int32_t key) const;
  // What a change that has succeeded says all the same.
  void passWarningOn() const;
  // The trace puts what the next three do down to `step`.
  //
  // Moves to the next row; false at the end of the result.
  bool fetch(const char* step = "BRLF_FetchRow") const;
  // Reads a column, counted from 0, of the current row. With `raw`, the value's bytes are taken as
  // the engine holds them.
  void read(const char* step, int32_t column, Value& value, bool raw = false) const;
  // All columns of the current row.
  void readRow(const char* step, std::vector<Value>& row) const;

 private:
  [[noreturn]] void fail(const char* step, LFDS_STATUS status, const char* call,
                         std::optional<int32_t> column = {}) const;

  BREMDBLOGON& database_;
  LfdsStmt* handle_ = nullptr;
};

// Calls an entry that takes the statement first: plainly, throwing its failure, or open to an
// interrupt.
#define STATEMENT_CALL(statement, entry, ...) \
  ENGINE_CALL((statement).environment(), entry, (statement).handle() __VA_OPT__(, ) __VA_ARGS__)
#define CHECKED_CALL(statement, entry, ...) \
  (statement).check(STATEMENT_CALL(statement, entry, __VA_ARGS__), #entry)
#define LONG_CALL(statement, entry, ...) \
  (statement).interruptible([&] { return STATEMENT_CALL(statement, entry, __VA_ARGS__); })

// Takes a value that is not a chain of pieces from the engine's form. False when `bytes` is too
// short for the type.
bool decodeEngineValue(int16_t type, std::string_view bytes, const TypeInfoArray& types,
                       Value& value);

}  // namespace svclayer
