// The tables, views and procedures of all listed databases as one schema.
//
// Users see a database as an owner: `sales.orders`. A translated query has it as the qualifier,
// with the database's schema as the owner: `sales.public.orders`. Both spellings are known
// everywhere.
//
// What a database says of its catalog is believed for a few seconds, since one statement asks many
// times. A name that is missing is always asked for again.
#pragma once

#include <any>

#include "engine/distributed/database_list.h"

namespace engine {

class GlobalSchema {
 public:
  using Request = DamDqpIpInterface::SchemaRequest;

  GlobalSchema(DistributedConnection& connection, const DatabaseList& list)
      : connection_(connection), list_(list) {}

  // Adds at least the objects that the request's search object matches.
  void describe(const Request& request);
  // Fail unless exactly one database has it.
  Location locateTable(const QualifiedName& name) {
    return locate(name, &DamDbIpInterface::tables);
  }
  Location locateProcedure(const QualifiedName& name) {
    return locate(name, &DamDbIpInterface::procedures);
  }
  // A number for the table's columns as they are now.
  int definitionOf(const Location& table);
  // Whether the table still has all the columns that it had then.
  bool keepsDefinition(const Location& table, int definition);
  void forgetDefinition(const Location& table);

 private:
  using Listing = std::vector<std::u16string> (DamDbIpInterface::*)();
  struct Sought : QualifiedName {
    bool isPattern = false;
    bool isOneName() const { return !isPattern && !name.empty(); }
  };
  // What has been asked, of which database and about which name.
  using Question = std::tuple<int, std::u16string, std::u16string>;
  struct Answer {
    int64_t expiry;
    std::any value;
  };

  // The answer lasts until the same is asked again.
  template <class Ask>
  const auto& remembered(int topic, const std::u16string& database, const std::u16string& name,
                         Ask ask);
  bool mayMean(const Sought& sought, const DatabaseList::Database& database) const;
  // `unanswered` gets the errors of a database that couldn't be asked while another has the name.
  std::vector<Location> find(const Sought& sought, Listing listing,
                             ErrorList* unanswered = nullptr);
  Location locate(const QualifiedName& name, Listing listing);
  const std::vector<CatalogColumn>& columnsOf(const Location& table);

  // False if nothing else can be meant.
  bool addViews(const Request& request, const Sought& sought);
  void addOwners(const Request& request);
  void addTable(const Request& request, const std::u16string& owner, const std::u16string& name,
                const char16_t* type);
  void addColumn(const Request& request, const Location& table, const CatalogColumn& column);
  void addIndexes(const Request& request, const Location& table);
  void addKeys(const Request& request, const Location& table, bool ofReferringTable);
  void addProcedure(const Request& request, const Location& procedure);
  const char16_t* qualifier() const;

  DistributedConnection& connection_;
  const DatabaseList& list_;
  std::map<Question, Answer> answers_;
  // All that a table has had. Few are ever changed while a connection lasts.
  using Definitions = std::vector<std::vector<CatalogColumn>>;
  std::map<std::pair<std::u16string, std::u16string>, Definitions> definitions_;
};

}  // namespace engine
