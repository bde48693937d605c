// A first-in, first-out queue of pointers between any number of threads. It never looks into a
// message and never frees one.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>

#pragma GCC visibility push(default)

class DorvwMsgQueue {
 public:
  DorvwMsgQueue();
  virtual ~DorvwMsgQueue();

  virtual int MsgCount();
  virtual void Write(const void* message);
  // Takes the oldest message; null when there is none.
  virtual const void* Read();
  virtual const void* WaitAndRead();
  // Takes every message, oldest first, and hands it to `release`.
  virtual void DeleteAll(void (*release)(const void* message));
  // Takes the oldest message that passes `test`, or gives null. The test must not call the queue.
  virtual const void* FindMessage(bool (*test)(const void* userData, const void* message),
                                  const void* userData);

 private:
  std::mutex mutex_;
  std::condition_variable written_;
  std::deque<const void*> messages_;
};

#pragma GCC visibility pop
