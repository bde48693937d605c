// The TLS set-up as the middleware client calls it. Whoever links these doors gets them in place of
// the refusing ones of libsvclayer.so, and keeps them to itself.
#include "admin/net/tls_errors.h"
#include "admin/net/tls_session_cache.h"
#include "admin/net/tls_state.h"
#include "admin/net/trust_manager.h"
#include "svclayer/runtime/tls.h"

asm(".hidden CVSSL_Init, CVSSL_Cleanup, CVSSL_Cache_Create, CVSSL_Cache_Destroy\n"
    ".hidden CVSSL_TrustMgr_Create, CVSSL_TrustMgr_Destroy, CVSSL_Context_Create\n"
    ".hidden CVSSL_Context_SetMode, CVSSL_Context_SetCipherSuitesByDesc\n"
    ".hidden CVSSL_Context_SetProtocolVersionsByDesc, CVSSL_Context_SetSessionCache\n"
    ".hidden CVSSL_Context_SetTrustMgr, CVSSL_Context_Init, CVSSL_Context_Destroy");

using namespace net;

// A session's attribute takes the address of either.
struct CVSSL_Context : TlsContext {};
static_assert(std::is_pointer_interconvertible_base_of_v<TlsContext, CVSSL_Context>);

struct CVSSL_Cache {
  std::shared_ptr<TlsSessionCache> shared = std::make_shared<TlsSessionCache>();
};
struct CVSSL_TrustMgr {
  std::shared_ptr<const TrustManager> shared;
};

namespace {

template <typename Work>
uint32_t door(bool hasArguments, ERRLIB_ErrorStack* stack, Work work,
              const char* function = __builtin_FUNCTION()) {
  const auto attempt = [&] {
    try {
      require(hasArguments, TlsError::kNoContext, function);
      work();
      return svclayer::kOk;
    } catch (const Failure& failure) {
      failure.report(stack);
      return svclayer::kFailed;
    }
  };
  return svclayer::reportingMemory(stack, attempt, svclayer::kFailed, function);
}

template <typename Handle, typename... Parts>
void create(Handle** handle, Parts... parts) {
  *handle = std::make_unique<Handle>(std::move(parts)...).release();
}

template <typename Handle>
uint32_t destroy(Handle* handle) {
  const std::unique_ptr<Handle> owned(handle);
  return svclayer::kOk;
}

}  // namespace

uint32_t CVSSL_Init(ERRLIB_ErrorStack* stack) { return door(true, stack, initTlsLibrary); }
// OpenSSL cleans up when the process ends, and cannot be started again once it has.
uint32_t CVSSL_Cleanup(ERRLIB_ErrorStack*) { return svclayer::kOk; }

uint32_t CVSSL_Cache_Create(CVSSL_Cache** cache, ERRLIB_ErrorStack* stack) {
  return door(cache, stack, [&] { create(cache); });
}
uint32_t CVSSL_Cache_Destroy(CVSSL_Cache* cache, ERRLIB_ErrorStack*) { return destroy(cache); }

uint32_t CVSSL_TrustMgr_Create(const char* list, CVSSL_TrustMgr** manager,
                               ERRLIB_ErrorStack* stack) {
  return door(list && manager, stack, [&] { create(manager, TrustManager::fromList(list)); });
}
uint32_t CVSSL_TrustMgr_Destroy(CVSSL_TrustMgr* manager, ERRLIB_ErrorStack*) {
  return destroy(manager);
}

uint32_t CVSSL_Context_Create(CVSSL_Context** context, ERRLIB_ErrorStack* stack) {
  return door(context, stack, [&] { create(context); });
}
uint32_t CVSSL_Context_Destroy(CVSSL_Context* context, ERRLIB_ErrorStack*) {
  return destroy(context);
}

uint32_t CVSSL_Context_SetMode(CVSSL_Context* context, uint32_t mode, ERRLIB_ErrorStack* stack) {
  return door(context, stack, [&] { context->setMode(TlsMode{mode}); });
}

uint32_t CVSSL_Context_SetCipherSuitesByDesc(CVSSL_Context* context, const char* const* names,
                                             uint32_t count, ERRLIB_ErrorStack* stack) {
  return door(context, stack, [&] { context->setCipherSuites({names, count}); });
}

uint32_t CVSSL_Context_SetProtocolVersionsByDesc(CVSSL_Context* context, const char* const* names,
                                                 uint32_t count, ERRLIB_ErrorStack* stack) {
  return door(context, stack, [&] { context->setProtocolVersions({names, count}); });
}

uint32_t CVSSL_Context_SetSessionCache(CVSSL_Context* context, CVSSL_Cache* cache,
                                       ERRLIB_ErrorStack* stack) {
  return door(context && cache, stack, [&] { context->setSessionCache(cache->shared); });
}

uint32_t CVSSL_Context_SetTrustMgr(CVSSL_Context* context, CVSSL_TrustMgr* manager,
                                   ERRLIB_ErrorStack* stack) {
  return door(context && manager, stack, [&] { context->setTrustManager(manager->shared); });
}

uint32_t CVSSL_Context_Init(CVSSL_Context* context, ERRLIB_ErrorStack* stack) {
  return door(context, stack, [&] { context->init(); });
}
