// A provider's table on the direct road. The provider is asked once for all rows that may be
// needed, and the engine finds in them what belongs to each outer row, as it does with the store's
// records.
#pragma once

#include "engine/exec/table_scan.h"
#include "engine/tree/chains.h"

namespace engine {

// A scan of the rows that meet `conditions`, which read no other table. As with openStoreScan, the
// columns outlive it.
std::unique_ptr<TableScan> openProviderScan(SqlStmtNode& node, const Operands& conditions,
                                            std::span<const ScanColumn> early,
                                            std::span<const ScanColumn> late);

}  // namespace engine
