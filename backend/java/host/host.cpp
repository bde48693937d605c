// JvmHost: the lock around the machine, and what follows its start.
#include "jvmhost/host.h"

#include <pthread.h>

#include <cstdio>
#include <new>

#include "backend/java/host/own_classes.h"
#include "backend/java/host/virtual_machine.h"
#include "backend/java/references.h"
#include "hostlayer/hostlayer.h"
#include "platform/no_cancellation.h"

namespace {

constexpr int kWaits = 10;
constexpr int kMillisecondsPerWait = 100;

bool initializeJavaSide(JNIEnv* env, std::string& report) try {
  const java::LocalFrame frame(env);
  java::defineOwnClasses(env);
  JNIAccessor accessor(env);
  const jclass driver = accessor.setClass(java::kDriverClass);
  if (const jmethodID initialize = env->GetStaticMethodID(driver, "InitializeLog4J", "()V")) {
    env->CallStaticVoidMethod(driver, initialize);
  } else {
    report += "Failed to find InitializeLog4J\n";
  }
  accessor.exceptionCheck();
  return true;
} catch (JNIException* exception) {
  report += "*ERROR: " + (exception->type.empty() ? "Java has no memory" : exception->type) + "\n";
  delete exception;
  return false;
}

// Whoever converts many values tries to start Java for each, but needs to read only once why not.
// Needs the host's lock.
void printOnce(const std::string& report) {
  static std::string& last = *new std::string;  // threads may convert while the process ends
  if (report.empty() || report == last) return;
  std::fputs(report.c_str(), stdout);
  std::fflush(stdout);
  last = report;
}

}  // namespace

JvmHost* JvmHost::GetInstance() {
  static JvmHost* const host = [] {
    // A forked child has the machine's memory, but not its threads: calling it would hang. The lock
    // may belong to a thread that is missing, too.
    pthread_atfork(nullptr, nullptr, [] {
      new (&CritSect()) CriticalSection;
      GetInstance()->machine_ = nullptr;
      JVirtualMachine::forgetThread();
    });
    return new JvmHost;
  }();
  return host;
}

CriticalSection& JvmHost::CritSect() {
  static CriticalSection* const section = new CriticalSection;
  return *section;
}

JvmHost::~JvmHost() { StopJVM(); }

bool JvmHost::StartJVM() {
  const platform::NoCancellation noCancellation;
  const CriticalSection::Lock lock(CritSect());
  if (machine_ && isReady_) return true;
  std::string report;
  try {
    if (!machine_) machine_ = JVirtualMachine::start(report).release();
  } catch (const std::exception& error) {  // a folder that can't be listed
    report += std::string("*ERROR: ") + error.what() + "\n";
  } catch (const std::string& text) {  // of the path finder
    report += "*ERROR: " + text + "\n";
  }
  // This fails while Java has no memory, or on a thread with too small a stack. The next caller
  // tries again.
  JNIEnv* const env = GetEnv();
  if (machine_ && !env) report += "*ERROR: Java refuses the thread\n";
  isReady_ = env && initializeJavaSide(env, report);
  printOnce(report);
  return isReady_;
}

bool JvmHost::StartJVMAndAttachThread(JNIEnv** env) {
  const CriticalSection::Lock lock(CritSect());
  if (!StartJVM()) return false;
  AttachCurrentThread(env);
  return true;
}

bool JvmHost::WaitForStartedJVM() const {
  for (int wait = 0; wait < kWaits; ++wait) {
    if (IsStarted()) return true;
    DORV_msleep(kMillisecondsPerWait);
  }
  return false;
}

bool JvmHost::StopJVM() {
  const platform::NoCancellation noCancellation;
  const CriticalSection::Lock lock(CritSect());
  const std::unique_ptr<JVirtualMachine> machine(machine_.exchange(nullptr));
  return machine != nullptr;
}

void JvmHost::AttachCurrentThread(JNIEnv** env) {
  const platform::NoCancellation noCancellation;
  const CriticalSection::Lock lock(CritSect());
  if (machine_) *env = machine_.load()->attach();
}

void JvmHost::DetachCurrentThread() {
  const platform::NoCancellation noCancellation;
  const CriticalSection::Lock lock(CritSect());
  if (machine_) machine_.load()->detach();
}

JNIEnv* JvmHost::GetEnv() {
  const platform::NoCancellation noCancellation;
  const CriticalSection::Lock lock(CritSect());
  return machine_ ? machine_.load()->environment() : nullptr;
}
