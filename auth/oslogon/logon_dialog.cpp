// The dialogs are questions on the controlling terminal. A field that has a value shows it, or
// stars for it, in brackets, and an empty answer keeps it.
#include "auth/oslogon/logon_dialog.h"

#include "platform/registry.h"
#include "platform/terminal.h"

namespace auth {
namespace {

using platform::Terminal;
using enum Terminal::Echo;

constexpr char kUserLabel[] = "Host User Name";
constexpr char kNoCaption[] = "-999";  // as a setting, it asks for the built-in caption

std::string captionOf(LogonDialog dialog, const std::string& driver) {
  if (!driver.empty()) {
    const platform::RegistryKey key(platform::RegistryRoot::kLocalMachine,
                                    "SOFTWARE\\ODBC\\ODBCINST.INI\\" + driver + "\\Customization");
    const std::string caption = key.text("CaptionLogonHost").value_or(kNoCaption);
    if (caption != kNoCaption) return caption;
  }
  switch (dialog) {
    case LogonDialog::kLogon: return "Logon to Service";
    case LogonDialog::kLogonWithNewPassword: return "Logon to Lumenforge Service";
    default: return "Password expired. Please specify new password.";
  }
}

bool askField(Terminal& terminal, std::string label, Terminal::Echo echo, std::string& value) {
  if (!value.empty()) label += " [" + (echo == kShown ? value : "****") + "]";
  std::optional<std::string> answer = terminal.ask(label + ": ", echo);
  if (answer && !answer->empty()) value = std::move(*answer);
  return answer.has_value();
}

bool askNewPassword(Terminal& terminal, std::string& newPassword) {
  for (;;) {
    std::string first = newPassword, second = newPassword;
    if (!askField(terminal, "New Password", kHidden, first) ||
        !askField(terminal, "Confirm Password", kHidden, second))
      return false;
    if (first == second) {
      newPassword = std::move(first);
      return true;
    }
    terminal.writeLine("Error: New and confirmed password fields do not match");
  }
}

}  // namespace

bool VGSSHU_RunLogonDialog(LogonDialog dialog, const std::string& driver, LogonFields& fields) {
  Terminal terminal;
  terminal.writeLine(captionOf(dialog, driver));
  if (dialog == LogonDialog::kPasswordExpired)
    terminal.writeLine(kUserLabel + (": " + fields.user));
  else if (!askField(terminal, kUserLabel, kShown, fields.user) ||
           !askField(terminal, "Host Password", kHidden, fields.password))
    return false;
  return dialog == LogonDialog::kLogon || askNewPassword(terminal, fields.newPassword);
}

}  // namespace auth
