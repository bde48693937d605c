// The folder of a data source, as its tables. It is listed anew for every question, so a new or
// replaced file shows at once. What is known of a file is kept while the file stays the same.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "providers/datafiles/data_file.h"

namespace datafiles {

struct Table {
  std::u16string name;
  std::string fileName;
};

class Folder {
 public:
  explicit Folder(std::string path) : path_(std::move(path)) {}

  // The tables whose names are wanted. A name that two files would share comes once, with an empty
  // file name.
  std::vector<Table> list(const std::function<bool(const char16_t*)>& isWanted);
  // A name only ever selects among the folder's entries. One that two files share is refused.
  std::optional<Table> find(const char16_t* name);

  std::string pathOf(const Table& table) const { return path_ + '/' + table.fileName; }
  // Valid until the next call. Fails as DataFile does.
  const Description& describe(const Table& table);

 private:
  enum class Kind { kDataFile, kOther, kUnreadable };
  struct Known {
    std::array<std::int64_t, 7> identity{};  // device, inode, size and times
    Kind kind = Kind::kOther;
    std::optional<Description> description;
  };

  std::vector<Table> entries(const std::function<bool(const char16_t*)>& isWanted);
  Kind kindOf(const Table& entry);

  std::string path_;
  std::map<std::string, Known> known_;  // by file name
};

}  // namespace datafiles
