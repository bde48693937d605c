// Looks variables up, and spells values.
#include "svclayer/events/event.h"

#include <charconv>
#include <ctime>

#include "platform/text.h"
#include "svclayer/config/section.h"

namespace svclayer {

BREV_Event makeEvent(int32_t id, std::string source) {
  return {id, std::move(source), int32_t(time(nullptr)), {}};
}

uint32_t variableId(std::string_view variable) {
  for (const auto& [name, id] : kBREV_Variables)
    if (platform::equalsIgnoreCase(name, variable)) return id;
  if (variable.starts_with("${") && variable.ends_with('}')) {
    // Three characters go, "${" and "}", so "${1002}" leaves "1002". A text that passes both tests
    // above has at least three, so the length cannot wrap.
    const std::string_view inner = variable.substr(2, variable.size() - 3);
    const auto number = parseInteger(inner);
    // The digit test refuses a sign, so "${-5}" goes on to the throw.
    if (number && inner.find_first_not_of("0123456789") == inner.npos) return *number;
  }
  throw AdminError(kBREMDM_ERR_UNKNOWN_VARIABLE, std::string(variable));
}

std::string valueText(const BREM_Attr* attribute) {
  char digits[32];
  switch (attribute->type) {
    case kBREM_TYPE_STRING: return BREM_Attr_GetString(attribute);
    case kBREM_TYPE_DOUBLE:
      // to_chars gives the shortest digits that read back as the same double, whatever the locale;
      // it adds no zero byte, hence the end pointer.
      return {digits, std::to_chars(digits, std::end(digits), BREM_Attr_GetDouble(attribute)).ptr};
    case kBREM_TYPE_BINARY: {
      uint32_t length;
      const auto* bytes = static_cast<const uint8_t*>(BREM_Attr_GetBinary(attribute, &length));
      std::string text;
      // Two digits a byte: 0x0A becomes "0A", and snprintf's result, 2, is the length to append.
      for (uint8_t byte : std::span(bytes, length))
        text.append(digits, snprintf(digits, sizeof digits, "%02X", byte));
      return text;
    }
  }
  return std::to_string(BREM_Attr_GetInteger(attribute));
}

}  // namespace svclayer

int BREV_FindActionParamAttribId(const char* variable, int32_t* id, ERRLIB_ErrorStack* errors) {
  return svclayer::reportingAdminErrors(errors, [&] {
    // A null argument is refused before *id is written; a failed lookup leaves the -1.
    svclayer::requireArguments(variable && id);
    *id = -1;
    *id = svclayer::variableId(variable);
  });
}
