// One row of a table for each application, and the process's own record, which starts as a copy of
// one of them.
#include "stashroom/app_params.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>

#include "backend/stashroom/names.h"
#include "platform/paths.h"
#include "platform/text.h"

using stashroom::keptText;

namespace {

// Settles what kind of application the process is and serves the names that follow from it. become
// copies a row of this table into the one record, and the getters and setters then work on that
// copy under one lock. Those that read or change single details go through settle first, so a use
// before any choice makes the process the main server, and a later SetApplication has no effect.
// The client type is kept apart from the record and needs no lock.
constexpr AppParamsInternals kApplications[] = {
    {APPLICATION_TABULON,
     {0x01D5C828, 0xDB3C, 0x40A9, {0x96, 0x4D, 0xC6, 0x5B, 0xBF, 0x1F, 0xCA, 0x43}},
     u"DORVDistributed.LocalServer.2",
     u"DORVDistributed.LocalServer",
     "DORV27REGISTRY",
     "config/tabulond.conf",
     "Tabulon27Service",
     "QRM DORV Tabulon Server 27.0"},
    {APPLICATION_QUANDREL,
     {0xBB17812F, 0xAF6D, 0x46AF, {0xBB, 0x3B, 0xCA, 0x7B, 0x8B, 0xB1, 0x09, 0xF2}},
     u"QuandrelDistributed.LocalServer.1",
     u"QuandrelDistributed.LocalServer",
     "QDREGISTRY",
     "qdrgstry.txt",
     "QDServer",
     "QDServer"},
    {APPLICATION_LORRIMAST,
     {0xC633D533, 0xE3BD, 0x4CDC, {0x98, 0x21, 0x87, 0x43, 0x7F, 0xF4, 0xE8, 0xCF}},
     u"LorrimastDistributed.LocalServer.1",
     u"LorrimastDistributed.LocalServer",
     "LMREGISTRY",
     "lmrgstry.txt",
     "LMService",
     "LMService"},
};

constexpr struct {
  std::string_view stem;
  USER_APPLICATION kind;
} kModules[] = {
    {"dorvengine", APPLICATION_TABULON},  {"tabulonsrvr", APPLICATION_TABULON},
    {"tabulonproc", APPLICATION_TABULON}, {"qdlcsrvr", APPLICATION_QUANDREL},
    {"qdrmsrvr", APPLICATION_QUANDREL},   {"lmlcsrvr", APPLICATION_LORRIMAST},
    {"lmrmsrvr", APPLICATION_LORRIMAST},
};

// Not recursive, so become and defaultRegistryFile expect it to be held and must not take it
// themselves.
std::mutex mutex;  // over all that follows
AppParamsInternals current = {.clientName = "", .clientVersion = "", .clientCopyright = ""};
// Only the main server starts with these three.
const char* registryVariable = "";
const char* serviceName = "";
const char* serviceDisplayName = "";
const char* registryFile = "";  // until it is settled

// Atomic, because it is read and set without the mutex.
std::atomic<CLIENTTYPE> clientType = CLIENT_ORDINARY;

void become(USER_APPLICATION kind) {
  if (kind == APPLICATION_UNSET) kind = APPLICATION_TABULON;
  const auto* row = std::ranges::find(kApplications, kind, &AppParamsInternals::application);
  // A kind without a row leaves the record as it was.
  if (row == std::end(kApplications)) return;

  // The client's details do not come from the table. They are carried over, since a plain copy of
  // the row would lose what SetClientNameAndVersion stored before the kind changed.
  AppParamsInternals record = *row;
  record.clientName = current.clientName;
  record.clientVersion = current.clientVersion;
  record.clientCopyright = current.clientCopyright;
  std::ranges::copy(current.clientVersionParts, record.clientVersionParts);
  current = record;
  // For the other kinds the three names outside the record stay as they were.
  if (kind != APPLICATION_TABULON) return;
  registryVariable = row->registryVariable;
  serviceName = row->serviceName;
  serviceDisplayName = row->serviceDisplayName;
}

// Takes the lock, and makes the process the main server if it has no kind yet.
[[nodiscard]] std::unique_lock<std::mutex> settle() {
  std::unique_lock lock(mutex);
  if (current.application == APPLICATION_UNSET) become(APPLICATION_TABULON);
  return lock;
}

// The record holds bare pointers, so what they point to has to outlive the caller's text.
const char* keep(const char* text) { return keptText(platform::viewOf(text)).c_str(); }

const char* defaultRegistryFile() {
  // A value in the environment goes before the file that the record names.
  const std::string value = platform::environmentValue(registryVariable);
  return value.empty() ? current.registryFile : keep(value.c_str());
}

bool setName(const char* name, const char*& own, const char*& inRecord) {
  const auto lock = settle();
  // The getter's pointer and the record's are set to one text, so they agree. A null name changes
  // nothing and only asks whether there is a name already.
  if (name) own = inRecord = keep(name);
  return *own != '\0';
}

USER_APPLICATION kindOfModule(const std::string& path) {
  std::string_view stem = platform::fileNameOf(path);
  // "/opt/libdorvengine.so.27" is cut to "libdorvengine" and then to "dorvengine", which is in the
  // table. Cutting at the first dot drops the version together with the extension.
  stem = stem.substr(0, stem.find('.'));
  if (stem.starts_with("lib")) stem.remove_prefix(3);
  for (const auto& module : kModules)
    if (platform::equalsIgnoreCase(stem, module.stem)) return module.kind;
  return APPLICATION_UNSET;
}

}  // namespace

