// The data file of a table of the built-in store: where it lies, and how it comes and goes with the
// table.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/trusted_file.h"

namespace engine {

class FolderLock;

// Whether names without a path of their own name a file in the store's folder.
bool staysInFolder(std::u16string_view owner, std::u16string_view table);

// The file of a table. Fails for a name that would leave the folder.
std::string csv_build_data_file_name(const std::string& folder, std::u16string_view owner,
                                     std::u16string_view table, std::u16string_view tablePath);

// The file can't go in the same step as its table's row. So DROP first gives it a second name, by
// which CREATE knows a file that a killed DROP has left from one with rows that somebody may miss.
// Such a one gets another name. On a file server, another machine may have made a table of that
// name while this one was stopped. So the lock is confirmed before the name is taken from a file.
class TableFile {
 public:
  // Fails if its folder is a link of a stranger's. It may be missing. `folder`, that of the store,
  // and its lock outlive it.
  TableFile(const FolderLock& lock, const std::string& folder, const std::string& path);

  // Whether something that is no file has its name.
  bool isBlocked() const;
  void create();
  void undoCreate() const;

  void markAsDropped() const;
  void unmark() const;
  void remove() const;

 private:
  void find();
  void confirmLock() const;
  bool hasRows() const;
  void setAside();

  const FolderLock& lock_;
  const std::string& folder_;
  const std::string name_;  // as in messages
  std::optional<platform::Place> place_;
  // Empty while its folder is missing: the bare name could lead anywhere a moment later.
  std::string path_, mark_;
  bool isMade_ = false;
  std::string aside_;  // the name of a file that was there, once it has another
};

}  // namespace engine
