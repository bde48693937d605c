// The service's half of an exchange of tokens.
#include "svclayer/service/authentication.h"

#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/config/attribute_definitions.h"
#include "svclayer/service/wire.h"

namespace svclayer {
namespace {

constexpr char kAnonymousUser[] = "anonymous";
constexpr size_t kMaxUserName = 256;
constexpr size_t kMaxStatusText = 1024;

struct Mechanism {
  std::string name, provider, providerMechanism, locator, initRoutine;
  uint32_t loadType = VGSS_LOAD_LIBRARY;
};

std::vector<Mechanism> standardMechanisms() {
  std::vector<Mechanism> mechanisms = {
      {kAnonymousMechanism, "Anonymous", "", "libauthanon32.so", "CVGSS_Anonymous_Init"},
      {kKerberosMechanism, "SSPI", "Kerberos", "libauthsspi.so", "CVGSS_Sspi_Init"}};
  for (const char* variant : kPasswordMechanisms)
    mechanisms.push_back({variant, "OSLogon", "", "libauthoslogon.so", "CVGSS_OSLogon_Init"});
  for (Mechanism& mechanism : mechanisms)
    mechanism.locator = platform::joinPath(platform::ownLibraryFolder(), mechanism.locator);
  return mechanisms;
}

// A module is looked for from the file's folder, then beside this library, then by the loader.
std::string locate(const Settings& service, const std::string& locator) {
  for (const std::string& path :
       {service.absolutePath(locator), platform::joinPath(platform::ownLibraryFolder(), locator)})
    if (platform::isFile(path)) return path;
  return locator.find('/') == locator.npos ? locator : service.absolutePath(locator);
}

std::vector<Mechanism> mechanismsOf(const Settings& service) {
  std::vector<Mechanism> mechanisms;
  for (const BRADM_Entity* entity : findEntities(service.model(), kBREM_ENTITY_MECHANISM)) {
    const Settings section = service.of(*entity);
    const std::string name = section.text(kBREM_ATTRIB_BREMVGSSMECH_NAME);
    const std::string provider = section.text(kBREM_ATTRIB_BREMVGSSMECH_PROVIDERNAME);
    mechanisms.push_back({name, provider.empty() ? name : provider,
                          section.text(kBREM_ATTRIB_BREMVGSSMECH_PROVIDERMECHANISM),
                          locate(service, platform::sharedLibraryName(
                                              section.text(kBREM_ATTRIB_BREMVGSSMECH_LOCATOR))),
                          section.text(kBREM_ATTRIB_BREMVGSSMECH_INITROUTINE),
                          uint32_t(section.number(kBREM_ATTRIB_BREMVGSSMECH_LOADTYPE))});
  }
  return mechanisms.empty() ? standardMechanisms() : mechanisms;
}

}  // namespace

Mechanisms::Mechanisms(const Settings& service) {
  const std::vector<Mechanism> mechanisms = mechanismsOf(service);
  std::vector<VGSS_MechRow> rows;
  for (const Mechanism& each : mechanisms) {
    // A file cannot name a built-in routine, so any other load type is an unknown one.
    const uint32_t loadType = each.loadType == VGSS_LOAD_LIBRARY ? each.loadType : 0;
    rows.push_back({each.name.c_str(), each.provider.c_str(), each.providerMechanism.c_str(),
                    loadType, nullptr, each.locator.c_str(), each.initRoutine.c_str()});
  }
  if (CNTXT_Init(into(root_), true, nullptr) != kOk) throw std::bad_alloc();
  if (VGSS_MechTable_Create(root_.get(), rows.data(), rows.size(), into(table_), nullptr) != kOk)
    throw std::bad_alloc();
}

void BREMSRVC_HandleAuthMethods(ServiceSettings& settings, Mechanisms& mechanisms,
                                BREMTRACE& trace) {
  settings.authMethods = settings.service.list(kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS);
  std::erase(settings.authMethods, "");
  if (settings.authMethods.empty()) settings.authMethods = {kAnonymousMechanism};
  settings.kerberosPrincipal = settings.service.text(kBREM_ATTRIB_BREMSERVICE_KERBEROSPRINCIPAL);
  if (!settings.allowsMechanism(kKerberosMechanism)) return;

  Owned<VGSS_Context> context;
  Owned<char> completed;
  uint32_t minor = 0;
  uint32_t status = VGSS_Create(mechanisms.table(), kKerberosMechanism, into(context), &minor);
  if (!VGSS_Failed(status))
    status = VGSS_CompletePrincipal(context.get(), settings.kerberosPrincipal.c_str(),
                                    into(completed), &minor);
  if (completed) settings.kerberosPrincipal = completed.get();
  if (VGSS_Failed(status))
    SERVICE_TRACE(trace, kTraceError,
                  "The Kerberos principal could not be completed (status 0x%X, minor status %u)",
                  status, minor);
}

Authentication::Authentication(BREMSRVC& service) : service_(service) { restart(); }

void Authentication::restart() {
  context_.reset();
  isComplete_ = service_.settings()->allowsMechanism(kAnonymousMechanism);
  user_ = isComplete_ ? kAnonymousUser : "";
}

void Authentication::check(uint32_t status, const BREMDIAG& diagnostics) {
  if (!VGSS_Failed(status)) return;
  char16_t reason[kMaxStatusText] = u"";
  VGSS_DisplayStatus(context_.get(), messageCatalogue(), diagnostics.locale.c_str(), status, minor_,
                     reason, sizeof reason);
  BREMERROR_Raise(message::kAuthenticationFailed, platform::toUtf8(reason));
}

void Authentication::begin(const std::string& mechanism, const BREMDIAG& diagnostics) {
  restart();
  if (!service_.settings()->allowsMechanism(mechanism))
    BREMERROR_Raise(message::kMechanismNotAllowed, mechanism);
  const uint32_t status =
      VGSS_Create(service_.mechanisms().table(), mechanism.c_str(), into(context_), &minor_);
  check(status, diagnostics);
}

void Authentication::complete(BREMDIAG& diagnostics) {
  char name[kMaxUserName + 1] = "";
  check(VGSS_InquireContext(context_.get(), name, kMaxUserName, VGSS_USER_NAME, &minor_),
        diagnostics);
  BREM_AttrList* attributes = nullptr;
  VGSS_GetContextAttributes(context_.get(), &attributes, &minor_);
  if (BREM_AttrList_Find(attributes, kBRSEC_ATTRIB_NEWPWD))
    diagnostics.warn(message::kPasswordChanged, name);
  SERVICE_TRACE(service_.trace(), kTraceInfo, "User %s is authenticated", name);
  context_.reset();
  user_ = name;
  isComplete_ = true;
}

void Authentication::step(Reader& request, Writer& reply, BREMDIAG& diagnostics) try {
  const std::string mechanism = platform::toUtf8(request.text());
  request.number();  // the client's own status
  if (!context_) begin(mechanism, diagnostics);

  Owned<void> input;
  uint32_t inputLength = 0, outputLength = 0;
  const uint32_t unwrapped =
      VGSS_UnwrapFromStream(context_.get(), &request.stream, into(input), &inputLength, &minor_);
  request.check();
  check(unwrapped, diagnostics);

  void* output = nullptr;
  const uint32_t status =
      VGSS_AcceptContext(context_.get(), service_.settings()->kerberosPrincipal.c_str(),
                         inputLength, input.get(), &outputLength, &output, &minor_);
  if (input) explicit_bzero(input.get(), inputLength);
  reply.number(status);
  const uint32_t wrapped = VGSS_Failed(status) ? status
                                               : VGSS_WrapToStream(context_.get(), &reply.stream,
                                                                   output, outputLength, &minor_);
  uint32_t unused;
  VGSS_FreeContextData(context_.get(), &unused);
  check(wrapped, diagnostics);
  if (status == VGSS_S_COMPLETE) complete(diagnostics);
} catch (...) {
  restart();
  throw;
}

}  // namespace svclayer
