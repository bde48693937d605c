// What all nodes of a query tree share: the head that tells their kind, the texts they hold and the
// lists they stand in. Nodes live in the statement's memory tree, at stable addresses, and are
// never destroyed one by one; so nothing here owns memory or has a destructor.
#pragma once

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <string_view>

#include "engine/base/memory_tree.h"

namespace engine {

enum class SqlNodeKind : int32_t {
  kItem = 0,
  kTable = 1,
  kTableList = 2,
  kCol = 3,
  kColList = 4,
  kVal = 5,
  kArray = 6,
  kValExp = 7,
  kValExpList = 8,
  kScalarCall = 9,
  kValFreeList = 10,
  kUpdateSet = 11,
  kUpdateSetList = 12,
  kRow = 13,
  kRowList = 14,
  kResultTable = 15,
  kCond = 16,
  kCondList = 17,
  kLogicExp = 19,
  kStmt = 20,
  kStmtList = 21,
  kProcCall = 22,
  kIndexCol = 23,
  kIndexList = 24,
  kIndexItem = 25,
  kIndexSet = 26,
  kSingleTableOpt = 27,
  kDcl = 28,
  kUser = 29,
  kRole = 30,
  kGranteeList = 31,
  kGrantee = 32,
  kPrivilegeList = 33,
  kPrivilege = 34,
  kGrantObject = 35,
  kGrantObjectList = 36,
  kComment = 37,
  kCommentList = 38,
  kScalarDesc = 39,
  kScalarDescList = 40,
  kCase = 41,
  kCaseWhenList = 42,
  kCaseWhen = 43,
};

struct SqlNode {
  SqlNodeKind kind;
  // The enclosing node, once setParent has run. An item's parent is the node that holds its
  // list, not the list.
  SqlNode* parent = nullptr;
};

template <SqlNodeKind Kind>
struct NodeOfKind : SqlNode {
  static constexpr SqlNodeKind kKind = Kind;
  NodeOfKind() : SqlNode{Kind} {}
};

// The node as a T, or null when it is null or of another kind.
template <class T>
T* nodeCast(SqlNode* node) {
  return node && node->kind == T::kKind ? static_cast<T*>(node) : nullptr;
}

// A view of a text that is always followed by a terminator, so that it can be handed to providers.
template <class Char>
class TerminatedText : public std::basic_string_view<Char> {
  using View = std::basic_string_view<Char>;
  static constexpr Char kEmpty[1] = {};

 public:
  constexpr TerminatedText() : View(kEmpty, 0) {}
  // Borrows a text that outlives the node: a literal, or one that lies in the same memory tree.
  constexpr TerminatedText(const Char* text) : View(text ? text : kEmpty) {}
  // Copies `text` into `tree`.
  TerminatedText(XmTree& tree, View text)
      : View(text.empty() ? View(kEmpty, 0) : tree.copy(text)) {}
  const Char* c_str() const { return this->data(); }
};
using WideText = TerminatedText<char16_t>;
using NarrowText = TerminatedText<char>;

// A list of nodes: an array of pointers in a memory tree. It lies inside the node that holds it,
// and a clause that was not written is an empty list. A copy of a list shares the items and their
// array until either side appends.
template <class T, SqlNodeKind Kind>
class NodeList : public NodeOfKind<Kind> {
 public:
  NodeList() = default;
  NodeList(const NodeList& other) : NodeOfKind<Kind>() { *this = other; }
  NodeList& operator=(const NodeList& other) {
    items_ = other.items_;
    capacity_ = size_ = other.size_;
    return *this;
  }

  int size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T** begin() const { return items_; }
  T** end() const { return items_ + size_; }
  T*& operator[](int index) const {
    assert(index >= 0 && index < size_);
    return items_[index];
  }
  T* front() const { return (*this)[0]; }
  T* back() const { return (*this)[size_ - 1]; }

  void append(XmTree& tree, T* item) {
    if (size_ == capacity_) reserve(tree, std::max(1, 2 * size_));
    items_[size_++] = item;
  }
  void append(XmTree& tree, const NodeList& other) {
    for (T* item : other) append(tree, item);
  }
  // Moves the items to an array of this list's own, with room for `capacity`.
  void reserve(XmTree& tree, int capacity) {
    capacity_ = std::max(capacity, size_);
    auto* items = capacity_ ? static_cast<T**>(tree.allocate(capacity_ * sizeof(T*))) : nullptr;
    std::copy(begin(), end(), items);
    items_ = items;
  }
  template <class Predicate>
  T* find(Predicate matches) const {
    T** found = std::find_if(begin(), end(), matches);
    return found == end() ? nullptr : *found;
  }

  // The cursor behind the "get first", "get next" pairs that providers call. Null at the end.
  T* first() {
    cursor_ = 0;
    return next();
  }
  T* next() { return cursor_ < size_ ? items_[cursor_++] : nullptr; }

 private:
  T** items_ = nullptr;
  int size_ = 0;
  int capacity_ = 0;
  int cursor_ = INT32_MAX;  // no walk has begun
};

}  // namespace engine
