// The ports that TABULON_CLIENT_PORTS allows.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/digits.h"

namespace sockcore {

// Each port once, in the order of the text: "5000-5002,6000" gives 5000, 5001, 5002 and 6000.
// Installations rely on how odd texts are read: other characters don't count ("a5b0c" is 50), a
// second "-" restarts the upper bound, "0-10" is 10 alone, and a number keeps its low 16 bits.
inline std::vector<uint16_t> parseClientPorts(std::string_view text) {
  constexpr unsigned kPortCount = 65536;
  std::vector<uint16_t> ports;
  std::vector<bool> isListed(kPortCount);
  unsigned first = 0, last = 0;
  unsigned* number = &first;
  for (size_t place = 0; place <= text.size(); ++place) {
    const char character = place < text.size() ? text[place] : ',';
    if (platform::isDigit(character)) {
      *number = *number * 10 + (character - '0');
    } else if (character == '-' && first != 0) {
      number = &last;
      last = 0;
    } else if (character == ',') {
      const unsigned count = first == 0 ? 0 : last > first ? last - first + 1 : 1;
      for (unsigned step = 0; step < count && step < kPortCount; ++step) {
        const uint16_t port = first + step;
        if (!isListed[port]) ports.push_back(port);
        isListed[port] = true;
      }
      first = last = 0;
      number = &first;
    }
  }
  return ports;
}

}  // namespace sockcore
