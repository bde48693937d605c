#include "engine/distributed/odbc/odbc_database.h"

#include <set>

#include "engine/distributed/database_call.h"
#include "engine/distributed/odbc/odbc_catalog.h"
#include "engine/distributed/odbc/odbc_changes.h"
#include "engine/distributed/odbc/odbc_result.h"

namespace engine {
namespace {

// Ends after the result that it belongs to.
class LinkedResult final : public DatabaseResult {
 public:
  LinkedResult(std::shared_ptr<void> link, std::unique_ptr<DatabaseResult> result)
      : link_(std::move(link)), result_(std::move(result)) {}

  bool fetch(DatabaseCall& call) override { return result_->fetch(call); }
  bool isRead() const override { return result_->isRead(); }
  std::vector<CatalogColumn> describe() override { return result_->describe(); }
  bool nextResultSet() override { return result_->nextResultSet(); }

 private:
  const std::shared_ptr<void> link_;
  const std::unique_ptr<DatabaseResult> result_;
};

class OdbcDatabase final : public DamDbIpInterface {
 public:
  explicit OdbcDatabase(const std::u16string& name) : link_(std::make_shared<Link>(name)) {}

  void complete_connect(const ConnectionInformation& information) override {
    link_->session.connect(information);
    if (dialect().isInProcess) information_ = information;
  }
  const Dialect& dialect() const override { return *link_->session.dialect; }
  bool takesAllTexts() const override { return link_->session.takesAllTexts; }
  std::u16string schema() const override { return link_->session.schema; }

  std::unique_ptr<DatabaseResult> execute(DatabaseCall& call) override {
    Link& link = presentLink();
    link.session.requireLocks();
    link.changes.endOpenTransaction();
    return std::make_unique<LinkedResult>(link_, openOdbcResult(link.session, call));
  }
  std::unique_ptr<DatabaseResult> procedure(DatabaseCall& call) override {
    Link& link = presentLink();
    link.session.requireOwnProcess();
    link.changes.endOpenTransaction();
    link.changes.endTransactionOfCursors(call.statement());
    return std::make_unique<LinkedResult>(link_, openOdbcResult(link.session, call));
  }
  std::shared_ptr<void> hold(DamStmt& owner, Name table) override {
    Link& link = presentLink();
    link.session.requireLocks();
    return link.changes.hold(owner, table);
  }
  int64_t change(DamStmt& owner, std::span<const Change> changes) override {
    Link& link = presentLink();
    link.session.requireLocks();
    return link.changes.run(owner, changes);
  }

  std::vector<std::u16string> tables() override { return catalog().tables(); }
  std::vector<CatalogColumn> columns(Name table) override { return catalog().columns(table); }
  std::vector<CatalogColumn> typesOfColumns(DamStmt& owner, Name table) override {
    return catalog().typesOfColumns(owner, table);
  }
  bool hasOtherTypes(Name table, const Uses& uses) override {
    const bool hasOther = catalog().hasOtherTypes(table, uses);
    // What is known of a replaced file's table is kept for a while.
    return (isReopened_ && link_->known.insert(table).second) || hasOther;
  }
  bool hasOddValues(Name table, Name column, XoType type) override {
    return catalog().hasOddValues(table, column, type);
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
  struct Link {
    explicit Link(const std::u16string& name) : session(name) {}

    OdbcSession session;
    OdbcChanges changes{session};  // ends before the session, and so does its transaction
    OdbcCatalog catalog{session};
    std::set<std::u16string> known;  // tables, after it was opened anew
  };

  // To the SQLite file that is there now. The old one must be closed before: SQLite then deletes
  // its log by its name, which would soon be that of the new one. Open results keep it for a while.
  Link& presentLink() {
    if (!isLost_ &&
        (!link_->session.isOutdated() || link_.use_count() > 1 || link_->changes.isInTransaction()))
      return *link_;
    isLost_ = true;  // also if it can't be opened yet
    const std::u16string name = link_->session.database;
    const Dialect* const dialect = link_->session.dialect;
    link_.reset();
    link_ = std::make_shared<Link>(name);
    link_->session.dialect = dialect;
    link_->session.connect(information_);
    isLost_ = false;
    isReopened_ = true;
    return *link_;
  }

  OdbcCatalog& catalog() {
    Link& link = presentLink();
    link.session.requireOwnProcess();
    link.changes.endOpenTransaction();
    return link.catalog;
  }

  std::shared_ptr<Link> link_;
  ConnectionInformation information_;  // of an SQLite file
  bool isLost_ = false, isReopened_ = false;
};

}  // namespace

std::unique_ptr<DamDbIpInterface> makeOdbcDatabase(const std::u16string& name) {
  return std::make_unique<OdbcDatabase>(name);
}

}  // namespace engine
