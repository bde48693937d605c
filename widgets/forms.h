// The pieces of a form, made as the conventions for all windows want them: a field has its label as
// buddy and an object name in words, and text from outside is never markup. Every widget made here
// belongs to the widget of its layout.
#pragma once

#include <QString>
#include <functional>

class QBoxLayout;
class QDialog;
class QFormLayout;
class QLabel;
class QLineEdit;
class QPushButton;
class QWidget;

namespace widgets {

// Shows the text as it stands, in several lines if need be. The caller puts it into a layout.
QLabel* plainLabel(const QString& text, const QString& name = {});

// Adds a row. The label is named as the field, with " label" added.
void addRow(QFormLayout& form, const QString& label, const QString& name, QWidget* field);

// Adds a row with an edit that holds `text`. The user can type up to `longest` characters; a text
// that is longer already is not cut. With `browse`, a button "..." follows the edit, named "browse
// " and its name.
QLineEdit* addEdit(QFormLayout& form, const QString& label, const QString& name,
                   const QString& text, int longest, std::function<void(QLineEdit&)> browse = {});

// Greys out a field of addRow or addEdit, and its label.
void disableRow(QWidget& field);

// Its text stays in full colour while it is disabled.
void keepReadable(QWidget& widget);

// Adds the buttons "ok" and "cancel", which accept and reject the dialog. Returns the first,
// which Enter presses unless another button has the focus.
QPushButton* addOkCancel(QDialog& dialog, QBoxLayout& layout);

}  // namespace widgets
