// The library's state is written once, before there is any handle.
#include "admin/management/handle.h"

#include <cstring>

#include "admin/management/running_services.h"

namespace admin {

namespace middleware = odbc::middleware;

namespace {

std::optional<MAM_Library> library;

// For what goes wrong before there is a handle with its texts.
Failure builtInFailure(MAM_Error error) {
  const char* text = error == MAM_Error::kNoMemory
                         ? "Memory allocation failure."
                         : "Lumenforge MAM library has not been initialized.";
  return Failure({{kManagementModule, static_cast<int32_t>(error), text}});
}

}  // namespace

Failure Failure::causing(const Failure& effect) const {
  Failure both = *this;
  both.records.insert(both.records.end(), effect.records.begin(), effect.records.end());
  return both;
}

void wipe(std::string& secret) {
  secret.resize(secret.capacity());
  explicit_bzero(secret.data(), secret.size());
  secret.clear();
}

MAM_Link::~MAM_Link() {
  if (connection) middleware::CQDisconnect(connection);
}

MAM_Activation& MAM_Handle::active() const {
  if (!activation) throw failure(MAM_Error::kNotActive);
  return *activation;
}

Failure MAM_Handle::failure(MAM_Error error, std::initializer_list<std::string> inserts) const {
  const auto number = static_cast<int32_t>(error);
  return Failure({{kManagementModule, number, messages.text(kManagementModule, number, inserts)}});
}

void MAM_Handle::check(BRADMCLT_Result result, const BRADMCLT_Admin& source) const {
  if (result != BRADMCLT_Result::Success)
    throw MAM_ForwardAdminErrors(result, BRADMCLT_Admin_GetErrors(source));
}

Failure MAM_ForwardAdminErrors(BRADMCLT_Result result, ErrorRecords reasons) {
  using enum BRADMCLT_Result;
  const ErrorRecord own{svclayer::kServerAdministratorModule, static_cast<int32_t>(result)};
  const bool addsNothing =
      !reasons.empty() &&
      (result == RequestFailed || result == ManagementFailed || result == MonitorFailed ||
       result == EventLogFailed ||
       (reasons.back().module == own.module && reasons.back().number == own.number));
  if (!addsNothing) reasons.push_back(own);
  return Failure(std::move(reasons));
}

void MAM_Initialize(const MAM_Library& given) {
  if (!succeeded(middleware::CQInit({given.messageLibrary, given.folder, given.settingsFile})))
    throw Failure({{.module = kManagementModule,
                    .number = static_cast<int32_t>(MAM_Error::kCannotUseSettings),
                    .parameter = given.settingsFile}});
  library = given;
}

const MAM_Library& initialisedLibrary() {
  if (!library) throw builtInFailure(MAM_Error::kNotInitialised);
  return *library;
}

bool MAM_IsInitialised() { return library.has_value(); }

void MAM_Terminate() {
  initialisedLibrary();
  middleware::CQTerm();
}

MAM_Handle MAM_Handle_Create() {
  MAM_Handle handle;
  if (!handle.messages.load(initialisedLibrary().messageLibrary, nullptr))
    throw builtInFailure(MAM_Error::kNoMemory);
  return handle;
}

void MAM_SetAutoSave(MAM_Handle& handle, bool on) {
  if (on && handle.activation && handle.activation->isModified) MAM_Save(handle);
  handle.autoSave = on;
}

MAM_Mode MAM_GetMode(const MAM_Handle& handle) {
  return handle.activation ? handle.activation->mode : MAM_Mode::kNone;
}

bool MAM_HasKosGlobal(const MAM_Handle& handle) {
  return handle.activation && handle.activation->hasKosGlobal;
}

void MAM_Close(MAM_Handle& handle) {
  handle.active();
  handle.activation.reset();
}

// Others may have started what has been deleted here.
void MAM_Save(MAM_Handle& handle) {
  MAM_Activation& active = handle.active();
  for (const ServiceNames& service : active.deletedServices) requireNoProcess(handle, service);
  ask(handle, handle.admin(), BRADMCLT_Admin_Save);
  active.isModified = false;
  active.deletedServices.clear();
}

}  // namespace admin
