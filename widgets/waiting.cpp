// The window is disabled rather than deaf: input that is only held back would be played afterwards.
#include "widgets/waiting.h"

#include <QElapsedTimer>
#include <QEvent>
#include <QEventLoop>
#include <QGuiApplication>
#include <QPointer>
#include <QScopeGuard>
#include <QWidget>
#include <future>

namespace widgets {
namespace {

// Keeps a window painted while work runs on another thread: runInBackground freezes the window
// with this class, spins a local event loop, and leaves it when the worker posts a quit. The
// destructor enables the window again and gives back the focus, also when the work has thrown.
class FrozenWindow : public QObject {
 public:
  explicit FrozenWindow(QWidget& window) : window_(window), focus_(window.focusWidget()) {
    window_.installEventFilter(this);
    window_.setEnabled(false);
  }
  ~FrozenWindow() override {
    window_.setEnabled(true);
    if (focus_) focus_->setFocus();
  }

 private:
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() != QEvent::Close) return false;
    event->ignore();
    return true;
  }

  QWidget& window_;
  // Read before the window is disabled, which takes the focus away. Becomes null if the widget is
  // deleted meanwhile.
  QPointer<QWidget> focus_;
};

}  // namespace

WaitCursor::WaitCursor(Qt::CursorShape shape) { QGuiApplication::setOverrideCursor(shape); }
WaitCursor::~WaitCursor() { QGuiApplication::restoreOverrideCursor(); }

void paintMeanwhile() {
  constexpr int kMilliseconds = 100;
  static QElapsedTimer sinceLast;
  if (sinceLast.isValid() && !sinceLast.hasExpired(kMilliseconds)) return;
  QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
  sinceLast.start();
}

void runInBackground(QWidget& widget, const std::function<void()>& work) {
  const WaitCursor cursor;
  const FrozenWindow frozen(*widget.window());
  QEventLoop loop;
  std::future<void> done = std::async(std::launch::async, [&] {
    // Runs on return and on a throw alike. Being queued, the quit is kept until exec() runs, even
    // if the work ends earlier; a direct call would then be lost and exec() would not return.
    const QScopeGuard wake(
        [&] { QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection); });
    work();
  });
  loop.exec();
  done.get();
}

}  // namespace widgets
