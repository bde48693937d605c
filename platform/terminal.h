// Questions to the person at the process's controlling terminal, wherever the standard streams have
// been sent. The terminal's settings are as before afterwards, and no signal handler is installed.
#pragma once

#include <termios.h>

#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "platform/file.h"

namespace platform {

// One conversation; those of other threads wait for its end. Everything throws std::system_error,
// the constructor also when the process has no terminal.
class Terminal {
 public:
  Terminal();
  Terminal(const Terminal&) = delete;
  ~Terminal();

  void writeLine(std::string_view text);

  // Reads a line of any length. Gives nothing when the person presses the key for an interrupt or
  // for the end of input.
  enum class Echo { kShown, kHidden };
  std::optional<std::string> ask(std::string_view question, Echo echo);

 private:
  std::lock_guard<std::mutex> turn_;
  File device_;
  termios settings_;
};

}  // namespace platform
