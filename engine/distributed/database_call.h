// One text on its way to a database, and the way of its rows back. The database's provider sets the
// values of a row, here or with dam_addResValToRow, and adds the row.
#pragma once

#include "engine/distributed/distributed_connection.h"
#include "engine/exec/row_stream.h"

namespace engine {

class DatabaseCall final : public DatabaseExchange {
 public:
  struct Column {
    int slot;
    XoType type;                   // that the row gets
    XoType fetchedAs;              // that the provider should ask for
    int size;                      // in characters or bytes, as far as it is known
    const SqlColNode* translated;  // null for most
    bool isAsStored = false;       // comes as SQLite's literals, so that each value keeps its type
    bool isStored = false;         // and not computed
    int places = kNotSet;          // of a computed decimal, which comes with other zeros
  };

  // The rows have the layout of `node` as it is now, and go to `sink`.
  DatabaseCall(SqlStmtNode& node, RowSink& sink);
  ~DatabaseCall();

  SqlStmtNode& node() const { return node_; }
  DamStmt& statement() const { return *node_.hstmt; }
  // For a procedure whose result has been described anew.
  void takeLayout() { row_.emplace(*node_.resultTable); }

  int columnCount() const override { return std::ssize(columns); }
  void setValue(int column, Value value) override;
  SqlRow& row() const { return **row_; }
  // For when a column of the query seems to have another type than the plan has it.
  void requireSameDefinitions();
  // Fails if a value has not been set.
  void addRow();

  std::u16string text;
  std::vector<Column> columns;  // none if only the number of rows matters
  int64_t rowsAdded = 0;

 private:
  SqlStmtNode& node_;
  RowSink& sink_;
  std::optional<ScratchRow> row_;
  bool hasAskedAgain_ = false;  // the databases are not asked for each row
};

// Traces a text that is about to be sent, and dumps it in the verbose mode 0x80.
void announceText(const DamDqpDatabase& database, std::u16string_view text, uint32_t takenOver = 0);

}  // namespace engine
