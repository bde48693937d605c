// The program `java` gets the options through the environment, where other accounts can't read the
// passwords among them. Its exit code says nothing, since the application may ignore SIGCHLD or
// collect children itself; so its output must hold Java's version.
#include "platform/java/option_check.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <map>
#include <optional>
#include <span>
#include <utility>

#include "platform/paths.h"
#include "platform/spawn.h"
#include "platform/text.h"
#include "platform/unshared_descriptor.h"

namespace platform {
namespace {

constexpr char kFirstVariable[] = "JAVA_TOOL_OPTIONS", kLastVariable[] = "_JAVA_OPTIONS";
// The third only counts for the program `java`, not for a machine inside another one.
constexpr std::string_view kOwnVariables[] = {
    "JAVA_TOOL_OPTIONS=", "_JAVA_OPTIONS=", "JDK_JAVA_OPTIONS="};
constexpr std::string_view kVersion = " version \"";
// What surrounds the reason; "at" and "..." belong to an exception's stack.
constexpr std::string_view kSkippedLines[] = {"Picked up ",
                                              "Error: Could not create",
                                              "Error: A fatal exception",
                                              "at ",
                                              "... ",
                                              "An error report file",
                                              "/dev/null"};
constexpr std::string_view kLineStarts[] = {"#", "Error: ", "Caused by: "};

// Starts a program with its address space limited to $0 kilobytes.
constexpr char kShell[] = "/bin/sh", kWithLimit[] = "ulimit -v \"$0\" && exec \"$@\"";
constexpr rlim_t kReserve = 512 << 20, kEnoughToSayWhyNot = 256 << 20;

// An agent for debuggers may wait for one, or use up the one that waits for us. It believes the
// last of two words, so these let it go on at once, and listen where it would have called.
constexpr std::string_view kDebugger = "jdwp";
constexpr std::string_view kDebuggerStarts[] = {"-agentlib:jdwp", "-Xrunjdwp"};
constexpr std::string_view kNoWaiting = ",suspend=n", kNoCalling = ",server=y,address=,suspend=n";

bool startsWithAny(std::string_view text, std::span<const std::string_view> starts) {
  return std::ranges::any_of(starts, [&](auto start) { return text.starts_with(start); });
}

// The folder of the installation, which must have Java's own classes. In a JDK the library is
// lib/server/libjvm.so; older ones have it two folders deeper.
std::string installationOf(const std::string& library) {
  std::string folder(folderOf(canonicalPath(library)));
  for (int level = 0; level < 5 && folder.size() > 1; ++level, folder = folderOf(folder))
    if (isFile(joinPath(folder, "lib/modules")) || isFile(joinPath(folder, "lib/rt.jar")) ||
        isFolder(joinPath(folder, "modules/java.base")))
      return folder;
  return {};
}

// The option as it can be tried; empty if it can't.
std::string harmless(const std::string& option) {
  if (option.find(kDebugger) == option.npos) return option;
  if (!startsWithAny(option, kDebuggerStarts) || option.find("launch=") != option.npos) return {};
  if (option.ends_with(kDebugger)) return option;
  return option + std::string(option.find("server=y") == option.npos ? kNoCalling : kNoWaiting);
}

std::string quoted(const std::string& option) {
  std::string text = "\"";
  for (const char c : option) text += c == '"' ? "\"'\"'\"" : std::string(1, c);
  return text + '"';
}

// The options of a variable as Java splits them: at white space that isn't between quotes.
std::vector<std::string> optionsIn(const std::string& text) {
  std::vector<std::string> options;
  char quote = 0;
  bool isInside = false;
  for (const char c : text) {
    if (!quote && std::isspace(static_cast<unsigned char>(c))) {
      isInside = false;
      continue;
    }
    if (!std::exchange(isInside, true)) options.emplace_back();
    if (quote ? c == quote : c == '"' || c == '\'')
      quote = quote ? 0 : c;
    else
      options.back() += c;
  }
  return options;
}

std::string harmlessTextOf(const std::vector<std::string>& options) {
  std::string text;
  for (const std::string& given : options)
    if (const std::string option = harmless(given); !option.empty()) text += ' ' + quoted(option);
  return text;
}

std::string harmlessVariable(const char* name) {
  const std::string text = environmentValue(name);
  return text.find(kDebugger) == text.npos ? text : harmlessTextOf(optionsIn(text));
}

// The kilobytes that the program may have, if the process's address space is limited, so that Java
// finds there what it would find here. Unless told otherwise it takes half of the limit for its
// heap, so what is in use counts twice then. The reserve is for threads, of which it starts more or
// fewer.
std::string memoryLimit(bool isHeapGiven) {
  rlimit limit;
  if (getrlimit(RLIMIT_AS, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return {};
  rlim_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  const rlim_t used = pages * rlim_t(sysconf(_SC_PAGESIZE));
  const rlim_t taken = (isHeapGiven ? used : 2 * used) + kReserve;
  const rlim_t left = limit.rlim_cur - std::min(taken, limit.rlim_cur);
  return std::to_string(std::max(left, kEnoughToSayWhyNot) / 1024);
}

// The output of `program`, which shares only the environment with this process; nothing if it can't
// be started.
std::optional<std::string> run(std::string program, std::string first, std::string last) {
  std::vector<char*> environment;
  for (char** entry = environ; *entry; ++entry)
    if (!startsWithAny(*entry, kOwnVariables)) environment.push_back(*entry);
  environment.insert(environment.end(), {first.data(), last.data(), nullptr});

  const auto givesHeap = [](const std::string& text) { return text.find("-Xmx") != text.npos; };
  std::string limit = memoryLimit(givesHeap(first) || givesHeap(last));
  std::vector<std::string> words = {program, "-XX:+IgnoreUnrecognizedVMOptions",
                                    "-XX:ErrorFile=/dev/null", "-version"};
  if (!limit.empty()) {
    words.insert(words.begin(), {kShell, "-c", kWithLimit, limit});
    program = kShell;
  }
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);

  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return std::nullopt;
  // A child that the application forks meanwhile would keep this end open, and us waiting.
  std::optional<UnsharedDescriptor> input(ends[1]);
  SpawnedFiles files;
  files.use(ends[1], STDERR_FILENO);
  files.use(STDERR_FILENO, STDOUT_FILENO);
  files.open(STDIN_FILENO, "/dev/null", O_RDONLY);
  files.closeFrom(STDERR_FILENO + 1);
  const pid_t child = spawn(program, arguments.data(), environment.data(), files);
  input.reset();
  close(ends[1]);

  std::string output;
  char piece[4096];
  for (ssize_t size;
       (size = read(ends[0], piece, sizeof piece)) > 0 || (size < 0 && errno == EINTR);)
    output.append(piece, std::max<ssize_t>(size, 0));
  close(ends[0]);
  if (!child) return std::nullopt;
  while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) continue;
  return output;
}

std::string reasonIn(std::string output) {
  for (const std::string_view added : {kNoCalling, kNoWaiting})
    for (size_t at; (at = output.find(added)) != output.npos;) output.erase(at, added.size());

  std::string reason;
  for (size_t start = 0, end; start < output.size(); start = end + 1) {
    end = std::min(output.find('\n', start), output.size());
    std::string_view line = trim(std::string_view(output).substr(start, end - start));
    if (startsWithAny(line, kSkippedLines)) continue;
    for (const std::string_view each : kLineStarts)
      if (line.starts_with(each)) line = trim(line.substr(each.size()));
    if (line.empty() || startsWithAny(line, kSkippedLines) || reason.find(line) != reason.npos)
      continue;
    reason.append(reason.empty() ? "" : ": ").append(line);
  }
  return reason;
}

std::string refusalOf(const std::string& library, const std::vector<std::string>& options) {
  const std::string installation = installationOf(library);
  if (installation.empty()) return library + " belongs to no installation of Java";
  const std::string program = joinPath(installation, "bin/java");
  if (!isFile(program)) return {};
  const std::optional<std::string> output =
      run(program,
          std::string(kFirstVariable) + '=' + harmlessVariable(kFirstVariable) +
              harmlessTextOf(options),
          std::string(kLastVariable) + '=' + harmlessVariable(kLastVariable));
  if (!output || output->find(kVersion) != output->npos) return {};
  const std::string reason = reasonIn(*output);
  return reason.empty() ? program + " ended without a word" : reason;
}

}  // namespace

std::string javaRefusalOf(const std::string& library, const std::vector<std::string>& options) {
  static auto& refusals =
      *new std::map<std::pair<std::string, std::vector<std::string>>, std::string>;
  const std::pair question(library, options);
  if (const auto known = refusals.find(question); known != refusals.end()) return known->second;
  std::string refusal = refusalOf(library, options);
  if (!refusal.empty()) refusals.emplace(question, refusal);
  return refusal;
}

}  // namespace platform
