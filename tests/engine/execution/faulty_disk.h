// A disk that misbehaves as a test tells it to. The test program has its own pread and pwrite,
// which the engine's library finds before those of the C library.
#pragma once

#include <functional>
#include <string>

// While it lives, it has a say in every transfer to or from a file in `folder`.
class FaultyDisk {
 public:
  enum class Direction { kRead, kWrite };
  // Gives the number of bytes that may move, or -1 for an error.
  using Rule = std::function<ssize_t(Direction direction, size_t size)>;

  FaultyDisk(std::string folder, Rule rule);
  FaultyDisk(const FaultyDisk&) = delete;
  ~FaultyDisk();

  ssize_t allowed(int descriptor, Direction direction, size_t size) const;

 private:
  const std::string folder_;
  const Rule rule_;
};
