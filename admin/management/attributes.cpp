// The attributes of the configuration bring their names; all others have theirs in the catalogue.
#include "admin/management/attributes.h"

#include <algorithm>
#include <charconv>

#include "platform/text.h"
#include "svclayer/events/event.h"

namespace admin {
namespace {

using enum MAM_Error;

constexpr uint32_t kConsoleModule = 63;
constexpr int32_t kNameOfEventZero = 1, kDescriptionOfEventZero = 50;

// The attributes of events, of the monitor and of certificates.
constexpr struct {
  uint32_t first, last, module, firstMessage;
} kNamedRanges[] = {{1001, 1041, kConsoleModule, 100},
                    {2000, 2009, kManagementModule, 250},
                    {5001, 5025, kConsoleModule, 201}};

std::string eventText(const Catalogue& messages, int32_t event, int32_t ofEventZero) {
  const bool isKnown = event >= 0 && event < kBREV_LAST_EVENT;
  const std::string text = isKnown ? messages.text(kConsoleModule, ofEventZero + event) : "";
  return text.empty() ? "Event ID " + std::to_string(event) : text;
}

int32_t checkedInteger(const MAM_Handle& handle, const BRADMCLT_AttrInfo& info,
                       const std::string& text) {
  if (!isAllDigits(text)) throw handle.failure(kNotANumber, {info.name});
  const std::optional<int32_t> value = parseDigits(text);
  if (!value) throw handle.failure(kBadNumber, {text});
  std::vector<int32_t> allowed;
  for (const BREM_Attr* each : info.validationValues) allowed.push_back(BREM_Attr_GetInteger(each));
  const bool isRange = info.validation == kBREM_VALIDATION_RANGE;
  if (info.size < int32_t{sizeof *value} || (isRange && allowed.size() < 2) ||
      info.validation == kBREM_VALIDATION_UPPERCASE)
    throw handle.failure(kInternal, {"a usable definition of " + info.name});
  if (isRange && (*value < allowed[0] || *value > allowed[1]))
    throw handle.failure(kOutOfRange,
                         {text, info.name, std::to_string(allowed[0]), std::to_string(allowed[1])});
  if (info.validation == kBREM_VALIDATION_LIST && std::ranges::count(allowed, *value) == 0)
    throw handle.failure(kNotAllowed, {text, info.name});
  return *value;
}

std::string checkedText(const MAM_Handle& handle, const BRADMCLT_AttrInfo& info,
                        const std::string& text) {
  if (std::cmp_greater(countCharacters(text), info.size))
    throw handle.failure(kTooLong, {info.name, std::to_string(info.size)});
  if (info.validation == kBREM_VALIDATION_RANGE)
    throw handle.failure(kInternal, {"a usable definition of " + info.name});
  if (info.validation == kBREM_VALIDATION_UPPERCASE) return platform::toUpper(text);
  if (info.validation != kBREM_VALIDATION_LIST) return text;
  for (const BREM_Attr* allowed : info.validationValues)
    if (text == BREM_Attr_GetString(allowed)) return text;
  throw handle.failure(kNotAllowed, {text, info.name});
}

}  // namespace

bool isAllDigits(std::string_view text) {
  return text.find_first_not_of("0123456789") == text.npos;
}

std::optional<int32_t> parseDigits(std::string_view text) {
  int32_t value;
  if (!isAllDigits(text) || std::from_chars(text.begin(), text.end(), value).ec != std::errc())
    return std::nullopt;
  return value;
}

size_t countCharacters(std::string_view text) {
  return text.size() - std::ranges::count_if(text, platform::isUtf8Continuation);
}

std::optional<bool> MAM_ParseBoolean(std::string_view text) {
  const std::string word = platform::toLower(text);
  if (word == "false" || word == "no" || word == "n" || word == "0") return false;
  if (word == "true" || word == "yes" || word == "y" || isAllDigits(word)) return true;
  return std::nullopt;
}

uint32_t MAM_Attribute_GetId(const MAM_Handle& handle, const std::string& name) {
  const BRADMCLT_AttrInfoMap& definitions = handle.active().definitions;
  if (isAllDigits(name)) {
    if (const auto id = parseDigits(name)) return MAM_Attribute_GetInfo(handle, *id).id;
    throw handle.failure(kBadNumber, {name});
  }
  for (const BRADMCLT_AttrInfo& info : definitions)
    if (platform::equalsIgnoreCase(info.name, name)) return info.id;
  throw handle.failure(kUnknownAttributeName, {name});
}

const BRADMCLT_AttrInfo& MAM_Attribute_GetInfo(const MAM_Handle& handle, uint32_t id) {
  const BRADMCLT_AttrInfo* info = BRADMCLT_AttrInfo_Get(handle.active().definitions, id);
  if (!info) throw handle.failure(kUnknownAttributeId, {std::to_string(id)});
  return *info;
}

std::string displayNameOfAttribute(const Catalogue& messages, uint32_t id) {
  for (const auto& range : kNamedRanges)
    if (id >= range.first && id <= range.last)
      return messages.text(range.module, range.firstMessage + id - range.first);
  return {};
}

std::string MAM_Attribute_GetName(const MAM_Handle& handle, uint32_t id) {
  if (std::string name = displayNameOfAttribute(handle.messages, id); !name.empty()) return name;
  const BRADMCLT_AttrInfo* info = BRADMCLT_AttrInfo_Get(handle.active().definitions, id);
  return info ? info->name : "Attribute ID " + std::to_string(id);
}

std::string MAM_Attribute_GetDisplayGroup(const MAM_Handle& handle, uint32_t id) {
  const BRADMCLT_AttrInfo* info = BRADMCLT_AttrInfo_Get(handle.active().definitions, id);
  return info ? info->displayGroup : "";
}

bool MAM_Attribute_IsMultiValued(const MAM_Handle& handle, uint32_t id) {
  const BRADMCLT_AttrInfo* info = BRADMCLT_AttrInfo_Get(handle.active().definitions, id);
  return info && info->cardinality == info->kAnyNumber;
}

AttributeList MAM_Attribute_Build(const MAM_Handle& handle, uint32_t id, const std::string& text) {
  const BRADMCLT_AttrInfo& info = MAM_Attribute_GetInfo(handle, id);
  switch (info.type) {
    case kBREM_TYPE_INTEGER: return AttributeList().add(id, checkedInteger(handle, info, text));
    case kBREM_TYPE_STRING: return AttributeList().add(id, checkedText(handle, info, text));
    case kBREM_TYPE_BOOLEAN:
      if (const auto value = MAM_ParseBoolean(text)) return AttributeList().addBoolean(id, *value);
      throw handle.failure(kNotABoolean, {info.name});
    default: throw handle.failure(kTypeNotSettable, {info.name});
  }
}

std::string MAM_Event_GetName(const Catalogue& messages, int32_t event) {
  return eventText(messages, event, kNameOfEventZero);
}

std::string MAM_Event_GetDescription(const Catalogue& messages, int32_t event) {
  return eventText(messages, event, kDescriptionOfEventZero);
}

}  // namespace admin
