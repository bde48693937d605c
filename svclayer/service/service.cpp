// Starts a service from its file and keeps its settings up to date.
#include "svclayer/service/service.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/text.h"
#include "svclayer/service/authentication.h"
#include "svclayer/service/bridge/environment.h"
#include "svclayer/service/messages.h"

namespace svclayer {
namespace {

std::string traceFileOf(const Settings& service, const std::string& name) {
  const std::string folder = service.text(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH);
  return folder.empty() ? folder : BREMTRACE_BuildFileName(folder, name, 0, "");
}

}  // namespace

const Settings* ServiceSettings::findDataSource(const std::string& name) const {
  for (const Settings& dataSource : dataSources)
    if (dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_NAME) == name) return &dataSource;
  return nullptr;
}

bool ServiceSettings::allowsMechanism(std::string_view name) const {
  return std::ranges::any_of(authMethods, [&](std::string_view allowed) {
    return platform::equalsIgnoreCase(allowed, name);
  });
}

ServiceSettings BREMSRVC_LoadSettings(const std::string& path, const std::string& name) try {
  const auto model = std::make_shared<const BREMDM_Handle>(loadDataModel(path));
  AttributeList ofThisService;
  ofThisService.add(kBREM_ATTRIB_BREMSERVICE_NAME, name);
  const auto services = findEntities(*model, kBREM_ENTITY_SERVICE, ofThisService.get());
  if (services.empty()) BREMERROR_Raise(message::kUnknownService, '"' + name + "\" in " + path);

  ServiceSettings settings{Settings(model, *services[0])};
  for (const BRADM_Entity* entity :
       findEntities(*model, kBREM_ENTITY_DATASOURCE, ofThisService.get()))
    settings.dataSources.emplace_back(model, *entity);
  return settings;
} catch (const AdminError& error) {
  BREMERROR_Raise(message::kFaultyConfiguration, error.what());
}

BREMSRVC::BREMSRVC(const std::string& path, const std::string& name)
    : path_(path),
      name_(name),
      stamp_(stampOf(path)),
      settings_(std::make_shared<ServiceSettings>(BREMSRVC_LoadSettings(path, name))),
      trace_(traceFileOf(settings_->service, name), BREMDBSRVC_GetBanner(),
             settings_->service.number(kBREM_ATTRIB_BREMSERVICE_LOGGING)) {
  try {
    mechanisms_ = std::make_unique<Mechanisms>(settings_->service);
    BREMSRVC_HandleAuthMethods(*settings_, *mechanisms_, trace_);
    database_ = BREMDBSRVC_Init(settings_->service, trace_);
  } catch (const ServiceError& error) {
    SERVICE_TRACE(trace_, kTraceFatal, "Service %s did not start: %s", name_.c_str(),
                  platform::toUtf8(messageText(error.message, error.argument)).c_str());
    throw;
  }
  SERVICE_TRACE(trace_, kTraceInfo, "Service %s of %s started", name_.c_str(), path_.c_str());
}

BREMSRVC::~BREMSRVC() { SERVICE_TRACE(trace_, kTraceInfo, "Service %s stops", name_.c_str()); }

BREMSRVC::FileStamp BREMSRVC::stampOf(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return {};
  return {status.st_mtim.tv_sec, status.st_mtim.tv_nsec, status.st_size, status.st_ino};
}

void BREMSRVC::refresh() {
  std::lock_guard refreshing(refreshMutex_);
  const FileStamp stamp = stampOf(path_);
  if (stamp == std::exchange(stamp_, stamp)) return;
  try {
    auto fresh = std::make_shared<ServiceSettings>(BREMSRVC_LoadSettings(path_, name_));
    BREMSRVC_HandleAuthMethods(*fresh, *mechanisms_, trace_);
    trace_.setMask(fresh->service.number(kBREM_ATTRIB_BREMSERVICE_LOGGING));
    SERVICE_TRACE(trace_, kTraceInfo, "Service %s read %s again", name_.c_str(), path_.c_str());
    std::lock_guard lock(settingsMutex_);
    settings_ = std::move(fresh);
  } catch (const ServiceError& error) {
    // At the level that is on by default: nobody else learns that the change had no effect.
    SERVICE_TRACE(trace_, kTraceFatal, "Service %s keeps its settings: %s", name_.c_str(),
                  platform::toUtf8(messageText(error.message, error.argument)).c_str());
  }
}

std::shared_ptr<const ServiceSettings> BREMSRVC::settings() const {
  std::lock_guard lock(settingsMutex_);
  return settings_;
}

}  // namespace svclayer
