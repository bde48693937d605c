// What can be done to an entity of any type: listing, reading, deleting, and changing one value.
#pragma once

#include "admin/management/handle.h"

namespace admin {

// ---- Entity types ----

// By name, in any case, or by number.
std::optional<int32_t> MAM_EntityType_GetNumber(const MAM_Handle& handle, const std::string& name);
std::string MAM_EntityType_GetName(const MAM_Handle& handle, int32_t type);
std::vector<uint32_t> MAM_EntityType_GetAttributes(const MAM_Handle& handle, int32_t type);
std::vector<uint32_t> MAM_EntityType_GetKeyAttributes(const MAM_Handle& handle, int32_t type);
// The values that have one of the identifiers, in the order of those.
AttributeList MAM_Entity_CollectKeys(const AttributeList& values, std::span<const uint32_t> ids);

// ---- Entities ----

// With all their attributes, or only with their keys.
Entities MAM_Entity_Find(const MAM_Handle& handle, int32_t type, bool allAttributes,
                         const AttributeList& filter = {});
bool MAM_Entity_Exists(const MAM_Handle& handle, int32_t type, const AttributeList& keys);
// Throws `error`, which names the type and the first key, unless the entity exists.
void requireEntity(const MAM_Handle& handle, int32_t type, const AttributeList& keys,
                   MAM_Error error = MAM_Error::kNoEntityToChange);
// The same if it does.
void requireNoEntity(const MAM_Handle& handle, int32_t type, const AttributeList& keys);
AttributeList MAM_Entity_GetValues(const MAM_Handle& handle, int32_t type,
                                   const AttributeList& keys);
void MAM_Entity_Delete(MAM_Handle& handle, int32_t type, const AttributeList& keys);

// ---- Values ----

struct ValueEdit {
  enum Kind { kAdd, kDelete, kReplace };
  Kind kind;
  uint32_t attribute;
  std::string text = {};  // the new value
  int32_t index = 0;      // of the old one, among those of the attribute
};

// Checks the edit against the definitions and the entity's values, and queues it.
void queueEdit(const MAM_Handle& handle, Exchange& exchange, int32_t type,
               const AttributeList& keys, const ValueEdit& edit);
void MAM_Entity_EditValue(MAM_Handle& handle, int32_t type, const AttributeList& keys,
                          const ValueEdit& edit);

// Throws with one record for each way in which the configuration contradicts its own definitions.
void MAM_DataModel_Verify(const MAM_Handle& handle);

}  // namespace admin
