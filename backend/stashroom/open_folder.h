// A folder that is held by its descriptor. Temporary roots are open to all users, any of whom can
// swap a name for a link between two of our calls. So whatever deletes goes through descriptors,
// and never follows a link.
#pragma once

#include <sys/stat.h>

#include <string>
#include <vector>

namespace stashroom {

class OpenFolder {
 public:
  OpenFolder() = default;
  OpenFolder(OpenFolder&& other) noexcept;
  OpenFolder& operator=(OpenFolder&& other) noexcept;
  ~OpenFolder();

  // A folder that the user has named, and that may therefore be a link. It need not be readable.
  static OpenFolder named(const std::string& path);
  // A real folder directly inside this one. Both give a closed object when there is none.
  OpenFolder child(const std::string& name) const;

  explicit operator bool() const { return descriptor_ >= 0; }
  int descriptor() const { return descriptor_; }
  struct stat status() const;
  bool is(const struct stat& other) const;

  // Without "." and "..", in the order in which they are fastest to delete.
  std::vector<std::string> names() const;
  // The lock says that the owner lives. It ends with this object, or with the process.
  bool tryLock() const;

  // Removes all that can be removed, but enters no other mount.
  void removeContent() const;
  // The same for the real folder `name`, and then that folder. True when it has been removed.
  bool removeFolder(const std::string& name) const;

 private:
  explicit OpenFolder(int descriptor) : descriptor_(descriptor) {}
  OpenFolder placeOf(const std::string& name) const;
  bool isMountedOn(const OpenFolder& parent) const;

  int descriptor_ = -1;
};

}  // namespace stashroom
