// The process's temporary folders, as the rest of this library sees them. Paths are UTF-8 and end
// with "/". Each function makes the folders if that has not happened yet.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "backend/stashroom/open_folder.h"

namespace stashroom {

inline constexpr std::string_view kFolderPrefix = "dorv";
inline constexpr char kMarker[] = "Tolk";

struct OwnFolder {
  std::string root;
  std::string name;
  OpenFolder held;  // and locked

  std::string path() const { return root + name + '/'; }
};

std::vector<std::shared_ptr<const OwnFolder>> ownFolders();
// The folders in turn; empty while none is in use.
std::string nextTemporaryFolder();

}  // namespace stashroom
