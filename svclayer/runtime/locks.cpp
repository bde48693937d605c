// A pulse is handed to one particular waiter, so it is neither remembered nor stolen, and the
// condition variable's own stray wake-ups go unseen.
#include "svclayer/runtime/locks.h"

#include <sched.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <thread>

#include "svclayer/runtime/errors.h"

using namespace svclayer;

// Provides recursive locks, a sleep, and a synchroniser for a state variable that its caller owns.
// The state operations hand their work to underLock, which takes, keeps or gives back the mutex as
// the flags say. A waiting thread links a Waiter from its own stack into the list; pulseOne marks
// one that is not yet woken, and awaitPulse unlinks it again. The list, the marks and the caller's
// state must be touched only with the mutex held.
struct STASYNC_Sync {
  struct Waiter {
    // The waiter goes by this mark and not by the return of the condition variable.
    bool isWoken = false;
    Waiter* next = nullptr;
  };
  // Recursive, so a holder may lock again. A wait gives back one level only, so a thread that
  // holds more keeps the others out while it waits.
  pthread_mutex_t mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
  pthread_cond_t pulsed = PTHREAD_COND_INITIALIZER;
  Waiter* waiters = nullptr;  // the one that has waited longest is first
};

namespace {

enum LockMessage : uint32_t {
  kCannotWait = 4,
  kCannotDestroyEvent = 5,
  kCannotLock = 7,
  kCannotDestroyMutex = 8,
  kCannotUnlock = 9,
  kNullSync = 10,
  kOtherState = 11,
  kNegativeTimeout = 12,
  kTimedOut = 13,
};

// One switch for all synchronisers. No single mutex covers it, hence the atomic.
std::atomic<bool> yieldsBeforePulse = false;

// Reports in the name of one operation.
struct Report {
  ERRLIB_ErrorStack* stack;
  const char* operation;

  // The operation is passed on because the default argument of pushError would name this helper.
  uint32_t fail(LockMessage message) const {
    return pushError(stack, kStateSyncModule, message, {}, operation);
  }
  // A failed system call leaves two records: the system's code with the name of the call, and
  // after it the synchroniser's own message, which is thus the newest.
  uint32_t check(int code, const char* call, LockMessage message) const {
    if (code == 0) return kOk;
    pushError(stack, kOperatingSystemModule, code, {.fromFunction = call}, operation);
    return fail(message);
  }
};

// If locking fails, the work does not run. Failed work still goes on to the unlock, and its result
// wins over an unlock error, which is then not reported.
template <typename Work>
uint32_t underLock(STASYNC_Sync* sync, bool isLocked, bool keepLocked, Report report, Work work) {
  if (!sync) return report.fail(kNullSync);
  if (!isLocked &&
      report.check(pthread_mutex_lock(&sync->mutex), "pthread_mutex_lock", kCannotLock) != kOk)
    return kFailed;
  const uint32_t result = work();
  const int code = keepLocked ? 0 : pthread_mutex_unlock(&sync->mutex);
  return result != kOk ? result : report.check(code, "pthread_mutex_unlock", kCannotUnlock);
}

// Returns 0 when pulsed, else the system's code.
int awaitPulse(STASYNC_Sync& sync, int32_t milliseconds) {
  constexpr int64_t kSecond = 1'000'000'000;
  timespec deadline;
  // The deadline must be on the clock that the wait names; this one does not jump when the wall
  // clock is set.
  clock_gettime(CLOCK_MONOTONIC, &deadline);
  // From 900,000,000 ns, a wait of 1500 ms makes 2,400,000,000 ns, which is carried as 2 seconds
  // and 400,000,000 ns.
  const int64_t nanoseconds = deadline.tv_nsec + milliseconds * (kSecond / 1000);
  deadline = {deadline.tv_sec + nanoseconds / kSecond, nanoseconds % kSecond};

  // Finds the link that points to a waiter. Asked for null it finds the end of the list, so
  // appending and unlinking need no special case for the head.
  const auto linkTo = [&sync](const STASYNC_Sync::Waiter* waiter) {
    STASYNC_Sync::Waiter** link = &sync.waiters;
    while (*link && *link != waiter) link = &(*link)->next;
    return link;
  };
  // It lives on this stack frame, so it must be out of the list before the function returns, also
  // after an error.
  STASYNC_Sync::Waiter self;
  *linkTo(nullptr) = &self;
  int code = 0;
  // A stray wake-up goes round again with the same absolute deadline, so the wait does not grow
  // longer.
  while (!self.isWoken && code == 0)
    code = milliseconds == STASYNC_WAIT_FOREVER
               ? pthread_cond_wait(&sync.pulsed, &sync.mutex)
               : pthread_cond_clockwait(&sync.pulsed, &sync.mutex, CLOCK_MONOTONIC, &deadline);
  *linkTo(&self) = self.next;
  // A pulse that arrives together with the timeout counts as a pulse, for it was spent on this
  // waiter.
  return self.isWoken ? 0 : code;
}

void pulseOne(STASYNC_Sync& sync) {
  if (yieldsBeforePulse) sched_yield();
  // Passes over waiters that are marked but have not run yet, so two quick pulses wake two
  // threads.
  STASYNC_Sync::Waiter* waiter = sync.waiters;
  while (waiter && waiter->isWoken) waiter = waiter->next;
  if (waiter) waiter->isWoken = true;
  // Signalling one thread might rouse an unmarked one, which would sleep again while the marked
  // one never heard.
  pthread_cond_broadcast(&sync.pulsed);
}

}  // namespace

