// The Java machine of the process, and the threads that use it. Failures are lines on standard
// output. DISABLE_DORV_JVM=YES forbids starting, and TabulonBEMaxHeapLevel replaces the megabytes
// of a configured "-Xmx".
#pragma once

#include <atomic>

#include "hostlayer/locks.h"
#include "jnibridge/jnibridge.h"

class JVirtualMachine;

#pragma GCC visibility push(default)

// Any thread may call.
class JvmHost {
 public:
  // The host is never destroyed, and the end of the process leaves the machine alone.
  static JvmHost* GetInstance();
  // Held while the machine starts or stops and while threads come and go. Whoever holds it while
  // calling Java knows that the machine stays.
  static CriticalSection& CritSect();

  virtual ~JvmHost();

  // Joins the machine that runs in the process, or creates one; true also when that was done
  // before. After a creation that Java refused, or a machine that was destroyed, no other can be
  // had. Also false, but with the machine started, when Java's side fails to initialise; the next
  // call tries that again.
  bool StartJVM();
  bool StartJVMAndAttachThread(JNIEnv** env);
  bool IsStarted() const { return machine_ != nullptr; }
  // Waits for at most a second for another thread's start.
  bool WaitForStartedJVM() const;
  // Destroys a machine that was created here, and lets go of one that was joined. False when there
  // is none.
  bool StopJVM();

  // Attaching is counted, and ends at 0 or with the thread. A thread that others have attached is
  // never detached. `env` becomes null when Java refuses; without a machine these do nothing.
  void AttachCurrentThread(JNIEnv** env);
  void DetachCurrentThread();
  // Attaches only a thread that isn't attached yet. Null without a machine.
  JNIEnv* GetEnv();

 private:
  JvmHost() = default;

  std::atomic<JVirtualMachine*> machine_ = nullptr;  // owned
  bool isReady_ = false;                             // so is Java's side of it
};

#pragma GCC visibility pop
