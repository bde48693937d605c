// The XA verbs. The client keeps no record of transactions and passes return codes on as they come.
// The open string and the resource manager's number mean something only to the caller, so the
// service gets an empty text and 0 in their places.
#include "odbc/client/middleware/chain.h"

namespace odbc::middleware {
namespace {

using Part = platform::Callback<void(CCWorkArea&, STRM_Stream&)>;

// Each XA verb ends here. The request holds the logon's server number, what `writeSubject` puts, a
// 0 and the flags, in that order. The service's return code goes to `result`, apart from the
// returned Status, which tells how the verb itself went.
Status runXaVerb(Verb verb, Handle logon, int32_t flags, int32_t* result, Part writeSubject,
                 platform::Callback<void(STRM_Stream&, int32_t&)> readRest = {}) {
  // The lambdas may capture by reference because the dispatcher runs the verb to its end before it
  // returns.
  return LAMBIC_Dispatch(verb, logon, [&](CCWorkArea& work) {
    const auto write = [&](STRM_Stream& stream) {
      stream.putUnsigned(work.logon().serverNumber);
      writeSubject(work, stream);
      stream.putSigned(0);
      stream.putSigned(flags);
    };
    const auto read = [&](STRM_Stream& stream) {
      int32_t code = stream.getSigned();
      // `readRest` gets the code by reference, so what it changes there is what the caller sees.
      if (readRest) readRest(stream, code);
      // After a broken answer `*result` keeps its old value. A null `result` is allowed.
      if (stream.error == STRM_Stream::kSound) setIfWanted(result, code);
    };
    CCQ_Exchange(work, {write, read, read});
  });
}

Status onManager(Verb verb, Handle logon, int32_t flags, int32_t* result) {
  return runXaVerb(verb, logon, flags, result,
                   [](CCWorkArea&, STRM_Stream& stream) { STRM_PutEmptyString(&stream); });
}

Status onBranch(Verb verb, Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result) {
  return runXaVerb(verb, logon, flags, result, [xid](CCWorkArea& work, STRM_Stream& stream) {
    // Checked inside the handler because `require` throws `Failed`, which only the dispatcher
    // catches.
    work.require(xid, Message::MissingArgument);
    STRM_PutXID(&stream, xid);
  });
}

}  // namespace

Status CQXAOpen(Handle logon, int32_t flags, int32_t* result) {
  return onManager(Verb::XaOpen, logon, flags, result);
}
Status CQXAClose(Handle logon, int32_t flags, int32_t* result) {
  return onManager(Verb::XaClose, logon, flags, result);
}
Status CQXAStart(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result) {
  return onBranch(Verb::XaStart, logon, xid, flags, result);
}
Status CQXAEnd(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result) {
  return onBranch(Verb::XaEnd, logon, xid, flags, result);
}
Status CQXAPrepare(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result) {
  return onBranch(Verb::XaPrepare, logon, xid, flags, result);
}
Status CQXACommit(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result) {
  return onBranch(Verb::XaCommit, logon, xid, flags, result);
}
Status CQXARollback(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result) {
  return onBranch(Verb::XaRollback, logon, xid, flags, result);
}
Status CQXAForget(Handle logon, const STRM_XID* xid, int32_t flags, int32_t* result) {
  return onBranch(Verb::XaForget, logon, xid, flags, result);
}

Status CQXARecover(Handle logon, std::span<STRM_XID> xids, int32_t flags, int32_t* result) {
  // Where other verbs name a branch, this one tells how many XIDs the caller has room for.
  const auto write = [&](CCWorkArea&, STRM_Stream& stream) { stream.putSigned(xids.size()); };
  const auto read = [&](STRM_Stream& stream, int32_t& count) {
    // Keeps the loop within the caller's span: with room for 10, an answer of 12 becomes 10, in
    // `result` too. A negative code passes unchanged and reads no XIDs.
    count = std::min<int64_t>(count, xids.size());
    for (int32_t i = 0; i < count; ++i) STRM_GetXID(&stream, &xids[i]);
  };
  return runXaVerb(Verb::XaRecover, logon, flags, result, write, read);
}

}  // namespace odbc::middleware
