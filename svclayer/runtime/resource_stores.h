// The two backends of configuration resources that can write: an INI file, and a key of the
// registry store, whose subkeys are the sections. Both hold every value as text of any length and
// keep no copy: each operation reads what is there at that moment.
#pragma once

#include "platform/registry.h"
#include "svclayer/runtime/resources.h"

// A name without "/" lies in /etc/tabulon. A file that doesn't exist fails without a record. `mode`
// has no effect. A section comes into being with its first key.
SVCLAYER_API uint32_t RSC_INI_AllocHandle(RSC_Handle** handle, const char* iniFile,
                                          const char* mode, ERRLIB_ErrorStack* stack);

// The key must exist. Of the open modes 1 to 6, the odd ones only read.
SVCLAYER_API uint32_t RSC_REG_AllocHandle(RSC_Handle** handle, platform::RegistryRoot root,
                                          const char* keyPath, ERRLIB_ErrorStack* stack);
