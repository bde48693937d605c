// The handle holds a new activation while it is being filled, and loses it if that fails.
#include "admin/management/activation.h"

#include <algorithm>
#include <climits>
#include <thread>

#include "admin/client/counter_sets.h"
#include "admin/management/entities.h"
#include "admin/management/profiles.h"
#include "admin/management/running_services.h"
#include "admin/management/services.h"
#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/runtime/character_sets.h"
#include "svclayer/runtime/resource_stores.h"

namespace admin {
namespace {

using namespace odbc::middleware;
using svclayer::kOk;
using enum MAM_Error;

constexpr size_t kLongestCredential = 255;
// The system completes a connection also for a manager that is frozen.
constexpr int32_t kSecondsToConnect = 30;
// It slows down whoever guesses passwords with a script.
constexpr std::chrono::seconds kPauseAfterFailedLogon{3};

struct Endpoint {
  std::string host;
  std::string port;
  bool isSecure;
};

// ---- The configuration of this machine ----

// A relative path counts from the folder of the settings.
std::string MAM_DataModelPath_Read(const MAM_Handle& handle) {
  const std::string& file = initialisedLibrary().settingsFile;
  svclayer::Owned<RSC_Handle> settings;
  char path[PATH_MAX] = {};
  if (RSC_INI_AllocHandle(svclayer::into(settings), file.c_str(), "", nullptr) != kOk)
    settings.reset();
  if (!settings || RSC_Handle_Open(settings.get(), RSC_MODE_READ, nullptr) != kOk ||
      RSC_Key_GetValue(settings.get(), "BREMDM", "BREMDM", RSC_TYPE_STRING, path, sizeof path,
                       nullptr, nullptr) != kOk ||
      !*path)
    throw handle.failure(kCannotReadSettings, {file});
  return platform::joinPath(platform::folderOf(file), path);
}

// Its owner; root if the settings name none.
uid_t serviceAccount(const MAM_Handle& handle) try {
  return platform::FileStatus::of(MAM_DataModelPath_Read(handle)).st_uid;
} catch (const Failure&) {
  return 0;
}

// ---- Connecting ----

void require(Connection connection, Status status) {
  if (!succeeded(status)) throw Failure(errorsOfConnection(connection));
}

void openSession(const MAM_Handle& handle, Connection connection, const Endpoint& endpoint) {
  char characterSet[41] = {};
  BREMNLS_GetOemCharsetName(characterSet, sizeof characterSet, nullptr);
  std::vector options{CCProvideItem::ofInteger(kCVP_PID_CLIENTVERSION, 1),
                      CCProvideItem::ofInteger(kCVP_PID_CLIENTTYPE, kAdministrationClientType),
                      CCProvideItem::ofInteger(kCVP_PID_SDKSIGNATURE, 1),
                      CCProvideItem::ofInteger(kCVP_PID_SERVICEACCOUNT, serviceAccount(handle)),
                      CCProvideItem::ofInteger(kCVP_PID_SESSIONCONNECTTIMEOUT, kSecondsToConnect),
                      CCProvideItem::ofText(kCVP_PID_HOST, endpoint.host),
                      CCProvideItem::ofText(kCVP_PID_PORT, endpoint.port),
                      CCProvideItem::ofText(kCVP_PID_CLIENTCODEPAGE, characterSet)};
  if (endpoint.isSecure) options.push_back(CCProvideItem::ofInteger(kCVP_PID_TLSDEFAULTS, 1));
  require(connection, CQProvide(connection, ContextType::Connection, Direction::Set, options));
  require(connection, CQDoConnect(connection));
}

// The methods that the service offers.
struct Logon {
  AttributeList withoutPassword, byPassword;
};

Logon askForMethods(Connection connection) {
  constexpr uint32_t kMethod = kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS;
  CCAdminRecord question{AdminVerb::FindAttributesOfThisConnection};
  question.values.add(kMethod, 1);
  require(connection, CQAdmin(connection, {&question, 1}, nullptr));
  if (question.resultCode != 0)
    throw MAM_ForwardAdminErrors(BRADMCLT_Result{question.resultCode}, {});

  const BREM_Attr* principal =
      question.attributes.find(kBREM_ATTRIB_BREMSERVICE_ADMINKERBEROSPRINCIPAL);
  Logon logon;
  for (const BREM_Attr* method : valuesOf(question.attributes, kMethod)) {
    const std::string name = platform::toLower(BREM_Attr_GetString(method));
    (name.starts_with("oslogon") ? logon.byPassword : logon.withoutPassword).add(method);
    if (name == "kerberos" && principal) logon.withoutPassword.add(principal);
  }
  return logon;
}

// `credentials` gives a name and a password. It is asked only where those count, and neither the
// account nor a ticket gets in.
std::shared_ptr<MAM_Link> MAM_Agent_Connect(
    const MAM_Handle& handle, const Endpoint& endpoint,
    const std::function<const MAM_Credentials&()>& credentials) {
  const auto reaching = [&](auto step) {
    try {
      return step();
    } catch (const Failure& cause) {
      throw cause.causing(handle.failure(kCannotOpen, {endpoint.host + ':' + endpoint.port}));
    }
  };
  auto link = std::make_shared<MAM_Link>();
  if (!succeeded(CQAllocConnect(&link->connection))) throw handle.failure(kNoMemory);
  const Connection connection = link->connection;
  Logon logon = reaching(
      [&] { return openSession(handle, connection, endpoint), askForMethods(connection); });
  const auto authenticate = [&](AttributeList& attributes) {
    return CQAuthenticate(connection, VGSS_PROMPT_NEVER, attributes);
  };
  Status status = Status::Error;
  if (BREM_AttrList_GetCount(logon.withoutPassword.get()) > 0)
    status = authenticate(logon.withoutPassword);
  if (!succeeded(status) && BREM_AttrList_GetCount(logon.byPassword.get()) > 0) {
    const MAM_Credentials& given = credentials();
    logon.byPassword.add(kBRSEC_ATTRIB_UID, given.user).add(kBRSEC_ATTRIB_PWD, given.password);
    status = authenticate(logon.byPassword);
  }
  reaching([&] {
    if (!succeeded(status)) std::this_thread::sleep_for(kPauseAfterFailedLogon);
    require(connection, status);
    handle.check(admin::BRADMCLT_Admin_CreateRemote(link->admin, connection), link->admin);
  });
  return link;
}

void connect(MAM_Handle& handle, const Endpoint& endpoint, const MAM_CredentialSource& source) {
  MAM_Activation& active = handle.active();
  active.host = endpoint.host;
  active.isSecure = endpoint.isSecure;
  active.link = MAM_Agent_Connect(handle, endpoint, [&]() -> const MAM_Credentials& {
    MAM_Credentials& credentials = active.credentials;
    try {
      if (source) source(credentials);
    } catch (const Failure& refusal) {
      throw refusal.causing(handle.failure(kNoCredentials));
    }
    if (std::max(credentials.user.size(), credentials.password.size()) > kLongestCredential)
      throw handle.failure(kNoCredentials);
    return credentials;
  });
}

// ---- Finding the manager ----

std::shared_ptr<MAM_Link> openFile(const MAM_Handle& handle, const std::string& path) try {
  auto link = std::make_shared<MAM_Link>();
  handle.check(BRADMCLT_Admin_OpenConfigFile(link->admin, path), link->admin);
  return link;
} catch (const Failure& cause) {
  throw cause.causing(handle.failure(kCannotOpen, {platform::canonicalPath(path)}));
}

// Of "tcp://localhost.7430". A text without "." loses its first character.
Endpoint endpointOf(const MAM_Handle& handle, const std::string& host,
                    const AttributeList& service) {
  const std::string info = service.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO);
  if (info.empty()) throw handle.failure(kInternal, {"a ServiceConnectInfo"});
  const size_t dot = info.rfind('.');
  return {host, info.substr(dot == info.npos ? 1 : dot + 1),
          service.integer(kBREM_ATTRIB_BREMSERVICE_SSLENABLED) != 0};
}

Endpoint findLocalAgent(const MAM_Handle& handle, const std::string& port) {
  if (!port.empty()) return {platform::hostName(), port, false};
  const std::string path = MAM_DataModelPath_Read(handle);
  Entities services;
  ask(handle, openFile(handle, path)->admin, BRADMCLT_Admin_FindEntities, kBREM_ENTITY_SERVICE,
      services, true);
  for (const BRADM_Entity& service : services)
    if (isAgent(service.attributes))
      return endpointOf(handle, hostOfOwnService(service.attributes), service.attributes);
  throw handle.failure(kNoAgent, {path});
}

// The last colon counts, since an IPv6 host has some of its own.
Endpoint splitAddress(const std::string& address, bool isSecure) {
  const size_t colon = address.rfind(':');
  return {address.substr(0, colon), colon == address.npos ? "" : address.substr(colon + 1),
          isSecure};
}

// ---- The first exchange ----

void load(MAM_Handle& handle) {
  MAM_Activation& active = handle.active();
  const bool isAtManager = active.mode != MAM_Mode::kOffline;
  Entities definitions, globals, profiles, services;
  AttributeList endpoint;
  try {
    Exchange exchange(handle);
    const auto find = [&](int32_t type, Entities& result) {
      exchange.add(BRADMCLT_Admin_FindEntities, type, result, true);
    };
    find(kBREM_ENTITY_ATTRIBUTEDEFINITION, definitions);
    find(kBREM_ENTITY_TYPEDEFINITION, active.entityTypes);
    find(kBREM_ENTITY_KOSGLOBAL, globals);
    if (isAtManager) {
      exchange.add(BRADMCLT_Admin_GetServicePortDefault, nullptr, endpoint);
      find(kBREM_ENTITY_PROFILE, profiles);
      find(kBREM_ENTITY_SERVICE, services);
    }
    exchange.run();
    handle.check(BRADMCLT_AttrInfoMap_Build(definitions, active.definitions), handle.admin());
  } catch (const Failure& cause) {
    throw cause.causing(handle.failure(kCannotLoad));
  }
  active.hasKosGlobal = !globals.empty();
  if (!isAtManager) return;

  active.endpointService = endpoint.text(kBREM_ATTRIB_BREMSERVICE_NAME);
  if (active.endpointService.empty()) throw handle.failure(kInternal, {"the manager's own name"});
  active.endpointIsAgent = isAgent(endpoint);
  active.serviceLinks[active.endpointService] = active.link;
  for (const BRADM_Entity& service : services)
    MAM_ServiceConnection_Open(handle, service.attributes, profiles);
}

}  // namespace

