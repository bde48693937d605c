// The thread is never joined, since that could take as long as the name server does. So it knows
// nothing but the one object here, which is never destroyed.
#include "admin/snapin/nodes/host_names.h"

#include <netdb.h>

#include <deque>
#include <map>
#include <mutex>
#include <thread>

#include "admin/snapin/shell/environment.h"

namespace snapin {
namespace {

struct FoundName {
  std::string name;
  int error = 0;
};

FoundName lookUp(const std::string& address) {
  const addrinfo numeric{.ai_flags = AI_NUMERICHOST};
  addrinfo* parsed = nullptr;
  if (getaddrinfo(address.c_str(), nullptr, &numeric, &parsed) != 0) return {address};
  char name[NI_MAXHOST];
  const int error =
      getnameinfo(parsed->ai_addr, parsed->ai_addrlen, name, sizeof name, nullptr, 0, NI_NAMEREQD);
  freeaddrinfo(parsed);
  return error == 0 ? FoundName{name} : FoundName{address, error};
}

class Resolver {
 public:
  std::optional<std::string> find(const std::string& address) {
    const std::lock_guard lock(mutex_);
    const auto [entry, isNew] = answers_.try_emplace(address);
    if (isNew) {
      questions_.push_back(address);
      if (!std::exchange(isAsking_, true)) std::thread([this] { ask(); }).detach();
    }
    if (!entry->second) return std::nullopt;
    if (const int error = std::exchange(entry->second->error, 0))
      TraceStream(TraceStream::kError) << "gethostbyaddr() failed (" << error << ")";
    return entry->second->name;
  }

 private:
  void ask() {
    for (std::unique_lock lock(mutex_);; questions_.pop_front()) {
      if (questions_.empty()) {
        isAsking_ = false;
        return;
      }
      const std::string address = questions_.front();
      lock.unlock();
      FoundName answer = lookUp(address);
      lock.lock();
      answers_[address] = std::move(answer);
    }
  }

  std::mutex mutex_;
  std::map<std::string, std::optional<FoundName>> answers_;
  std::deque<std::string> questions_;
  bool isAsking_ = false;
};

}  // namespace

std::optional<std::string> findHostName(const std::string& address) {
  static auto& resolver = *new Resolver;
  return resolver.find(address);
}

}  // namespace snapin
