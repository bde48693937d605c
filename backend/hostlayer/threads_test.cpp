// Locks, events, threads, storage for each thread, and counted references.
#include "hostlayer/threads.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/wait.h>

#include <filesystem>
#include <functional>
#include <thread>

#include "hostlayer/counted_pointer.h"
#include "hostlayer/dynamic_library.h"
#include "hostlayer/events.h"
#include "hostlayer/locks.h"
#include "hostlayer/thread_storage.h"

namespace {

// Exercises locks, named objects shared between processes, events, threads, the request server,
// storage for each thread and counted pointers. Helpers put a question to a second thread, run the
// same work on eight threads or in a forked child, or poll until a condition holds. Events and
// polling set the order where a state can be observed; short sleeps stand in where a thread must
// merely have begun to block. Work often captures locals by reference, so its threads have to end
// before those locals go.
constexpr unsigned kLongEnough = 60'000;

// There is no time limit here: a condition that never comes true hangs the test.
void waitUntil(auto condition) {
  while (!condition()) DORV_msleep(1);
}

// The join makes the write to `answer` visible before it is read.
bool onAnotherThread(auto question) {
  bool answer;
  std::thread([&] { answer = question(); }).join();
  return answer;
}

// The array's destructor joins, so this returns only when all eight have finished.
void onEightThreads(auto work) {
  std::jthread threads[8];
  for (std::jthread& thread : threads) thread = std::jthread(work);
}

class Worker : public ThreadHot {
 public:
  explicit Worker(std::function<void()> work) : work_(std::move(work)) {}
  // The wait has to happen here: `work_` is destroyed before the base destructor gets to its own
  // wait, and the thread may still be using it.
  ~Worker() override { WaitForStop(kLongEnough); }