void MAM_Activate(MAM_Handle& handle, MAM_Mode mode, const std::string& address,
                  const MAM_CredentialSource& credentials) try {
  initialisedLibrary();
  handle.activation.reset();
  handle.activation.reset(new MAM_Activation{mode});
  switch (mode) {
    case MAM_Mode::kNone: throw handle.failure(kInternal, {"a kind of activation"});
    case MAM_Mode::kOffline: handle.active().link = openFile(handle, address); break;
    case MAM_Mode::kLocal: connect(handle, findLocalAgent(handle, address), credentials); break;
    case MAM_Mode::kRemote:
    case MAM_Mode::kSecureRemote:
      connect(handle, splitAddress(address, mode == MAM_Mode::kSecureRemote), credentials);
  }
  load(handle);
} catch (...) {
  handle.activation.reset();
  throw;
}

void MAM_ActivateSecure(MAM_Handle& handle, const std::string& address,
                        const MAM_CredentialSource& credentials) {
  MAM_Activate(handle, MAM_Mode::kSecureRemote, address, credentials);
}

MAM_Link& MAM_ServiceConnection_Find(const MAM_Handle& handle, const std::string& service,
                                     MAM_Error lack) {
  const MAM_Activation& active = handle.active();
  const auto find = [&]() -> MAM_Link* {
    const auto found = active.serviceLinks.find(service);
    return found == active.serviceLinks.end() ? nullptr : found->second.get();
  };
  const auto answers = [](MAM_Link& link) {
    AttributeList endpoint;
    return BRADMCLT_Admin_GetServicePortDefault(link.admin, nullptr, nullptr, endpoint) ==
           BRADMCLT_Result::Success;
  };
  MAM_Link* link = find();
  if (link && (link == active.link.get() || answers(*link))) return *link;
  MAM_ServiceConnection_Remove(handle, service);
  for (const BRADM_Entity& entity :
       MAM_Entity_Find(handle, kBREM_ENTITY_SERVICE, true, ServiceNames{service}.keys()))
    MAM_ServiceConnection_Open(handle, entity.attributes,
                               MAM_Entity_Find(handle, kBREM_ENTITY_PROFILE, true));
  if ((link = find())) return *link;
  if (active.mode != MAM_Mode::kOffline && MAM_Service_HasProcess(handle, {service}) &&
      !MAM_Service_IsActive(handle, {service}))
    throw handle.failure(kNotAnswering, {service});
  const Failure effect = handle.failure(lack, {service});
  const auto cause = active.linkFailures.find(service);
  throw cause == active.linkFailures.end() ? effect : cause->second.causing(effect);
}

