// What is derived at the start doesn't make the record dirty: it is derived again each time.
#include "admin/snapin/shell/manager_settings.h"

#include <netdb.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <future>
#include <thread>

#include "admin/console/registration.h"
#include "admin/management/services.h"
#include "admin/snapin/shell/agent_connection.h"
#include "admin/snapin/shell/data_object.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/texts.h"
#include "platform/file_status.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace snapin {
namespace {

// Keeps a manager's settings in one record that is saved and loaded as raw bytes, so its layout is
// fixed here at compile time. Texts go in through store, which refuses what doesn't fit, and
// options through a table of member pointers. After a load completeManagerSettings settles a
// placeholder, reads the local agent from its configuration file and then looks the host up; the
// order matters, because each step uses what an earlier one has stored. The port, agent host and
// address that this finds are kept beside the record, not in it.
static_assert(std::endian::native == std::endian::little && sizeof(ManagerRecord) == 1796);
// The texts before isSecure end at 12 + 260 + 510 = 782. The odd sizes after it add up to 783 +
// 260 + 265 = 1308, a multiple of 4, so the numbers that follow need no hidden padding.
static_assert(offsetof(ManagerRecord, isSecure) == 782 &&
              offsetof(ManagerRecord, viewModes) == 1324 &&
              offsetof(ManagerRecord, prefersTaskpad) == 1544);

// By the option's number. It is a number or a switch.
struct OptionField {
  // Null for a switch, which is how getOption and setOption tell the two apart.
  int32_t ManagerRecord::*number;
  uint8_t ManagerRecord::*isOn = nullptr;
};
// The order must be that of the enum Option, whose value is the index: kConfigurationView is 0,
// kCustomRefreshPeriod 9.
constexpr OptionField kOptionFields[] = {
    {&ManagerRecord::configurationView},        {&ManagerRecord::monitorView},
    {&ManagerRecord::eventBlockSize},           {&ManagerRecord::waitAfterUpdate},
    {&ManagerRecord::defaultLogLevel},          {&ManagerRecord::preloadLevel},
    {nullptr, &ManagerRecord::refreshChildren}, {nullptr, &ManagerRecord::optimizeRefresh},
    {nullptr, &ManagerRecord::refreshIcon},     {&ManagerRecord::customRefreshPeriod}};

bool isNodeKind(int kind) { return kind >= 0 && kind < ManagerRecord::kNodeKinds; }

std::string nameOfThisComputer() {
  // As large as the record's field, so the name always fits there. One byte is held back, so even
  // a name cut short ends in NUL.
  char name[sizeof ManagerRecord::host] = {};
  if (gethostname(name, sizeof name - 1) == 0) return name;
  // Saved first, since tracing may change errno.
  const int code = errno;
  TraceStream(TraceStream::kError) << "gethostname() failed (" << code << ")";
  return textOf(Text::kLocalhost).toStdString();
}

struct HostEntry {
  std::string officialName;
  std::string address;
  int error = 0;
};

HostEntry lookUp(const std::string& host, bool isAddress) {
  // An address is only parsed here, and its name is asked for below. One socket type keeps each
  // address from being listed several times.
  const addrinfo hints{.ai_flags = isAddress ? AI_NUMERICHOST : AI_CANONNAME,
                       .ai_socktype = SOCK_STREAM};
  addrinfo* first = nullptr;
  if (const int error = getaddrinfo(host.c_str(), nullptr, &hints, &first)) return {"", "", error};
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> found(first, freeaddrinfo);
  // Takes the first IPv4 entry, or the last entry if there is none.
  const addrinfo* shown = first;
  while (shown->ai_family != AF_INET && shown->ai_next) shown = shown->ai_next;
  int error = 0;
  // Shares `error` between its calls: once one has failed, the next gives an empty text. So an
  // address without a name comes back with neither name nor address.
  const auto nameOf = [&](int flags) {
    char name[NI_MAXHOST] = {};
    if (!error)
      error = getnameinfo(shown->ai_addr, shown->ai_addrlen, name, sizeof name, nullptr, 0, flags);
    return std::string(name);
  };
  // Braces evaluate from left to right, so `error` is read after both calls have set it.
  return {isAddress ? nameOf(NI_NAMEREQD) : std::string(platform::viewOf(first->ai_canonname)),
          nameOf(NI_NUMERICHOST), error};
}

}  // namespace

ManagerRecord::ManagerRecord() {
  textOf(Text::kUnknownService).toStdString().copy(serviceName, sizeof serviceName - 1);
  // viewModes has no initializer of its own, so every element must be set here.
  std::ranges::fill(viewModes, MMCLV_VIEWSTYLE_REPORT);
  for (const int kind : {1, 2, 3, 5, 14, 18, 23, 25, 28}) viewModes[kind] = MMCLV_VIEWSTYLE_ICON;
}

