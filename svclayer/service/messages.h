// The service's own messages. Their texts are in the message catalogue, and take one text as their
// parameter: the name of the object that the message is about.
#pragma once

#include <string>
#include <string_view>

#include "svclayer/protocol/protocol.h"

struct MSGWICU_Handle;

namespace svclayer {

struct AdminError;

struct ServiceMessage {
  static constexpr int kServerCore = 55;
  static constexpr int kBridge = 57;

  int module;
  int number;
  protocol::Component component = protocol::Component::Bridge;
  const char* sqlState = "HY000";

  // A fatal error takes the place of the whole reply.
  bool isFatal() const { return module == kServerCore && number < 6; }
};

namespace message {

constexpr int kCore = ServiceMessage::kServerCore;
constexpr auto kService = protocol::Component::Service;
constexpr char kNotAuthorized[] = "28000";

constexpr ServiceMessage kNoMemory{kCore, 1};
constexpr ServiceMessage kInvalidRequest{kCore, 3};
constexpr ServiceMessage kMalformedPacket{kCore, 4};
constexpr ServiceMessage kStepFailed{kCore, 5};
constexpr ServiceMessage kFaultyConfiguration{kCore, 6, kService};
constexpr ServiceMessage kUnknownService{kCore, 7, kService};
constexpr ServiceMessage kInvalidAddress{kCore, 8, kService};
constexpr ServiceMessage kHandshakeRefused{kCore, 9, kService};
constexpr ServiceMessage kUnknownVerb{kCore, 10, kService};
constexpr ServiceMessage kUnknownLogon{kCore, 11};
constexpr ServiceMessage kUnknownCursor{kCore, 12};
constexpr ServiceMessage kTooManyObjects{kCore, 13};
constexpr ServiceMessage kLevelTooLow{kCore, 14};
constexpr ServiceMessage kNoResult{kCore, 15};
constexpr ServiceMessage kUnsuitableValue{kCore, 16};
constexpr ServiceMessage kPiecesTooLong{kCore, 17};
constexpr ServiceMessage kPiecesMissing{kCore, 18};
constexpr ServiceMessage kNoSuchColumn{kCore, 19};
constexpr ServiceMessage kNoLongValue{kCore, 20};
constexpr ServiceMessage kCancelled{kCore, 21, protocol::Component::Bridge, "HY008"};
constexpr ServiceMessage kNoPort{kCore, 22, kService};
constexpr ServiceMessage kWildcardInTableType{kCore, 47};
constexpr ServiceMessage kOnlySelectAllowed{kCore, 49};
constexpr ServiceMessage kOnlySelectAndCallsAllowed{kCore, 53};
constexpr ServiceMessage kUnknownDataSource{kCore, 59};
constexpr ServiceMessage kMechanismNotAllowed{kCore, 60, kService, kNotAuthorized};
constexpr ServiceMessage kNotAuthenticated{kCore, 61, kService, kNotAuthorized};
constexpr ServiceMessage kAuthenticationFailed{kCore, 62, kService, kNotAuthorized};
constexpr ServiceMessage kNotAdmitted{kCore, 63, kService, kNotAuthorized};
constexpr ServiceMessage kNoMechanism{kCore, 64, kService, kNotAuthorized};
constexpr ServiceMessage kOnlyForAdministrators{kCore, 65, kService, kNotAuthorized};
constexpr ServiceMessage kNotNow{kCore, 66, kService, kNotAuthorized};
constexpr ServiceMessage kPasswordChanged{kCore, 67, kService, "01000"};

constexpr ServiceMessage kSilentEngineError{ServiceMessage::kBridge, 1};
constexpr ServiceMessage kSilentEngineWarning{ServiceMessage::kBridge, 2};
constexpr ServiceMessage kUserMissing{ServiceMessage::kBridge, 3};
constexpr ServiceMessage kSelectNotAllowedHere{ServiceMessage::kBridge, 4};
constexpr ServiceMessage kNoSchemaFolder{ServiceMessage::kBridge, 5};
constexpr ServiceMessage kArgumentTooLong{ServiceMessage::kBridge, 6};
constexpr ServiceMessage kNoClassPath{ServiceMessage::kBridge, 15};
constexpr ServiceMessage kJavaReady{ServiceMessage::kBridge, 16};
constexpr ServiceMessage kJavaOfOthers{ServiceMessage::kBridge, 17};
constexpr ServiceMessage kJavaLeftBehind{ServiceMessage::kBridge, 18};
constexpr ServiceMessage kFolderClosed{ServiceMessage::kBridge, 19, protocol::Component::Bridge,
                                       "08S01"};
constexpr ServiceMessage kTestMessage{94, 499};

}  // namespace message

// The catalogue of the process; null when it cannot be loaded.
MSGWICU_Handle* messageCatalogue();
// The message's text in the locale, or in the nearest one that has it.
std::u16string messageText(const ServiceMessage& message, const std::string& argument,
                           const std::string& locale = {});
// The same for a failed administration request. It always names the object.
std::u16string messageText(const AdminError& error, const std::string& locale = {});
// The number by which clients know the message.
int32_t globalNumberOf(const ServiceMessage& message);

// Thrown wherever the service notices that it cannot go on. Whoever serves the request, or starts
// the service, reports it.
struct ServiceError {
  ServiceMessage message;
  std::string argument;
};

[[noreturn]] void BREMERROR_Raise(const ServiceMessage& message, std::string argument = {});

}  // namespace svclayer
