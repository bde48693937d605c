// The folder of a data source's tables, if others than this user and root can write the
// configuration that names it. Through such a file nobody's tables are changed but those that its
// writers could change themselves: one who drops a table there must not find that it was their own.
//
// The folder stays open, so that no other can take its place, and the engine knows it by its
// descriptor.
#pragma once

#include <string>

#include "platform/kept_file.h"
#include "svclayer/config/settings.h"

namespace svclayer {

// The error that the tables' folder is not there.
[[noreturn]] void failForFolder(const Settings& dataSource, const std::string& folder);

class SharedFolder {
 public:
  // None, as with a configuration that others can't write.
  SharedFolder() = default;
  SharedFolder(const Settings& dataSource, const std::string& folder);

  // By which the engine knows it.
  std::string path() const;
  // To be called before tables are looked for: another folder may have taken its place, as when a
  // backup is restored.
  void follow(const Settings& dataSource);
  // A text of the engine's with the folder's name in place of that path: a user must not read
  // "/proc/self/fd/7/t.csv".
  std::u16string withItsName(std::u16string text) const;

 private:
  platform::KeptFile folder_;
};

}  // namespace svclayer
