// Saving pictures, and the main function of widget tests, which chooses the display and the look.
#include "widgets/testing/pictures.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QWidget>
#include <cstdlib>

#include "widgets/application.h"
#include "widgets/testing/user.h"

namespace widgets::testing {
namespace {

// Two environment variables steer the run: without a folder the tests use an offscreen display and
// save nothing, with one they need an X display. main calls chooseDisplay before startApplication,
// because Qt reads the platform and the scale while the application is made. The dark palette and
// the watch for dialogs follow, since both need the application.
QString folder() { return qEnvironmentVariable("SCREENSHOT_FOLDER"); }
QString look() { return qEnvironmentVariable("SCREENSHOT_LOOK"); }

void chooseDisplay() {
  const bool isOffscreen = folder().isEmpty();
  setenv("QT_QPA_PLATFORM", isOffscreen ? "offscreen" : "xcb", true);
  if (isOffscreen) unsetenv("DISPLAY");
  // Keeps the user's desktop from changing the look. Without the bus address, isDesktopDark
  // returns false, so startApplication doesn't ask the desktop for its colours.
  for (const char* name : {"WAYLAND_DISPLAY", "QT_QPA_PLATFORMTHEME", "QT_STYLE_OVERRIDE",
                           "XDG_CURRENT_DESKTOP", "DESKTOP_SESSION", "DBUS_SESSION_BUS_ADDRESS"})
    unsetenv(name);
  setenv("QT_SCALE_FACTOR", look() == "large" ? "2" : "1", true);
  // Unlike the settings above, this one gives way to a value that is already set.
  setenv("QT_LOGGING_RULES", "default.warning=false", false);
}

}  // namespace

void savePicture(QWidget& window, const QString& name) {
  // Pending events are handled even when nothing is saved.
  QApplication::processEvents();
  if (folder().isEmpty()) return;
  const QString path = folder() + '/' + name + (look().isEmpty() ? "" : '-' + look()) + ".png";
  EXPECT_TRUE(window.grab().save(path)) << path.toStdString();
}

}  // namespace widgets::testing

// The font library keeps its configuration until the process ends.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
  return "leak:libfontconfig\n";
}

int main(int argc, char** argv) {
  using namespace widgets::testing;
  ::testing::InitGoogleTest(&argc, argv);
  chooseDisplay();
  const auto application = widgets::startApplication("widget_test");
  if (look() == "dark") QApplication::setPalette(widgets::darkPalette());
  watchForDialogs();
  return RUN_ALL_TESTS();
}
