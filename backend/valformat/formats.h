// Converting by type code: the table of formats, and behind it the extension object.
#pragma once

#include <cstdint>

namespace valformat {

// Both return an IocvError. `width` and `decimals` are the caller's and may be anything.
int writeValue(const void* value, int64_t type, int64_t width, int64_t decimals, char* text);
int readValue(const char* text, int64_t type, int64_t width, int64_t decimals, void* value);

}  // namespace valformat
