/*
 * Puts one connection behind DamDbIpInterface and passes each kind of work on: statements to an
 * OdbcResult, changes to OdbcChanges, questions about tables to OdbcCatalog. These share one
 * session, so a change that could not be ended would still enclose what comes next. Statements,
 * procedures and most catalog questions therefore roll it back first.
 */
#include "engine/distributed/odbc/odbc_database.h"

#include "engine/distributed/database_call.h"
#include "engine/distributed/odbc/odbc_catalog.h"
#include "engine/distributed/odbc/odbc_changes.h"
#include "engine/distributed/odbc/odbc_result.h"

namespace engine {
namespace {

class OdbcDatabase final : public DamDbIpInterface {
 public:
  explicit OdbcDatabase(const std::u16string& name)
      : session_(std::make_shared<OdbcSession>(name)) {}

  void complete_connect(const ConnectionInformation& information) override {
    session_->connect(information);
  }
  const Dialect& dialect() const override { return *session_->dialect; }
  bool takesAllTexts() const override { return session_->takesAllTexts; }
  std::u16string schema() const override { return session_->schema; }

  void requireUsable() override { session_->requireOwnProcess(); }
  bool isLost() override { return session_->isLost(); }

  std::unique_ptr<DatabaseResult> execute(DatabaseCall& call) override {
    session_->requireLocks();
    // Does nothing between hold() and change(), so that what is read there belongs to the held
    // transaction.
    changes_.endOpenTransaction();
    return openOdbcResult(*session_, call);
  }
  std::unique_ptr<DatabaseResult> procedure(DatabaseCall& call) override {
    session_->requireOwnProcess();
    changes_.endOpenTransaction();
    // If its COMMIT is refused, the session counts a failure, by which open cursors learn that
    // their rows may be cut short.
    changes_.endTransactionOfCursors(call.statement());
    return openOdbcResult(*session_, call);
  }
  // The pointer refers to changes_ without owning it, so it must be dropped while this object
  // lives. Dropping it commits, unless change() has taken the transaction over. It is empty where
  // the dialect has no text to begin one.
  std::shared_ptr<void> hold(DamStmt& owner, Name table) override {
    session_->requireLocks();
    return changes_.hold(owner, table);
  }
  // Returns the sum over all changes and their parameter sets: 3 rows and then 2 give 5.
  int64_t change(DamStmt& owner, std::span<const Change> changes) override {
    session_->requireLocks();
    return changes_.run(owner, changes);
  }

  std::vector<std::u16string> tables() override { return catalog().tables(); }
  std::vector<CatalogColumn> columns(Name table) override { return catalog().columns(table); }
  std::vector<CatalogColumn> typesOfColumns(DamStmt& owner, Name table) override {
    return catalog().typesOfColumns(owner, table);
  }
  bool hasOtherTypes(Name table, const Uses& uses) override {
    return catalog().hasOtherTypes(table, uses);
  }
  void requireTrueTimes(Name table, Name column) override {
    // Goes past catalog(), and so leaves an open transaction alone.
    catalog_.requireTrueTimes(table, column);
  }
  bool hasLooseValues(Name table, Name column, XoType type) override {
    return catalog().hasLooseValues(table, column, type);
  }
  std::vector<CatalogIndexColumn> indexes(Name table) override { return catalog().indexes(table); }
  std::vector<CatalogKeyColumn> primaryKey(Name table) override {
    return catalog().primaryKey(table);
  }
  std::vector<CatalogKeyColumn> foreignKeys(Name table, bool ofReferringTable) override {
    return catalog().foreignKeys(table, ofReferringTable);
  }
  std::vector<std::u16string> procedures() override { return catalog().procedures(); }
  std::vector<CatalogColumn> procedureColumns(Name procedure) override {
    return catalog().procedureColumns(procedure);
  }

 private:
  // If the rollback fails, this throws and the catalog isn't asked.
  OdbcCatalog& catalog() {
    session_->requireOwnProcess();
    changes_.endOpenTransaction();
    return catalog_;
  }

  // Each open result holds a share too, so the session can outlive this object.
  const std::shared_ptr<OdbcSession> session_;
  OdbcChanges changes_{*session_};  // ends before the session, and so does its transaction
  OdbcCatalog catalog_{*session_};
};

}  // namespace

std::unique_ptr<DamDbIpInterface> makeOdbcDatabase(const std::u16string& name) {
  return std::make_unique<OdbcDatabase>(name);
}

}  // namespace engine
