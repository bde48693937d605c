// A freed node stays in its parent as a free slot until the parent goes, so a stale pointer to it
// meets an error rather than freed memory. Locks are taken parent before child; a walk holds a
// node's lock only while it picks the next child.
#include "svclayer/runtime/context_tree.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "svclayer/runtime/errors.h"

using namespace svclayer;

// Keeps a tree of typed nodes in which each parent owns its children through numbered slots.
// CNTXT_Init makes the root, CNTXT_New hangs nodes below it, and CNTXT_Free or CNTXT_Exit take
// them away through release, which runs the free callback before touching the children. Callbacks
// are stored in the root and found by climbing to it from the node concerned. Searches and walks
// share nextChild for going down and Walk for deciding when to stop. A node's state decides what
// may be done with it: kLive and kBeingFreed can still be looked up, kFree can only be reused.
struct CNTXT_Context {
  enum State { kFree, kLive, kBeingFreed };
  struct CallBack {
    uint32_t type;
    int32_t event;
    CNTXT_CallBack function;
    void* argument;
  };

  uint32_t type = kRootContext;
  uint32_t slot = 0;
  CNTXT_Context* parent = nullptr;
  void* userData = nullptr;
  std::atomic<State> state = kFree;
  bool hasLock = false;
  std::recursive_mutex mutex;
  std::vector<std::unique_ptr<CNTXT_Context>> children;
  // Lowered by release and raised by CNTXT_New, so the search for a free slot need not start at 0.
  size_t firstFreeSlot = 0;         // no slot below it is free
  std::vector<CallBack> callBacks;  // of a root

  // A node without a lock yields an empty guard that owns nothing, so callers are written the same
  // way for both kinds. The mutex is recursive because release holds a node's lock while its
  // callback and the release of its children lock it again.
  std::unique_lock<std::recursive_mutex> lock() {
    return hasLock ? std::unique_lock(mutex) : std::unique_lock<std::recursive_mutex>();
  }
  bool isRoot() const { return type == kRootContext && !parent; }
};

