// Joining and leaving distributed transactions.
#include "odbc/framework/transactions/enlistment.h"

#include <utility>

#include "odbc/base/threads.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

using platform::kXaNoFlags;
using platform::kXaOk;

// Its result is the caller's own failure, so a call can stand in a return or behind `||`.
bool fail(MessageId id) { return postFailure(SqlState::kHY000, id); }

}  // namespace

platform::Transaction* Enlistment::outstandingTransaction() const {
  // Without the locking there is no waiting for an outcome, and so nothing to name.
  return connection_.enlistmentLocking && awaitsOutcome() ? transaction_ : nullptr;
}

void Enlistment::enterForCall() {
  if (!connection_.enlistmentLocking) return;
  std::unique_lock held(mutex_);
  // Waits only for an outcome, not for another call. `heldByCall_` is a flag and not a count, so
  // entering twice still takes only one leaving.
  changed_.wait(held, [&] { return !heldForOutcome_; });
  heldByCall_ = true;
}

void Enlistment::leaveForCall() {
  const std::lock_guard held(mutex_);
  heldByCall_ = false;
  changed_.notify_all();
}

// Returns a copy made under the mutex, which shares ownership of the report. Calls stay out from
// here until `endOutcome`, even though the mutex itself is released on return.
Enlistment::Branch Enlistment::beginOutcome() {
  std::unique_lock held(mutex_);
  changed_.wait(held, [&] { return !heldByCall_; });
  heldForOutcome_ = true;
  return branch_;
}

void Enlistment::endOutcome() {
  // Runs before the lock is given up, so that the next call finds the connection already updated.
  connection_.transactionEnded();
  const std::lock_guard held(mutex_);
  transactionEnded_ = true;
  heldForOutcome_ = false;
  changed_.notify_all();
}

// Lets the coordinator in while it waits.
bool Enlistment::awaitOutcome() {
  if (!connection_.enlistmentLocking || !awaitsOutcome()) return true;
  // `beginOutcome` waits for the call to leave. If this one kept its hold, the outcome couldn't
  // arrive and the wait would just run out.
  leaveForCall();
  {
    // The block releases the mutex before `enterForCall` locks it again.
    std::unique_lock held(mutex_);
    changed_.wait_for(held, std::chrono::milliseconds(connection_.settings.enlistRetryMilliseconds),
                      [&] { return transactionEnded_.load(); });
  }
  enterForCall();
  // Read again after entering: if the outcome began just as the time ran out, `enterForCall`
  // waited for its end and the transaction is over after all.
  return transactionEnded_ || postFailure(SqlState::k25000);
}

bool Enlistment::setTransaction(platform::Transaction* transaction) {
  if (!connection_.driverEnlistsInDtc && !connection_.xaEnlistment) {
    return postFailure(SqlState::kHYC00);
  }
  // Moving from one transaction to another ends the first one before the second is joined. For a
  // null transaction, the call below does the ending alone.
  if (transaction && kind() == kCoordinator && !enlistOrEnd(nullptr, false)) return false;
  return enlistOrEnd(transaction, false);
}

bool Enlistment::setXa(bool enlist) {
  if (!connection_.xaEnlistment) return postFailure(SqlState::kHYC00);
  // Enlisting again while in an XA transaction leaves that one first. Leaving is passed to the
  // driver even if the kind isn't `kXa`.
  if (!enlist || kind() == kXa) {
    if (!connection_.unenlistFromXa()) return false;
    // The kind of a coordinator's enlistment must survive this.
    if (kind() == kXa) kind_ = kNone;
  }
  if (!enlist) return true;
  if (!connection_.enlistInXa()) return false;
  kind_ = kXa;
  return true;
}

bool Enlistment::endForDisconnect() {
  if (kind() == kXa && !setXa(false)) return false;
  // The resource manager stays open after its transaction has ended, so a manager id calls for
  // closing even when the kind is `kNone`.
  return (kind() != kCoordinator && !branch_.managerId) || enlistOrEnd(nullptr, true);
}

void Enlistment::releaseResource() {
  // The report goes first, because its enlistment was given a plain pointer to the resource.
  branch_.report.reset();
  resource_.reset();
}

bool Enlistment::enlistOrEnd(platform::Transaction* transaction, bool closing) {
  // Here the driver does the whole work, and the kind changes only if it succeeds.
  if (connection_.driverEnlistsInDtc) {
    if (!connection_.enlistInDtc(transaction)) return false;
    kind_ = transaction ? kCoordinator : kNone;
    return true;
  }
  if (!awaitOutcome()) return false;
  // Statements are reset before joining, each under its own lock. One that can't be reset stops
  // the enlistment before anything is opened.
  if (transaction && connection_.enlistmentLocking) {
    for (const auto& statement : connection_.statements()) {
      const HandleLock held = statement->lock();
      if (!statement->resetForExecute()) return false;
    }
  }
  if (connection_.enlistThroughWorker) return onWorker(transaction);
  return transaction ? enlist(*transaction) : end(closing);
}

// The worker rests between enlistments, so the resource manager cannot stay open.
bool Enlistment::onWorker(platform::Transaction* transaction) {
  // Ending on this path closes the resource manager too, whatever `closing` said.
  const auto request = [&] { return transaction ? enlist(*transaction) : end(true); };
  KvWorker* worker = connection_.getEnlistWorker();
  if (!worker) return request();
  // With a resting worker, an ending runs on the calling thread; only an enlistment wakes it.
  if (worker->state() != KvWorker::State::kActive) {
    if (!transaction) return request();
    if (!connection_.beforeEnlistWorker() || !worker->start()) return false;
  }
  const bool done = worker->call(request) == 1;
  if (!transaction) worker->idle();
  // `afterEnlistWorker` stands before `done`, so it runs after a failed enlistment as well.
  return (!transaction || connection_.afterEnlistWorker()) && done;
}