void AppParams::SetApplication(USER_APPLICATION kind) {
  const std::lock_guard lock(mutex);
  // The first choice stands, and later calls are ignored without a sign.
  if (current.application == APPLICATION_UNSET) become(kind);
}

void AppParams::SetApplicationType(void* module) {
  const std::string path = stashroom::modulePath(module);
  if (path.empty()) return;
  const USER_APPLICATION kind = kindOfModule(path);
  const std::lock_guard lock(mutex);
  // Unlike SetApplication, this may replace a kind that is settled. A module of the present kind
  // changes nothing, so names set in the meantime stay; one that the table does not know makes the
  // process the main server.
  if (kind == APPLICATION_UNSET || kind != current.application) become(kind);
}

const AppParamsInternals& AppParams::GetAppParams() {
  const auto lock = settle();
  return current;
}

const char* AppParams::GetRegistryFile() {
  const auto lock = settle();
  // The first reader settles the file too, and from then on SetRegistryFile returns false.
  if (!*registryFile) registryFile = defaultRegistryFile();
  return registryFile;
}

bool AppParams::SetRegistryFile(const char* file) {
  const auto lock = settle();
  if (*registryFile) return false;
  registryFile = file && *file ? keep(file) : defaultRegistryFile();
  return true;
}

const char* AppParams::GetServiceName() {
  const auto lock = settle();
  return serviceName;
}

const char* AppParams::GetServiceDisplayNameA() {
  const auto lock = settle();
  return serviceDisplayName;
}

bool AppParams::SetServiceName(const char* name) {
  return setName(name, serviceName, current.serviceName);
}

bool AppParams::SetServiceDisplayName(const char* name) {
  return setName(name, serviceDisplayName, current.serviceDisplayName);
}

void AppParams::SetClientNameAndVersion(const char* name, const char* version) {
  const auto lock = settle();
  current.clientName = keep(name);
  current.clientVersion = keep(version);
  auto& parts = current.clientVersionParts;
  const int found =
      std::sscanf(current.clientVersion, "%d.%d.%d.%d", &parts[0], &parts[1], &parts[2], &parts[3]);
  if (found != std::ssize(parts)) std::ranges::fill(parts, 0);
}

void AppParams::SetClientCopyright(const char* copyright) {
  const auto lock = settle();
  current.clientCopyright = keep(copyright);
}

CLIENTTYPE AppParams::GetClientType() { return clientType; }

void AppParams::SetClientType(CLIENTTYPE type) {
  // The unset type is stored as the ordinary one, so GetClientType never returns it.
  clientType = type == CLIENT_UNSET ? CLIENT_ORDINARY : type;
}

const AppParamsInternals* GetAppParams() { return &AppParams::GetAppParams(); }
void SetApplication(int kind) { AppParams::SetApplication(static_cast<USER_APPLICATION>(kind)); }
bool IsApplicationOnCloud() { return clientType == CLIENT_CLOUD; }
bool IsApplicationOnThinClient() { return clientType == CLIENT_THIN; }
bool IsSaasEdition() { return IsApplicationOnCloud() || IsApplicationOnThinClient(); }
