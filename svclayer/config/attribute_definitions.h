// What the configuration model knows about itself: every attribute with its name, type and default,
// and every type of entity that a file may hold.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "svclayer/config/entity.h"

namespace svclayer {

// What starts a Java machine, as a service's identification.
constexpr char kJavaIdentification[] = "LF6_LumenforgeSDKforJava";
// Types of data source: the built-in store, and the service's provider module.
constexpr char kBuiltInStore[] = "LFCSV";
constexpr char kModuleProvider[] = "DAMIP";

// The group of the attributes that are defaults for the ODBC driver.
constexpr char kDriverGroup[] = "Driver";

// A text that an attribute may hold, and the number that it stands for.
struct Choice {
  const char* text;
  int32_t number;
};

struct AttributeDefinition {
  // All from kText on are texts. A path counts from the file's folder.
  enum Kind {
    kInteger,
    kBoolean,
    kText,
    kPath,
    kLibrary,
    kName,
    kUpperCaseName,
    kChoice,
    kMechanismName
  };
  struct Range {
    int32_t lowest, highest;
  };

  uint32_t id;
  // One bit for each type of entity that holds it.
  uint32_t owners;
  // Whether a file that others than its user and root can write may give it this value, which is
  // empty for a number.
  bool (*isHarmless)(std::string_view value);
  const char* name;
  Kind kind;
  // Under which the tools show it.
  const char* group;
  bool isRepeated = false;
  // As a file would give it.
  const char* defaultValue = "";
  std::span<const Choice> choices = {};
  std::optional<Range> range = {};
  // Of a mask, from its lowest bit.
  std::span<const char* const> bitNames = {};

  // The choice that has the text, in any letter case, or null.
  const Choice* choice(std::string_view text) const;
  BREM_AttrType type() const {
    return kind == kInteger   ? kBREM_TYPE_INTEGER
           : kind == kBoolean ? kBREM_TYPE_BOOLEAN
                              : kBREM_TYPE_STRING;
  }
};

// The library of this installation that `path` names, however it does.
std::string ownLibraryNamed(std::string_view path);

struct EntityDefinition {
  BREM_EntityType type;
  const char* name;
  // The attributes that tell one entity of the type from the others.
  std::span<const uint32_t> keys;

  bool holds(const AttributeDefinition& attribute) const;
};

// Null when there is none. Names are compared without regard to case.
const AttributeDefinition* findAttributeDefinition(uint32_t id);
const AttributeDefinition* findAttributeDefinition(std::string_view name);
const EntityDefinition* findEntityDefinition(int32_t type);
const EntityDefinition* findEntityDefinition(std::string_view name);

// Both tables as the tools read them: entities of the types 0 and 1. `mechanisms` are the names of
// the file's Mechanism sections.
std::vector<BRADM_Entity> describeDefinitions(std::vector<std::string> mechanisms);

}  // namespace svclayer
