// Writes the text for a database, by appending to one string. It is given only what its Target has
// accepted. Every name is quoted, every operation has its own parentheses, and a value that no
// literal says safely becomes a marker, so nothing that a user or a catalog supplies can change the
// statement.
#pragma once

#include <functional>
#include <unordered_map>

#include "engine/distributed/table_group.h"

namespace engine {

struct DatabaseText {
  std::u16string text;
  std::vector<Value> parameters;  // in the order of the markers
  bool selectsMarkers = false;    // some of them are in the select list
  bool selectsRareTexts = false;  // which an old database's encoding may lack
};

// The rows of the earlier tables that a text is written for.
struct OuterBlock {
  const SqlRow* row = nullptr;           // if there is only one
  std::vector<std::vector<Value>> keys;  // for each of the group's sent keys, the values
};

// Whether a column is left as it is, by SET a = a, or gets what one of SQLite's without a clear
// type holds and has one itself or is a text. An application that saves an unchanged row gets the
// first, so it must do for any type.
bool keepsColumn(const SqlUpdateSet& assignment);

class SqlWriter {
 public:
  // The values of parameters are copied to `memory`.
  SqlWriter(Target& target, Arena& memory) : target_(target), memory_(memory) {}

  // A writer writes one of these.
  DatabaseText formatDatabaseQuery(const TableGroup& group, const OuterBlock& block);
  // With a marker for each column of each row, which has no value yet.
  DatabaseText insert(const SqlStmtNode& node, size_t rows);
  DatabaseText updateOrDelete(SqlStmtNode& node);

 private:
  using Members = std::span<const TableGroup::Member>;

  // What a text such as 12a is that SQLite has stored among numbers: no number, or itself.
  enum class LooseText { kIsNull, kStays };

  void add(std::u16string_view text) { out_.text += text; }
  void add(std::string_view text);
  template <class... Pieces>
  void put(const Pieces&... pieces) {
    (add(pieces), ...);
  }

  // Has what `write` writes be compared by its characters, as Dialect::beforeExact says.
  template <class Write>
  void exactly(bool isExact, const Write& write) {
    put(isExact ? target_.dialect().beforeExact : "");
    write();
    put(isExact ? target_.dialect().afterExact : "");
  }

  // ---- Statements
  const SqlColNode* columnOfOnlyExtreme(const TableGroup& group) const;
  void selectList(const TableGroup& group);
  void result(SqlValExp& exp, bool isOfGroup);
  // With `isExact`, the texts that it selects are compared by their characters.
  void subquery(SqlStmtNode& query, bool readsValues, LooseText loose = LooseText::kIsNull,
                bool isExact = false);
  void nameTables(Members members);
  void formatTableReference(const SqlTableNode& table);
  void from(Members members);
  void formatWhereJoinConditions(Members members, const char*& opening);
  void grouping(SqlStmtNode& query);
  void lockRows(Members members);
  void formatOrderByList(const TableGroup& group);

  // ---- Conditions
  void formatLogicExpression(SqlLogicExp& exp);
  void chain(std::span<SqlLogicExp* const> operands, const char* word);
  void inList(std::span<SqlLogicExp* const> alternatives);
  void formatDatabaseQueryCondition(const SqlCond& cond);
  bool isSought(const SqlValExp& exp, const SqlCond& cond) const;
  void leaveOutEmptyTexts(const SqlCond& cond);
  void comparison(const SqlCond& cond, SqlValExp* left, uint32_t op, SqlValExp* right);
  // Whether the dialect's `beforeExact` is needed for texts to be compared by `op`.
  bool needsExact(XoType type, uint32_t op) const;
  // `value` is the right side, if it has been computed.
  void textComparison(const SqlCond& cond, SqlValExp& left, uint32_t op,
                      const std::optional<Value>& value, const std::function<void()>& writeRight);
  bool isReplaced(const SqlValExp& exp) const;
  void range(const SqlCond& cond);
  void formatInValues(const SqlCond& cond, std::vector<Value> values, bool areKeys = false);
  void operand(SqlValExp& exp, const SqlCond& cond);
  // By its text, if the engine lacks its type.
  void toTellApart(SqlValExp& exp);
  // As Dialect::beforeUtf8 says.
  bool isComparedByBytes(const Value& text) const;
  void byBytes(SqlValExp& exp, const SqlCond& cond);
  // Whether the left side of `cond`, if it is a column, may lack some places of the value, and
  // Dialect::seeksAsStored matters.
  bool isFiner(const Value& value, const SqlCond& cond) const;
  void finerValue(const SqlCond& cond, SqlValExp& column, uint32_t op, const Value& value);
  Value forComparison(Value value, const SqlCond& cond);
  Value comparedWith(const SqlValExp& exp, const SqlCond& cond);
  static bool isRounded(const Value& value);
  void formatCompared(const Value& value, const SqlCond& cond);

  // ---- Values and expressions
  // `loose` is for the expression itself, if it is a column.
  void formatValueExpression(SqlValExp& exp, XoType context = XO_TYPE_NONE,
                             LooseText loose = LooseText::kIsNull);
  bool mayBeEmptyText(const SqlColNode& column) const;
  bool mayBeLooseText(const SqlValExp& exp) const;
  // An operand of exact arithmetic isn't rounded yet.
  void written(SqlValExp& exp, LooseText loose = LooseText::kIsNull, bool isOperand = false);
  void call(const SqlScalarCall& call);
  // Its results are left to `write`.
  void formatCase(const SqlCase& node, const std::function<void(SqlValExp&)>& write);
  void formatColumn(const SqlColNode& column);
  void formatColumnValue(const SqlColNode& column);
  void formatLiteral(const Value& value);
  void utf8Of(const Value& text);
  void marker(const Value& value);
  Value valueOf(const SqlValExp& exp, XoType context);
  Value operandValue(const SqlValExp& exp, XoType context);

  Target& target_;
  bool isChange_ = false;
  Arena& memory_;
  DatabaseText out_;
  const SqlRow* outerRow_ = nullptr;
  std::unordered_map<const SqlTableNode*, std::u16string> names_;
  const SqlTableNode* markedTable_ = nullptr;  // its columns get "(+)"
  const SqlColNode* soughtColumn_ = nullptr;   // by columnOfOnlyExtreme
};

// In double quotes, with those inside doubled.
std::u16string quotedForDatabase(std::u16string_view name, char16_t quote = u'"');

// The name of a table or a procedure, with the parts that the database's settings ask for.
std::u16string fullName(const DamDqpDatabase& database, const Location& location);

// "{CALL name(?, ?)}"
std::u16string formatCallStatement(const DamDqpDatabase& database, const Location& procedure,
                                   int arguments);

}  // namespace engine
