// The allocation of blocks, and the queue of them.
#include "hostlayer/blocks.h"

#include <algorithm>
#include <new>
#include <utility>

#include "backend/hostlayer/sockets/owned_block.h"
#include "hostlayer/socket_impl.h"

namespace {

// Makes and frees blocks, and queues them so that whole messages can be taken out. A block is a
// char array with its header at the front, which blockFor allocates and FreeBlock gives back. In a
// message only the last block has moreFollows at 0. A queue's messageCount_ is the number of such
// last blocks in it, so the methods that add or take blocks change both under one lock.
bool endsMessage(const PREHEADER* block) { return block->moreFollows == 0; }

}  // namespace

hostlayer::OwnedBlock hostlayer::blockFor(const PREHEADER& header) {
  if (header.blockLength < sizeof header) return nullptr;
  char* const memory = new (std::nothrow) char[header.blockLength];
  return OwnedBlock(memory ? new (memory) PREHEADER(header) : nullptr);
}

PREHEADER* NewBlock(uint32_t payloadLength) {
  // A sum that wraps is shorter than a header, and fails.
  const uint32_t length = payloadLength + sizeof(PREHEADER);
  // For a payload of 4294967295 bytes the sum is one less than a header.
  auto block = hostlayer::blockFor({.blockLength = length, .headerLength = sizeof(PREHEADER)});
  if (!block) throw std::bad_alloc();
  return block.release();
}

// Null does nothing here, and callers with nothing in transit count on that.
void FreeBlock(PREHEADER* block) { delete[] reinterpret_cast<char*>(block); }

void FreeBlocks(BlockList& blocks) {
  for (PREHEADER* block : blocks) FreeBlock(block);
  blocks.clear();
}

SockOverlapped::Buffer::~Buffer() { FreeBlocks(blocks_); }

void SockOverlapped::Buffer::Append(PREHEADER* block) {
  const std::lock_guard lock(mutex_);
  blocks_.push_back(block);
  messageCount_ += endsMessage(block);
}

void SockOverlapped::Buffer::AppendMessage(BlockList& message) {
  // Three blocks get 1, 1, 0, whatever they held before.
  for (PREHEADER* block : message) block->moreFollows = block != message.back();
  const std::lock_guard lock(mutex_);
  // Has to come before the splice, which empties the message.
  messageCount_ += !message.empty();
  blocks_.splice(blocks_.end(), message);
}

PREHEADER* SockOverlapped::Buffer::TakeFirst() {
  const std::lock_guard lock(mutex_);
  if (blocks_.empty()) return nullptr;
  PREHEADER* const block = blocks_.front();
  blocks_.pop_front();
  messageCount_ -= endsMessage(block);
  return block;
}

bool SockOverlapped::Buffer::TakeMessage(BlockList& message) {
  FreeBlocks(message);
  const std::lock_guard lock(mutex_);
  if (messageCount_ == 0) return false;
  --messageCount_;
  // A count above 0 means that the search finds a block, so std::next stays within the list. Of
  // blocks with moreFollows 1, 0, 1 the first two are taken.
  const auto last = std::ranges::find_if(blocks_, endsMessage);
  message.splice(message.end(), blocks_, blocks_.begin(), std::next(last));
  return true;
}

BlockList SockOverlapped::Buffer::TakeAll() {
  const std::lock_guard lock(mutex_);
  messageCount_ = 0;
  return std::exchange(blocks_, {});
}

void SockOverlapped::Buffer::Replace(BlockList blocks) {
  const std::lock_guard lock(mutex_);
  FreeBlocks(blocks_);
  blocks_ = std::move(blocks);
  messageCount_ = std::ranges::count_if(blocks_, endsMessage);
}
