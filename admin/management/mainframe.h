// The three kinds of entity that only a mainframe's configuration has: its one set of global
// settings, its RDX interfaces and its user ID maps. The name of a map is in upper case, however it
// is given. An interface or a map that something refers to cannot be deleted.
#pragma once

#include "admin/management/entities.h"

namespace admin {

AttributeList MAM_KosGlobal_GetAttributes(const MAM_Handle& handle);
void MAM_KosGlobal_EditValue(MAM_Handle& handle, const ValueEdit& edit);

Entities MAM_RdxInterface_List(const MAM_Handle& handle);
AttributeList MAM_RdxInterface_GetAttributes(const MAM_Handle& handle, const std::string& name);
// Its subsystem gets the same name, and it always has one.
void MAM_RdxInterface_Create(MAM_Handle& handle, const std::string& name);
void MAM_RdxInterface_Delete(MAM_Handle& handle, const std::string& name);
void MAM_RdxInterface_EditValue(MAM_Handle& handle, const std::string& name, const ValueEdit& edit);

Entities MAM_UserIdMap_List(const MAM_Handle& handle);
AttributeList MAM_UserIdMap_GetAttributes(const MAM_Handle& handle, const std::string& name);
// A new map denies access.
void MAM_UserIdMap_Create(MAM_Handle& handle, const std::string& name);
void MAM_UserIdMap_Delete(MAM_Handle& handle, const std::string& name);
void MAM_UserIdMap_EditValue(MAM_Handle& handle, const std::string& name, const ValueEdit& edit);

}  // namespace admin
