// JvmHost: the lock around the machine, and what follows its start.
#include "jvmhost/host.h"

#include <cstdio>

#include "backend/java/host/own_classes.h"
#include "backend/java/host/virtual_machine.h"
#include "backend/java/references.h"
#include "hostlayer/hostlayer.h"
#include "platform/no_cancellation.h"

namespace {

constexpr int kWaits = 10;
constexpr int kMillisecondsPerWait = 100;

bool initializeJavaSide(JNIEnv* env) try {
  const java::LocalFrame frame(env);
  java::defineOwnClasses(env);
  JNIAccessor accessor(env);
  const jclass driver = accessor.setClass(java::kDriverClass);
  if (const jmethodID initialize = env->GetStaticMethodID(driver, "InitializeLog4J", "()V")) {
    env->CallStaticVoidMethod(driver, initialize);
  } else {
    std::puts("Failed to find InitializeLog4J");
    std::fflush(stdout);
  }
  return !accessor.exceptionCheck(false);
} catch (JNIException* exception) {
  delete exception;
  return false;
}

}  // namespace

JvmHost* JvmHost::GetInstance() {
  static JvmHost* const host = new JvmHost;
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
  if (machine_) return true;
  try {
    machine_ = JVirtualMachine::start().release();
  } catch (const std::exception& error) {  // a folder that can't be listed
    std::printf("*ERROR: %s\n", error.what());
  } catch (const std::string& text) {  // of the path finder
    std::printf("*ERROR: %s\n", text.c_str());
  }
  JNIEnv* const env = GetEnv();
  return env && initializeJavaSide(env);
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
