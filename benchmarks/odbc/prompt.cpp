// What a prompt costs: the time until it is on the screen, beside the start of an empty Qt window,
// and the memory that it adds to the application's process. It runs itself under Xvfb.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>
#include <thread>

#include "benchmarks/support/odbc_source.h"
#include "platform/file.h"

// Last, for its macros have everyday names.
#include <X11/Xlib.h>

namespace {

constexpr int kRounds = 15;

double residentMegabytes() {
  const std::string pages = platform::readFile("/proc/self/statm");
  return std::stod(pages.substr(pages.find(' '))) * getpagesize() / (1 << 20);
}

struct Appearance {
  double milliseconds, megabytes;
};

// Waits for the window that `open` shows, and then cuts its program off from the display.
Appearance appearanceOf(Display* display, const std::function<void()>& open) {
  const auto start = std::chrono::steady_clock::now();
  const std::jthread opener(open);
  XEvent event;
  do XNextEvent(display, &event);
  while (event.type != MapNotify);
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  const double megabytes = residentMegabytes();
  XKillClient(display, event.xmap.window);
  XSync(display, False);
  return {time.count(), megabytes};
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 1) {
    unsetenv("WAYLAND_DISPLAY");
    return execlp("xvfb-run", "xvfb-run", "-a", argv[0], "on-its-own-display", nullptr);
  }
  Display* display = XOpenDisplay(nullptr);
  if (!display) return EXIT_FAILURE;
  XSelectInput(display, DefaultRootWindow(display), SubstructureNotifyMask);
  XSync(display, False);

  SQLHANDLE environment = nullptr, connection = nullptr;
  SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, bench::number(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  const auto connect = [&](SQLUSMALLINT completion) {
    SQLCHAR text[] = "DRIVER=" LIBRARY_FOLDER "/libodbcdriver.so";
    SQLDriverConnect(connection, nullptr, text, SQL_NTS, nullptr, 0, nullptr, completion);
  };
  const auto startEmptyWindow = [] {
    std::ignore = std::system("exec " PROGRAM_FOLDER "/qt_application 2>/dev/null");
  };
  // The driver's own memory is not the prompt's.
  std::jthread(connect, SQL_DRIVER_NOPROMPT);
  const double before = residentMegabytes();

  double empty = INFINITY, prompt = INFINITY, added = 0;
  for (int round = 0; round < kRounds; ++round) {
    empty = std::min(empty, appearanceOf(display, startEmptyWindow).milliseconds);
    const Appearance dialog = appearanceOf(display, [&] { connect(SQL_DRIVER_COMPLETE); });
    prompt = std::min(prompt, dialog.milliseconds);
    added = std::max(added, dialog.megabytes - before);
  }
  std::printf("empty Qt window  %6.1f ms\nprompt           %6.1f ms, %.2f times as long\n", empty,
              prompt, prompt / empty);
  std::printf("added to the application's process: %.2f MB\n", added);
}
