// The built-in provider "LFCSV": tables as record files in a folder. It also keeps the schema
// database of every other provider with a static schema.
#pragma once

#include "engine/base/provider.h"

namespace engine {

DamIpInterface csvProvider();

}  // namespace engine
