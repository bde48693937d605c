// Loaded mechanisms are the children of their table's node in the context tree.
#include "svclayer/runtime/security.h"

#include <algorithm>
#include <deque>
#include <string>
#include <vector>

#include "platform/text.h"
#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/owned.h"
#include "svclayer/runtime/system.h"

using namespace svclayer;
using platform::viewOf;

struct VGSS_Context {
  enum State { kInitial, kEstablished, kBroken };
  IVGSS* mechanism = nullptr;
  void* handle = nullptr;
  void* credentials = nullptr;
  State state = kInitial;
  std::string providerMechanism;
};

namespace {

// In the order of their messages, from 1 on; one more message stands for any other status.
constexpr uint32_t kStatuses[] = {VGSS_S_CALL_INACCESSIBLE_READ,
                                  VGSS_S_CALL_INACCESSIBLE_WRITE,
                                  VGSS_S_CALL_BAD_STRUCTURE,
                                  VGSS_S_BAD_MECH,
                                  VGSS_S_BAD_NAME,
                                  VGSS_S_BAD_NAMETYPE,
                                  VGSS_S_BAD_BINDINGS,
                                  VGSS_S_BAD_STATUS,
                                  VGSS_S_BAD_SIG,
                                  VGSS_S_NO_CRED,
                                  VGSS_S_NO_CONTEXT,
                                  VGSS_S_DEFECTIVE_TOKEN,
                                  VGSS_S_DEFECTIVE_CREDENTIAL,
                                  VGSS_S_CREDENTIALS_EXPIRED,
                                  VGSS_S_CONTEXT_EXPIRED,
                                  VGSS_S_FAILURE,
                                  VGSS_S_BAD_QOP,
                                  VGSS_S_UNAUTHORIZED,
                                  VGSS_S_UNAVAILABLE,
                                  VGSS_S_DUPLICATE_ELEMENT,
                                  VGSS_S_NAME_NOT_MN,
                                  VGSS_S_LOAD_FAILED,
                                  VGSS_S_NO_MEMORY,
                                  VGSS_S_CONTEXT_TREE,
                                  VGSS_S_CANCELLED,
                                  VGSS_S_BAD_VERSION};

int32_t messageOf(uint32_t status) {
  return static_cast<int32_t>(std::ranges::find(kStatuses, status) - kStatuses) + 1;
}

// A table that owns its rows.
struct CopiedTable : VGSS_MechTable {
  std::vector<VGSS_MechRow> copies;
  std::deque<std::string> texts;
};

struct Unloader {
  void operator()(IVGSS* mechanism) const {
    if (mechanism->library) SHLBUnload(&mechanism->library, nullptr);
    delete mechanism;
  }
};
using Mechanism = std::unique_ptr<IVGSS, Unloader>;

// Calls an operation of the mechanism, or answers `absent` when it has none.
template <typename Operation, typename... Arguments>
uint32_t call(IVGSS* mechanism, Operation IVGSS::*operation, uint32_t absent, uint32_t* minor,
              Arguments... arguments) {
  *minor = 0;
  return mechanism->*operation ? (mechanism->*operation)(mechanism, arguments..., minor) : absent;
}

template <typename Operation, typename... Arguments>
uint32_t callIfEstablished(VGSS_Context* context, Operation IVGSS::*operation, uint32_t absent,
                           uint32_t* minor, Arguments... arguments) {
  *minor = 0;
  if (context->state != VGSS_Context::kEstablished) return VGSS_S_BAD_STATUS;
  return call(context->mechanism, operation, absent, minor, context->handle, arguments...);
}

IVGSS* mechanismAt(CNTXT_Context* node) {
  void* mechanism = nullptr;
  CNTXT_GetUserData(node, &mechanism, nullptr);
  return static_cast<IVGSS*>(mechanism);
}

uint32_t load(const VGSS_MechRow& row, IVGSS& mechanism) {
  if (row.loadType == VGSS_BUILT_IN) {
    mechanism.Init = row.builtIn;
  } else if (row.loadType == VGSS_LOAD_LIBRARY) {
    void* routine = nullptr;
    if (SHLBLoad(row.locator, &mechanism.library, nullptr) == kOk)
      SHLBGetEntryPoint(&mechanism.library, row.initRoutine, &routine, nullptr);
    mechanism.Init = reinterpret_cast<VGSS_InitRoutine>(routine);
  } else {
    return VGSS_S_BAD_MECH;
  }
  return mechanism.Init ? VGSS_S_COMPLETE : VGSS_S_LOAD_FAILED;
}

uint32_t findOrLoad(CNTXT_Context* parent, const VGSS_MechRow& row, IVGSS** result,
                    uint32_t* minor) {
  Mechanism mechanism(new (std::nothrow) IVGSS{});
  if (!mechanism) return VGSS_S_NO_MEMORY;
  platform::copyTerminated(viewOf(row.providerName), mechanism->name, sizeof mechanism->name);

  const auto hasName = [](CNTXT_Context* node, int32_t, void* name, bool* found,
                          ERRLIB_ErrorStack*) {
    *found = platform::equalsIgnoreCase(mechanismAt(node)->name, static_cast<char*>(name));
    return kOk;
  };
  CNTXT_Context* node;
  if (CNTXT_Traverse(parent, kMechanismContext, kWalkChildren, hasName, mechanism->name, &node,
                     nullptr) != kOk)
    return VGSS_S_CONTEXT_TREE;
  if (node) {
    *result = mechanismAt(node);
    return VGSS_S_COMPLETE;
  }

  if (const uint32_t status = load(row, *mechanism)) return status;
  if (const uint32_t status = mechanism->Init(mechanism.get(), minor)) return status;
  if (CNTXT_New(parent, kMechanismContext, mechanism.get(), 0, &node, nullptr, nullptr) != kOk) {
    call(mechanism.get(), &IVGSS::Terminate, VGSS_S_COMPLETE, minor);
    return VGSS_S_NO_MEMORY;
  }
  *result = mechanism.release();
  return VGSS_S_COMPLETE;
}

// What the two sides share of a step; `negotiate` is the side's own operation.
template <typename Negotiate>
uint32_t step(VGSS_Context& context, VGSS_Usage usage, const char* principal, uint32_t inputLength,
              const void* input, uint32_t* outputLength, void** output, uint32_t* minor,
              Negotiate negotiate) {
  *outputLength = *minor = 0;
  *output = nullptr;
  if (context.state == VGSS_Context::kBroken) return VGSS_S_NO_CONTEXT;
  if (!context.credentials) {
    const uint32_t status =
        call(context.mechanism, &IVGSS::AcquireCredentials, VGSS_S_UNAVAILABLE, minor,
             &context.credentials, viewOf(principal).empty() ? VGSS_DEFAULT_PRINCIPAL : principal,
             context.providerMechanism.c_str(), usage);
    if (VGSS_Failed(status)) return status;
  }
  // A token that comes after the negotiation has ended is only shown to the mechanism.
  if (context.state == VGSS_Context::kEstablished)
    return call(context.mechanism, &IVGSS::ProcessContextToken, VGSS_S_UNAVAILABLE, minor,
                &context.handle, inputLength, input);
  const uint32_t status = negotiate();
  if (status == VGSS_S_COMPLETE) context.state = VGSS_Context::kEstablished;
  if (VGSS_Failed(status)) context.state = VGSS_Context::kBroken;
  return status;
}

uint32_t handOut(std::string_view token, void** data, uint32_t* length) {
  if (token.empty()) return VGSS_S_COMPLETE;
  if (!(*data = MMFLAT_New(token.size()))) return VGSS_S_NO_MEMORY;
  *length = static_cast<uint32_t>(token.copy(static_cast<char*>(*data), token.size()));
  return VGSS_S_COMPLETE;
}

}  // namespace

