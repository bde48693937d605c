// The start of a program with windows. Qt aborts a process that cannot reach its display, with
// several lines of advice and a core file; a program that starts here ends with one line instead.
#pragma once

#include <memory>

class QCoreApplication;
class QDialog;
class QPalette;

namespace widgets {

// Makes the process's QApplication, which must outlive every window. `name` is the program's and
// must be a literal. Qt sees no arguments. On a dark desktop its windows are dark. When the display
// cannot be opened, this writes a line to standard error and ends the process with exit code 1.
[[nodiscard]] std::unique_ptr<QCoreApplication> startApplication(const char* name);

bool isDark(const QPalette& palette);
QPalette darkPalette();

// Runs a modal dialog in front of other programs' windows, centred on its parent or else on the
// screen. True when it was accepted.
bool runInFront(QDialog& dialog);

}  // namespace widgets
