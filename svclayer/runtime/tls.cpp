// Each refusal names the entry that was asked.
#include "svclayer/runtime/tls.h"

#include "svclayer/runtime/errors.h"

using namespace svclayer;

namespace {

uint32_t refuse(ERRLIB_ErrorStack* stack, const char* caller = __builtin_FUNCTION()) {
  constexpr uint32_t kNotAvailable = 1;
  return pushError(stack, kTlsModule, kNotAvailable, {}, caller);
}

}  // namespace

uint32_t CVSSL_Init(ERRLIB_ErrorStack* stack) { return refuse(stack); }
uint32_t CVSSL_Cache_Create(CVSSL_Cache**, ERRLIB_ErrorStack* stack) { return refuse(stack); }
uint32_t CVSSL_Context_Create(CVSSL_Context**, ERRLIB_ErrorStack* stack) { return refuse(stack); }
uint32_t CVSSL_Context_SetMode(CVSSL_Context*, uint32_t, ERRLIB_ErrorStack* stack) {
  return refuse(stack);
}
uint32_t CVSSL_Context_SetCipherSuitesByDesc(CVSSL_Context*, const char* const*, uint32_t,
                                             ERRLIB_ErrorStack* stack) {
  return refuse(stack);
}
uint32_t CVSSL_Context_SetProtocolVersionsByDesc(CVSSL_Context*, const char* const*, uint32_t,
                                                 ERRLIB_ErrorStack* stack) {
  return refuse(stack);
}
uint32_t CVSSL_Context_SetSessionCache(CVSSL_Context*, CVSSL_Cache*, ERRLIB_ErrorStack* stack) {
  return refuse(stack);
}
uint32_t CVSSL_TrustMgr_Create(const char*, CVSSL_TrustMgr**, ERRLIB_ErrorStack* stack) {
  return refuse(stack);
}
uint32_t CVSSL_Context_SetTrustMgr(CVSSL_Context*, CVSSL_TrustMgr*, ERRLIB_ErrorStack* stack) {
  return refuse(stack);
}
uint32_t CVSSL_Context_Init(CVSSL_Context*, ERRLIB_ErrorStack* stack) { return refuse(stack); }

uint32_t CVSSL_Context_Destroy(CVSSL_Context*, ERRLIB_ErrorStack*) { return kOk; }
uint32_t CVSSL_Cache_Destroy(CVSSL_Cache*, ERRLIB_ErrorStack*) { return kOk; }
uint32_t CVSSL_TrustMgr_Destroy(CVSSL_TrustMgr*, ERRLIB_ErrorStack*) { return kOk; }
uint32_t CVSSL_Cleanup(ERRLIB_ErrorStack*) { return kOk; }
