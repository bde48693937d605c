// lfconsole: the window in which managers are administered. With --save or --print it opens none.
#include <QAbstractItemModel>
#include <QCoreApplication>
#include <QTimer>
#include <QWindow>
#include <cstdio>

#include "admin/console/console_window.h"
#include "widgets/application.h"

namespace {

using namespace console;

// Kept apart from EXIT_FAILURE, which reports a run that went wrong rather than a command line
// that parse() refused.
constexpr int kBadUsage = 2;
constexpr char kUsage[] = R"(usage:
  lfconsole [FILE | --offline MODEL | --local MODEL | --remote HOST:PORT [--tls]]
            [--save FILE] [--print [NAME...]]
  lfconsole --register | --unregister

FILE is a console file, and MODEL a configuration file. --print goes down from the first manager,
each time to the first child whose name begins with NAME, and prints that node's details.
)";

// An empty source means that nothing is to be loaded. `printed` may be present and yet empty:
// --print without names prints the first item itself.
struct Request {
  std::string source;  // "file", "offline", "local" or "remote"
  std::string value;
  bool isSecure = false;
  std::optional<std::string> saveTo;
  std::optional<QStringList> printed;
};

// Null for an unknown word, an option without its value, or a second source. "--remote h:1 --tls
// --print A B" gives source "remote", value "h:1", isSecure, and the names A and B.
std::optional<Request> parse(const std::vector<std::string>& arguments) {
  Request request;
  for (auto next = arguments.begin(); next != arguments.end();) {
    const std::string& word = *next++;
    const bool hasValue = next != arguments.end();
    const bool namesManager = word == "--offline" || word == "--local" || word == "--remote";
    if (word == "--tls") {
      request.isSecure = true;
    } else if (word == "--save" && hasValue) {
      request.saveTo = *next++;
    } else if (word == "--print") {
      request.printed.emplace();
      // The names end at the next word with two dashes, so a FILE has to stand before --print, or
      // it would be taken for a name.
      while (next != arguments.end() && !next->starts_with("--"))
        *request.printed << QString::fromStdString(*next++);
    } else if (request.source.empty() && ((namesManager && hasValue) || !word.starts_with('-'))) {
      request.source = namesManager ? word.substr(2) : "file";
      request.value = namesManager ? *next++ : word;
    } else {
      return std::nullopt;
    }
  }
  // Tested after the loop, so that --tls may stand before or after --remote.
  if (request.isSecure && request.source != "remote") return std::nullopt;
  return request;
}

bool load(Console& console, const Request& request) {
  if (request.source.empty()) return true;
  if (request.source == "file") return console.open(request.value);
  return console.addManager(request.source, request.value, request.isSecure);
}

// Walks down one name at a time from the first top item. When the first name fits none of its
// children, the search is repeated below its first child. That second try compares addresses, not
// texts, so a later name that reads the same doesn't get it.
void print(Console& console, const QStringList& names) {
  const ScopeItem* item = console.findChild(nullptr, {});
  if (!item) return void(console.showMessage({}, "There is no manager."));
  for (const QString& name : names) {
    const ScopeItem* next = console.findChild(item, name);
    // The first manager needn't be named.
    if (!next && &name == &names.front() && (next = console.findChild(item, {})))
      next = console.findChild(next, name);
    if (!next) {
      if (!console.hasPrintedMessages())
        console.showMessage({}, "No name there begins with \"" + name + "\".");
      return;
    }
    item = next;
  }
  // No event loop runs here to carry out the pane's delayed rebuild; table() does it on the spot.
  console.select(item->id);
  const QAbstractItemModel& table = console.pane().table();
  // Row -1 stands for the column titles.
  for (int row = -1; row < table.rowCount(); ++row) {
    QStringList cells;
    for (int column = 0; column < table.columnCount(); ++column) {
      const QVariant cell =
          row < 0 ? table.headerData(column, Qt::Horizontal) : table.index(row, column).data();
      // Tabs part the cells and line ends the rows, so neither may occur within a cell.
      cells << cell.toString().replace('\t', ' ').replace('\n', ' ');
    }
    std::puts(qUtf8Printable(cells.join('\t')));
  }
}

int runWithoutWindow(const Request& request) {
  // The snap-in makes widgets, though none is shown.
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  setenv("QT_LOGGING_RULES", "default.warning=false", 1);
  // Qt reads both variables while the application starts, so they are set before this. The
  // application is declared before the console, so it is destroyed after it.
  const auto application = widgets::startApplication("lfconsole");
  Console console(nullptr, createSnapIn);
  if (load(console, request)) {
    if (request.printed) print(console, *request.printed);
    if (request.saveTo) console.save(*request.saveTo);
  }
  // The status depends on the messages, not on load()'s result. The flush brings out a write
  // error, such as a full disk, that buffered output has hidden so far.
  return console.hasPrintedMessages() || std::fflush(stdout) != 0 ? EXIT_FAILURE : EXIT_SUCCESS;
}

int runWindow(const Request& request) {
  const auto application = widgets::startApplication("lfconsole");
  ConsoleWindow window;
  window.show();
  // Until the window has its place on the screen, a dialog cannot be centred over it.
  constexpr std::chrono::milliseconds kLookAgain{2};
  QTimer start;
  start.callOnTimeout([&] {
    if (!window.windowHandle()->isExposed()) return;
    // Stopped before loading, since a dialog's own event loop would let the timer fire again.
    start.stop();
    if (load(window.console(), request)) window.console().showManager(false);
  });
  start.start(kLookAgain);
  return application->exec();
}

}  // namespace

int main(int count, char** words) try {
  const std::vector<std::string> arguments(words + 1, words + count);
  // --register, --unregister and --help count only as the sole argument. Beside others they reach
  // parse(), which knows none of them.
  const std::string only = arguments.size() == 1 ? arguments.front() : "";
  if (only == "--register" || only == "--unregister") {
    registerOwnSnapIn(only == "--register");
    return EXIT_SUCCESS;
  }
  const std::optional<Request> request = parse(arguments);
  if (!request) {
    // parse() refuses --help too, so both cases arrive here and differ in stream and exit status.
    std::fputs(kUsage, only == "--help" ? stdout : stderr);
    return only == "--help" ? EXIT_SUCCESS : kBadUsage;
  }
  return request->printed || request->saveTo ? runWithoutWindow(*request) : runWindow(*request);
} catch (const std::exception& error) {
  std::fprintf(stderr, "lfconsole: %s\n", error.what());
  return EXIT_FAILURE;
}
