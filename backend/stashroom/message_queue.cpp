// One lock and one condition. Waiting goes through the virtual `Read`, which a subclass may
// replace.
#include "stashroom/message_queue.h"

#include <algorithm>

// Hands message pointers from writers to readers, oldest first, though FindMessage can take one
// out of turn. Write appends and wakes one waiter; WaitAndRead sleeps until something is there and
// then takes it through Read. Only the pointers are stored, so a message must stay alive while it
// is queued.
DorvwMsgQueue::DorvwMsgQueue() = default;
DorvwMsgQueue::~DorvwMsgQueue() = default;

int DorvwMsgQueue::MsgCount() {
  const std::lock_guard lock(mutex_);
  return static_cast<int>(messages_.size());
}

void DorvwMsgQueue::Write(const void* message) {
  const std::lock_guard lock(mutex_);
  messages_.push_back(message);
  written_.notify_one();
}

const void* DorvwMsgQueue::Read() {
  const std::lock_guard lock(mutex_);
  if (messages_.empty()) return nullptr;
  const void* message = messages_.front();
  messages_.pop_front();
  return message;
}

const void* DorvwMsgQueue::WaitAndRead() {
  for (;;) {
    {
      std::unique_lock lock(mutex_);
      written_.wait(lock, [this] { return !messages_.empty(); });
    }
    // The lock is free between the wait and this call, so another reader may have been faster.
    // Read then gives null and the wait starts again.
    if (const void* message = Read()) return message;
  }
}

void DorvwMsgQueue::DeleteAll(void (*release)(const void*)) {
  std::deque<const void*> taken;
  {
    const std::lock_guard lock(mutex_);
    taken.swap(messages_);
  }
  // Runs on the swapped-out list without the lock, so `release` may itself use the queue.
  for (const void* message : taken) release(message);
}

const void* DorvwMsgQueue::FindMessage(bool (*test)(const void*, const void*),
                                       const void* userData) {
  const std::lock_guard lock(mutex_);
  const auto found =
      std::ranges::find_if(messages_, [&](const void* message) { return test(userData, message); });
  if (found == messages_.end()) return nullptr;
  const void* message = *found;
  messages_.erase(found);
  return message;
}
