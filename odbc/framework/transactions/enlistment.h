// A connection's part in a distributed transaction: a coordinator's (SQL_ATTR_ENLIST_IN_DTC), or
// the XA transaction that the driver finds by itself (SQL_ATTR_ENLIST_IN_XA).
//
// For a coordinator, the first enlistment opens the driver's XA switch as a resource manager, which
// stays open until the disconnect; every enlistment starts a branch there. The enlistment lock
// keeps the application's calls on the connection out from the coordinator's prepare request until
// the outcome. One thread takes it and another gives it up, so it is a state and not a mutex.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "odbc/base/messages.h"
#include "platform/library.h"
#include "platform/transaction_coordinator.h"

namespace odbc {

class BaseConnection;

class Enlistment {
 public:
  enum Kind { kNone, kCoordinator, kXa };

  // What the coordinator's requests work on.
  struct Branch {
    platform::XaSwitch* xaSwitch = nullptr;
    int managerId = 0;
    platform::XaId id{};
    std::shared_ptr<platform::TransactionEnlistment> report;
  };

  explicit Enlistment(BaseConnection& connection) : connection_(connection) {}

  Kind kind() const { return kind_.load(std::memory_order_relaxed); }
  bool awaitsOutcome() const { return kind() == kCoordinator && !transactionEnded_; }
  // Whether a transaction would be cut off by a disconnect.
  bool outstanding() const { return kind() == kXa || awaitsOutcome(); }
  platform::Transaction* outstandingTransaction() const;

  // These end the present enlistment first; null and false do only that.
  [[nodiscard]] bool setTransaction(platform::Transaction* transaction);
  [[nodiscard]] bool setXa(bool enlist);
  [[nodiscard]] bool endForDisconnect();
  // Waits for the resource's threads and destroys it.
  void releaseResource();

  // Around each of the connection's functions.
  void enterForCall();
  void leaveForCall();

  // For the transaction resource, on any thread. The first takes the lock, the second gives it up.
  Branch beginOutcome();
  void endOutcome();

 private:
  bool enlistOrEnd(platform::Transaction* transaction, bool closing);
  bool onWorker(platform::Transaction* transaction);
  bool awaitOutcome();
  bool enlist(platform::Transaction& transaction);
  bool openResourceManager(platform::Transaction& transaction);
  bool startBranch(platform::Transaction& transaction);
  bool end(bool closing);
  bool closeResourceManager();

  BaseConnection& connection_;
  std::atomic<Kind> kind_ = kNone;
  std::atomic<bool> transactionEnded_ = true;
  platform::Transaction* transaction_ = nullptr;

  platform::Library xaLibrary_;
  std::string openString_;
  std::shared_ptr<platform::TransactionCoordinator> coordinator_;
  std::optional<platform::TransactionCoordinator::Cookie> cookie_;
  Branch branch_;  // its manager id is 0 while no resource manager is open
  std::unique_ptr<platform::TransactionResource> resource_;

  std::mutex mutex_;
  std::condition_variable changed_;
  bool heldByCall_ = false;
  bool heldForOutcome_ = false;
};

}  // namespace odbc
