// Starts a service from its file and keeps its settings up to date.
#include "svclayer/service/service.h"

#include <unistd.h>

#include <algorithm>

#include "platform/text.h"
#include "svclayer/config/editing.h"
#include "svclayer/config/mechanisms.h"
#include "svclayer/events/event_router.h"
#include "svclayer/service/authentication.h"
#include "svclayer/service/bridge/environment.h"
#include "svclayer/service/messages.h"

namespace svclayer {
namespace {

std::string logFolderOf(const Settings& service) {
  return service.text(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH);
}

}  // namespace

const Settings* ServiceSettings::findDataSource(const std::string& name) const {
  for (const Settings& dataSource : dataSources)
    if (dataSource.text(kBREM_ATTRIB_BREMDATASOURCE_NAME) == name) return &dataSource;
  return nullptr;
}

bool AccessRules::allowsMechanism(std::string_view name) const {
  return std::ranges::any_of(mechanisms, [&](std::string_view allowed) {
    return platform::equalsIgnoreCase(allowed, name);
  });
}

ServiceSettings BREMSRVC_LoadSettings(const std::string& path, const std::string& name,
                                      const AttributeList& overrides) try {
  const auto file = std::make_shared<const BREMDM_Handle>(loadDataModel(path));
  if (!findService(*file, name))
    BREMERROR_Raise(message::kUnknownService, '"' + name + "\" in " + path);
  AttributeList ofThisService;
  ofThisService.add(kBREM_ATTRIB_BREMSERVICE_NAME, name);
  const auto model = std::make_shared<BREMDM_Handle>(*file);
  if (!overrides.empty()) setValues(*model, kBREM_ENTITY_SERVICE, ofThisService, overrides);

  ServiceSettings settings{file, Settings(model, *findService(*model, name))};
  for (const BRADM_Entity* entity :
       findEntities(*model, kBREM_ENTITY_DATASOURCE, ofThisService.get()))
    settings.dataSources.push_back(settings.service.of(*entity));
  return settings;
} catch (const AdminError& error) {
  BREMERROR_Raise(message::kFaultyConfiguration, error.what());
}

BREMSRVC::BREMSRVC(const std::string& path, const std::string& name,
                   std::optional<AttributeList> ofOwnProcess)
    : path_(path),
      name_(name),
      overrides_(std::move(ofOwnProcess)),
      stamp_(platform::FileStatus::of(path)),
      settings_(std::make_shared<ServiceSettings>(
          BREMSRVC_LoadSettings(path, name, overrides_.value_or(AttributeList())))),
      trace_(BREMTRACE_BuildFileName(logFolderOf(settings_->service), name),
             BREMDBSRVC_GetBanner(!overrides_),
             settings_->service.number(kBREM_ATTRIB_BREMSERVICE_LOGGING)) {
  try {
    start();
  } catch (const ServiceError& error) {
    SERVICE_TRACE(trace_, kTraceFatal, "Service %s did not start: %s", name_.c_str(),
                  platform::toUtf8(messageText(error.message, error.argument)).c_str());
    throw;
  }
  SERVICE_TRACE(trace_, kTraceInfo, "Service %s of %s started", name_.c_str(), path_.c_str());
}

void BREMSRVC::start() try {
  mechanisms_ = std::make_unique<Mechanisms>(settings_->service);
  settleMechanisms(*settings_);
  if (!settings_->service.isAgent())
    database_ = BREMDBSRVC_Init(settings_->service, trace_, !overrides_);
} catch (const AdminError& error) {
  BREMERROR_Raise(message::kFaultyConfiguration, error.what());
}

void BREMSRVC::settleMechanisms(ServiceSettings& settings) {
  BREMSRVC_HandleAuthMethods(settings, *mechanisms_, trace_);
  const std::string warning = warningAbout(settings.clients.mechanisms);
  if (!warning.empty()) notice(warning);
}

// At the level that is on by default: nobody else learns of it. Most services have the same name,
// and one's notice must not pass for another's.
void BREMSRVC::notice(const std::string& text) const {
  if (trace_.wants(kTraceFatal))
    writeOnceADay(logFolderOf(settings()->service), name_,
                  "Service " + name_ + " of " + path_ + ": " + text);
}

BREMSRVC::~BREMSRVC() { SERVICE_TRACE(trace_, kTraceInfo, "Service %s stops", name_.c_str()); }

void BREMSRVC::refresh() {
  std::lock_guard refreshing(refreshMutex_);
  const FileStamp stamp(platform::FileStatus::of(path_));
  if (stamp == std::exchange(stamp_, stamp)) return;
  try {
    auto fresh = std::make_shared<ServiceSettings>(
        BREMSRVC_LoadSettings(path_, name_, overrides_.value_or(AttributeList())));
    // As it mostly is when it is read once more.
    const BREMDM_Handle &file = *fresh->file, &known = *settings_->file;
    if (*file.fileText == *known.fileText && file.isForeign == known.isForeign &&
        file.isOnlyChosen == known.isOnlyChosen && file.writers == known.writers)
      return;
    settleMechanisms(*fresh);
    // A mask that an administrator has set outlives other changes to the file.
    const int32_t mask = fresh->service.number(kBREM_ATTRIB_BREMSERVICE_LOGGING);
    if (mask != settings_->service.number(kBREM_ATTRIB_BREMSERVICE_LOGGING)) trace_.setMask(mask);
    SERVICE_TRACE(trace_, kTraceInfo, "Service %s read %s again", name_.c_str(), path_.c_str());
    std::lock_guard lock(settingsMutex_);
    settings_ = std::move(fresh);
  } catch (const ServiceError& error) {
    // At the level that is on by default: nobody else learns that the change had no effect.
    SERVICE_TRACE(trace_, kTraceFatal, "Service %s keeps its settings: %s", name_.c_str(),
                  platform::toUtf8(messageText(error.message, error.argument)).c_str());
  }
}

std::shared_ptr<EventRouter> BREMSRVC::router() {
  const auto current = settings();
  const bool isOwnProcess = overrides_.has_value();
  if (!isOwnProcess && findEntities(*current->file, kBREM_ENTITY_PROFILE).empty()) return nullptr;

  std::lock_guard lock(routerMutex_);
  // A forked child must not share its parent's files, since it would share their locks.
  if (!router_ || (!isOwnProcess && (routerSettings_ != current || routerProcess_ != getpid()))) {
    router_ = std::make_shared<EventRouter>(*current->file, *findService(*current->file, name_),
                                            [this](const std::string& fault) { notice(fault); });
    routerSettings_ = current;
    routerProcess_ = getpid();
  }
  return isOwnProcess || !router_->profile().empty() ? router_ : nullptr;
}

std::shared_ptr<const ServiceSettings> BREMSRVC::settings() const {
  std::lock_guard lock(settingsMutex_);
  return settings_;
}

}  // namespace svclayer
