// The coordinator inside the process: it asks one participant after another and waits for each.
#include "platform/transaction_coordinator.h"

#include <atomic>
#include <condition_variable>
#include <cstring>
#include <map>
#include <mutex>
#include <random>
#include <utility>
#include <vector>

#include "platform/library.h"

namespace platform {
namespace {

using Cookie = TransactionCoordinator::Cookie;

constexpr int32_t kFormatId = 0x00445443;
// Drivers number the resource managers that they open from 1.
constexpr int kFirstOwnManagerId = 1 << 30;

// What a cookie stands for. Branches are opened from a copy, so releasing the cookie does not
// disturb them.
struct ResourceManager {
  std::string openString;
  std::string library;
};

// One participant of a transaction; each call waits for its answer.
class Branch : public TransactionEnlistment {
 public:
  virtual Vote prepare(bool singlePhase) = 0;
  virtual Vote commit() = 0;
  virtual void abort() = 0;

  void PrepareRequestDone(Vote vote) override { deliver(vote); }
  void CommitRequestDone(Vote vote) override { deliver(vote); }
  void AbortRequestDone(Vote vote) override { deliver(vote); }

 protected:
  // A vote that arrives before the wait begins is kept in vote_ and found at once. Taking it out
  // leaves the place empty, so the answer to prepare cannot pass for the answer to commit. There
  // is no time limit: each request must be answered.
  Vote awaitVote() {
    std::unique_lock held(mutex_);
    voted_.wait(held, [&] { return vote_.has_value(); });
    return *std::exchange(vote_, std::nullopt);
  }

 private:
  void deliver(Vote vote) {
    const std::lock_guard held(mutex_);
    vote_ = vote;
    // Signalled under the lock, so that the waiter cannot go on and let go of the branch before
    // this call is done.
    voted_.notify_one();
  }

  std::mutex mutex_;
  std::condition_variable voted_;
  std::optional<Vote> vote_;
};

class ResourceBranch final : public Branch {
 public:
  explicit ResourceBranch(TransactionResource& resource) : resource_(resource) {}

  Vote prepare(bool singlePhase) override {
    resource_.PrepareRequest(singlePhase);
    return awaitVote();
  }
  Vote commit() override {
    resource_.CommitRequest();
    return awaitVote();
  }
  void abort() override {
    resource_.AbortRequest();
    // The vote changes nothing any more, but the wait keeps the transaction from returning before
    // the participant has answered.
    awaitVote();
  }

 private:
  TransactionResource& resource_;
};

// A branch that the coordinator ends through a session of its own with the resource manager.
class SwitchBranch final : public Branch {
 public:
  SwitchBranch(const ResourceManager& manager, const XaId& id)
      : library_(Library::load(manager.library)), openString_(manager.openString), id_(id) {
    static std::atomic<int> nextManagerId = kFirstOwnManagerId;
    // Each branch has a session under a number of its own, even when several use the same resource
    // manager.
    managerId_ = nextManagerId++;
    auto* getSwitch = library_ ? library_.find<GetXaSwitchFunction>("GetXaSwitch") : nullptr;
    // The first step that fails ends the chain and leaves open_ false; EnlistResourceManager then
    // drops the branch.
    open_ = getSwitch && getSwitch(0, &switch_) == 0 && switch_ &&
            switch_->xa_open_entry(openString_.data(), managerId_, kXaNoFlags) == kXaOk;
  }
  ~SwitchBranch() override {
    // The members go only after this body, so library_ still holds the code that is called here.
    if (open_) switch_->xa_close_entry(openString_.data(), managerId_, kXaNoFlags);
  }
  bool isOpen() const { return open_; }

  // A single participant gets both phases too: the argument is ignored, and commit never passes
  // kXaOnePhase. XA wants the work ended before it is prepared; if that fails, its vote is the
  // refusal.
  Vote prepare(bool) override {
    const Vote ended = end();
    return ended == Vote::kOk ? call(switch_->xa_prepare_entry) : ended;
  }
  Vote commit() override { return call(switch_->xa_commit_entry); }
  void abort() override {
    // When an earlier participant has refused, this branch was never asked to prepare and its work
    // is still to be ended.
    end();
    call(switch_->xa_rollback_entry);
  }

