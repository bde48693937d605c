// Each of our libraries has its own copy of this code and of its variables, and may not see the
// others. What they must share is therefore kept by the kernel, in the process's folder of open
// files: a `flock` on that folder is the lock, and a nameless file in it, which is never closed,
// says that the attempt was made and how it ended. A forked child inherits the file together with
// Java's state; a new program inherits neither.
#include "platform/java/java_machine.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <clocale>
#include <filesystem>
#include <optional>

#include "platform/java/option_check.h"
#include "platform/paths.h"

namespace platform {
namespace {

constexpr char kLibraryInJavaHome[] = "lib/server/libjvm.so";
constexpr char kDefaultJavaHome[] = "/usr/lib/jvm/default-java";
constexpr char kKeepOffSignals[] = "-Xrs";
constexpr char kOpenFiles[] = "/proc/self/fd";
constexpr std::string_view kAttemptName = "tabulon-java-result=";

void noteAttempt(jint result) {
  memfd_create((std::string(kAttemptName) + std::to_string(result)).c_str(), MFD_CLOEXEC);
}

std::optional<jint> earlierAttempt() {
  std::error_code ignored;
  for (const auto& file : std::filesystem::directory_iterator(kOpenFiles, ignored)) {
    const std::string name = std::filesystem::read_symlink(file, ignored);
    if (const size_t at = name.find(kAttemptName); at != name.npos)
      return std::atoi(name.c_str() + at + kAttemptName.size());
  }
  return std::nullopt;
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

}  // namespace

JavaStarter::JavaStarter(const std::string& libraryPath)
    : lock_(open(kOpenFiles, O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
  while (flock(lock_, LOCK_EX) != 0 && errno == EINTR) continue;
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
    failure_ = library ? "the library lacks Java's invocation functions" : library.reason();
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
  return {result, result == JNI_OK && count > 0 ? machine : nullptr};
}

JavaStarter::Outcome JavaStarter::create(std::vector<std::string> texts) const {
  // A process has one attempt at creating a machine, even if that failed or the machine has ended.
  if (const std::optional<jint> earlier = earlierAttempt())
    return {*earlier == JNI_OK ? JNI_ERR : *earlier};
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
  void* environment = nullptr;
  // Java sets the process's locale from the environment; the application's is put back.
  const std::string locale = std::setlocale(LC_ALL, nullptr);
  const jint result = create_(&machine, &environment, &arguments);
  if (locale != std::setlocale(LC_ALL, nullptr)) std::setlocale(LC_ALL, locale.c_str());
  noteAttempt(result);
  if (result != JNI_OK) return {result};
  // This is the application's thread, which may end without Java being told.
  machine->DetachCurrentThread();
  return {result, machine};
}

}  // namespace platform
