// Starts a program that is to outlive its starter: in a session of its own, in the root folder,
// with no input, and with no descriptor or signal setting inherited. No shell is involved.
#pragma once

#include <chrono>
#include <string>
#include <vector>

namespace platform {

struct StartReport {
  bool isReady = false;
  // What it wrote on either output, or why it could not be run.
  std::string output;
};

// Runs `command`, whose first word is a path, and waits until it writes a line that begins with
// `readyLine` or ends. One that takes too long is killed, with what it has started. Its later
// output goes nowhere, so it must ignore SIGPIPE.
StartReport startDetached(const std::vector<std::string>& command, std::string_view readyLine,
                          std::chrono::milliseconds patience);

// Sends a signal to the process whose number the file `path` holds, if that process has the file
// open. False when there is none.
bool signalOwnerOf(const std::string& path, int signal);

}  // namespace platform
