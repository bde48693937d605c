// The small files that statements have read, for as long as they stay as they were. To open a file
// and ask for its stamp is much cheaper than to lock its folder and read it.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "engine/storage/record_reader.h"

namespace engine {

// One serves all connections of the store, on any threads.
class RecordMemory {
 public:
  using Files = std::map<std::string, std::shared_ptr<const OpenRecords>>;  // by path

  // Fills in what is known of the files, which need not be current any more. False unless that is
  // all of them. If each turns out to be current afterwards, they all were so at this moment.
  bool find(Files& files);
  // Takes a file that has just been opened, and that nobody reads yet, unless it is too large or
  // may still change without showing it.
  void remember(const std::shared_ptr<OpenRecords>& records);

 private:
  std::mutex mutex_;
  Files files_;
  uint64_t bytes_ = 0;
};

}  // namespace engine
