// The clean-up waits a second at most: exit() may have been called in the middle of a call.
#include "backend/sockets/tls/openssl_use.h"

#include <openssl/ssl.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace socktls {
namespace {

constexpr int kPatienceMilliseconds = 1000;

std::atomic<bool> hasEnded = false;
std::atomic<int> uses = 0;

void awaitUses() {
  hasEnded = true;
  for (int waited = 0; uses > 0 && waited < kPatienceMilliseconds; ++waited)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// A use counts before it looks, and the end shows before the uses are counted, so one sees the
// other.
bool begin() {
  ++uses;
  return !hasEnded;
}

}  // namespace

void initializeOpenssl() {
  [[maybe_unused]] static const bool isInitialized =
      OPENSSL_init_ssl(
          OPENSSL_INIT_NO_ATEXIT | OPENSSL_INIT_LOAD_SSL_STRINGS | OPENSSL_INIT_LOAD_CRYPTO_STRINGS,
          nullptr) == 1 &&
      OPENSSL_atexit(awaitUses) == 1;
}

OpensslUse::OpensslUse() : isAlive_(begin()) {}

OpensslUse::~OpensslUse() { --uses; }

}  // namespace socktls