// The view points into this object, so it must not outlive it, and it shows later changes.
std::string_view ManagerSettings::recordBytes() const {
  return {reinterpret_cast<const char*>(&record_), sizeof record_};
}

bool ManagerSettings::loadRecord(std::string_view bytes) {
  const ManagerRecord defaults;
  // Filled and checked apart from record_, so a refusal leaves the present settings alone.
  ManagerRecord read;
  if (bytes.size() != sizeof read) return false;
  std::memcpy(&read, bytes.data(), sizeof read);
  // The getters read these fields as C strings, so each needs a NUL within its own bounds.
  const auto ends = [](const auto&... texts) {
    return (std::memchr(texts, 0, sizeof texts) && ...);
  };
  // As unsigned, a negative kind becomes a huge number, so one comparison refuses both ends.
  if (read.size != defaults.size || read.version != defaults.version ||
      uint32_t(read.kind) > uint32_t(ManagerKind::kOfflinePlaceholder) ||
      !ends(read.portOrFile, read.host, read.serviceName, read.user))
    return false;
  record_ = read;
  isDirty_ = false;
  return true;
}

// ---- Fields ----

template <size_t kSize>
bool ManagerSettings::store(char (&field)[kSize], std::string_view text) {
  // One byte stays free for the NUL: the host's 510 bytes take at most 509.
  if (text.size() >= kSize) return false;
  isDirty_ |= text != field;
  // Clears the whole field, so nothing of a longer former text is saved behind the new one. `text`
  // must therefore not point into the field.
  std::ranges::fill(field, '\0');
  text.copy(field, text.size());
  return true;
}

// portOrFile is a port only for a remote manager; for the others it is the configuration file. A
// local port is known once readLocalAgent has run.
std::string ManagerSettings::getPort() const {
  if (record_.kind == ManagerKind::kRemote) return record_.portOrFile;
  return record_.kind == ManagerKind::kLocal ? localPort_ : "";
}

std::string ManagerSettings::getAgentHost() const {
  return record_.kind == ManagerKind::kLocal && !localHost_.empty() ? localHost_ : getHost();
}

uid_t ManagerSettings::getServiceAccount() const {
  return record_.kind == ManagerKind::kLocal ? platform::FileStatus::of(getConfigFile()).st_uid : 0;
}

bool ManagerSettings::isSecure() const {
  return record_.isSecure &&
         (record_.kind == ManagerKind::kRemote || record_.kind == ManagerKind::kLocal);
}

// A remote manager passes even without a port. An offline one never does, as its port is always
// empty.
bool ManagerSettings::canConnect() const {
  return record_.kind == ManagerKind::kRemote || !getPort().empty();
}

void ManagerSettings::setManagerKind(ManagerKind kind) {
  record_.kind = kind;
  isDirty_ = true;
  // Relies on the placeholders coming last in the enum. Only they overwrite host and file; the
  // other kinds keep what is set.
  if (kind < ManagerKind::kLocalPlaceholder) return;
  const bool isLocal = kind == ManagerKind::kLocalPlaceholder;
  setHost(isLocal ? "localhost" : "");
  setConfigFile(isLocal ? "" : "local configuration");
}

bool ManagerSettings::setConfigFile(std::string_view path) {
  return store(record_.portOrFile, path);
}
bool ManagerSettings::setHost(std::string_view host) { return store(record_.host, host); }
// Shares its field with setConfigFile, so the later call of the two wins.
bool ManagerSettings::setPort(std::string_view port) { return store(record_.portOrFile, port); }
// A name that is too long is dropped here, and the former one stays.
void ManagerSettings::rememberUser(std::string_view user) { store(record_.user, user); }
void ManagerSettings::rememberServiceName(std::string_view name) {
  store(record_.serviceName, name);
}

void ManagerSettings::setSecure(bool isSecure) {
  record_.isSecure = isSecure;
  isDirty_ = true;
}

int32_t ManagerSettings::getOption(Option option) const {
  const OptionField& field = kOptionFields[int(option)];
  return field.number ? record_.*field.number : record_.*field.isOn;
}

void ManagerSettings::setOption(Option option, int32_t value) {
  const OptionField& field = kOptionFields[int(option)];
  if (field.number)
    record_.*field.number = value;
  else
    record_.*field.isOn = value != 0;
  isDirty_ = true;
}

int32_t ManagerSettings::getViewMode(int nodeKind) const {
  return isNodeKind(nodeKind) ? record_.viewModes[nodeKind] : 0;
}

void ManagerSettings::setViewMode(int nodeKind, int32_t mode) {
  // exchange gives the former mode, so storing the same one again doesn't make the record dirty.
  if (isNodeKind(nodeKind)) isDirty_ |= std::exchange(record_.viewModes[nodeKind], mode) != mode;
}

