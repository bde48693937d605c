// What it costs to show a model of 100 services and 1,000 data sources, from the start of a process
// until the list of services and one's data sources have been painted. Beside it: an empty Qt
// window, plus lfcla listing the same. It runs itself under Xvfb.
#include <QCoreApplication>
#include <QWindow>
#include <cstdlib>

#include "admin/console/console_window.h"
#include "benchmarks/support/child_process.h"
#include "platform/file.h"
#include "widgets/application.h"

namespace {

// Writes a model file, has bestOf run three pieces of work in child processes, and prints their
// costs side by side. Without arguments, main replaces itself with xvfb-run, which starts the
// program again with one argument; only that second run measures. showModel checks the rows it
// ends up with, so a window that shows too little fails instead of passing for a fast one. The
// constants shape both the generated model and that check.
constexpr int kServices = 100, kSourcesOfEach = 10, kRounds = 7;

void paint(QWidget& window) {
  // show() only asks for the window; the display server exposes it some time later, hence the
  // wait. The further round of events handles what arrived with the exposure, and repaint() then
  // paints at once instead of queueing.
  window.show();
  while (!window.windowHandle()->isExposed()) QCoreApplication::processEvents();
  QCoreApplication::processEvents();
  window.repaint();
}

void showEmptyWindow() {
  // Qt needs the application object before any widget and until the last one is gone, so it is
  // declared first.
  const auto application = widgets::startApplication("empty");
  QWidget window;
  paint(window);
}

void showModel(const std::string& model) {
  const auto application = widgets::startApplication("lfconsole");
  console::ConsoleWindow window;
  console::Console& console = window.console();
  window.show();
  console.addManager("offline", model, false);
  // Each name is looked up below the item found before, one level of the tree at a time.
  // "Service50" exists only while kServices is above 50.
  const console::ScopeItem* item = console.findChild(nullptr, {});
  for (const char* name : {"", "Services", "Service50", "Data Source"})
    if (!(item = console.findChild(item, name))) throw std::runtime_error("an item is missing");
  console.select(item->id);
  paint(window);
  // The pane must list the ten sources of the chosen service.
  if (console.pane().table().rowCount() != kSourcesOfEach)
    throw std::runtime_error("rows are missing");
}

Measurement bestOf(const std::function<void()>& work) {
  Measurement best;
  for (int round = 0; round < kRounds; ++round) {
    const Measurement run = inChildProcess(work);
    // The two times are minima taken separately, so they may come from different rounds: 0.30 s
    // with 0.25 s of CPU, then 0.28 s with 0.26 s, gives 0.28 and 0.25. The memory is that of the
    // last round.
    best = {std::min(best.seconds, run.seconds), run.megabytes,
            std::min(best.processorSeconds, run.processorSeconds)};
  }
  return best;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 1) {
    // Otherwise Qt could choose the user's Wayland session over the X display that Xvfb provides.
    unsetenv("WAYLAND_DISPLAY");
    // Returns only on failure, and then its -1 becomes a nonzero exit status.
    return execlp("xvfb-run", "xvfb-run", "-a", "-s", "-screen 0 1600x1200x24 -noreset", argv[0],
                  "on-its-own-display", nullptr);
  }
  std::string text = "[DataModel]\nVersion=1536\n";
  for (int service = 0; service < kServices; ++service) {
    const std::string name = "Service" + std::to_string(service);
    text += "[Service_" + std::to_string(service) + "]\nServiceName=" + name +
            "\nServiceType=10\nServiceConnectInfo=tcp://localhost." +
            std::to_string(20000 + service) + '\n';
    // Sources are numbered on across the services: source 4 of service 3 is DataSource_34. The
    // first of each service is called "Default".
    for (int source = 0; source < kSourcesOfEach; ++source)
      text += "[DataSource_" + std::to_string(service * kSourcesOfEach + source) +
              "]\nServiceName=" + name +
              "\nDataSourceName=" + (source ? "Source" + std::to_string(source) : "Default") +
              "\nDataSourceIPType=LFCSV\nDataSourceIPSchemaPath=data\nDataSourceLogonMethod="
              "Anonymous\n";
  }
  const platform::TemporaryFolder folder;
  const std::string model = folder.write("bremdm.ini", text),
                    script =
                        folder.write("list", "Set IgnoreErrors=off\nServiceList\nDataSourceList\n");
  // The child processes inherit this, so it is set before the first of them starts.
  setenv("TABULON_REGISTRY", folder.path().c_str(), 1);

  const Measurement empty = bestOf(showEmptyWindow);
  const Measurement tool = bestOf([&] {
    // The redirected stdout survives execl. The throw below is reached if either call fails.
    if (std::freopen("/dev/null", "w", stdout))
      execl(PROGRAM_FOLDER "/lfcla", "lfcla", "-nologo", "-d", model.c_str(), "-i", script.c_str(),
            nullptr);
    throw std::runtime_error("lfcla cannot be run");
  });
  const Measurement ours = bestOf([&] { showModel(model); });
  for (const auto& [what, cost] :
       {std::pair{"empty Qt window", empty}, {"lfcla", tool}, {"console", ours}})
    std::printf("%-16s %7.3f s  %7.3f s of CPU  %6.1f MB\n", what, cost.seconds,
                cost.processorSeconds, cost.megabytes);
  // The yardstick is a sum: 0.6 s for the console, beside 0.2 s for the window and 0.1 s for
  // lfcla, prints 2.00.
  std::printf("the console takes %.2f times the time and %.2f times the memory of the other two\n",
              ours.seconds / (empty.seconds + tool.seconds),
              ours.megabytes / (empty.megabytes + tool.megabytes));
}