uint32_t VGSS_MechTable_Create(CNTXT_Context* parent, const VGSS_MechRow* rows, int32_t count,
                               VGSS_MechTable** result, ERRLIB_ErrorStack* stack) {
  return reportingMemory(stack, [&] {
    auto table = std::make_unique<CopiedTable>();
    table->copies.assign(rows, rows + std::max(count, 0));
    for (VGSS_MechRow& row : table->copies)
      for (const char** text :
           {&row.name, &row.providerName, &row.providerMechanism, &row.locator, &row.initRoutine})
        *text = table->texts.emplace_back(viewOf(*text)).c_str();
    table->rows = table->copies.data();
    table->count = static_cast<int32_t>(table->copies.size());
    if (CNTXT_New(parent, kMechanismTableContext, table.get(), 0, &table->node, nullptr, stack) !=
        kOk)
      return kFailed;
    CS_Init(&table->lock, stack);
    *result = table.release();
    return kOk;
  });
}

uint32_t VGSS_MechTable_Destroy(VGSS_MechTable* table, ERRLIB_ErrorStack* stack) {
  const auto unload = [](CNTXT_Context* node, int32_t, void*, bool*, ERRLIB_ErrorStack*) {
    const Mechanism mechanism(mechanismAt(node));
    uint32_t minor;
    call(mechanism.get(), &IVGSS::Terminate, VGSS_S_COMPLETE, &minor);
    return kOk;
  };
  if (!table || CNTXT_Traverse(table->node, kMechanismContext, kWalkChildren, unload, nullptr,
                               nullptr, stack) != kOk)
    return kFailed;
  const uint32_t result = CNTXT_Free(table->node, kFreeSubtree, stack);
  CS_Delete(&table->lock, stack);
  delete static_cast<CopiedTable*>(table);
  return result;
}

