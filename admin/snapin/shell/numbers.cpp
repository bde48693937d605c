// The icons of the images.
#include "admin/snapin/shell/numbers.h"

namespace snapin {

QString iconName(Image image) {
  static constexpr const char* kNames[] = {
      "folder",
      "folder-open",
      "network-server",
      "network-connect",
      "network-disconnect",
      "view-list-text",
      "utilities-system-monitor",
      "folder-documents",
      "network-server-database",
      "view-filter",
      "media-playback-start",
      "media-playback-stop",
      "user-identity",
      "configure",
      "lock",
      "lock",
      "draw-text",
      "format-list-ordered",
      "code-context",
      "office-chart-bar",
      "view-list-details",
      "view-history",
      "dialog-information",
      "dialog-error",
      "folder-templates",
  };
  static_assert(std::size(kNames) == size_t(Image::kCount));
  return kNames[int(image)];
}

}  // namespace snapin
