// The definitions of the entity types were read at the activation; entities are read when needed.
#include "admin/management/entities.h"

#include <algorithm>
#include <set>

#include "admin/management/attributes.h"
#include "platform/text.h"

namespace admin {
namespace {

using enum MAM_Error;

const AttributeList& MAM_EntityType_FindDef(const MAM_Handle& handle, int32_t type) {
  const BRADM_Entity* definition =
      findEntity(handle.active().entityTypes, AttributeList().add(kBREM_ATTRIB_ENTITYTYPE, type));
  if (!definition) throw handle.failure(kInternal, {"the entity type " + std::to_string(type)});
  return definition->attributes;
}

std::vector<uint32_t> idsIn(const AttributeList& definition, uint32_t list) {
  std::vector<uint32_t> ids;
  for (const BREM_Attr* id : valuesOf(definition, list)) ids.push_back(BREM_Attr_GetInteger(id));
  return ids;
}

bool has(const std::vector<uint32_t>& ids, uint32_t id) { return std::ranges::count(ids, id) > 0; }

Failure aboutEntity(const MAM_Handle& handle, MAM_Error error, int32_t type,
                    const AttributeList& keys) {
  return handle.failure(error,
                        {MAM_EntityType_GetName(handle, type), BREM_Attr_GetString(*keys.begin())});
}

}  // namespace

// ---- Entity types ----

std::optional<int32_t> MAM_EntityType_GetNumber(const MAM_Handle& handle, const std::string& name) {
  for (const auto& [kind, definition] : handle.active().entityTypes) {
    const int32_t type = definition.integer(kBREM_ATTRIB_ENTITYTYPE);
    if (parseDigits(name) == type ||
        platform::equalsIgnoreCase(name, definition.text(kBREM_ATTRIB_ENTITYNAME)))
      return type;
  }
  return std::nullopt;
}

std::string MAM_EntityType_GetName(const MAM_Handle& handle, int32_t type) {
  return MAM_EntityType_FindDef(handle, type).text(kBREM_ATTRIB_ENTITYNAME);
}

std::vector<uint32_t> MAM_EntityType_GetAttributes(const MAM_Handle& handle, int32_t type) {
  return idsIn(MAM_EntityType_FindDef(handle, type), kBREM_ATTRIB_ENTITYATTRIBUTES);
}

std::vector<uint32_t> MAM_EntityType_GetKeyAttributes(const MAM_Handle& handle, int32_t type) {
  return idsIn(MAM_EntityType_FindDef(handle, type), kBREM_ATTRIB_ENTITYPKATTRIBUTES);
}

AttributeList MAM_Entity_CollectKeys(const AttributeList& values, std::span<const uint32_t> ids) {
  AttributeList collected;
  for (const uint32_t id : ids)
    for (const BREM_Attr* value : valuesOf(values, id)) collected.add(value);
  return collected;
}

// ---- Entities ----

Entities MAM_Entity_Find(const MAM_Handle& handle, int32_t type, bool allAttributes,
                         const AttributeList& filter) {
  Entities found;
  ask(handle, handle.admin(), BRADMCLT_Admin_FindMatching, type, filter, found, allAttributes);
  return found;
}

bool MAM_Entity_Exists(const MAM_Handle& handle, int32_t type, const AttributeList& keys) {
  return !MAM_Entity_Find(handle, type, false, keys).empty();
}

void requireEntity(const MAM_Handle& handle, int32_t type, const AttributeList& keys,
                   MAM_Error error) {
  if (!MAM_Entity_Exists(handle, type, keys)) throw aboutEntity(handle, error, type, keys);
}

void requireNoEntity(const MAM_Handle& handle, int32_t type, const AttributeList& keys) {
  if (MAM_Entity_Exists(handle, type, keys)) throw aboutEntity(handle, kEntityExists, type, keys);
}

AttributeList MAM_Entity_GetValues(const MAM_Handle& handle, int32_t type,
                                   const AttributeList& keys) {
  Entities found = MAM_Entity_Find(handle, type, true, keys);
  if (found.empty()) throw aboutEntity(handle, kNoEntityToChange, type, keys);
  return std::move(found[0].attributes);
}

void MAM_Entity_Delete(MAM_Handle& handle, int32_t type, const AttributeList& keys) {
  requireEntity(handle, type, keys);
  Exchange(handle).add(BRADMCLT_Admin_Entity_Delete, type, keys).commit();
}

// ---- Values ----

void queueEdit(const MAM_Handle& handle, Exchange& exchange, int32_t type,
               const AttributeList& keys, const ValueEdit& edit) {
  const std::string typeName = MAM_EntityType_GetName(handle, type);
  const BRADMCLT_AttrInfo& info = MAM_Attribute_GetInfo(handle, edit.attribute);
  const AttributeList value =
      edit.kind == edit.kDelete ? AttributeList() : MAM_Attribute_Build(handle, info.id, edit.text);
  if (!has(MAM_EntityType_GetAttributes(handle, type), info.id))
    throw handle.failure(kForeignAttribute, {info.name, typeName});
  if (edit.kind != edit.kAdd && has(MAM_EntityType_GetKeyAttributes(handle, type), info.id))
    throw handle.failure(kKeyAttribute, {info.name});

  const int64_t count = valuesOf(MAM_Entity_GetValues(handle, type, keys), info.id).size();
  if (edit.kind == edit.kAdd) {
    if (count > 0 && info.cardinality != info.kAnyNumber)
      throw handle.failure(kHasValue, {info.name});
    exchange.add(BRADMCLT_Admin_Entity_AddKeyValues, type, keys, *value.begin());
    return;
  }
  const int32_t index = std::max(edit.index, 0);
  if (count == 0) throw handle.failure(kHasNoValue, {info.name, typeName});
  if (index >= count) throw handle.failure(kNoSuchIndex, {std::to_string(index), info.name});
  if (edit.kind == edit.kReplace)
    exchange.add(BRADMCLT_Admin_Entity_ReplaceKeyValues, type, keys, *value.begin(), index);
  else if (info.cardinality == info.kExactlyOne)
    throw handle.failure(kValueRequired, {info.name, typeName});
  else
    exchange.add(BRADMCLT_Admin_Entity_DeleteKeyValues, type, keys, info.id, index);
}

void MAM_Entity_EditValue(MAM_Handle& handle, int32_t type, const AttributeList& keys,
                          const ValueEdit& edit) {
  Exchange exchange(handle);
  queueEdit(handle, exchange, type, keys, edit);
  exchange.commit();
}

void MAM_DataModel_Verify(const MAM_Handle& handle) {
  const MAM_Activation& active = handle.active();
  Failure found({});
  std::set<uint32_t> used;
  for (const auto& [kind, definition] : active.entityTypes) {
    if (!definition.find(kBREM_ATTRIB_ENTITYTYPE) || !definition.find(kBREM_ATTRIB_ENTITYNAME))
      throw found.causing(handle.failure(kInternal, {"the number or name of an entity type"}));
    const auto report = [&](MAM_Error error, uint32_t id) {
      found = found.causing(
          handle.failure(error, {std::to_string(id), definition.text(kBREM_ATTRIB_ENTITYNAME)}));
    };
    const std::vector<uint32_t> listed = idsIn(definition, kBREM_ATTRIB_ENTITYATTRIBUTES);
    used.insert(listed.begin(), listed.end());
    for (auto id = listed.begin(); id != listed.end(); ++id)
      if (std::find(id + 1, listed.end(), *id) != listed.end()) report(kAttributeListedTwice, *id);
    for (const BRADM_Entity& entity :
         MAM_Entity_Find(handle, definition.integer(kBREM_ATTRIB_ENTITYTYPE), true)) {
      for (const BREM_Attr* value : entity.attributes) {
        used.insert(value->id);
        if (!BRADMCLT_AttrInfo_Get(active.definitions, value->id))
          report(kUndefinedAttribute, value->id);
        if (!has(listed, value->id)) report(kForeignAttribute, value->id);
      }
    }
  }
  for (const BRADMCLT_AttrInfo& info : active.definitions)
    if (!used.contains(info.id))
      found = found.causing(handle.failure(kUnusedDefinition, {std::to_string(info.id)}));
  if (!found.records.empty()) throw found;
}

}  // namespace admin
