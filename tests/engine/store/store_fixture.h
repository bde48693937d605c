// What the tests of the built-in store share.
#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <climits>

#include "platform/paths.h"
#include "tests/support/engine_client.h"

namespace store {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// So many files can still be renamed before one can't, as on a btrfs without room.
inline std::atomic<int> renamingsLeft = INT_MAX;
// The same for the times that something is brought to the disk.
inline std::atomic<int> syncsLeft = INT_MAX;

// A connection to an empty folder, and the files in it.
class Store : public support::ScratchDatabase {
 public:
  using ScratchDatabase::ScratchDatabase;

  std::string read(std::string_view name) const { return platform::readFile(folder.pathOf(name)); }
  bool has(std::string_view name) const { return platform::pathExists(folder.pathOf(name)); }
  std::string refusal(std::string_view sql) { return errorOf(sql).what(); }

  // The lines of a file that contain `word`.
  std::vector<std::string> linesWith(std::string_view name, std::string_view word) const {
    std::vector<std::string> lines;
    const std::string text = read(name);
    for (size_t at = 0, end; (end = text.find('\n', at)) != text.npos; at = end + 1)
      if (text.find(word, at) < end) lines.push_back(text.substr(at, end - at));
    return lines;
  }
};

}  // namespace store
