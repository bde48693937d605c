// A Java machine that was joined or created, and the attach count of each thread.
#pragma once

#include <jni.h>

#include <memory>
#include <string>

// All calls need JvmHost::CritSect().
class JVirtualMachine {
 public:
  // Null on failure. `report` gets the lines that say what went wrong.
  static std::unique_ptr<JVirtualMachine> start(std::string& report);
  // For a forked child, which has no machine: its only thread isn't attached to one any more.
  static void forgetThread();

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