uint32_t VGSS_GetMechanism(VGSS_MechTable* table, const char* name, IVGSS** mechanism,
                           const char** providerMechanism, uint32_t* minor) {
  *minor = 0;
  for (const VGSS_MechRow& row : std::span(table->rows, std::max(table->count, 0))) {
    if (!platform::equalsIgnoreCase(viewOf(row.name), viewOf(name))) continue;
    if (providerMechanism) *providerMechanism = row.providerMechanism;
    CS_Enter(&table->lock, nullptr);
    const uint32_t status = findOrLoad(table->node, row, mechanism, minor);
    CS_Leave(&table->lock, nullptr);
    return status;
  }
  return VGSS_S_BAD_MECH;
}

uint32_t VGSS_Create(VGSS_MechTable* table, const char* name, VGSS_Context** context,
                     uint32_t* minor) {
  *context = nullptr;
  IVGSS* mechanism;
  const char* providerMechanism;
  if (const uint32_t status = VGSS_GetMechanism(table, name, &mechanism, &providerMechanism, minor))
    return status;
  const auto create = [&] {
    *context = new VGSS_Context{.mechanism = mechanism,
                                .providerMechanism = std::string(viewOf(providerMechanism))};
    return call(mechanism, &IVGSS::CreateContext, VGSS_S_UNAVAILABLE, minor, name,
                &(*context)->handle);
  };
  return reportingMemory(nullptr, create, uint32_t{VGSS_S_NO_MEMORY});
}

uint32_t VGSS_Destroy(VGSS_Context* context, uint32_t* minor) {
  uint32_t status = VGSS_S_COMPLETE;
  if (context && context->credentials)
    status =
        call(context->mechanism, &IVGSS::ReleaseCredentials, status, minor, &context->credentials);
  if (context && context->handle)
    status = call(context->mechanism, &IVGSS::DeleteContext, status, minor, &context->handle);
  delete context;
  return status;
}

uint32_t VGSS_InitContext(VGSS_Context* context, const char* principal, const char* target,
                          uint8_t prompt, uint32_t inputLength, const void* input,
                          uint32_t* outputLength, void** output, uint32_t* minor) {
  return step(
      *context, VGSS_INITIATE, principal, inputLength, input, outputLength, output, minor, [&] {
        return call(context->mechanism, &IVGSS::InitSecContext, VGSS_S_UNAVAILABLE, minor,
                    &context->handle, context->credentials, prompt, target,
                    context->providerMechanism.c_str(), inputLength, input, outputLength, output);
      });
}

uint32_t VGSS_AcceptContext(VGSS_Context* context, const char* principal, uint32_t inputLength,
                            const void* input, uint32_t* outputLength, void** output,
                            uint32_t* minor) {
  return step(*context, VGSS_ACCEPT, principal, inputLength, input, outputLength, output, minor,
              [&] {
                return call(context->mechanism, &IVGSS::AcceptSecContext, VGSS_S_UNAVAILABLE, minor,
                            &context->handle, context->credentials, inputLength, input,
                            outputLength, output);
              });
}

void VGSS_FreeContextData(VGSS_Context* context, uint32_t* minor) {
  call(context->mechanism, &IVGSS::ReleaseOutputToken, VGSS_S_COMPLETE, minor, &context->handle);
}

uint32_t VGSS_SetContextAttributes(VGSS_Context* context, BREM_AttrList* attributes,
                                   uint32_t* minor) {
  return call(context->mechanism, &IVGSS::SetContextAttributes, VGSS_S_COMPLETE, minor,
              context->handle, attributes);
}