void MAM_ServiceConnection_Open(const MAM_Handle& handle, const AttributeList& service,
                                const Entities& profiles) {
  MAM_Activation& active = handle.active();
  const std::string name = service.text(kBREM_ATTRIB_BREMSERVICE_NAME);
  active.linkFailures.erase(name);
  const auto isForService = [&](const BRADM_Entity& profile) {
    return isEnabledFor(profile, name);
  };
  try {
    if (!active.endpointIsAgent || name == active.endpointService ||
        std::ranges::none_of(profiles, isForService) || !MAM_Service_IsActive(handle, {name}))
      return;
    if (isWatchedByAgent(service)) {
      active.serviceLinks[name] = active.link;
      return;
    }
    const Endpoint endpoint = endpointOf(
        handle, active.mode == MAM_Mode::kLocal ? hostOfOwnService(service) : active.host, service);
    auto link = MAM_Agent_Connect(handle, endpoint, [&]() -> const MAM_Credentials& {
      if (active.isSecure && !endpoint.isSecure) throw handle.failure(kPasswordNeedsTls, {name});
      return active.credentials;
    });
    active.serviceLinks[name] = std::move(link);
  } catch (const Failure& failure) {
    active.linkFailures.emplace(name, failure);
  }
}

void MAM_ServiceConnection_Remove(const MAM_Handle& handle, const std::string& service) {
  if (service != handle.active().endpointService) handle.active().serviceLinks.erase(service);
}

}  // namespace admin
