// From the restrictions of a catalog query to the search object that asks the schema sources for no
// less than the query wants. Whatever a search object can't say exactly stays out of it.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "engine/tree/schema/schema_objects.h"

namespace engine {

struct NameRestriction {
  size_t field;  // its place in the record
  std::u16string value;
  std::optional<char16_t> likeEscape;  // none for an equality
};

// Null when it would restrict nothing.
OwnedObject makeSearchObject(XmTree& tree, int kind, std::span<const NameRestriction> restrictions,
                             bool sourceTakesPatterns);

}  // namespace engine
