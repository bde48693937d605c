// Ways to make bytes unreadable at a glance, and base64. The byte-swap cipher and the scrambler
// obscure; they are no protection against an attacker. DES is not carried: no context can be made.
#pragma once

#include "svclayer/runtime/api.h"
#include "svclayer/runtime/buffers.h"

struct DES_Context;
enum DES_Algorithm : uint32_t { DES_SINGLE = 1, DES_TRIPLE, DES_TRIPLE_TWO_KEYS };
inline constexpr uint32_t DES_MODE_CBC = 1, DES_PAD_TO_BLOCKS = 1;

SVCLAYER_API uint32_t DES_CreateContext(uint32_t algorithm, uint32_t mode, uint32_t padding,
                                        const uint8_t* key, const uint8_t* vector,
                                        DES_Context** context, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t DES_DestroyContext(DES_Context* context, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t DES_EncryptData(DES_Context* context, BUFMGR_Buffer* target,
                                      BUFMGR_Buffer* source, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t DES_DecryptData(DES_Context* context, BUFMGR_Buffer* target,
                                      BUFMGR_Buffer* source, ERRLIB_ErrorStack* stack);
// The primitives do nothing, whatever their arguments; 0 from the first means "not supported".
SVCLAYER_API int DES_set_key(...);
SVCLAYER_API void DES_ncbc_encrypt(...);
SVCLAYER_API void DES_ede3_cbc_encrypt(...);

// A substitution of bytes that a seed of two bytes, low one first, decides. Target and source may
// be one buffer; another target grows as needed.
struct ByteSwap_Context;

SVCLAYER_API uint32_t ByteSwap_CreateContext(const uint8_t* seed, ByteSwap_Context** context,
                                             ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t ByteSwap_DestroyContext(ByteSwap_Context* context, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t ByteSwap_EncryptData(ByteSwap_Context* context, BUFMGR_Buffer* target,
                                           BUFMGR_Buffer* source, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t ByteSwap_DecryptData(ByteSwap_Context* context, BUFMGR_Buffer* target,
                                           BUFMGR_Buffer* source, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t DoTheMapping(const uint32_t* table, BUFMGR_Buffer* source,
                                   BUFMGR_Buffer* target, ERRLIB_ErrorStack* stack);

// Hides a text in a block that is at least 2 bytes longer (6 from 255 bytes on). The text comes
// back without a terminator.
SVCLAYER_API uint32_t SCRYP_sCode_Encrypt(const void* text, uint32_t length, void* block,
                                          uint32_t blockSize, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t SCRYP_sCode_Decrypt(const void* block, uint32_t blockSize, void* text,
                                          uint32_t capacity, uint32_t* length,
                                          ERRLIB_ErrorStack* stack);
// Replaces the key table, which all parties must share; null restores the default.
inline constexpr size_t SCRYP_KEY_TABLE_SIZE = 256;
SVCLAYER_API void SCRYP_SetKeyTable(const uint8_t* table);

// The results are blocks to give to MMFLAT_Free; the text is terminated.
SVCLAYER_API uint32_t BASE64_Encode(const void* data, uint32_t length, char** text,
                                    uint32_t* textLength, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t BASE64_Decode(const char* text, uint32_t textLength, uint8_t** data,
                                    uint32_t* length, ERRLIB_ErrorStack* stack);
