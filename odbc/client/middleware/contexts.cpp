// The handle table is a fixed array, so a slot never moves or goes away. A slot names the
// connection that its record belongs to, and a connection's lock lies in the connection's slot. A
// lookup reads that name, takes that lock, and reads the name again: the record cannot be freed
// meanwhile.
#include "odbc/client/middleware/contexts.h"

#include <atomic>

namespace odbc::middleware {
namespace {

constexpr Handle kLastHandle = 32767;

// A cache line each, so that connections on different cores don't disturb each other.
struct alignas(64) Slot {
  std::atomic<Handle> connection = 0;  // 0 while the slot is free
  Handle nextFree = 0;
  CCContext* context = nullptr;
  std::mutex lock;
};

constinit Slot slots[kLastHandle + 1];
constinit std::mutex numbersLock;
Handle firstFree = 0;  // the handle freed last
Handle highestUsed = 0;

template <typename Child>
void erase(std::vector<std::unique_ptr<Child>>& children, const CCContext& child) {
  std::erase_if(children, [&](const auto& candidate) { return candidate.get() == &child; });
}

}  // namespace

CCContext::~CCContext() {
  if (handle == 0) return;
  slots[handle].connection = 0;
  const std::lock_guard lock(numbersLock);
  slots[handle].nextFree = std::exchange(firstFree, handle);
}

CCCursorContext::CCCursorContext(CCLogonContext& owner)
    : CCContext(kKind, owner.connection), logon(owner) {}

void CCCursorContext::resetPrefetch() {
  block = {.stream = std::move(block.stream)};
  partialFetch.column = 0;
}

CCConnContext::CCConnContext() : CCContext(kKind, *this) {
  SESMGR_Session* made;
  if (SESMGR_Session_Create(environment->sessions, &made, localErrors.get()) != 0) {
    CCU_DumpErrorStack(localErrors.get());
    throw std::bad_alloc();
  }
  session.reset(made, [](SESMGR_Session* ended) { SESMGR_Session_Destroy(ended, nullptr); });
}

CCConnContext::~CCConnContext() {
  if (isConnected) closeSession();
}

void CCConnContext::closeSession() {
  if (SESMGR_Session_Disconnect(session.get(), localErrors.get(), sessionErrors.get()) == 0) return;
  CCU_DumpErrorStack(localErrors.get());
  CCU_DumpErrorStack(sessionErrors.get());
}

bool CTXT_Alloc(CCContext& context) {
  const std::lock_guard lock(numbersLock);
  if (firstFree == 0 && highestUsed == kLastHandle) return false;
  context.handle =
      firstFree != 0 ? std::exchange(firstFree, slots[firstFree].nextFree) : ++highestUsed;
  slots[context.handle].context = &context;
  slots[context.handle].connection = context.connection.handle;
  return true;
}

CCContext* CTXT_Find(Handle handle, std::unique_lock<std::mutex>& lock) {
  const Handle connection = handle <= kLastHandle ? slots[handle].connection.load() : 0;
  if (connection == 0) return nullptr;
  lock = std::unique_lock(slots[connection].lock);
  return slots[handle].connection == connection ? slots[handle].context : nullptr;
}

void CTXT_Free(CCContext& context) {
  switch (context.kind) {
    case ContextType::Connection: delete &context.connection; break;
    case ContextType::Logon: erase(context.connection.logons, context); break;
    case ContextType::Cursor:
      erase(static_cast<CCCursorContext&>(context).logon.cursors, context);
      break;
  }
}

void CCCNTXT_Term() {
  for (Handle handle = 1; handle <= highestUsed; ++handle)
    if (slots[handle].connection == handle) CTXT_Free(*slots[handle].context);
  firstFree = highestUsed = 0;
}

}  // namespace odbc::middleware
