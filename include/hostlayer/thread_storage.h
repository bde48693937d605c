// A block of bytes for each thread that asks for one.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#pragma GCC visibility push(default)

// Every thread's block starts as zeros and stays, also beyond its thread, until `Clear`.
class TLSbase {
 public:
  explicit TLSbase(std::uint64_t blockSize);
  TLSbase(const TLSbase&) = delete;
  TLSbase& operator=(const TLSbase&) = delete;
  virtual ~TLSbase();

  // The calling thread's block.
  void* GetStorage() const;
  // Fills it from `source`.
  void SetStorage(const void* source);

 protected:
  // Frees the blocks of all threads.
  virtual void Clear();

 private:
  char* ownBlock() const;

  const std::uint64_t blockSize_;
  mutable std::mutex mutex_;
  mutable std::map<std::uint64_t, std::unique_ptr<char[]>> blocks_;
};

#pragma GCC visibility pop
