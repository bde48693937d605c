// The four settings of the case cache.
#include "casebook/case_cache.h"

#include <algorithm>
#include <atomic>

namespace {

constexpr std::int64_t kKibibyte = 1024;
constexpr std::int64_t kFirstMethod = 1;
constexpr std::int64_t kLastMethod = 3;

std::atomic<std::int64_t> cacheSwitch = 0;
std::atomic<std::int64_t> bufferBytes = 8 * kKibibyte * kKibibyte;
std::atomic<std::int64_t> compressionMethod = 2;
std::atomic<std::int64_t> multiThreadSwitch = 0;

}  // namespace

std::int64_t GETHCACHE() { return cacheSwitch; }

void SETHCACHE(const std::int64_t* value) { cacheSwitch = *value; }

std::int64_t GETHCACHEBUFFERSIZE() { return bufferBytes; }

void SETHCACHEBUFFERSIZE(const std::int64_t* kibibytes) {
  if (*kibibytes > 0) bufferBytes = std::min(*kibibytes, INT64_MAX / kKibibyte) * kKibibyte;
}

std::int64_t GETHCACHECOMPRESSIONMETHOD() { return compressionMethod; }

void SETHCACHECOMPRESSIONMETHOD(const std::int64_t* method) {
  if (*method >= kFirstMethod && *method <= kLastMethod) compressionMethod = *method;
}

std::int64_t GETHCACHEMULTITHREAD() { return multiThreadSwitch; }

void SETHCACHEMULTITHREAD(const std::int64_t* value) { multiThreadSwitch = *value; }
