// Character sets by their IANA numbers (MIB enums); from 10000 on the numbers are our own. The
// lookups return kOk or kFailed and report nothing.
#pragma once

#include "svclayer/runtime/api.h"

inline constexpr uint32_t IANACS_UNKNOWN = 0xFFFFFFFF;  // as a number or as a size

struct IANACS_Info {
  const char* name;
  uint32_t mibEnum;
  uint32_t minBytes, maxBytes;
  uint32_t fixedBytes;  // 0 when the two differ
};

SVCLAYER_API uint32_t IANACS_GetInfo(uint32_t mibEnum, IANACS_Info* info);
// By any alias, in any case.
SVCLAYER_API uint32_t IANACS_GetMibEnum(const char* name, uint32_t* mibEnum);
// By a Windows code-page number. A known code page without a character set gives IANACS_UNKNOWN.
SVCLAYER_API uint32_t IANACSOS_GetMibEnum(const char* codePage, uint32_t* mibEnum);
// The code page of narrow text on this system: "UTF-8".
SVCLAYER_API uint32_t BREMNLS_GetOsCodePageIanaName(char* buffer, uint32_t size,
                                                    ERRLIB_ErrorStack* stack);
// The same as its Windows code-page number: "65001".
SVCLAYER_API uint32_t BREMNLS_GetOsCodePageName(char* buffer, uint32_t size,
                                                ERRLIB_ErrorStack* stack);
// That of the console, which is the same.
SVCLAYER_API uint32_t BREMNLS_GetOemCharsetName(char* buffer, uint32_t size,
                                                ERRLIB_ErrorStack* stack);
// The characters whose codes differ among EBCDIC code pages, by their index in "!#$@[\]{|}~".
SVCLAYER_API char ECC_GetVariantChar(int16_t index);
