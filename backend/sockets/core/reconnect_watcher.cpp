// The process's list of reconnect watchers.
#include <mutex>

#include "sockcore/reconnect_state.h"

namespace {

struct Watchers {
  std::mutex mutex;
  std::vector<const ReconnectWatcher*> all;
};

// Never destroyed, since a watcher may be a static object.
Watchers& watchers() {
  static Watchers& list = *new Watchers;
  return list;
}

}  // namespace

ReconnectWatcher::ReconnectWatcher(std::function<void(SOCKET)> onProgress)
    : onProgress_(std::move(onProgress)) {
  const std::lock_guard lock(watchers().mutex);
  watchers().all.push_back(this);
}

ReconnectWatcher::~ReconnectWatcher() {
  const std::lock_guard lock(watchers().mutex);
  std::erase(watchers().all, this);
}

void ReconnectWatcher::TellAll(SOCKET socket) {
  const std::lock_guard lock(watchers().mutex);
  for (const ReconnectWatcher* watcher : watchers().all) watcher->onProgress_(socket);
}
