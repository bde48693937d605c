// Services, the templates that they are made from, and their data sources, as they are configured.
// running_services.h has what concerns their processes.
#pragma once

#include "admin/management/entities.h"

namespace admin {

// ---- Services ----

Entities MAM_Service_List(const MAM_Handle& handle);
// Every operation on a service begins with this, and so fails if there is none of that name.
AttributeList MAM_Service_GetAttributes(const MAM_Handle& handle, const ServiceNames& service);

// Unless it is the agent, the service gets the data source "Default". At a manager, while auto-save
// is on, creating also registers it and deleting unregisters it.
void MAM_Service_Create(MAM_Handle& handle, const ServiceNames& service,
                        const std::string& templateName, const std::string& port);
// With its data sources and its own profiles; other profiles no longer name it.
void MAM_Service_Delete(MAM_Handle& handle, const ServiceNames& service);
// A registered service starts with the agent.
void MAM_Service_Register(MAM_Handle& handle, const ServiceNames& service);
void MAM_Service_Unregister(MAM_Handle& handle, const ServiceNames& service);
void MAM_Service_EditValue(MAM_Handle& handle, const ServiceNames& service, const ValueEdit& edit);

// The mask that the service starts with. Files leave the default out.
int32_t logLevelOf(const AttributeList& service);
int32_t MAM_Service_GetLogLevel(const MAM_Handle& handle, const ServiceNames& service);
void MAM_Service_SetLogLevel(MAM_Handle& handle, const ServiceNames& service, int32_t level);

// By which this machine reaches a service of its own, and which its certificate names: the host of
// its ServiceConnectInfo, or the machine's own name if that has none or stands for all addresses.
std::string hostOfOwnService(const AttributeList& service);

// What its administrator should know about the methods by which users get in; mostly nothing.
std::string warningAboutMethods(const AttributeList& service);

// Whether the name can be part of a file's name and of a filter. For a new service there are more
// rules: svclayer/config/service_names.h.
bool isSafeServiceName(std::string_view name);
// Throws unless it is safe.
void requireSafeServiceName(const MAM_Handle& handle, const std::string& name);
// Throws if the configuration is that of a mainframe, whose services are managed there.
void requireOwnServices(const MAM_Handle& handle);

// ---- Templates ----

Entities MAM_ServiceTemplate_List(const MAM_Handle& handle);
AttributeList MAM_ServiceTemplate_GetAttributes(const MAM_Handle& handle, const std::string& name);
void MAM_ServiceTemplate_Delete(MAM_Handle& handle, const std::string& name);
void MAM_ServiceTemplate_EditValue(MAM_Handle& handle, const std::string& name,
                                   const ValueEdit& edit);
// From one file into another, which is saved. If either is the active configuration, that is read
// or changed; else the handle needs none.
void MAM_ServiceTemplate_Copy(MAM_Handle& handle, const std::string& sourceFile,
                              const std::string& targetFile, const std::string& name);

// ---- Data sources ----

// Of one service, or of all.
Entities MAM_DataSource_List(const MAM_Handle& handle, const ServiceNames* service = nullptr);
AttributeList MAM_DataSource_GetAttributes(const MAM_Handle& handle, const ServiceNames& service,
                                           const std::string& name);
// A copy of another data source of the service; if none is named, of "Default".
void MAM_DataSource_Create(MAM_Handle& handle, const ServiceNames& service, const std::string& name,
                           const std::string& original = {});
void MAM_DataSource_Delete(MAM_Handle& handle, const ServiceNames& service,
                           const std::string& name);
void MAM_DataSource_EditValue(MAM_Handle& handle, const ServiceNames& service,
                              const std::string& name, const ValueEdit& edit);

}  // namespace admin
