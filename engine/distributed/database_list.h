// databases.ini, in which a user lists the databases of a data source, the codes of their columns
// and the views over them. docs/distributed.md describes it.
#pragma once

#include <map>

#include "engine/distributed/providers.h"

namespace engine {

struct DatabaseList {
  struct Database : ListedDatabase {
    std::u16string schema;
    DatabaseSettings settings;
    std::map<std::string, FunctionSupport> functions;  // by their names in upper case
  };
  struct Codes {
    std::u16string database, table, column;
    std::string place;  // the file and the line
    std::map<std::u16string, std::u16string, std::less<>> toGlobal, toDatabase;
  };
  struct View {
    std::u16string name, query;
  };

  // Fails, naming the line, for anything that it doesn't understand.
  static DatabaseList read(const std::string& path);

  // In any case; null if there is none.
  const Database* database(std::u16string_view name) const;
  const View* view(std::u16string_view name) const;
  // The place in `codes`, or kNotSet.
  int codesOf(std::u16string_view database, std::u16string_view table,
              std::u16string_view column) const;

  std::vector<Database> databases;
  std::vector<Codes> codes;
  std::vector<View> views;
};

}  // namespace engine
