// Takes the place of the runtime's function, and calls it.
#include "tests/admin/net/watched_buffers.h"

#include <dlfcn.h>

#include "svclayer/runtime/buffers.h"

uint32_t BUFMGR_Buf_Resize(BUFMGR_Buffer* buffer, uint32_t size, ERRLIB_ErrorStack* stack) {
  static auto* const resize =
      reinterpret_cast<decltype(BUFMGR_Buf_Resize)*>(dlsym(RTLD_NEXT, "BUFMGR_Buf_Resize"));
  if (size > network::largestResize) network::largestResize = size;
  return size > network::resizeLimit ? svclayer::kFailed : resize(buffer, size, stack);
}
