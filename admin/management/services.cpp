// Each operation makes all its checks before it queues a change.
#include "admin/management/services.h"

#include <algorithm>

#include "admin/management/activation.h"
#include "admin/management/attributes.h"
#include "admin/management/profiles.h"
#include "admin/management/running_services.h"
#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/text.h"
#include "svclayer/config/mechanisms.h"
#include "svclayer/config/service_names.h"
#include "svclayer/config/service_places.h"

namespace admin {
namespace {

using enum MAM_Error;

constexpr char kDefaultDataSource[] = "Default";
constexpr int32_t kDefaultLogLevel = 1;  // fatal errors

AttributeList keysOfService(const std::string& name) { return ServiceNames{name}.keys(); }

AttributeList keysOfTemplate(const std::string& name) {
  return AttributeList().add(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION, name);
}

AttributeList keysOfDataSource(const ServiceNames& service, const std::string& name) {
  return keysOfService(service.name).add(kBREM_ATTRIB_BREMDATASOURCE_NAME, name);
}

bool registersItself(const MAM_Handle& handle) {
  return handle.autoSave && MAM_GetMode(handle) != MAM_Mode::kOffline;
}

void checkPort(const MAM_Handle& handle, const std::string& port) {
  constexpr char kName[] = "TCP/IP Port";
  constexpr int32_t kLowest = 1025, kHighest = svclayer::kHighestPort;
  if (!isAllDigits(port)) throw handle.failure(kNotANumber, {kName});
  if (const int32_t number = parseDigits(port).value_or(0); number < kLowest || number > kHighest)
    throw handle.failure(kOutOfRange,
                         {port, kName, std::to_string(kLowest), std::to_string(kHighest)});
}

// `keys`, followed by those of the template's values that an entity of the type can hold.
AttributeList madeFrom(const MAM_Handle& handle, const AttributeList& source, int32_t type,
                       AttributeList keys) {
  std::vector<uint32_t> ids = MAM_EntityType_GetAttributes(handle, type);
  std::erase_if(ids, [&](uint32_t id) { return keys.find(id); });
  for (const BREM_Attr* value : MAM_Entity_CollectKeys(source, ids)) keys.add(value);
  return keys;
}

void queueLeavingProfile(Exchange& exchange, const BRADM_Entity& profile, const std::string& name) {
  if (!isEnabledFor(profile, name)) return;
  const int32_t number = profile.attributes.integer(kBREM_ATTRIB_PROFILEID);
  if (counterSetOf(profile, ProfileClass::kMonitoring) ||
      counterSetOf(profile, ProfileClass::kEventTracing))
    return queueProfileDeletion(exchange, number);
  const auto names = valuesOf(profile.attributes, kBREM_ATTRIB_PROFILEENABLELIST);
  for (auto index = static_cast<int32_t>(names.size()); index-- > 0;)
    if (BREM_Attr_GetString(names[index]) == name)
      exchange.add(BRADMCLT_Admin_Entity_DeleteKeyValues, kBREM_ENTITY_PROFILE,
                   AttributeList().add(kBREM_ATTRIB_PROFILEID, number),
                   kBREM_ATTRIB_PROFILEENABLELIST, index);
}

// Throws unless the service exists, and the data source is there or not as `shouldExist` says.
void expectDataSource(const MAM_Handle& handle, const ServiceNames& service,
                      const std::string& name, bool shouldExist) {
  constexpr int32_t kExistsAlready = 100, kDoesNotExist = 101;
  const AttributeList owner = MAM_Service_GetAttributes(handle, service);
  if (!shouldExist && isAgent(owner)) throw handle.failure(kDataSourceOfAgent);
  if (MAM_Entity_Exists(handle, kBREM_ENTITY_DATASOURCE, keysOfDataSource(service, name)) !=
      shouldExist)
    throw handle.failure(
        kDataSourceState,
        {name,
         handle.messages.text(kManagementModule, shouldExist ? kDoesNotExist : kExistsAlready)});
}

}  // namespace

// ---- Services ----

std::string hostOfOwnService(const AttributeList& service) {
  constexpr std::string_view kScheme = "tcp://";
  std::string_view host = platform::viewOf(service.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO));
  if (platform::startsWithIgnoreCase(host, kScheme)) host.remove_prefix(kScheme.size());
  host = host.substr(0, host.rfind('.'));
  return host.empty() || host == "0.0.0.0" || host == "::" ? platform::hostName()
                                                           : std::string(host);
}

std::string warningAboutMethods(const AttributeList& service) {
  std::vector<std::string> methods;
  for (const BREM_Attr* method : valuesOf(service, kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS))
    methods.emplace_back(BREM_Attr_GetString(method));
  return svclayer::warningAbout(std::move(methods));
}

bool isSafeServiceName(std::string_view name) {
  const auto isControl = [](unsigned char each) { return each < ' ' || each == '\x7F'; };
  return name.find_first_of("/\"") == name.npos && std::ranges::none_of(name, isControl);
}

void requireSafeServiceName(const MAM_Handle& handle, const std::string& name) {
  if (!isSafeServiceName(name)) throw handle.failure(kBadServiceName, {name});
}