 private:
  Vote call(XaSwitch::BranchCall* function, int32_t flags = kXaNoFlags) {
    return voteOf(function(&id_, managerId_, flags));
  }
  Vote end() {
    // Marked before the call, so xa_end is called at most once, even if it fails and abort follows
    // prepare.
    return std::exchange(ended_, true) ? Vote::kOk : call(switch_->xa_end_entry, kXaSuccess);
  }

  Library library_;
  std::string openString_;
  XaId id_;
  int managerId_;
  XaSwitch* switch_ = nullptr;
  bool open_;
  bool ended_ = false;
};

class LocalTransaction final : public Transaction {
 public:
  explicit LocalTransaction(std::shared_ptr<TransactionCoordinator> coordinator)
      : coordinator_(std::move(coordinator)) {
    std::random_device random;
    for (uint32_t& word : globalId_) word = random();
  }
  // Does nothing after a commit or an abort, since over_ is set by then.
  ~LocalTransaction() override { abort(); }

  std::shared_ptr<TransactionCoordinator> coordinator() override { return coordinator_; }
  bool commit() override { return finish(true); }
  void abort() override { finish(false); }

  XaId branchId(Cookie cookie) const {
    // The transaction's 16 random bytes come first, then the 4 of the cookie; the rest stays zero.
    // The same cookie gives the same identifier again, so a driver that asks for it and a
    // SwitchBranch name the same branch.
    XaId id{kFormatId, sizeof globalId_, sizeof cookie, {}};
    std::memcpy(id.data, globalId_, sizeof globalId_);
    std::memcpy(id.data + sizeof globalId_, &cookie, sizeof cookie);
    return id;
  }

  // False when the transaction is over.
  bool add(const std::shared_ptr<Branch>& branch, bool keepAlive) {
    // The lock that finish takes to close the list: a branch is either in it by then or refused
    // here.
    const std::lock_guard held(mutex_);
    if (over_) return false;
    branches_.push_back(branch);
    if (keepAlive) ownBranches_.push_back(branch);
    return true;
  }

 private:
  bool finish(bool commit) {
    std::vector<std::shared_ptr<Branch>> open;
    {
      const std::lock_guard held(mutex_);
      // Only the first call decides the outcome. A second commit gives false, even after one that
      // succeeded.
      if (std::exchange(over_, true)) return false;
      for (const auto& branch : branches_) open.push_back(branch.lock());
      // From here `open` holds the branches, so the coordinator's own sessions can close when this
      // function returns.
      ownBranches_.clear();
    }
    // A participant that has gone cannot vote, so the transaction is aborted. Otherwise each is
    // asked to prepare until one refuses. One that has changed nothing takes no part in the second
    // phase.
    if (std::erase(open, nullptr)) commit = false;

    // If three vote kOk, kReadOnly and kRolledBack, the second is dropped, and the first and third
    // are told to abort. One that was not asked, because another refused before it, is told so
    // too.
    for (auto& branch : open) {
      if (!commit) break;
      const Vote vote = branch->prepare(open.size() == 1);
      if (vote == Vote::kReadOnly) branch.reset();
      commit = vote == Vote::kOk || vote == Vote::kReadOnly;
    }
    // If all were read-only, nothing is left to do and the commit has succeeded.
    std::erase(open, nullptr);
    bool committed = commit;
    for (const auto& branch : open) {
      if (commit) {
        // The decision stands once all have prepared: a failure here changes the result, but the
        // others are still told to commit.
        committed &= branch->commit() == Vote::kOk;
      } else {
        branch->abort();
      }
    }
    return committed;
  }

