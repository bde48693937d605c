// A context tree with a started buffer manager, for those who have no middleware client to bring
// one. It must outlive its buffers, and whatever else is registered under its root.
#pragma once

#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/owned.h"

namespace svclayer {

class BufferPool {
 public:
  BufferPool() {
    if (CNTXT_Init(into(root_), true, nullptr) != kOk) throw std::bad_alloc();
    if (BUFMGR_Create(root(), into(manager_), nullptr) != kOk) throw std::bad_alloc();
    BUFMGR_Start(manager_.get(), nullptr);
  }

  CNTXT_Context* root() const { return root_.get(); }
  Owned<BUFMGR_Buffer> makeBuffer(uint32_t size) const {
    return svclayer::makeBuffer(manager_.get(), size);
  }

 private:
  struct Releaser {
    void operator()(CNTXT_Context* root) const { CNTXT_Exit(root, true, nullptr); }
    void operator()(BUFMGR_Manager* manager) const {
      BUFMGR_Stop(manager, nullptr);
      BUFMGR_Destroy(manager, nullptr);
    }
  };

  std::unique_ptr<CNTXT_Context, Releaser> root_;
  std::unique_ptr<BUFMGR_Manager, Releaser> manager_;
};

}  // namespace svclayer
