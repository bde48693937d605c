// Turns a service's settings into the options of Java's virtual machine, and has it started.
#include "svclayer/service/bridge/java_vm.h"

#include <unistd.h>

#include <algorithm>
#include <functional>

#include "platform/java/java_machine.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "svclayer/service/bridge/engine_traces.h"
#include "svclayer/service/messages.h"

namespace svclayer {
namespace {

// The program's path is appended directly, so the key has to end with a separator.
constexpr char kRegistryKey[] = "Software\\Brightmoss\\Lumenforge\\";
// Options of the java command that the machine itself doesn't take.
constexpr std::string_view kDroppedOptions[] = {"-cp", "-classpath", "-help", "-?"};

std::string BREMDB_SPEC_JVM_RcText(jint result) {
  // The place in the list is the negated code: JNI_EEXIST is -5 and finds the sixth text.
  constexpr const char* kTexts[] = {"JNI_OK : success",
                                    "JNI_ERR : unknown error",
                                    "JNI_EDETACHED : thread detached from the VM",
                                    "JNI_EVERSION : JNI version error",
                                    "JNI_ENOMEM : not enough memory",
                                    "JNI_EEXIST : VM already created",
                                    "JNI_EINVAL : invalid arguments"};
  // Seven texts cover 0 down to -6; a positive code or -7 gives "?". The size is cast to jint
  // before it is negated, since an unsigned size would wrap to a huge number.
  return result <= 0 && result > -jint(std::size(kTexts)) ? kTexts[-result] : "?";
}

// The options may hold passwords, so the trace says only where they come from.
std::string optionWordsOf(const Settings& service, BREMTRACE& trace) {
  // The setting and the environment variable are not merged: the variable is read only when the
  // setting is empty.
  std::string words = service.text(kBREM_ATTRIB_BREMSERVICE_JVMOPTIONS);
  if (!words.empty()) {
    SERVICE_TRACE(trace, kTraceDebug, "BREMDBSRVC_Init: JVMOptions: '%s'", kMasked);
    return words;
  }
  SERVICE_TRACE(trace, kTraceDebug,
                "ServiceJVMOptions not set, LFSDK_JVMOPTIONS environment variable will be checked");
  words = platform::environmentValue("LFSDK_JVMOPTIONS");
  if (words.empty())
    SERVICE_TRACE(
        trace, kTraceDebug,
        "LFSDK_JVMOPTIONS environment variable not set, no specific JVM options will be used");
  else
    SERVICE_TRACE(trace, kTraceDebug, "LFSDK_JVMOPTIONS environment variable: %s", kMasked);
  return words;
}

std::vector<std::string> optionsOf(const std::string& classPath, std::string_view words) {
  // The class path has to stay first. BREMDB_SPEC_JVM_Start shows the first option in the trace
  // and masks the others, and the loop below relies on the list having a last element.
  std::vector<std::string> options = {"-Djava.class.path=" + classPath};
  while (!(words = platform::trim(words, " ")).empty()) {
    // Words are split at spaces, with no regard for quotes. "--add-opens a/b=c -Xmx1g" gives two
    // options after the class path: the second word has no dash and follows a "--" option, so it
    // joins it, while "-Xmx1g" starts a new one.
    const std::string_view word = words.substr(0, words.find(' '));
    words.remove_prefix(word.size());
    if (options.back().starts_with("--") && !word.starts_with('-'))
      options.back().append(" ").append(word);  // as in "--add-opens MODULE/PACKAGE=MODULE"
    else if (std::ranges::none_of(kDroppedOptions, [&](std::string_view dropped) {
               return platform::startsWithIgnoreCase(word, dropped);
             }))
      options.emplace_back(word);
  }
  return options;
}

// For other programs to see. Nothing here believes it: it outlives the process, whose number
// another may get.
void RegPublishPointer(const JavaVM* machine, BREMTRACE& trace) try {
  // The value is named by the process number, so several processes of one program do not overwrite
  // each other. The number holds the low 32 bits of the address.
  platform::RegistryKey(platform::RegistryRoot::kCurrentConfig,
                        kRegistryKey + platform::programPath())
      .setNumber(std::to_string(getpid()),
                 static_cast<uint32_t>(reinterpret_cast<uintptr_t>(machine)));
} catch (const std::system_error& error) {
  // A failure is traced and goes no further: Java is already running, and the service does not
  // depend on the entry.
  SERVICE_TRACE(
      trace, kTraceError,
      "RegPublishPointer: RegCreateKeyEx HKEY_CURRENT_CONFIG\\%s<ModuleFileName> failed: %s",
      kRegistryKey, error.what());
}

void BREMDB_SPEC_JVM_Start(const platform::JavaStarter& java,
                           const std::vector<std::string>& options, BREMTRACE& trace) {
  // Only the first, the class path, is known to hold no password, nor a part of one.
  for (size_t i = 0; i < options.size(); ++i)
    SERVICE_TRACE(trace, kTraceDebug, "BREMDB_SPEC_JVM_Start : JNI_CreateJavaVM option[%zu]: %s", i,
                  i == 0 ? options[i].c_str() : kMasked);
  // Creation can also fail because another part of the process has started a machine since the
  // caller looked. So on failure the search is repeated, and a machine found then is accepted; the
  // error is raised only if there is still none.
  const auto [result, machine, refusal] = java.create(options);
  if (machine) {
    RegPublishPointer(machine, trace);
  } else if (!java.findRunning().machine) {
    SERVICE_TRACE(trace, kTraceError, "BREMDB_SPEC_JVM_Start: return code: %d (%s)", result,
                  BREMDB_SPEC_JVM_RcText(result).c_str());
    BREMERROR_Raise(
        message::kStepFailed,
        "JNI_CreateJavaVM: " + (refusal.empty() ? BREMDB_SPEC_JVM_RcText(result) : refusal));
  }
}

// Without its empty entries, for which Java would take the working folder.
template <typename Change>
std::string classPathOf(const std::string& given, Change change) {
  std::string classPath;
  // The last entry has no colon after it, so the end of the text serves as its end. ":a::b:" gives
  // "a:b", and a text of nothing but colons gives an empty path.
  for (size_t start = 0, end; start < given.size(); start = end + 1) {
    end = std::min(given.find(':', start), given.size());
    if (end > start)
      classPath += (classPath.empty() ? "" : ":") + change(given.substr(start, end - start));
  }
  return classPath;
}

// Entries of a configured class path count from the file's folder, like its other paths.
std::string classPathOf(const Settings& service, BREMTRACE& trace) {
  std::string classPath =
      classPathOf(service.text(kBREM_ATTRIB_BREMSERVICE_JVMCLASSPATH),
                  [&](const std::string& entry) { return service.absolutePath(entry); });
  // A setting with only empty entries counts as not set, and CLASSPATH is tried instead.
  if (!classPath.empty()) return classPath;
  SERVICE_TRACE(trace, kTraceInfo,
                "ServiceJVMClassPath not set, CLASSPATH environment variable will be checked");
  // These entries are taken as they are; relative ones are not tied to the folder of the settings
  // file.
  classPath = classPathOf(platform::environmentValue("CLASSPATH"), std::identity());
  if (!classPath.empty())
    SERVICE_TRACE(trace, kTraceDebug, "CLASSPATH environment variable set: %s", classPath.c_str());
  return classPath;
}

}  // namespace

void startJavaVm(BREMIPENV& environment) {
  const Settings& service = environment.settings;
  BREMTRACE& trace = environment.trace;
  const std::string name = service.text(kBREM_ATTRIB_BREMSERVICE_NAME);
  const std::string classPath = classPathOf(service, trace);
  // Required even when a machine is already running, because the path is part of what is compared
  // with that machine's options below.
  if (classPath.empty()) BREMERROR_Raise(message::kNoClassPath, name);
  SERVICE_TRACE(trace, kTraceDebug, "BREMDBSRVC_Init: JVMClassPath: '%s'", classPath.c_str());

  const std::string folder = service.text(kBREM_ATTRIB_BREMSERVICE_JVMLOCATION);
  if (!folder.empty())
    SERVICE_TRACE(trace, kTraceDebug, "BREMDBSRVC_Init: JVMLocation: '%s'", folder.c_str());
  const std::string library = platform::joinPath(folder, platform::kJavaLibraryName);
  // Without a configured folder the starter gets an empty path, not the bare file name. The name
  // is still built, as the messages below use it.
  const platform::JavaStarter java(folder.empty() ? "" : library);
  if (!java.failure().empty()) {
    if (java.missingFunction())
      SERVICE_TRACE(trace, kTraceError, "BREMDBSRVC_Init : Loading %s failed",
                    java.missingFunction());
    else
      SERVICE_TRACE(trace, kTraceError,
                    "BREMDBSRVC_Init: SHLBLoadNoExt of JVMFileNamePath='%s' failed",
                    library.c_str());
    BREMERROR_Raise(message::kStepFailed,
                    "SHLBLoadNoExt of JVMFileNamePath='" + library + "' failed: " + java.failure());
  }
  SERVICE_TRACE(trace, kTraceDebug, "BREMDBSRVC_Init: JVM successfully loaded");
  const auto found = java.findRunning();
  // A failed search is only traced. If it brought no machine, the code below goes on to start one.
  if (found.result != JNI_OK)
    SERVICE_TRACE(trace, kTraceError, "JNI_GetCreatedJavaVMs: return code: %d (%s)", found.result,
                  BREMDB_SPEC_JVM_RcText(found.result).c_str());
  else
    SERVICE_TRACE(trace, kTraceDebug, "JNI_GetCreatedJavaVMs: nVMs=%d ", found.machine ? 1 : 0);
  // Those of the machine that a service of this process has started. The starter is the lock.
  static std::vector<std::string>& optionsInUse = *new std::vector<std::string>;
  // Needed even if nothing has to be started, for the comparison with the options in use.
  const std::vector<std::string> options = optionsOf(classPath, optionWordsOf(service, trace));
  if (!found.machine) {
    BREMDB_SPEC_JVM_Start(java, options, trace);
    // Reached only if the start did not throw, so a failed start does not change what is
    // remembered.
    optionsInUse = options;
  }
  // A forked child inherits this number but has another of its own. That is how isWithoutItsJava
  // recognizes it, and ENGINE_CALL then returns an error instead of calling the engine.
  environment.javaProcess = getpid();
  // If Java was started outside the bridge, optionsInUse is still empty, while options holds at
  // least the class path, so the two differ. The order counts too: the same options in another
  // order are taken as different. The result is a warning, and the running machine is used all the
  // same.
  environment.isJavaOfOthers = options != optionsInUse;
  if (environment.isJavaOfOthers)
    SERVICE_TRACE(trace, kTraceWarning, "%s",
                  platform::toUtf8(messageText(message::kJavaOfOthers, name)).c_str());
  SERVICE_TRACE(trace, kTraceInfo, "%s",
                platform::toUtf8(messageText(message::kJavaReady, name)).c_str());
}

}  // namespace svclayer
