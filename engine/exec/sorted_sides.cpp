/*
 * Merges two sides sorted by the same keys. Once both are finished, nextOuterRow moves through the
 * outer rows and draws the records along, with ahead_ as the one record read in advance. The
 * matches of a key are kept, since several outer rows may share it.
 */
#include "engine/exec/sorted_sides.h"

namespace engine {

SortedSides::SortedSides(DamStmt& statement, const SqlResultTable& table, const KeyEncoder& keys,
                         MemoryLimit outerLimit, MemoryLimit limit)
    : keys_(keys),
      outerRows_(statement, table, keys, slotRange(0, table.firstOwnSlot), outerLimit),
      keylessRows_(statement.connection, table, slotRange(0, table.firstOwnSlot), outerLimit),
      records_(statement, table, keys, slotRange(table.firstOwnSlot, table.columnSlotCount), limit),
      matches_(statement.connection, table, slotRange(table.firstOwnSlot, table.columnSlotCount),
               limit) {}

void SortedSides::addOuterRow(JoinKeys::Key key, const SqlRow& row) {
  key ? outerRows_.add(*key, row) : keylessRows_.add(row);
}

void SortedSides::finishOuterRows() {
  outerRows_.finish();
  keylessRows_.finish();
}

void SortedSides::finishRecords() {
  records_.finish();
  ahead_ = records_.next();
}

const SqlRow* SortedSides::nextOuterRow() {
  const SqlRow* const row = outerRows_.next();
  hasKey_ = row;
  if (!row) return keylessRows_.next();
  gatherMatches(outerRows_.key());
  return row;
}

// The keys never go down, so each record is passed once.
void SortedSides::gatherMatches(std::string_view key) {
  if (!key_ || keys_.compare(key, *key_) != 0) {
    key_ = key;
    matches_.clear();
    // For outer keys 2, 2, 5 and records 1, 2, 4, 5, the first 2 drops 1, keeps 2 and stops at 4;
    // the 5 drops 4.
    for (int order; ahead_ && (order = keys_.compare(records_.key(), key)) <= 0;
         ahead_ = records_.next()) {
      if (order == 0) matches_.add(*ahead_);
    }
  }
  // Needed for a repeated key too, whose matches are then given again from the first.
  matches_.finish();
}

}  // namespace engine