bool Enlistment::enlist(platform::Transaction& transaction) {
  // The general message follows the one that says what failed.
  const ScopedValue keepAll(connection_.diagnostics.keepAll, true);
  const bool sameCoordinator = !branch_.managerId || coordinator_ == transaction.coordinator();
  // The first enlistment has manager id 0 and opens. A second with the same coordinator goes
  // straight to its branch, and one with another coordinator closes, which sets the id to 0, and
  // opens anew.
  if ((sameCoordinator || closeResourceManager()) &&
      (branch_.managerId || openResourceManager(transaction)) && startBranch(transaction)) {
    transaction_ = &transaction;
    transactionEnded_ = false;
    kind_ = kCoordinator;
    return true;
  }
  // Closing after any failure brings the id back to 0, so the next attempt starts from the
  // beginning.
  closeResourceManager();
  return fail(message::kEnlistmentFailed);
}

bool Enlistment::openResourceManager(platform::Transaction& transaction) {
  coordinator_ = transaction.coordinator();
  if (!coordinator_) return fail(message::kCoordinatorUnreachable);
  std::string library;
  openString_.clear();
  if (!connection_.getXaOpenInfo(openString_, library) || openString_.empty() || library.empty()) {
    return postFailure(SqlState::kHYC00);
  }
  xaLibrary_ = platform::Library::load(library);
  if (!xaLibrary_) return fail(message::kXaLoadFailed);
  auto* getSwitch = xaLibrary_.find<platform::GetXaSwitchFunction>("GetXaSwitch");
  if (!getSwitch || getSwitch(0, &branch_.xaSwitch) != 0 || !branch_.xaSwitch) return false;
  {
    // Shared by all connections in the process, so that no two get the same id. Counting starts at
    // 1 because 0 means that none is open, and a failed open uses up its number.
    static std::mutex opening;
    static int lastManagerId = 0;
    const std::lock_guard held(opening);
    if (!connection_.beforeXaOpen()) return false;
    if (branch_.xaSwitch->xa_open_entry(openString_.data(), ++lastManagerId, kXaNoFlags) != kXaOk) {
      return fail(message::kXaOpenFailed);
    }
    // Set only after the open succeeded, as `closeResourceManager` takes it for a sign that there
    // is something to close.
    branch_.managerId = lastManagerId;
  }
  if (!connection_.afterXaOpen(openString_)) return false;
  cookie_ = coordinator_->RequestNewResourceManager(openString_, library);
  return cookie_ || fail(message::kNewResourceManagerFailed);
}

bool Enlistment::startBranch(platform::Transaction& transaction) {
  if (connection_.enlistmentLocking) {
    if (!resource_) resource_ = connection_.createTransactionResource();
    if (!resource_) return fail(message::kEnlistResourceManagerFailed);
  }
  if (!coordinator_->TranslateTridToXid(transaction, *cookie_, branch_.id)) {
    return fail(message::kTranslateXidFailed);
  }
  if (branch_.xaSwitch->xa_start_entry(&branch_.id, branch_.managerId, kXaNoFlags) != kXaOk) {
    return fail(message::kXaStartFailed);
  }
  branch_.report = coordinator_->EnlistResourceManager(*cookie_, transaction, resource_.get());
  if (branch_.report && connection_.afterEnlist()) return true;
  // The branch was started above, so it has to be ended when enlisting or the driver's own step
  // fails.
  branch_.xaSwitch->xa_end_entry(&branch_.id, branch_.managerId, platform::kXaSuccess);
  // Clears the report in both cases. If there was none, enlisting failed and gets its message; if
  // there was one, `afterEnlist` failed and no further message is added here.
  return !std::exchange(branch_.report, nullptr) && fail(message::kEnlistResourceManagerFailed);
}

bool Enlistment::end(bool closing) {
  const ScopedValue keepAll(connection_.diagnostics.keepAll, true);
  bool ended = true;
  if (kind() == kCoordinator) {
    branch_.report.reset();
    branch_.id = {};
    transaction_ = nullptr;
    transactionEnded_ = true;
    kind_ = kNone;
    // The state is cleared before the driver is asked, so its failure doesn't leave the connection
    // enlisted.
    ended = connection_.beforeUnenlist();
  }
  // Closes even if the step before failed, because `&=` evaluates its right side regardless.
  if (closing) ended &= closeResourceManager();
  return ended || fail(message::kEnlistmentFailed);
}

bool Enlistment::closeResourceManager() {
  bool closed = true;
  // The id is taken and zeroed in one step, so a repeated call doesn't close the same manager
  // twice.
  if (const int id = std::exchange(branch_.managerId, 0)) {
    if (branch_.xaSwitch->xa_close_entry(openString_.data(), id, kXaNoFlags) != kXaOk) {
      closed = fail(message::kDeenlistmentFailed);
    }
  }
  if (cookie_ && !coordinator_->ReleaseResourceManager(*cookie_)) {
    closed = fail(message::kReleaseResourceManagerFailed);
  }
  cookie_.reset();
  coordinator_.reset();
  // Released after the close above, which calls through the switch that this library supplied.
  xaLibrary_ = {};
  return closed;
}

}  // namespace odbc
