// A thread's environment is asked of Java each time and never kept, since others may detach a
// thread that they attached. Ours are daemons, so that destroying the machine waits for none.
#include "backend/java/host/virtual_machine.h"

#include <pthread.h>

#include <algorithm>

#include "jvmhost/jvmhost.h"
#include "platform/java/java_machine.h"
#include "platform/paths.h"

namespace {

// Joins a Java machine that already runs in the process or creates one from the configuration, and
// attaches threads to it. Each thread counts its attachments, and a thread-specific key marks
// those attached here, so that they are detached when the count runs out or the thread ends. The
// lock of JvmHost guards the machine and the flag that tells of its destruction.
constexpr char kDisableVariable[] = "DISABLE_DORV_JVM";
constexpr char kHeapVariable[] = "TabulonBEMaxHeapLevel";
constexpr std::string_view kClassPathOption = "-Djava.class.path=";

// Belongs to the calling thread, so attaching on one thread can't be undone on another.
thread_local int attachCount = 0;
bool isDestroyed = false;

// Runs at the end of a thread as well as from releaseThread, hence a lock of its own. After the
// destruction the pointer must not be used any more.
void detachFrom(void* machine) {
  const CriticalSection::Lock lock(JvmHost::CritSect());
  if (!isDestroyed) static_cast<JavaVM*>(machine)->DetachCurrentThread();
}

// Holds the machine for a thread that we have attached. Unlike a thread_local's, its destructor
// doesn't run when the process exits.
pthread_key_t attachedKey() {
  static const pthread_key_t key = [] {
    pthread_key_t made;
    pthread_key_create(&made, detachFrom);
    return made;
  }();
  return key;
}

void releaseThread() {
  attachCount = 0;
  void* const machine = pthread_getspecific(attachedKey());
  // Null means that the thread was attached by others, or not at all, so detaching isn't up to us.
  if (!machine) return;
  // Cleared before detaching, or the end of the thread would detach once more.
  pthread_setspecific(attachedKey(), nullptr);
  detachFrom(machine);
}

std::vector<std::string> optionsOf(const JVMConfigReader& configuration) {
  std::vector<std::string> options;
  // Without a class path Java would load classes from the working folder.
  if (configuration.GetJVMOptions(options) == 0)
    options.push_back(std::string(kClassPathOption) + configuration.GetHome());
  // Replaces an existing heap option but adds none: "2048" turns "-Xmx512m" into "-Xmx2048M".
  if (const std::string megabytes = platform::environmentValue(kHeapVariable); !megabytes.empty())
    for (std::string& option : options)
      if (option.find("-Xmx") != option.npos) option = "-Xmx" + megabytes + "M";
  return options;
}

}  // namespace

std::unique_ptr<JVirtualMachine> JVirtualMachine::start(std::string& report) {
  if (platform::environmentValue(kDisableVariable) == "YES") {
    report += std::string("*WARNING: JVM is disabled via ") + kDisableVariable + " env variable\n";
    return nullptr;
  }
  const JVMConfigReader configuration;
  std::string library;
  configuration.GetJVMLibraryPath(library);
  const platform::JavaStarter java(library);
  if (!java.failure().empty()) {
    report += "*ERROR: Failed to load JVM binaries\n " + java.failure() + "\n";
    return nullptr;
  }

  // Java allows one machine in a process, so a running one is joined. It is marked as not ours,
  // and the destructor leaves it alive.
  const auto running = java.findRunning();
  if (running.machine) return std::make_unique<JVirtualMachine>(running.machine, false);
  if (running.result < 0)
    report +=
        "*ERROR: JNI_GetCreatedJavaVM failed.  return code=" + std::to_string(running.result) +
        "\n count of JVMs: 0\n";

  const std::vector<std::string> options = optionsOf(configuration);
  const auto created = java.create(options);
  if (created.machine) return std::make_unique<JVirtualMachine>(created.machine, true);
  // The options are listed because a single bad one can make Java refuse to start.
  if (created.result < 0) {
    report +=
        "*ERROR: JNI_CreateJavaVM failed.  return code=" + std::to_string(created.result) + "\n";
    if (!created.refusal.empty()) report += " " + created.refusal + "\n";
    int number = 0;
    for (const std::string& option : options)
      report += " java option " + std::to_string(++number) + ": " + option + "\n";
  }
  report += "*ERROR: Failed to find or start JVM\n";
  return nullptr;
}

void JVirtualMachine::forgetThread() {
  attachCount = 0;
  // Otherwise the end of the child's thread would call a machine whose threads are gone.
  pthread_setspecific(attachedKey(), nullptr);
}

JVirtualMachine::~JVirtualMachine() {
  // This thread must be detached while the flag is still false. The flag is set before the
  // destruction, so that threads ending later leave the machine alone.
  releaseThread();
  if (!isOurs_) return;
  isDestroyed = true;
  machine_->DestroyJavaVM();
}

JNIEnv* JVirtualMachine::attach() {
  // Remembered because environment() raises a count of 0 to 1 itself. So the first call ends at 1,
  // not 2, and the next at 2.
  const int before = attachCount;
  JNIEnv* const env = environment();
  if (env) attachCount = before + 1;
  return env;
}

JNIEnv* JVirtualMachine::environment() {
  void* env = nullptr;
  if (machine_->GetEnv(&env, JNI_VERSION_1_6) != JNI_OK) {
    if (machine_->AttachCurrentThreadAsDaemon(&env, nullptr) != JNI_OK) return nullptr;
    // Only reached if we attached the thread. One that Java or others attached gets no key and is
    // never detached here.
    pthread_setspecific(attachedKey(), machine_);
  }
  attachCount = std::max(attachCount, 1);
  return static_cast<JNIEnv*>(env);
}

void JVirtualMachine::detach() {
  // A count of 2 falls to 1 and the thread stays attached; from 1 it is released. A surplus call
  // gives -1, which releaseThread sets back to 0.
  if (--attachCount <= 0) releaseThread();
}
