// The two switches of the process. The environment is consulted anew at each call.
#include <atomic>
#include <cstdlib>

#include "casebook/temporary_file.h"

namespace {

constexpr int64_t kLockedOffStatus = 20;

std::atomic<bool> temporaryCompression = false;
std::atomic<bool> asynchronousReading = true;

bool meansOn(int64_t value) { return value == 1 || value == 3; }

// The variable's value if it locks the switch, else null.
const char* lockingValue() {
  const char* value = std::getenv("CACHE_SYNTAX_OVERRIDE");
  return value && *value != '1' ? value : nullptr;
}

}  // namespace

int64_t GETZCOMPRESSION() { return temporaryCompression; }
int32_t GETZCOMPRESSIONOA() { return lockingValue() == nullptr; }

void SETZCOMPRESSION(const int32_t* mode, int64_t* status) {
  const char* lock = lockingValue();
  *status = lock && *lock == '0' ? kLockedOffStatus : 0;
  if (!lock) temporaryCompression = meansOn(*mode);
}

int64_t GETASYNCHREADING() { return asynchronousReading; }
void SETASYNCHREADING(const int64_t* value) { asynchronousReading = meansOn(*value); }
