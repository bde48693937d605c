// Ties the life of a statement to that of its record in the bridge.
#include "svclayer/service/statement.h"

#include "svclayer/service/bridge/database_statement.h"

namespace svclayer {

BREMSTMT::BREMSTMT(BREMLOGON& logon) : logon(logon), database(BREMDB_Open(logon)) {}
BREMSTMT::~BREMSTMT() = default;

}  // namespace svclayer