uint32_t VGSS_CompletePrincipal(VGSS_Context* context, const char* principal, char** completed,
                                uint32_t* minor) {
  *completed = nullptr;
  return call(context->mechanism, &IVGSS::CompletePrincipal, VGSS_S_COMPLETE, minor, principal,
              context->providerMechanism.c_str(), completed);
}

uint32_t VGSS_InquireContext(VGSS_Context* context, void* buffer, uint32_t size, uint32_t item,
                             uint32_t* minor) {
  return callIfEstablished(context, &IVGSS::InquireContext, VGSS_S_UNAVAILABLE, minor,
                           context->credentials, buffer, size, item);
}

bool VGSS_GetClaimedUser(VGSS_Context* context, char* buffer, uint32_t size) {
  uint32_t minor;
  return context->handle && call(context->mechanism, &IVGSS::InquireContext, VGSS_S_UNAVAILABLE,
                                 &minor, context->handle, context->credentials, buffer, size,
                                 VGSS_CLAIMED_USER_NAME) == VGSS_S_COMPLETE;
}

uint32_t VGSS_ImpersonateUser(VGSS_Context* context, uint32_t* minor) {
  return callIfEstablished(context, &IVGSS::Impersonate, VGSS_S_UNAVAILABLE, minor,
                           context->credentials);
}

uint32_t VGSS_RevertToSelf(VGSS_Context* context, uint32_t* minor) {
  return callIfEstablished(context, &IVGSS::RevertToSelf, VGSS_S_UNAVAILABLE, minor,
                           context->credentials);
}

uint32_t VGSS_GetContextAttributes(VGSS_Context* context, BREM_AttrList** attributes,
                                   uint32_t* minor) {
  *attributes = nullptr;
  return callIfEstablished(context, &IVGSS::GetContextAttributes, VGSS_S_COMPLETE, minor,
                           attributes);
}

uint32_t VGSS_WrapToStream(VGSS_Context* context, STRM_Stream* stream, const void* data,
                           uint32_t length, uint32_t* minor) {
  if (!context->mechanism->Wrap) stream->putBinary({static_cast<const char*>(data), length});
  return call(context->mechanism, &IVGSS::Wrap, VGSS_S_COMPLETE, minor, context->handle, stream,
              data, length);
}

uint32_t VGSS_UnwrapFromStream(VGSS_Context* context, STRM_Stream* stream, void** data,
                               uint32_t* length, uint32_t* minor) {
  *data = nullptr;
  *length = *minor = 0;
  IVGSS* mechanism = context->mechanism;
  if (!mechanism->Unwrap) {
    const std::string_view token = stream->getBinary();
    return token.data() ? handOut(token, data, length) : VGSS_S_DEFECTIVE_TOKEN;
  }
  void* token = nullptr;
  uint32_t tokenLength = 0, ignored;
  uint32_t status =
      mechanism->Unwrap(mechanism, context->handle, stream, &token, &tokenLength, minor);
  if (VGSS_Failed(status)) return status;
  if (stream->error == STRM_Stream::kUnderflow)
    status = VGSS_S_DEFECTIVE_TOKEN;
  else if (const uint32_t failure = handOut({static_cast<char*>(token), tokenLength}, data, length))
    status = failure;
  call(mechanism, &IVGSS::FreeBuffer, VGSS_S_COMPLETE, &ignored, context->handle, token);
  return status;
}

void VGSS_DisplayStatus(VGSS_Context* context, MSGWICU_Handle* messages, const char* locale,
                        uint32_t status, uint32_t minor, char16_t* buffer, uint32_t bytes) {
  if (bytes < sizeof(char16_t)) return;
  buffer[0] = 0;
  if (status == VGSS_S_COMPLETE) return;
  IVGSS* mechanism = context ? context->mechanism : nullptr;
  if (status == VGSS_S_FAILURE && mechanism && mechanism->DisplayStatus &&
      mechanism->DisplayStatus(mechanism, context->handle, messages, locale, status, minor, buffer,
                               bytes) == 0)
    return;
  // Only the general failure's text takes the argument.
  MSGWICU_MessageU2_Get_Args(messages, kSecurityModule, messageOf(status), locale, buffer, bytes,
                             nullptr, minor);
}

uint32_t VGSS_StatusToMsgNr(VGSS_Context*, uint32_t status, uint32_t, int32_t* global,
                            uint32_t* minor) {
  *minor = 0;
  return MSGMGR_CVMsgNr_Generate(kSecurityModule, messageOf(status), global, nullptr) == kOk
             ? VGSS_S_COMPLETE
             : VGSS_S_FAILURE;
}
