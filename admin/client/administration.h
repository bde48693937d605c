// An administration handle says where a configuration lives: in a file that this process loads and
// changes itself, at a manager behind a connection, or in lists of entities in memory, which an
// editor uses as its working copy. This file has the handle and the requests that read and change
// the configuration. In a file and at a manager, a list takes effect whole or not at all.
//
//   BRADMCLT_Admin admin;
//   BRADMCLT_Admin_OpenConfigFile(admin, path);
//   BRADMCLT_AdminList list;
//   BRADMCLT_Admin_Entity_Delete(admin, &list, kBREM_ENTITY_DATASOURCE, keys);
//   BRADMCLT_Admin_Save(admin, &list);
//   if (BRADMCLT_Admin_Execute(admin, list) != BRADMCLT_Result::Success)
//     show(BRADMCLT_Admin_GetErrors(admin));
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "admin/client/request_list.h"
#include "svclayer/config/data_model.h"

namespace admin {

using svclayer::AttributeList;
using svclayer::protocol::AdminVerb;
using Entities = std::vector<BRADM_Entity>;
using EntityStore = std::map<int32_t, Entities>;  // by entity type

inline constexpr int32_t kAdministrationProtocol = 8;

struct ServiceNames {
  std::string name;
  std::string host = {};  // may be left out

  AttributeList keys() const;
};

// Closed until it is opened or created, which first closes what it had. A closed handle answers
// InvalidHandle, and one of the wrong kind for a request InvalidArgument.
struct BRADMCLT_Admin {
  enum class Kind { kClosed = -1, kLocal, kRemote, kInternal };
  struct ModelDeleter {
    void operator()(BREMDM_Handle* model) const { BREMDM_Destroy(model, nullptr); }
  };

  Kind kind = Kind::kClosed;
  std::unique_ptr<BREMDM_Handle, ModelDeleter> model;  // of a local handle
  Connection connection = 0;                           // of a remote one, which doesn't own it
  EntityStore store;                                   // of an internal one
  ErrorRecords reasons;                                // see BRADMCLT_Admin_GetErrors