namespace {

using Node = CNTXT_Context;

// Callers see these numbers in the error stack. They count up from 2, which makes kNothingFound
// the 7 promised in the header, so a new message belongs at the end.
enum ContextMessage : uint32_t {
  kNotApplicable = 2,
  kHasChildren,
  kNotLive,
  kOtherType,
  kBadArgument,
  kNothingFound,
  kBadWalkMode,
};

// The defaults are evaluated where fail is called, so the error names the calling function and
// line without their being passed.
uint32_t fail(ERRLIB_ErrorStack* stack, ContextMessage message,
              const char* caller = __builtin_FUNCTION(), uint32_t line = __builtin_LINE()) {
  return pushError(stack, kContextModule, message, {}, caller, line);
}

// A node being freed still passes, so that its free callback can ask for its user data, parent or
// type. The caller's name is handed on to fail, so that the error names the public function and
// not this helper.
bool isLive(const Node* node, ERRLIB_ErrorStack* stack, const char* caller = __builtin_FUNCTION()) {
  if (node && node->state != Node::kFree) return true;
  fail(stack, node ? kNotLive : kBadArgument, caller);
  return false;
}

bool hasType(const Node& node, uint32_t type) { return type == kAnyContext || node.type == type; }

// Ends at the root, or at the topmost detached node if the subtree was cut off with
// kDetachChildren.
Node* topOf(Node* node) {
  while (node->parent) node = node->parent;
  return node;
}

// The first child of `type` in `slot` or above; `slot` moves past it.
Node* nextChild(Node& parent, uint32_t type, size_t& slot) {
  // The lock is dropped on return, and the position lives in the caller's `slot`. The size is read
  // afresh on each call, so children may come and go between two calls; one added in a slot
  // already passed is not seen.
  const auto held = parent.lock();
  while (slot < parent.children.size()) {
    Node* child = parent.children[slot++].get();
    if (child->state != Node::kFree && hasType(*child, type)) return child;
  }
  return nullptr;
}

// The type and event must match exactly, and no matching entry counts as success. The list is read
// without a lock, which is why callbacks have to be installed before other threads start.
uint32_t callBack(Node* node, int32_t event, bool* found, ERRLIB_ErrorStack* stack) {
  for (const Node::CallBack& entry : topOf(node)->callBacks)
    if (entry.type == node->type && entry.event == event)
      return entry.function(node, event, entry.argument, found, stack);
  return kOk;
}

// Returns false when the node stays because it has children; `result` is the callback's.
bool release(Node& node, uint32_t mode, uint32_t& result, ERRLIB_ErrorStack* stack) {
  {
    const auto held = node.lock();
    const auto isLiveChild = [](const auto& child) { return child->state == Node::kLive; };
    // Tested before anything changes, so a refused node stays live and its callback has not run.
    // Free slots do not count as children.
    if (mode == kFreeIfChildless &&
        std::any_of(node.children.begin(), node.children.end(), isLiveChild))
      return false;
    // Set before the callback runs, so that a CNTXT_Free of the same node from inside it returns
    // at once instead of recursing.
    node.state = Node::kBeingFreed;
    bool found = false;
    result = callBack(&node, kFreeEvent, &found, stack);
    // The last slot goes first, so younger children in a tree without reused slots are freed
    // before older ones. In kDetachChildren mode a child leaves its unique_ptr and lives on
    // without a parent; otherwise its whole subtree goes and its callback's result is dropped.
    for (size_t slot = node.children.size(); slot-- > 0;) {
      if (!isLiveChild(node.children[slot])) continue;
      uint32_t ignored;
      if (mode == kDetachChildren)
        node.children[slot].release()->parent = nullptr;
      else
        release(*node.children[slot], kFreeSubtree, ignored, stack);
    }
    // Destroys the child nodes themselves, so pointers to them end here and not when each child
    // was freed.
    node.children.clear();
    node.firstFreeSlot = 0;
  }
  if (Node* parent = node.parent) {
    const auto held = parent->lock();
    // With slots 0 to 4 taken the mark stands at 5. Freeing slot 2 lowers it to 2, and the next
    // CNTXT_New takes slot 2 and moves it to 3. The state changes under the same lock, because
    // from then on another thread may take the slot.
    parent->firstFreeSlot = std::min<size_t>(parent->firstFreeSlot, node.slot);
    node.state = Node::kFree;
  } else {
    node.state = Node::kFree;
  }
  return true;
}

// Each step returns true when the walk is over.
struct Walk {
  uint32_t type;
  CNTXT_CallBack visitor;
  void* argument;
  ERRLIB_ErrorStack* stack;
  uint32_t result = kOk;
  Node* found = nullptr;

  // Returns false for a null node or another type, so the walk goes on; the parent of a root is
  // such a null. A visitor that sets `found` but returns an error ends the walk without a node
  // being recorded.
  bool visit(Node* node) {
    if (!node || !hasType(*node, type)) return false;
    bool isWanted = false;
    result = visitor ? visitor(node, kVisitEvent, argument, &isWanted, stack)
                     : callBack(node, kVisitEvent, &isWanted, stack);
    if (result == kOk && isWanted) found = node;
    return result != kOk || isWanted;
  }

  bool descend(Node& parent, uint32_t mode) {
    size_t slot = 0;
    // When descending further, children of all types are picked, since a node of the wanted type
    // may lie below one of another type; visit does the filtering. For children A (with child a)
    // and B, bottom up gives a, A, B and top down gives A, a, B. The start node is not visited.
    while (Node* child = nextChild(parent, mode == kWalkChildren ? type : kAnyContext, slot)) {
      if (mode == kWalkDescendantsBottomUp && descend(*child, mode)) return true;
      if (visit(child)) return true;
      if (mode == kWalkDescendantsTopDown && descend(*child, mode)) return true;
    }
    return false;
  }

  // The recursion climbs first and visits on the way back, or visits before it climbs. For a start
  // below R, A and B, from the root gives R, A, B and from the parent gives B, A, R. The || stops
  // the rest as soon as one visit ends the walk.
  bool ascend(Node* node, bool fromRoot) {
    if (!node) return false;
    return fromRoot ? ascend(node->parent, true) || visit(node)
                    : visit(node) || ascend(node->parent, false);
  }
};

}  // namespace

