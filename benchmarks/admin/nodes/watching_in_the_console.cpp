// What the console adds to watching a service: opening, scrolling through and saving a full event
// trace, and refreshing a list of 1,000 sessions. Beside it, a short trace and the bare requests.
// The window is painted off the screen.
#include <malloc.h>

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QFileDialog>
#include <QLineEdit>
#include <QScrollBar>
#include <QTimer>
#include <fstream>
#include <list>

#include "admin/client/event_trace.h"
#include "admin/client/monitoring.h"
#include "admin/console/console_window.h"
#include "admin/management/activation.h"
#include "benchmarks/support/timing.h"
#include "platform/paths.h"
#include "tests/admin/manager/installation.h"
#include "widgets/application.h"

namespace {

using namespace support;

// Sets up real installations, drives the console window through its own commands, and compares the
// times with the same requests made without a window. A Site holds all that one measurement needs;
// its show() selects an item, and the later steps act on the pane this opens. The steps of trace()
// depend on their order, since the filter set near its end stays on for the last comparison.
// Missing rows or events raise an exception, so incomplete work is not mistaken for fast work.
constexpr int kShortTrace = 1000, kFullTrace = 400'000, kSessions = 1000, kRuns = 5;
// At this size 100,000 events take 25 requests.
constexpr int kEventsInARequest = 4096;
constexpr int kSaveEvents = 20, kFilter = 36;  // the commands

// How far this process's resident memory rises while `work` runs.
double peakMegabytesOf(const std::function<void()>& work) {
  const auto peak = [] {
    const std::string status = platform::readFile("/proc/self/status");
    // Here sizeof, with its terminating zero, equals the length of the label including the colon.
    // The figure is in kB and becomes millions of bytes: 50,000 gives 51.2.
    return std::stod(status.substr(status.find("VmHWM:") + sizeof "VmHWM")) * 1024 / 1e6;
  };
  // Hands free heap pages back to the system. Otherwise `work` could reuse pages that are still
  // resident, and the rise would come out too small.
  malloc_trim(0);
  // The stream is a temporary, so it is flushed and closed before the peak is read below.
  std::ofstream("/proc/self/clear_refs") << "5";  // the peak starts anew
  const double before = peak();
  work();
  return peak() - before;
}

// An agent, the running service "Local" with a trace of that many events, and a window on them.
struct Site {
  // The order matters: the profiles and the port go into the file, and the trace is filled and
  // closed, before the agent and the service start and the window connects.
  explicit Site(int events) {
    installation.lfcla("ProfileMonitorCreate Local no");
    installation.lfcla("ProfileEventTraceCreate Local");
    // The console finds the service by the port in the file.
    std::string text = platform::readFile(installation.file);
    const std::string anyPort = "localhost.0";
    // rfind picks the last such address in the file, and only that one gets a fixed port:
    // "localhost.0" becomes, say, "localhost.41234".
    text.replace(text.rfind(anyPort), anyPort.size(), "localhost." + freePort());
    platform::writeFile(installation.file, text);
    const BREVLOG_Layout layout{"Local"};
    BREVLOG_Log* log;
    BREVLOG_Create(&log, installation.folder.pathOf("Local.trc").c_str(), &layout, nullptr);
    BREV_Event event{kBREV_STATEMENT_EXECUTED, "Local", 1'700'000'000, {}};
    event.attributes.add(kBREM_EVATTRIB_SESSIONID, 7)
        .add(kBREM_EVATTRIB_STATEMENT, "SELECT * FROM respondents WHERE id = 17");
    // Appending through the library is far quicker than running that many queries. The trace may
    // hold fewer events afterwards than were appended, so later code asks rowCount().
    for (int i = 0; i < events; ++i) BREVLOG_Append(log, {&event, 1}, nullptr);
    BREVLOG_Close(log, true, nullptr);
    agent.emplace(installation.file, "Agent");
    local.emplace(installation.file, "Local");
    window.show();
    console().addManager("remote", agent->address, false);
  }

  console::Console& console() { return window.console(); }

  // Goes down from the root by one name at a time, starting with the part that every path here
  // shares.
  void show(const QStringList& path) {
    const console::ScopeItem* item = console().findChild(nullptr, {});
    for (const QString& name : QStringList{"", "Services", "Local"} + path)
      if (!(item = console().findChild(item, name))) throw std::runtime_error("an item is missing");
    console().select(item->id);
    paint();
  }

  void refresh() {
    console().runVerb(console::MMC_VERB_REFRESH);
    paint();
  }

  // Pending events are handled first, so that the repaint, which happens at once, shows their
  // results.
  void paint() {
    QApplication::processEvents();
    window.repaint();
  }

  int rowCount() { return console().pane().table().rowCount(); }

  // The thread limit leaves room for the 1,000 sessions that sessions() opens at the same time.
  Installation installation{"", "ServiceMaxThreads=2000\nServiceEventTraceLocation=."};
  // Optional because they can start only after the constructor has finished the file. The window
  // is declared later, so it is gone before they stop.
  std::optional<ServiceProcess> agent, local;
  console::ConsoleWindow window;
};

admin::MAM_Handle bareClient(const ServiceProcess& service) {
  admin::MAM_Handle client = admin::MAM_Handle_Create();
  MAM_Activate(client, admin::MAM_Mode::kRemote, service.address);
  return client;
}

void saveEvents(Site& site) {
  const std::string path = site.installation.folder.pathOf("events.csv");
  // With the old file gone, the check at the end proves that this run saved one, and the dialog
  // has no reason to ask about overwriting.
  platform::removeFile(path);
  // Must be set up before the command runs: the dialog is modal, so runCommand does not return
  // until it closes, and the timer fires in the dialog's own event loop.
  QTimer::singleShot(0, [&] {
    auto* dialog = static_cast<QDialog*>(QApplication::activeModalWidget());
    dialog->findChild<QLineEdit*>("fileNameEdit")->setText(path.c_str());
    dialog->accept();
  });
  site.console().runCommand(kSaveEvents, true);
  if (!platform::isFile(path)) throw std::runtime_error("nothing was saved");
}

// Painting every page would take minutes and keep nothing more: each block is fetched all the same.
void scrollThrough(Site& site) {
  QAbstractItemView& view = site.console().pane().view();
  // Steps of 200 rows make the view ask for each part of the trace. The condition for painting
  // holds on every fiftieth step.
  for (int row = 0; row < site.rowCount(); row += 200) {
    view.scrollTo(view.model()->index(row, 0));
    if (row % 10'000 == 0) site.paint();
    // "- -" in this column is taken as the sign of a row whose event has not arrived.
    if (view.model()->index(row, 2).data().toString() == "- -")
      throw std::runtime_error("a row is missing");
  }
}

// Takes out a type of event that the trace has none of.
void filterEvents(Site& site) {
  // Queued ahead of the command for the same reason as in saveEvents: the sheet is modal.
  QTimer::singleShot(0, [] {
    QWidget* sheet = QApplication::activeModalWidget();
    sheet->findChild<QAbstractButton*>("transaction")->click();
    sheet->findChild<QAbstractButton*>("ok")->click();
  });
  site.console().runCommand(kFilter, true);
  site.paint();
}

void trace() {
  // Both sites stay up together, so the short trace can be timed beside the full one.
  Site small(kShortTrace), full(kFullTrace);
  for (Site* site : {&small, &full}) site->show({"Service Event Trace"});
  std::printf("the full trace has %d events\n", full.rowCount());
  // Twice the time for up to 400 times the events: a refresh that fetched the whole trace would
  // miss this by far.
  compare(
      "first page of a full trace", [&] { full.refresh(); }, "that of 1,000 events (goal 2)",
      [&] { small.refresh(); }, kRuns);

  std::printf("scrolling through it adds %.1f MB (goal 50)\n",
              peakMegabytesOf([&] { scrollThrough(full); }));
  std::printf("saving it adds %.1f MB\n", peakMegabytesOf([&] { saveEvents(full); }));

  const admin::MAM_Handle client = bareClient(*full.local);
  admin::BRADMCLT_EvLog log;
  const auto fetchAll = [&] {
    // compare may call this more than once, so each call opens the log anew and rewinds it.
    BRADMCLT_EvLog_CreateRemote(log, client.admin().connection, false, "Local");
    BRADMCLT_EvLog_Rewind(log, nullptr);
    int fetched = 0;
    // The vector starts with one empty event only so that the loop is entered. Each batch is added
    // after its fetch, and an empty one ends the loop: 4096, 4096, 100 and 0 make 8292.
    for (admin::Events events(1); !events.empty(); fetched += events.size()) {
      events.clear();
      BRADMCLT_EvLog_FetchNext(log, nullptr, "", kEventsInARequest, events);
    }
    // A coarse check, but enough to catch a fetch that stopped early.
    if (fetched < full.rowCount() / 2) throw std::runtime_error("events are missing");
  };
  compare(
      "saving it", [&] { saveEvents(full); }, "fetching it (goal 2)", fetchAll, 2);

  // The comma operator sets the filter first and then scrolls. This is a statement of its own so
  // that the row count printed below is read after the filter is set.
  const double filtered = peakMegabytesOf([&] { filterEvents(full), scrollThrough(full); });
  std::printf("filtering it to %d events and scrolling through them adds %.1f MB (goal 50)\n",
              full.rowCount(), filtered);
  // The filter has to look at the events themselves, so the yardstick is now a fetch of the whole
  // trace and not a short one.
  compare(
      "first page of the filtered trace", [&] { full.refresh(); }, "fetching all events", fetchAll,
      2);
}

void sessions() {
  Site site(0);
  // Declared after the site, so the sessions close before the service stops. A list also leaves
  // its elements where they are as it grows.
  std::list<Tool> tools;
  // The console and the bare client have one each.
  const admin::MAM_Handle client = bareClient(*site.local);
  for (int i = 2; i < kSessions; ++i) tools.emplace_back(site.local->address);
  site.show({"Monitor", "Active Sessions"});
  // Sessions may take a moment to appear, so the list is refreshed until it has exactly the
  // expected number of rows.
  if (!eventually([&] { return site.refresh(), site.rowCount() == kSessions; }))
    throw std::runtime_error("sessions are missing");
  const svclayer::TreePointer tree = svclayer::makeTree();
  // Fills the tree that each request for the sessions then uses.
  BRADMCLT_Monitor_QueryRoot(client.admin(), nullptr, tree.get(), true);
  const auto request = [&] {
    client.check(
        BRADMCLT_Monitor_QuerySessions(client.admin(), nullptr, tree.get(), {"Local"}, true),
        client.admin());
  };
  compare(
      "refreshing 1,000 sessions", [&] { site.refresh(); }, "their request (goal 2, plus 50 ms)",
      request, kRuns);
}

}  // namespace

int main() {
  const platform::TemporaryFolder registry;
  // Set before any service starts, since child processes inherit the environment.
  setenv("TABULON_REGISTRY", registry.path().c_str(), 1);
  // Qt reads this when the application object is created, so it cannot come later.
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  const auto application = widgets::startApplication("watching_in_the_console");
  admin::MAM_Initialize(
      {PROGRAM_FOLDER "/lfcla.ini", PROGRAM_FOLDER, LIBRARY_FOLDER "/liblfclamsg.so"});
  trace();
  sessions();
  // By now both measurements have returned, and their sites and clients are gone.
  admin::MAM_Terminate();
}
