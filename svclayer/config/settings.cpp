// Joins an entity's values with the table of definitions.
#include "svclayer/config/settings.h"

#include <cassert>

#include "platform/paths.h"
#include "svclayer/config/section.h"

namespace svclayer {
namespace {

const AttributeDefinition& definitionOf(uint32_t id) {
  const AttributeDefinition* definition = findAttributeDefinition(id);
  assert(definition);
  return *definition;
}

}  // namespace

std::string Settings::text(uint32_t id) const {
  const AttributeDefinition& definition = definitionOf(id);
  const BREM_Attr* value = attributes().find(id);
  const std::string text = value ? BREM_Attr_GetString(value) : definition.defaultValue;
  // Whoever can write the file can put a library of the same name beside it.
  if (definition.kind == AttributeDefinition::kLibrary && model_->isForeign && !text.empty())
    return ownLibraryNamed(text);
  return definition.kind == AttributeDefinition::kPath ? absolutePath(text) : text;
}

int32_t Settings::number(uint32_t id) const {
  const AttributeDefinition& definition = definitionOf(id);
  const BREM_Attr* value = attributes().find(id);
  if (definition.kind == AttributeDefinition::kChoice) {
    for (const char* text : {BREM_Attr_GetString(value), definition.defaultValue})
      if (const Choice* choice = definition.choice(text)) return choice->number;
    return 0;
  }
  if (!value) return parseInteger(definition.defaultValue).value_or(0);
  return definition.kind == AttributeDefinition::kBoolean ? BREM_Attr_GetBoolean(value)
                                                          : BREM_Attr_GetInteger(value);
}

std::vector<std::string> Settings::list(uint32_t id) const {
  std::vector<std::string> texts;
  for (const BREM_Attr* attribute : attributes())
    if (attribute->id == id) texts.emplace_back(BREM_Attr_GetString(attribute));
  return texts;
}

std::string Settings::absolutePath(const std::string& path) const {
  return path.empty() ? path : platform::joinPath(model_->folder, path);
}

}  // namespace svclayer
