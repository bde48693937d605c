// A mechanism for tests. The two sides count in turns, one digit a token, up to the limit that the
// row gives as its provider mechanism: with "3" the client sends 1 and 3 and the server 2. A token
// out of turn is defective. With "0" nothing is sent. The private data counts calls of the init
// routine, and the user is the principal that the credentials were made for.
#include <cstdio>
#include <string>

#include "svclayer/runtime/security.h"

namespace {

struct Credentials {
  std::string principal;
  char limit;
};

intptr_t initCalls = 0;

// The context is the last digit seen.
uint32_t count(void* context, void* credentials, uint32_t length, const void* input,
               uint32_t* outputLength, void** output) {
  char& last = *static_cast<char*>(context);
  const char limit = static_cast<Credentials*>(credentials)->limit;
  if (length != 0 && (length != 1 || *static_cast<const char*>(input) != ++last))
    return VGSS_S_DEFECTIVE_TOKEN;
  if (last == limit) return VGSS_S_COMPLETE;
  *output = &++last;
  *outputLength = 1;
  return last == limit ? VGSS_S_COMPLETE : VGSS_S_CONTINUE_NEEDED;
}

}  // namespace

SVCLAYER_API uint32_t CVGSS_Counting_Init(IVGSS* mechanism, uint32_t*) {
  mechanism->privateData = reinterpret_cast<void*>(++initCalls);
  mechanism->AcquireCredentials = [](IVGSS*, void** credentials, const char* principal,
                                     const char* limit, uint32_t, uint32_t*) {
    *credentials = new Credentials{principal, *limit};
    return 0u;
  };
  mechanism->ReleaseCredentials = [](IVGSS*, void** credentials, uint32_t*) {
    delete static_cast<Credentials*>(*credentials);
    return 0u;
  };
  mechanism->CreateContext = [](IVGSS*, const char*, void** context, uint32_t*) {
    *context = new char('0');
    return 0u;
  };
  mechanism->DeleteContext = [](IVGSS*, void** context, uint32_t*) {
    delete static_cast<char*>(*context);
    return 0u;
  };
  mechanism->InitSecContext = [](IVGSS*, void** context, void* credentials, uint8_t, const char*,
                                 const char*, uint32_t length, const void* input,
                                 uint32_t* outputLength, void** output, uint32_t*) {
    return count(*context, credentials, length, input, outputLength, output);
  };
  mechanism->AcceptSecContext = [](IVGSS*, void** context, void* credentials, uint32_t length,
                                   const void* input, uint32_t* outputLength, void** output,
                                   uint32_t*) {
    return count(*context, credentials, length, input, outputLength, output);
  };
  mechanism->InquireContext = [](IVGSS*, void*, void* credentials, void* buffer, uint32_t size,
                                 uint32_t, uint32_t*) {
    std::snprintf(static_cast<char*>(buffer), size, "%s",
                  static_cast<Credentials*>(credentials)->principal.c_str());
    return 0u;
  };
  return VGSS_S_COMPLETE;
}
