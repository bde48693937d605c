// Settings as section, key and value in a named INI file. The name decides where they really live:
// "ODBC.INI" and "ODBCINST.INI" are the driver manager's, seven more well-known names stand for
// keys of the registry store, and any other name is a file. With `allowRegistryPaths`, a name that
// begins with HKEY_LOCAL_MACHINE\ or HKEY_CURRENT_USER\ is that key. Nothing here posts a
// diagnostic.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "odbc/base/text.h"

namespace odbc {

// The value, or `fallback`. An empty section asks for the names of the sections, an empty key for
// the names of the section's keys; each name is then followed by a NUL.
KvString bosGetProfileStringA(KvSubString section, KvSubString key, KvSubString fallback,
                              KvSubString iniName, bool allowRegistryPaths = false);
KvStringW bosGetProfileStringW(KvSubStringW section, KvSubStringW key, KvSubStringW fallback,
                               KvSubStringW iniName, bool allowRegistryPaths = false);
// The same into a buffer: terminated, cut at a whole character, and a list ended by two NULs.
// Answers the bytes copied, without the last terminator.
size_t bosGetProfileStringA(KvSubString section, KvSubString key, KvSubString fallback,
                            std::span<char> buffer, KvSubString iniName,
                            bool allowRegistryPaths = false);

// The names of a data source's keys in ODBC.INI, so that nobody need ask for the many that it
// lacks: the driver manager reads its files for each. The names are remembered while the files stay
// as they are.
std::vector<KvStringW> kvDataSourceKeys(const KvStringW& dataSource);

// Sets a value. An empty value deletes the key, an empty key the section. Answers 0 for success.
int bosWriteProfileStringA(KvSubString section, KvSubString key, KvSubString value,
                           KvSubString iniName, bool allowRegistryPaths = false);

// The number with which a value of the driver manager's settings begins, or `fallback`.
int64_t kvGetOdbcIniInt(KvSubString section, KvSubString key, int64_t fallback);
int64_t kvGetOdbcInstIniInt(KvSubString section, KvSubString key, int64_t fallback);

}  // namespace odbc
