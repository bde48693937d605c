/*
 * Lends out lists of rows and uses them again. A list goes from make to attach, and then leaves
 * through detach, or through handOver and take under its row's number. Emptied lists wait in
 * spare_ for the next make, and all_ is a std::list, so their addresses stay good while it grows.
 */
#include "engine/exec/row_sets.h"

#include "engine/base/trace.h"

namespace engine {

SqlRowList* RowSets::make() {
  if (spare_.empty()) return &all_.emplace_back(SqlRowList{&owner_, {}});
  SqlRowList* set = spare_.back();
  spare_.pop_back();
  return set;
}

void RowSets::free(SqlRowList* set) {
  TRACE(TM_CALL, "sql_free_row_list(row_list=0x%lx) called.", set);
  for (SqlRow* row : std::exchange(set->rows, {})) TableRun::of(*row).freeRow(row);
  spare_.push_back(set);
  TRACE(TM_CALL, "sql_free_row_list(row_list=0x%lx) returns.", set);
}

// A set belongs to the run of the table whose rows it holds.
void RowSets::detach(const SqlRow& row) {
  if (const auto set = attached_.extract(&row)) set.mapped()->owner->freeRowSet(set.mapped());
}

void RowSets::handOver(const SqlRow& row, int64_t number) {
  if (const auto set = attached_.extract(&row)) handedOver_[number] = set.mapped();
}

SqlRowList* RowSets::take(int64_t number) {
  if (handedOver_.empty()) return nullptr;
  const auto set = handedOver_.extract(number);
  return set ? set.mapped() : nullptr;
}

void RowSets::dropHandedOver() {
  while (areHandedOver()) {
    // take removes the entry from the map, which is what brings this loop to its end.
    SqlRowList* unused = take(handedOver_.begin()->first);
    unused->owner->freeRowSet(unused);
  }
}

}  // namespace engine
