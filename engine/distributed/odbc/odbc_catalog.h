// What a database's catalog, or its driver, says of its tables and procedures. Where drivers leave
// something out, a query that returns no rows shows it.
#pragma once

#include <map>
#include <string>
#include <vector>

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
  bool hasOddDates(Name table, Name column);
  std::vector<CatalogIndexColumn> indexes(Name table);
  std::vector<CatalogKeyColumn> primaryKey(Name table);
  std::vector<CatalogKeyColumn> foreignKeys(Name table, bool ofReferringTable);
  std::vector<std::u16string> procedures();
  std::vector<CatalogColumn> procedureColumns(Name procedure);

 private:
  // What `findNumbers` knows of a table, and the database's state then.
  enum class Contents { kUnknown, kTexts, kNumbers };
  struct ReadColumns {
    std::u16string state;
    std::map<std::u16string, Contents> contents;
  };

  void addSizesOfResult(Name table, std::vector<TextRow>& rows);
  void findNumbers(Name table, std::vector<TextRow>& rows);
  void readContents(Name table, std::vector<TextRow*> columns, ReadColumns& known);
  std::u16string stateOfData();
  void noteNumbered(Name table, std::vector<CatalogColumn>& columns);

  OdbcSession& session_;
  std::map<std::u16string, ReadColumns> readColumns_;
  struct ReadDates {
    std::u16string state;
    bool areOdd = false;
    int64_t believedUntil = 0;
  };
  std::map<std::pair<std::u16string, std::u16string>, ReadDates> readDates_;
};

}  // namespace engine
