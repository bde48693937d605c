// Code pages go by their IANA number (MIBenum) everywhere in the driver; numbers from 2000000000 on
// are its own. Here are the tables that lead from other numberings to that one and from there to
// ICU's converters, and the search for the code page of an application's narrow text.
#pragma once

#include <cstdint>
#include <optional>

#include "odbc/base/text.h"

namespace odbc {

using CodePage = int64_t;

inline constexpr CodePage kCodePageUtf8 = 106;  // also what stands for the "ANSI" code page
inline constexpr CodePage kCodePageUtf16Be = 1013;
inline constexpr CodePage kCodePageUtf16Le = 1014;
inline constexpr CodePage kCodePageUtf16 = 1015;

constexpr bool kvIsUtf16(CodePage page) {
  return page >= kCodePageUtf16Be && page <= kCodePageUtf16;
}

// The name of ICU's converter, or null for a number without one.
const char* kvIanaToIcuName(CodePage page);
// From the older numbering that the AppCodePage setting uses.
std::optional<CodePage> kvAppCodePageToIana(int64_t number);
std::optional<CodePage> kvWindowsCodePageToIana(int64_t number);

// The code page that a connection string names: IANAAppCodePage (IACP) wherever it stands, else the
// last AppCodePage (ACP). An empty `dataSource` receives the first DSN that the search passes.
std::optional<CodePage> kvConnectStringCodePage(KvSubStringW connectString, KvStringW& dataSource);

// The application's code page: from the connection string, else from the data source's settings,
// the section [ODBC] of ODBC.INI or that of ODBCINST.INI; else UTF-8.
CodePage kvGetAppCodePage(KvSubStringW connectString);
// The same without a connection string; `dataSource` may be empty.
CodePage kvGetAppCodePageA(KvSubString dataSource);

}  // namespace odbc
