// Pictures of windows, for people to look at. To add one, write a test in the suite "Pictures" of
// any program of add_widget_tests that fills a window with real data and calls savePicture.
//
// `./run screenshots` runs these tests under Xvfb three times: plain, with a dark palette and at
// 200 %. It names the folder in SCREENSHOT_FOLDER and the look in SCREENSHOT_LOOK. In an ordinary
// run they are tests like any other, and save nothing.
#pragma once

class QString;
class QWidget;

namespace widgets::testing {

// Writes NAME.png, NAME-dark.png or NAME-large.png. The window must be open.
void savePicture(QWidget& window, const QString& name);

}  // namespace widgets::testing