uint32_t CNTXT_Init(Node** root, uint32_t withLock, ERRLIB_ErrorStack* stack) {
  if (!root) return fail(stack, kBadArgument);
  return reportingMemory(stack, [&] {
    *root = new Node;
    (*root)->state = Node::kLive;
    (*root)->hasLock = withLock == 1;
    return kOk;
  });
}

uint32_t CNTXT_Exit(Node* root, bool recursive, ERRLIB_ErrorStack* stack) {
  if (!root) return fail(stack, kBadArgument);
  if (!root->isRoot()) return fail(stack, kNotApplicable);
  uint32_t result = kOk;
  // A root already given to CNTXT_Free is in state kFree but still allocated, so release is
  // skipped and only the deletion is left. A root that still has live children is kept when
  // `recursive` is false.
  if (root->state == Node::kLive &&
      !release(*root, recursive ? kFreeSubtree : kFreeIfChildless, result, stack))
    return fail(stack, kHasChildren);
  delete root;
  return result;
}

uint32_t CNTXT_New(Node* parent, uint32_t type, void* userData, uint32_t withLock, Node** node,
                   uint32_t* slot, ERRLIB_ErrorStack* stack) {
  if (!isLive(parent, stack)) return kFailed;
  if (!node) return fail(stack, kBadArgument);
  if (type > kAnyContext) return fail(stack, kNotApplicable);
  return reportingMemory(stack, [&] {
    const auto held = parent->lock();
    // A reference, so the loop below moves the parent's own mark past the taken slots.
    size_t& free = parent->firstFreeSlot;
    while (free < parent->children.size() && parent->children[free]->state != Node::kFree) ++free;
    // The vector holds pointers, so its growth does not move the nodes that callers already point
    // to.
    if (free == parent->children.size()) parent->children.push_back(std::make_unique<Node>());
    Node& child = *parent->children[free];
    child.type = type;
    child.slot = static_cast<uint32_t>(free++);
    child.parent = parent;
    child.userData = userData;
    child.hasLock = withLock == 1;
    // Set last, after the fields of a possibly reused node have been overwritten.
    child.state = Node::kLive;
    *node = &child;
    if (slot) *slot = child.slot;
    return kOk;
  });
}

uint32_t CNTXT_Free(Node* node, uint32_t freeMode, ERRLIB_ErrorStack* stack) {
  if (freeMode > kDetachChildren) return fail(stack, kBadArgument);
  if (!isLive(node, stack)) return kFailed;
  if (node->state == Node::kBeingFreed) return kOk;  // its own callback is asking
  // Read before release, because afterwards another thread may take the slot and overwrite the
  // node. A detached node is owned by no parent and has to be deleted here, while a freed root
  // waits for CNTXT_Exit.
  const bool isDetached = !node->parent && !node->isRoot();
  uint32_t result;
  if (!release(*node, freeMode, result, stack)) return fail(stack, kHasChildren);
  if (isDetached) delete node;
  return result;
}

uint32_t CNTXT_InstallCallBack(Node* root, uint32_t type, int32_t event, CNTXT_CallBack function,
                               void* argument, ERRLIB_ErrorStack* stack) {
  if (!root || !function) return fail(stack, kBadArgument);
  if (!root->isRoot() || event < 0 || type > kAnyContext) return fail(stack, kNotApplicable);
  return reportingMemory(stack, [&] {
    const auto held = root->lock();
    // An earlier entry for the same type and event is replaced, so callBack can stop at its first
    // match.
    std::erase_if(root->callBacks,
                  [&](const auto& entry) { return entry.type == type && entry.event == event; });
    root->callBacks.push_back({type, event, function, argument});
    return kOk;
  });
}

uint32_t CNTXT_GetParent(Node* node, Node** parent, ERRLIB_ErrorStack* stack) {
  if (!isLive(node, stack)) return kFailed;
  *parent = node->parent;
  return kOk;
}

uint32_t CNTXT_GetRoot(Node** root, Node* node, ERRLIB_ErrorStack* stack) {
  if (!isLive(node, stack)) return kFailed;
  *root = topOf(node);
  return kOk;
}

uint32_t CNTXT_GetContext(Node* parent, uint32_t type, uint32_t slot, Node** node,
                          ERRLIB_ErrorStack* stack) {
  if (!isLive(parent, stack)) return kFailed;
  const auto held = parent->lock();
  if (slot >= parent->children.size()) return fail(stack, kNotApplicable);
  Node* child = parent->children[slot].get();
  if (!isLive(child, stack)) return kFailed;
  // The type must be the node's own; kAnyContext is no wildcard here as it is in the searches.
  if (child->type != type) return fail(stack, kOtherType);
  *node = child;
  return kOk;
}