  std::shared_ptr<TransactionCoordinator> coordinator_;
  uint32_t globalId_[4];
  std::mutex mutex_;
  bool over_ = false;
  // Weak, so that a participant that lets go of its enlistment is noticed in finish.
  std::vector<std::weak_ptr<Branch>> branches_;
  std::vector<std::shared_ptr<Branch>> ownBranches_;  // which outlast their connections
};

class LocalCoordinator final : public TransactionCoordinator,
                               public std::enable_shared_from_this<LocalCoordinator> {
 public:
  std::unique_ptr<Transaction> begin() override {
    // The transaction shares ownership of its coordinator, which must therefore itself be held by
    // a shared_ptr, as createInProcess does.
    return std::make_unique<LocalTransaction>(shared_from_this());
  }

  std::optional<Cookie> RequestNewResourceManager(const std::string& openString,
                                                  const std::string& library) override {
    const std::lock_guard held(mutex_);
    // Cookies count from 1. The library is not loaded until a branch is opened without a resource.
    managers_[++lastCookie_] = {openString, library};
    return lastCookie_;
  }

  bool ReleaseResourceManager(Cookie cookie) override {
    const std::lock_guard held(mutex_);
    return managers_.erase(cookie) != 0;
  }

  bool TranslateTridToXid(Transaction& transaction, Cookie cookie, XaId& id) override {
    if (!managerFor(transaction, cookie)) return false;
    // The cast holds because managerFor has checked that the transaction is from this coordinator,
    // whose begin makes no other kind.
    id = static_cast<LocalTransaction&>(transaction).branchId(cookie);
    return true;
  }

  std::shared_ptr<TransactionEnlistment> EnlistResourceManager(
      Cookie cookie, Transaction& transaction, TransactionResource* resource) override {
    const std::optional<ResourceManager> manager = managerFor(transaction, cookie);
    if (!manager) return nullptr;
    auto& own = static_cast<LocalTransaction&>(transaction);
    std::shared_ptr<Branch> branch;
    if (resource) {
      branch = std::make_shared<ResourceBranch>(*resource);
    } else if (auto direct = std::make_shared<SwitchBranch>(*manager, own.branchId(cookie));
               direct->isOpen()) {
      branch = direct;
    }
    // Without a resource nobody else need hold the branch, so the transaction keeps it. If the
    // transaction has ended meanwhile, the new branch is dropped.
    return branch && own.add(branch, !resource) ? branch : nullptr;
  }

 private:
  // Nothing when the cookie is unknown or the transaction is another coordinator's.
  std::optional<ResourceManager> managerFor(Transaction& transaction, Cookie cookie) {
    const std::lock_guard held(mutex_);
    const auto found = managers_.find(cookie);
    if (found == managers_.end() || transaction.coordinator().get() != this) return std::nullopt;
    return found->second;
  }

  std::mutex mutex_;
  Cookie lastCookie_ = 0;
  std::map<Cookie, ResourceManager> managers_;
};

}  // namespace

Vote voteOf(int xaCode) {
  constexpr int kFirstRollbackCode = 100, kLastRollbackCode = 107;
  constexpr std::pair<int, Vote> kVotes[] = {
      {-8, Vote::kDuplicateId},        // XAER_DUPID
      {-6, Vote::kProtocolError},      // XAER_PROTO
      {-4, Vote::kNoTransaction},      // XAER_NOTA
      {kXaReadOnly, Vote::kReadOnly},  // XA_RDONLY
      {6, Vote::kHeuristicAbort},      // XA_HEURRB
      {7, Vote::kHeuristicCommit},     // XA_HEURCOM
  };
  for (const auto& [code, vote] : kVotes) {
    if (code == xaCode) return vote;
  }
  // The table goes first, then this range: 6 is kHeuristicAbort, 102 is kRolledBack, and 5 falls
  // through to kResourceFailure.
  if (xaCode >= kFirstRollbackCode && xaCode <= kLastRollbackCode) return Vote::kRolledBack;
  // A code that has no vote of its own must not read as consent.
  return xaCode == kXaOk ? Vote::kOk : Vote::kResourceFailure;
}

std::shared_ptr<TransactionCoordinator> TransactionCoordinator::createInProcess() {
  return std::make_shared<LocalCoordinator>();
}

}  // namespace platform
