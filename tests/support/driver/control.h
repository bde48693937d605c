// How a test watches and steers the test driver. The test owns one of these and names its address
// in the connection keyword Control; the driver writes down the hooks that it is called by, with
// the SQL and the values handed to it, and fails a hook when it is told to.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace testdriver {

class Control {
 public:
  std::string address() const { return std::to_string(reinterpret_cast<uintptr_t>(this)); }
  static Control* at(const std::string& address) {
    return address.empty() ? nullptr : reinterpret_cast<Control*>(std::stoull(address));
  }

  // The hook fails once, after `skip` calls that succeed. With an empty state it posts nothing.
  void fail(const std::string& hook, const std::string& state, int skip = 0) {
    const std::lock_guard held(mutex_);
    failures_[hook] = {state, skip};
  }

  // The lines "hook" or "hook detail" since the last call, as far as they begin with `prefix`.
  std::vector<std::string> take(const std::string& prefix = "") {
    const std::lock_guard held(mutex_);
    std::erase_if(log_, [&](const std::string& line) { return !line.starts_with(prefix); });
    return std::exchange(log_, {});
  }

  // For the driver: notes the call, and answers the state that it is to fail with.
  std::optional<std::string> enter(const std::string& hook, const std::string& detail = "") {
    const std::lock_guard held(mutex_);
    log_.push_back(detail.empty() ? hook : hook + ' ' + detail);
    const auto failure = failures_.find(hook);
    if (failure == failures_.end() || failure->second.second-- > 0) return std::nullopt;
    return failures_.extract(failure).mapped().first;
  }

 private:
  std::mutex mutex_;
  std::vector<std::string> log_;
  std::map<std::string, std::pair<std::string, int>> failures_;
};

}  // namespace testdriver
