// The three roads of a list: the model's own executor, the verb Admin, and the internal store.
#include "admin/client/administration.h"

#include "admin/client/internal_store.h"
#include "svclayer/config/administration.h"

namespace admin {

namespace middleware = odbc::middleware;
using middleware::CCAdminRecord;
using Kind = BRADMCLT_Admin::Kind;
using Result = BRADMCLT_Result;

AttributeList ServiceNames::keys() const {
  AttributeList keys;
  keys.add(kBREM_ATTRIB_BREMSERVICE_NAME, name);
  if (!host.empty()) keys.add(kBREM_ATTRIB_BREMSERVICE_HOST, host);
  return keys;
}

Result BRADMCLT_Admin::expect(Kind wanted) const {
  if (kind == Kind::kClosed) return Result::InvalidHandle;
  return kind == wanted ? Result::Success : Result::InvalidArgument;
}

// ---- Handles ----

namespace {

Result closeUnlessSameVersion(BRADMCLT_Admin& admin) {
  const Result result = BRADMCLT_Admin_CheckVersion(admin);
  if (result != Result::Success) admin = {.reasons = BRADMCLT_Admin_GetErrors(admin)};
  return result;
}

}  // namespace

Result BRADMCLT_Admin_OpenConfigFile(BRADMCLT_Admin& admin, const std::string& path) {
  admin = {};
  const auto errors = svclayer::makeErrorStack();
  if (BREMDM_INI_Open(svclayer::into(admin.model), path.c_str(), errors.get()) != 0)
    return noteLocalFailure(errors.get(), admin.reasons);
  admin.kind = Kind::kLocal;
  return closeUnlessSameVersion(admin);
}

Result BRADMCLT_Admin_CreateRemote(BRADMCLT_Admin& admin, Connection connection) {
  admin = {.kind = Kind::kRemote, .connection = connection};
  return closeUnlessSameVersion(admin);
}

void BRADMCLT_Admin_CreateInternal(BRADMCLT_Admin& admin) { admin = {.kind = Kind::kInternal}; }

void BRADMCLT_Admin_Destroy(BRADMCLT_Admin& admin) { admin = {}; }

Result BRADMCLT_Admin_GetVersion(BRADMCLT_Admin& admin, int32_t& version) {
  if (admin.kind == Kind::kRemote)
    return middleware::BRADMCLT_Admin_GetVersion({admin.connection}, version);
  if (admin.model) version = BREMDM_GetDmVersion(admin.model.get());
  return admin.expect(Kind::kLocal);
}

Result BRADMCLT_Admin_CheckVersion(BRADMCLT_Admin& admin) {
  if (admin.kind == Kind::kRemote)
    return middleware::BRADMCLT_Admin_CheckVersion({admin.connection});
  int32_t version = 0;
  if (const Result result = BRADMCLT_Admin_GetVersion(admin, version); result != Result::Success)
    return result;
  const auto errors = svclayer::makeErrorStack();
  AttributeList values;
  values.add(kBREM_ATTRIB_DATAMODELVERSION, version);
  return BRADM_Admin_CheckVersion(kAdministrationProtocol, values.get(), errors.get()) == 0
             ? Result::Success
             : noteLocalFailure(errors.get(), admin.reasons);
}

ErrorRecords BRADMCLT_Admin_GetErrors(const BRADMCLT_Admin& admin) {
  return admin.kind == Kind::kRemote ? errorsOfConnection(admin.connection) : admin.reasons;
}

Result BRADMCLT_Admin_Internal_SetList(BRADMCLT_Admin& admin, int32_t type, Entities entities) {
  if (admin.kind == Kind::kInternal) admin.store[type] = std::move(entities);
  return admin.expect(Kind::kInternal);
}

Result BRADMCLT_Admin_Internal_GetList(BRADMCLT_Admin& admin, int32_t type, Entities*& entities) {
  const auto found = admin.store.find(type);
  entities = found == admin.store.end() ? nullptr : &found->second;
  if (admin.kind != Kind::kInternal) return Result::InvalidArgument;
  return entities ? Result::Success : Result::Failed;
}

// ---- Requests ----

namespace {

Result carryOut(BRADMCLT_Admin& admin, std::span<CCAdminRecord> records) {
  for (CCAdminRecord& record : records) {
    BRADM_EntityList_Clear(record.entities.get());
    record.attributes = {};
  }
  if (admin.kind == Kind::kRemote)
    return sendRecords(records, Result::RequestFailed,
                       [&] { return middleware::CQAdmin(admin.connection, records, nullptr); });
  if (admin.kind == Kind::kInternal) {
    for (CCAdminRecord& record : records) {
      const Result result = BRADMCLT_AdminSubVerb_DoInternal(admin.store, record);
      record.resultCode = static_cast<int32_t>(result);
      if (result != Result::Success) return result;
    }
    return Result::Success;
  }
  const auto errors = svclayer::makeErrorStack();
  return BRADM_Admin_Execute(admin.model.get(), records, nullptr, errors.get()) == 0
             ? Result::Success
             : noteLocalFailure(errors.get(), admin.reasons);
}

}  // namespace

Result BRADMCLT_Admin_Execute(BRADMCLT_Admin& admin, BRADMCLT_AdminList& list) {
  if (admin.kind == Kind::kClosed) return Result::InvalidHandle;
  admin.reasons.clear();
  return list.run([&](auto records) { return carryOut(admin, records); });
}

Result BRADMCLT_Admin_DoSubVerb(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list, AdminVerb subVerb,
                                int32_t type, AttributeList keys, AttributeList values,
                                Entities* entities, AttributeList* attributes) {
  const auto deliver = [entities, attributes](CCAdminRecord& record) {
    uint32_t position;
    for (BRADM_Entity* entity = BRADM_EntityList_GetFirst(record.entities.get(), &position);
         entity && entities; entity = BRADM_EntityList_GetNext(record.entities.get(), &position))
      entities->push_back(std::move(*entity));
    if (attributes)
      for (const BREM_Attr* value : record.attributes) attributes->add(value);
  };
  return queueOrRun(admin, list, BRADMCLT_Admin_Execute,
                    CCAdminRecord{subVerb, type, std::move(keys), std::move(values)}, deliver);
}

Result BRADMCLT_Admin_FindEntities(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list, int32_t type,
                                   Entities& result, bool allAttributes) {
  return BRADMCLT_Admin_FindMatching(admin, list, type, {}, result, allAttributes);
}

Result BRADMCLT_Admin_FindMatching(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list, int32_t type,
                                   const AttributeList& filter, Entities& result,
                                   bool allAttributes) {
  return BRADMCLT_Admin_DoSubVerb(admin, list,
                                  allAttributes ? AdminVerb::ListEntities : AdminVerb::ListKeys,
                                  type, {}, filter, &result);
}

Result BRADMCLT_Admin_Entity_FindKeyValues(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                           int32_t type, const AttributeList& keys,
                                           AttributeList& result) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::FindAttributes, type, keys, {}, nullptr,
                                  &result);
}