uint32_t CS_Init(CS_CriticalSection* section, ERRLIB_ErrorStack*) {
  section->mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
  return kOk;
}

uint32_t CS_Delete(CS_CriticalSection* section, ERRLIB_ErrorStack*) {
  pthread_mutex_destroy(&section->mutex);
  return kOk;
}

uint32_t CS_Enter(CS_CriticalSection* section, ERRLIB_ErrorStack*) {
  pthread_mutex_lock(&section->mutex);
  return kOk;
}

uint32_t CS_Leave(CS_CriticalSection* section, ERRLIB_ErrorStack*) {
  pthread_mutex_unlock(&section->mutex);
  return kOk;
}

uint32_t TM_MilliSleep(uint32_t milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
  return kOk;
}

uint32_t STASYNC_Create(STASYNC_Sync** sync, ERRLIB_ErrorStack* stack) {
  *sync = nullptr;
  return reportingMemory(stack, [&] {
    *sync = new STASYNC_Sync;
    return kOk;
  });
}

uint32_t STASYNC_Destroy(STASYNC_Sync* sync, ERRLIB_ErrorStack* stack) {
  const Report report{stack, __func__};
  if (!sync) return report.fail(kNullSync);
  uint32_t result = report.check(pthread_cond_destroy(&sync->pulsed), "pthread_cond_destroy",
                                 kCannotDestroyEvent);
  result |= report.check(pthread_mutex_destroy(&sync->mutex), "pthread_mutex_destroy",
                         kCannotDestroyMutex);
  // The object goes even if a step above failed, so the pointer is dead whatever the result.
  delete sync;
  return result;
}

uint32_t STASYNC_StateLock(STASYNC_Sync* sync, ERRLIB_ErrorStack* stack) {
  return underLock(sync, false, true, {stack, __func__}, [] { return kOk; });
}

uint32_t STASYNC_StateUnlock(STASYNC_Sync* sync, ERRLIB_ErrorStack* stack) {
  return underLock(sync, true, false, {stack, __func__}, [] { return kOk; });
}

uint32_t STASYNC_StateCheck(STASYNC_Sync* sync, const uint32_t* state, uint32_t expected,
                            bool isLocked, bool keepLocked, ERRLIB_ErrorStack* stack) {
  const Report report{stack, __func__};
  return underLock(sync, isLocked, keepLocked, report,
                   [&] { return *state == expected ? kOk : report.fail(kOtherState); });
}

uint32_t STASYNC_StateChange(STASYNC_Sync* sync, uint32_t* state, uint32_t expected, uint32_t next,
                             bool pulse, bool isLocked, bool keepLocked, ERRLIB_ErrorStack* stack) {
  const Report report{stack, __func__};
  return underLock(sync, isLocked, keepLocked, report, [&] {
    // The test and the change share one hold of the lock. On a mismatch nothing is written and
    // nobody is woken.
    if (*state != expected) return report.fail(kOtherState);
    *state = next;
    if (pulse) pulseOne(*sync);
    return kOk;
  });
}

uint32_t STASYNC_WaitForStateChange(STASYNC_Sync* sync, const uint32_t* state, uint32_t wanted,
                                    int32_t milliseconds, bool isLocked, bool keepLocked,
                                    ERRLIB_ErrorStack* stack) {
  const Report report{stack, __func__};
  if (sync && milliseconds < 0) return report.fail(kNegativeTimeout);
  return underLock(sync, isLocked, keepLocked, report, [&] {
    if (*state == wanted) return kOk;
    const int code = awaitPulse(*sync, milliseconds);
    if (code == 0) return *state == wanted ? kOk : report.fail(kOtherState);
    if (code != ETIMEDOUT) return report.check(code, "pthread_cond_wait", kCannotWait);
    report.fail(kTimedOut);
    // The state may have been changed without a pulse, so it is read once more and the wait can
    // still succeed.
    return *state == wanted ? kOk : kFailed;
  });
}

void STASYNC_EnableDebugWA() { yieldsBeforePulse = true; }
