// Schema objects as text: in the trace, and in the dump of a parsed statement.
#pragma once

#include <string>

#include "engine/tree/schema/table_definition.h"

namespace engine {

// Traces the fields of a wide object that are not NULL. `object` may be null.
void dumpSchemaObject(const DamObj* object, bool isSearchObject);

std::string dumpSchemaObjectSet(const DamObjListSet& set);

}  // namespace engine
