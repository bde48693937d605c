// Names, addresses and their texts: the resolver, and the operations of SockcoreImpl that need no
// socket.
#include <arpa/inet.h>
#include <unistd.h>

#include <cstring>

#include "backend/sockets/core/system_calls.h"
#include "sockcore/resolver.h"
#include "sockcore/sockcore_impl.h"

namespace {

int socketErrorOfResolver(int error) {
  switch (error) {
    case EAI_NONAME:
    case EAI_NODATA:
    case EAI_ADDRFAMILY: return WSAHOST_NOT_FOUND;
    case EAI_AGAIN: return WSATRY_AGAIN;
    case EAI_MEMORY: return WSAENOBUFS;
    // The resolver leaves the reason in errno here, so it has to be read before another call
    // changes it.
    case EAI_SYSTEM: return SocketErrorOfErrno(errno);
    default: return WSANO_RECOVERY;
  }
}

}  // namespace

// Gives either the addresses, in the resolver's order, or an error with its text. A null host
// means the wildcard address for listening and the loopback address otherwise.
Resolution ResolveHost(const char* host, int port, bool isForListening) {
  std::string name = host ? host : "";
  // getaddrinfo doesn't know the brackets of "[::1]", so it gets "::1".
  if (name.starts_with('[') && name.ends_with(']')) name = name.substr(1, name.size() - 2);
  // AI_CANONNAME without a name would make the lookup fail, so a null host goes without it. The
  // socket type keeps an address from being listed once for each type.
  const addrinfo hints{.ai_flags = (host ? AI_CANONNAME : 0) | (isForListening ? AI_PASSIVE : 0),
                       .ai_socktype = SOCK_STREAM};
  addrinfo* first = nullptr;
  Resolution resolution;
  if (const int error = getaddrinfo(host ? name.c_str() : nullptr, std::to_string(port).c_str(),
                                    &hints, &first)) {
    resolution.error = socketErrorOfResolver(error);
    resolution.errorText = gai_strerror(error);
    FailSocketCall(resolution.error);
    return resolution;
  }
  // Frees the list on every way out; names and addresses are copied from it before.
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(first, freeaddrinfo);
  if (first->ai_canonname) resolution.canonicalName = first->ai_canonname;
  for (const addrinfo* found = first; found; found = found->ai_next) {
    SystemAddress& address = resolution.addresses.emplace_back();
    std::memcpy(&address.storage, found->ai_addr, found->ai_addrlen);
    address.length = found->ai_addrlen;
  }
  return resolution;
}

SystemAddress WildcardAddress(int family, int port) {
  // Family and port have the same places in both kinds of address, and the wildcard is all zeros.
  const sockaddr_in start{.sin_family = static_cast<sa_family_t>(family), .sin_port = htons(port)};
  SystemAddress address;
  std::memcpy(&address.storage, &start, sizeof start);
  // Any family but AF_INET6 gets the length of an IPv4 address.
  address.length = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
  return address;
}

// The text is in a buffer of the C library that a later call overwrites, so callers have to copy
// what they want to keep.
char* SockcoreImpl::inet_ntoa(in_addr address) { return ::inet_ntoa(address); }

unsigned long SockcoreImpl::inet_addr(const char* text) { return ::inet_addr(text); }

int SockcoreImpl::get_sock_ntop(const sockaddr_storage* address, int length, std::string& text) {
  if (SockcoreImpl::get_sock_ntop_host(address, length, text) != 0) return 1;
  if (const int port = get_sockaddr_port(address, length)) text += ":" + std::to_string(port);
  return 0;
}

int SockcoreImpl::get_sock_ntop_host(const sockaddr_storage* address, int length,
                                     std::string& text) {
  text.clear();
  char host[NI_MAXHOST];
  // getnameinfo is told the full size of the storage, whatever `length` says, so all of it must be
  // readable. NI_NUMERICHOST avoids a name lookup.
  if (!address || (address->ss_family != AF_INET && address->ss_family != AF_INET6) ||
      getnameinfo(reinterpret_cast<const sockaddr*>(address), sizeof *address, host, sizeof host,
                  nullptr, 0, NI_NUMERICHOST) != 0) {
    FailSocketCall(WSAEINVAL);
    return 1;
  }
  text = host;
  if (address->ss_family == AF_INET6 && get_sockaddr_port(address, length) != 0)
    text = "[" + text + "]";
  return 0;
}

// Works for IPv6 as well, since both kinds of address have the port in the same place. The address
// must not be null.
int SockcoreImpl::get_sockaddr_port(const sockaddr_storage* address, int) {
  sockaddr_in start;
  std::memcpy(&start, address, sizeof start);
  return ntohs(start.sin_port);
}

int SockcoreImpl::gethostname(char* buffer, int size) {
  if (size < 0) return FailSocketCall(WSAEINVAL);
  return sockcore::checked(::gethostname(buffer, size));
}

// The result points into storage of the calling thread: it holds until that thread's next call and
// must not be freed.
hostent* SockcoreImpl::gethostbyname(const char* name) {
  constexpr size_t kFirstSize = 1024;
  thread_local hostent record;
  thread_local std::vector<char> texts(kFirstSize);
  hostent* found = nullptr;
  int error = 0;
  // ERANGE means that the buffer is too small, so it goes from 1024 to 2048 bytes and so on, and
  // stays that large for later calls.
  while (gethostbyname_r(name, &record, texts.data(), texts.size(), &found, &error) == ERANGE)
    texts.resize(2 * texts.size());
  if (!found) FailSocketCall(error == TRY_AGAIN ? WSATRY_AGAIN : WSAHOST_NOT_FOUND);
  return found;
}

int SockcoreImpl::GetCanonicalHostByName(const char* name, std::string& canonical) {
  const Resolution resolution = ResolveHost(name, 0, false);
  canonical = resolution.canonicalName;
  if (resolution.error == 0 && canonical.empty() && name) canonical = name;
  return resolution.error;
}

int SockcoreImpl::InitSocket(const char* host, int port, bool client, std::string& canonical,
                             sockaddr_storage& address, int& length) {
  const Resolution resolution = ResolveHost(host, port, !client);
  canonical = resolution.canonicalName;
  // A canonical name is set only after a successful lookup, so there is then a first address.
  // Without one, as after an error or for a null host, the caller gets a default SystemAddress.
  const SystemAddress first = canonical.empty() ? SystemAddress() : resolution.addresses.front();
  address = first.storage;
  length = first.length;
  return resolution.error;
}
