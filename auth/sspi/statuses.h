// The minor statuses of this module and their texts. They are those that users of integrated logons
// know from other systems; what GSSAPI reports is turned into the nearest of them.
#pragma once

#include <cstdint>
#include <string>

namespace auth {

enum PackageStatus : uint32_t {
#define STATUS(name, value, explanation) name = value,
#include "auth/sspi/statuses.inc"
#undef STATUS
};

// For a failure of a GSSAPI call.
PackageStatus nearestStatus(uint32_t major, uint32_t minor);

// A status without a text is written in hexadecimal, if that fits whole in `capacity` characters
// with a terminator.
std::string statusText(uint32_t status, size_t capacity);

}  // namespace auth
