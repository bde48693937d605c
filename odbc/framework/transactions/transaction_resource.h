// Receives a coordinator's prepare, commit and abort requests for one connection. Each returns at
// once; a thread of its own calls the driver's XA switch and reports to the coordinator.
#pragma once

#include <functional>
#include <thread>

#include "odbc/framework/transactions/enlistment.h"

namespace odbc {

class BaseITransactionResourceAsync final : public platform::TransactionResource {
 public:
  explicit BaseITransactionResourceAsync(BaseConnection& connection) : connection_(connection) {}
  // Waits for the request that is running.
  ~BaseITransactionResourceAsync() override;

  void PrepareRequest(bool singlePhase) override;
  void CommitRequest() override;
  void AbortRequest() override;

 private:
  enum class Phase { kActive, kPrepared, kReadOnly };

  void start(std::function<void()> request);
  int callSwitch(platform::XaSwitch::BranchCall* platform::XaSwitch::*entry, int32_t flags);
  std::shared_ptr<platform::TransactionEnlistment> finish(Phase next);

  BaseConnection& connection_;
  std::mutex mutex_;
  std::thread worker_;  // the newest; it waits for the one before it

  // Only the workers use these, one after another.
  Enlistment::Branch branch_;
  Phase phase_ = Phase::kActive;
  bool singlePhase_ = false;
};

}  // namespace odbc
