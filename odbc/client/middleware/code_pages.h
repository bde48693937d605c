// The transliterators between the client's code pages and the server's. A pair is served by a table
// file in the client's folder, if there is one, else by ICU. Failures are posted and thrown.
#pragma once

#include "odbc/client/middleware/environment.h"

namespace odbc::middleware {

class CCWorkArea;

struct CodePagePair {
  std::string client, server;
  uint32_t option = 0;
  bool operator==(const CodePagePair&) const = default;
};

struct Transliterator {
  CodePagePair pair;
  Owned<TransliterationHandle> handle;
};

// What a connection knows of code pages.
struct CodePages {
  std::string client;
  std::string defaultServer;  // stands in when the server names only "ASCII"
  std::string server;
  std::string logon;  // as the last logon named it
  int32_t conversionOption = 0;
  std::vector<Transliterator> cache;
  TransliterationHandle* current = nullptr;  // from `client` to `server`

  // The connection's pair, with the names that are given in place of its own.
  CodePagePair pair(CCCodePages names = {}) const;
};

uint32_t CCLDX_CodePageClass(const std::string& name);

// The handle is the connection's and shared: use it for whole texts only.
TransliterationHandle* CCLDX_GetTransliterator(CCWorkArea& work, const CodePagePair& pair);
// For a text in pieces: makes `own` a handle for this pair, in its initial state.
void startConversion(CCWorkArea& work, const CodePagePair& pair, Transliterator& own);
// Brings the connection's current transliterator up to date with its names.
void selectTransliterator(CCWorkArea& work);

// Converts a whole text towards the server.
std::string toServer(TransliterationHandle* handle, std::string_view text);

}  // namespace odbc::middleware
