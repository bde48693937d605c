// A service refers to an interface or a map by the same attribute that is the key there.
#include "admin/management/mainframe.h"

#include "admin/management/attributes.h"
#include "platform/text.h"

namespace admin {
namespace {

using enum MAM_Error;

AttributeList keysOfGlobal(const MAM_Handle& handle) {
  const BREM_Attr* id =
      *MAM_Attribute_GetInfo(handle, kBREM_ATTRIB_KOS_GLOBALID).validationValues.begin();
  if (!id) throw handle.failure(kInternal, {"the name of the global settings"});
  return AttributeList().add(kBREM_ATTRIB_KOS_GLOBALID, BREM_Attr_GetString(id));
}

AttributeList keysOfInterface(const std::string& name) {
  return AttributeList().add(kBREM_ATTRIB_KOS_SERVICERDXINTERFACEID, name);
}

AttributeList keysOfMap(const std::string& name) {
  return AttributeList().add(kBREM_ATTRIB_KOS_SERVICEUIDMAP, platform::toUpper(name));
}

AttributeList read(const MAM_Handle& handle, int32_t type, const AttributeList& keys) {
  requireEntity(handle, type, keys, kNoEntityToRead);
  return MAM_Entity_GetValues(handle, type, keys);
}

void create(MAM_Handle& handle, int32_t type, AttributeList keys, const AttributeList& first) {
  requireNoEntity(handle, type, keys);
  Exchange(handle).add(BRADMCLT_Admin_Entity_Add, type, keys.add(*first.begin())).commit();
}

void change(MAM_Handle& handle, int32_t type, const AttributeList& keys, const ValueEdit& edit) {
  requireEntity(handle, type, keys);
  MAM_Entity_EditValue(handle, type, keys, edit);
}

void requireNoServiceUses(const MAM_Handle& handle, int32_t type, const AttributeList& keys) {
  for (const BRADM_Entity& user : MAM_Entity_Find(handle, kBREM_ENTITY_SERVICE, false, keys))
    throw handle.failure(kUsedByService,
                         {MAM_EntityType_GetName(handle, type), BREM_Attr_GetString(*keys.begin()),
                          user.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME)});
}

}  // namespace

AttributeList MAM_KosGlobal_GetAttributes(const MAM_Handle& handle) {
  return read(handle, kBREM_ENTITY_KOSGLOBAL, keysOfGlobal(handle));
}

void MAM_KosGlobal_EditValue(MAM_Handle& handle, const ValueEdit& edit) {
  change(handle, kBREM_ENTITY_KOSGLOBAL, keysOfGlobal(handle), edit);
}

Entities MAM_RdxInterface_List(const MAM_Handle& handle) {
  return MAM_Entity_Find(handle, kBREM_ENTITY_RDXINTERFACE, false);
}

AttributeList MAM_RdxInterface_GetAttributes(const MAM_Handle& handle, const std::string& name) {
  return read(handle, kBREM_ENTITY_RDXINTERFACE, keysOfInterface(name));
}

void MAM_RdxInterface_Create(MAM_Handle& handle, const std::string& name) {
  AttributeList keys = MAM_Attribute_Build(handle, kBREM_ATTRIB_KOS_SERVICERDXINTERFACEID, name);
  create(handle, kBREM_ENTITY_RDXINTERFACE, std::move(keys),
         MAM_Attribute_Build(handle, kBREM_ATTRIB_KOS_DBSUBSYSTEMNAME, name));
}

void MAM_RdxInterface_Delete(MAM_Handle& handle, const std::string& name) {
  const AttributeList keys = keysOfInterface(name);
  requireEntity(handle, kBREM_ENTITY_RDXINTERFACE, keys);
  requireNoServiceUses(handle, kBREM_ENTITY_RDXINTERFACE, keys);
  MAM_Entity_Delete(handle, kBREM_ENTITY_RDXINTERFACE, keys);
}

void MAM_RdxInterface_EditValue(MAM_Handle& handle, const std::string& name,
                                const ValueEdit& edit) {
  if (edit.kind == edit.kDelete && edit.attribute == kBREM_ATTRIB_KOS_DBSUBSYSTEMNAME)
    throw handle.failure(kSubsystemRequired, {MAM_Attribute_GetName(handle, edit.attribute)});
  change(handle, kBREM_ENTITY_RDXINTERFACE, keysOfInterface(name), edit);
}

Entities MAM_UserIdMap_List(const MAM_Handle& handle) {
  return MAM_Entity_Find(handle, kBREM_ENTITY_UIDMAP, false);
}

AttributeList MAM_UserIdMap_GetAttributes(const MAM_Handle& handle, const std::string& name) {
  return read(handle, kBREM_ENTITY_UIDMAP, keysOfMap(name));
}

void MAM_UserIdMap_Create(MAM_Handle& handle, const std::string& name) {
  create(handle, kBREM_ENTITY_UIDMAP,
         MAM_Attribute_Build(handle, kBREM_ATTRIB_KOS_SERVICEUIDMAP, name),
         AttributeList().add(kBREM_ATTRIB_KOS_UIDDEFAULTACCESS, "DENY"));
}

void MAM_UserIdMap_Delete(MAM_Handle& handle, const std::string& name) {
  const AttributeList keys = keysOfMap(name);
  requireEntity(handle, kBREM_ENTITY_UIDMAP, keys, kNoEntityToRead);
  requireNoServiceUses(handle, kBREM_ENTITY_UIDMAP, keys);
  // A data source holds the name as it was typed.
  for (const auto& [type, user] : MAM_Entity_Find(handle, kBREM_ENTITY_DATASOURCE, true))
    if (platform::equalsIgnoreCase(user.text(kBREM_ATTRIB_KOS_DATASOURCEUIDMAP), name))
      throw handle.failure(kUsedByDataSource,
                           {user.text(kBREM_ATTRIB_BREMDATASOURCE_NAME), platform::toUpper(name)});
  MAM_Entity_Delete(handle, kBREM_ENTITY_UIDMAP, keys);
}

void MAM_UserIdMap_EditValue(MAM_Handle& handle, const std::string& name, const ValueEdit& edit) {
  change(handle, kBREM_ENTITY_UIDMAP, keysOfMap(name), edit);
}

}  // namespace admin
