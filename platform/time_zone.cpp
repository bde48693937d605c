/*
 * Gives the zone's name, from TZ or else from where /etc/localtime leads, and formats the local
 * clock and UTC offset with strftime.
 */
#include "platform/time_zone.h"

#include <filesystem>

#include "platform/paths.h"

namespace platform {
namespace {

std::string formatted(time_t time, const char* form) {
  tm parts{};
  localtime_r(&time, &parts);
  char text[16];
  return {text, std::strftime(text, sizeof text, form, &parts)};
}

}  // namespace

std::string timeZoneName() {
  constexpr std::string_view kFolder = "zoneinfo/";
  std::string name = environmentValue("TZ");
  // With an error code, read_symlink gives an empty path instead of throwing, and the name becomes
  // "UTC".
  std::error_code isNoLink;
  if (name.empty()) name = std::filesystem::read_symlink("/etc/localtime", isNoLink);
  if (name.starts_with(':')) name.erase(0, 1);
  // "/usr/share/zoneinfo/Europe/Berlin" becomes "Europe/Berlin".
  if (const size_t at = name.find(kFolder); at != name.npos) name.erase(0, at + kFolder.size());
  return name.empty() ? "UTC" : name;
}

std::string localClock(time_t time) { return formatted(time, "%H%M"); }

std::string presentUtcOffset() {
  constexpr size_t kHours = 3;  // "+01"
  // "+0100" becomes "+01:00".
  return formatted(std::time(nullptr), "%z").insert(kHours, ":");
}

}  // namespace platform
