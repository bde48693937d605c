// The mechanism in which nobody proves anything: each side is content after one step without a
// token, and the user is "anonymous". It keeps nothing, so all its handles are null.
#include "auth/mechanism.h"
#include "platform/text.h"

using namespace auth;

namespace {

uint32_t completeAtOnce(void** context, uint32_t* outputLength, void** output, uint32_t* minor) {
  *context = *output = nullptr;
  *outputLength = *minor = 0;
  return VGSS_S_COMPLETE;
}

}  // namespace

SVCLAYER_API uint32_t CVGSS_Anonymous_Init(IVGSS* mechanism, uint32_t*) {
  mechanism->Init = CVGSS_Anonymous_Init;
  mechanism->Terminate = kAnswer<VGSS_S_COMPLETE>;
  mechanism->AcquireCredentials = kNoHandle;
  mechanism->ReleaseCredentials = mechanism->DeleteContext = kNoHandle;
  mechanism->CreateContext = [](IVGSS* self, const char*, void** context, uint32_t* minor) {
    return kNoHandle(self, context, minor);
  };
  mechanism->InitSecContext = [](IVGSS*, void** context, void*, uint8_t, const char*, const char*,
                                 uint32_t, const void*,
                                 auto... results) { return completeAtOnce(context, results...); };
  mechanism->AcceptSecContext = [](IVGSS*, void** context, void*, uint32_t, const void*,
                                   auto... results) { return completeAtOnce(context, results...); };
  mechanism->InquireContext = [](IVGSS*, void*, void*, void* buffer, uint32_t size, uint32_t item,
                                 uint32_t* minor) {
    return guarded(minor, [&] {
      require(item == VGSS_USER_NAME, VGSS_S_FAILURE);
      platform::copyTerminated("anonymous", static_cast<char*>(buffer), size);
    });
  };
  mechanism->ProcessContextToken = kAnswer<VGSS_S_FAILURE>;
  mechanism->ReleaseOutputToken = kAnswer<VGSS_S_COMPLETE>;
  mechanism->Impersonate = mechanism->RevertToSelf = kAnswer<VGSS_S_FAILURE>;
  return VGSS_S_COMPLETE;
}
