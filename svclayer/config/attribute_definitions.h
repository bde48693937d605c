// What the configuration model knows about itself: every attribute with its name, type and default,
// and every type of entity that a file may hold.
#pragma once

#include <span>
#include <string_view>

#include "svclayer/config/attribute_list.h"

namespace svclayer {

// A text that an attribute may hold, and the number that it stands for.
struct Choice {
  const char* text;
  int32_t number;
};

struct AttributeDefinition {
  // A path is a text that counts from the file's folder; a list is a text that may be repeated.
  enum Kind { kInteger, kBoolean, kText, kPath, kList, kChoice };

  uint32_t id;
  BREM_EntityType owner;
  // Null when the attribute is known by its number only.
  const char* name;
  Kind kind;
  // As a file would give it.
  const char* defaultValue = "";
  std::span<const Choice> choices = {};

  // The choice that has the text, in any letter case, or null.
  const Choice* choice(std::string_view text) const;
  BREM_AttrType type() const {
    return kind == kInteger   ? kBREM_TYPE_INTEGER
           : kind == kBoolean ? kBREM_TYPE_BOOLEAN
                              : kBREM_TYPE_STRING;
  }
};

struct EntityDefinition {
  BREM_EntityType type;
  const char* name;
  // The attributes that tell one entity of the type from the others.
  std::span<const uint32_t> keys;

  bool holds(const AttributeDefinition& attribute) const;
};

std::span<const AttributeDefinition> attributeDefinitions();
std::span<const EntityDefinition> entityDefinitions();

// Null when there is none. Names are compared without regard to case.
const AttributeDefinition* findAttributeDefinition(uint32_t id);
const AttributeDefinition* findAttributeDefinition(std::string_view name);
const EntityDefinition* findEntityDefinition(int32_t type);
const EntityDefinition* findEntityDefinition(std::string_view name);

}  // namespace svclayer
