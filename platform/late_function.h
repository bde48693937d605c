// Functions of a library that takes long to load and that few programs need. It is loaded when one
// of them is first called; see late_crypto.h and late_icu.h.
#pragma once

#include <atomic>

namespace platform::late {

// `findByName` gives the address of a name. Where it answers null, the function answers 0 or null.
template <void* (*findByName)(const char* name), typename Type>
class Function;

template <void* (*findByName)(const char* name), typename Result, typename... Arguments>
class Function<findByName, Result(Arguments...)> {
 public:
  constexpr explicit Function(const char* name) : name_(name) {}

  // Not inline, as little as the library's own function is: most callers have a loop around it that
  // rarely gets here.
  [[gnu::noinline]] Result operator()(Arguments... arguments) const {
    auto* const function = find();
    return function ? function(arguments...) : Result();
  }
  Result (*find() const)(Arguments...) {
    if (!address_) address_ = reinterpret_cast<Result (*)(Arguments...)>(findByName(name_));
    return address_;
  }

 private:
  const char* name_;
  mutable std::atomic<Result (*)(Arguments...)> address_ = nullptr;
};

}  // namespace platform::late
