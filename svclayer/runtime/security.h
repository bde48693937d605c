// Authentication by pluggable mechanisms, for both sides of a connection. A mechanism is a library
// whose init routine fills an IVGSS record; this layer loads it once for each table, and drives the
// exchange of tokens through it. Every function returns a security status and sets `minor` to the
// mechanism's own code.
#pragma once

#include "svclayer/runtime/api.h"
#include "svclayer/runtime/locks.h"

struct BREM_AttrList;
struct CNTXT_Context;
struct IVGSS;
struct MSGMGR_Handle;
struct MSGWICU_Handle;
struct STRM_Stream;

// Laid out as in RFC 2744: any bit above the lowest 16 means failure.
enum VGSS_Status : uint32_t {
  VGSS_S_COMPLETE = 0,
  VGSS_S_CONTINUE_NEEDED = 1,
  VGSS_S_CALL_INACCESSIBLE_READ = 0x1000000,
  VGSS_S_CALL_INACCESSIBLE_WRITE = 0x2000000,
  VGSS_S_CALL_BAD_STRUCTURE = 0x3000000,
  VGSS_S_BAD_MECH = 0x10000,
  VGSS_S_BAD_NAME = 0x20000,
  VGSS_S_BAD_NAMETYPE = 0x30000,
  VGSS_S_BAD_BINDINGS = 0x40000,
  VGSS_S_BAD_STATUS = 0x50000,  // the context is not established
  VGSS_S_BAD_SIG = 0x60000,
  VGSS_S_NO_CRED = 0x70000,
  VGSS_S_NO_CONTEXT = 0x80000,  // a step after a failed one
  VGSS_S_DEFECTIVE_TOKEN = 0x90000,
  VGSS_S_DEFECTIVE_CREDENTIAL = 0xA0000,
  VGSS_S_CREDENTIALS_EXPIRED = 0xB0000,
  VGSS_S_CONTEXT_EXPIRED = 0xC0000,
  VGSS_S_FAILURE = 0xD0000,  // the minor status says more
  VGSS_S_BAD_QOP = 0xE0000,
  VGSS_S_UNAUTHORIZED = 0xF0000,
  VGSS_S_UNAVAILABLE = 0x100000,
  VGSS_S_DUPLICATE_ELEMENT = 0x110000,
  VGSS_S_NAME_NOT_MN = 0x120000,
  VGSS_S_LOAD_FAILED = 0x650000,
  VGSS_S_NO_MEMORY = 0x660000,
  VGSS_S_CONTEXT_TREE = 0x670000,
  VGSS_S_CANCELLED = 0x680000,
  VGSS_S_BAD_VERSION = 0x690000,
};
constexpr bool VGSS_Failed(uint32_t status) { return status > 0xFFFF; }

enum VGSS_Usage : uint32_t { VGSS_INITIATE = 1, VGSS_ACCEPT };
enum VGSS_Prompt : uint8_t { VGSS_PROMPT_NEVER, VGSS_PROMPT_IF_NEEDED, VGSS_PROMPT_ALWAYS };
// The claimed name is the one that a client has given, whether or not it could prove it.
enum VGSS_Item : uint32_t { VGSS_USER_NAME = 1, VGSS_USER_ID, VGSS_CLAIMED_USER_NAME };
enum VGSS_LoadType : uint32_t { VGSS_LOAD_LIBRARY = 1, VGSS_BUILT_IN };
// Stands for no principal.
inline constexpr char VGSS_DEFAULT_PRINCIPAL[] = "VGSS_DEFAULT_PRINCIPAL";

// How a mechanism asks the service about a user who has proved who they are, before it changes
// anything for them. The service hands it over as the attribute kBRSEC_ATTRIB_ADMISSION.
struct VGSS_Admission {
  bool (*admits)(const void* service, const char* user);
  const void* service;
};

using VGSS_InitRoutine = uint32_t (*)(IVGSS* mechanism, uint32_t* minor);

