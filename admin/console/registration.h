// Where a snap-in's class is registered: in the machine's root of the registry store if that can be
// written, else in the user's, which is read first.
#pragma once

#include "platform/registry.h"

namespace console {

inline constexpr platform::RegistryRoot kRegistrationRoots[] = {
    platform::RegistryRoot::kCurrentUser, platform::RegistryRoot::kLocalMachine};
inline constexpr char kClassesKey[] = "Software\\Classes\\";

// Its subkey InprocServer32 names the library. `classId` is the text in braces.
inline std::string classKey(std::string_view classId) {
  return kClassesKey + ("CLSID\\" + std::string(classId));
}

// An empty name asks for the key's default value.
inline std::optional<std::string> registeredText(const std::string& key, std::string_view name) {
  for (const platform::RegistryRoot root : kRegistrationRoots)
    if (auto text = platform::RegistryKey(root, key).text(name)) return text;
  return std::nullopt;
}

}  // namespace console
