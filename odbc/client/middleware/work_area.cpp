// The dispatcher with its table of verbs, and the posting and reading of diagnostics.
#include "odbc/client/middleware/work_area.h"

#include <array>

#include "svclayer/runtime/strings.h"

namespace odbc::middleware {
namespace {

// What a verb's handle must be. The first three are the values of ContextType.
enum class Target : uint8_t { Refused, Connection, Logon, Cursor, GivenKind, NoHandle };

// Built at compile time and indexed by the verb's number. Entries start as Refused, so a new verb
// is turned away until it is listed below. A listed verb numbered above LogMessage would not
// compile.
constexpr auto kTargets = [] {
  using enum Verb;
  std::array<Target, static_cast<size_t>(LogMessage) + 1> table{};
  const auto serve = [&table](Target target, std::initializer_list<Verb> verbs) {
    for (const Verb verb : verbs) table[static_cast<size_t>(verb)] = target;
  };
  serve(Target::Cursor, {Associate, Close, CloseCursor, ExtendedDefine, Fetch, FreeVariables,
                         GetDescribe, Exec, NextResult, PartialBind, PartialFetch, ExecDirect,
                         ExecRSN, GetDescribeParam, ExecArray, PutVarDef, GetVarDef});
  serve(Target::Logon,
        {Commit, DefineDescribe, Logoff, Open, Rollback, XaOpen, XaClose, XaStart, XaPrepare,
         XaCommit, XaRollback, XaEnd, XaRecover, XaForget, NImmediate, DefineDescribeParam});
  serve(Target::Connection, {Logon, Admin, Management, Monitor, QueryEventLog, Authenticate,
                             DoConnect, Disconnect, Cancel});
  serve(Target::GivenKind, {GetDiagnostic, Provide});
  serve(Target::NoHandle, {AllocConnect, LogMessage});
  return table;
}();

// LAMBIC_Dispatch tests the log mask before calling this, so no line is formatted when verbs
// aren't logged.
void trace(const char* direction, Verb verb) {
  char line[100];
  const auto number = static_cast<uint32_t>(verb);
  GLIB_snprintf(line, sizeof line, "%s:%ld %s", direction, number,
                CVPASSTR_cvpVerbAsString(number, "?"));
  CCU_Log(kLogVerbs, {}, line);
}

// `deliver` copies the record that was asked for.
Status getDiagnostic(Handle handle, ContextType kind, uint32_t number, bool wantsRecord,
                     uint32_t* count,
                     platform::Callback<void(CCWorkArea&, const CCDiag&)> deliver) {
  const auto handler = [&](CCWorkArea& work) {
    const std::vector<CCDiag>& records = work.context().diagnostics;
    // The count is given even if the record asked for doesn't exist.
    setIfWanted(count, records.size());
    if (!wantsRecord || number == 0) return;
    // Records are numbered from 1. Only the status tells of a missing one, since a posted message
    // would join the diagnostics being read.
    if (number > records.size()) return work.merge(Status::Error);
    deliver(work, records[number - 1]);
  };
  return LAMBIC_Dispatch(Verb::GetDiagnostic, handle, handler, kind);
}

}  // namespace

// Runs a handler under the lock and turns its exceptions into a status. The lock belongs to
// `work`, so it is held until this function returns, except during `unlocked`.
Status LAMBIC_Dispatch(Verb verb, Handle handle, platform::Callback<void(CCWorkArea&)> handler,
                       ContextType kind) {
  if (!environment) return Status::Error;
  const bool isTraced = environment->logMask & kLogVerbs;
  if (isTraced) trace(">> Enter", verb);
  CCWorkArea work(verb);
  try {
    work.run(handle, handler, kind);
  } catch (const Failed&) {
    work.merge(Status::Error);
  } catch (const std::exception&) {  // the containers' ways of having no room
    // Posting needs memory as well, so the status is merged separately below and doesn't depend on
    // the message being kept.
    svclayer::reportingMemory(nullptr, [&] {
      work.post(Message::NoMemory);
      return svclayer::kOk;
    });
    work.merge(Status::Error);
  }
  if (isTraced) trace("<< Leave", verb);
  return work.status;
}

void CCWorkArea::run(Handle handle, platform::Callback<void(CCWorkArea&)> handler,
                     ContextType kind) {
  const auto number = static_cast<size_t>(verb);
  // The verb may be a number beyond the table, which counts as Refused.
  const Target target = number < kTargets.size() ? kTargets[number] : Target::Refused;
  if (target != Target::NoHandle) {
    CCContext* found = CTXT_Find(handle, lock_);
    // The caller's kind matters only for GivenKind. The cast relies on both enumerations giving
    // these kinds the same values.
    if (target != Target::GivenKind) kind = static_cast<ContextType>(target);
    // A refused verb accepts a handle of any kind, so that UnknownVerb can be posted on it below.
    if (!found || (target != Target::Refused && found->kind != kind))
      return merge(Status::InvalidHandle);
    // A request lets go of the lock while it waits for the service. Only Cancel may use that
    // moment, and it leaves the diagnostics to the request that it interrupts.
    if (found->connection.isRequestInProgress && verb != Verb::Cancel) return merge(Status::Busy);
    // Set only after the busy check, so a call that is turned away leaves the running request's
    // diagnostics alone.
    context_ = found;
    if (verb != Verb::Cancel) target_ = found;
    // GetDiagnostic must not clear what it is about to read.
    if (verb != Verb::Cancel && verb != Verb::GetDiagnostic) found->diagnostics.clear();
    require(target != Target::Refused, Message::UnknownVerb);
  }
  handler(*this);
}

void CCWorkArea::unlocked(platform::Callback<void()> action) {
  // Cancel takes part in no request, and its connection may be gone when it comes back.
  bool ignored = false;
  // The reference is taken while the lock is still held.
  bool& isInProgress = verb == Verb::Cancel ? ignored : connection().isRequestInProgress;
  const auto relock = [&](CCWorkArea*) {
    lock_.lock();
    isInProgress = false;
  };
  // Set before the lock is released, so that another thread that gets the lock finds the
  // connection busy.
  isInProgress = true;
  lock_.unlock();
  // The pointer owns nothing: its deleter is `relock`, which also runs if `action` throws. It
  // takes the lock before clearing the flag, so the flag changes only under the lock.
  const std::unique_ptr<CCWorkArea, decltype(relock)> guard(this, relock);
  action();
}

// Later messages go to `other`, whose old ones are dropped, while the handler's own context stays
// the same.
void CCWorkArea::reportOn(CCContext& other) {
  target_ = &other;
  other.diagnostics.clear();
}

void CCWorkArea::post(uint32_t module, int32_t number, std::u16string text, Component component) {
  // Merged first, so that the call counts as failed even if storing the message throws.
  merge(Status::Error);
  int32_t global;
  if (MSGMGR_CVMsgNr_Generate(module, number, &global, nullptr) != svclayer::kOk) global = 0;
  // Cancel and the verbs without a handle have no target unless reportOn sets one, and then only
  // the status shows the failure.
  if (target_) keep({std::move(text), global, component, DiagnosticType::Error, verb});
}

void CCWorkArea::post(Message message, const char* text, int32_t integer) {
  const auto number = static_cast<int32_t>(message);
  post(svclayer::kClientCoreModule, number,
       messageText(svclayer::kClientCoreModule, number, text, integer));
}

// Doesn't return. LAMBIC_Dispatch catches Failed and adds no second message.
void CCWorkArea::fail(Message message, const char* text, int32_t integer) {
  post(message, text, integer);
  throw Failed();
}

void CCWorkArea::failForStream(uint16_t error) {
  if (error == STRM_Stream::kNoMemory) fail(Message::NoMemory);
  fail(error == STRM_Stream::kOverflow ? Message::StreamFull : Message::BadStream);
}

void CCWorkArea::failForSession(Message ifNoReason) {
  CCConnContext& session = connection();
  // Marked before anything below can throw, so that the session counts as dead on each way out.
  session.isDead = true;
  CCU_DumpErrorStack(session.localErrors.get());
  auto error = svclayer::takeFirstError(session.sessionErrors.get());
  if (!error) fail(ifNoReason);
  // Each error becomes a diagnostic of its own, in the order taken. `fail` would stop at the
  // first, so they are posted and the exception follows once.
  for (; error; error = svclayer::takeFirstError(session.sessionErrors.get()))
    post(error->Origin, error->Id, messageText(*error), Component::Session);
  throw Failed();
}

Status CQGetDiagnosticW(Handle handle, ContextType kind, uint32_t number, CCDiag* record,
                        uint32_t* count) {
  // A null `record` converts to false and asks for the count alone, so the lambda never writes
  // through null.
  return getDiagnostic(handle, kind, number, record, count,
                       [&](CCWorkArea&, const CCDiag& found) { *record = found; });
}

Status CQGetDiagnostic(Handle handle, ContextType kind, uint32_t number,
                       CCDiagOf<std::string>* record, uint32_t* count) {
  return getDiagnostic(handle, kind, number, record, count, [&](CCWorkArea& work, CCDiag found) {
    // The wide text takes the client's side of the pair and the client's code page the service's,
    // so toServer converts from UTF-16 to what the client reads.
    const CodePagePair fromWide{kWideCodePage, work.connection().codePages.pair().client};
    // The transliterator counts bytes, so a text of 5 UTF-16 units is passed as 10.
    const std::string_view bytes(reinterpret_cast<const char*>(found.text.data()),
                                 found.text.size() * sizeof(char16_t));
    *record = {toServer(CCLDX_GetTransliterator(work, fromWide), bytes),
               found.nativeCode,
               found.component,
               found.type,
               found.verb,
               found.column,
               found.row};
  });
}

// Needs no handle, so neither a context nor its lock is involved. It still passes through the
// dispatcher for the check of the environment, the trace and the catching of exceptions.
Status CQLogMessage(std::string_view component, std::string_view text) {
  return LAMBIC_Dispatch(Verb::LogMessage, 0,
                         [&](CCWorkArea&) { CCU_Log(kLogMessages, component, text); });
}

}  // namespace odbc::middleware
