// lfservice runs one service of a configuration file, the agent or a database service, until an
// administrator or a signal stops it. docs/manager.md describes it.
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "admin/manager/server.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace {

using namespace std::chrono_literals;
using svclayer::HostedService;

constexpr char kUsage[] = R"(usage: lfservice -datamodel FILE [OPTION...]
  -datamodel, -d FILE     the configuration file
  -servicename, -n NAME   the service to run; without it, the agent
  -connectinfo ADDRESS    where to listen, as in tcp://localhost.7430
  -connectmodel MODEL     in place of its ServiceConnectionModel
  -msgfile FILE           in place of its ServiceMessageFile
  -sessionid NUMBER       the number of the first session
  -register, -unregister  have a starting agent start the service, or not; then exit)";

constexpr auto kTimeToAuthenticate = 5min;
constexpr timespec kBetweenChecks{5, 0};
// A session has a socket, its seat in the queue, and the files of its statements.
constexpr unsigned kFilesOfSession = 8;

struct CommandLine {
  HostedService::Options options;
  std::optional<bool> registers = {};
};

CommandLine readCommandLine(std::span<char*> words) {
  CommandLine line;
  HostedService::Options& options = line.options;
  for (size_t next = 0; next < words.size();) {
    const std::string option = platform::toLower(words[next++]);
    const auto value = [&]() -> std::string {
      if (next == words.size()) throw std::runtime_error(option + " needs a value\n" + kUsage);
      return words[next++];
    };
    if (option == "-datamodel" || option == "-d") {
      options.dataModel = value();
    } else if (option == "-servicename" || option == "-n") {
      options.name = value();
    } else if (option == "-connectinfo") {
      options.overrides.add(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO, value());
    } else if (option == "-connectmodel") {
      options.overrides.add(kBREM_ATTRIB_BREMSERVICE_CONNECTIONMODEL, value());
    } else if (option == "-msgfile") {
      options.overrides.add(kBREM_ATTRIB_BREMSERVICE_MESSAGEFILE, platform::canonicalPath(value()));
    } else if (option == "-sessionid") {
      const std::string text = value();
      int32_t& number = options.firstSession.emplace();
      const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
      if (error != std::errc() || *end || number < 1)
        throw std::runtime_error("-sessionid needs a number from 1 on, not " + text);
    } else if (option == "-register" || option == "-unregister") {
      line.registers = option == "-register";
    } else {
      throw std::runtime_error("there is no option " + option + '\n' + kUsage);
    }
  }
  if (options.dataModel.empty()) throw std::runtime_error(kUsage);
  return line;
}

void serve(const HostedService::Options& options) {
  // Before any thread exists, so that these signals come only where they are waited for.
  sigset_t stopSignals;
  sigemptyset(&stopSignals);
  sigaddset(&stopSignals, SIGTERM);
  sigaddset(&stopSignals, SIGINT);
  sigprocmask(SIG_BLOCK, &stopSignals, nullptr);
  // Whoever started us reads our output only up to the first line.
  signal(SIGPIPE, SIG_IGN);

  // The service goes first: its monitor may ask the server to end a session until then.
  std::optional<manager::Server> server;
  std::string reason;
  const std::unique_ptr<HostedService> service(BREMSRVC_Host(options, reason));
  if (!service) throw std::runtime_error(reason);
  platform::reserveFileHandles(kFilesOfSession *
                               std::clamp(service->endpoint().mostSessions, 128, 1 << 16));
  server.emplace(*service, [] { kill(getpid(), SIGTERM); });
  const auto stop = [](manager::Server* running) { running->stop(); };
  const std::unique_ptr<manager::Server, decltype(stop)> running(&*server);

  server->start();
  printf("listening on %u\n", server->port());
  fflush(stdout);
  while (sigtimedwait(&stopSignals, nullptr, &kBetweenChecks) < 0) {
    server->endStrangersSince(std::chrono::steady_clock::now() - kTimeToAuthenticate);
    server->endDeserted();
  }
}

}  // namespace

int main(int count, char** words) try {
  const CommandLine line = readCommandLine({words + 1, words + count});
  if (!line.registers)
    serve(line.options);
  else if (std::string reason; !BREMSRVC_SetRegistered(line.options, *line.registers, reason))
    throw std::runtime_error(reason);
  return 0;
} catch (const std::exception& error) {
  fprintf(stderr, "lfservice: %s\n", error.what());
  return 1;
}
