// A mechanism of two rounds, for tests of the service's half: the first token names the user and is
// answered with a question; the second must be the right answer.
#include <cstring>
#include <memory>
#include <string>

#include "svclayer/runtime/security.h"

namespace {

char question[] = "password?";

std::string& userOf(void* context) { return *static_cast<std::string*>(context); }

}  // namespace

// Each entry is a lambda without captures, which converts to a plain function pointer; `succeed`
// takes any arguments, so one body serves four different signatures.
SVCLAYER_API uint32_t RiddleInit(IVGSS* mechanism, uint32_t*) {
  const auto succeed = [](auto...) -> uint32_t { return VGSS_S_COMPLETE; };
  mechanism->Terminate = succeed;
  mechanism->AcquireCredentials = succeed;
  mechanism->ReleaseCredentials = succeed;
  // The one output token is the static `question`, so there is nothing to free.
  mechanism->ReleaseOutputToken = succeed;
  // The context is a heap string that starts empty; the caller holds it as a bare pointer until
  // DeleteContext takes it back into a unique_ptr.
  mechanism->CreateContext = [](IVGSS*, const char*, void** context, uint32_t*) -> uint32_t {
    *context = std::make_unique<std::string>().release();
    return VGSS_S_COMPLETE;
  };
  mechanism->DeleteContext = [](IVGSS*, void** context, uint32_t*) -> uint32_t {
    std::unique_ptr<std::string> owned(&userOf(*context));
    *context = nullptr;
    return VGSS_S_COMPLETE;
  };
  mechanism->AcceptSecContext = [](IVGSS*, void** context, void*, uint32_t length,
                                   const void* input, uint32_t* outputLength, void** output,
                                   uint32_t*) -> uint32_t {
    const std::string token(static_cast<const char*>(input), length);
    // The stored name also tells the round: while it is empty the token is taken as a name,
    // afterwards as the answer.
    if (!userOf(*context).empty())
      return token == "open sesame" ? VGSS_S_COMPLETE : VGSS_S_DEFECTIVE_CREDENTIAL;
    // The name must be stored before returning, or the answer would be taken for another name. The
    // question goes out as 9 bytes, without its closing zero.
    userOf(*context) = token;
    *output = question;
    *outputLength = std::strlen(question);
    return VGSS_S_CONTINUE_NEEDED;
  };
  mechanism->InquireContext = [](IVGSS*, void* context, void*, void* buffer, uint32_t size,
                                 uint32_t, uint32_t*) -> uint32_t {
    snprintf(static_cast<char*>(buffer), size, "%s", userOf(context).c_str());
    return VGSS_S_COMPLETE;
  };
  return VGSS_S_COMPLETE;
}
