// A manager only counts its buffers, so connections that share one don't wait for each other.
#include "svclayer/runtime/buffers.h"

#include <atomic>

#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/owned.h"

using namespace svclayer;

struct BUFMGR_Manager {
  enum State { kCreated, kStarted, kStopped };
  CNTXT_Context* node = nullptr;
  State state = kCreated;
  std::atomic<int64_t> outstanding = 0;
};

namespace {

using Manager = BUFMGR_Manager;

enum BufferMessage : uint32_t {
  kNullArgument = 1,
  kNoMemory = 2,
  kWrongState = 4,
  kEmptySize = 5,
  kNotRegistered = 6,
  kBuffersOutstanding = 8,
};

uint32_t fail(ERRLIB_ErrorStack* stack, BufferMessage message,
              const char* caller = __builtin_FUNCTION(), uint32_t line = __builtin_LINE()) {
  return pushError(stack, kBufferModule, message, {}, caller, line);
}

bool isIn(const Manager* manager, Manager::State state, ERRLIB_ErrorStack* stack,
          const char* caller = __builtin_FUNCTION()) {
  if (manager && manager->state == state) return true;
  fail(stack, manager ? kWrongState : kNullArgument, caller);
  return false;
}

}  // namespace

uint32_t BUFMGR_Create(CNTXT_Context* owner, Manager** manager, ERRLIB_ErrorStack* stack) {
  if (!manager) return fail(stack, kNullArgument);
  std::unique_ptr<Manager> made(new (std::nothrow) Manager);
  if (!made) return fail(stack, kNoMemory);
  if (CNTXT_New(owner, kBufferManagerContext, made.get(), 0, &made->node, nullptr, stack) != kOk)
    return fail(stack, kNotRegistered);
  *manager = made.release();
  return kOk;
}

uint32_t BUFMGR_Start(Manager* manager, ERRLIB_ErrorStack* stack) {
  if (!isIn(manager, Manager::kCreated, stack)) return kFailed;
  manager->state = Manager::kStarted;
  return kOk;
}

uint32_t BUFMGR_Stop(Manager* manager, ERRLIB_ErrorStack* stack) {
  if (!isIn(manager, Manager::kStarted, stack)) return kFailed;
  manager->state = Manager::kStopped;
  return kOk;
}

uint32_t BUFMGR_Destroy(Manager* manager, ERRLIB_ErrorStack* stack) {
  if (!manager) return fail(stack, kNullArgument);
  if (manager->outstanding != 0) return fail(stack, kBuffersOutstanding);
  if (manager->state == Manager::kStarted) return fail(stack, kWrongState);
  const uint32_t result = CNTXT_Free(manager->node, kFreeSubtree, stack);
  delete manager;
  return result;
}

uint32_t BUFMGR_Buf_Alloc(Manager* manager, BUFMGR_Buffer** buffer, uint32_t size,
                          ERRLIB_ErrorStack* stack) {
  if (!buffer) return fail(stack, kNullArgument);
  if (!isIn(manager, Manager::kStarted, stack)) return kFailed;
  if (size == 0) return fail(stack, kEmptySize);
  Owned<uint8_t> data(static_cast<uint8_t*>(MMFLAT_New(size, stack)));
  void* record = data ? MMFLAT_New(sizeof(BUFMGR_Buffer), stack) : nullptr;
  if (!record) return fail(stack, kNoMemory);
  *buffer = new (record) BUFMGR_Buffer{manager, data.release(), size, 0, size};
  ++manager->outstanding;
  return kOk;
}

uint32_t BUFMGR_Buf_Resize(BUFMGR_Buffer* buffer, uint32_t size, ERRLIB_ErrorStack* stack) {
  if (!isIn(buffer ? buffer->manager : nullptr, Manager::kStarted, stack)) return kFailed;
  if (size == 0) return fail(stack, kEmptySize);
  void* data = MMFLAT_Resize(buffer->data, size, stack);
  if (!data) return fail(stack, kNoMemory);
  buffer->data = static_cast<uint8_t*>(data);
  buffer->size = size;
  return kOk;
}

uint32_t BUFMGR_Buf_Free(BUFMGR_Buffer* buffer, ERRLIB_ErrorStack* stack) {
  if (!isIn(buffer ? buffer->manager : nullptr, Manager::kStarted, stack)) return kFailed;
  --buffer->manager->outstanding;
  MMFLAT_Free(buffer->data);
  MMFLAT_Free(buffer);
  return kOk;
}
