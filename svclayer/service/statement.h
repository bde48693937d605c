// A statement, which the protocol calls a cursor: what the client has defined for it, and how far
// it has read the current result.
#pragma once

#include <exception>
#include <memory>

#include "svclayer/events/event.h"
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

  BREMSTMT(BREMLOGON& logon, uint16_t number);
  ~BREMSTMT();

  // Drops what is left of the current result.
  void resetRows(Rows newState);

  // These raise the statement's events. The first comes before any work on the text, and is sent at
  // once: that work may take long, and then an administrator looks for just this statement.
  void announce(std::u16string_view sql);
  void noteExecuted(int32_t rowCount);
  void noteFetched(int32_t rowCount);

  BREMLOGON& logon;
  BREMVAR columns;
  BREMVAR parameters;
  Rows rows = Rows::kNoResult;
  // Held back for the next Fetch, so that the rows before it reach the client.
  std::exception_ptr fetchError;
  // The output parameters hold the values of the last execution.
  bool outputAvailable = false;

  std::unique_ptr<BREMDBSTMT> database;

 private:
  template <typename Fill>
  void raise(BREV_EventId id, Fill fill);
  void raise(BREV_EventId id);

  const uint16_t number_;
  // As events show it; kept only if one does.
  std::string text_;
  bool hasOpenResult_ = false;
};

}  // namespace svclayer
