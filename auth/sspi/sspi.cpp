// The mechanisms of integrated logon, in which users prove who they are without a password:
// Kerberos, Negotiate and NTLM, as the provider mechanism of the table's row says. GSSAPI does the
// work. This file has the slots; a context is an Exchange.
#include <functional>
#include <memory>

#include "auth/mechanism.h"
#include "auth/sspi/exchange.h"
#include "auth/sspi/principal.h"
#include "auth/sspi/statuses.h"
#include "platform/text.h"
#include "svclayer/runtime/memory.h"

using namespace auth;
using platform::viewOf;

namespace {

constexpr size_t kMaxWideStatusText = 128;

template <typename T>
T& objectOf(void* handle) {
  if (!handle) throw Failure{VGSS_S_FAILURE, SEC_E_INVALID_HANDLE};
  return *static_cast<T*>(handle);
}

template <typename Step>
uint32_t runStep(void* context, void* credentials, uint32_t inputLength, const void* input,
                 uint32_t* outputLength, void** output, uint32_t* minor, Step step) {
  *outputLength = 0;
  *output = nullptr;
  return guarded(minor, [&] {
    Exchange& exchange = objectOf<Exchange>(context);
    const uint32_t status = step(exchange, objectOf<Credentials>(credentials),
                                 gss_buffer_desc{inputLength, const_cast<void*>(input)});
    *outputLength = exchange.output.value.length;
    if (*outputLength > 0) *output = exchange.output.value.value;
    return status;
  });
}

uint32_t acquireCredentials(IVGSS*, void** credentials, const char* principal, const char* package,
                            uint32_t usage, uint32_t* minor) {
  if (viewOf(principal) == VGSS_DEFAULT_PRINCIPAL) principal = nullptr;
  return guarded(minor, [&] {
    *credentials =
        std::make_unique<Credentials>(viewOf(principal), viewOf(package), usage).release();
  });
}

uint32_t createContext(IVGSS*, const char*, void** context, uint32_t* minor) {
  return guarded(minor, [&] { *context = std::make_unique<Exchange>().release(); });
}

uint32_t initSecContext(IVGSS*, void** context, void* credentials, uint8_t, const char* target,
                        const char*, uint32_t inputLength, const void* input,
                        uint32_t* outputLength, void** output, uint32_t* minor) {
  return runStep(*context, credentials, inputLength, input, outputLength, output, minor,
                 [&](Exchange& exchange, const Credentials& own, gss_buffer_desc token) {
                   return exchange.initiate(own, viewOf(target), token);
                 });
}

uint32_t acceptSecContext(IVGSS*, void** context, void* credentials, uint32_t inputLength,
                          const void* input, uint32_t* outputLength, void** output,
                          uint32_t* minor) {
  return runStep(*context, credentials, inputLength, input, outputLength, output, minor,
                 std::mem_fn(&Exchange::accept));
}

uint32_t releaseOutputToken(IVGSS*, void** context, uint32_t* minor) {
  return guarded(minor, [&] { objectOf<Exchange>(*context).output.clear(); });
}

uint32_t inquireContext(IVGSS*, void* context, void*, void* buffer, uint32_t size, uint32_t item,
                        uint32_t* minor) {
  return guarded(minor, [&] {
    require(item == VGSS_USER_NAME, VGSS_S_FAILURE);
    platform::copyTerminated(objectOf<Exchange>(context).userName(), static_cast<char*>(buffer),
                             size);
  });
}

uint32_t impersonate(IVGSS*, void* context, void*, uint32_t* minor) {
  return guarded(minor, [&] { objectOf<Exchange>(context).impersonate(); });
}

uint32_t revertToSelf(IVGSS*, void* context, void*, uint32_t* minor) {
  return guarded(minor, [&] { objectOf<Exchange>(context).revert(); });
}

uint32_t completeOwnPrincipal(IVGSS*, const char* principal, const char* package, char** completed,
                              uint32_t* minor) {
  *completed = nullptr;
  return guarded(minor, [&] {
    if (!platform::equalsIgnoreCase(viewOf(package), "Kerberos")) return;
    *completed = MMFLAT_StrDup(completePrincipal(viewOf(principal)).c_str());
    require(*completed, VGSS_S_NO_MEMORY);
  });
}

uint32_t displayNarrowStatus(IVGSS*, void*, MSGMGR_Handle*, uint16_t, uint32_t, uint32_t minor,
                             char* buffer, uint32_t* size) {
  uint32_t unused;
  return guarded(&unused, [&] {
    *size = platform::copyTerminated(statusText(minor, *size), buffer, *size) + 1;
  });
}

uint32_t displayStatus(IVGSS*, void*, MSGWICU_Handle*, const char*, uint32_t, uint32_t minor,
                       char16_t* buffer, uint32_t bytes) {
  const size_t capacity = std::min(bytes / sizeof(char16_t), kMaxWideStatusText);
  uint32_t unused;
  return guarded(&unused,
                 [&] { platform::copyTerminated(statusText(minor, capacity), buffer, capacity); });
}

}  // namespace

SVCLAYER_API uint32_t CVGSS_Sspi_Init(IVGSS* mechanism, uint32_t* minor) {
  mechanism->Init = CVGSS_Sspi_Init;
  mechanism->Terminate = kAnswer<VGSS_S_COMPLETE>;
  mechanism->AcquireCredentials = acquireCredentials;
  mechanism->ReleaseCredentials = destroy<Credentials>;
  mechanism->CreateContext = createContext;
  mechanism->InitSecContext = initSecContext;
  mechanism->AcceptSecContext = acceptSecContext;
  mechanism->InquireContext = inquireContext;
  mechanism->ProcessContextToken = kAnswer<VGSS_S_COMPLETE>;
  mechanism->DeleteContext = destroy<Exchange>;
  mechanism->ReleaseOutputToken = releaseOutputToken;
  mechanism->Impersonate = impersonate;
  mechanism->RevertToSelf = revertToSelf;
  mechanism->DisplayStatusSB = displayNarrowStatus;
  mechanism->CompletePrincipal = completeOwnPrincipal;
  mechanism->DisplayStatus = displayStatus;
  *minor = 0;
  return VGSS_S_COMPLETE;
}
