// A Java machine that was joined or created, and the attach count of each thread.
#pragma once

#include <jni.h>

#include <memory>

// All calls need JvmHost::CritSect().
class JVirtualMachine {
 public:
  // Null on failure, which has been printed.
  static std::unique_ptr<JVirtualMachine> start();

  JVirtualMachine(JavaVM* machine, bool isOurs) : machine_(machine), isOurs_(isOurs) {}
  JVirtualMachine(const JVirtualMachine&) = delete;
  JVirtualMachine& operator=(const JVirtualMachine&) = delete;
  ~JVirtualMachine();

  // These three are about the calling thread. Null means that Java refused it.
  JNIEnv* attach();
  JNIEnv* environment();  // counts only when the count is 0
  void detach();

 private:
  JavaVM* const machine_;
  const bool isOurs_;
};
