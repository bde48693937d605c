// Loads Java's library and starts its virtual machine, of which a process can have only one.
#include "svclayer/service/bridge/java_vm.h"

#include <jni.h>
#include <unistd.h>

#include <algorithm>

#include "platform/library.h"
#include "platform/paths.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "svclayer/service/messages.h"

namespace svclayer {
namespace {

constexpr char kLibraryName[] = "libjvm.so";
constexpr char kLibraryInJavaHome[] = "lib/server/libjvm.so";
constexpr char kDefaultJavaHome[] = "/usr/lib/jvm/default-java";
constexpr char kRegistryKey[] = "Software\\Brightmoss\\Lumenforge\\";
// Options of the java command that the machine itself doesn't take.
constexpr std::string_view kDroppedOptions[] = {"-cp", "-classpath", "-help", "-?"};

std::string BREMDB_SPEC_JVM_RcText(jint result) {
  constexpr const char* kTexts[] = {"JNI_OK : success",
                                    "JNI_ERR : unknown error",
                                    "JNI_EDETACHED : thread detached from the VM",
                                    "JNI_EVERSION : JNI version error",
                                    "JNI_ENOMEM : not enough memory",
                                    "JNI_EEXIST : VM already created",
                                    "JNI_EINVAL : invalid arguments"};
  return result <= 0 && result > -jint(std::size(kTexts)) ? kTexts[-result] : "?";
}

std::string settingOrVariable(const Settings& service, uint32_t id, const char* variable) {
  const std::string text = service.text(id);
  return text.empty() ? platform::environmentValue(variable) : text;
}

platform::Library loadJava(const Settings& service) {
  std::vector<std::string> candidates;
  if (const std::string folder = service.text(kBREM_ATTRIB_BREMSERVICE_JVMLOCATION);
      !folder.empty()) {
    candidates = {platform::joinPath(folder, kLibraryName)};
  } else {
    candidates = {kLibraryName};
    for (const std::string& home :
         {platform::environmentValue("JAVA_HOME"), std::string(kDefaultJavaHome)})
      if (!home.empty()) candidates.push_back(platform::joinPath(home, kLibraryInJavaHome));
  }
  platform::Library library;
  for (const std::string& candidate : candidates)
    if ((library = platform::Library::load(candidate))) return library;
  BREMERROR_Raise(message::kStepFailed, "SHLBLoadNoExt of JVMFileNamePath='" + candidates.front() +
                                            "' failed: " + library.reason());
}

template <typename Function>
Function* entryOf(const platform::Library& library, const char* name) {
  Function* entry = library.find<Function>(name);
  if (!entry)
    BREMERROR_Raise(message::kStepFailed,
                    std::string("SHLBGetEntryPoint: the Java library has no ") + name);
  return entry;
}

JavaVM* BREMDB_SPEC_JVM_Find(const platform::Library& library) {
  JavaVM* machine = nullptr;
  jsize count = 0;
  const jint result = entryOf<decltype(JNI_GetCreatedJavaVMs)>(library, "JNI_GetCreatedJavaVMs")(
      &machine, 1, &count);
  return result == JNI_OK && count > 0 ? machine : nullptr;
}

std::vector<std::string> optionsOf(const std::string& classPath, std::string_view words) {
  std::vector<std::string> options = {"-Djava.class.path=" + classPath};
  while (!(words = platform::trim(words, " ")).empty()) {
    const std::string_view word = words.substr(0, words.find(' '));
    words.remove_prefix(word.size());
    if (std::ranges::none_of(kDroppedOptions, [&](std::string_view dropped) {
          return platform::startsWithIgnoreCase(word, dropped);
        }))
      options.emplace_back(word);
  }
  return options;
}

// For other programs to see. Nothing here believes it: it outlives the process, whose number
// another may get.
void RegPublishPointer(const JavaVM* machine, BREMTRACE& trace) try {
  platform::RegistryKey(platform::RegistryRoot::kCurrentConfig,
                        kRegistryKey + platform::programPath())
      .setNumber(std::to_string(getpid()),
                 static_cast<uint32_t>(reinterpret_cast<uintptr_t>(machine)));
} catch (const std::system_error& error) {
  SERVICE_TRACE(trace, kTraceError, "RegPublishPointer: %s", error.what());
}

void BREMDB_SPEC_JVM_Start(const platform::Library& library, std::vector<std::string> texts,
                           BREMTRACE& trace) {
  std::vector<JavaVMOption> options;
  for (std::string& text : texts) {
    // What follows "=" may be a password.
    const size_t shown = options.empty() ? text.size() : std::min(text.find('='), text.size());
    SERVICE_TRACE(trace, kTraceDebug, "BREMDB_SPEC_JVM_Start : JNI_CreateJavaVM option[%zu]: %.*s",
                  options.size(), int(shown), text.c_str());
    options.push_back({text.data(), nullptr});
  }
  JavaVMInitArgs arguments{JNI_VERSION_1_2, jint(options.size()), options.data(), JNI_TRUE};
  JavaVM* machine = nullptr;
  void* environment = nullptr;
  // A second attempt after a failed one makes Java abort the process, so the failure stands.
  static jint result = JNI_OK;
  if (result == JNI_OK)
    result = entryOf<decltype(JNI_CreateJavaVM)>(library, "JNI_CreateJavaVM")(
        &machine, &environment, &arguments);
  if (result == JNI_OK) {
    // This is the application's thread, which may end without Java being told.
    machine->DetachCurrentThread();
    RegPublishPointer(machine, trace);
  } else if (!BREMDB_SPEC_JVM_Find(library)) {
    BREMERROR_Raise(message::kStepFailed, "JNI_CreateJavaVM: " + BREMDB_SPEC_JVM_RcText(result));
  }
}

// Entries of a configured class path count from the file's folder, like its other paths.
std::string classPathOf(const Settings& service) {
  const std::string configured = service.text(kBREM_ATTRIB_BREMSERVICE_JVMCLASSPATH);
  std::string classPath;
  for (size_t start = 0, end; start < configured.size(); start = end + 1) {
    end = std::min(configured.find(':', start), configured.size());
    classPath += (start ? ":" : "") + service.absolutePath(configured.substr(start, end - start));
  }
  return classPath.empty() ? platform::environmentValue("CLASSPATH") : classPath;
}

}  // namespace

void startJavaVm(const Settings& service, BREMTRACE& trace) {
  const std::string name = service.text(kBREM_ATTRIB_BREMSERVICE_NAME);
  const std::string classPath = classPathOf(service);
  if (classPath.empty()) BREMERROR_Raise(message::kNoClassPath, name);

  static std::mutex oneAtATime;
  std::lock_guard lock(oneAtATime);
  const platform::Library library = loadJava(service);
  library.pin();
  if (!BREMDB_SPEC_JVM_Find(library))
    BREMDB_SPEC_JVM_Start(
        library,
        optionsOf(classPath, settingOrVariable(service, kBREM_ATTRIB_BREMSERVICE_JVMOPTIONS,
                                               "LFSDK_JVMOPTIONS")),
        trace);
  SERVICE_TRACE(trace, kTraceInfo, "%s",
                platform::toUtf8(messageText(message::kJavaReady, name)).c_str());
}

}  // namespace svclayer
