// A connection that spreads over several databases: its coordinator, and the list of databases,
// each of which is connected when a statement first needs it.
#pragma once

#include <deque>
#include <optional>

#include "engine/distributed/providers.h"
#include "engine/provider/distribution.h"

namespace engine {

struct DamDqpDatabase {
  std::u16string name;
  const Registered<DqpRegistry::AllocConnect>* type;
  DatabaseSettings settings;
  std::unique_ptr<DamDbIpInterface> provider;  // while it is connected
  std::string failure;                         // why it can't be connected, which is final
  const Location* held = nullptr;              // as holdForChange says
};

struct TableLocation : Location {
  int definition;  // with which the statement was planned
};

class DistributedConnection final : public Distribution {
 public:
  // Which of the coordinator's schema functions answers.
  using SchemaFunction = void (DamDqpIpInterface::*)(const DamDqpIpInterface::SchemaRequest&);

  DistributedConnection(DamConn& connection, const Registered<DqpRegistry::ConnectW>& type);

  static DistributedConnection& of(const DamStmt& statement) {
    return static_cast<DistributedConnection&>(*statement.connection.distribution);
  }

  DamConn& connection() const { return connection_; }
  DamDqpIpInterface& coordinator() const { return *coordinator_; }
  bool pushesDown() const { return connection_.properties.pushdownMode; }

  // Builds the list; nothing is connected yet.
  void connectDatabases();
  void disconnectDatabases();
  // The connected database of this name, in any case.
  DamDqpDatabase& connectedDatabase(std::u16string_view name);

  // The value of a translated column in its other form. NULL stays NULL.
  Value translate(Direction direction, const SqlColNode& column, const Value& value, Arena& arena);

  // For a table of which a column seems to have another type than the plan has it. Fails if that is
  // so: values would be cut to the old type in silence.
  void requireSameDefinition(DamStmt& statement, const SqlTableNode& table);

  // The columns of dates and booleans that the query compares, and as yet leaves to a database that
  // would do so otherwise.
  std::vector<SqlColNode*> columnsWithLooseValues(SqlStmtNode& query);

  void setLocation(DamStmt& statement, XmTree& tree, SqlTableNode& table) override;
  void checkProcedure(DamStmt& statement, const SqlProcCall& procedure) override;
  std::u16string findChangedTable(SqlStmtNode& query, bool isRefused) override;
  void setViewText(DamStmt& statement, XmTree& tree, SqlTableNode& view) override;
  bool replaceByTranslation(DamStmt& statement) override;
  std::unique_ptr<RemoteReader> makeReader(SqlStmtNode& query, int first,
                                           RowStream* outer) override;
  std::shared_ptr<void> holdForChange(SqlStmtNode& node) override;
  int64_t change(SqlStmtNode& node, std::span<const std::span<Value>> rows) override;
  Execution* makeCall(DamStmt& statement) override;

  SchemaFunction schemaFunction = &DamDqpIpInterface::schemaW;

 private:
  void connectDatabase(DamDqpDatabase& database);

  DamConn& connection_;
  std::unique_ptr<DamDqpIpInterface> coordinator_;
  std::deque<DamDqpDatabase> databases_;
};

// Whether the values of a column of the type `now` lose something in silence where it is taken for
// one of `known`. An integer that is too large is an error, and texts and decimals arrive whole,
// but a text such as 00501 doesn't as a decimal.
inline bool mayCut(XoType known, XoType now) {
  return known != now &&
         (isFloating(known) || isDateTime(known) || (isInteger(known) && !isInteger(now)) ||
          (isDecimal(known) && isText(now)));
}

// Whether a column of a database's table has one form there and another for the user.
inline bool isTranslated(const SqlColNode* column) {
  return column && column->table && column->table->location && column->userData.starts_with('1');
}

// The entries through which the engine reaches the coordinator of this type, whose connect makes
// the connection a distributed one; nothing if none is registered. The system tables are served as
// for `store`.
std::optional<DamIpInterface> findCoordinator(std::string_view type, const DamIpInterface& store);

}  // namespace engine
