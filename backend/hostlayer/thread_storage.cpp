// Blocks are found by a thread's serial number: the system gives its own identifiers out again.
#include "hostlayer/thread_storage.h"

#include <atomic>
#include <cstring>

namespace {

std::uint64_t ownSerialNumber() {
  static std::atomic<std::uint64_t> threads = 0;
  thread_local const std::uint64_t number = ++threads;
  return number;
}

}  // namespace

TLSbase::TLSbase(std::uint64_t blockSize) : blockSize_(blockSize) {}

TLSbase::~TLSbase() = default;

char* TLSbase::ownBlock() const {
  std::unique_ptr<char[]>& block = blocks_[ownSerialNumber()];
  if (!block) block = std::make_unique<char[]>(blockSize_);
  return block.get();
}

void* TLSbase::GetStorage() const {
  const std::lock_guard lock(mutex_);
  return ownBlock();
}

void TLSbase::SetStorage(const void* source) {
  const std::lock_guard lock(mutex_);
  std::memmove(ownBlock(), source, blockSize_);
}

void TLSbase::Clear() {
  const std::lock_guard lock(mutex_);
  blocks_.clear();
}
