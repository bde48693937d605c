// The one Java machine that a process can have: finding its library, joining it and creating it.
// The service and the back end both start Java through this, and whichever comes second joins.
#pragma once

#include <jni.h>

#include <string>
#include <vector>

#include "platform/library.h"
#include "platform/no_cancellation.h"

namespace platform {

inline constexpr char kJavaLibraryName[] = "libjvm.so";

// While one of these lives, no other part of the process looks for a machine or creates one, and
// the thread isn't terminated.
class JavaStarter {
 public:
  // Takes the library whose machine is running. Else loads `libraryPath`, or for an empty one
  // searches: where the loader does, below JAVA_HOME, in the system's default JDK. The library
  // stays until the process ends.
  explicit JavaStarter(const std::string& libraryPath);
  JavaStarter(const JavaStarter&) = delete;
  JavaStarter& operator=(const JavaStarter&) = delete;
  ~JavaStarter();

  // Why there is no usable library; empty when there is one. Only then may the rest be called.
  const std::string& failure() const { return failure_; }
  // With a failure: the function that the library lacks, or null if none could be loaded.
  const char* missingFunction() const { return missingFunction_; }

  struct Outcome {
    jint result = JNI_OK;
    JavaVM* machine = nullptr;  // null when there is none
    std::string refusal = {};   // why Java doesn't start, mostly in its own words
  };

  // A machine that only the process knew from which this one was forked doesn't count: its threads
  // are missing, and whoever calls it waits for ever.
  Outcome findRunning() const;

  // The new machine leaves the process its signals and its locale, and the calling thread is not
  // attached to it. A refusal does no harm. But a process has one attempt: after another failure,
  // or once a machine is destroyed or was left behind by forking, this fails without asking Java,
  // which could abort.
  Outcome create(std::vector<std::string> options) const;

 private:
  bool use(Library library);

  const NoCancellation noCancellation_;
  int lock_;
  std::string failure_;
  const char* missingFunction_ = nullptr;
  decltype(JNI_GetCreatedJavaVMs)* getCreated_ = nullptr;
  decltype(JNI_CreateJavaVM)* create_ = nullptr;
};

}  // namespace platform