Result BRADMCLT_Admin_GetServicePort(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                     const ServiceNames* service, const AttributeList& wanted,
                                     AttributeList& result) {
  if (service)
    return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::FindAttributes, kBREM_ENTITY_SERVICE,
                                    service->keys(), wanted, nullptr, &result);
  if (admin.kind != Kind::kRemote) return admin.expect(Kind::kRemote);
  if (!list) return Result::NotImplemented;
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::FindAttributesOfThisService,
                                  kBREM_ENTITY_SERVICE, {}, wanted, nullptr, &result);
}

Result BRADMCLT_Admin_GetServicePortDefault(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                            const ServiceNames* service, AttributeList& result) {
  return BRADMCLT_Admin_GetServicePort(admin, list, service, {}, result);
}

Result BRADMCLT_Admin_GetOSInfo(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list, AdminVerb subVerb,
                                const AttributeList& values, AttributeList& result) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, subVerb, 0, {}, values, nullptr, &result);
}

Result BRADMCLT_Admin_Entity_Add(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list, int32_t type,
                                 const AttributeList& attributes) {
  AttributeList values;
  values.add(kBREM_ATTRIB_ENTITYID, type);
  for (const BREM_Attr* value : attributes)
    if (value->id != kBREM_ATTRIB_ENTITYID) values.add(value);
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::AddEntity, type, {}, std::move(values));
}