void ManagerSettings::setTaskpadPreferred(bool isPreferred) {
  record_.prefersTaskpad = isPreferred;
  isDirty_ = true;
}

// ---- Settings of the installation ----

bool ManagerSettings::isSettingEnabled(std::string_view name) {
  const auto value = registeredText(classKey(kClassText) + "\\Settings", name);
  // Case doesn't matter, but a missing value or any other word counts as no.
  return value && platform::toLower(*value) == "yes";
}

std::string ManagerSettings::getInstallerConfigFile() {
  const ModuleEnvironment& files = ModuleEnvironment::get();
  const auto settings = platform::IniFile::read(files.iniPath);
  const std::string path = settings ? settings->value("BREMDM", "BREMDM") : "";
  // An empty path is returned without the folder, because completeManagerSettings tests for it.
  return path.empty() ? path : platform::joinPath(files.folder, path);
}

// ---- Completion ----

void ManagerSettings::completeManagerSettings() {
  if (record_.kind >= ManagerKind::kLocalPlaceholder) {
    // With either setting on, the placeholder stays and nothing is derived.
    if (isSettingEnabled("CreateLocalMscForInstaller") ||
        isSettingEnabled("CreateOfflineMscForInstaller"))
      return;
    const std::string file = getInstallerConfigFile();
    // The file must be stored before the kind changes. If it is missing or too long, the record is
    // still a placeholder.
    if (file.empty() || !setConfigFile(file)) {
      showMessage(textOf(Text::kManager), textOf(Text::kConfigurationFileNotFound),
                  Sign::kInformation);
      return;
    }
    setManagerKind(record_.kind == ManagerKind::kLocalPlaceholder ? ManagerKind::kLocal
                                                                  : ManagerKind::kOffline);
  }
  // Taken after the conversion, so a settled placeholder still counts as a change to be saved.
  const bool wasDirty = isDirty_;
  if (record_.kind == ManagerKind::kLocal) {
    setHost(nameOfThisComputer());
    // Has to come before the lookup, which asks isSecure whether it may replace the host. If it
    // fails, the port stays empty and canConnect says no.
    readLocalAgent();
  }
  if (record_.kind != ManagerKind::kOffline) lookupManagerHost();
  isDirty_ = wasDirty;
}

bool ManagerSettings::readLocalAgent() {
  // Cleared first, so neither a failure nor a file without an agent leaves an old port behind.
  localPort_.clear();
  Diagnostics diagnostics;
  AdminHandle file;
  admin::Entities services;
  if (!file.openConfigFile(getConfigFile(), diagnostics) ||
      !diagnostics.check(BRADMCLT_Admin_FindEntities(file.getHandle(), nullptr,
                                                     kBREM_ENTITY_SERVICE, services, true),
                         file.getHandle())) {
    diagnostics.doModal();
    return false;
  }
  // No agent at all is still a success. With several, the values of the last one stay.
  for (const auto& [type, service] : services) {
    if (!admin::isAgent(service)) continue;
    localHost_ = admin::hostOfOwnService(service);
    localPort_ = getLastPathComponent(service.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO));
    record_.isSecure = service.integer(kBREM_ATTRIB_BREMSERVICE_SSLENABLED) == 1;
    localAgentName_ = service.text(kBREM_ATTRIB_BREMSERVICE_NAME);
    rememberServiceName(localAgentName_);
  }
  return true;
}

void ManagerSettings::lookupManagerHost() {
  const std::string host = getHost();
  // A colon marks IPv6, and digits and dots alone mark IPv4; a single letter, as in node7, makes
  // it a name.
  const bool isAddress =
      host.find(':') != host.npos || host.find_first_not_of("0123456789.") == host.npos;
  // A dead name server holds the resolver for many seconds. The host then stays as it was typed,
  // and the thread ends when it can.
  constexpr std::chrono::seconds kPatience(2);
  // Holds copies and nothing of this object, because the thread may outlive both the call and the
  // settings.
  std::packaged_task<HostEntry()> task([=] { return lookUp(host, isAddress); });
  std::future<HostEntry> answer = task.get_future();
  std::thread(std::move(task)).detach();
  // This error stands if the wait runs out, so a late answer is treated as a failed lookup.
  HostEntry entry{.error = EAI_AGAIN};
  runInBackground([&] {
    if (answer.wait_for(kPatience) == std::future_status::ready) entry = answer.get();
  });
  // After a failure this is empty, which also drops an address found earlier.
  hostAddress_ = entry.address;
  if (entry.error)
    TraceStream(TraceStream::kError)
        << (isAddress ? "gethostbyaddr()" : "gethostbyname(" + host + ")") << " failed ("
        << entry.error << ")";
  // A certificate is checked against the host as it was typed, not as a name server has it.
  else if (!isSecure() && !entry.officialName.empty())
    setHost(entry.officialName);
}

}  // namespace snapin
