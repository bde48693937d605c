// Answers, for widgets::testing::answering, to the dialogs that many commands open.
#pragma once

#include "widgets/testing/user.h"

namespace console::testing {

// "Operation failed", one of whose messages contains the text.
widgets::testing::ExpectedDialog failure(const QString& text);
widgets::testing::ExpectedDialog fileChooser(const QString& title, const std::string& path);

}  // namespace console::testing
