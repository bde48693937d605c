// The modules in whose name errors are raised. A message is known by its module and its number
// there; the texts are in svclayer/messages, one file a module.
#pragma once

#include <cstdint>

namespace svclayer {

enum Module : uint32_t {
  kOperatingSystemModule = 1,  // its numbers are errno values, like those of 22 and 53
  kMemoryModule = 2,
  kContextModule = 4,
  kStreamModule = 5,
  kCollectionModule = 6,
  kListModule = 7,
  kStringModule = 8,
  kStateSyncModule = 9,
  kSharedLibraryModule = 12,
  kOperatorLogModule = 13,
  kFileModule = 14,
  kScramblerModule = 15,
  kResourceModule = 16,
  kBufferModule = 17,
  kMessageModule = 19,
  kCommonLibraryModule = 21,
  kCRuntimeModule = 22,
  kAddressInfoModule = 27,  // its numbers are those of getaddrinfo
  kSocketLibraryModule = 50,
  kSessionProtocolModule = 51,
  kSessionManagerModule = 52,
  kTcpModule = 53,
  kTransportModule = 54,
  kServerCoreModule = 55,
  kServerAdministratorModule = 56,
  kSocketServerModule = 57,
  kClientCoreModule = 64,
  kPacketModule = 66,
  kDataUnitModule = 67,
  kSecurityModule = 69,
  kDesModule = 71,
  kUserAccessModule = 74,
  kByteSwapModule = 83,
  kTlsModule = 85,
  kCertificateModule = 86,
  kKeyModule = 87,
  kBase64Module = 89,
  kKeyManagerModule = 90,
  kTrustManagerModule = 91,
  kOpenSslModule = 92,
  kIcuModule = 96,  // its numbers are ICU status codes
  kSqlEngineModule = 97,
};

}  // namespace svclayer
