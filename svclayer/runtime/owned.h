// C++ ownership of the runtime's objects: `Owned<T>` gives its object back in the way of its kind.
#pragma once

#include <memory>
#include <utility>

#include "svclayer/runtime/ciphers.h"
#include "svclayer/runtime/errors.h"
#include "svclayer/runtime/memory.h"
#include "svclayer/runtime/messages.h"
#include "svclayer/runtime/resources.h"
#include "svclayer/runtime/security.h"
#include "svclayer/runtime/wire_stream.h"

namespace svclayer {

struct Releaser {
  void operator()(ERRLIB_ErrorStack* stack) const { ERRLIB_ErrorStack_Destroy(stack); }
  void operator()(ERRLIB_Error* error) const { ERRLIB_Error_Release(error, nullptr); }
  void operator()(BUFMGR_Buffer* buffer) const { BUFMGR_Buf_Free(buffer, nullptr); }
  void operator()(STRM_Stream* stream) const { STRM_Free(stream); }
  void operator()(TransliterationHandle* handle) const { handle->Release(handle, nullptr); }
  void operator()(MSGWICU_Handle* handle) const { MSGWICU_Destroy(handle); }
  void operator()(RSC_Handle* handle) const { RSC_Handle_Free(handle, nullptr); }
  void operator()(ByteSwap_Context* context) const { ByteSwap_DestroyContext(context, nullptr); }
  void operator()(DES_Context* context) const { DES_DestroyContext(context, nullptr); }
  void operator()(VGSS_MechTable* table) const { VGSS_MechTable_Destroy(table, nullptr); }
  void operator()(VGSS_Context* context) const {
    uint32_t minor;
    VGSS_Destroy(context, &minor);
  }
  void operator()(void* block) const { MMFLAT_Free(block); }
  void operator()(char* block) const { MMFLAT_Free(block); }
  void operator()(uint8_t* block) const { MMFLAT_Free(block); }
  template <typename T>
  void operator()(T*) const = delete;
};

template <typename T>
using Owned = std::unique_ptr<T, Releaser>;

// Lets a function's out argument fill an owner: `STRM_New(into(stream))`. The owner has the object
// at the end of the full expression.
template <typename Owner>
class Into {
 public:
  explicit Into(Owner& owner) : owner_(owner) {}
  Into(const Into&) = delete;
  ~Into() { owner_.reset(object_); }
  operator typename Owner::pointer *() { return &object_; }

 private:
  Owner& owner_;
  typename Owner::pointer object_ = nullptr;
};

template <typename Owner>
Into<Owner> into(Owner& owner) {
  return Into<Owner>(owner);
}

// These throw std::bad_alloc.
inline Owned<ERRLIB_ErrorStack> makeErrorStack() {
  Owned<ERRLIB_ErrorStack> stack;
  if (ERRLIB_ErrorStack_Create(into(stack)) != kOk) throw std::bad_alloc();
  return stack;
}
inline Owned<STRM_Stream> makeStream() {
  Owned<STRM_Stream> stream;
  if (STRM_New(into(stream)) != kOk) throw std::bad_alloc();
  return stream;
}
inline Owned<BUFMGR_Buffer> makeBuffer(BUFMGR_Manager* manager, uint32_t size) {
  Owned<BUFMGR_Buffer> buffer;
  if (BUFMGR_Buf_Alloc(manager, into(buffer), size, nullptr) != kOk) throw std::bad_alloc();
  return buffer;
}

// Takes the oldest record off a stack; null when there is none.
inline Owned<ERRLIB_Error> takeFirstError(ERRLIB_ErrorStack* stack) {
  Owned<ERRLIB_Error> error;
  ERRLIB_ErrorStack_GetFirstError(stack, into(error));
  return error;
}

}  // namespace svclayer
