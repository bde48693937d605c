// The object tree: what is known of running services, as named nodes with attributes. A service
// keeps its monitor in one, and a tool gathers the answers to its questions in another. A path is
// the names from the root down, joined by ".": "root.Services.Local.Sessions.7".
//
// Names are compared without regard to ASCII case, and no two children of a node share one. A node
// stays where it is until it is deleted. A tree has no lock. Nothing here throws.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "svclayer/config/attribute_list.h"
#include "svclayer/runtime/api.h"

// These are also messages of the common library's module.
enum TREE_Result : int32_t {
  kTREE_OK = 0,
  kTREE_NO_MEMORY = 3,
  kTREE_BAD_ARGUMENT = 4,
  kTREE_NOT_FOUND = 10,
  kTREE_NAME_IN_USE = 11,
  kTREE_HAS_CHILDREN = 12,
};

struct TREE_Info {
  const std::string name;
  svclayer::AttributeList attributes = {};  // the user's to change
};

// The links may be followed, but only the functions below change them.
struct TREE_Node {
  TREE_Info info;
  TREE_Node* parent = nullptr;
  TREE_Node* firstChild = nullptr;
  TREE_Node* lastChild = nullptr;
  TREE_Node* prevSibling = nullptr;
  TREE_Node* nextSibling = nullptr;
  int depth = 0;
};

struct TREE_Handle;

// A new tree has one node, "root".
SVCLAYER_API TREE_Result TREE_Create(TREE_Handle** tree);
SVCLAYER_API void TREE_Destroy(TREE_Handle* tree);

// Whatever gives a node gives null when it fails.
SVCLAYER_API TREE_Result TREE_GetRoot(TREE_Handle* tree, TREE_Node** root);
// These two succeed, with null, at the end.
SVCLAYER_API TREE_Result TREE_Node_GetFirstChild(const TREE_Node* node, TREE_Node** child);
SVCLAYER_API TREE_Result TREE_Node_GetNextSibling(const TREE_Node* node, TREE_Node** sibling);
SVCLAYER_API TREE_Result TREE_Node_GetInfo(TREE_Node* node, TREE_Info** info);
SVCLAYER_API TREE_Result TREE_Node_GetPath(const TREE_Node* node, std::string* path);

// Takes the same time however many children there are. Without a parent it finds the shallowest
// node of that name in the whole tree.
SVCLAYER_API TREE_Result TREE_Node_FindChild(TREE_Handle* tree, const TREE_Node* parent,
                                             std::string_view name, TREE_Node** node);
// A path that doesn't begin with "root" is a bad argument.
SVCLAYER_API TREE_Result TREE_Node_FindByPath(TREE_Handle* tree, std::string_view path,
                                              TREE_Node** node);

// A null parent is the root. The node goes behind `after`: last when that is null, first when it is
// the parent.
SVCLAYER_API TREE_Result TREE_Node_Add(TREE_Handle* tree, TREE_Node* parent, TREE_Node* after,
                                       std::string_view name, TREE_Node** node);
// The root cannot be deleted.
SVCLAYER_API TREE_Result TREE_Node_Delete(TREE_Handle* tree, TREE_Node* node, bool recursive);

namespace svclayer {

struct TreeDeleter {
  void operator()(TREE_Handle* tree) const { TREE_Destroy(tree); }
};
using TreePointer = std::unique_ptr<TREE_Handle, TreeDeleter>;

inline TreePointer makeTree() {
  TREE_Handle* tree = nullptr;
  if (TREE_Create(&tree) != kTREE_OK) throw std::bad_alloc();
  return TreePointer(tree);
}

}  // namespace svclayer
