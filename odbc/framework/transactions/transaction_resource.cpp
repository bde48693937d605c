// The two phases of a commit, as calls of the XA switch.
#include "odbc/framework/transactions/transaction_resource.h"

#include "odbc/base/threads.h"
#include "odbc/framework/connection/connection.h"
#include "platform/no_signals.h"

namespace odbc {

using platform::kXaNoFlags;
using platform::Vote;
using platform::voteOf;
using platform::XaSwitch;

BaseITransactionResourceAsync::~BaseITransactionResourceAsync() {
  std::unique_lock held(mutex_);
  std::thread last = std::move(worker_);
  held.unlock();
  if (last.joinable()) last.join();
}

// Each request's thread first waits for the one before it, which keeps them in order.
void BaseITransactionResourceAsync::start(std::function<void()> request) {
  const std::lock_guard held(mutex_);
  const platform::NoSignals noSignals;
  worker_ = std::thread([request = std::move(request), previous = std::move(worker_)]() mutable {
    if (previous.joinable()) previous.join();
    request();
  });
}

int BaseITransactionResourceAsync::callSwitch(XaSwitch::BranchCall* XaSwitch::*entry,
                                              int32_t flags) {
  const auto call = [&] {
    return (branch_.xaSwitch->*entry)(&branch_.id, branch_.managerId, flags);
  };
  KvWorker* worker = connection_.enlistThroughWorker ? connection_.getEnlistWorker() : nullptr;
  return worker && worker->state() == KvWorker::State::kActive ? worker->call(call) : call();
}

// The connection is free again before the coordinator hears of it, and so before the application.
std::shared_ptr<platform::TransactionEnlistment> BaseITransactionResourceAsync::finish(Phase next) {
  if (phase_ != Phase::kReadOnly) connection_.enlistment().endOutcome();
  phase_ = next;
  return branch_.report;
}

void BaseITransactionResourceAsync::PrepareRequest(bool singlePhase) {
  start([this, singlePhase] {
    branch_ = connection_.enlistment().beginOutcome();
    phase_ = Phase::kPrepared;
    singlePhase_ = singlePhase;
    Vote vote = voteOf(callSwitch(&XaSwitch::xa_end_entry, platform::kXaSuccess));
    if (vote == Vote::kOk && !singlePhase) {
      vote = voteOf(callSwitch(&XaSwitch::xa_prepare_entry, kXaNoFlags));
    }
    if (vote == Vote::kReadOnly) finish(Phase::kReadOnly);
    branch_.report->PrepareRequestDone(vote);
  });
}

void BaseITransactionResourceAsync::CommitRequest() {
  start([this] {
    const int32_t flags = singlePhase_ ? platform::kXaOnePhase : kXaNoFlags;
    const bool changed = phase_ != Phase::kReadOnly;
    const Vote vote = changed ? voteOf(callSwitch(&XaSwitch::xa_commit_entry, flags)) : Vote::kOk;
    finish(Phase::kActive)->CommitRequestDone(vote);
  });
}

void BaseITransactionResourceAsync::AbortRequest() {
  start([this] {
    // After a prepare the lock is held and the branch has ended already.
    const bool prepared = phase_ == Phase::kPrepared;
    if (!prepared) branch_ = connection_.enlistment().beginOutcome();
    phase_ = Phase::kPrepared;
    connection_.abortRequested();
    if (!prepared) callSwitch(&XaSwitch::xa_end_entry, platform::kXaSuccess);
    const Vote vote = voteOf(callSwitch(&XaSwitch::xa_rollback_entry, kXaNoFlags));
    finish(Phase::kActive)->AbortRequestDone(vote);
  });
}

}  // namespace odbc
