// The sets of rows with which a provider joins two tables itself: for a row of the one it gathers
// those of the other, and attaches them. They are the candidates when that row is joined.
#pragma once

#include <list>
#include <unordered_map>

#include "engine/provider/table_run.h"

namespace engine {

class RowSets {
 public:
  explicit RowSets(TableRun& owner) : owner_(owner) {}

  SqlRowList* make();
  // With its rows.
  void free(SqlRowList* set);

  void attach(const SqlRow& row, SqlRowList* set) { attached_[&row] = set; }
  bool areAttached() const { return !attached_.empty(); }
  // For a row that ends without being joined.
  void detach(const SqlRow& row);

  // Keeps the set of a row that goes on to the next table, by that row's number.
  void handOver(const SqlRow& row, int64_t number);
  bool areHandedOver() const { return !handedOver_.empty(); }
  // The set of the row with this number, or null.
  SqlRowList* take(int64_t number);
  void dropHandedOver();

 private:
  TableRun& owner_;
  std::list<SqlRowList> all_;
  std::vector<SqlRowList*> spare_;
  std::unordered_map<const SqlRow*, SqlRowList*> attached_;
  std::unordered_map<int64_t, SqlRowList*> handedOver_;
};

}  // namespace engine
