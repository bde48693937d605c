// What all connections of the process share, from CQInit to CQTerm, and the client's log.
//
// The settings file has these keys; only the two marked ones are required:
//
//   [Logging]     Logging: the sum of the LogLevel values to write
//   [LDAP]        SharedObject (required), HostAttribute, PortAttribute,
//                 ServerDataSourceAttribute, EncryptedAttribute, Timeout (in seconds)
//   [VGSS]        (required) one key for each mechanism, in order of preference; the section of
//                 that name has VGSSMechanismName, VGSSProvider, providerMechanismName,
//                 sharedObject and sharedObjectInitialization
//   [translit]    CLIENT%SERVER: the name, without ".t", of a table file for two code pages
//   [Encryption]  DesKey (8 bytes), TripleDesKey (24), ScramblerKeyTable (256), in hexadecimal
#pragma once

#include <deque>
#include <mutex>
#include <optional>

#include "odbc/client/middleware/client.h"
#include "platform/ini_file.h"
#include "svclayer/protocol/session.h"
#include "svclayer/runtime/owned.h"
#include "svclayer/runtime/tls.h"

namespace odbc::middleware {

using svclayer::Owned;

enum LogLevel : uint32_t { kLogMessages = 1, kLogFailures = 2, kLogVerbs = 4, kLogAnything = 7 };

struct Environment {
  ~Environment();

  // A key of [Encryption]; nothing unless it is there and has that many bytes.
  std::optional<std::vector<uint8_t>> key(std::string_view name, size_t size) const;

  std::string folder;  // with its final "/"
  platform::IniFile settings;
  uint32_t logMask = kLogAnything;
  std::string systemCodePage;
  std::vector<VGSS_MechRow> mechanisms;
  std::deque<std::string> mechanismTexts;
  Owned<MSGWICU_Handle> messages;
  CNTXT_Context* root = nullptr;
  // One for all connections, so that their libraries stay loaded from one to the next.
  Owned<VGSS_MechTable> mechanismTable;
  BUFMGR_Manager* buffers = nullptr;
  SESMGR_Manager* sessions = nullptr;
  std::mutex tlsMutex;
  CVSSL_Cache* tlsCache = nullptr;  // made by the first connection that uses TLS
};

// Null while the client is not started.
extern Environment* environment;

// Appends a line if the mask has a bit of `level`. The file is opened for each line, so it may be
// moved away at any time. A line that cannot be written is dropped.
void CCU_Log(LogLevel level, std::string_view component, std::string_view text) noexcept;
// Writes the records to the log as failures and empties the stack.
void CCU_DumpErrorStack(ERRLIB_ErrorStack* stack) noexcept;

// The text of a message of any module in the current locale, with up to two arguments.
std::u16string messageText(uint32_t module, int32_t number, const char* text = "",
                           int32_t integer = 0);
std::u16string messageText(const ERRLIB_Error& error);

}  // namespace odbc::middleware
