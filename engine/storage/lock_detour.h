// The way round a folder's lock that only strangers hold: the lock of a file in the folder, which
// only those who may write there can make. Writers exclude each other by it. It has another name
// once it is left, so that whoever comes later can tell when that was.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "platform/file.h"
#include "platform/lock_holders.h"
#include "platform/unshared_descriptor.h"

namespace engine {

// By the clock that stamps files.
timespec fileTime();
std::chrono::nanoseconds timeSince(const timespec& time);

class LockDetour {
 public:
  // `folder` is open, and outlives it.
  explicit LockDetour(const platform::File& folder) : folder_(folder) {}

  bool isInUse() const;
  std::vector<platform::LockHolder> holders() const;
  bool hasBeenInUseSince(const timespec& time) const;

  // False if another writer is on it or has left it less than `pause` ago, or if this one may not
  // write in the folder.
  bool tryTake(std::chrono::nanoseconds pause);
  bool isTaken() const { return static_cast<bool>(file_); }
  void leave() const;

 private:
  platform::File lockedByNobody() const;
  std::string pathOf(const char* name) const;

  const platform::File& folder_;
  platform::File file_;  // locked
  std::optional<platform::UnsharedDescriptor> unshared_;
};

}  // namespace engine
