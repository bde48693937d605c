// Blocks while they are the library's.
#pragma once

#include <memory>

#include "hostlayer/blocks.h"

namespace hostlayer {

struct BlockDeleter {
  void operator()(PREHEADER* block) const { FreeBlock(block); }
};
using OwnedBlock = std::unique_ptr<PREHEADER, BlockDeleter>;

// A block for the payload that a peer's header announces. Null when the header is malformed, or
// claims more than can be had. The payload's memory stays untouched, and so costs nothing until
// the bytes really come.
OwnedBlock blockFor(const PREHEADER& header);

}  // namespace hostlayer
