// The registry store: a tree of keys with named values, kept in one text file for each root. A key
// is a path with "\" between its parts. Names are compared without regard to ASCII case.
//
// The machine's root lies in /etc/tabulon/registry, the others in tabulon/registry under the user's
// configuration folder (XDG_CONFIG_HOME, else ~/.config). TABULON_REGISTRY names one folder for
// all. A file is an INI text whose sections are the keys; what an INI line cannot hold is written
// as "%" and two hexadecimal digits. Threads and processes may read and write at once.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

enum class RegistryRoot { kLocalMachine, kCurrentUser, kCurrentConfig };

// Names a key, which need not exist. One that doesn't, or cannot be read, has no contents.
class RegistryKey {
 public:
  RegistryKey(RegistryRoot root, std::string_view path);

  // A key exists once it, or one under it, has been created or given a value.
  bool exists() const;
  std::optional<std::string> text(std::string_view name) const;
  std::optional<uint32_t> number(std::string_view name) const;
  std::vector<std::string> valueNames() const;
  std::vector<std::string> subkeyNames() const;

  // Changes throw std::system_error. Setting a value creates its key; removing what isn't there
  // does nothing.
  void create() const;
  void setText(std::string_view name, std::string_view value) const;
  void setNumber(std::string_view name, uint32_t value) const;
  void removeValue(std::string_view name) const;
  // Removes the key and everything under it.
  void removeTree() const;

 private:
  std::optional<std::string> stored(std::string_view name) const;
  void store(std::string_view name, std::string_view value) const;

  std::string file_;
  std::string section_;
};

}  // namespace platform