 private:
  unsigned Run() override { return work_(), 0; }
  std::function<void()> work_;
};

TEST(Locks, ATryByTheOwnerIsAFullHold) {
  CriticalSectionExt section;
  // The temporary lock goes at the end of the expression, so asking leaves the section as it was.
  const auto isFree = [&] { return CriticalSectionExt::TryLock(section).IsAcquired(); };
  {
    const CriticalSection::Lock lock(section);
    EXPECT_TRUE(isFree());
    EXPECT_FALSE(onAnotherThread(isFree));
  }
  EXPECT_TRUE(onAnotherThread(isFree));
  section.Acquire();  // and may be destroyed so
}

// A hold is released only if the try succeeded, so a refused question changes nothing.
bool admitsAReader(CriticalSectionRW& section) {
  return onAnotherThread([&] { return section.TryRead() && (section.Release(), true); });
}

TEST(Locks, AWaitingWriterGoesBeforeNewReaders) {
  CriticalSectionRW section;
  std::string order;
  section.Release();  // ignored
  section.AcquireRead();
  EXPECT_FALSE(onAnotherThread([&] { return section.TryWrite(); }));
  EXPECT_TRUE(admitsAReader(section));
  {
    // The temporary lock lives until the end of the full expression, so the append happens under
    // it.
    const std::jthread writer([&] { CriticalSection::Lock{section}, order += "write "; });
    // New readers are refused once the writer is queued; only then may the second reader start, or
    // the order would be open.
    waitUntil([&] { return !admitsAReader(section); });
    const std::jthread reader([&] { CriticalSectionRW::ReadLock{section}, order += "read"; });
    EXPECT_TRUE(section.TryRead());  // who holds may take more
    section.Release();
    // This gives back the first read hold and lets the writer in; the release before it belonged
    // to TryRead.
    section.Release();
  }
  EXPECT_EQ(order, "write read");
}

TEST(Locks, ReadHoldsBecomeWriteHolds) {
  CriticalSectionRW section;
  section.AcquireRead();
  // The upgrade converts the read hold and adds none. With the read after it there are two holds,
  // so the second release below frees the section.
  section.AcquireWrite();
  section.AcquireRead();
  section.Release();
  EXPECT_FALSE(admitsAReader(section));
  section.Release();
  EXPECT_TRUE(admitsAReader(section));

  // Two who upgrade at once don't wait for each other.
  section.AcquireRead();
  const std::jthread other([&] {
    const CriticalSectionRW::ReadLock lock(section);
    section.AcquireWrite();
  });
  // Readers are refused once the other thread waits for its upgrade, so TryWrite really meets a
  // second upgrader.
  waitUntil([&] { return !admitsAReader(section); });
  EXPECT_TRUE(section.TryWrite());
  section.Release();
}

TEST(Locks, EightThreadsLoseNoStep) {
  CriticalSection section;
  CriticalSectionRW readWrite;
  Mutex mutex;
  int counts[3] = {};
  onEightThreads([&] {
    for (int i = 0; i < 1000; ++i) {
      CriticalSection::Lock{section}, ++counts[0];
      // Both temporaries live until the increment is done, so the same thread holds the mutex
      // twice.
      Mutex::Lock{mutex}, Mutex::Lock{mutex}, ++counts[1];
      const CriticalSectionRW::ReadLock lock(readWrite);
      // This thread has already added `i` steps itself, and others can only raise the count.
      EXPECT_GE(counts[2], i);
      // This converts the hold of `lock`, so its destructor alone gives everything back.
      readWrite.AcquireWrite();
      ++counts[2];
    }
  });
  for (const int count : counts) EXPECT_EQ(count, 8000);
}

// The process number keeps simultaneous runs apart. A child has another number, so names that it
// shares must be built before the fork.
std::string uniqueName(const char* text) { return std::to_string(getpid()) + "-named/" + text; }

pid_t inChild(auto work) {
  const pid_t child = fork();
  if (child == 0) {
    work();
    // Leaves without returning into the test runner or running its exit handlers, which belong to
    // the parent.
    _exit(0);
  }
  return child;
}

void killChild(pid_t child) {
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

// A wait that a signal ends returns early; only one that lasts the full 20 ms counts as vain.
bool waitIsInVain(SynchEvent& event) {
  const auto start = std::chrono::steady_clock::now();
  event.WaitForSignal(20);
  return std::chrono::steady_clock::now() - start >= std::chrono::milliseconds(20);
}

TEST(NamedObjects, TwoProcessesCountUnderOneMutex) {
  // With 300 slashes the name can't serve as a file name as it stands: it is too long and full of
  // separators.
  const std::string name = uniqueName("count") + std::string(300, '/');
  // A shared mapping stays common to both processes after the fork, whereas an ordinary variable
  // would be copied.
  int& count = *static_cast<int*>(
      mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  const auto countUp = [&] {
    for (int i = 0; i < 2000; ++i) {
      Mutex mutex(name.c_str());  // opening and closing race too
      const Mutex::Lock lock(mutex);
      const int before = count;
      // Now and then the processor is given up between read and write, so that a missing exclusion
      // would show as a lost step. With it, 2 times 2000 steps make 4000.
      if (i % 16 == 0) DORV_msleep(0);
      count = before + 1;
    }
  };
  const pid_t child = inChild(countUp);
  countUp();
  waitpid(child, nullptr, 0);
  EXPECT_EQ(count, 4000);
  munmap(&count, sizeof count);

  Mutex{name.c_str()};  // the last user takes the name away
  for (const auto& entry :
       std::filesystem::directory_iterator("/dev/shm/tabulon-" + std::to_string(geteuid())))
    EXPECT_EQ(entry.path().string().find("-" + std::to_string(getpid()) + "-named"),
              std::string::npos);
}

TEST(NamedObjects, AreMadeThoughAnotherUserHasTakenTheirFolder) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a second user";
  const uid_t user = 2'000'000'000 + getpid();
  const std::string taken = "/dev/shm/tabulon-" + std::to_string(user);
  std::filesystem::create_directory(taken);
  int status = -1;
  // The user is changed in a child, since the test itself must stay root to remove the folders.
  const pid_t child = inChild([&] {
    if (setuid(user) != 0 || !SynchEvent(true, false, "any").Handle()) _exit(1);
  });
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  std::filesystem::remove(taken);
  std::filesystem::remove(taken + ".1");
}

TEST(NamedObjects, AKilledHolderFreesTheMutexAndLeavesNoState) {
  const std::string name = uniqueName("held");
  const std::string leftName = uniqueName("left");
  SynchEvent isHeld(true, false, name.c_str());
  const pid_t child = inChild([&] {
    Mutex mutex(name.c_str());
    // This event is created signalled. If its state outlived the child, the wait at the end of the
    // test would return early.
    const SynchEvent left(true, true, leftName.c_str());
    mutex.Acquire();
    isHeld.Signal();
    pause();
  });
  isHeld.WaitForSignal();
  Mutex mutex(name.c_str());
  std::atomic<bool> isKilled = false;
  const std::jthread waiter([&] {
    const Mutex::Lock lock(mutex);
    EXPECT_TRUE(isKilled);
  });
  DORV_msleep(20);
  // Set before the kill, since the waiter may get the mutex the moment the holder dies.
  isKilled = true;
  killChild(child);

  SynchEvent left(true, false, leftName.c_str());
  EXPECT_TRUE(waitIsInVain(left));
}

TEST(NamedObjects, AMutexIsFreeOnceItsHoldersProcessHasEndedByItself) {
  const std::string name = uniqueName("returned");
  SynchEvent isHeld(true, false, name.c_str());
  SynchEvent isOpened(true, false, uniqueName("opened").c_str());
  const pid_t child = inChild([&] {
    const auto own = std::make_unique<Mutex>(name.c_str());
    // The holder is a second thread that never releases, so the mutex must come free through the
    // end of the process alone.
    std::thread([&] { own->Acquire(), isHeld.Signal(), pause(); }).detach();
    isOpened.WaitForSignal();
  });
  isHeld.WaitForSignal();
  Mutex mutex(name.c_str());
  // The child may end only now, when this process has the mutex open too, so the name and its
  // state live on.
  isOpened.Signal();
  waitpid(child, nullptr, 0);
  const Mutex::Lock lock(mutex);
}

TEST(NamedObjects, ASignalIsNotKeptForAWaiterThatWasKilled) {
  const std::string name = uniqueName("waited");
  SynchEvent event(false, false, name.c_str());
  const pid_t child = inChild([&] { event.WaitForSignal(); });
  DORV_msleep(50);
  killChild(child);
  event.Signal();
  // An automatic event keeps at most one signal: of these two, one wait takes one and the next
  // wait is in vain.
  event.Signal();
  event.WaitForSignal();
  EXPECT_TRUE(waitIsInVain(event));
  event.Signal();
  event.Unsignal();
  EXPECT_TRUE(waitIsInVain(event));
}

TEST(Events, AManualOneLetsAllPassAndAnAutomaticOneEachOne) {
  SynchEvent manual;
  SynchEvent automatic(false);
  std::atomic<int> arrived = 0;
  std::atomic<int> passed = 0;
  // onEightThreads blocks until its threads are done, so it needs a thread of its own while the
  // test sends signals.
  const std::jthread crowd([&] {
    onEightThreads([&] {
      manual.WaitForSignal();
      ++arrived;
      automatic.WaitForSignal();
      ++passed;
    });
  });
  manual.Signal();
  waitUntil([&] { return arrived == 8; });
  for (int signals = 1; signals <= 8; ++signals) {
    automatic.Signal();
    // The comparison admits a surplus, so that one too many fails the check below instead of
    // hanging here.
    waitUntil([&] { return passed >= signals; });
    DORV_msleep(2);
    EXPECT_EQ(passed, signals);
  }
}

TEST(Events, EachSignallerGetsItsReply) {
  SynchEvent event;
  int served = 0;
  const std::jthread server([&] {
    while (served < 800) {
      event.WaitForSignal();
      ++served;
      // The event is manual and must be reset by hand, before the reply: afterwards this could
      // wipe out the next client's signal.
      event.Unsignal();
      event.Reply();
    }
  });
  onEightThreads([&] {
    for (int i = 0; i < 100; ++i) event.SignalAndWaitForReply();
  });
  // The last step is counted before its reply is sent, so the server thread needn't have ended
  // yet.
  EXPECT_EQ(served, 800);
}

TEST(Threads, StartAndAreWaitedFor) {
  SynchEvent go;
  // A deque leaves its elements in place as it grows, so the pointers in `all` stay valid.
  std::deque<Worker> workers;
  std::vector<ThreadHot*> all;
  for (int i = 0; i < 70; ++i) all.push_back(&workers.emplace_back([&] { go.WaitForSignal(); }));
  EXPECT_FALSE(ThreadHot::WaitForMultipleThreads(all.data(), 70));
  for (Worker& worker : workers) EXPECT_TRUE(worker.Start());
  // The chain goes on only while each call returns false, so all three are tried: two fail because
  // a thread exists, the last because `go` isn't signalled.
  EXPECT_FALSE(all[0]->Start() || all[0]->Attach() || all[0]->WaitForStop(10));
  EXPECT_FALSE(ThreadHot::WaitForMultipleThreads(all.data(), 70, 10));
  const std::jthread later([&] { DORV_msleep(200), go.Signal(); });
  Worker last([&] { ThreadHot::WaitForMultipleThreads(all.data(), 70); });
  last.Start();
  EXPECT_TRUE(last.WaitForStop(kLongEnough));
  for (Worker& worker : workers) EXPECT_FALSE(worker.HasThread());
  // An ended thread's object can be started again; `go` stays signalled, so this one ends at once.
  EXPECT_TRUE(all[0]->Start());

  ThreadHot adopted;
  EXPECT_TRUE(onAnotherThread([&] { return adopted.Attach() && adopted.HasThread(); }));
  EXPECT_FALSE(adopted.HasThread());
}

TEST(Threads, AnObjectMayGoAsSoonAsItsThreadHasEnded) {
  for (int i = 0; i < 200; ++i) {
    const auto thread = std::make_unique<ThreadHot>();
    thread->Start();
    while (thread->HasThread()) DORV_msleep(0);
  }
  SynchEvent deleted;
  // The token's deleter only signals `deleted`. It runs when the last copy of the work is
  // destroyed, which happens with the Worker.
  auto* const worker = new Worker(
      [token = std::shared_ptr<SynchEvent>(&deleted, std::mem_fn(&SynchEvent::Signal))] {});
  worker->SetAutoDelete(true);
  worker->Start();
  deleted.WaitForSignal();
}

int load(const std::string& name) { return DynamicLoadedLibrary(name, 0).LoadLibraryNow(); }

TEST(Threads, TerminateUnwindsAWaitingThread) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizer trips over the guard zones of the frames that a cancellation left";
#endif
  SynchEvent never(false);
  std::vector<std::function<void()>> waits = {[&] { never.WaitForSignal(); }};
#ifndef __SANITIZE_THREAD__  // which loses track of a thread that is cancelled in the C library
  waits.push_back([] { DORV_msleep(1'000'000); });
  waits.push_back([] {
    load(LIBRARY_FOLDER "/test_hostlayer/libslow.so");
    DORV_msleep(1'000'000);
  });
#endif
  for (const auto& wait : waits) {
    CriticalSectionExt section;
    SynchEvent started;
    Worker worker([&] {
      const CriticalSection::Lock lock(section);
      started.Signal();
      wait();
    });
    EXPECT_FALSE(worker.Terminate());
    worker.Start();
    started.WaitForSignal();
    DORV_msleep(10);
    // Terminate waits 3000 ms at most; a slow machine gets the longer wait as a second chance.
    EXPECT_TRUE(worker.Terminate() || worker.WaitForStop(kLongEnough));
    // The section is free only if the cancellation ran the destructor of the worker's lock.
    EXPECT_TRUE(section.Try());
  }
  EXPECT_EQ(load("libanl.so.1"), 0) << "the loader is free";
  never.Signal();  // is not lost on the waiter that has gone
  never.WaitForSignal();

  RunnableServer idle;
  idle.Start();
  EXPECT_TRUE(idle.Terminate() || idle.WaitForStop(kLongEnough));
  // The worker was cancelled inside Dequeue, so the flag was cleared by the guard in Run while the
  // stack unwound.
  EXPECT_FALSE(idle.Running());
}

TEST(Threads, SuspensionsNest) {
  std::atomic<long> steps = 0;
  std::atomic<bool> isDone = false;
  Worker worker([&] {
    while (!isDone) ++steps;
  });
  EXPECT_FALSE(worker.Suspend());
  worker.Start();
  waitUntil([&] { return steps > 0; });
  for (int i = 0; i < 10; ++i) {
    // Two suspensions less one resumption leave one, so the worker must still stand still.
    EXPECT_TRUE(worker.Suspend() && worker.Suspend() && worker.Resume());
    const long before = steps;
    DORV_msleep(3);
    EXPECT_EQ(steps, before);
    EXPECT_TRUE(worker.Resume());
    // Odd rounds wait for progress; even ones suspend again at once, which tries a suspension
    // right on the heels of a resumption.
    if (i % 2) waitUntil([&] { return steps > before; });
  }
  isDone = true;
}

struct Request : RunnableRequest {
  explicit Request(std::function<void()> work) : work(std::move(work)) {}
  void Execute() override { work(); }
  std::function<void()> work;
};

TEST(Server, ExecutesInOrderAndDropsWhatIsLeft) {
  RunnableServer server;
  // This request lies on the stack, so a server that took ownership despite refusing would delete
  // what was never allocated.
  Request refused([] {});
  EXPECT_FALSE(server.Enqueue(&refused) || server.Stop(0));
  EXPECT_TRUE(server.Start() && server.Start());
  EXPECT_FALSE(server.Enqueue(nullptr));
  int last[8] = {};
  std::atomic<int> clients = 0;
  onEightThreads([&] {
    int& own = last[clients++];
    // `own` refers to an element of `last`, not to a local of the client, so it outlives the
    // client's thread.
    for (int i = 1; i <= 500; ++i) server.Enqueue(new Request([&own, i] { EXPECT_EQ(++own, i); }));
  });
  SynchEvent busy;
  SynchEvent go;
  const auto token = std::make_shared<int>();
  server.Enqueue(new Request([&] { busy.Signal(), go.WaitForSignal(); }));
  server.Enqueue(new Request([token] { ADD_FAILURE(); }));
  busy.WaitForSignal();
  // The worker is stuck in the busy request, so the wait runs out, but the flag is cleared and the
  // next request will be dropped.
  EXPECT_FALSE(server.Stop(10));
  go.Signal();
  EXPECT_TRUE(server.WaitForStop(kLongEnough));
  // Only the local reference is left, so the request that was never executed has been deleted.
  EXPECT_EQ(token.use_count(), 1);
  for (const int count : last) EXPECT_EQ(count, 500);
}

TEST(Server, NoStopIsLost) {
  RunnableServer server;
  // A stop often comes before the worker has begun to wait; it must then find the flag cleared
  // instead of sleeping on.
  for (int i = 0; i < 500; ++i) ASSERT_TRUE(server.Start() && server.Stop(kLongEnough));
}

TEST(ThreadStorage, EveryThreadStartsWithZeros) {
  struct Slot : TLSbase {
    Slot() : TLSbase(sizeof(int)) {}
    using TLSbase::Clear;
    int exchange(int value) {
      const int before = *static_cast<int*>(GetStorage());
      SetStorage(&value);
      return before;
    }
  } slot;
  EXPECT_EQ(slot.exchange(1), 0);
  // Each round uses a new thread, which must not inherit the 2 of an earlier one even if the
  // system reuses its identifier.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(onAnotherThread([&] { return slot.exchange(2) == 0; }));
  EXPECT_EQ(slot.exchange(3), 1);
  slot.Clear();
  EXPECT_EQ(slot.exchange(4), 0);
}

TEST(CountedPointers, TheLastReferenceDeletes) {
  struct Node : FWRefCount {
    std::shared_ptr<int> token;
    Pntr<Node> next;
  };
  const auto token = std::make_shared<int>();
  Pntr<Node> head(new Node);
  head->next.Reset(new Node);
  head->token = head->next->token = token;
  onEightThreads([&] {
    for (int i = 0; i < 1000; ++i) Pntr<Node>{head};
  });
  EXPECT_EQ(head->NumRefs(), 1);
  EXPECT_EQ(Node(*head).NumRefs(), 0);
  // The source lies inside the node that this assignment frees, so the new reference must be taken
  // before the old one is dropped.
  head = head->next;
  EXPECT_EQ(token.use_count(), 2);
  head.Reset();
  EXPECT_EQ(token.use_count(), 1);
}

}  // namespace
