// A modal box with a text and a few buttons. The text is never taken for markup.
#pragma once

#include <QString>

class QWidget;

namespace widgets {

enum class Sign { kNone, kInformation, kQuestion, kWarning, kStop };
enum class Buttons { kOk, kOkCancel, kYesNo, kYesNoCancel };
enum class Answer { kOk, kCancel, kYes, kNo };

// `parent` may be null. Escape, or closing the box, gives the answer of its last button. The
// buttons' object names are "ok", "cancel", "yes" and "no". Enter presses `preferred`, or the first
// if there is no such button.
Answer showMessage(QWidget* parent, const QString& caption, const QString& text,
                   Sign sign = Sign::kNone, Buttons buttons = Buttons::kOk,
                   Answer preferred = Answer::kOk);

}  // namespace widgets
