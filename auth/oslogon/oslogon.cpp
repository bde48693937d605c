// The mechanism by which a client proves an account of the service's machine with a name and a
// password. This file has its slots; a context is a Negotiation, and nothing else is kept.
#include <cstdarg>
#include <cstring>

#include "auth/mechanism.h"
#include "auth/oslogon/negotiation.h"
#include "platform/text.h"

using namespace auth;
using namespace svclayer;

namespace {

Negotiation& negotiationOf(void* context) {
  require(context, VGSS_S_NO_CONTEXT);
  return *static_cast<Negotiation*>(context);
}

// A null pointer gives an empty view whatever length comes with it, so a first call without input
// is an empty token.
std::string_view bytesOf(const void* data, uint32_t length) {
  return {static_cast<const char*>(data), data ? length : 0};
}

// Both steps run through here. The outputs are cleared first, so a step that throws reports no
// token. The context is looked up inside guarded because negotiationOf throws on a null one. The
// bytes stay the negotiation's own: the caller borrows them and ends the loan with
// releaseOutputToken.
template <typename Step>
uint32_t runStep(void* context, uint32_t* outputLength, void** output, uint32_t* minor, Step step) {
  *outputLength = 0;
  *output = nullptr;
  return guarded(minor, [&] {
    Negotiation& negotiation = negotiationOf(context);
    const uint32_t status = step(negotiation);
    // A step can end without anything to send; the length then stays 0 and the pointer null.
    if (negotiation.output) {
      *outputLength = negotiation.output->size();
      *output = negotiation.output->data();
    }
    return status;
  });
}

uint32_t createContext(IVGSS*, const char* mechanismName, void** context, uint32_t* minor) {
  *context = nullptr;
  // Ownership passes to the caller as a bare pointer and is taken back by destroy<Negotiation> in
  // the DeleteContext slot. If the constructor throws, nothing is assigned and the context stays
  // null.
  return guarded(minor, [&] { *context = std::make_unique<Negotiation>(mechanismName).release(); });
}

uint32_t initSecContext(IVGSS*, void** context, void*, uint8_t prompt, const char*, const char*,
                        uint32_t inputLength, const void* input, uint32_t* outputLength,
                        void** output, uint32_t* minor) {
  // The handle is only read. Every round must come with the same context, as the negotiation's
  // state carries over from one step to the next.
  return runStep(*context, outputLength, output, minor, [&](Negotiation& negotiation) {
    return negotiation.initiate(static_cast<VGSS_Prompt>(prompt), bytesOf(input, inputLength));
  });
}

uint32_t acceptSecContext(IVGSS*, void** context, void*, uint32_t inputLength, const void* input,
                          uint32_t* outputLength, void** output, uint32_t* minor) {
  return runStep(*context, outputLength, output, minor, [&](Negotiation& negotiation) {
    return negotiation.accept(bytesOf(input, inputLength));
  });
}

uint32_t releaseOutputToken(IVGSS*, void** context, uint32_t* minor) {
  // Resetting destroys the TokenBlock, which overwrites its bytes before freeing them. The pointer
  // that runStep gave out is dead from here on.
  return guarded(minor, [&] { negotiationOf(*context).output.reset(); });
}

// The two names are written as terminated text, the user's number as the raw bytes of a uint32_t.
// The claimed name can be asked for early, while the proved one needs a complete logon.
uint32_t inquireContext(IVGSS*, void* context, void*, void* buffer, uint32_t size, uint32_t item,
                        uint32_t* minor) {
  return guarded(minor, [&] {
    Negotiation& negotiation = negotiationOf(context);
    if (item == VGSS_USER_NAME || item == VGSS_CLAIMED_USER_NAME) {
      platform::copyTerminated(
          item == VGSS_USER_NAME ? negotiation.userName() : negotiation.claimedUserName(),
          static_cast<char*>(buffer), size);
      return;
    }
    uint32_t id = 0;
    // The order of the tests matters: an unknown item or a buffer under 4 bytes fails before the
    // user is asked for, and the copy below relies on the size check. A failed lookup leaves its
    // record on the negotiation's stack.
    require(item == VGSS_USER_ID && size >= sizeof id &&
                UAM_User_GetUid(negotiation.user(), id, negotiation.errors()) == kOk,
            VGSS_S_FAILURE);
    // The caller's buffer is untyped and may not be aligned for an integer, hence the byte copy.
    std::memcpy(buffer, &id, sizeof id);
  });
}

// The impersonation is kept in the negotiation's UAM_User and acts on the calling thread, so
// revertToSelf has to be called with the same context and on the same thread.
uint32_t impersonate(IVGSS*, void* context, void*, uint32_t* minor) {
  return guarded(minor, [&] {
    Negotiation& negotiation = negotiationOf(context);
    require(UAM_User_Impersonate(negotiation.user(), negotiation.errors()) == kOk, VGSS_S_FAILURE);
  });
}

uint32_t revertToSelf(IVGSS*, void* context, void*, uint32_t* minor) {
  return guarded(minor, [&] { UAM_User_Revert(negotiationOf(context).user()); });
}

uint32_t getAttributes(IVGSS*, void* context, BREM_AttrList** attributes, uint32_t* minor) {
  // The list still belongs to the negotiation, so the caller must not use it after the context is
  // deleted. It is null when there are no attributes.
  return guarded(minor, [&] { *attributes = negotiationOf(context).attributes(); });
}

uint32_t setAttributes(IVGSS*, void* context, BREM_AttrList* attributes, uint32_t* minor) {
  return guarded(minor, [&] { negotiationOf(context).setAttributes(attributes); });
}

uint32_t wrap(IVGSS*, void* context, STRM_Stream* stream, const void* data, uint32_t length,
              uint32_t* minor) {
  return guarded(minor, [&] { negotiationOf(context).wrap(*stream, bytesOf(data, length)); });
}

// The two lists that were read are joined into one block in the memory form. That block belongs to
// the caller, who returns it through freeBuffer and not through releaseOutputToken.
uint32_t unwrap(IVGSS*, void* context, STRM_Stream* stream, void** data, uint32_t* length,
                uint32_t* minor) {
  return guarded(minor, [&] {
    const Token token = negotiationOf(context).unwrap(*stream);
    TokenBlock block(*token.entries.get(), *token.echoed.get());
    *length = block.size();
    *data = block.release();
  });
}

uint32_t freeBuffer(IVGSS*, void*, void* data, uint32_t* minor) {
  // No length is needed, since discard works out the extent from the heads of the two lists. Null
  // is ignored.
  return guarded(minor, [&] { TokenBlock::discard(data); });
}

// Gives null for a null context where negotiationOf would throw, because its callers run outside
// guarded.
ERRLIB_ErrorStack* errorsOf(void* context) {
  return context ? static_cast<Negotiation*>(context)->errors() : nullptr;
}

uint32_t getErrorStack(IVGSS*, void* context, ERRLIB_ErrorStack** stack) {
  // The single equals sign is meant: the stack is stored for the caller and then tested for null.
  return (*stack = errorsOf(context)) ? VGSS_S_COMPLETE : VGSS_S_NO_CONTEXT;
}

// Null when the status needs no explaining, or nothing explains it.
Owned<ERRLIB_Error> takeReason(void* context, uint32_t status) {
  Owned<ERRLIB_Error> error;
  // Only VGSS_S_FAILURE has its reasons on the stack; for other statuses the result stays empty
  // and the display slots answer with a failure.
  if (context && status == VGSS_S_FAILURE)
    ERRLIB_ErrorStack_GetLastError(errorsOf(context), into(error));
  return error;
}

// Leaves the stack as it is, whereas the narrow form clears it.
uint32_t displayStatus(IVGSS*, void* context, MSGWICU_Handle* messages, const char* locale,
                       uint32_t status, uint32_t, char16_t* buffer, uint32_t bytes) {
  const Owned<ERRLIB_Error> error = takeReason(context, status);
  if (!error) return VGSS_S_FAILURE;
  MSGWICU_MessageU2_Get_Args(messages, error->Origin, error->Id, locale, buffer, bytes, nullptr,
                             error->Params);
  return VGSS_S_COMPLETE;
}

// MSGMGR_Message_Get wants a va_list, which only a function with variable arguments can make. The
// caller passes the record's Params as the one such argument.
void getNarrowText(MSGMGR_Handle* messages, const ERRLIB_Error& error, uint16_t language,
                   char* buffer, uint32_t* size, ...) {
  va_list arguments;
  va_start(arguments, size);
  MSGMGR_Message_Get(messages, error.Origin, error.Id, language, buffer, size, nullptr, arguments);
  va_end(arguments);
}

// The size goes both ways: the buffer's capacity on entry, and on return the length of the text
// with its terminator, so "abc" gives 4.
uint32_t displayNarrowStatus(IVGSS*, void* context, MSGMGR_Handle* messages, uint16_t language,
                             uint32_t status, uint32_t, char* buffer, uint32_t* size) {
  const Owned<ERRLIB_Error> error = takeReason(context, status);
  // With a size of 0 there is no room even for the terminator.
  if (!error || *size == 0) return VGSS_S_FAILURE;
  // The record is held by its own owner, so the text can still be made from it once the stack is
  // empty.
  ERRLIB_ErrorStack_Clear(errorsOf(context));
  getNarrowText(messages, *error, language, buffer, size, error->Params);
  *size = std::strlen(buffer) + 1;
  return VGSS_S_COMPLETE;
}

}  // namespace

