// Ties the life of a statement to that of its record in the bridge, and raises its events.
#include "svclayer/service/statement.h"

#include "platform/text.h"
#include "svclayer/service/bridge/database_statement.h"
#include "svclayer/service/connection.h"

namespace svclayer {

template <typename Fill>
void BREMSTMT::raise(BREV_EventId id, Fill fill) {
  logon.connection.events.raise(
      id, [&](AttributeList& list) { fill(list.add(kBREM_EVATTRIB_STATEMENTID, number_)); });
}

void BREMSTMT::raise(BREV_EventId id) {
  raise(id, [](AttributeList&) {});
}

BREMSTMT::BREMSTMT(BREMLOGON& logon, uint16_t number)
    : logon(logon), database(BREMDB_Open(logon)), number_(number) {
  raise(kBREV_STATEMENT_OPENED);
}

BREMSTMT::~BREMSTMT() {
  resetRows(Rows::kNoResult);
  raise(kBREV_STATEMENT_CLOSED);
}

void BREMSTMT::resetRows(Rows newState) {
  rows = newState;
  fetchError = nullptr;
  if (std::exchange(hasOpenResult_, newState == Rows::kBeforeFirst)) raise(kBREV_CURSOR_CLOSED);
  if (hasOpenResult_) raise(kBREV_CURSOR_OPENED);
}

void BREMSTMT::announce(std::u16string_view sql) {
  SessionEvents& events = logon.connection.events;
  if (events.wants(kBREV_STATEMENT_PREPARED) || events.wants(kBREV_STATEMENT_EXECUTED))
    text_ = eventText(platform::toUtf8(sql));
  raise(kBREV_STATEMENT_PREPARED,
        [&](AttributeList& list) { list.add(kBREM_EVATTRIB_STATEMENT, text_); });
  events.flush();
}

void BREMSTMT::noteExecuted(int32_t rowCount) {
  raise(kBREV_STATEMENT_EXECUTED, [&](AttributeList& list) {
    list.add(kBREM_EVATTRIB_STATEMENT, text_)
        .add(kBREM_EVATTRIB_ROWSAFFECTED, std::max(rowCount, 0));
  });
}

void BREMSTMT::noteFetched(int32_t rowCount) {
  raise(kBREV_ROWS_FETCHED,
        [&](AttributeList& list) { list.add(kBREM_EVATTRIB_ROWSFETCHED, rowCount); });
}

}  // namespace svclayer
