// An edit works on a copy of the entity's attributes, so a failed one leaves the entity alone.
#include "admin/client/internal_store.h"

#include <algorithm>

namespace admin {
namespace {

using odbc::middleware::CCAdminRecord;
using Result = BRADMCLT_Result;

Result listInto(const Entities& entities, BRADM_EntityList* result) {
  for (const BRADM_Entity& entity : entities) {
    AttributeList copy = entity.attributes;
    if (BRADM_EntityList_Add(result, entity.type, copy.get()) != 0) throw std::bad_alloc();
    copy.release();
  }
  return Result::Success;
}

// To delete or replace, `values` holds places: attributes whose values are indexes. To replace,
// each is followed by its new value.
Result editValues(AttributeList& target, AdminVerb subVerb, const AttributeList& values) {
  AttributeList edited = target;
  for (auto next = values.begin(); next != values.end(); ++next) {
    if (subVerb == AdminVerb::AddValues) {
      edited.add(*next);
      continue;
    }
    const BREM_Attr* old =
        BREM_AttrList_FindNth(edited.get(), (*next)->id, BREM_Attr_GetInteger(*next));
    if (!old) return Result::AttributeNotFound;
    if (subVerb == AdminVerb::DeleteValues) {
      BREM_AttrList_Delete(edited.address(), old);
      continue;
    }
    if (++next; !*next) return Result::InvalidArgument;
    if (!BREM_AttrList_Replace(edited.address(), old, *next)) throw std::bad_alloc();
  }
  target = std::move(edited);
  return Result::Success;
}

// The store's own definition of data sources says which of the template's values are theirs.
Result createService(EntityStore& store, const BRADM_Entity& source, const AttributeList& values) {
  for (const int32_t type :
       {kBREM_ENTITY_TYPEDEFINITION, kBREM_ENTITY_SERVICE, kBREM_ENTITY_DATASOURCE})
    if (!store.contains(type)) return Result::Failed;
  const BRADM_Entity* definition =
      findEntity(store[kBREM_ENTITY_TYPEDEFINITION],
                 AttributeList().add(kBREM_ATTRIB_ENTITYTYPE, kBREM_ENTITY_DATASOURCE));
  if (!definition) return Result::EntityNotFound;
  const auto idsOfDataSource = valuesOf(definition->attributes, kBREM_ATTRIB_ENTITYATTRIBUTES);

  AttributeList merged = values, service, dataSource;
  for (const BREM_Attr* value : source.attributes)
    if (!values.find(value->id)) merged.add(value);
  dataSource.add(kBREM_ATTRIB_BREMDATASOURCE_NAME, "Default");
  for (const BREM_Attr* value : merged) {
    if (value->id == kBREM_ATTRIB_ENTITYID || value->id == kBREM_ATTRIB_BREMDATASOURCE_NAME)
      continue;
    const bool isOfDataSource =
        std::ranges::count(idsOfDataSource, int32_t(value->id), BREM_Attr_GetInteger) > 0;
    if (isOfDataSource) dataSource.add(value);
    if (!isOfDataSource || value->id == kBREM_ATTRIB_BREMSERVICE_NAME) service.add(value);
  }
  if (!isAgent(service))
    store[kBREM_ENTITY_DATASOURCE].push_back({kBREM_ENTITY_DATASOURCE, std::move(dataSource)});
  store[kBREM_ENTITY_SERVICE].push_back({kBREM_ENTITY_SERVICE, std::move(service)});
  return Result::Success;
}

}  // namespace

Result BRADMCLT_AdminSubVerb_DoInternal(EntityStore& store, CCAdminRecord& record) {
  using enum AdminVerb;
  const AdminVerb subVerb = record.subVerb;
  if (subVerb == RegisterService || subVerb == UnregisterService) return Result::Success;
  if (subVerb == ListKeys || subVerb == FindAttributes) return Result::NotImplemented;
  if (subVerb != ListEntities && subVerb != CreateServiceFromTemplate &&
      (subVerb < AddEntity || subVerb > DeleteAllEntities))
    return Result::InvalidArgument;
  if (!store.contains(record.entityType)) return Result::Failed;

  Entities& entities = store[record.entityType];
  const auto matching = [](const AttributeList& wanted) {
    return [&](const BRADM_Entity& entity) { return BRADM_Entity_Matches(&entity, wanted.get()); };
  };
  if (subVerb == ListEntities)
    return record.values.empty() ? listInto(entities, record.entities.get())
                                 : Result::NotImplemented;
  if (subVerb == AddEntity) {
    AttributeList values = record.values;
    BREM_AttrList_Delete(values.address(), values.find(kBREM_ATTRIB_ENTITYID));
    entities.push_back({record.entityType, std::move(values)});
    return Result::Success;
  }
  if (subVerb == DeleteAllEntities) {
    std::erase_if(entities, matching(record.values));
    return Result::Success;
  }

  const auto entity = std::ranges::find_if(entities, matching(record.keys));
  if (entity == entities.end()) return Result::EntityNotFound;
  if (subVerb == CreateServiceFromTemplate) return createService(store, *entity, record.values);
  if (subVerb != DeleteEntity) return editValues(entity->attributes, subVerb, record.values);
  entities.erase(entity);
  return Result::Success;
}

}  // namespace admin
