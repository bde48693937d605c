// The buffers in which requests and replies travel. A manager is created, started, stopped and
// destroyed, in that order; while it is started any thread may allocate, resize and free buffers.
#pragma once

#include "svclayer/runtime/api.h"

struct BUFMGR_Manager;
struct CNTXT_Context;

// Its owner sets `dataOffset` and `length` directly.
struct BUFMGR_Buffer {
  BUFMGR_Manager* manager;
  uint8_t* data;
  uint32_t size;        // of the data block
  uint32_t dataOffset;  // where the payload starts; the transport's header goes before it
  uint32_t length;      // of the payload; a new buffer's is its size
};

// Registers the manager as a context of type kBufferManagerContext under `owner`.
SVCLAYER_API uint32_t BUFMGR_Create(CNTXT_Context* owner, BUFMGR_Manager** manager,
                                    ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t BUFMGR_Start(BUFMGR_Manager* manager, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t BUFMGR_Stop(BUFMGR_Manager* manager, ERRLIB_ErrorStack* stack);
// Fails while the manager is started or has buffers outstanding.
SVCLAYER_API uint32_t BUFMGR_Destroy(BUFMGR_Manager* manager, ERRLIB_ErrorStack* stack);

SVCLAYER_API uint32_t BUFMGR_Buf_Alloc(BUFMGR_Manager* manager, BUFMGR_Buffer** buffer,
                                       uint32_t size, ERRLIB_ErrorStack* stack);
// Keeps the content, the offset and the length.
SVCLAYER_API uint32_t BUFMGR_Buf_Resize(BUFMGR_Buffer* buffer, uint32_t size,
                                        ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t BUFMGR_Buf_Free(BUFMGR_Buffer* buffer, ERRLIB_ErrorStack* stack);
