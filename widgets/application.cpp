// Qt announces that it is about to abort by a fatal message, so a message handler is the last
// chance to leave quietly.
#include "widgets/application.h"

#include <unistd.h>

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDialog>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOption>
#include <QTimer>
#include <cstdio>
#include <cstdlib>

namespace widgets {
namespace {

int argumentCount = 1;
char* arguments[2];

// The desktop's style, without pictures on OK and Cancel: they would have every small dialog wait
// for an icon theme, or show Qt's own beside the theme's.
class OurStyle : public QProxyStyle {
  int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                QStyleHintReturn* answer) const override {
    if (hint == SH_DialogButtonBox_ButtonsHaveIcons) return false;
    // As a menu, a long list of choices would cover the screen from top to bottom.
    if (hint == SH_ComboBox_Popup) return false;
    return QProxyStyle::styleHint(hint, option, widget, answer);
  }

  // Qt's own style doesn't show which of these has the focus.
  void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                   const QWidget* widget) const override {
    QProxyStyle::drawControl(element, option, painter, widget);
    const auto* button = qstyleoption_cast<const QStyleOptionButton*>(option);
    if (element != CE_PushButton || !button || !(button->state & State_HasFocus) ||
        !(button->features & QStyleOptionButton::CommandLinkButton))
      return;
    painter->save();
    painter->setPen(option->palette.color(QPalette::Highlight));
    painter->setBrush(Qt::NoBrush);
    painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
    painter->restore();
  }

  // On a dark palette Qt's own style outlines these in black, so neither an empty box nor the edge
  // of a menu can be seen.
  void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override {
    QProxyStyle::drawPrimitive(element, option, painter, widget);
    const bool isRound = element == PE_IndicatorRadioButton;
    const QPalette& palette = option->palette;
    if ((!isRound && element != PE_IndicatorCheckBox && element != PE_PanelMenu) ||
        baseStyle()->name() != "fusion" ||
        palette.base().color().value() > palette.text().color().value())
      return;
    const QRectF outline = QRectF(option->rect).adjusted(0.5, 0.5, -0.5, -0.5);
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(palette.color(QPalette::Disabled, QPalette::Text));
    painter->setBrush(Qt::NoBrush);
    isRound ? painter->drawEllipse(outline) : painter->drawRect(outline);
    painter->restore();
  }
};

void endIfFatal(QtMsgType type, const QMessageLogContext&, const QString&) {
  if (type != QtFatalMsg) return;
  std::fprintf(stderr, "%s: cannot open a window. Check DISPLAY or WAYLAND_DISPLAY.\n",
               arguments[0]);
  _exit(EXIT_FAILURE);
}

// Qt 6.4 doesn't ask the desktop. Without an address, asking would start a bus of our own.
bool isDesktopDark() {
  constexpr int kMilliseconds = 500, kPrefersDark = 1;
  if (!qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS")) return false;
  QDBusMessage question = QDBusMessage::createMethodCall("org.freedesktop.portal.Desktop",
                                                         "/org/freedesktop/portal/desktop",
                                                         "org.freedesktop.portal.Settings", "Read");
  question << "org.freedesktop.appearance"
           << "color-scheme";
  QVariant answer = QDBusConnection::sessionBus()
                        .call(question, QDBus::Block, kMilliseconds)
                        .arguments()
                        .value(0);
  while (answer.canConvert<QDBusVariant>()) answer = answer.value<QDBusVariant>().variant();
  return answer.toInt() == kPrefersDark;
}

}  // namespace

bool isDark(const QPalette& palette) {
  return palette.window().color().value() < palette.windowText().color().value();
}

QPalette darkPalette() {
  const QColor window(0x35, 0x38, 0x3c), field(0x23, 0x26, 0x29);
  QPalette palette(window);
  palette.setColor(QPalette::Base, field);
  for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
    palette.setColor(QPalette::Disabled, role, Qt::gray);
  return palette;
}

std::unique_ptr<QCoreApplication> startApplication(const char* name) {
  arguments[0] = const_cast<char*>(name);
  const QtMessageHandler usual = qInstallMessageHandler(endIfFatal);
  auto application = std::make_unique<QApplication>(argumentCount, arguments);
  qInstallMessageHandler(usual);
  QApplication::setStyle(new OurStyle);
  if (!isDark(QApplication::palette()) && isDesktopDark()) QApplication::setPalette(darkPalette());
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
