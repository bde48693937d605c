#include "engine/base/statement.h"

#include <ctime>

#include "engine/base/trace.h"

namespace engine {

int64_t coarseMilliseconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
}

void DamStmt::startClock() {
  deadline = 0;
  timeLeft_.reset();
  if (queryTimeout <= 0) return;
  deadline = seriesDeadline ? seriesDeadline : coarseMilliseconds() + int64_t{queryTimeout} * 1000;
  TRACE(TM_INFORMATION, "sqldrv_open_cursor() QueryTimeout is set for <%d> seconds.", queryTimeout);
}

void DamStmt::pauseClock() {
  timeLeft_.reset();
  if (deadline) timeLeft_ = deadline - coarseMilliseconds();
  deadline = 0;
}

void DamStmt::resumeClock() {
  if (!timeLeft_) return;
  deadline = coarseMilliseconds() + *timeLeft_;
  checkCancelAndTimeout();
}

bool DamStmt::isOutOfTime() const { return deadline && coarseMilliseconds() > deadline; }

void DamStmt::checkCancelAndTimeout() {
  if (isOutOfTime()) {
    TRACE(TM_INFORMATION, "Statement:0x%lx Timeout elapsed.", this);
    fail(Message::QueryTimeout);
  }
  if (cancelled) {
    TRACE(TM_INFORMATION, "Statement:0x%lx was found marked for Cancel.", this);
    fail(Message::QueryCancelled);
  }
  if (showWork) showWork();
}

void checkQueryAbort(DamStmt& statement) {
  statement.checkCancelAndTimeout();
  if (!isConnectionAlive(statement.connection)) throw Failure{};
}

}  // namespace engine
