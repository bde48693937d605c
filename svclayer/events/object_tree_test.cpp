// The object tree: order, names, paths and deletion.
#include "svclayer/events/object_tree.h"

#include <gtest/gtest.h>

namespace {

TEST(ObjectTree, KeepsItsOrderAndFindsByNameAndPath) {
  const svclayer::TreePointer owner = svclayer::makeTree();
  TREE_Handle* tree = owner.get();
  const auto add = [&](TREE_Node* parent, const char* name, TREE_Node* after = nullptr) {
    TREE_Node* node;
    TREE_Node_Add(tree, parent, after, name, &node);
    return node;
  };
  const auto namesBelow = [](const TREE_Node* parent) {
    std::string names;
    for (TREE_Node* node = parent->firstChild; node; node = node->nextSibling)
      names += node->info.name;
    return names;
  };
  TREE_Node *services = add(nullptr, "Services"), *b = add(services, "b"), *found;
  TREE_Node *deep = add(add(b, "Sessions"), "d"), *d = add(services, "d");
  add(services, "a", services);
  add(services, "c", b);
  EXPECT_EQ(namesBelow(services), "abcd");
  EXPECT_EQ(TREE_Node_Add(tree, b, nullptr, "SESSIONS", &found), kTREE_NAME_IN_USE);
  EXPECT_EQ(TREE_Node_Add(tree, b, d, "x", &found), kTREE_BAD_ARGUMENT);
  EXPECT_NE(add(d, "Sessions"), nullptr);

  TREE_Node_FindChild(tree, nullptr, "D", &found);
  EXPECT_EQ(found, d);
  TREE_Node_FindByPath(tree, "Root.services.B.sessions.d", &found);
  EXPECT_EQ(found, deep);
  std::string path;
  TREE_Node_GetPath(deep, &path);
  EXPECT_EQ(path, "root.Services.b.Sessions.d");
  EXPECT_EQ(TREE_Node_FindByPath(tree, "services", &found), kTREE_BAD_ARGUMENT);

  EXPECT_EQ(TREE_Node_Delete(tree, b, false), kTREE_HAS_CHILDREN);
  EXPECT_EQ(TREE_Node_Delete(tree, services->parent, true), kTREE_BAD_ARGUMENT);
  for (TREE_Node* node : {b, d}) TREE_Node_Delete(tree, node, true);
  add(services, "e");
  EXPECT_EQ(namesBelow(services), "ace");
  EXPECT_EQ(TREE_Node_FindByPath(tree, path, &found), kTREE_NOT_FOUND);
}

}  // namespace
