// Icons by their freedesktop.org names. The project ships no pictures of its own.
#pragma once

#include <QIcon>
#include <QStyle>

namespace widgets {

// The icon of the desktop's theme, else Breeze's, else Qt's `standard` one.
QIcon icon(const QString& name, QStyle::StandardPixmap standard = QStyle::SP_FileIcon);

}  // namespace widgets
