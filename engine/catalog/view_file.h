// "view.dat" in the schema folder: the texts of the engine's views, in the order of their creation.
//
//   header   count (4 bytes), "View Definition" padded with zeros to 32 bytes
//   record   qualifier, owner and name (129 bytes each, padded with zeros), a zero byte,
//            the length of the text (2 bytes), the text
//
// Numbers are little-endian and texts UTF-8. The file is only ever replaced by renaming, so readers
// need no lock. Writers hold the FolderLock from reading it to saving it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/storage/folder_lock.h"
#include "engine/tree/schema/table_definition.h"

namespace engine {

struct ViewRecord {
  std::string qualifier, owner, name, text;
};

class ViewFile {
 public:
  // Reads the file of `folder`, which ends in "/". A missing file has no views; one that is
  // unreadable or damaged fails.
  explicit ViewFile(const std::string& folder);

  const std::vector<ViewRecord>& records() const { return records_; }
  // An empty owner stands for any owner, an empty qualifier only for itself. Null when not found.
  const ViewRecord* find(const ObjectName& name) const;

  // These change only what `save` will write. `add` fails for a name or text that doesn't fit.
  void add(const ObjectName& name, std::u16string_view text);
  bool remove(const ObjectName& name);

  void save(const FolderLock& lock) const;

 private:
  bool decode(std::string_view bytes);

  std::string path_;
  std::vector<ViewRecord> records_;
};

// The connection's view at `index`, counted from 1; nothing behind the last.
std::optional<ViewRecord> readViewDefinition(const DamConn& connection, int index);

}  // namespace engine
