// The fields that say which service to use, which the sheet and the connect dialog share, and the
// small dialogs in which the user picks something from a list.
#pragma once

#include <QString>
#include <optional>

class QFormLayout;
class QLineEdit;
class QWidget;

namespace odbc::dialogs {

// The edits "configuration file", "service name" and "service data source", each with its button.
struct ServiceFields {
  QLineEdit *host, *port, *serverDataSource;
};
struct ServiceAddress {
  QString host, port, serverDataSource;
};
// `driver` is told to the service that lists its data sources, and may be empty.
ServiceFields addServiceFields(QFormLayout& form, const ServiceAddress& shown,
                               const QString& driver);

// Without a path it stands for no translator.
struct Translator {
  QString name, path;
  uint32_t option = 0;
};
// Offers no translator, those of odbcinst.ini, and the current one. Nothing when the user cancels.
std::optional<Translator> selectTranslator(QWidget& parent, const Translator& current);

}  // namespace odbc::dialogs
