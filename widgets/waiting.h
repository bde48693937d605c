// Showing that the program is busy.
#pragma once

#include <QtCore/qnamespace.h>

#include <functional>

class QWidget;

namespace widgets {

// All windows show the cursor while this lives. They nest, so a dialog that opens in the middle of
// a long operation makes one with the arrow.
class WaitCursor {
 public:
  explicit WaitCursor(Qt::CursorShape shape = Qt::WaitCursor);
  WaitCursor(const WaitCursor&) = delete;
  ~WaitCursor();
};

// To be called in a long loop of short steps: it has the windows painted now and then.
void paintMeanwhile();

// Does `work` on another thread and returns when it is done; what it throws is thrown here.
// Meanwhile the window of `widget` is painted, but takes no input and cannot be closed. `work` must
// not touch a widget.
void runInBackground(QWidget& widget, const std::function<void()>& work);

}  // namespace widgets
