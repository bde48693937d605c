// Joins a table on the direct road with its outer rows, reading it as few times as memory allows.
// Each way to do that is a class of `join_ways.h`, and this chooses among them:
//
//  - If the table fits into memory it is hashed by the join's equalities, once for the whole
//    execution, and the outer rows stream past it (HashedTable).
//  - Otherwise as many outer rows as fit are hashed, and the table streams past them
//    (HashedOuterRows).
//  - If that leaves outer rows, and there is an equality and a disk cache, the table and the rest
//    of the outer rows are sorted and merged (MergedSides). Without these the second way is
//    repeated.
//
// Where the equalities leave many candidates, or there are none, what is hashed is also sorted by a
// range that another condition tells. Neither side's size is known beforehand, so the first attempt
// at each gets only a part of the memory: little is lost when it fails, and how far it came tells
// whether the whole might do.
//
// A correlated subquery gets its outer rows one at a time, those of the enclosing query, so only
// the first way suits it. If its table doesn't fit, that is sorted into an index once, and looked
// up for each of them (IndexedTable). Without an equality, an early record often decides: so the
// table is read only as far as needed (TableAsNeeded), until looking at its first records again and
// again has become dearer than sorting all.
#pragma once

#include <memory>

#include "engine/exec/table_reader.h"

namespace engine {

// Without `outer` there is one outer row, which has no columns. For `derived` see table_reader.h.
std::unique_ptr<TableReader> makeJoinReader(SqlStmtNode& node, RowStream* outer,
                                            RowBuffer* derived);

}  // namespace engine
