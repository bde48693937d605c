// Recursive locks, and a synchroniser that guards a state variable of its caller and lets one
// thread wait for another to change it.
#pragma once

#include <pthread.h>

#include "svclayer/runtime/api.h"

// Embedded in its owner.
struct CS_CriticalSection {
  pthread_mutex_t mutex;
};

SVCLAYER_API uint32_t CS_Init(CS_CriticalSection* section, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CS_Delete(CS_CriticalSection* section, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CS_Enter(CS_CriticalSection* section, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CS_Leave(CS_CriticalSection* section, ERRLIB_ErrorStack* stack);

SVCLAYER_API uint32_t TM_MilliSleep(uint32_t milliseconds);

struct STASYNC_Sync;
inline constexpr int32_t STASYNC_WAIT_FOREVER = 0x7FFFFFFF;

SVCLAYER_API uint32_t STASYNC_Create(STASYNC_Sync** sync, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t STASYNC_Destroy(STASYNC_Sync* sync, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t STASYNC_StateLock(STASYNC_Sync* sync, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t STASYNC_StateUnlock(STASYNC_Sync* sync, ERRLIB_ErrorStack* stack);

// With `isLocked` the caller holds the lock already; with `keepLocked` it still does afterwards,
// whatever the result. A state other than the expected one is message 11.
SVCLAYER_API uint32_t STASYNC_StateCheck(STASYNC_Sync* sync, const uint32_t* state,
                                         uint32_t expected, bool isLocked, bool keepLocked,
                                         ERRLIB_ErrorStack* stack);
// `pulse` wakes one thread, if one is waiting.
SVCLAYER_API uint32_t STASYNC_StateChange(STASYNC_Sync* sync, uint32_t* state, uint32_t expected,
                                          uint32_t next, bool pulse, bool isLocked, bool keepLocked,
                                          ERRLIB_ErrorStack* stack);
// Waits for one pulse only, and fails if the state is not the wanted one then.
SVCLAYER_API uint32_t STASYNC_WaitForStateChange(STASYNC_Sync* sync, const uint32_t* state,
                                                 uint32_t wanted, int32_t milliseconds,
                                                 bool isLocked, bool keepLocked,
                                                 ERRLIB_ErrorStack* stack);
// From now on every synchroniser yields the processor before it pulses.
SVCLAYER_API void STASYNC_EnableDebugWA();
