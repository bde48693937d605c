// What sockets exchange. A block is a header and its payload in one array of chars, and a message
// is a list of blocks. The block with the payload "hi" that ends a message travels as:
//
//   00 00 00 1A  00 18  00  00  00 00 00 00 00 00 00 00  00 00  00 00 00 00 00 00  'h' 'i'
#pragma once

#include <cstdint>
#include <list>

#include "sockcore/big_endian.h"

struct PREHEADER {
  // A queued socket sends only the payload of a block of this kind.
  static constexpr uint8_t kRawKind = 4;

  char* Payload() { return reinterpret_cast<char*>(this + 1); }
  const char* Payload() const { return reinterpret_cast<const char*>(this + 1); }
  uint32_t PayloadLength() const { return blockLength - sizeof(PREHEADER); }

  BigEndian<uint32_t> blockLength;  // with this header
  BigEndian<uint16_t> headerLength;
  uint8_t blockKind;
  uint8_t reserved[9];              // carried unchanged
  BigEndian<uint16_t> moreFollows;  // 0 in the last block of a message
  uint8_t reservedAtEnd[6];
};
static_assert(sizeof(PREHEADER) == 24);

// Whoever holds a list owns its blocks.
using BlockList = std::list<PREHEADER*>;

#pragma GCC visibility push(default)

// A block with its two lengths set, the rest of its header zero and its payload not yet written.
// Throws std::bad_alloc.
PREHEADER* NewBlock(uint32_t payloadLength);
void FreeBlock(PREHEADER* block);
// Leaves the list empty.
void FreeBlocks(BlockList& blocks);

#pragma GCC visibility pop
