// Attributes and events by name, and values from text.
#pragma once

#include "admin/management/handle.h"

namespace admin {

// Nothing for a text that isn't all digits, is empty or is too large.
std::optional<int32_t> parseDigits(std::string_view text);
bool isAllDigits(std::string_view text);
// Of UTF-8 text.
size_t countCharacters(std::string_view text);

// "true", "yes", "y", "false", "no" and "n" in any case, and digits, of which only "0" is false.
std::optional<bool> MAM_ParseBoolean(std::string_view text);

// By name, in any case, or by number.
uint32_t MAM_Attribute_GetId(const MAM_Handle& handle, const std::string& name);
const BRADMCLT_AttrInfo& MAM_Attribute_GetInfo(const MAM_Handle& handle, uint32_t id);
// These three also answer for an attribute without a definition, such as that of an event.
std::string MAM_Attribute_GetName(const MAM_Handle& handle, uint32_t id);
std::string MAM_Attribute_GetDisplayGroup(const MAM_Handle& handle, uint32_t id);
bool MAM_Attribute_IsMultiValued(const MAM_Handle& handle, uint32_t id);

// A list of one attribute with that value, checked against its definition.
AttributeList MAM_Attribute_Build(const MAM_Handle& handle, uint32_t id, const std::string& text);

// These need only the texts. An attribute of the configuration has no name there, and gives none.
std::string displayNameOfAttribute(const Catalogue& messages, uint32_t id);
// "Event ID" and the number where there is no text.
std::string MAM_Event_GetName(const Catalogue& messages, int32_t event);
std::string MAM_Event_GetDescription(const Catalogue& messages, int32_t event);

}  // namespace admin