// One instance serves all contexts of a table, on any thread. `context` and `credentials` are the
// mechanism's own handles. An output token stays the mechanism's until ReleaseOutputToken.
struct IVGSS {
  char name[32];  // the provider's
  void* privateData;
  void* library;
  VGSS_InitRoutine Init;

  uint32_t (*Terminate)(IVGSS*, uint32_t* minor);
  uint32_t (*AcquireCredentials)(IVGSS*, void** credentials, const char* principal,
                                 const char* providerMechanism, uint32_t usage, uint32_t* minor);
  uint32_t (*ReleaseCredentials)(IVGSS*, void** credentials, uint32_t* minor);
  uint32_t (*CreateContext)(IVGSS*, const char* mechanismName, void** context, uint32_t* minor);
  uint32_t (*InitSecContext)(IVGSS*, void** context, void* credentials, uint8_t prompt,
                             const char* target, const char* providerMechanism,
                             uint32_t inputLength, const void* input, uint32_t* outputLength,
                             void** output, uint32_t* minor);
  uint32_t (*AcceptSecContext)(IVGSS*, void** context, void* credentials, uint32_t inputLength,
                               const void* input, uint32_t* outputLength, void** output,
                               uint32_t* minor);
  uint32_t (*InquireContext)(IVGSS*, void* context, void* credentials, void* buffer, uint32_t size,
                             uint32_t item, uint32_t* minor);
  uint32_t (*ProcessContextToken)(IVGSS*, void** context, uint32_t inputLength, const void* input,
                                  uint32_t* minor);
  uint32_t (*DeleteContext)(IVGSS*, void** context, uint32_t* minor);
  uint32_t (*ReleaseOutputToken)(IVGSS*, void** context, uint32_t* minor);
  uint32_t (*Impersonate)(IVGSS*, void* context, void* credentials, uint32_t* minor);
  uint32_t (*RevertToSelf)(IVGSS*, void* context, void* credentials, uint32_t* minor);

  // The rest are optional, but Unwrap needs FreeBuffer.
  uint32_t (*GetContextAttributes)(IVGSS*, void* context, BREM_AttrList** attributes,
                                   uint32_t* minor);
  uint32_t (*SetContextAttributes)(IVGSS*, void* context, BREM_AttrList* attributes,
                                   uint32_t* minor);
  uint32_t (*Wrap)(IVGSS*, void* context, STRM_Stream*, const void* data, uint32_t length,
                   uint32_t* minor);
  uint32_t (*Unwrap)(IVGSS*, void* context, STRM_Stream*, void** data, uint32_t* length,
                     uint32_t* minor);
  uint32_t (*FreeBuffer)(IVGSS*, void* context, void* data, uint32_t* minor);
  uint32_t (*DisplayStatusSB)(IVGSS*, void* context, MSGMGR_Handle*, uint16_t language,
                              uint32_t status, uint32_t minor, char* buffer, uint32_t* size);
  uint32_t (*CompletePrincipal)(IVGSS*, const char* principal, const char* providerMechanism,
                                char** completed, uint32_t* minor);
  uint32_t (*GetErrorStack)(IVGSS*, void* context, ERRLIB_ErrorStack** stack);
  uint32_t (*DisplayStatus)(IVGSS*, void* context, MSGWICU_Handle*, const char* locale,
                            uint32_t status, uint32_t minor, char16_t* buffer, uint32_t bytes);
};
static_assert(sizeof(IVGSS) == 32 + 24 * sizeof(void*));

struct VGSS_MechRow {
  const char* name;               // what callers ask for, in any case
  const char* providerName;       // rows that share it share one instance
  const char* providerMechanism;  // handed to the mechanism; may be null
  uint32_t loadType;
  VGSS_InitRoutine builtIn;
  const char* locator;  // the library
  const char* initRoutine;
};

