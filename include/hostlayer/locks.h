// Locks between the threads of one process. A thread may take again what it holds, and releases
// as often as it has acquired. Waiting for a lock is no point at which a thread can be terminated.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#pragma GCC visibility push(default)

class CriticalSection {
 public:
  // Holds the section, or a write hold of a CriticalSectionRW, while it lives.
  class Lock {
   public:
    explicit Lock(const CriticalSection& section)
        : section_(const_cast<CriticalSection&>(section)) {
      section_.Acquire();
    }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
    virtual ~Lock() { section_.Release(); }

   private:
    CriticalSection& section_;
  };

  CriticalSection() = default;
  CriticalSection(const CriticalSection&) = delete;
  CriticalSection& operator=(const CriticalSection&) = delete;
  // The destroying thread may still hold the section; no other may hold it or wait for it.
  virtual ~CriticalSection();

  virtual void Acquire();
  virtual void Release();

 private:
  friend class CriticalSectionExt;
  void countHolds(int change);

  std::recursive_mutex mutex_;
  std::atomic<int> holds_ = 0;
};

// A critical section that can also be tried.
class CriticalSectionExt : public CriticalSection {
 public:
  // Holds the section while it lives, if it could be had without waiting.
  class TryLock {
   public:
    explicit TryLock(CriticalSectionExt& section) : section_(section), isAcquired_(section.Try()) {}
    TryLock(const TryLock&) = delete;
    TryLock& operator=(const TryLock&) = delete;
    ~TryLock() {
      if (isAcquired_) section_.Release();
    }

    bool IsAcquired() const { return isAcquired_; }

   private:
    CriticalSectionExt& section_;
    const bool isAcquired_;
  };

  ~CriticalSectionExt() override;

  // Takes a hold, unless another thread has the section.
  bool Try();

 protected:
  // Whether any thread holds the section.
  bool IsAcquired() const;
};

// Many readers or one writer. A waiting writer keeps out threads that hold nothing yet. When the
// lock becomes free it goes to a waiting writer, or else to one waiting reader.
class CriticalSectionRW : public CriticalSection {
 public:
  enum LockType { LockRead = 0, LockWrite = 1, LockWriteWaiting = 2, LockNone = 3 };

  class ReadLock {
   public:
    explicit ReadLock(CriticalSectionRW& section) : section_(section) { section_.AcquireRead(); }
    ReadLock(const ReadLock&) = delete;
    ReadLock& operator=(const ReadLock&) = delete;
    virtual ~ReadLock() { section_.Release(); }

   private:
    CriticalSectionRW& section_;
  };

  class WriteLock {
   public:
    explicit WriteLock(CriticalSectionRW& section) : section_(section) { section_.AcquireWrite(); }
    WriteLock(const WriteLock&) = delete;
    WriteLock& operator=(const WriteLock&) = delete;
    virtual ~WriteLock() { section_.Release(); }

   private:
    CriticalSectionRW& section_;
  };

  CriticalSectionRW();
  ~CriticalSectionRW() override;

  // Takes a write hold.
  void Acquire() override;
  // Gives back one hold of either kind. A thread that has none is ignored.
  void Release() override;

  // A refusal changes nothing.
  virtual bool TryRead();
  virtual bool TryWrite();
  // A writer's read hold counts as a write hold.
  virtual void AcquireRead();
  // The caller's read holds become write holds. If it has to wait they don't count meanwhile, so
  // another writer may come first.
  virtual void AcquireWrite();

 private:
  class [[gnu::visibility("hidden")]] State;
  const std::unique_ptr<State> state_;
};

#pragma GCC visibility pop
