// Administration requests on a model. One executor serves both a tool that works on the file itself
// and the verb Admin of a manager, so a list of requests means the same on either road.
//
// All functions return 0, or 1 after recording why; a failed one leaves the model, the file and the
// registrations as they were. Lists that are null count as empty.
#pragma once

#include <span>

#include "svclayer/config/data_model.h"

// One request and its answer.
struct BRADM_AdminRecord {
  svclayer::protocol::AdminVerb subVerb;
  int32_t entityType = 0;
  svclayer::AttributeList keys = {};
  svclayer::AttributeList values = {};

  int32_t resultCode = 0;
  svclayer::EntityListPointer entities = svclayer::makeEntityList();
  svclayer::AttributeList attributes = {};
};

// The connection on which a list has arrived.
struct BRADM_Caller {
  std::string service;
  std::string dataSource;
  // Answers FindAttributesOfThisConnection, which depends on who asks. May throw AdminError.
  virtual void describeConnection(BRADM_AdminRecord& record) const = 0;

 protected:
  ~BRADM_Caller() = default;
};

// Runs the records in order, and then their registrations and their save. The first that fails ends
// the list: it alone gets a result code, and the whole list is without effect. `caller` is null
// offline, where the sub-verbs about versions and connections aren't served.
SVCLAYER_API int BRADM_Admin_Execute(BREMDM_Handle* model, std::span<BRADM_AdminRecord> records,
                                     const BRADM_Caller* caller, ERRLIB_ErrorStack* errors);

// The routines below are lists of one record.

// Attribute 0 of `values` is the entity's type.
SVCLAYER_API int BRADM_Admin_Entity_Add(BREMDM_Handle* model, const BREM_AttrList* values,
                                        ERRLIB_ErrorStack* errors);
SVCLAYER_API int BRADM_Admin_Entity_Delete(BREMDM_Handle* model, int32_t type,
                                           const BREM_AttrList* keys, ERRLIB_ErrorStack* errors);
SVCLAYER_API int BRADM_Admin_Entity_DeleteAll(BREMDM_Handle* model, int32_t type,
                                              const BREM_AttrList* filter,
                                              ERRLIB_ErrorStack* errors);
SVCLAYER_API int BRADM_Admin_Entity_AddKeyValues(BREMDM_Handle* model, int32_t type,
                                                 const BREM_AttrList* keys,
                                                 const BREM_AttrList* values,
                                                 ERRLIB_ErrorStack* errors);
// `values` holds {identifier = index of the value}; for a replacement each is followed by the new
// attribute.
SVCLAYER_API int BRADM_Admin_Entity_DeleteKeyValues(BREMDM_Handle* model, int32_t type,
                                                    const BREM_AttrList* keys,
                                                    const BREM_AttrList* values,
                                                    ERRLIB_ErrorStack* errors);
SVCLAYER_API int BRADM_Admin_Entity_ReplaceKeyValues(BREMDM_Handle* model, int32_t type,
                                                     const BREM_AttrList* keys,
                                                     const BREM_AttrList* values,
                                                     ERRLIB_ErrorStack* errors);
// Appends the wanted values, or all when none is wanted, to `*result`.
SVCLAYER_API int BRADM_Admin_Entity_FindKeyValues(BREMDM_Handle* model, int32_t type,
                                                  const BREM_AttrList* keys,
                                                  const BREM_AttrList* wanted,
                                                  BREM_AttrList** result,
                                                  ERRLIB_ErrorStack* errors);
SVCLAYER_API int BRADM_Admin_SrvcTemplate_CreateService(BREMDM_Handle* model,
                                                        const BREM_AttrList* keys,
                                                        const BREM_AttrList* values,
                                                        ERRLIB_ErrorStack* errors);
// With a null `path`, or the model's own, fails if someone else has changed the file. Any other
// path is simply written, and the model stays with its own file.
SVCLAYER_API int BRADM_Admin_Save(BREMDM_Handle* model, const char* path,
                                  ERRLIB_ErrorStack* errors);
// A starting agent starts the services that are registered. Both may be repeated.
SVCLAYER_API int BRADM_Admin_OSService_Create(BREMDM_Handle* model, const BREM_AttrList* keys,
                                              ERRLIB_ErrorStack* errors);
SVCLAYER_API int BRADM_Admin_OSService_Delete(BREMDM_Handle* model, const BREM_AttrList* keys,
                                              ERRLIB_ErrorStack* errors);
// Appends the answer of a sub-verb from GetOsType on to `*result`.
SVCLAYER_API int BRADM_Admin_GetOSInfoAttrs(svclayer::protocol::AdminVerb subVerb,
                                            const BREM_AttrList* values, BREM_AttrList** result,
                                            ERRLIB_ErrorStack* errors);
// Whether attribute 10000 of `values` is a version of the model that this protocol can carry.
SVCLAYER_API int BRADM_Admin_CheckVersion(int32_t protocolVersion, const BREM_AttrList* values,
                                          ERRLIB_ErrorStack* errors);

namespace svclayer {

// For libsvclayer.so itself: BRADM_Admin_Execute that throws AdminError.
void executeAdminList(BREMDM_Handle* model, std::span<BRADM_AdminRecord> records,
                      const BRADM_Caller* caller);
// The identifiers that a list asks for. Some clients send them as values of attribute 1, others
// send attributes that have them.
std::vector<uint32_t> wantedAttributes(const AttributeList& list);

}  // namespace svclayer
