// What the console adds to watching a service: opening, scrolling through and saving a full event
// trace, and refreshing a list of 1,000 sessions. Beside it, a short trace and the bare requests.
// The window is painted off the screen.
#include <QAbstractItemView>
#include <QApplication>
#include <QFileDialog>
#include <QLineEdit>
#include <QScrollBar>
#include <QTimer>
#include <fstream>
#include <list>

#include "admin/console/console_window.h"
#include "benchmarks/support/timing.h"
#include "platform/paths.h"
#include "tests/admin/manager/installation.h"
#include "widgets/application.h"

namespace {

using namespace support;
using svclayer::protocol::EventLogVerb;

constexpr int kShortTrace = 1000, kFullTrace = 400'000, kSessions = 1000, kRuns = 5;
constexpr int kSaveEvents = 20;

double residentMegabytes() {
  long size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  return resident * 4096 / 1e6;
}

// An agent, the running service "Local" with a trace of that many events, and a window on them.
struct Site {
  explicit Site(int events) {
    installation.lfcla("ProfileMonitorCreate Local no");
    installation.lfcla("ProfileEventTraceCreate Local");
    installation.lfcla("ServiceAttributeReplace Local ServiceConnectInfo tcp://localhost." + freePort());
    const BREVLOG_Layout layout{"Local"};
    BREVLOG_Log* log;
    BREVLOG_Create(&log, installation.folder.pathOf("Local.trc").c_str(), &layout, nullptr);
    BREV_Event event{kBREV_STATEMENT_EXECUTED, "Local", 1'700'000'000, {}};
    event.attributes.add(kBREM_EVATTRIB_SESSIONID, 7)
        .add(kBREM_EVATTRIB_STATEMENT, "SELECT * FROM respondents WHERE id = 17");
    for (int i = 0; i < events; ++i) BREVLOG_Append(log, {&event, 1}, nullptr);
    BREVLOG_Close(log, true, nullptr);
    agent.emplace(installation.file, "Agent");
    local.emplace(installation.file, "Local");
    window.show();
    console().addManager("remote", "localhost" + agent->address.substr(agent->address.rfind(':')), false);
  }

  console::Console& console() { return window.console(); }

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

  void paint() {
    QApplication::processEvents();
    window.repaint();
  }

  int rowCount() { return console().pane().table().rowCount(); }

  Installation installation{"", "ServiceMaxThreads=2000\nServiceEventTraceLocation=."};
  std::optional<ServiceProcess> agent, local;
  console::ConsoleWindow window;
};

void saveEvents(Site& site) {
  const std::string path = site.installation.folder.pathOf("events.csv");
  platform::removeFile(path);
  QTimer::singleShot(0, [&] {
    auto* dialog = static_cast<QDialog*>(QApplication::activeModalWidget());
    dialog->findChild<QLineEdit*>("fileNameEdit")->setText(path.c_str());
    dialog->accept();
  });
  site.console().runCommand(kSaveEvents, true);
  if (!platform::isFile(path)) throw std::runtime_error("nothing was saved");
}

void trace() {
  Site small(kShortTrace), full(kFullTrace);
  for (Site* site : {&small, &full}) site->show({"Service Event Trace"});
  std::printf("the full trace has %d events\n", full.rowCount());
  compare("first page of a full trace", [&] { full.refresh(); }, "that of 1,000 events (goal 2)",
          [&] { small.refresh(); }, kRuns);

  const double before = residentMegabytes();
  QAbstractItemView& view = full.console().pane().view();
  // Painting every page would take minutes and keep nothing more: each block is fetched all the same.
  for (int row = 0; row < full.rowCount(); row += 200) {
    view.scrollTo(view.model()->index(row, 0));
    if (row % 10'000 == 0) full.paint();
    if (view.model()->index(row, 2).data().toString() == "- -") throw std::runtime_error("a row is missing");
  }
  std::printf("scrolling through it adds %.1f MB (goal 50)\n", residentMegabytes() - before);

  Tool tool(full.local->address);
  const auto fetchAll = [&] {
    for (auto verb = EventLogVerb::GetFirst; !tool.events("Local", verb, 4096, "").empty();)
      verb = EventLogVerb::GetNext;
  };
  compare("saving it", [&] { saveEvents(full); }, "fetching it (goal 2)", fetchAll, 2);
}

void sessions() {
  Site site(0);
  std::list<Tool> tools;
  for (int i = 1; i < kSessions; ++i) tools.emplace_back(site.local->address);
  site.show({"Monitor", "Active Sessions"});
  if (!eventually([&] { return site.refresh(), site.rowCount() == kSessions; }))
    throw std::runtime_error("sessions are missing");
  compare("refreshing 1,000 sessions", [&] { site.refresh(); }, "their request (goal 2, plus 50 ms)",
          [&] { tools.front().tree("root.Services.Local.Sessions"); }, kRuns);
}

}  // namespace

int main() {
  const platform::TemporaryFolder registry;
  setenv("TABULON_REGISTRY", registry.path().c_str(), 1);
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  const auto application = widgets::startApplication("watching_in_the_console");
  trace();
  sessions();
}
