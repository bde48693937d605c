// The program `java` gets the options through the environment, where other accounts can't read the
// passwords among them. Its exit code says nothing, since the application may ignore SIGCHLD or
// collect children itself; so its output must hold Java's version.
#include "platform/java/option_check.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <span>

#include "platform/paths.h"
#include "platform/spawn.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr std::string_view kVariable = "JAVA_TOOL_OPTIONS=";
// The second only counts for the program `java`, not for a machine inside another one.
constexpr std::string_view kOwnVariables[] = {kVariable, "JDK_JAVA_OPTIONS="};
constexpr std::string_view kVersion = " version \"";
constexpr std::string_view kSkippedLines[] = {"Picked up ", "Error: ", "at "};  // "at": a stack's
// Of the properties, only these can keep Java from starting.
constexpr std::string_view kDecisiveProperties[] = {
    "-Djava.security.manager", "-Djava.system.class.loader", "-Djdk.module.main"};

// An agent for debuggers may wait for one, or use up the one that waits for us. It believes the
// last of two words, so these let it go on at once, and listen where it would have called.
constexpr std::string_view kDebugger = "jdwp";
constexpr std::string_view kDebuggerStarts[] = {"-agentlib:jdwp", "-Xrunjdwp"};
constexpr std::string_view kNoWaiting = ",suspend=n", kNoCalling = ",server=y,address=,suspend=n";

bool startsWithAny(std::string_view text, std::span<const std::string_view> starts) {
  return std::ranges::any_of(starts, [&](auto start) { return text.starts_with(start); });
}

// In a JDK the library is lib/server/libjvm.so; older ones have it two folders deeper.
std::string javaProgramOf(const std::string& library) {
  std::string folder(folderOf(canonicalPath(library)));
  for (int level = 0; level < 5 && folder.size() > 1; ++level, folder = folderOf(folder))
    if (std::string program = joinPath(folder, "bin/java"); isFile(program)) return program;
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
  const char quote = option.find('"') == option.npos ? '"' : '\'';
  return quote + option + quote;
}

// The output of `program`, which shares only the environment with this process.
std::string run(std::string program, const std::string& variable) {
  std::vector<char*> environment;
  for (char** entry = environ; *entry; ++entry)
    if (!startsWithAny(*entry, kOwnVariables)) environment.push_back(*entry);
  environment.insert(environment.end(), {const_cast<char*>(variable.c_str()), nullptr});
  char ignore[] = "-XX:+IgnoreUnrecognizedVMOptions", version[] = "-version";
  char* const arguments[] = {program.data(), ignore, version, nullptr};

  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return {};
  SpawnedFiles files;
  files.use(ends[1], STDERR_FILENO);
  files.use(STDERR_FILENO, STDOUT_FILENO);
  files.open(STDIN_FILENO, "/dev/null", O_RDONLY);
  files.closeFrom(STDERR_FILENO + 1);
  const pid_t child = spawn(program, arguments, environment.data(), files);
  close(ends[1]);

  std::string output;
  char piece[4096];
  for (ssize_t size;
       (size = read(ends[0], piece, sizeof piece)) > 0 || (size < 0 && errno == EINTR);)
    output.append(piece, std::max<ssize_t>(size, 0));
  close(ends[0]);
  while (child && waitpid(child, nullptr, 0) < 0 && errno == EINTR) continue;
  return output;
}

}  // namespace

std::string javaRefusalOf(const std::string& library, const std::vector<std::string>& options) {
  std::string variable(kVariable);
  const std::string ofUser = environmentValue("JAVA_TOOL_OPTIONS");
  if (ofUser.find(kDebugger) == ofUser.npos) variable += ofUser;
  bool canFail = false;
  for (const std::string& given : options) {
    const std::string option = harmless(given);
    if (option.empty()) continue;
    variable += ' ' + quoted(option);
    canFail |= !option.starts_with("-D") || startsWithAny(option, kDecisiveProperties);
  }
  const std::string program = canFail ? javaProgramOf(library) : "";
  std::string output = program.empty() ? "" : run(program, variable);
  if (output.find(kVersion) != output.npos) return {};
  for (const std::string_view added : {kNoCalling, kNoWaiting})
    for (size_t at; (at = output.find(added)) != output.npos;) output.erase(at, added.size());

  std::string reason;
  for (size_t start = 0, end; start < output.size(); start = end + 1) {
    end = std::min(output.find('\n', start), output.size());
    const std::string_view line = trim(std::string_view(output).substr(start, end - start));
    if (line.empty() || startsWithAny(line, kSkippedLines)) continue;
    reason.append(reason.empty() ? "" : ": ").append(line);
  }
  return reason;
}

}  // namespace platform