  // Success if the handle is of that kind.
  BRADMCLT_Result expect(Kind wanted) const;
};

using BRADMCLT_AdminList = RequestList<odbc::middleware::CCAdminRecord>;

// ---- Handles ----

// Both check the version of the data model. After a failure the handle is closed, but has errors.
BRADMCLT_Result BRADMCLT_Admin_OpenConfigFile(BRADMCLT_Admin& admin, const std::string& path);
BRADMCLT_Result BRADMCLT_Admin_CreateRemote(BRADMCLT_Admin& admin, Connection connection);
void BRADMCLT_Admin_CreateInternal(BRADMCLT_Admin& admin);
// Unsaved changes of a file are dropped. A connection stays open.
void BRADMCLT_Admin_Destroy(BRADMCLT_Admin& admin);

BRADMCLT_Result BRADMCLT_Admin_GetVersion(BRADMCLT_Admin& admin, int32_t& version);
BRADMCLT_Result BRADMCLT_Admin_CheckVersion(BRADMCLT_Admin& admin);
// What is known of the handle's last failure besides its code: the model's own records, or the
// diagnostics of the connection. Ask before the next request.
ErrorRecords BRADMCLT_Admin_GetErrors(const BRADMCLT_Admin& admin);

// An internal handle serves a type only once it has a list for it. A list stays at its address as
// long as the handle is open, so it can receive the answer of another handle.
BRADMCLT_Result BRADMCLT_Admin_Internal_SetList(BRADMCLT_Admin& admin, int32_t type,
                                                Entities entities = {});
// Failed, and null, when the type has none.
BRADMCLT_Result BRADMCLT_Admin_Internal_GetList(BRADMCLT_Admin& admin, int32_t type,
                                                Entities*& entities);

// ---- Requests. Answers are appended to what the caller's lists hold. ----

BRADMCLT_Result BRADMCLT_Admin_Execute(BRADMCLT_Admin& admin, BRADMCLT_AdminList& list);

// Any sub-verb, with a place for either kind of answer.
BRADMCLT_Result BRADMCLT_Admin_DoSubVerb(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                         AdminVerb subVerb, int32_t type, AttributeList keys,
                                         AttributeList values, Entities* entities = nullptr,
                                         AttributeList* attributes = nullptr);

// The entities of a type, with all their attributes or only with their keys.
BRADMCLT_Result BRADMCLT_Admin_FindEntities(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                            int32_t type, Entities& result, bool allAttributes);
BRADMCLT_Result BRADMCLT_Admin_FindMatching(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                            int32_t type, const AttributeList& filter,
                                            Entities& result, bool allAttributes);
BRADMCLT_Result BRADMCLT_Admin_Entity_FindKeyValues(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                                    int32_t type, const AttributeList& keys,
                                                    AttributeList& result);
// The attributes of a service that `wanted` names as values of attribute 1, or all of them. Without
// `service` it is the one at the other end of the connection; that request needs a list.
BRADMCLT_Result BRADMCLT_Admin_GetServicePort(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                              const ServiceNames* service,
                                              const AttributeList& wanted, AttributeList& result);
BRADMCLT_Result BRADMCLT_Admin_GetServicePortDefault(BRADMCLT_Admin& admin,
                                                     BRADMCLT_AdminList* list,
                                                     const ServiceNames* service,
                                                     AttributeList& result);
// For the sub-verbs from GetOsType on.
BRADMCLT_Result BRADMCLT_Admin_GetOSInfo(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                         AdminVerb subVerb, const AttributeList& values,
                                         AttributeList& result);

BRADMCLT_Result BRADMCLT_Admin_Entity_Add(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                          int32_t type, const AttributeList& attributes);
BRADMCLT_Result BRADMCLT_Admin_Entity_Delete(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                             int32_t type, const AttributeList& keys);
BRADMCLT_Result BRADMCLT_Admin_Entity_DeleteAll(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                                int32_t type, const AttributeList& filter);
// An index counts the entity's values of that attribute from 0.
BRADMCLT_Result BRADMCLT_Admin_Entity_AddKeyValues(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                                   int32_t type, const AttributeList& keys,
                                                   const BREM_Attr* value);
BRADMCLT_Result BRADMCLT_Admin_Entity_DeleteKeyValues(BRADMCLT_Admin& admin,
                                                      BRADMCLT_AdminList* list, int32_t type,
                                                      const AttributeList& keys,
                                                      uint32_t attributeId, int32_t index);
BRADMCLT_Result BRADMCLT_Admin_Entity_ReplaceKeyValues(BRADMCLT_Admin& admin,
                                                       BRADMCLT_AdminList* list, int32_t type,
                                                       const AttributeList& keys,
                                                       const BREM_Attr* value, int32_t index);
// `keys` name the template; `values` hold the new service's name and what else overrides.
BRADMCLT_Result BRADMCLT_Admin_SrvcTemplate_CreateService(BRADMCLT_Admin& admin,
                                                          BRADMCLT_AdminList* list,
                                                          const AttributeList& keys,
                                                          const AttributeList& values);
BRADMCLT_Result BRADMCLT_Admin_Save(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list);
// Register a service, so that it starts with the agent, and undo that.
BRADMCLT_Result BRADMCLT_Admin_OSService_Create(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                                const AttributeList& keys);
BRADMCLT_Result BRADMCLT_Admin_OSService_Delete(BRADMCLT_Admin& admin, BRADMCLT_AdminList* list,
                                                const AttributeList& keys);

// ---- Looking at answers ----

// The first entity that matches, or null.
const BRADM_Entity* findEntity(const Entities& entities, const AttributeList& wanted);
// All values of one attribute, in order. They live until the list changes.
std::vector<const BREM_Attr*> valuesOf(const AttributeList& attributes, uint32_t id);
// Whether a service, or a template, is that of the agent.
bool isAgent(const AttributeList& service);
// One more than the highest profile number, or 0.
int32_t BRADMCLT_Entity_NextNumber(const Entities& profiles);

}  // namespace admin
