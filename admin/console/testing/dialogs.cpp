// The diagnostics dialog shows one message at a time, so all are paged through.
#include "admin/console/testing/dialogs.h"

#include <gtest/gtest.h>

#include <QDialog>
#include <QLineEdit>
#include <QPlainTextEdit>

namespace console::testing {

namespace user = widgets::testing;

user::ExpectedDialog failure(const QString& text) {
  return {"Manager", [text](QWidget& dialog) {
            auto& message = user::find<QPlainTextEdit>(dialog, "message");
            QString all = message.toPlainText();
            for (; user::find(dialog, "next").isEnabled(); all += message.toPlainText())
              user::click(dialog, "next");
            EXPECT_TRUE(all.contains(text)) << all.toStdString();
            user::click(dialog, "ok");
          }};
}

user::ExpectedDialog fileChooser(const QString& title, const std::string& path) {
  return {title, [path](QWidget& dialog) {
            user::find<QLineEdit>(dialog, "fileNameEdit").setText(QString::fromStdString(path));
            static_cast<QDialog&>(dialog).accept();
          }};
}

}  // namespace console::testing
