// What a connection has read of the schema database, for as long as the files stay as they were.
// Asking for the state of a few files is much cheaper than locking, opening and parsing them.
#pragma once

#include <array>
#include <map>
#include <string>

#include "engine/base/memory_tree.h"
#include "engine/catalog/schema_database.h"
#include "platform/file_status.h"

namespace engine {

class SchemaMemory {
 public:
  enum Purpose { kColumns, kAll };

  explicit SchemaMemory(const std::string& folder);

  // The table that was remembered under `key`, unless a file has changed since; else null. Who
  // needs no more than its columns isn't told of new indexes and keys.
  const StoredTable* find(const std::string& folder, const std::u16string& key, Purpose purpose);

  // To read a table anew, under the folder's lock: `refresh` looks at the files, the objects go
  // into `newTree`, and `remember` keeps them. There is no tree while nothing can be remembered.
  void refresh(const std::string& folder, Purpose purpose = kAll);
  XmTree* newTree();
  void remember(const std::u16string& key, const StoredTable& table);

  // As of the last `find` or `refresh`.
  const platform::FileStamp& columnsStamp() const;

 private:
  void forget();

  const bool isOnNetwork_;  // where a server has to be asked for the files' state
  std::array<platform::FileStamp, 4> stamps_;  // of the tables, columns, indexes and keys
  std::map<std::u16string, StoredTable> tables_;
  XmTree objects_;
  XmTree* unclaimed_ = nullptr;  // of the last reading, unless that was remembered
  size_t columnCount_ = 0;
};

}  // namespace engine
