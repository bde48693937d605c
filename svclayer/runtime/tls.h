// The TLS layer as its callers see it. A service inside the process has no transport to protect, so
// this library carries none: every set-up entry refuses, and the clean-up entries do nothing. A
// client that talks to another machine links the implementation in admin/net.
#pragma once

#include "svclayer/runtime/api.h"

struct CVSSL_Cache;
struct CVSSL_Context;
struct CVSSL_TrustMgr;

inline constexpr uint32_t CVSSL_MODE_CLIENT = 4;

SVCLAYER_API uint32_t CVSSL_Init(ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Cache_Create(CVSSL_Cache** cache, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Context_Create(CVSSL_Context** context, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Context_SetMode(CVSSL_Context* context, uint32_t mode,
                                            ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Context_SetCipherSuitesByDesc(CVSSL_Context* context,
                                                          const char* const* names, uint32_t count,
                                                          ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Context_SetProtocolVersionsByDesc(CVSSL_Context* context,
                                                              const char* const* names,
                                                              uint32_t count,
                                                              ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Context_SetSessionCache(CVSSL_Context* context, CVSSL_Cache* cache,
                                                    ERRLIB_ErrorStack* stack);
// Trusts the PEM files that the section [Certificates] of the INI file `list` names, one a key and
// relative to that file; when there is no such file, the machine's certificates.
SVCLAYER_API uint32_t CVSSL_TrustMgr_Create(const char* list, CVSSL_TrustMgr** manager,
                                            ERRLIB_ErrorStack* stack);
// The context keeps what it needs: the manager may be destroyed at once.
SVCLAYER_API uint32_t CVSSL_Context_SetTrustMgr(CVSSL_Context* context, CVSSL_TrustMgr* manager,
                                                ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Context_Init(CVSSL_Context* context, ERRLIB_ErrorStack* stack);

SVCLAYER_API uint32_t CVSSL_Context_Destroy(CVSSL_Context* context, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Cache_Destroy(CVSSL_Cache* cache, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_TrustMgr_Destroy(CVSSL_TrustMgr* manager, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CVSSL_Cleanup(ERRLIB_ErrorStack* stack);
