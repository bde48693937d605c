// The names of clients' addresses. A name server may be slow or dead, so a thread of its own asks
// it, once for each address, and nobody waits for it.
#pragma once

#include <optional>
#include <string>

namespace snapin {

// Nothing until the name server has answered. A text that has no other name stands for itself. For
// the window's thread.
std::optional<std::string> findHostName(const std::string& address);

}  // namespace snapin
