// What the runtime's tests stand on: an error stack, a context tree and a started buffer manager.
#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/owned.h"

namespace svclayer {

// "01 FF" as two bytes.
inline std::string bytesOfHex(const std::string& digits) {
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 3)
    bytes += static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
  return bytes;
}

class RuntimeTest : public testing::Test {
 protected:
  RuntimeTest() {
    CNTXT_Init(&root, true, errors);
    BUFMGR_Create(root, &buffers, errors);
    BUFMGR_Start(buffers, errors);
    MSGWICU_Init(messages.get(), kMessageLibrary, "service", errors);
  }
  ~RuntimeTest() override {
    BUFMGR_Stop(buffers, errors);
    EXPECT_EQ(BUFMGR_Destroy(buffers, errors), kOk) << "a buffer was not freed";
    CNTXT_Exit(root, true, errors);
  }

  // Empties the stack into "module/number" pairs, and checks on the way that each has a text.
  std::string takeErrors() {
    std::string list;
    while (const auto error = takeFirstError(errors)) {
      const std::string name = std::to_string(error->Origin) + "/" + std::to_string(error->Id);
      char text[256];
      EXPECT_GT(MSGWICU_MessageSB_Get_NoArgs(messages.get(), error->Origin, error->Id, "ja_JP",
                                             text, sizeof text, nullptr),
                0)
          << name;
      list += (list.empty() ? "" : " ") + name;
    }
    return list;
  }

  Owned<STRM_Stream> writer(uint32_t size = 1, uint32_t growSize = 1) {
    auto stream = makeStream();
    STRM_SetPutMode(stream.get(), makeBuffer(buffers, size).release());
    STRM_SetGrowSize(stream.get(), growSize);
    return stream;
  }
  // The block ends with the payload, so a sanitizer sees any step beyond it.
  Owned<STRM_Stream> reader(std::string_view payload) {
    auto buffer = makeBuffer(buffers, payload.size() + 1);
    buffer->dataOffset = 1;
    buffer->length = payload.copy(reinterpret_cast<char*>(buffer->data) + 1, payload.size());
    auto stream = makeStream();
    STRM_SetGetMode(stream.get(), buffer.release());
    return stream;
  }
  static std::string written(const Owned<STRM_Stream>& stream) {
    return {stream->payload, stream->payload + stream->position};
  }
  static Owned<TransliterationHandle> between(const char* local, const char* remote) {
    const TranslitCodePages names{local, remote};
    return Owned<TransliterationHandle>(AllocTransliterationHandleIcu(&names, nullptr));
  }

  const Owned<ERRLIB_ErrorStack> stack = makeErrorStack();
  ERRLIB_ErrorStack* const errors = stack.get();
  const Owned<MSGWICU_Handle> messages{MSGWICU_Create(errors)};
  CNTXT_Context* root = nullptr;
  BUFMGR_Manager* buffers = nullptr;
};

}  // namespace svclayer
