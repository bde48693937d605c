// A copy is made node by node: each is cloned as it is, then given its own texts and lists, and its
// children are queued. References between nodes are redirected at the end.
#include "engine/tree/copy.h"

#include <unordered_map>
#include <vector>

#include "engine/base/preparation_budget.h"
#include "engine/tree/children.h"
#include "engine/types/date_time.h"

namespace engine {
namespace {

class Copier {
 public:
  explicit Copier(XmTree& tree) : tree_(tree) {}

  SqlNode* copy(const SqlNode& source) {
    SqlNode* root = clone(source);
    while (!pending_.empty()) {
      SqlNode* node = pending_.back();
      pending_.pop_back();
      // A cloned list still shares the source's array; `reserve` gives it one of its own.
      withChildFields(*node, [&](auto& field) {
        if constexpr (requires { field.size(); }) field.reserve(tree_, 0);
      });
      forEachChild(*node, [&]<class T>(T*& child) {
        child = static_cast<T*>(clone(*child));
        child->parent = node;
      });
    }
    for (SqlColNode* column : columns_) {
      redirect(column->table);
      redirect(column->outerStmt);
    }
    return root;
  }

 private:
  // Clones `source` as whichever of the types has its kind.
  template <class... Kinds>
  SqlNode* cloneAmong(const SqlNode& source) {
    SqlNode* copy = nullptr;
    ((source.kind == Kinds::kKind && (copy = cloneAs<Kinds>(source))) || ...);
    return copy;
  }

  SqlNode* clone(const SqlNode& source) {
    SqlNode* copy =
        cloneAmong<SqlValExp, SqlValNode, SqlColNode, SqlCond, SqlLogicExp, SqlTableNode,
                   SqlStmtNode, SqlScalarCall, SqlCase, SqlCaseWhen, SqlUpdateSet, SqlUpdateSetList,
                   SqlIndexCol, SqlIndex, SqlIndexSet, SqlTableList, SqlColList, SqlValExpList,
                   SqlValueRows, SqlStmtList, SqlProcCall, SqlComment, SqlDclNode, SqlUser, SqlRole,
                   SqlPrivilege, SqlGrantee, SqlGrantObject>(source);
    assert(copy);
    PreparationBudget::spend(PreparationBudget::kMakingNode);
    if (source.kind == SqlNodeKind::kTable || source.kind == SqlNodeKind::kStmt) {
      copies_[&source] = copy;
    }
    pending_.push_back(copy);
    return copy;
  }

  template <class T>
  T* cloneAs(const SqlNode& source) {
    T* copy = tree_.make<T>(static_cast<const T&>(source));
    copy->parent = source.parent;
    detach(*copy);
    return copy;
  }

  template <class... Texts>
  void own(Texts&... texts) {
    ((texts = Texts(tree_, texts)), ...);
  }

  // Each `detach` replaces what a node points to, other than its children.
  void detach(SqlNode&) {}
  void detach(SqlScalarCall& n) { own(n.name); }
  void detach(SqlIndexCol& n) { own(n.qualifier, n.name, n.columnName, n.filter); }
  void detach(SqlProcCall& n) { own(n.qualifier, n.owner, n.name, n.userData); }
  void detach(SqlComment& n) { own(n.narrow, n.wide); }
  void detach(SqlUser& n) { own(n.qualifier, n.owner, n.name, n.password, n.userData); }
  template <SqlNodeKind Kind>
  void detach(SqlDclName<Kind>& n) {
    own(n.qualifier, n.owner, n.name);
  }
  void detach(SqlTableNode& n) {
    own(n.qualifier, n.owner, n.name, n.alias, n.path, n.userData, n.viewText);
  }
  void detach(SqlColNode& n) {
    own(n.name, n.type.name, n.userData, n.elementText, n.baseName);
    columns_.push_back(&n);
  }
  void detach(SqlValExp& n) {
    own(n.name, n.resultType.name);
    if (!n.unionType) return;
    n.unionType = tree_.make<SqlTypeInfo>(*n.unionType);
    own(n.unionType->name);
  }
  void detach(SqlValNode& n) {
    own(n.text);
    n.value = copyValue(n.value, tree_);
    if (n.type != SqlValType::kInterval) return;
    auto* interval = tree_.make<SqlInterval>(*n.value.interval);
    interval->text = tree_.copy(interval->text);
    n.value = Value::ofInterval(interval);
  }
  void detach(SqlStmtNode& n) {
    assert(!n.ddl);
    n.joinStmts = {};
    n.joinExp = nullptr;
    n.resultTable = nullptr;
    n.run = nullptr;
    n.scan = nullptr;
    n.callbackState = nullptr;
    // A hint's tables are only names, and no children: a walk must not meet them.
    n.joinOrderHint.reserve(tree_, 0);
    for (SqlTableNode*& table : n.joinOrderHint) table = static_cast<SqlTableNode*>(clone(*table));
  }

  template <class T>
  void redirect(T*& reference) {
    if (auto found = copies_.find(reference); found != copies_.end()) {
      reference = static_cast<T*>(found->second);
    }
  }

  XmTree& tree_;
  std::vector<SqlNode*> pending_;  // clones whose children are still the source's
  std::vector<SqlColNode*> columns_;
  std::unordered_map<const SqlNode*, SqlNode*> copies_;  // of tables and statements
};

}  // namespace

SqlNode* copyNode(XmTree& tree, const SqlNode* source) {
  return source ? Copier(tree).copy(*source) : nullptr;
}

}  // namespace engine
