// What a database's catalog, or its driver, says of its tables and procedures. Where drivers leave
// something out, a query that returns no rows shows it.
#pragma once

#include <string>
#include <vector>

#include "engine/distributed/odbc/loose_values.h"
#include "engine/distributed/odbc/odbc_session.h"

namespace engine {

// Its functions are those of the same names in DamDbIpInterface.
class OdbcCatalog {
 public:
  using Name = DamDbIpInterface::Name;

  explicit OdbcCatalog(OdbcSession& session) : session_(session) {}

  std::vector<std::u16string> tables();
  std::vector<CatalogColumn> columns(Name table);
  std::vector<CatalogColumn> typesOfColumns(DamStmt& owner, Name table);
  bool hasOtherTypes(Name table, const DamDbIpInterface::Uses& uses) {
    return looseValues_.hasChanged(table, uses);
  }
  void requireTrueTimes(Name table, Name column) const;
  bool hasLooseValues(Name table, Name column, XoType type) {
    return looseValues_.hasLooseValues(table, column, type);
  }
  std::vector<CatalogIndexColumn> indexes(Name table);
  std::vector<CatalogKeyColumn> primaryKey(Name table);
  std::vector<CatalogKeyColumn> foreignKeys(Name table, bool ofReferringTable);
  std::vector<std::u16string> procedures();
  std::vector<CatalogColumn> procedureColumns(Name procedure);

 private:
  void addTypesOfResult(Name table, std::vector<TextRow>& rows);
  std::vector<std::u16string> findCaseless(Name table, std::vector<TextRow>& rows);
  void noteNumbered(Name table, std::vector<CatalogColumn>& columns);

  OdbcSession& session_;
  LooseValues looseValues_{session_};
  std::set<std::pair<std::u16string, std::u16string>> zonedColumns_;  // if those are wrong
};

}  // namespace engine
