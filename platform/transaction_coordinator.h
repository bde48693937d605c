// Transactions that span several connections. An application begins one with a coordinator and
// gives it to each connection (SQL_ATTR_ENLIST_IN_DTC); the coordinator then ends it with a
// two-phase commit. Linux has no such service, so here are the interface that drivers rely on and a
// coordinator that lives in the application's process. It keeps no log: after a crash, prepared
// branches are left to the data source's administrator.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace platform {

// ---- The X/Open XA interface of a resource manager, with 32-bit fields ----

struct XaId {
  int32_t formatID;
  int32_t gtrid_length;
  int32_t bqual_length;
  char data[128];
};

struct XaSwitch {
  using Opener = int(char* info, int rmid, int32_t flags);
  using BranchCall = int(XaId* id, int rmid, int32_t flags);

  char name[32];
  int32_t flags;
  int32_t version;
  Opener* xa_open_entry;
  Opener* xa_close_entry;
  BranchCall* xa_start_entry;
  BranchCall* xa_end_entry;
  BranchCall* xa_rollback_entry;
  BranchCall* xa_prepare_entry;
  BranchCall* xa_commit_entry;
  int (*xa_recover_entry)(XaId* ids, int32_t count, int rmid, int32_t flags);
  BranchCall* xa_forget_entry;
  int (*xa_complete_entry)(int* handle, int* result, int rmid, int32_t flags);
};

// The export `GetXaSwitch` of a resource manager's library; 0 for success.
using GetXaSwitchFunction = int32_t(uint32_t flags, XaSwitch** xaSwitch);

constexpr int32_t kXaNoFlags = 0;
constexpr int32_t kXaSuccess = 0x04000000;
constexpr int32_t kXaOnePhase = 0x40000000;
constexpr int kXaOk = 0;
constexpr int kXaReadOnly = 3;

// ---- The coordinator ----

// A participant's answer to a request.
enum class Vote : uint32_t {
  kOk = 0,
  kReadOnly = 0x0004D002,  // nothing changed; the branch is finished
  kHeuristicAbort = 0x8004D004,
  kHeuristicCommit = 0x8004D005,
  kNoTransaction = 0x8004D00E,
  kProtocolError = 0x8004D105,
  kResourceFailure = 0x8004D106,
  kDuplicateId = 0x8004D10B,
  kRolledBack = 0x8000FFFF,
};

// What the answer of an XA function means to the coordinator.
Vote voteOf(int xaCode);

// A participant. Requests return at once; each is answered through the participant's enlistment.
class TransactionResource {
 public:
  virtual ~TransactionResource() = default;
  // With `singlePhase` it is the only participant, and the commit that follows decides.
  virtual void PrepareRequest(bool singlePhase) = 0;
  virtual void CommitRequest() = 0;
  virtual void AbortRequest() = 0;
};

// A participant's place in one transaction. Letting go of it before the outcome aborts that.
class TransactionEnlistment {
 public:
  virtual ~TransactionEnlistment() = default;
  virtual void PrepareRequestDone(Vote vote) = 0;
  virtual void CommitRequestDone(Vote vote) = 0;
  virtual void AbortRequestDone(Vote vote) = 0;
};

class TransactionCoordinator;

class Transaction {
 public:
  // One that has not been ended is aborted.
  virtual ~Transaction() = default;
  // Null when the coordinator cannot be reached.
  virtual std::shared_ptr<TransactionCoordinator> coordinator() = 0;
  // Both wait for every participant. False when the transaction was rolled back instead, or when a
  // participant failed to commit.
  virtual bool commit() = 0;
  virtual void abort() = 0;
};

// All functions may be called from any thread.
class TransactionCoordinator {
 public:
  using Cookie = uint32_t;

  static std::shared_ptr<TransactionCoordinator> createInProcess();

  virtual ~TransactionCoordinator() = default;
  virtual std::unique_ptr<Transaction> begin() = 0;

  // Registers a resource manager by its xa_open string and the library that has its switch.
  virtual std::optional<Cookie> RequestNewResourceManager(const std::string& openString,
                                                          const std::string& library) = 0;
  virtual bool ReleaseResourceManager(Cookie cookie) = 0;
  // The identifier of that resource manager's branch of the transaction.
  virtual bool TranslateTridToXid(Transaction& transaction, Cookie cookie, XaId& id) = 0;
  // Requests go to `resource`, which must outlive the enlistment. Without one the coordinator opens
  // the resource manager itself and calls its switch. Null on failure.
  virtual std::shared_ptr<TransactionEnlistment> EnlistResourceManager(
      Cookie cookie, Transaction& transaction, TransactionResource* resource) = 0;
};

}  // namespace platform
