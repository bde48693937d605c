// The folder of a data source, as its tables. Every question looks at the folder and at the files
// that it is about, so a new or replaced file shows at once. Only those for one statement share a
// look. What is known of either is kept while it stays the same.
#pragma once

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
  // `oldEncoding` is for the files, as DataFile takes it.
  Folder(std::string path, std::string oldEncoding)
      : path_(std::move(path)), oldEncoding_(std::move(oldEncoding)) {}

  // The tables whose names are wanted, for describing them or only for their labels. A name that
  // two files share comes once, with an empty file name.
  std::vector<Table> list(const std::function<bool(const char16_t*)>& isWanted,
                          bool toDescribe = false);
  // A name only ever selects among the folder's entries. One that two files share is refused.
  std::optional<Table> find(const char16_t* spelling);
  // The same for describing, with the answer that this preparation has had before.
  std::optional<Table> findFor(std::int32_t preparation, const char16_t* name);

  std::string pathOf(const Table& table) const { return path_ + '/' + table.fileName; }
  const std::string& oldEncoding() const { return oldEncoding_; }
  // Valid until the next call. Fails as DataFile does.
  const Description& describe(const Table& table);
  void forgetColumns(const Table& table) { known_[table.fileName].description.reset(); }
  // Its label, or an empty text. Fails likewise.
  const std::u16string& labelOf(const Table& table);

 private:
  struct Known {
    FileVersion version;
    std::optional<Description> description;
    std::optional<std::u16string> label;
  };

  void readEntries();
  std::optional<Table> findAmongEntries(const char16_t* name);
  // Whether it is a file. If that has changed, what was known of it is forgotten.
  bool look(const Table& entry);

  const std::string path_, oldEncoding_;
  std::vector<Table> entries_;    // in the order of their names
  FileVersion listed_;            // the folder's, just before they were read
  std::int32_t preparation_ = 0;  // the last one
  std::map<std::u16string, std::optional<Table>> found_;  // for it
  std::map<std::string, Known> known_;                    // by file name
};

}  // namespace datafiles
