// An object's node in the context tree, for as long as the object lives. A parent must outlive its
// children.
#pragma once

#include <new>

#include "svclayer/runtime/context_tree.h"

namespace net {

class ContextNode {
 public:
  enum Type : uint32_t {
    kSessionManager = 6,
    kSession = 7,
    kTransportManager = 24,
    kEndpoint = 25
  };

  // Without a parent there is no node.
  ContextNode(CNTXT_Context* parent, Type type, void* owner) {
    if (parent && CNTXT_New(parent, type, owner, true, &node_, nullptr, nullptr) != svclayer::kOk)
      throw std::bad_alloc();
  }
  ContextNode(const ContextNode&) = delete;
  ~ContextNode() {
    if (node_) CNTXT_Free(node_, svclayer::kFreeSubtree, nullptr);
  }

  CNTXT_Context* get() const { return node_; }

 private:
  CNTXT_Context* node_ = nullptr;
};

}  // namespace net
