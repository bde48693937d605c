// Four settings of the case cache, which the library keeps for the whole process and does not use
// itself. Arguments are passed by address, as the back end's older languages do.
#pragma once

#include <cstdint>

#pragma GCC visibility push(default)

extern "C" {

// Any value; 0 at first.
std::int64_t GETHCACHE();
void SETHCACHE(const std::int64_t* value);

// Read in bytes but set in KiB; 8 MiB at first. A size that is not positive is ignored.
std::int64_t GETHCACHEBUFFERSIZE();
void SETHCACHEBUFFERSIZE(const std::int64_t* kibibytes);

// 1, 2 or 3; 2 at first. Other values are ignored.
std::int64_t GETHCACHECOMPRESSIONMETHOD();
void SETHCACHECOMPRESSIONMETHOD(const std::int64_t* method);

// Any value; 0 at first.
std::int64_t GETHCACHEMULTITHREAD();
void SETHCACHEMULTITHREAD(const std::int64_t* value);
}

#pragma GCC visibility pop
