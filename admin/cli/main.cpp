// lfcla, the console tool: it configures, starts and watches services, at a prompt, from a script
// or for one command. This file has its start, its options and its loop; docs/administration.md is
// its manual.
#include <algorithm>
#include <cstring>

#include "admin/cli/commands.h"
#include "admin/cli/displays.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/runtime/resource_stores.h"

namespace admin {
namespace {

using InputMode = ClaContext::InputMode;
using platform::joinPath;

constexpr char kSettingsFile[] = "lfcla.ini", kHelpFile[] = "lfcla.inh";
constexpr char kMessageLibrary[] = "liblfclamsg.so";

// ---- The tool's files ----

// Never the current folder by itself: the settings name libraries and a pager to run.
std::string toolFolder(const std::string& invokedAs) {
  if (invokedAs.find('/') != invokedAs.npos) {
    const std::string folder(platform::folderOf(joinPath(platform::currentFolder(), invokedAs)));
    if (platform::isFile(joinPath(folder, kSettingsFile))) return platform::canonicalPath(folder);
  }
  char program[PATH_MAX] = {};
  odbc::middleware::CL_GetBinaryPath(program);
  return *program ? std::string(platform::folderOf(program)) : "/";
}

// The tool's own message comes before its reasons.
void loadMessages(ClaContext& context, const std::string& library) {
  const auto errors = svclayer::makeErrorStack();
  if (!context.messages.load(library, errors.get()))
    throw context.failure(Message::kCannotStart).causing(Failure(takeErrors(errors.get())));
}

void loadSettings(ClaContext& context, RSC_Handle* file, const std::string& folder) {
  const auto read = [&](const char* section, const char* key, const char* fallback = "") {
    const auto errors = svclayer::makeErrorStack();
    char value[PATH_MAX];
    if (RSC_Key_GetValue(file, section, key, RSC_TYPE_STRING, value, sizeof value, fallback,
                         errors.get()) != svclayer::kOk)
      throw Failure(takeErrors(errors.get()));
    return std::string(value);
  };
  for (const ClaSetting& setting : kSettings)
    context.set(static_cast<Setting>(&setting - kSettings),
                read("CLA Settings", setting.name, setting.defaultValue));
  context.localInstall = read("BREMDM", "TYPE").starts_with('L');
  context.about = read("BREMDM", "ABOUT");
  if (const std::string model = read("BREMDM", "BREMDM"); !model.empty())
    context.dataModelFile = joinPath(folder, model);
}

void start(ClaContext& context, const std::string& folder) {
  loadMessages(context, kMessageLibrary);
  context.helpFile = joinPath(folder, kHelpFile);
  const std::string path = joinPath(folder, kSettingsFile);
  svclayer::Owned<RSC_Handle> file;
  RSC_INI_AllocHandle(svclayer::into(file), path.c_str(), "", nullptr);
  if (!file || RSC_Handle_Open(file.get(), RSC_MODE_READ, nullptr) != svclayer::kOk)
    throw context.failure(Message::kCannotOpenFile, {path});
  try {
    MAM_Initialize({path, folder, kMessageLibrary});
    context.mam = MAM_Handle_Create();
    loadSettings(context, file.get(), folder);
  } catch (const Failure& cause) {
    throw context.failure(Message::kCannotStart).causing(cause);
  }
}

// ---- Options ----

// What the options leave to do once all of them are read.
struct Options {
  bool showsBanner = true;
  MAM_Mode activation = MAM_Mode::kNone;
  std::string address;
  std::string command;
};

struct OptionUse {
  ClaContext& context;
  Options& options;
  const std::string& flag;
  const std::string& value;

