// What the stages of a query ask of a connection that spreads over several databases. The floor
// engine/distributed answers. `DamConn::distribution` is null on every other connection.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "engine/tree/nodes.h"
#include "engine/types/arena.h"

namespace engine {

class Execution;
class RemoteReader;
class RowStream;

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
