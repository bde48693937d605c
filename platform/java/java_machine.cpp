// Each of our libraries has its own copy of this code and of its variables, and may not see the
// others. What they must share is therefore kept by the kernel, in the process's folder of open
// files: a `flock` on that folder is the lock, and a nameless file in it, which is never closed,
// says how the attempt ended, and in which process. A forked child inherits the file together with
// Java's state, but none of Java's threads; a new program inherits nothing.
#include "platform/java/java_machine.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <optional>
#include <thread>

#include "platform/java/option_check.h"
#include "platform/no_signals.h"
#include "platform/paths.h"

namespace platform {
namespace {

constexpr char kLibraryInJavaHome[] = "lib/server/libjvm.so";
constexpr char kDefaultJavaHome[] = "/usr/lib/jvm/default-java";
constexpr char kKeepOffSignals[] = "-Xrs";
constexpr char kOpenFiles[] = "/proc/self/fd", kThreads[] = "/proc/self/task";
constexpr char kOwnStatus[] = "/proc/self/stat", kJavasThread[] = "VM Thread";
constexpr char kAttemptFormat[] = "tabulon-java result=%d process=%d";
constexpr char kAttemptName[] = "tabulon-java", kLoadingName[] = "tabulon-java loads";
constexpr char kForked[] =
    "this process was forked after Java had started, and Java doesn't go on in a forked process";

struct Attempt {
  int result = JNI_OK;
  pid_t process = 0;
};

// Exists while the loader works on Java's library, which a child that is forked meanwhile gets half
// done. Whoever uses it there crashes.
class LoadingNote {
 public:
  LoadingNote() : file_(memfd_create(kLoadingName, MFD_CLOEXEC)) {}
  LoadingNote(const LoadingNote&) = delete;
  ~LoadingNote() { close(file_); }

  // Needs the lock, so that it isn't this process's own.
  static bool isInherited() {
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator(kOpenFiles, ignored))
      if (std::filesystem::read_symlink(file, ignored).string().find(kLoadingName) !=
          std::string::npos)
        return true;
    return false;
  }

 private:
  const int file_;
};

std::optional<Attempt> earlierAttempt() {
  std::error_code ignored;
  for (const auto& file : std::filesystem::directory_iterator(kOpenFiles, ignored)) {
    const std::string name = std::filesystem::read_symlink(file, ignored);
    const size_t at = name.find(kAttemptName);
    Attempt attempt;
    if (at != name.npos &&
        std::sscanf(name.c_str() + at, kAttemptFormat, &attempt.result, &attempt.process) == 2)
      return attempt;
  }
  return std::nullopt;
}

Attempt noted(const Attempt& attempt) {
  char name[80];
  std::snprintf(name, sizeof name, kAttemptFormat, attempt.result, attempt.process);
  memfd_create(name, MFD_CLOEXEC);
  return attempt;
}

// Whether this process was forked and has run no other program since: the kernel's PF_FORKNOEXEC.
bool isForked() {
  constexpr unsigned kFlag = 0x40;
  std::string line;
  std::getline(std::ifstream(kOwnStatus), line);
  unsigned flags = 0;
  const size_t nameEnd = std::min(line.rfind(')'), line.size());
  std::sscanf(line.c_str() + nameEnd, ") %*c %*d %*d %*d %*d %*d %u", &flags);
  return flags & kFlag;
}

// A machine that the application started is first seen here, maybe in a child that was forked
// later. That lacks the thread without which Java can't collect garbage, and so would soon hang; it
// may well have others of its own. Not every Java names the thread so, but none has only one.
bool isOwnMachine() {
  int count = 0;
  std::error_code ignored;
  for (const auto& thread : std::filesystem::directory_iterator(kThreads, ignored)) {
    std::string name;
    std::getline(std::ifstream(thread.path() / "comm"), name);
    if (name == kJavasThread) return true;
    ++count;
  }
  return count > 1 && !isForked();
}

bool isJavaLoaded() {
  void* const handle = dlopen(kJavaLibraryName, RTLD_NOW | RTLD_NOLOAD);
  if (handle) dlclose(handle);
  return handle;
}

Library searchJava() {
  Library library = Library::load(kJavaLibraryName);
  for (const std::string& home : {environmentValue("JAVA_HOME"), std::string(kDefaultJavaHome)})
    if (!library && !home.empty()) library = Library::load(joinPath(home, kLibraryInJavaHome));
  return library;
}

// Java starts this thread when it is first needed, maybe by one that takes the process's signals.
void startCleaner(JNIEnv& environment) {
  environment.FindClass("jdk/internal/ref/CleanerFactory");
  environment.ExceptionClear();  // older ones have none
}

}  // namespace

