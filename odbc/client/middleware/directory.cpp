// The library's header gives the types of its functions; nothing is linked against it.
#include "odbc/client/middleware/directory.h"

#define LDAP_DEPRECATED 1  // for ldap_init and ldap_get_values, which every LDAP library has
#include <ldap.h>

#include <algorithm>
#include <chrono>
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
  BOUND(ldap_set_nextref_proc);
  BOUND(ldap_set_rebind_proc);
  BOUND(ldap_search_ext);
  BOUND(ldap_result);
  BOUND(ldap_result2error);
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

// The time that one look-up may take, with all directories to which it is referred.
class Patience {
 public:
  Patience(const LdapLibrary& ldap, int seconds)
      : ldap_(ldap), end_(Clock::now() + std::chrono::seconds(seconds)) {}

  // What is left, or a moment.
  timeval rest() const {
    const auto left = std::chrono::duration_cast<std::chrono::microseconds>(end_ - Clock::now());
    const auto parts = std::lldiv(std::max<int64_t>(left.count(), 1000), 1'000'000);
    return {parts.quot, parts.rem};
  }
  // Lets a session take no longer to connect than what is left.
  int limit(LDAP* session) const {
    const timeval left = rest();
    return ldap_.ldap_set_option(session, LDAP_OPT_NETWORK_TIMEOUT, &left);
  }
  // The library asks this before it follows a referral, for the address after `current`.
  static int chooseNext(LDAP* session, char*** addresses, int* current, void* self) {
    const auto& patience = *static_cast<const Patience*>(self);
    return Clock::now() < patience.end_ && (*addresses)[++*current] ? patience.limit(session) : -1;
  }

 private:
  using Clock = std::chrono::steady_clock;
  const LdapLibrary& ldap_;
  const Clock::time_point end_;
};

// A new connection needs no logon to be anonymous. The library's own would wait without an end.
int stayAnonymous(LDAP*, const char*, ber_tag_t, ber_int_t, void*) { return LDAP_SUCCESS; }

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
  Patience patience(
      ldap,
      std::max(std::atoi(environment->settings.value("LDAP", "Timeout", kSecondsToAnswer).c_str()),
               1));
  check(patience.limit(session.get()));
  check(ldap.ldap_set_option(session.get(), LDAP_OPT_PROTOCOL_VERSION, &version));
  check(ldap.ldap_set_option(session.get(), LDAP_OPT_DEREF, &aliases));
  check(
      ldap.ldap_set_option(session.get(), LDAP_OPT_REFERRALS, &version));  // any address means "on"
  check(ldap.ldap_set_nextref_proc(session.get(), Patience::chooseNext, &patience));
  check(ldap.ldap_set_rebind_proc(session.get(), stayAnonymous, nullptr));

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
    int request = 0;
    code = ldap.ldap_search_ext(session.get(), connection.distinguishedName.c_str(),
                                LDAP_SCOPE_BASE, "objectClass=*", wanted, false, nullptr, nullptr,
                                nullptr, LDAP_NO_LIMIT, &request);
    if (code != LDAP_SUCCESS) return;
    timeval rest = patience.rest();
    const int kind = ldap.ldap_result(session.get(), request, LDAP_MSG_ALL, &rest, &answer);
    code = kind > 0    ? ldap.ldap_result2error(session.get(), answer, false)
           : kind == 0 ? LDAP_TIMEOUT
                       : LDAP_SERVER_DOWN;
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