// Only fills the table of slots. It allocates nothing, which is why Terminate can simply answer
// that it is complete.
SVCLAYER_API uint32_t CVGSS_OSLogon_Init(IVGSS* mechanism, uint32_t* minor) {
  mechanism->Init = CVGSS_OSLogon_Init;
  mechanism->Terminate = kAnswer<VGSS_S_COMPLETE>;
  // There are no separate credentials to acquire: they come with the context, and both step slots
  // ignore the argument for a credentials handle.
  mechanism->AcquireCredentials = kNoHandle;
  mechanism->ReleaseCredentials = kNoHandle;
  mechanism->CreateContext = createContext;
  mechanism->InitSecContext = initSecContext;
  mechanism->AcceptSecContext = acceptSecContext;
  mechanism->InquireContext = inquireContext;
  mechanism->ProcessContextToken = kAnswer<VGSS_S_FAILURE>;
  // Must name the same type that createContext makes, as the context travels as a void pointer.
  mechanism->DeleteContext = destroy<Negotiation>;
  mechanism->ReleaseOutputToken = releaseOutputToken;
  mechanism->Impersonate = impersonate;
  mechanism->RevertToSelf = revertToSelf;
  mechanism->GetContextAttributes = getAttributes;
  mechanism->SetContextAttributes = setAttributes;
  mechanism->Wrap = wrap;
  mechanism->Unwrap = unwrap;
  mechanism->FreeBuffer = freeBuffer;
  mechanism->DisplayStatusSB = displayNarrowStatus;
  mechanism->GetErrorStack = getErrorStack;
  mechanism->DisplayStatus = displayStatus;
  *minor = 0;
  return VGSS_S_COMPLETE;
}
