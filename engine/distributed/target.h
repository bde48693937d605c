// What can be written for a database. The rule is that the database must come to the same rows as
// the engine would; whatever is in doubt stays with the engine. Splitting, merging, pushdown and
// the writer all ask here.
//
// An expression can take three roads. It is *written*, and the database computes it. Or it is
// *fixed*: it reads no row of the text's tables, so the engine computes it and sends the value. Or
// it stays. In `WHERE a + 1 > LENGTH(?) AND b LIKE 'x%'` the sum is written, the call is fixed, and
// the LIKE stays.
#pragma once

#include <map>

#include "engine/distributed/distributed_connection.h"

namespace engine {

// As many as MariaDB joins; SQLite joins some more.
constexpr int kMostTablesInJoin = 61;

class Target {
 public:
  // For a text on the tables of `query` from the place `first` on; it starts with that one only.
  Target(SqlStmtNode& query, int first);

  // Until the end of the scope, the tables of a subquery are the text's too.
  class Inside {
   public:
    Inside(Target& target, const SqlStmtNode& subquery);
    Inside(const Inside&) = delete;
    ~Inside();

   private:
    Target& target_;
    size_t outerCount_;
  };

  DamStmt& statement() const { return *query_.hstmt; }
  DistributedConnection& connection() const { return DistributedConnection::of(statement()); }
  DamDqpDatabase& database() const { return database_; }
  const Dialect& dialect() const { return database_.provider->dialect(); }
  FunctionSupport functionSupport(std::string_view name) const;

  // Whether the table lies in this database.
  bool holds(const SqlTableNode& table) const;
  void addTable(const SqlTableNode& table) { tables_.push_back(&table); }
  void removeLastTable() { tables_.pop_back(); }
  bool isOwn(const SqlColNode& column) const;
  // Whether the column is of a table that the query joins before the text's.
  bool isEarlier(const SqlColNode& column) const;
  bool readsEarlierTable(SqlNode* root) const;

  bool isFixed(SqlValExp& exp) const;
  // Fixed or written.
  bool canSend(SqlValExp& exp) { return isFixed(exp) || canWrite(exp); }
  // A fixed expression is written only for the sake of a call or a subquery in it.
  bool isWritten(SqlValExp& exp);
  // The same for an operand of `cond`, which must also compare there as it does here.
  bool isWritten(SqlValExp& operand, const SqlCond& cond);
  // Whether it is a column of the text's tables whose type the engine lacks. Its text is compared,
  // and only with values that no row decides.
  bool hasUnknownType(const SqlValExp& exp) const;
  bool isUuid(const SqlValExp& exp) const;
  // As Dialect::hasMoney says.
  bool isMoney(const SqlColNode& column) const;
  // Whether it is a column of the text's tables that holds 0 or 1.
  bool isBoolean(const SqlValExp& exp) const;
  // Whether the engine can decide the condition before the text is sent, and is to.
  bool isDecided(const SqlCond& cond);
  // Whether the subquery of an EXISTS, UNIQUE, IN, ANY or ALL goes into the text.
  bool mergesSubquery(const SqlCond& cond);

  bool isPushdownCondition(const SqlCond& cond);
  // Whether texts that are equal, or in order, here are so there.
  bool tellsTextsApart(const SqlCond& cond);
  // Whether they are what planning makes of `column IN (values)`, and may be written so.
  bool isInList(std::span<SqlLogicExp* const> alternatives);
  // Whether SQLite finds a BIGINT by a double, as the ids of a data file are. The engine must test
  // the rows, too, and from 2^53 on it finds more: to it several BIGINTs are the same double.
  bool isFoundByDouble(const SqlCond& cond) const;
  // The same for a text that is sought by one whose case doesn't count.
  bool isFoundInAnyCase(const SqlCond& cond) const;
  // Whether the condition would be an error for a row in which a column is 0.
  bool mayDivideByZero(const SqlCond& cond) const;
  bool canWrite(SqlLogicExp* exp);
  // Whether the database can tell its values apart: by their texts, if the engine lacks their type.
  bool canGroupBy(SqlValExp& exp);
  // The GROUP BY, HAVING and DISTINCT of a query.
  bool canGroup(SqlStmtNode& query);
  // Whether the ON condition of a LEFT JOIN can be said in the database's join syntax.
  bool canJoinOuter(const SqlTableNode& table);
  // Whether the condition would take a good part of the longest text.
  bool isLengthy(SqlLogicExp* exp) const;
  // Whether `exp` is an AVG of decimals, which the engine rounds to their places.
  bool isAverageToRound(const SqlValExp& exp) const;
  // The same for any number that the database would give with more places than the engine.
  bool isToRound(SqlValExp& exp) const;
  // Whether `exp` is an AVG of integers whose fraction the engine can cut off afterwards.
  bool isAverageToCut(SqlValExp& exp);

  // After a CollationFailure: the columns may lack characters beyond the Latin-1 of most old
  // tables, and next time those beyond ASCII. False if that has been tried.
  bool expectFewerCharacters();
  bool lacksCharacters() const { return lastCommonCharacter_ < kAnyCharacter; }
  // Whether the text has one that they may lack.
  bool mayLack(const Value& text) const;

 private:
  bool canWrite(SqlValExp& exp);
  bool canWriteOperand(SqlValExp& exp);
  bool canWriteSetFunction(SqlValExp& exp);
  bool canWriteArithmetic(SqlValExp& exp);
  bool canWriteCall(SqlScalarCall& call);
  bool canWriteCase(SqlValExp& exp);
  bool canMerge(SqlStmtNode& subquery, bool readsValues);
  bool decideMerge(SqlStmtNode& subquery, bool readsValues);
  bool canSendValues(const SqlCond& cond);
  bool comparesAs(XoType type, XoType comparison) const;
  bool ignoresCase(SqlValExp& exp);
  bool heedsCaseAlike(SqlValExp& a, SqlValExp& b);

  static constexpr char16_t kAnyCharacter = 0xFFFF;

  SqlStmtNode& query_;
  const int first_;
  char16_t lastCommonCharacter_ = kAnyCharacter;
  DamDqpDatabase& database_;
  std::vector<const SqlTableNode*> tables_;
  int depth_ = 0;  // of subqueries
  // Each is asked about several times, which would multiply with every level of nesting.
  std::map<std::pair<const SqlStmtNode*, bool>, bool> merges_;
};

// The list or subquery that a condition's IN, ANY or ALL ranges over; else null.
inline SqlStmtNode* rangeOf(const SqlCond& cond) {
  return cond.op & (kOpIn | kOpQuantifier) ? cond.right->query() : nullptr;
}

// The select item that a key of ORDER BY or GROUP BY names by its place; else the key.
SqlValExp& meaningOf(SqlValExp& key, const SqlStmtNode& query);

// What a set function is given.
inline SqlValExp operandOf(SqlValExp exp) {
  if (std::exchange(exp.setFunctions, 0)) exp.resultType.code = exp.operandType;
  return exp;
}

// Whether the query has one row for each group, or one for all.
bool isGrouped(SqlStmtNode& query);

// The interval of DATEADD and its kin, or the type of CONVERT, which are written without quotes.
// Empty if the argument at `place` is not such a one, or is no known word.
std::string keywordArgument(const SqlScalarCall& call, int place);

}  // namespace engine