void requireOwnServices(const MAM_Handle& handle) {
  if (handle.active().hasKosGlobal) throw handle.failure(kMainframeConfiguration);
}

Entities MAM_Service_List(const MAM_Handle& handle) {
  return MAM_Entity_Find(handle, kBREM_ENTITY_SERVICE, true);
}

AttributeList MAM_Service_GetAttributes(const MAM_Handle& handle, const ServiceNames& service) {
  Entities found = MAM_Entity_Find(handle, kBREM_ENTITY_SERVICE, true, keysOfService(service.name));
  if (found.empty()) throw handle.failure(kNoService, {service.name});
  return std::move(found[0].attributes);
}

void MAM_Service_Create(MAM_Handle& handle, const ServiceNames& service,
                        const std::string& templateName, const std::string& port) {
  requireOwnServices(handle);
  if (svclayer::hasForbiddenCharacter(service.name))
    throw handle.failure(kBadServiceName, {service.name});
  if (svclayer::isWordOfCommands(platform::trim(service.name)))
    throw handle.failure(kServiceNamedAsWord, {service.name});
  const Entities services = MAM_Service_List(handle), templates = MAM_ServiceTemplate_List(handle);
  // Their monitors and files go by names that ignore case, and the file keeps no blanks around one.
  for (const BRADM_Entity& other : services)
    if (const char* name = other.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME);
        platform::equalsIgnoreCase(name, platform::trim(service.name)))
      throw handle.failure(kServiceExists, {name});
  AttributeList own = MAM_Attribute_Build(handle, kBREM_ATTRIB_BREMSERVICE_NAME, service.name);
  const BRADM_Entity* found = findEntity(templates, keysOfTemplate(templateName));
  if (!found) throw handle.failure(kNoTemplate, {templateName});
  const AttributeList& source = found->attributes;
  if (isAgent(source) && std::ranges::any_of(services, isAgent, &BRADM_Entity::attributes))
    throw handle.failure(kSecondAgent);
  checkPort(handle, port);

  const std::string host = source.text(kBREM_ATTRIB_BREMSERVICE_HOST);
  own.add(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO,
          "tcp://" + (host.empty() ? "localhost" : host) + '.' + port);
  Exchange exchange(handle);
  exchange.add(BRADMCLT_Admin_Entity_Add, kBREM_ENTITY_SERVICE,
               madeFrom(handle, source, kBREM_ENTITY_SERVICE, own));
  if (!isAgent(source))
    exchange.add(BRADMCLT_Admin_Entity_Add, kBREM_ENTITY_DATASOURCE,
                 madeFrom(handle, source, kBREM_ENTITY_DATASOURCE,
                          keysOfDataSource(service, kDefaultDataSource)));
  if (registersItself(handle)) exchange.add(BRADMCLT_Admin_OSService_Create, service.keys());
  exchange.commit();
}

void MAM_Service_Delete(MAM_Handle& handle, const ServiceNames& service) {
  requireOwnServices(handle);
  MAM_Service_GetAttributes(handle, service);
  requireNoProcess(handle, service);
  Exchange exchange(handle);
  if (registersItself(handle)) exchange.add(BRADMCLT_Admin_OSService_Delete, service.keys());
  for (const BRADM_Entity& profile : MAM_Entity_Find(handle, kBREM_ENTITY_PROFILE, true))
    queueLeavingProfile(exchange, profile, service.name);
  exchange
      .add(BRADMCLT_Admin_Entity_DeleteAll, kBREM_ENTITY_DATASOURCE, keysOfService(service.name))
      .add(BRADMCLT_Admin_Entity_Delete, kBREM_ENTITY_SERVICE, service.keys())
      .commit();
  if (!handle.autoSave) handle.active().deletedServices.push_back(service);
}

void MAM_Service_Register(MAM_Handle& handle, const ServiceNames& service) {
  MAM_Service_GetAttributes(handle, service);
  ask(handle, handle.admin(), BRADMCLT_Admin_OSService_Create, service.keys());
}

void MAM_Service_Unregister(MAM_Handle& handle, const ServiceNames& service) {
  MAM_Service_GetAttributes(handle, service);
  ask(handle, handle.admin(), BRADMCLT_Admin_OSService_Delete, service.keys());
}

void MAM_Service_EditValue(MAM_Handle& handle, const ServiceNames& service, const ValueEdit& edit) {
  MAM_Service_GetAttributes(handle, service);
  MAM_Entity_EditValue(handle, kBREM_ENTITY_SERVICE, keysOfService(service.name), edit);
}

int32_t logLevelOf(const AttributeList& service) {
  const BREM_Attr* level = service.find(kBREM_ATTRIB_BREMSERVICE_LOGGING);
  return level ? BREM_Attr_GetInteger(level) : kDefaultLogLevel;
}

int32_t MAM_Service_GetLogLevel(const MAM_Handle& handle, const ServiceNames& service) {
  return logLevelOf(MAM_Service_GetAttributes(handle, service));
}

