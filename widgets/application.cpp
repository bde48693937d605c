// Qt announces that it is about to abort by a fatal message, so a message handler is the last
// chance to leave quietly.
#include "widgets/application.h"

#include <unistd.h>

#include <QApplication>
#include <QDialog>
#include <QProxyStyle>
#include <QTimer>
#include <cstdio>
#include <cstdlib>

namespace widgets {
namespace {

int argumentCount = 1;
char* arguments[2];

// The desktop's style, without pictures on OK and Cancel: they would have every small dialog wait
// for an icon theme, or show Qt's own beside the theme's.
class PlainButtons : public QProxyStyle {
  int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                QStyleHintReturn* answer) const override {
    if (hint == SH_DialogButtonBox_ButtonsHaveIcons) return false;
    return QProxyStyle::styleHint(hint, option, widget, answer);
  }
};

void endIfFatal(QtMsgType type, const QMessageLogContext&, const QString&) {
  if (type != QtFatalMsg) return;
  std::fprintf(stderr, "%s: cannot open a window. Check DISPLAY or WAYLAND_DISPLAY.\n",
               arguments[0]);
  _exit(EXIT_FAILURE);
}

}  // namespace

std::unique_ptr<QCoreApplication> startApplication(const char* name) {
  arguments[0] = const_cast<char*>(name);
  const QtMessageHandler usual = qInstallMessageHandler(endIfFatal);
  auto application = std::make_unique<QApplication>(argumentCount, arguments);
  qInstallMessageHandler(usual);
  QApplication::setStyle(new PlainButtons);
  return application;
}

bool runInFront(QDialog& dialog) {
  QTimer::singleShot(0, &dialog, [&dialog] {
    dialog.raise();
    dialog.activateWindow();
  });
  return dialog.exec() == QDialog::Accepted;
}

}  // namespace widgets
