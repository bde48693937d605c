// The two roads of a management list: the verb Management, and the services' files on this machine.
#include "admin/client/service_control.h"

#include <ctime>

#include "svclayer/events/management.h"

namespace admin {

using ManagementRecord = odbc::middleware::CCManagementRecord;
using Kind = BRADMCLT_Admin::Kind;
using Result = BRADMCLT_Result;

namespace {

bool isQuestion(const ManagementRecord& record) {
  const ManagementVerb subVerb{record.action};
  return subVerb == ManagementVerb::Ping || subVerb == ManagementVerb::IsServiceActive;
}

bool saysNo(const ManagementRecord& record) {
  return isQuestion(record) && Result{record.resultCode} == Result::Failed;
}

int BRADMCLT_ManagSubVerb_DoLocal(const BREMDM_Handle* model, ManagementRecord& record,
                                  ERRLIB_ErrorStack* errors) {
  const char* service = record.serviceName.c_str();
  record.isSuccess = true;
  switch (ManagementVerb{record.action}) {
    case ManagementVerb::Agent: return BRADM_Management_Agent(model, &record.event, errors);
    case ManagementVerb::Service:
      return BRADM_Management_Service(model, service, &record.event, errors);
    case ManagementVerb::Ping:
      return BRADM_Management_ServicePing(model, service, &record.isSuccess, errors);
    case ManagementVerb::IsServiceActive:
      return BRADM_Management_IsServiceActive(model, service, &record.isSuccess, errors);
  }
  return svclayer::pushError(errors, svclayer::kServerAdministratorModule,
                             static_cast<uint32_t>(Result::InvalidArgument));
}

Result carryOutLocally(BRADMCLT_Admin& admin, std::span<ManagementRecord> records) {
  // What runs has been started on the file, without the changes that are yet to be saved.
  BRADMCLT_Admin file;
  const bool isChanged = admin.model->hasUnsavedChanges;
  if (isChanged && BRADMCLT_Admin_OpenConfigFile(file, admin.model->path) != Result::Success) {
    admin.reasons = file.reasons;
    return Result::ManagementFailed;
  }
  const BREMDM_Handle* model = (isChanged ? file : admin).model.get();
  const auto errors = svclayer::makeErrorStack();
  for (ManagementRecord& record : records) {
    if (BRADMCLT_ManagSubVerb_DoLocal(model, record, errors.get()) != 0) {
      const Result result = noteLocalFailure(errors.get(), admin.reasons);
      record.resultCode = static_cast<int32_t>(result);
      return result;
    }
    record.resultCode = static_cast<int32_t>(record.isSuccess ? Result::Success : Result::Failed);
  }
  return Result::Success;
}

Result request(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list, ManagementVerb subVerb,
               const ServiceNames& service, int32_t event, const AttributeList& attributes,
               bool* answer = nullptr) {
  const auto now = static_cast<int32_t>(std::time(nullptr));
  ManagementRecord record{static_cast<int32_t>(subVerb), service.name, service.host,
                          BREV_Event{event, "BRADM_API", now, attributes}};
  return queueOrRun(admin, list, BRADMCLT_Manag_Execute, std::move(record),
                    [answer](ManagementRecord& answered) {
                      if (answer) *answer = answered.isSuccess;
                    });
}

}  // namespace

Result BRADMCLT_Manag_Execute(BRADMCLT_Admin& admin, BRADMCLT_ManagList& list) {
  if (admin.kind != Kind::kRemote && admin.kind != Kind::kLocal) return admin.expect(Kind::kLocal);
  admin.reasons.clear();
  return list.run([&](std::span<ManagementRecord> records) {
    if (admin.kind == Kind::kLocal) return carryOutLocally(admin, records);
    const auto verb = [&] { return CQManagement(admin.connection, records, nullptr); };
    return sendRecords(records, Result::ManagementFailed, verb, saysNo);
  });
}

Result BRADMCLT_Manag_ServicePing(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                  const ServiceNames& service, bool& answer) {
  return request(admin, list, ManagementVerb::Ping, service, kBREV_PING, {}, &answer);
}

Result BRADMCLT_Manag_IsServiceActive(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                      const ServiceNames& service, bool& answer) {
  return request(admin, list, ManagementVerb::IsServiceActive, service, kBREV_PING, {}, &answer);
}

Result BRADMCLT_Manag_ServiceStart(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                   const ServiceNames& service) {
  return request(admin, list, ManagementVerb::Service, {}, kBREV_START_SERVICE, service.keys());
}

Result BRADMCLT_Manag_ServiceStop(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                  const ServiceNames& service) {
  return BRADMCLT_Manag_SendEvent(admin, list, service, kBREV_STOP_SERVICE);
}

Result BRADMCLT_Manag_SessionStop(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                  const ServiceNames& service, int32_t session) {
  return BRADMCLT_Manag_SessionEvent(admin, list, service, session, kBREV_STOP_SESSION);
}

Result BRADMCLT_Manag_SendEvent(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                const ServiceNames& service, int32_t event,
                                const AttributeList& attributes) {
  if (event == kBREV_START_SERVICE) return BRADMCLT_Manag_ServiceStart(admin, list, service);
  return request(admin, list, ManagementVerb::Service, service, event, attributes);
}

Result BRADMCLT_Manag_SessionEvent(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                   const ServiceNames& service, int32_t session, int32_t event,
                                   const AttributeList& attributes) {
  AttributeList all;
  all.add(kBREM_EVATTRIB_SESSIONID, session);
  for (const BREM_Attr* attribute : attributes) all.add(attribute);
  return BRADMCLT_Manag_SendEvent(admin, list, service, event, all);
}

}  // namespace admin
