// Thin doors to zlib and LZ4. Both count in 32 bits: more room than that is not used, and a larger
// source fails.
#include "filestream/block_codecs.h"

#include <lz4.h>
#include <lz4hc.h>
#include <zlib.h>

#include <algorithm>
#include <climits>

#include "hostlayer/contract.h"

namespace {

// Compresses and inflates single blocks between the caller's buffers. Both zlib directions go
// through `runZlib`, which gives 0 for a failure and changes `targetCount` only on success. The
// LZ4 functions pass the library's result on: a failed compression gives 0, but a failed
// decompression is a negative number in a `size_t`, to be cast before it is compared.
int limited(size_t count) { return static_cast<int>(std::min<size_t>(count, INT_MAX)); }

// `code` has the shape of zlib's `uncompress`.
template <typename Code>
int runZlib(Code code, const void* source, size_t count, void* target, size_t& targetCount) {
  // Only four empty arguments together break the contract; a null pointer among others just gives
  // 0.
  REQUIRE(source || count || target || targetCount);
  if (!source || !target) return 0;
  uLongf made = limited(targetCount);
  if (code(static_cast<Bytef*>(target), &made, static_cast<const Bytef*>(source), count) != Z_OK)
    return 0;
  targetCount = made;
  return static_cast<int>(made);
}

}  // namespace

int zlibCompressBlock::compressBlock(const void* source, size_t count, void* target,
                                     size_t& targetCount) {
  // Fixes the level, so that `compress2` can be called with the four arguments of `uncompress`.
  const auto fastest = [](auto... arguments) { return compress2(arguments..., Z_BEST_SPEED); };
  return runZlib(fastest, source, count, target, targetCount);
}

int zlibCompressBlock::decompressBlock(const void* source, size_t count, void* target,
                                       size_t& targetCount) {
  return runZlib(uncompress, source, count, target, targetCount);
}

size_t zlibCompressBlock::bound(size_t count) { return compressBound(count); }

size_t lz4CompressBlock::compressBlock(const void* source, size_t count, void* target,
                                       size_t capacity, int highCompression) {
  REQUIRE(source && count && target && capacity);
  constexpr int kDefaultLevel = 0;
  const auto* from = static_cast<const char*>(source);
  auto* to = static_cast<char*>(target);
  // A source cut to INT_MAX is still longer than LZ4 accepts, so it fails with 0 and is not packed
  // in part.
  return highCompression
             ? LZ4_compress_HC(from, to, limited(count), limited(capacity), kDefaultLevel)
             : LZ4_compress_default(from, to, limited(count), limited(capacity));
}

size_t lz4CompressBlock::decompressBlock(const void* source, size_t count, void* target,
                                         size_t capacity) {
  REQUIRE(source && count && target && capacity);
  return LZ4_decompress_safe(static_cast<const char*>(source), static_cast<char*>(target),
                             limited(count), limited(capacity));
}
