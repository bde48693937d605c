// What the stages of a query ask of a connection that spreads over several databases. The floor
// engine/distributed answers. `DamConn::distribution` is null on every other connection.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "engine/tree/nodes.h"
#include "engine/types/arena.h"

namespace engine {

class Execution;
class RemoteReader;
class RowStream;
struct Validation;

class Distribution {
 public:
  // Sets the location of a table that the schema has, from its names as they were written.
  virtual void setLocation(DamStmt& statement, XmTree& tree, SqlTableNode& table) = 0;
  // Fails unless the names of a call, as they were written, mean exactly one procedure.
  virtual void checkProcedure(DamStmt& statement, const SqlProcCall& procedure) = 0;
  // A table of the planned query that lacks some of its columns by now; empty if there is none. Of
  // a query that `isRefused`, as for an unknown column, also one that has got others.
  virtual std::u16string findChangedTable(SqlStmtNode& query, bool isRefused) = 0;
  // Gives a view that the schema has, with its columns, the whole text of its query.
  virtual void setViewText(DamStmt& statement, XmTree& tree, SqlTableNode& view) = 0;
  // Replaces the validated query by its planned translation. False if it is to be planned as it is.
  virtual bool replaceByTranslation(DamStmt& statement) = 0;

  // Reads table `first` of `query`, which has a location, together with those of its successors
  // that can go into the same text. `outer` is null for the first table.
  virtual std::unique_ptr<RemoteReader> makeReader(SqlStmtNode& query, int first,
                                                   RowStream* outer) = 0;
  // For what a change reads before it runs, as DamDbIpInterface::hold says. Null if that isn't
  // needed, or can't be had.
  virtual std::shared_ptr<void> holdForChange(SqlStmtNode& node) = 0;
  // Runs an INSERT of `rows`, an UPDATE or a DELETE, and returns the number of rows affected.
  virtual int64_t change(SqlStmtNode& node, std::span<const std::span<Value>> rows) = 0;
  // The execution of a CALL, in the statement's execution tree; null if the procedure is one of
  // the connection's own provider.
  virtual Execution* makeCall(DamStmt& statement) = 0;

 protected:
  ~Distribution() = default;
};

// ---- Columns of other databases
//
// SQLite's columns hold values of any type, and some types of others are none here. These functions
// know what that means for a statement; of any other column nothing is special.

bool isNumbered(const SqlColNode& column);  // a new row gets the next number
// What the column holds, tells only the type that it seems to have. It takes a text and a number as
// they are given: 01234 must keep its zero, and SQLite finds no number that has become a text.
bool takesAnything(const SqlColNode& column);
// Whether it is only another way to read a column of its table.
bool isReading(const SqlColNode& column);
// What SqlColNode::traits has of a result column of a query in FROM.
uint32_t traitsOfResult(const SqlStmtNode& query, int position);

// The type in which a value of the type `given` is stored.
XoType typeStoredIn(const SqlColNode& column, XoType given);
// What becomes of a value before it is stored, and the type that it is then converted to.
std::pair<Value, XoType> storedIn(const SqlColNode& column, const Value& given, bool isCopied);
// The same type for a marker, which is described with the type `described`. A text may say a
// number, whose type `typeOfNumber` tells.
XoType typeOfStoredMarker(const SqlColNode& column, const Value& given, XoType givenType,
                          XoType described, const std::function<XoType()>& typeOfNumber);
// For a marker of a comparison. Beside numbers and texts, fails for a text that says a number: PHP
// gives all values as texts, and 95 is more than '100'.
void checkCompared(const SqlValNode& marker, const Value& given, XoType givenType);

// For an item of `query` that an INSERT or UPDATE puts into `target`: the values of one of SQLite's
// columns without a clear type go into another as they are stored.
void storeSelected(const Validation& v, SqlStmtNode& query, int place, const SqlColNode& target);
// A single text makes such a column one of texts. But x > 100 means its numbers, and as texts 95
// would be more. A group has only the columns that it was made by.
void compareAsNumbers(const Validation& v, SqlCond& cond, bool isOfGroup);
// Fails unless each other use of such a column is one of its texts, or of what the statement gives
// or stores as it is.
void requireClearMeaning(SqlStmtNode& root);
// Says so for a reference that is about to fail as it is a text, which it may only seem to be.
void refuseLooseText(const SqlValExp& exp);
// Such a column is a text until it has values, also if it will be numbers or pictures, as that of
// the other query of a UNION is.
void takeTypeBeside(const Validation& v, SqlValExp& item, const SqlTypeInfo& other);

// What the callbacks see of a text that a database's provider is running.
class DatabaseExchange {
 public:
  virtual int columnCount() const = 0;
  // Puts a value, as the database has it, into the row in the making. Its data must last until the
  // row is added.
  virtual void setValue(int column, Value value) = 0;

  std::vector<Value> parameters;  // by the markers of the text, in the database's form
  Arena rowMemory;                // emptied after each row

 protected:
  ~DatabaseExchange() = default;
};

}  // namespace engine
