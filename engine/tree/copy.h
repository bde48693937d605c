// Deep copies of query trees.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

SqlNode* copyNode(XmTree& tree, const SqlNode* source);

// A whole copy of `source` (null for null) that shares no memory with it. A reference to a table or
// statement inside `source` leads to its copy, one to a node outside stays. The copy has the
// source's parent. Plans (join statements, result tables, runs) are left behind. Definition
// statements hold schema objects, not nodes, and can't be copied.
template <class T>
T* copyTree(XmTree& tree, const T* source) {
  return static_cast<T*>(copyNode(tree, source));
}

}  // namespace engine
