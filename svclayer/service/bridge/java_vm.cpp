// Turns a service's settings into the options of Java's virtual machine, and has it started.
#include "svclayer/service/bridge/java_vm.h"

#include <unistd.h>

#include <algorithm>

#include "platform/java/java_machine.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/registry.h"
#include "platform/text.h"
#include "svclayer/service/messages.h"

namespace svclayer {
namespace {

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

void BREMDB_SPEC_JVM_Start(const platform::JavaStarter& java,
                           const std::vector<std::string>& options, BREMTRACE& trace) {
  for (size_t i = 0; i < options.size(); ++i) {
    // What follows "=" may be a password.
    const std::string shown = i == 0 ? options[i] : options[i].substr(0, options[i].find('='));
    SERVICE_TRACE(trace, kTraceDebug, "BREMDB_SPEC_JVM_Start : JNI_CreateJavaVM option[%zu]: %s", i,
                  shown.c_str());
  }
  const auto [result, machine] = java.create(options);
  if (machine)
    RegPublishPointer(machine, trace);
  else if (!java.findRunning().machine)
    BREMERROR_Raise(message::kStepFailed, "JNI_CreateJavaVM: " + BREMDB_SPEC_JVM_RcText(result));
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
  SERVICE_TRACE(trace, kTraceDebug, "BREMDBSRVC_Init: JVMClassPath: '%s'", classPath.c_str());

  const std::string folder = service.text(kBREM_ATTRIB_BREMSERVICE_JVMLOCATION);
  const std::string library = platform::joinPath(folder, platform::kJavaLibraryName);
  const platform::JavaStarter java(folder.empty() ? "" : library);
  if (!java.failure().empty())
    BREMERROR_Raise(message::kStepFailed,
                    "SHLBLoadNoExt of JVMFileNamePath='" + library + "' failed: " + java.failure());
  SERVICE_TRACE(trace, kTraceDebug, "BREMDBSRVC_Init: JVM successfully loaded");
  if (!java.findRunning().machine)
    BREMDB_SPEC_JVM_Start(
        java,
        optionsOf(classPath, settingOrVariable(service, kBREM_ATTRIB_BREMSERVICE_JVMOPTIONS,
                                               "LFSDK_JVMOPTIONS")),
        trace);
  SERVICE_TRACE(trace, kTraceInfo, "%s",
                platform::toUtf8(messageText(message::kJavaReady, name)).c_str());
}

}  // namespace svclayer