uint32_t CNTXT_GetContextType(Node* node, uint32_t* type, ERRLIB_ErrorStack* stack) {
  if (!isLive(node, stack)) return kFailed;
  *type = node->type;
  return kOk;
}

uint32_t CNTXT_GetUserData(Node* node, void** userData, ERRLIB_ErrorStack* stack) {
  if (!isLive(node, stack)) return kFailed;
  *userData = node->userData;
  return kOk;
}

uint32_t CNTXT_CountAllInstances(Node* parent, uint32_t* count, ERRLIB_ErrorStack* stack) {
  if (!isLive(parent, stack)) return kFailed;
  if (!count) return fail(stack, kBadArgument);
  // Nodes being freed are left out, though the searches still return them.
  const auto held = parent->lock();
  *count = std::ranges::count_if(parent->children,
                                 [](const auto& child) { return child->state == Node::kLive; });
  return kOk;
}

uint32_t CNTXT_GetNextCntxtType(Node** node, ERRLIB_ErrorStack* stack) {
  if (!isLive(node ? *node : nullptr, stack)) return kFailed;
  // Starts just behind the current node. With siblings of one type in slots 0 and 3, a step from 0
  // gives 3, and the next sets `*node` to null and fails, which ends a caller's loop.
  size_t slot = (*node)->slot + 1;
  *node = (*node)->parent ? nextChild(*(*node)->parent, (*node)->type, slot) : nullptr;
  return *node ? kOk : fail(stack, kNothingFound);
}

uint32_t CNTXT_LookForChildCntxtType(Node* parent, uint32_t type, Node** node, void** userData,
                                     ERRLIB_ErrorStack* stack) {
  if (!isLive(parent, stack)) return kFailed;
  size_t slot = 0;
  Node* child = nextChild(*parent, type, slot);
  // Both outputs are set to null when nothing is found.
  if (node) *node = child;
  if (userData) *userData = child ? child->userData : nullptr;
  return child
             ? kOk
             : pushError(stack, kContextModule, kNothingFound, {.fromFunction = __func__}, nullptr);
}

uint32_t CNTXT_Traverse(Node* start, uint32_t type, uint32_t walkMode, CNTXT_CallBack visitor,
                        void* argument, Node** found, ERRLIB_ErrorStack* stack) {
  // Cleared before the checks, so it is null after a refused call too.
  if (found) *found = nullptr;
  if (!isLive(start, stack)) return kFailed;
  if (type > kAnyContext) return fail(stack, kNotApplicable);
  Walk walk{type, visitor, argument, stack};
  switch (walkMode) {
    case kWalkSelf: walk.visit(start); break;
    case kWalkChildren:
    case kWalkDescendantsBottomUp:
    case kWalkDescendantsTopDown: walk.descend(*start, walkMode); break;
    // The single-node modes filter by type as well, so a node of another type is passed over
    // without an error.
    case kWalkParent: walk.visit(start->parent); break;
    case kWalkAncestorsFromRoot: walk.ascend(start->parent, true); break;
    case kWalkAncestorsFromParent: walk.ascend(start->parent, false); break;
    default: return fail(stack, kBadWalkMode);
  }
  if (found) *found = walk.found;
  return walk.result;
}

uint32_t CNTXT_LookForCntxtType(Node* start, uint32_t type, uint32_t walkMode, Node** node,
                                ERRLIB_ErrorStack* stack) {
  const auto takeFirst = [](Node*, int32_t, void*, bool* found, ERRLIB_ErrorStack*) {
    *found = true;
    return kOk;
  };
  if (!node) return fail(stack, kBadArgument);
  // takeFirst returns only kOk, so a failure here comes from the checks in CNTXT_Traverse, which
  // have already put their error on the stack.
  if (CNTXT_Traverse(start, type, walkMode, takeFirst, nullptr, node, stack) != kOk) return kFailed;
  return *node ? kOk : fail(stack, kNothingFound, "CNTXT_Traverse");
}
