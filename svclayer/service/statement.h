// A statement, which the protocol calls a cursor: what the client has defined for it, and how far
// it has read the current result.
#pragma once

#include <exception>
#include <memory>

#include "svclayer/service/logon.h"
#include "svclayer/service/variable.h"

namespace svclayer {

struct BREMDBSTMT;

struct BREMSTMT {
  enum class Rows {
    // Nothing has run, the cursor was closed, or fetching failed.
    kNoResult,
    kBeforeFirst,
    // The columns hold the row that the client received last.
    kDelivered,
    // The columns hold a row that did not fit into the last reply.
    kKept,
    kAfterLast,
  };

  explicit BREMSTMT(BREMLOGON& logon);
  ~BREMSTMT();

  // Drops what is left of the current result.
  void resetRows(Rows newState) {
    rows = newState;
    fetchError = nullptr;
  }

  BREMLOGON& logon;
  BREMVAR columns;
  BREMVAR parameters;
  Rows rows = Rows::kNoResult;
  // Held back for the next Fetch, so that the rows before it reach the client.
  std::exception_ptr fetchError;
  // The output parameters hold the values of the last execution.
  bool outputAvailable = false;

  std::unique_ptr<BREMDBSTMT> database;
};

}  // namespace svclayer
