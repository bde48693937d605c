// The session interface over TCP. Whoever links these doors gets them in place of those of
// libsvclayer.so, and keeps them to itself.
#include "admin/net/client_session.h"
#include "svclayer/protocol/session.h"

asm(".hidden SESMGR_Create, SESMGR_Destroy, SESMGR_Session_Create, SESMGR_Session_Destroy\n"
    ".hidden SESMGR_Session_Attribute_Set, SESMGR_Session_Attribute_Get, SESMGR_Session_Connect\n"
    ".hidden SESMGR_Session_Send, SESMGR_Session_Recv, SESMGR_Session_Cancel\n"
    ".hidden SESMGR_Session_Disconnect");

using namespace net;

struct SESMGR_Manager : SessionManager {
  using SessionManager::SessionManager;
};
struct SESMGR_Session : ClientSession {
  using ClientSession::ClientSession;
};

namespace {

// The calls that talk to the peer name a stack for their one diagnostic.
template <typename Work>
int door(bool hasArguments, ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* diagnostics, Work work,
         const char* function = __builtin_FUNCTION()) {
  try {
    try {
      require(hasArguments, ManagerError::kNullArgument, function);
      work();
      return svclayer::kOk;
    } catch (Failure& failure) {
      diagnose(failure);
      failure.report(errors, diagnostics);
    }
  } catch (const std::bad_alloc&) {
    const auto push = [&](ERRLIB_ErrorStack* stack, Message message) {
      svclayer::pushError(stack, message.module, message.number, {}, function);
    };
    push(errors, ManagerError::kNoMemory);
    push(diagnostics, Diagnostic::kNoLocalBuffer);
  }
  return svclayer::kFailed;
}

}  // namespace

int SESMGR_Create(CNTXT_Context* root, SESMGR_Manager** manager, ERRLIB_ErrorStack* errors) {
  return door(manager, errors, nullptr,
              [&] { *manager = std::make_unique<SESMGR_Manager>(root).release(); });
}

int SESMGR_Destroy(SESMGR_Manager* manager, ERRLIB_ErrorStack* errors) {
  return door(manager, errors, nullptr, [&] { std::unique_ptr<SESMGR_Manager> owned(manager); });
}

int SESMGR_Session_Create(SESMGR_Manager* manager, SESMGR_Session** session,
                          ERRLIB_ErrorStack* errors) {
  return door(manager && session, errors, nullptr,
              [&] { *session = std::make_unique<SESMGR_Session>(*manager).release(); });
}

int SESMGR_Session_Destroy(SESMGR_Session* session, ERRLIB_ErrorStack* errors) {
  return door(session, errors, nullptr,
              [&] { std::unique_ptr<SESMGR_Session>(session)->destroy(); });
}

int SESMGR_Session_Attribute_Set(SESMGR_Session* session, int32_t id, const void* value,
                                 uint32_t length, ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack*) {
  return door(session && value, errors, nullptr, [&] {
    session->setAttribute(id, {static_cast<const char*>(value), length});
  });
}

int SESMGR_Session_Attribute_Get(SESMGR_Session* session, int32_t id, void* value, uint32_t size,
                                 uint32_t* length, ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack*) {
  return door(session && value, errors, nullptr, [&] {
    uint32_t unwanted;
    session->getAttribute(id, {static_cast<char*>(value), size}, length ? *length : unwanted);
  });
}

// A caller that brings no buffer gets one only if the ACCEPT has data.
int SESMGR_Session_Connect(SESMGR_Session* session, BUFMGR_Buffer** packet, int32_t timeout,
                           ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors) {
  return door(session && packet, errors, sessionErrors, [&] {
    if (*packet) return session->connect(**packet, timeout);
    ClientSession::Buffer made = session->makeBuffer();
    session->connect(*made, timeout);
    if (made->length != 0) *packet = made.release();
  });
}

int SESMGR_Session_Send(SESMGR_Session* session, BUFMGR_Buffer* request, int32_t,
                        ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors) {
  ClientSession::Buffer owned(request);
  return door(session && request, errors, sessionErrors, [&] { session->send(std::move(owned)); });
}

int SESMGR_Session_Recv(SESMGR_Session* session, BUFMGR_Buffer** reply, ERRLIB_ErrorStack* errors,
                        ERRLIB_ErrorStack* sessionErrors) {
  return door(session && reply, errors, sessionErrors,
              [&] { *reply = session->receive().release(); });
}

int SESMGR_Session_Cancel(SESMGR_Session* session, int32_t timeout, ERRLIB_ErrorStack* errors,
                          ERRLIB_ErrorStack* sessionErrors) {
  return door(session, errors, sessionErrors, [&] { session->cancel(timeout); });
}

int SESMGR_Session_Disconnect(SESMGR_Session* session, ERRLIB_ErrorStack* errors,
                              ERRLIB_ErrorStack* sessionErrors) {
  return door(session, errors, sessionErrors, [&] { session->disconnect(); });
}
