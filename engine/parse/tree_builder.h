// The state of one parse, and the actions by which the grammar builds queries, changes and calls.
// Texts come from the lexer: they are terminated and lie in the tree, so nodes borrow them.
#pragma once

#include "engine/parse/lexer.h"
#include "engine/tree/factory.h"
#include "engine/types/date_time.h"

namespace engine {

// The values on the parser's stack are members of a union, so these two have no constructors.

// A dotted name; parts that were not written are null.
struct NameParts {
  const char16_t* qualifier;
  const char16_t* owner;
  const char16_t* name;
};

// Sizes that were not written are 0, a scale kNotSet.
struct DeclaredType {
  XoType code;
  int length;
  int precision;
  int scale;
};

// Makes `member` the last query of `first`'s UNION.
SqlStmtNode* unite(SqlStmtNode* first, SqlStmtNode* member, bool all);
// Fails for a name that is too long.
const char16_t* checkedName(const char16_t* name);
// The name that the left side of "name = expression" gives.
std::u16string aliasIn(const SqlValExp& left);

class TreeBuilder {
 public:
  struct Options {
    char decimalPoint = '.';
    bool keepNegation = false;  // -x stays as it is, for a provider that computes it
    bool generated = false;     // :0 is the marker 0, wherever it stands
  };

  TreeBuilder(XmTree& tree, std::u16string_view text, Options options)
      : tree(tree), lexer(tree, text, options.decimalPoint), options_(options) {}

  template <class List, class Item>
  List* list(Item* first) {
    return append(tree.make<List>(), first);
  }
  template <class List, class Item>
  List* append(List* list, Item* item) {
    list->append(tree, item);
    return list;
  }

  SqlStmtNode* statement(DamStmtType type, SqlTableNode* target);
  SqlStmtNode* select(bool distinct, int top, bool percent);
  SqlStmtNode* grouped(SqlStmtNode* query, const SqlValExpList* groupBy, SqlLogicExp* having);
  void hintWrittenOrder(SqlStmtNode& query);
  SqlStmtNode* procedureCall(SqlValExp* returnMarker, NameParts name);
  SqlUpdateSet* assignment(SqlColNode* column, SqlValExp* value);
  // Both start a new one when given null.
  SqlUpdateSetList* addValue(SqlUpdateSetList* row, SqlValExp* value);
  SqlStmtNode* addRow(SqlStmtNode* table, SqlUpdateSetList* row);

  SqlTableNode* table(NameParts name);
  SqlTableNode* derivedTable(SqlStmtNode* query);
  SqlTableList* join(SqlTableList* left, SqlJoinType type, SqlTableList* right, SqlLogicExp* on);
  SqlColNode* column(NameParts qualifier, const char16_t* name);

  SqlLogicExp* logic(SqlLogicType type, SqlLogicExp* left, SqlLogicExp* right) {
    return makeLogicExpression(tree, type, left, right);
  }
  template <class... Operands>
  SqlCond* cond(uint32_t op, Operands... operands) {
    return makeCondition(tree, op, operands...);
  }
  template <class... Parts>
  SqlValExp* exp(Parts... parts) {
    return makeValueExpression(tree, parts...);
  }

  SqlValExp* star(NameParts qualifier) { return exp(column(qualifier, nullptr)); }
  SqlValExp* named(SqlValExp* item, std::u16string_view name);
  SqlValExp* negated(SqlValExp* operand);
  SqlValExp* arrayElement(SqlColNode* column, int subscript);
  SqlValExp* marker(int number);
  SqlValExp* setFunction(uint32_t function, bool distinct, SqlValExp* argument);
  SqlValExp* call(std::u16string_view name, const SqlValExpList& arguments);
  SqlValExp* cast(SqlValExp* operand, DeclaredType type);
  SqlCaseWhen* when(SqlValExp* match, SqlLogicExp* condition, SqlValExp* result);
  SqlCase* addWhen(SqlCase* node, SqlCaseWhen* when);
  SqlValExp* caseExp(SqlValExp* operand, SqlCase* node, SqlValExp* otherwise);

  // A number that counts something. One that is too large is a syntax error.
  int size(const char16_t* digits);
  DeclaredType type(XoType code, int size, int scale);
  SqlValExp* integer(bool negative, const char16_t* digits);
  SqlValExp* decimal(bool negative, const char16_t* digits);
  SqlValExp* string(std::u16string_view text);
  SqlValExp* dateTime(XoType type, const char16_t* text);
  SqlInterval* intervalFields(IntervalField leading, IntervalField trailing);
  SqlValExp* interval(bool negative, const char16_t* text, SqlInterval& fields);

  XmTree& tree;
  Lexer lexer;
  bool definesCheck = false;  // a CREATE TABLE, whose objects have no place for it
  SqlStmtNode* root = nullptr;
  int markerCount = 0;

 private:
  SqlValExp* written(const Value& value, std::string_view text);
  SqlValExp* zeroMinus(SqlValExp* operand);

  Options options_;
  int tableCount_ = 0;
  int runningMarker_ = 0;
};

}  // namespace engine
