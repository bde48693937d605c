// Without a desktop, Qt knows neither a theme nor where themes lie.
#include "widgets/icons.h"

#include <QApplication>
#include <QStandardPaths>

namespace widgets {
namespace {

void fallBackOnBreeze() {
  QIcon::setThemeSearchPaths(QIcon::themeSearchPaths() +
                             QStandardPaths::locateAll(QStandardPaths::GenericDataLocation, "icons",
                                                       QStandardPaths::LocateDirectory));
  const QPalette palette = QApplication::palette();
  const bool isDark = palette.window().color().value() < palette.windowText().color().value();
  const QString breeze = isDark ? "breeze-dark" : "breeze";
  QIcon::setFallbackThemeName(breeze);
  // "hicolor" is the base of all themes, and has next to nothing itself.
  if (QIcon::themeName().isEmpty() || QIcon::themeName() == "hicolor") QIcon::setThemeName(breeze);
}

}  // namespace

QIcon icon(const QString& name, QStyle::StandardPixmap standard) {
  [[maybe_unused]] static const bool isPrepared = (fallBackOnBreeze(), true);
  return QIcon::hasThemeIcon(name) ? QIcon::fromTheme(name)
                                   : QApplication::style()->standardIcon(standard);
}

}  // namespace widgets
