// A type is one row: the layout of its parameters, and their least and greatest size.
#include "admin/net/data_units.h"

#include "admin/net/wire.h"

namespace net {
namespace {

using enum SpduError;
using enum SpduType;

enum Code : uint8_t {
  kAbortKindCode = 1,
  kOptionsCode = 2,
  kUnitsCode = 3,
  kUnitSizesCode = 4,
  kVersionCode = 5,
  kReasonCode = 6,
  kCallingCode = 7,
  kCalledCode = 8,
  kUserDataCode = 9,  // in a CONNECT or ACCEPT the last, and without a length of its own
};
enum Layout { kNothing, kOffer, kReason, kLongValue, kCountedBytes };

constexpr uint8_t kVersion = 1;
constexpr size_t kKeyAndTypeSize = 10, kLongestExpeditedData = 13;

constexpr struct Row {
  SpduType type;
  Layout layout = kNothing;
  size_t least = 0, most = 0;
  uint32_t ifUnreadable = 0;  // a message
  uint8_t abortKind = 0;      // where there is one, it stands before the reason
  Code reasonCode = kReasonCode;
} kTypes[] = {
    {kData},
    {kConnect, kOffer, 27, 59, 13},
    {kAccept, kOffer, 27, 67, 14},
    {kRefuse, kReason, 4, 4, 15},
    {kProviderAbort, kReason, 7, 7, 16, 5},
    {kUserAbort, kReason, 7, 7, 17, 3, kUserDataCode},
    {kExceptionData, kLongValue, 6, 6, 18},
    {kExceptionReport, kReason, 4, 4, 19},
    {kExpeditedData, kCountedBytes, 2, 14, 20},
    {kFirstFragment},
    {kMiddleFragment},
    {kLastFragment},
    {kFinish},
    {kDisconnect},
    {kTypedData},
    {kType8},
    {kType16},
    {kType17},
};

const Row& rowOf(SpduType type) {
  for (const Row& row : kTypes)
    if (row.type == type) return row;
  throw Failure(kUnknownCode);
}

template <typename Number, typename... Values>
void putParameter(std::string& bytes, Code code, Values... values) {
  putNumber<uint8_t>(bytes, code);
  putNumber<uint8_t>(bytes, sizeof(Number) * sizeof...(values));
  (putNumber<Number>(bytes, values), ...);
}

void putCounted(std::string& bytes, std::string_view value, size_t longest,
                SpduError ifLonger = kLength) {
  require(value.size() <= longest, ifLonger);
  putNumber<uint8_t>(bytes, value.size());
  bytes += value;
}

std::string_view getCounted(WireReader& reader, size_t longest) {
  const auto size = reader.number<uint8_t>();
  require(size <= longest, kLength);
  return reader.bytes(size);
}

// What follows a parameter's code.
template <typename Number>
Number getValue(WireReader& reader) {
  require(reader.number<uint8_t>() == sizeof(Number), kLength);
  return reader.number<Number>();
}

template <typename Number>
Number getParameter(WireReader& reader, Code code) {
  require(reader.number<uint8_t>() == code, kParameterCode);
  return getValue<Number>(reader);
}

void putOffer(const Offer& offer, size_t userDataSize, std::string& bytes) {
  putParameter<uint8_t>(bytes, kVersionCode, kVersion);
  putParameter<uint8_t>(bytes, kOptionsCode, offer.protocolOptions);
  putParameter<uint32_t>(bytes, kUnitSizesCode, offer.maxSendUnit, offer.maxReceiveUnit);
  putParameter<uint16_t>(bytes, kUnitsCode, offer.functionalUnits);
  putNumber<uint8_t>(bytes, kCallingCode);
  putCounted(bytes, offer.callingSelector, kLongestSelector);
  putNumber<uint8_t>(bytes, kCalledCode);
  putCounted(bytes, offer.calledSelector, kLongestSelector);
  putNumber<uint8_t>(bytes, kUserDataCode);
  putNumber<uint16_t>(bytes, userDataSize);
}

Offer getOffer(WireReader& reader, size_t most) {
  Offer offer;
  for (const size_t size = reader.rest().size(); size - reader.rest().size() < most;) {
    switch (reader.number<uint8_t>()) {
      case kVersionCode: getValue<uint8_t>(reader); break;
      case kOptionsCode: offer.protocolOptions = getValue<uint8_t>(reader); break;
      case kUnitsCode: offer.functionalUnits = getValue<uint16_t>(reader); break;
      case kUnitSizesCode: {
        const auto both = getValue<uint64_t>(reader);
        offer.maxSendUnit = both >> 32;
        offer.maxReceiveUnit = static_cast<uint32_t>(both);
        break;
      }
      case kCallingCode: offer.callingSelector = getCounted(reader, kLongestSelector); break;
      case kCalledCode: offer.calledSelector = getCounted(reader, kLongestSelector); break;
      case kUserDataCode: reader.number<uint16_t>(); return offer;
      default: getCounted(reader, UINT8_MAX);
    }
  }
  return offer;
}

void getParameters(const Row& row, WireReader& reader, SPDU_Param& unit) {
  require(reader.rest().size() >= row.least, kTooShort);
  if (row.abortKind)
    require(getParameter<uint8_t>(reader, kAbortKindCode) == row.abortKind, kAbortKind);
  switch (row.layout) {
    case kNothing: break;
    case kOffer: unit.offer = getOffer(reader, row.most); break;
    case kReason: unit.value = getParameter<uint16_t>(reader, row.reasonCode); break;
    case kLongValue: unit.value = getParameter<uint32_t>(reader, row.reasonCode); break;
    case kCountedBytes: unit.expeditedData = getCounted(reader, kLongestExpeditedData); break;
  }
}

}  // namespace

size_t SPDU_GetLen(SpduType type) { return kKeyAndTypeSize + rowOf(type).most; }

void SPDU_SessionKey_Put(std::string_view key, std::string& bytes) {
  putCounted(bytes, key, UINT8_MAX, kKeyLength);
}

void SPDU_Param_Put(const SPDU_Param& unit, size_t userDataSize, std::string& bytes) {
  const Row& row = rowOf(unit.type);
  putNumber<uint8_t>(bytes, unit.type);
  if (row.abortKind) putParameter<uint8_t>(bytes, kAbortKindCode, row.abortKind);
  switch (row.layout) {
    case kNothing: break;
    case kOffer: putOffer(unit.offer, userDataSize, bytes); break;
    case kReason: putParameter<uint16_t>(bytes, row.reasonCode, unit.value); break;
    case kLongValue: putParameter<uint32_t>(bytes, row.reasonCode, unit.value); break;
    case kCountedBytes: putCounted(bytes, unit.expeditedData, kLongestExpeditedData); break;
  }
}

std::string_view SPDU_SessionKey_Get(std::string_view& bytes) {
  WireReader reader(bytes, kTooShort);
  const std::string_view key = getCounted(reader, UINT8_MAX);
  bytes = reader.rest();
  return key;
}

SPDU_Param SPDU_Param_Get(std::string_view& bytes) {
  WireReader reader(bytes, kTooShort);
  SPDU_Param unit{.type = SpduType{reader.number<uint8_t>()}};
  const Row& row = rowOf(unit.type);
  within({svclayer::kDataUnitModule, row.ifUnreadable}, [&] { getParameters(row, reader, unit); });
  bytes = reader.rest();
  return unit;
}

}  // namespace net