void MAM_Service_SetLogLevel(MAM_Handle& handle, const ServiceNames& service, int32_t level) {
  const AttributeList keys = keysOfService(service.name),
                      value = AttributeList().add(kBREM_ATTRIB_BREMSERVICE_LOGGING, level);
  Exchange exchange(handle);
  if (MAM_Service_GetAttributes(handle, service).find(kBREM_ATTRIB_BREMSERVICE_LOGGING))
    exchange.add(BRADMCLT_Admin_Entity_ReplaceKeyValues, kBREM_ENTITY_SERVICE, keys, *value.begin(),
                 0);
  else
    exchange.add(BRADMCLT_Admin_Entity_AddKeyValues, kBREM_ENTITY_SERVICE, keys, *value.begin());
  exchange.commit();
}

// ---- Templates ----

Entities MAM_ServiceTemplate_List(const MAM_Handle& handle) {
  return MAM_Entity_Find(handle, kBREM_ENTITY_SERVICETEMPLATE, true);
}

AttributeList MAM_ServiceTemplate_GetAttributes(const MAM_Handle& handle, const std::string& name) {
  return MAM_Entity_GetValues(handle, kBREM_ENTITY_SERVICETEMPLATE, keysOfTemplate(name));
}

void MAM_ServiceTemplate_Delete(MAM_Handle& handle, const std::string& name) {
  MAM_Entity_Delete(handle, kBREM_ENTITY_SERVICETEMPLATE, keysOfTemplate(name));
}

void MAM_ServiceTemplate_EditValue(MAM_Handle& handle, const std::string& name,
                                   const ValueEdit& edit) {
  MAM_Entity_EditValue(handle, kBREM_ENTITY_SERVICETEMPLATE, keysOfTemplate(name), edit);
}

void MAM_ServiceTemplate_Copy(MAM_Handle& handle, const std::string& sourceFile,
                              const std::string& targetFile, const std::string& name) {
  MAM_Handle others[2];
  const auto open = [&](MAM_Handle& other, const std::string& file) -> MAM_Handle& {
    // Changed behind our back, the active file could no longer be saved.
    if (MAM_GetMode(handle) == MAM_Mode::kOffline &&
        platform::FileStatus::of(file).isSameFile(
            platform::FileStatus::of(handle.admin().model->path)))
      return handle;
    other = MAM_Handle_Create();
    MAM_Activate(other, MAM_Mode::kOffline, file);
    return other;
  };
  const MAM_Handle& source = open(others[0], sourceFile);
  MAM_Handle& target = open(others[1], targetFile);
  const AttributeList attributes = MAM_ServiceTemplate_GetAttributes(source, name);
  requireNoEntity(target, kBREM_ENTITY_SERVICETEMPLATE, keysOfTemplate(name));
  Exchange(target)
      .add(BRADMCLT_Admin_Entity_Add, kBREM_ENTITY_SERVICETEMPLATE, attributes)
      .commit();
}

// ---- Data sources ----

Entities MAM_DataSource_List(const MAM_Handle& handle, const ServiceNames* service) {
  return MAM_Entity_Find(handle, kBREM_ENTITY_DATASOURCE, true,
                         service ? keysOfService(service->name) : AttributeList());
}

AttributeList MAM_DataSource_GetAttributes(const MAM_Handle& handle, const ServiceNames& service,
                                           const std::string& name) {
  expectDataSource(handle, service, name, true);
  return MAM_Entity_GetValues(handle, kBREM_ENTITY_DATASOURCE, keysOfDataSource(service, name));
}

void MAM_DataSource_Create(MAM_Handle& handle, const ServiceNames& service, const std::string& name,
                           const std::string& original) {
  expectDataSource(handle, service, name, false);
  const std::string originalName = original.empty() ? kDefaultDataSource : original;
  const Entities all = MAM_DataSource_List(handle, &service);
  const BRADM_Entity* source = findEntity(all, keysOfDataSource(service, originalName));
  if (!source) throw handle.failure(kNoDataSourceToCopy, {service.name, originalName});
  AttributeList copy = MAM_Attribute_Build(handle, kBREM_ATTRIB_BREMDATASOURCE_NAME, name);
  for (const BREM_Attr* value : source->attributes)
    if (value->id != kBREM_ATTRIB_BREMDATASOURCE_NAME) copy.add(value);
  Exchange(handle).add(BRADMCLT_Admin_Entity_Add, kBREM_ENTITY_DATASOURCE, copy).commit();
}

void MAM_DataSource_Delete(MAM_Handle& handle, const ServiceNames& service,
                           const std::string& name) {
  expectDataSource(handle, service, name, true);
  if (name == kDefaultDataSource) throw handle.failure(kDeletingDefault, {service.name});
  MAM_Entity_Delete(handle, kBREM_ENTITY_DATASOURCE, keysOfDataSource(service, name));
}

void MAM_DataSource_EditValue(MAM_Handle& handle, const ServiceNames& service,
                              const std::string& name, const ValueEdit& edit) {
  expectDataSource(handle, service, name, true);
  MAM_Entity_EditValue(handle, kBREM_ENTITY_DATASOURCE, keysOfDataSource(service, name), edit);
}

}  // namespace admin
