// Session protocol data units (SPDUs), the start of a packet's body: the session key behind its
// length, the code of the unit's type, and that type's parameters, mostly as code, length and
// value. The user's data follows. A refusal for reason 40, before there is a key:
//
//   00   0C   06 02 0028
//
// "Put" appends to a string and "Get" consumes from a view; both throw a Failure of module 67.
#pragma once

#include <string>
#include <string_view>

#include "admin/net/failure.h"

namespace net {

// Their numbers are their codes on the wire.
enum class SpduType : uint8_t {
  kConnect = 0x0D,
  kAccept = 0x0E,
  kRefuse = 0x0C,
  kFirstFragment = 0xF4,
  kMiddleFragment = 0xF0,
  kLastFragment = 0xF2,
  kData = 0xF7,  // a whole request or reply
  kUserAbort = 0x20,
  kProviderAbort = 0x19,
  kFinish = 0x09,
  kDisconnect = 0x0A,
  kExpeditedData = 0x05,  // a cancel, and its answer
  kTypedData = 0x21,      // the probe for dead connections
  kExceptionData = 0x30,
  kExceptionReport = 0x00,
  // These three have no parameters, and no meaning beyond their steps in the protocol machine.
  kType8 = 0x01,
  kType16 = 0x08,
  kType17 = 0x02,
};

enum class SpduError : uint32_t {
  kTooShort = 2,
  kUnknownCode = 3,
  kParameterCode = 4,
  kLength = 5,
  kAbortKind = 6,
  kKeyLength = 8,
};
constexpr uint32_t moduleOf(SpduError) { return svclayer::kDataUnitModule; }

inline constexpr size_t kLongestSelector = 20;

// What both sides offer in CONNECT and ACCEPT. Sending and receiving are the offering side's.
struct Offer {
  uint32_t functionalUnits = 0, protocolOptions = 0;
  uint32_t maxSendUnit = 0, maxReceiveUnit = 0;
  std::string callingSelector, calledSelector;  // binary addresses of initiator and responder
};

struct SPDU_Param {
  SpduType type = SpduType::kData;
  Offer offer;
  uint32_t value = 0;  // the reason of a refusal, abort or exception report; exception data
  std::string expeditedData;
};

// The most that a unit of this type takes, with a key of 8 bytes.
size_t SPDU_GetLen(SpduType type);

void SPDU_SessionKey_Put(std::string_view key, std::string& bytes);
void SPDU_Param_Put(const SPDU_Param& unit, size_t userDataSize, std::string& bytes);

std::string_view SPDU_SessionKey_Get(std::string_view& bytes);
SPDU_Param SPDU_Param_Get(std::string_view& bytes);

}  // namespace net
