// No exception leaves a C entry point: its caller may not be C++.
#pragma once

#include <cxxabi.h>

namespace stashroom {

template <typename Body>
void guarded(Body body) {
  try {
    body();
  } catch (const abi::__forced_unwind&) {
    throw;  // the thread is being cancelled
  } catch (...) {
    // The entry's result tells of the failure.
  }
}

// The body's result, or `failure` when it throws.
template <typename Result, typename Body>
Result guarded(Result failure, Body body) {
  guarded([&] { failure = body(); });
  return failure;
}

}  // namespace stashroom