struct VGSS_MechTable {
  CNTXT_Context* node;  // the loaded instances are its children
  CS_CriticalSection lock;
  int32_t count;
  const VGSS_MechRow* rows;
};

// These two return kOk or kFailed. The table copies its rows, and its end terminates and unloads
// its mechanisms.
SVCLAYER_API uint32_t VGSS_MechTable_Create(CNTXT_Context* parent, const VGSS_MechRow* rows,
                                            int32_t count, VGSS_MechTable** table,
                                            ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t VGSS_MechTable_Destroy(VGSS_MechTable* table, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t VGSS_GetMechanism(VGSS_MechTable* table, const char* name, IVGSS** mechanism,
                                        const char** providerMechanism, uint32_t* minor);

struct VGSS_Context;

// Destroy the context whenever one was handed out, also after a failure.
SVCLAYER_API uint32_t VGSS_Create(VGSS_MechTable* table, const char* name, VGSS_Context** context,
                                  uint32_t* minor);
SVCLAYER_API uint32_t VGSS_Destroy(VGSS_Context* context, uint32_t* minor);

// One step of the client and of the server. A principal may be null or empty.
SVCLAYER_API uint32_t VGSS_InitContext(VGSS_Context* context, const char* principal,
                                       const char* target, uint8_t prompt, uint32_t inputLength,
                                       const void* input, uint32_t* outputLength, void** output,
                                       uint32_t* minor);
SVCLAYER_API uint32_t VGSS_AcceptContext(VGSS_Context* context, const char* principal,
                                         uint32_t inputLength, const void* input,
                                         uint32_t* outputLength, void** output, uint32_t* minor);
// Releases the output token of the last step.
SVCLAYER_API void VGSS_FreeContextData(VGSS_Context* context, uint32_t* minor);
SVCLAYER_API uint32_t VGSS_SetContextAttributes(VGSS_Context* context, BREM_AttrList* attributes,
                                                uint32_t* minor);
// `completed` is null or a block to give to MMFLAT_Free.
SVCLAYER_API uint32_t VGSS_CompletePrincipal(VGSS_Context* context, const char* principal,
                                             char** completed, uint32_t* minor);

// After a step of the server that failed. False when the mechanism doesn't tell.
SVCLAYER_API bool VGSS_GetClaimedUser(VGSS_Context* context, char* buffer, uint32_t size);

// For established contexts only. The attributes stay the mechanism's and may be null.
SVCLAYER_API uint32_t VGSS_InquireContext(VGSS_Context* context, void* buffer, uint32_t size,
                                          uint32_t item, uint32_t* minor);
SVCLAYER_API uint32_t VGSS_ImpersonateUser(VGSS_Context* context, uint32_t* minor);
SVCLAYER_API uint32_t VGSS_RevertToSelf(VGSS_Context* context, uint32_t* minor);
SVCLAYER_API uint32_t VGSS_GetContextAttributes(VGSS_Context* context, BREM_AttrList** attributes,
                                                uint32_t* minor);

// Tokens on the wire. `data` comes out as null or a block to give to MMFLAT_Free.
SVCLAYER_API uint32_t VGSS_WrapToStream(VGSS_Context* context, STRM_Stream* stream,
                                        const void* data, uint32_t length, uint32_t* minor);
SVCLAYER_API uint32_t VGSS_UnwrapFromStream(VGSS_Context* context, STRM_Stream* stream, void** data,
                                            uint32_t* length, uint32_t* minor);

// `context` may be null.
SVCLAYER_API void VGSS_DisplayStatus(VGSS_Context* context, MSGWICU_Handle* messages,
                                     const char* locale, uint32_t status, uint32_t minor,
                                     char16_t* buffer, uint32_t bytes);
SVCLAYER_API uint32_t VGSS_StatusToMsgNr(VGSS_Context* context, uint32_t status, uint32_t reserved,
                                         int32_t* global, uint32_t* minor);
