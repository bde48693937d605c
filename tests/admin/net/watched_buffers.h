// In this program every growth of a buffer passes by here.
#pragma once

#include <atomic>
#include <cstdint>

namespace network {

inline std::atomic<uint32_t> largestResize = 0;
// Beyond it, this thread is out of memory.
inline thread_local uint32_t resizeLimit = UINT32_MAX;

}  // namespace network