Result BRADMCLT_Admin_Entity_Delete(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list, int32_t type,
                                    const AttributeList& keys) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::DeleteEntity, type, keys, {});
}

Result BRADMCLT_Admin_Entity_DeleteAll(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                       int32_t type, const AttributeList& filter) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::DeleteAllEntities, type, {}, filter);
}

Result BRADMCLT_Admin_Entity_AddKeyValues(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                          int32_t type, const AttributeList& keys,
                                          const BREM_Attr* value) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::AddValues, type, keys,
                                  AttributeList().add(value));
}

Result BRADMCLT_Admin_Entity_DeleteKeyValues(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                             int32_t type, const AttributeList& keys,
                                             uint32_t attributeId, int32_t index) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::DeleteValues, type, keys,
                                  AttributeList().add(attributeId, index));
}

Result BRADMCLT_Admin_Entity_ReplaceKeyValues(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                              int32_t type, const AttributeList& keys,
                                              const BREM_Attr* value, int32_t index) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::ReplaceValues, type, keys,
                                  AttributeList().add(value->id, index).add(value));
}

Result BRADMCLT_Admin_SrvcTemplate_CreateService(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                                 const AttributeList& keys,
                                                 const AttributeList& values) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::CreateServiceFromTemplate,
                                  kBREM_ENTITY_SERVICETEMPLATE, keys, values);
}

Result BRADMCLT_Admin_Save(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::Save, 0, {}, {});
}

Result BRADMCLT_Admin_OSService_Create(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                       const AttributeList& keys) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::RegisterService, kBREM_ENTITY_SERVICE,
                                  keys, {});
}

Result BRADMCLT_Admin_OSService_Delete(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                       const AttributeList& keys) {
  return BRADMCLT_Admin_DoSubVerb(admin, list, AdminVerb::UnregisterService, kBREM_ENTITY_SERVICE,
                                  keys, {});
}

// ---- Looking at answers ----

const BRADM_Entity* findEntity(const Entities& entities, const AttributeList& wanted) {
  for (const BRADM_Entity& entity : entities)
    if (BRADM_Entity_Matches(&entity, wanted.get())) return &entity;
  return nullptr;
}

std::vector<const BREM_Attr*> valuesOf(const AttributeList& attributes, uint32_t id) {
  std::vector<const BREM_Attr*> values;
  for (const BREM_Attr* value : attributes)
    if (value->id == id) values.push_back(value);
  return values;
}

bool isAgent(const AttributeList& service) {
  const BREM_Attr* type = service.find(kBREM_ATTRIB_BREMSERVICE_TYPE);
  return type && BREM_Attr_GetInteger(type) == kBREM_SERVICETYPE_AGENT;
}

int32_t BRADMCLT_Entity_NextNumber(const Entities& profiles) {
  int64_t next = 0;
  for (const BRADM_Entity& profile : profiles)
    if (const BREM_Attr* number = profile.attributes.find(kBREM_ATTRIB_PROFILEID))
      next = std::max(next, BREM_Attr_GetInteger(number) + int64_t{1});
  return static_cast<int32_t>(std::min<int64_t>(next, INT32_MAX));
}

}  // namespace admin
