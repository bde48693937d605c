// A person at a terminal, for code that prompts.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace support {

// Runs `program` in a child process with a terminal of its own, and types the next of `keys` each
// time that a question ends in ": ". Returns all that the terminal showed, then what `program`
// returned.
std::string atTerminal(const std::function<std::string()>& program,
                       const std::vector<std::string>& keys);

// The same in a child process that has no terminal.
std::string withoutTerminal(const std::function<std::string()>& program);

}  // namespace support
