// Takes a packet apart, hands each sub-request to its verb and puts the reply together. The frame
// of a chain is checked before its first verb runs, so a packet that was cut short has no effect.
#include "svclayer/service/request.h"

#include <algorithm>

#include "platform/text.h"
#include "svclayer/runtime/strings.h"

namespace svclayer {
namespace {

using namespace protocol;

constexpr size_t kLongestReplyToStranger = 64 << 10;

enum VerbFlag {
  // The verb decides itself what it does for a client that has not authenticated.
  kOpenToAll = 1,
  // Its bodies may hold passwords, and stay out of the trace.
  kSecret = 2,
  // Served only in a process of the service, not inside an application.
  kHostedOnly = 4,
};

struct VerbRow {
  void (*serve)(CVPREQUEST&);
  // What the client reads of the reply even when the verb has failed.
  std::span<const int32_t> failureCounts = {};
  int flags = 0;
};

// What stands in the body of a failed verb's reply, as compact numbers.
//
// Fetch: its count of rows and whether more follow, both 0. These two take four bytes each, and a
// compact 0 is one zero byte, so it takes eight.
constexpr int32_t kFailedFetch[8] = {};
// An unknown row count, the kind of result, and no news of the transaction.
constexpr int32_t kFailedExecution[] = {-1, int32_t(ResultKind::RowCount), 0};
constexpr int32_t kFailedNextResult[] = {-1, int32_t(ResultKind::NoMoreResults)};
// ExecArray: no rows and no statuses. NImmediate: no failing statement, and the kind of result.
constexpr int32_t kNothingExecuted[] = {0, 0};
constexpr int32_t kFailedXa[] = {kXaResourceManagerError};

const char* nameOf(Verb verb) { return CVPASSTR_cvpVerbAsString(uint32_t(verb), "unknown"); }

void refuseVerb(CVPREQUEST& request) {
  const Verb verb = request.diagnostics.currentVerb;
  BREMERROR_Raise(message::kUnknownVerb,
                  std::to_string(uint32_t(verb)) + " (" + nameOf(verb) + ")");
}

// Has no default, so that a new verb must be given its place.
VerbRow rowOf(Verb verb) {
  switch (verb) {
    case Verb::Fetch: return {verbs::fetch, kFailedFetch};
    case Verb::Exec: return {verbs::exec, kFailedExecution};
    case Verb::ExecDirect: return {verbs::execDirect, kFailedExecution};
    case Verb::ExecArray: return {verbs::execArray, kNothingExecuted};
    case Verb::ExecRSN: return {verbs::execRsn};
    case Verb::NextResult: return {verbs::nextResult, kFailedNextResult};
    case Verb::NImmediate: return {verbs::nImmediate, kNothingExecuted};
    case Verb::Associate: return {verbs::associate};
    case Verb::Open: return {verbs::open};
    case Verb::Close: return {verbs::close};
    case Verb::CloseCursor: return {verbs::closeCursor};
    case Verb::DefineDescribe: return {verbs::defineDescribe};
    case Verb::DefineDescribeParam: return {verbs::defineDescribeParam};
    case Verb::GetDescribe: return {verbs::getDescribe};
    case Verb::GetDescribeParam: return {verbs::getDescribeParam};
    case Verb::ExtendedDefine: return {verbs::extendedDefine};
    case Verb::FreeVariables: return {verbs::freeVariables};
    case Verb::PartialBind: return {verbs::partialBind};
    case Verb::PartialFetch: return {verbs::partialFetch};
    case Verb::Commit: return {verbs::commit};
    case Verb::Rollback: return {verbs::rollback};
    case Verb::Logoff: return {verbs::logoff};
    case Verb::Logon: return {verbs::logon, {}, kSecret};
    case Verb::Provide: return {verbs::provide, {}, kOpenToAll};
    case Verb::Admin: return {verbs::admin, {}, kOpenToAll | kSecret};
    case Verb::Management: return {verbs::management, {}, kHostedOnly | kSecret};
    case Verb::Monitor: return {verbs::monitor, {}, kHostedOnly | kSecret};
    case Verb::QueryEventLog: return {verbs::queryEventLog, {}, kHostedOnly | kSecret};
    case Verb::Authenticate: return {verbs::authenticate, {}, kOpenToAll | kSecret};
    case Verb::XaOpen:
    case Verb::XaClose:
    case Verb::XaStart:
    case Verb::XaPrepare:
    case Verb::XaCommit:
    case Verb::XaRollback:
    case Verb::XaEnd:
    case Verb::XaRecover:
    case Verb::XaForget: return {verbs::refuseXa, kFailedXa};
    case Verb::SetSavepoint:
    case Verb::RollbackToSavepoint:
    case Verb::ReleaseSavepoint:
    case Verb::GetLobLength:
    case Verb::GetLobPosition:
    case Verb::GetLobData:
    case Verb::SetLobData:
    case Verb::LobTruncate: return {verbs::doNothing};
    // No request of their own, or none that this service serves.
    case Verb::Chain:
    case Verb::GetDiagnostic:
    case Verb::LogonForXA:
    case Verb::PutVarDef:
    case Verb::GetVarDef:
    case Verb::AllocConnect:
    case Verb::DoConnect:
    case Verb::Disconnect:
    case Verb::Cancel:
    case Verb::LogMessage: break;
  }
  return {refuseVerb, {}, kSecret};
}

// Where the body of a sub-request lies in the packet.
struct SubRequest {
  Verb verb;
  uint64_t start, end;
};

std::vector<SubRequest> readChain(Reader& in) {
  std::vector<SubRequest> chain;
  for (size_t left = in.checkedCount(in.fullNumber()); left > 0; --left) {
    const auto verb = Verb(in.unsignedNumber());
    // A body with its length in front has the form of a binary value. It is only passed over here.
    const size_t length = in.binary().size();
    chain.push_back({verb, in.stream.position - length, in.stream.position});
    if (in.number() != kSubRequestEndMark)
      BREMERROR_Raise(message::kMalformedPacket, "a sub-request lacks its end mark");
  }
  in.expectEnd();
  return chain;
}

void raiseError(CVPREQUEST& request, BREV_EventId id, int32_t code, std::u16string_view text) {
  request.connection.events.raise(id, [&](AttributeList& attributes) {
    attributes.add(kBREM_EVATTRIB_ERRORCODE, code)
        .add(kBREM_EVATTRIB_ERRORMESSAGE, eventText(platform::toUtf8(text)));
  });
}

void traceBody(CVPREQUEST& request, const VerbRow& row, const char* what, const STRM_Stream& stream,
               uint64_t start, uint64_t end) {
  BREMTRACE& trace = request.connection.trace;
  if (!trace.wants(kTracePackets)) return;
  trace.write(kTracePackets, "Connection %u: %s of %s, %zu bytes", request.connection.number, what,
              nameOf(request.diagnostics.currentVerb), end - start);
  const std::string_view body(reinterpret_cast<const char*>(stream.payload) + start, end - start);
  if (!(row.flags & kSecret) && !mayHoldPassword(body)) trace.dump(body);
}

// Runs one verb and writes the body of its reply. False when it has failed.
bool serveVerb(CVPREQUEST& request, const SubRequest& subRequest) {
  STRM_Stream &in = request.in.stream, &out = request.out.stream;
  BREMDIAG& diagnostics = request.diagnostics;
  const VerbRow row = rowOf(subRequest.verb);
  const uint64_t replyStart = out.position;
  diagnostics.currentVerb = subRequest.verb;
  request.failureCounts.assign(row.failureCounts.begin(), row.failureCounts.end());
  SERVICE_TRACE(request.connection.trace, kTraceRequests, "Connection %u: %s",
                request.connection.number, nameOf(subRequest.verb));
  traceBody(request, row, "request", in, subRequest.start, subRequest.end);
  in.limitReadsTo(subRequest.end);
  STRM_SkipBytes(&in, subRequest.start - in.position);

  try {
    if (!(row.flags & kOpenToAll)) request.requireAuthentication();
    if ((row.flags & kHostedOnly) && !request.connection.peer) refuseVerb(request);
    row.serve(request);
    traceBody(request, row, "reply", out, replyStart, out.position);
    return !request.hasFailedWithReply;
  } catch (const ServiceError& error) {
    if (error.message.isFatal()) throw;
    diagnostics.add(diagnostics.make(DiagnosticType::Error, error.message, error.argument));
  } catch (const Diagnostic& error) {
    diagnostics.add(error);
  }
  // The verb may have written half of its reply.
  out.truncateTo(replyStart);
  for (int32_t count : request.failureCounts) request.out.number(count);
  return false;
}

void writeDiagnostics(CVPREQUEST& request) {
  Writer& out = request.out;
  out.number(request.diagnostics.records.size());
  for (const Diagnostic& record : request.diagnostics.records) {
    SERVICE_TRACE(request.connection.trace,
                  record.type == DiagnosticType::Error ? kTraceError : kTraceWarning,
                  "Connection %u: %s: %s", request.connection.number, nameOf(record.verb),
                  platform::toUtf8(record.text).c_str());
    if (record.type == DiagnosticType::Error)
      raiseError(request, kBREV_ERROR, record.nativeCode, record.text);
    out.text(record.text);
    out.number(record.nativeCode);
    out.number(record.type);
    out.number(record.component);
    out.unsignedNumber(uint32_t(record.verb));
    out.number(record.column);
    out.number(0);  // the row
  }
}

template <typename WriteBody>
void writeSubReply(Writer& out, Verb verb, WriteBody writeBody) {
  out.unsignedNumber(uint32_t(verb));
  const size_t lengthPlace = out.placeholder();
  writeBody();
  out.fill(lengthPlace, out.stream.position - lengthPlace - sizeof(int32_t));
  out.number(kSubRequestEndMark);
  if (out.stream.error != STRM_Stream::kSound) throw std::bad_alloc();
}

// When the second of three sub-requests fails, the third is not run, and the reply is
//
//   3, 2, {the first's reply}, {the second's failure counts}, {GetDiagnostic: the error}
//
// where 3 counts the sub-replies and 2 is the failing position, which is 0 when all went well.
void serveChain(CVPREQUEST& request) {
  const std::vector<SubRequest> chain = readChain(request.in);
  Writer& out = request.out;
  const size_t countPlace = out.placeholder();
  const size_t failingPlace = out.placeholder();
  int32_t count = 0;
  bool succeeded = true;
  for (const SubRequest& subRequest : chain) {
    writeSubReply(out, subRequest.verb, [&] { succeeded = serveVerb(request, subRequest); });
    ++count;
    if (!succeeded) break;
    if (out.stream.position > kLongestReplyToStranger &&
        !request.connection.authentication.isComplete())
      BREMERROR_Raise(message::kInvalidRequest, "it asks for too much before authenticating");
  }
  if (!succeeded) out.fill(failingPlace, count);
  if (!request.diagnostics.records.empty()) {
    writeSubReply(out, Verb::GetDiagnostic, [&] { writeDiagnostics(request); });
    ++count;
  }
  out.fill(countPlace, count);
}

// A verb outside a chain has its diagnostics right behind its reply.
void serveAlone(CVPREQUEST& request, Verb verb) {
  const STRM_Stream& in = request.in.stream;
  serveVerb(request, {verb, in.position, in.position + in.remaining()});
  if (!request.diagnostics.records.empty()) writeDiagnostics(request);
}

void servePacket(CVPREQUEST& request) {
  if (request.in.fullNumber() != request.connection.level)
    BREMERROR_Raise(message::kMalformedPacket, "it is not of the agreed protocol level");
  const auto verb = Verb(request.in.fullNumber());
  const size_t codePlace = request.out.placeholder();
  if (verb == Verb::Chain)
    serveChain(request);
  else
    serveAlone(request, verb);
  request.out.fill(codePlace, int32_t(request.diagnostics.returnCode()));
  if (request.out.stream.error != STRM_Stream::kSound) throw std::bad_alloc();
}

// The exception that is being handled, in the service's terms.
ServiceError currentFatalError() {
  try {
    throw;
  } catch (const ServiceError& error) {
    return error;
  } catch (const std::bad_alloc&) {
    return {message::kNoMemory, {}};
  } catch (const std::exception& error) {
    return {message::kStepFailed, error.what()};
  }
}

}  // namespace

void CVPREQUEST::requireAuthentication() const {
  if (!connection.authentication.isComplete())
    BREMERROR_Raise(message::kNotAuthenticated, nameOf(diagnostics.currentVerb));
}

void BREMSRVC_RecvCVPVerb(CVPREQUEST& request) {
  BREMCONN& connection = request.connection;
  const bool hadLoggedOn = connection.hasLoggedOn;
  request.out.fullNumber(connection.level);
  const uint64_t afterLevel = request.out.stream.position;
  try {
    servePacket(request);
  } catch (...) {
    const ServiceError error = currentFatalError();
    // The client will not learn the numbers of these cursors, nor of a new code page.
    for (uint16_t cursor : request.openedCursors) connection.closeStatement(cursor);
    connection.hasLoggedOn = hadLoggedOn;

    const std::u16string text =
        messageText(error.message, error.argument, request.diagnostics.locale);
    // Fatal errors are traced by default, and a stranger must not be able to fill the disk.
    const bool isStranger = connection.peer && !connection.authentication.isComplete();
    SERVICE_TRACE(connection.trace, isStranger ? kTraceError : kTraceFatal, "Connection %u: %s",
                  connection.number, platform::toUtf8(text).c_str());
    raiseError(request, kBREV_ERROR_INTERNAL, globalNumberOf(error.message), text);
    request.out.stream.truncateTo(afterLevel);
    request.out.fullNumber(int32_t(ReturnCode::Failure));
    request.out.text(text);
  }
}

}  // namespace svclayer
