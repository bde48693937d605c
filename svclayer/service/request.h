// One request while it is being served, and the verbs that serve its parts. A verb reads its body,
// does its work and writes its reply; it fails by throwing a ServiceError or a Diagnostic.
#pragma once

#include "svclayer/service/connection.h"
#include "svclayer/service/wire.h"

namespace svclayer {

struct CVPREQUEST {
  // Read a number from the request and find what it names.
  BREMLOGON& readLogon() { return connection.logon(in.unsignedNumber()); }
  BREMSTMT& readStatement() { return connection.statement(cursorNumber(in.unsignedNumber())); }
  uint32_t cursorNumber(uint32_t sent) const {
    return sent == protocol::kCursorOfChain && !openedCursors.empty() ? openedCursors.back() : sent;
  }
  // Throws unless the connection has authenticated.
  void requireAuthentication() const;

  BREMCONN& connection;
  BREMDIAG& diagnostics;
  Reader in;
  Writer out;
  std::vector<uint16_t> openedCursors = {};
  // The compact numbers that take the place of the verb's reply if it fails. They start as the
  // table of verbs has them.
  std::vector<int32_t> failureCounts = {};
  // Set by a verb that has added its error itself, and whose reply stays.
  bool hasFailedWithReply = false;
};

// Serves the whole packet.
void BREMSRVC_RecvCVPVerb(CVPREQUEST& request);

namespace verbs {

// administration_verbs.cpp
void admin(CVPREQUEST& request);
void management(CVPREQUEST& request);
void monitor(CVPREQUEST& request);
void queryEventLog(CVPREQUEST& request);

// connection_verbs.cpp
void authenticate(CVPREQUEST& request);
void provide(CVPREQUEST& request);
void logon(CVPREQUEST& request);
void logoff(CVPREQUEST& request);
void commit(CVPREQUEST& request);
void rollback(CVPREQUEST& request);
void defineDescribe(CVPREQUEST& request);
void defineDescribeParam(CVPREQUEST& request);
void nImmediate(CVPREQUEST& request);
void refuseXa(CVPREQUEST& request);
void doNothing(CVPREQUEST& request);

// statement_verbs.cpp
void open(CVPREQUEST& request);
void close(CVPREQUEST& request);
void closeCursor(CVPREQUEST& request);
void associate(CVPREQUEST& request);
void getDescribe(CVPREQUEST& request);
void getDescribeParam(CVPREQUEST& request);
void extendedDefine(CVPREQUEST& request);
void freeVariables(CVPREQUEST& request);
void partialBind(CVPREQUEST& request);
void exec(CVPREQUEST& request);
void execDirect(CVPREQUEST& request);
void execArray(CVPREQUEST& request);
void execRsn(CVPREQUEST& request);
void nextResult(CVPREQUEST& request);
void fetch(CVPREQUEST& request);
void partialFetch(CVPREQUEST& request);

}  // namespace verbs
}  // namespace svclayer
