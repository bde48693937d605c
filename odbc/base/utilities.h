// Small services that belong nowhere else: scrambling of stored settings, the clock, the
// processors.
#pragma once

#include <cstdint>

#include "odbc/base/text.h"

namespace odbc {

// Ways to keep a stored value from being read at a glance. None of them is a protection.
enum class CryptMode {
  kComplement = 1,           // its own inverse
  kComplementKeepLines = 2,  // the same, but line breaks stay
  kDecipher = 3,
  kEncipher = 4,
};

// Changes `text` in place. The cipher's key has 16 units: the setting "ScrambleKey" in the section
// [ODBC] of ODBCINST.INI, or a built-in one. Up to 14 units of `key` replace its start.
void kvCryptW(KvStringW& text, CryptMode mode, KvSubStringW key = {});

struct KvLocalDateTime {
  uint16_t day, month, year, hour, minute, second, millisecond;
};
KvLocalDateTime bosGetLocalDateTime();

void bosSleep(unsigned milliseconds);
unsigned bosGetProcessorCount();

}  // namespace odbc
