// The one description of the tree's shape: for each kind of node, its children in the order of a
// walk. A new child pointer needs one entry here to be walked, copied and given its parent link.
#pragma once

#include "engine/tree/nodes.h"

namespace engine {

// Calls `each` with references to the fields that hold children: pointers, which may be null, and
// lists.
template <class Each>
void withChildFields(SqlNode& node, Each&& each) {
  auto all = [&](auto&... fields) { (each(fields), ...); };
  switch (node.kind) {
    using enum SqlNodeKind;
    case kTable: {
      auto& n = static_cast<SqlTableNode&>(node);
      return all(n.columns, n.indexes, n.query, n.joinCondition);
    }
    case kCol: return all(static_cast<SqlColNode&>(node).qualifier);
    case kVal: {
      auto& n = static_cast<SqlValNode&>(node);
      return all(n.column, n.query);
    }
    case kValExp: {
      auto& n = static_cast<SqlValExp&>(node);
      return all(n.left, n.right, n.value, n.call, n.caseExp);
    }
    case kScalarCall: return all(static_cast<SqlScalarCall&>(node).arguments);
    case kCase: {
      auto& n = static_cast<SqlCase&>(node);
      return all(n.operand, n.whens, n.otherwise);
    }
    case kCaseWhen: {
      auto& n = static_cast<SqlCaseWhen&>(node);
      return all(n.match, n.condition, n.result);
    }
    case kUpdateSet: {
      auto& n = static_cast<SqlUpdateSet&>(node);
      return all(n.column, n.value);
    }
    case kCond: {
      auto& n = static_cast<SqlCond&>(node);
      return all(n.left, n.right, n.third);
    }
    case kLogicExp: {
      auto& n = static_cast<SqlLogicExp&>(node);
      return all(n.left, n.right, n.cond);
    }
    case kStmt: {
      auto& n = static_cast<SqlStmtNode&>(node);
      return all(n.procedure, n.tables, n.insertColumns, n.selectList, n.where, n.groupBy, n.having,
                 n.orderBy, n.source, n.setRow, n.rows, n.dcl, n.comments, n.nextUnion);
    }
    case kProcCall: {
      auto& n = static_cast<SqlProcCall&>(node);
      return all(n.returnValue, n.columns);
    }
    case kDcl: {
      auto& n = static_cast<SqlDclNode&>(node);
      return all(n.user, n.role, n.privileges, n.grantees, n.objects);
    }
    case kTableList: return all(static_cast<SqlTableList&>(node));
    case kColList: return all(static_cast<SqlColList&>(node));
    case kValExpList: return all(static_cast<SqlValExpList&>(node));
    case kUpdateSetList: return all(static_cast<SqlUpdateSetList&>(node));
    case kRowList: return all(static_cast<SqlValueRows&>(node));
    case kStmtList: return all(static_cast<SqlStmtList&>(node));
    case kIndexList: return all(static_cast<SqlIndex&>(node));
    case kIndexSet: return all(static_cast<SqlIndexSet&>(node));
    default: return;
  }
}

// Calls `each` with a reference to every pointer to a child that is there.
template <class Each>
void forEachChild(SqlNode& node, Each&& each) {
  withChildFields(node, [&](auto& field) {
    if constexpr (std::is_pointer_v<std::remove_reference_t<decltype(field)>>) {
      if (field) each(field);
    } else {
      for (auto*& item : field) each(item);
    }
  });
}

}  // namespace engine
