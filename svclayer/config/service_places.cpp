// Reads a service's attributes as an address and as paths.
#include "svclayer/config/service_places.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "platform/trusted_file.h"
#include "svclayer/config/section.h"

namespace svclayer {

// The port follows a dot: "TCP://localhost.7430", "10.0.0.1.7430". So in "10.0.0.1", which is a
// whole address, the last number is not a port.
ConnectInfo parseConnectInfo(std::string_view text) {
  constexpr std::string_view kScheme = "tcp://";
  if (platform::startsWithIgnoreCase(text, kScheme)) text.remove_prefix(kScheme.size());
  ConnectInfo info{std::string(text), std::nullopt};
  const size_t dot = text.rfind('.');
  in_addr wholeAddress;
  if (dot != text.npos && inet_pton(AF_INET, info.host.c_str(), &wholeAddress) != 1) {
    const auto port = parseInteger(text.substr(dot + 1));
    if (port && *port >= 0 && *port <= kHighestPort) info.port = *port;
    if (info.port || dot + 1 == text.size()) info.host.resize(dot);
  }
  return info;
}

ServiceFiles::ServiceFiles(const BREMDM_Handle& model, const BRADM_Entity& service)
    : name(service.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME)) {
  const auto folderOr = [&](uint32_t id, const std::string& otherwise) {
    const std::string given = service.attributes.text(id);
    return given.empty() ? otherwise : platform::joinPath(model.folder, given);
  };
  // A name that was written by hand may hold anything.
  std::string stem = name;
  std::ranges::replace(stem, '/', '_');
  folder = folderOr(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH, model.folder);
  process = platform::joinPath(folder, stem + ".pid");
  // Whoever changes a layout changes the names, so that programs of two versions don't take each
  // other's files for damaged ones.
  queue = platform::joinPath(folder, stem + ".queue2");
  control = platform::joinPath(folder, stem + ".control2");
  formerQueue = platform::joinPath(folder, stem + ".queue");
  formerControl = platform::joinPath(folder, stem + ".control");
  registration = platform::joinPath(folder, stem + ".registered");
  monitor = platform::joinPath(folder, stem + ".monitor");
  trace = platform::joinPath(folderOr(kBREM_ATTRIB_BREMSERVICE_EVENTTRACELOCATION, folder),
                             stem + ".trc");
  for (const std::string& path : {model.path, folder, std::string(platform::folderOf(trace))})
    accounts.push_back(platform::FileStatus::of(path).st_uid);
}

bool ServiceFiles::isActive() const {
  platform::File file = platform::tryOpenTrusted(process, O_RDONLY, 0, accounts);
  if (!file && errno != ENOENT && errno != ENOTDIR && errno != EPERM)
    throw std::system_error(errno, std::generic_category(), process);
  return file && !file.tryLock(platform::File::Lock::kShared);
}

bool ServiceFiles::isRegistered() const {
  return bool(platform::tryOpenTrusted(registration, O_RDONLY, 0, accounts));
}

void ServiceFiles::removeForeign() const {
  if (geteuid() != 0 && !std::ranges::count(accounts, geteuid())) return;
  for (const std::string& path : {process, queue, control, trace, monitor}) {
    const auto status = platform::FileStatus::ofEntry(path);
    if (status && !(status.isRegular() && platform::isTrusted(status.st_uid, accounts)))
      remove(path.c_str());  // if it stays, whoever opens it says so
  }
}

}  // namespace svclayer
