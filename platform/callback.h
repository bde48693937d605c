// A borrowed function: unlike std::function it never allocates and owns nothing. It is meant for
// parameters, and must not outlive what it was made from.
#pragma once

#include <type_traits>
#include <utility>

namespace platform {

template <typename Signature>
class Callback;

template <typename Result, typename... Arguments>
class Callback<Result(Arguments...)> {
 public:
  Callback() = default;
  template <typename Function>
  requires std::is_invocable_v<const Function&, Arguments...> Callback(const Function& function)
      : function_(&function), call_([](const void* target, Arguments... arguments) -> Result {
          return (*static_cast<const Function*>(target))(std::forward<Arguments>(arguments)...);
        }) {}

  explicit operator bool() const { return call_ != nullptr; }
  Result operator()(Arguments... arguments) const {
    return call_(function_, std::forward<Arguments>(arguments)...);
  }

 private:
  const void* function_ = nullptr;
  Result (*call_)(const void*, Arguments...) = nullptr;
};

}  // namespace platform
