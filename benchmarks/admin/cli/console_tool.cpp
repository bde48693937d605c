// lfcla as a whole program: its start beside that of isql, many edits beside few, and a large
// export through a manager beside the same from the file. Each time is the best of several runs.
#include <algorithm>

#include "admin/net/listening_sockets.h"
#include "benchmarks/support/child_process.h"
#include "benchmarks/support/own_source.h"

namespace {

using Words = std::vector<std::string>;

// Without input, and with its output thrown away. Throws unless it ends with status 0.
double secondsOf(Words command, int rounds = 1) {
  // execvp wants writable strings and a null pointer at the end. The pointers lead into command,
  // which therefore must not change while they are in use.
  std::vector<char*> arguments;
  for (std::string& word : command) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  // Runs in the child process, so the redirected streams and the replaced program leave this one
  // as it was.
  const auto run = [&] {
    const auto nothing = platform::File::open("/dev/null", O_RDWR);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO}) dup2(nothing.descriptor(), stream);
    execvp(arguments[0], arguments.data());
    // Reached only if execvp fails, since on success it does not return.
    throw std::runtime_error("cannot run " + command[0]);
  };
  // Other load on the machine can only lengthen a run, so the shortest is the nearest to the true
  // cost.
  double best = INFINITY;
  for (int round = 0; round < rounds; ++round) best = std::min(best, inChildProcess(run).seconds);
  return best;
}

// The goal is only printed: a ratio above it stops nothing. 30 ms beside 20 ms gives a ratio of
// 1.50.
void report(const char* what, double seconds, const char* beside, double other, int goal) {
  std::printf("%-36s %8.1f ms   %-18s %8.1f ms   ratio %5.2f (at most %d)\n", what, seconds * 1000,
              beside, other * 1000, seconds / other, goal);
}

// A model file in a folder of its own, with the ways to run lfcla on it: offline opens the file
// itself, remote goes through the agent at address_. That agent must have been started before
// remote is called.
class Site {
 public:
  Site() {
    // Has to come first, because the file is read back and extended below.
    bench::ownConnectString(folder_);
    // Port 0 lets the system pick a free port. The listening object is a temporary that ends with
    // this statement, so the agent can take the port later.
    const std::string port = std::to_string(net::ListeningSockets({"localhost"}, 0).port());
    address_ = "localhost:" + port;
    std::string more =
        "\n[Service_1]\nServiceName=Agent\nServiceType=0\n"
        "ServiceConnectInfo=tcp://localhost." +
        port + '\n';
    // Numbers 2 to 19 add eighteen services to the agent and to what the file held already.
    for (int i = 2; i < 20; ++i)
      more += "[Service_" + std::to_string(i) + "]\nServiceName=S" + std::to_string(i) + '\n';
    platform::writeFile(file_, platform::readFile(file_) + more);
  }

  double offline(const std::string& script, int rounds = 1) const {
    return lfcla("-d", file_, script, rounds);
  }
  double remote(const std::string& script, int rounds) const {
    return lfcla("-r", address_, script, rounds);
  }
  // The words of "EventExport" behind the key that names a new trace of that many events.
  std::string exportOf(int events) const {
    // The trace is written here, outside the timed runs; only its path and the words after it go
    // into the script.
    const std::string count = std::to_string(events), trace = folder_.pathOf(count + ".trc");
    secondsOf({PROGRAM_FOLDER "/write_trace", trace, "Local", count});
    return trace + " deltxt " + folder_.pathOf("events.csv");
  }

 private:
  double lfcla(const char* road, const std::string& target, const std::string& script,
               int rounds) const {
    // With IgnoreErrors off, a failed command can show in the exit status, which secondsOf checks.
    const std::string path = folder_.write("script", "set IgnoreErrors=off\n" + script);
    return secondsOf({PROGRAM_FOLDER "/lfcla", "-nologo", road, target, "-i", path}, rounds);
  }

  // Must stay ahead of file_, whose initialiser uses it.
  const platform::TemporaryFolder folder_;
  const std::string file_ = folder_.pathOf("bremdm.ini");
  std::string address_;
};

std::string edits(int count) {
  std::string script = "set AutoSave=off\n";
  // Each edit sets another value, data0, data1 and so on, so none repeats the one before.
  for (int i = 0; i < count; ++i)
    script += "dsar Local Default DataSourceIPSchemaPath data" + std::to_string(i) + '\n';
  return script;
}

}  // namespace

int main() {
  const Site site;
  report("listing 20 services", site.offline("sl", 20), "isql connects",
         secondsOf({"isql", "-b", "ours"}, 20), 3);
  // Ten times the edits should take about ten times as long; the limit of 12 leaves a little room
  // but would show a cost that grows with the square.
  report("2,000 edits", site.offline(edits(2000), 5), "200 edits", site.offline(edits(200), 5), 12);

  const std::string large = site.exportOf(100'000), small = site.exportOf(10'000);
  // The agent has to run for the calls of remote below, and is stopped after the last of them.
  site.offline("ss Agent");
  const double throughManager = site.remote("ee remotefile=" + large, 5);
  const char* const name = "100,000 events through the manager";
  report(name, throughManager, "from the file", site.offline("ee file=" + large, 5), 2);
  report(name, throughManager, "10,000 events", site.remote("ee remotefile=" + small, 5), 12);
  site.offline("sst Agent");
}