JavaStarter::JavaStarter(const std::string& libraryPath)
    : lock_(open(kOpenFiles, O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
  while (flock(lock_, LOCK_EX) != 0 && errno == EINTR) continue;
  if (LoadingNote::isInherited()) {
    failure_ = kForked;
    return;
  }
  const LoadingNote note;
  if (isJavaLoaded() && use(Library::load(kJavaLibraryName)) && findRunning().machine) return;
  use(libraryPath.empty() ? searchJava() : Library::load(libraryPath));
}

JavaStarter::~JavaStarter() {
  flock(lock_, LOCK_UN);  // closing wouldn't do while a forked child has the descriptor too
  close(lock_);
}

bool JavaStarter::use(Library library) {
  getCreated_ = library.find<decltype(JNI_GetCreatedJavaVMs)>("JNI_GetCreatedJavaVMs");
  create_ = library.find<decltype(JNI_CreateJavaVM)>("JNI_CreateJavaVM");
  missingFunction_ = nullptr;
  for (const char* name :
       {"JNI_GetCreatedJavaVMs", "JNI_CreateJavaVM", "JNI_GetDefaultJavaVMInitArgs"})
    if (library && !missingFunction_ && !library.address(name)) missingFunction_ = name;
  if (!library || missingFunction_) {
    failure_ = library ? library.path() + " lacks Java's invocation functions" : library.reason();
    return false;
  }
  failure_.clear();
  library.pin();
  return true;
}

JavaStarter::Outcome JavaStarter::findRunning() const {
  JavaVM* machine = nullptr;
  jsize count = 0;
  const jint result = getCreated_(&machine, 1, &count);
  if (result != JNI_OK || count == 0) return {result};
  std::optional<Attempt> start = earlierAttempt();
  if (!start) start = noted({JNI_OK, isOwnMachine() ? getpid() : getppid()});
  const bool isLeftBehind = start->result == JNI_OK && start->process != getpid();
  return {result, isLeftBehind ? nullptr : machine};
}

JavaStarter::Outcome JavaStarter::create(std::vector<std::string> texts) const {
  // A child can also be forked while a machine is being created.
  const auto failedWith = [](jint result) -> Outcome {
    return {result, nullptr, result == JNI_EEXIST && isForked() ? kForked : ""};
  };
  // A process has one attempt at creating a machine, even if that failed or the machine has ended.
  if (const std::optional<Attempt> earlier = earlierAttempt()) {
    if (earlier->result != JNI_OK) return failedWith(earlier->result);
    return {JNI_ERR, nullptr, earlier->process == getpid() ? "" : kForked};
  }
  // Only the program `java` takes "--add-opens X"; a machine would ignore it.
  for (std::string& text : texts)
    if (const size_t end = text.find(' '); text.starts_with("--") && end < text.find('='))
      text.replace(end, text.find_first_not_of(' ', end) - end, "=");
  Dl_info place;
  if (dladdr(reinterpret_cast<void*>(create_), &place))
    if (std::string refusal = javaRefusalOf(place.dli_fname, texts); !refusal.empty())
      return {JNI_EINVAL, nullptr, std::move(refusal)};

  texts.push_back(kKeepOffSignals);
  std::vector<JavaVMOption> options;
  options.reserve(texts.size());
  for (std::string& text : texts) options.push_back({text.data(), nullptr});
  JavaVMInitArgs arguments{JNI_VERSION_1_6, jint(options.size()), options.data(), JNI_TRUE};
  JavaVM* machine = nullptr;
  jint result = JNI_ERR;
  // Java sets the process's locale from the environment; the application's is put back.
  const std::string locale = std::setlocale(LC_ALL, nullptr);
  // On a thread of its own, since Java ends the process if the application's has too small a stack.
  const NoSignals noSignals;
  std::thread([&] {
    void* environment = nullptr;
    result = create_(&machine, &environment, &arguments);
    if (result != JNI_OK) return;
    startCleaner(*static_cast<JNIEnv*>(environment));
    machine->DetachCurrentThread();
  }).join();
  if (locale != std::setlocale(LC_ALL, nullptr)) std::setlocale(LC_ALL, locale.c_str());
  noted({result, getpid()});
  if (result != JNI_OK) return failedWith(result);
  return {result, machine};
}

}  // namespace platform
