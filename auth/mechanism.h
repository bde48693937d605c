// What the authentication modules share. A module's one export fills an IVGSS record with its
// operations. Behind them a failure is an exception, which `guarded` turns back into a status.
#pragma once

#include <new>
#include <system_error>
#include <tuple>
#include <type_traits>
#include <utility>

#include "svclayer/runtime/security.h"

namespace auth {

struct Failure {
  uint32_t status;
  uint32_t minor = 0;
};

inline void require(bool condition, uint32_t status) {
  if (!condition) throw Failure{status};
}

// `work` returns a status, or nothing for VGSS_S_COMPLETE.
template <typename Work>
uint32_t guarded(uint32_t* minor, Work work) {
  *minor = 0;
  try {
    if constexpr (std::is_void_v<decltype(work())>)
      return work(), VGSS_S_COMPLETE;
    else
      return work();
  } catch (const Failure& failure) {
    *minor = failure.minor;
    return failure.status;
  } catch (const std::system_error& error) {
    *minor = error.code().value();
    return VGSS_S_FAILURE;
  } catch (const std::bad_alloc&) {
    return VGSS_S_NO_MEMORY;
  }
}

// Fits any slot whose last argument is the minor status, and only answers.
template <uint32_t kStatus>
inline constexpr auto kAnswer = [](auto... arguments) -> uint32_t {
  *std::get<sizeof...(arguments) - 1>(std::tie(arguments...)) = 0;
  return kStatus;
};

// Fits any slot that sets or clears a handle, for a mechanism that has no such handles.
inline constexpr auto kNoHandle = [](IVGSS*, void** handle, auto... rest) -> uint32_t {
  *handle = nullptr;
  return kAnswer<VGSS_S_COMPLETE>(rest...);
};

// Fits the slots that end the life of a handle, which is a T.
template <typename T>
uint32_t destroy(IVGSS*, void** handle, uint32_t* minor) {
  return guarded(minor, [&] { delete static_cast<T*>(std::exchange(*handle, nullptr)); });
}

}  // namespace auth
