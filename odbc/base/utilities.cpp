// Scrambling, the clock and the processors.
//
// The cipher is a Feistel network of the TEA family over pairs of UTF-16 units; an odd last unit is
// paired with the first. Its constants are part of every stored value: they never change.
#include "odbc/base/utilities.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <thread>

#include "odbc/base/profile.h"

namespace odbc {
namespace {

using CipherKey = std::array<char16_t, 16>;

constexpr KvSubStringW kDefaultKey = u"q7Vx!m2Rk#9dLw4Z";
constexpr size_t kMaxCallerKey = 14;
constexpr int kRounds = 32;
constexpr uint8_t kSumStep = 0x9D;

CipherKey cipherKey(KvSubStringW callerKey) {
  CipherKey key;
  kDefaultKey.copy(key.data(), key.size());
  bosGetProfileStringW(u"ODBC", u"ScrambleKey", {}, u"ODBCINST.INI").copy(key.data(), key.size());
  if (!callerKey.empty()) key[callerKey.copy(key.data(), kMaxCallerKey)] = 0;
  return key;
}

// What round `round` adds to one half; `side` tells the halves apart.
char16_t mix(char16_t other, int round, int side, const CipherKey& key) {
  const uint8_t sum = kSumStep * (round + 1);
  const size_t first = (4 * round + 2 * side) % key.size();
  return ((other << 4) + key[first]) ^ (other + sum) ^ ((other >> 5) + key[first + 1]);
}

void runCipher(KvStringW& text, bool encipher, const CipherKey& key) {
  if (text.size() == 1) {
    text[0] ^= key[0];
    return;
  }
  const size_t pairs = (text.size() + 1) / 2;
  for (size_t i = 0; i < pairs; ++i) {
    const size_t first = 2 * (encipher ? i : pairs - 1 - i);
    char16_t& left = text[first];
    char16_t& right = text[(first + 1) % text.size()];
    for (int round = 0; encipher && round < kRounds; ++round) {
      left += mix(right, round, 0, key);
      right += mix(left, round, 1, key);
    }
    for (int round = kRounds; !encipher && round-- > 0;) {
      right -= mix(left, round, 1, key);
      left -= mix(right, round, 0, key);
    }
  }
}

}  // namespace

void kvCryptW(KvStringW& text, CryptMode mode, KvSubStringW key) {
  if (mode == CryptMode::kEncipher || mode == CryptMode::kDecipher) {
    runCipher(text, mode == CryptMode::kEncipher, cipherKey(key));
    return;
  }
  for (char16_t& unit : text) {
    if (mode == CryptMode::kComplement || (unit != u'\r' && unit != u'\n')) unit = ~unit;
  }
}

KvLocalDateTime bosGetLocalDateTime() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm local;
  localtime_r(&now.tv_sec, &local);
  const auto field = [](long value) { return static_cast<uint16_t>(value); };
  return {field(local.tm_mday),          field(local.tm_mon + 1), field(local.tm_year + 1900),
          field(local.tm_hour),          field(local.tm_min),     field(local.tm_sec),
          field(now.tv_nsec / 1'000'000)};
}

void bosSleep(unsigned milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

unsigned bosGetProcessorCount() { return std::max(1u, std::thread::hardware_concurrency()); }

}  // namespace odbc
