// The library's header gives the types of its functions; nothing is linked against it.
#include "odbc/client/middleware/directory.h"

#define LDAP_DEPRECATED 1  // for ldap_init and ldap_get_values, which every LDAP library has
#include <ldap.h>

#include <algorithm>
#include <cstdlib>

#include "platform/library.h"

namespace odbc::middleware {
namespace {

constexpr char kSecondsToAnswer[] = "10";

struct LdapLibrary {
  platform::Library library;
  bool isComplete = true;

  template <typename Function>
  Function* bind(const char* name) {
    Function* function = library.find<Function>(name);
    isComplete &= function != nullptr;
    return function;
  }

#define BOUND(name) decltype(::name)* name = bind<decltype(::name)>(#name)
  BOUND(ldap_init);
  BOUND(ldap_set_option);
  BOUND(ldap_search_ext_s);
  BOUND(ldap_first_entry);
  BOUND(ldap_get_values);
  BOUND(ldap_value_free);
  BOUND(ldap_msgfree);
  BOUND(ldap_unbind_s);
  BOUND(ldap_err2string);
#undef BOUND
};

struct Attribute {
  const char* setting;
  const char* defaultName;
  std::string DirectoryEntry::*value;
};
constexpr Attribute kAttributes[] = {
    {"HostAttribute", "CorvantisHost", &DirectoryEntry::host},
    {"PortAttribute", "CorvantisPort", &DirectoryEntry::port},
    {"ServerDataSourceAttribute", "ServerDataSource", &DirectoryEntry::dataSourceName},
    {"EncryptedAttribute", "CorvantisEncrypted", &DirectoryEntry::encrypted},
};

template <typename T, typename Free>
std::unique_ptr<T, Free> owning(T* object, Free free) {
  return {object, free};
}

}  // namespace

DirectoryEntry readDirectoryEntry(CCWorkArea& work) {
  const CCConnContext& connection = work.connection();
  const auto require = [&](bool holds, Message reason, const char* text = "", int code = 0) {
    if (holds) return;
    work.post(Message::DirectoryFailed);
    work.fail(reason, text, code);
  };
  require(!connection.host.empty(), Message::NoHost);
  require(!connection.distinguishedName.empty(), Message::NoDistinguishedName);

  const std::string name = environment->settings.value("LDAP", "SharedObject");
  const LdapLibrary ldap{platform::Library::loadFrom(environment->folder, name)};
  if (!ldap.isComplete)
    work.fail(Message::CannotLoadDirectory, (environment->folder + name).c_str());
  ldap.library.pin();  // it and its TLS library keep state that they don't free when unloaded
  const auto check = [&](int code) {
    require(code == LDAP_SUCCESS, Message::DirectoryCode, ldap.ldap_err2string(code), code);
  };

  const int port = connection.port.empty() ? LDAP_PORT : std::atoi(connection.port.c_str());
  const auto session = owning(ldap.ldap_init(connection.host.c_str(), port), ldap.ldap_unbind_s);
  require(session != nullptr, Message::CannotStartDirectory);
  const int version = LDAP_VERSION3, aliases = LDAP_DEREF_ALWAYS;
  // It counts for the connection, and again for the answer.
  timeval patience{
      .tv_sec = std::max(
          std::atoi(environment->settings.value("LDAP", "Timeout", kSecondsToAnswer).c_str()), 1)};
  check(ldap.ldap_set_option(session.get(), LDAP_OPT_NETWORK_TIMEOUT, &patience));
  check(ldap.ldap_set_option(session.get(), LDAP_OPT_PROTOCOL_VERSION, &version));
  check(ldap.ldap_set_option(session.get(), LDAP_OPT_DEREF, &aliases));
  check(
      ldap.ldap_set_option(session.get(), LDAP_OPT_REFERRALS, &version));  // any address means "on"

  std::string names[std::size(kAttributes)];
  char* wanted[std::size(kAttributes) + 1] = {};
  for (size_t i = 0; i < std::size(kAttributes); ++i) {
    names[i] =
        environment->settings.value("LDAP", kAttributes[i].setting, kAttributes[i].defaultName);
    wanted[i] = names[i].data();
  }
  LDAPMessage* answer = nullptr;
  int code = LDAP_SUCCESS;
  work.unlocked([&] {
    code = ldap.ldap_search_ext_s(session.get(), connection.distinguishedName.c_str(),
                                  LDAP_SCOPE_BASE, "objectClass=*", wanted, false, nullptr, nullptr,
                                  &patience, LDAP_NO_LIMIT, &answer);
  });
  const auto result = owning(answer, ldap.ldap_msgfree);
  check(code);

  DirectoryEntry found;
  LDAPMessage* entry = ldap.ldap_first_entry(session.get(), answer);
  for (size_t i = 0; entry && i < std::size(kAttributes); ++i) {
    const auto values =
        owning(ldap.ldap_get_values(session.get(), entry, wanted[i]), ldap.ldap_value_free);
    if (values && *values) found.*kAttributes[i].value = *values;
  }
  return found;
}

}  // namespace odbc::middleware
