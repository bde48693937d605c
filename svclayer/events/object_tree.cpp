// One index, by parent and name, owns every node but the root; the links only give the order.
#include "svclayer/events/object_tree.h"

#include <unordered_map>

#include "platform/text.h"
#include "svclayer/runtime/errors.h"

namespace {

// In the index, `name` views the node's own.
struct Place {
  const TREE_Node* parent;
  std::string_view name;

  bool operator==(const Place& other) const {
    return parent == other.parent && platform::equalsIgnoreCase(name, other.name);
  }
};

struct PlaceHash {
  size_t operator()(const Place& place) const {
    size_t hash = reinterpret_cast<uintptr_t>(place.parent);
    for (const char letter : place.name) hash = hash * 33 + platform::asciiLower(letter);
    return hash;
  }
};

template <typename Work>
TREE_Result guarded(Work work) {
  return svclayer::reportingMemory(nullptr, work, kTREE_NO_MEMORY);
}

// Stores what `value` gives, or null when there is no `source` to ask.
template <typename Result, typename Value>
TREE_Result deliver(const void* source, Result** result, Value value) {
  if (result) *result = source ? value() : nullptr;
  return source && result ? kTREE_OK : kTREE_BAD_ARGUMENT;
}

void findShallowest(TREE_Node* node, std::string_view name, TREE_Node*& best) {
  if (best && best->depth <= node->depth) return;
  if (platform::equalsIgnoreCase(node->info.name, name)) best = node;
  for (TREE_Node* child = node->firstChild; child; child = child->nextSibling)
    findShallowest(child, name, best);
}

// The links that point to a node from before it and from behind it.
TREE_Node*& linkFromBefore(TREE_Node& node) {
  return node.prevSibling ? node.prevSibling->nextSibling : node.parent->firstChild;
}
TREE_Node*& linkFromBehind(TREE_Node& node) {
  return node.nextSibling ? node.nextSibling->prevSibling : node.parent->lastChild;
}

}  // namespace

struct TREE_Handle {
  TREE_Node root{{"root"}};
  std::unordered_map<Place, std::unique_ptr<TREE_Node>, PlaceHash> index;

  TREE_Node* child(const TREE_Node* parent, std::string_view name) const {
    const auto found = index.find({parent, name});
    return found == index.end() ? nullptr : found->second.get();
  }
};

TREE_Result TREE_Create(TREE_Handle** tree) {
  if (!tree) return kTREE_BAD_ARGUMENT;
  *tree = nullptr;
  return guarded([&] {
    *tree = new TREE_Handle;
    return kTREE_OK;
  });
}

void TREE_Destroy(TREE_Handle* tree) { delete tree; }

TREE_Result TREE_GetRoot(TREE_Handle* tree, TREE_Node** root) {
  return deliver(tree, root, [&] { return &tree->root; });
}

TREE_Result TREE_Node_GetFirstChild(const TREE_Node* node, TREE_Node** child) {
  return deliver(node, child, [&] { return node->firstChild; });
}

TREE_Result TREE_Node_GetNextSibling(const TREE_Node* node, TREE_Node** sibling) {
  return deliver(node, sibling, [&] { return node->nextSibling; });
}

TREE_Result TREE_Node_GetInfo(TREE_Node* node, TREE_Info** info) {
  return deliver(node, info, [&] { return &node->info; });
}

TREE_Result TREE_Node_GetPath(const TREE_Node* node, std::string* path) {
  if (!node || !path) return kTREE_BAD_ARGUMENT;
  return guarded([&] {
    *path = node->info.name;
    while ((node = node->parent)) path->insert(0, node->info.name + '.');
    return kTREE_OK;
  });
}

TREE_Result TREE_Node_FindChild(TREE_Handle* tree, const TREE_Node* parent, std::string_view name,
                                TREE_Node** node) {
  const TREE_Result result = deliver(tree, node, [&] {
    TREE_Node* found = parent ? tree->child(parent, name) : nullptr;
    if (!parent) findShallowest(&tree->root, name, found);
    return found;
  });
  return result == kTREE_OK && !*node ? kTREE_NOT_FOUND : result;
}

TREE_Result TREE_Node_FindByPath(TREE_Handle* tree, std::string_view path, TREE_Node** node) {
  const auto takeName = [&path] {
    const std::string_view name = path.substr(0, path.find('.'));
    path.remove_prefix(std::min(name.size() + 1, path.size()));
    return name;
  };
  TREE_Result result =
      TREE_GetRoot(platform::equalsIgnoreCase(takeName(), "root") ? tree : nullptr, node);
  while (result == kTREE_OK && !path.empty())
    result = TREE_Node_FindChild(tree, *node, takeName(), node);
  return result;
}

TREE_Result TREE_Node_Add(TREE_Handle* tree, TREE_Node* parent, TREE_Node* after,
                          std::string_view name, TREE_Node** node) {
  if (node) *node = nullptr;
  if (!tree || !node) return kTREE_BAD_ARGUMENT;
  if (!parent) parent = &tree->root;
  if (after && after != parent && after->parent != parent) return kTREE_BAD_ARGUMENT;
  if (tree->child(parent, name)) return kTREE_NAME_IN_USE;
  return guarded([&] {
    auto owner = std::unique_ptr<TREE_Node>(new TREE_Node{{std::string(name)}, parent});
    TREE_Node& added = *owner;
    tree->index.emplace(Place{parent, added.info.name}, std::move(owner));
    added.depth = parent->depth + 1;
    added.prevSibling = !after ? parent->lastChild : after == parent ? nullptr : after;
    added.nextSibling = linkFromBefore(added);
    *node = linkFromBefore(added) = linkFromBehind(added) = &added;
    return kTREE_OK;
  });
}

TREE_Result TREE_Node_Delete(TREE_Handle* tree, TREE_Node* node, bool recursive) {
  if (!tree || !node || !node->parent) return kTREE_BAD_ARGUMENT;
  const auto entry = tree->index.find({node->parent, node->info.name});
  if (entry == tree->index.end()) return kTREE_BAD_ARGUMENT;  // a node of another tree
  if (node->firstChild && !recursive) return kTREE_HAS_CHILDREN;
  while (node->firstChild) TREE_Node_Delete(tree, node->firstChild, true);
  linkFromBefore(*node) = node->nextSibling;
  linkFromBehind(*node) = node->prevSibling;
  tree->index.erase(entry);
  return kTREE_OK;
}
