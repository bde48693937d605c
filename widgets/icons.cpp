// Without a desktop, Qt knows neither a theme nor where themes lie.
#include "widgets/icons.h"

#include <QApplication>
#include <QStandardPaths>

#include "widgets/application.h"

namespace widgets {
namespace {

void fallBackOnBreeze() {
  QIcon::setThemeSearchPaths(QIcon::themeSearchPaths() +
                             QStandardPaths::locateAll(QStandardPaths::GenericDataLocation, "icons",
                                                       QStandardPaths::LocateDirectory));
  const QString breeze = isDark(QApplication::palette()) ? "breeze-dark" : "breeze";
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