  Failure misuse() const {
    // A password may have been written right behind its flag.
    const bool hidesRest = flag.compare(1, 3, "pwd") == 0 && flag.size() > 4;
    return context.failure(Message::kUsage,
                           {hidesRest ? flag.substr(0, 4) + kHiddenSecret : flag, kUsage});
  }
  void requireOpened(bool opened) const {
    if (!opened) throw context.failure(Message::kCannotOpenFile, {value});
  }
  void activate(MAM_Mode mode) const {
    if (std::exchange(options.activation, mode) != MAM_Mode::kNone) throw misuse();
    options.address = value;
  }
  void openScript() const {
    if (context.script) std::fclose(context.script);
    requireOpened((context.script = std::fopen(value.c_str(), "re")));
    context.scriptName = value;
    context.inputMode = InputMode::kScript;
  }
  void redirect(Output::Stream stream) const {
    requireOpened(context.output.redirect(stream, value));
  }
};

constexpr struct Option {
  std::string_view name;
  bool takesValue;
  void (*apply)(const OptionUse& use);
} kOptions[] = {{"nologo", false, [](auto& use) { use.options.showsBanner = false; }},
                {"i", true, [](auto& use) { use.openScript(); }},
                {"o", true, [](auto& use) { use.redirect(Output::kOutput); }},
                {"e", true, [](auto& use) { use.redirect(Output::kErrors); }},
                {"d", true, [](auto& use) { use.activate(MAM_Mode::kOffline); }},
                {"l", false, [](auto& use) { use.activate(MAM_Mode::kLocal); }},
                {"r", true, [](auto& use) { use.activate(MAM_Mode::kRemote); }},
                {"uid", true, [](auto& use) { use.context.userId = use.value; }},
                {"pwd", true, [](auto& use) { use.context.password = use.value; }},
                {"m", true, [](auto& use) { loadMessages(use.context, use.value); }},
                {"h", true, [](auto& use) { use.context.helpFile = use.value; }},
                {"dbg", false, [](auto& use) { use.context.set(Setting::kDbg, "on"); }},
                {"kosadmin", false, [](auto& use) { use.context.set(Setting::kKosAdmin, "on"); }}};

Options readOptions(ClaContext& context, std::span<const std::string> words) {
  const std::string none;
  Options options;
  while (!words.empty() && (words[0].starts_with('-') || words[0].starts_with('/'))) {
    const Option* option =
        std::ranges::find(kOptions, std::string_view(words[0]).substr(1), &Option::name);
    const bool isUsable = option != std::end(kOptions) && words.size() > option->takesValue;
    const OptionUse use{context, options, words[0],
                        isUsable && option->takesValue ? words[1] : none};
    if (!isUsable) throw use.misuse();
    option->apply(use);
    words = words.subspan(1 + option->takesValue);
  }
  if (words.empty() || !context.isInteractive()) return options;
  context.inputMode = InputMode::kOneCommand;
  for (const std::string& word : words) options.command.append(word).append(" ");
  return options;
}

// ---- Running ----

void requireOutputWritten(ClaContext& context) {
  context.output.flush();
  if (const int error = context.output.writeError())
    throw context.failure(Message::kCannotWrite, {platform::systemErrorText(error)});
}

// Whether it has ended well.
bool runLoop(ClaContext& context) {
  if (context.isInteractive() && context.output.isRedirected())
    throw context.failure(Message::kNeedsConsole);
  for (;;) {
    std::string line = (context.script ? context.readLine(context.script) : context.ask("lfcla> "))
                           .value_or("exit");
    if (++context.lineNumber == 1 && line.starts_with(platform::kByteOrderMark))
      line.erase(0, platform::kByteOrderMark.size());
    const Outcome outcome = runLine(context, std::move(line));
    requireOutputWritten(context);
    if (outcome == Outcome::kQuit) return true;
    if (outcome == Outcome::kFailed && !context.isOn(Setting::kIgnoreErrors)) return false;
  }
}

bool run(ClaContext& context, std::vector<std::string>& arguments) try {
  start(context, toolFolder(arguments.empty() ? "" : arguments[0]));
  Options options = readOptions(context, std::span(arguments).subspan(!arguments.empty()));
  std::ranges::for_each(arguments, wipe);
  if (options.showsBanner) {
    context.output.line();
    printBanner(context);
    context.output.line();
  }
  if (options.activation != MAM_Mode::kNone) activate(context, options.activation, options.address);
  if (context.localInstall) beginLocalInstallation(context);
  if (context.inputMode != InputMode::kOneCommand) return runLoop(context);
  const Outcome outcome = runLine(context, std::move(options.command));
  requireOutputWritten(context);
  return outcome != Outcome::kFailed;
} catch (const Failure& failure) {
  context.report(failure);
  return false;
} catch (const std::system_error& error) {
  context.report(context.failure(Message::kInternal, {error.what()}));
  return false;
}

}  // namespace
}  // namespace admin

int main(int count, char** words) {
  // Every account can read a process's arguments, and ours may hold a password.
  std::vector<std::string> arguments(words, words + count);
  for (int i = 1; i < count; ++i) explicit_bzero(words[i], std::strlen(words[i]));

  admin::ClaContext context;
  const bool succeeded = admin::run(context, arguments);
  context.mam = {};
  if (admin::MAM_IsInitialised()) admin::MAM_Terminate();
  return succeeded ? EXIT_SUCCESS : EXIT_FAILURE;
}
