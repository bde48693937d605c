// What the files of callbacks share. A callback is a door: it traces its call, does its work under
// `guarded` where that can fail, and fills the outputs that the provider has asked for.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/eval/evaluator.h"
#include "engine/provider/table_run.h"
#include "platform/text.h"

// The entry trace of a callback whose trace shows one handle.
#define TRACE_HANDLE(handle) TRACE(TM_CALL, "%s(" #handle "=0x%lx) called.", __func__, handle)

namespace engine {

// A column and the value that it is to take.
struct SqlValueSet {
  SqlColNode* column = nullptr;
  const Value* value = nullptr;           // null until `expression` has been computed
  const SqlValExp* expression = nullptr;  // of a row as it was written
  SqlStmtNode* node = nullptr;
  XmTree* memory = nullptr;  // for conversions
};

// A DAM_HROW of INSERT, UPDATE or CALL is one of these or an SqlUpdateSetList; its kind tells
// which.
struct ValueRow : NodeOfKind<SqlNodeKind::kRow> {
  std::span<Value> values;
};
inline DAM_HROW asRowHandle(SqlNode* pairs) { return reinterpret_cast<DAM_HROW>(pairs); }
inline SqlNode* pairsOf(DAM_HROW hrow) { return reinterpret_cast<SqlNode*>(hrow); }

// What the callbacks remember about one statement node, for as long as it is prepared.
struct CallbackState {
  static constexpr size_t kNoWalk = SIZE_MAX;

  void* providerStatement = nullptr;
  int columnFilter = 0;
  size_t nextColumn = kNoWalk, nextAlias = kNoWalk, nextInsertRow = kNoWalk;

  std::vector<SqlValueSet> pairs;
  size_t nextPair = kNoWalk;
  XmTree updateMemory;  // of the last update row

  std::span<SqlValNode*> results;  // of a value list or a subquery
  size_t nextResult = kNoWalk;
  XmTree resultMemory;
};

// The statement that a node of any kind is part of.
DamStmt& statementOf(const SqlNode& node);
CallbackState& stateOf(SqlStmtNode& node);

// The statement whose chain of tables `node` is in, or null.
inline SqlStmtNode* joinOf(const SqlStmtNode& node) {
  return node.flags & kStmtJoinMember ? nodeCast<SqlStmtNode>(node.parent) : nullptr;
}
// The statement, in that chain or `node` itself, of the table whose `field` is `number`; or null.
SqlStmtNode* tableStatement(SqlStmtNode& node, int32_t SqlTableNode::*field, int number);

// The evaluator of the running execution or, before one, its own. What is computed with it lasts as
// long as this object.
class Evaluation {
 public:
  explicit Evaluation(DamStmt& statement)
      : evaluator_(statement.evaluator ? *statement.evaluator : own_.emplace(statement)),
        scope_(evaluator_.scratch()) {}
  Evaluator* operator->() { return &evaluator_; }

 private:
  std::optional<Evaluator> own_;
  Evaluator& evaluator_;
  Arena::Scope scope_;
};

// `value` as a provider has passed it, but for a decimal with the locale's point, which it may have
// from the C library. A decimal that is no number fails, or "1,5" would count as 1.
Value checkedDecimal(const Value& value, Arena& arena);
// `value` in the type that a provider asks for, which fails as a provider expects it to. It may
// point to the same data, or into `arena`.
Value inRequestedType(const Value& value, XoType type, Arena& arena);
// Points the outputs at `value`, which must stay where it is, or at its next piece.
int handOut(const Value& value, const void** data, int* length);

template <class Char>
void putName(std::u16string_view name, Char* buffer) {
  copyOut(name, buffer, DAM_NAME_SIZE);
}
// Of a column, as the provider has described it. A reference is spelled as the user likes.
template <class Char>
void putOwnName(const SqlColNode& column, Char* name) {
  const SqlColNode* own = &column;
  if (column.table && column.columnNumber >= 0 &&
      column.columnNumber < column.table->columns.size()) {
    own = column.table->columns[column.columnNumber];
  }
  putName(sameName(own->name, column.name) ? own->name : column.name, name);
}
template <class Char>
void putText(std::u16string_view text, Char* buffer) {
  copyOut(text, buffer, DAM_TEXT_SIZE);
}
template <class Char>
void putNames(const SqlTableNode& table, Char* qualifier, Char* owner, Char* name,
              std::type_identity_t<Char>* path, std::type_identity_t<Char>* userData) {
  putName(table.qualifier, qualifier);
  putName(table.owner, owner);
  putName(table.name, name);
  putText(table.path, path);
  putText(table.userData, userData);
}

// The first of `nodes` with this name that `fits`, or null.
template <class List, class Char, class Fits>
auto findByName(const List& nodes, const Char* name, Fits fits) noexcept {
  return guarded(nullptr, [&] {
    std::u16string wide;
    if constexpr (sizeof(Char) == 1) {
      wide = platform::toUtf16(textOf(name));
    } else {
      wide = textOf(name);
    }
    return nodes.find([&](auto* node) { return fits(*node) && sameName(node->name, wide); });
  });
}
template <class List, class Char>
auto findByName(const List& nodes, const Char* name) noexcept {
  return findByName(nodes, name, [](const SqlNode&) { return true; });
}

// The walks over a DAM_HLIST, which may be null.
template <class List>
auto* firstOf(SqlNode* list) {
  return list ? static_cast<List*>(list)->first() : nullptr;
}
template <class List>
auto* nextOf(SqlNode* list) {
  return list ? static_cast<List*>(list)->next() : nullptr;
}

}  // namespace engine
