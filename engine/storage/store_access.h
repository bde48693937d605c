// What planning and execution know of the built-in store beyond the provider contract. Its
// indexes are only filters and its keys are not enforced: one pass over a table is always the
// fastest, and an UPDATE or DELETE must be one pass.
#pragma once

#include <map>
#include <memory>
#include <string>

namespace engine {

struct DamConn;
struct DamStmt;
struct OpenRecords;

// Whether the provider is the store, and the engine may read its tables in any way it likes. Not so
// in a test mode or with progress lines, where the calls themselves are what is wanted.
bool takesDirectRoad(const DamConn& connection);

// Spans one INSERT, UPDATE or DELETE with all its subqueries. On the built-in store it keeps other
// writers out, and takes back what the statement wrote unless it is committed. On any other
// provider it does nothing. Within another one of the same statement it only spans a part, which is
// committed with the whole.
class StoreChange {
 public:
  explicit StoreChange(DamStmt& statement);
  ~StoreChange();

  void commit();

 private:
  DamStmt& statement_;
  std::unique_ptr<class FileChanges> changes_;
  FileChanges* shared_ = nullptr;  // those of the whole, as long as this part isn't committed
};

// Spans one query with all its subqueries. On the built-in store it has the tables as they were
// when the first of them was read, whatever others do to them meanwhile.
class StoreView {
 public:
  explicit StoreView(DamStmt& statement);
  ~StoreView();

  std::map<std::string, std::shared_ptr<const OpenRecords>> files;  // by path

 private:
  DamStmt& statement_;
};

}  // namespace engine
