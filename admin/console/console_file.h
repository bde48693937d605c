// A console file lists the snap-ins of a console, each with what it wants to be given back:
//
//   [SnapIn_0]
//   Class={7B1E5C52-3A94-4D6F-9C08-5E2F41A7D360}
//   Record=0407000000000600...
//   Name=Production
//
// Name is there if the user has renamed the snap-in's root.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace console {

// As the file has it, so that what cannot be used is written back unchanged.
struct SavedSnapIn {
  std::string classId;
  std::string record;  // hexadecimal
  std::string name = {};
};

// Both throw std::runtime_error with a text for the user. Writing replaces the file whole or not
// at all.
std::vector<SavedSnapIn> readConsoleFile(const std::string& path);
void writeConsoleFile(const std::string& path, const std::vector<SavedSnapIn>& snapIns);

std::string toHexadecimal(std::string_view bytes);
// Nothing unless it is all pairs of digits.
std::optional<std::string> fromHexadecimal(std::string_view text);

}  // namespace console
