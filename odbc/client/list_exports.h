// The lists from which dialogs let the user choose. Each function fills a buffer of `size` bytes
// with terminated UTF-16 texts and an empty one after the last. It answers 1 when they are names;
// it answers 0 when it failed, and the texts are then pairs of a caption and a message.
#pragma once

#include <cstdint>

#include "platform/export.h"

extern "C" {

// The services of a configuration file.
EXPORTED int32_t getLocalServiceNames(const char16_t* configurationFile, char16_t* buffer,
                                      int32_t size);
// The data sources of a service. `driverName` may be null.
EXPORTED int32_t getDataSourceNames2(const char16_t* host, const char16_t* port, int32_t usesTls,
                                     char16_t* buffer, int32_t size, const char16_t* driverName);
EXPORTED int32_t getDataSourceNames(const char16_t* host, const char16_t* port, int32_t usesTls,
                                    char16_t* buffer, int32_t size);
}
