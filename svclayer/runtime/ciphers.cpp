// A scrambled block is a random lead byte and then, under a key stream that the lead byte selects,
// the length of the text (one byte, or 255 and four), the text and random filler.
// Before the key stream is applied, "abc" in a block of eight bytes is
//
//   lead  03  61 62 63  filler filler filler
#include "svclayer/runtime/ciphers.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <mutex>
#include <numeric>
#include <random>

#include "svclayer/runtime/owned.h"

using namespace svclayer;

// ---- DES ----

namespace {

constexpr uint32_t kUnknownAlgorithm = 1;

}  // namespace

int DES_set_key(...) { return 0; }
void DES_ncbc_encrypt(...) {}
void DES_ede3_cbc_encrypt(...) {}

uint32_t DES_CreateContext(uint32_t, uint32_t, uint32_t, const uint8_t*, const uint8_t*,
                           DES_Context** context, ERRLIB_ErrorStack* stack) {
  *context = nullptr;
  return pushError(stack, kDesModule, kUnknownAlgorithm);
}

uint32_t DES_DestroyContext(DES_Context*, ERRLIB_ErrorStack*) { return kOk; }

uint32_t DES_EncryptData(DES_Context*, BUFMGR_Buffer*, BUFMGR_Buffer*, ERRLIB_ErrorStack* stack) {
  return pushError(stack, kDesModule, kUnknownAlgorithm);
}

uint32_t DES_DecryptData(DES_Context*, BUFMGR_Buffer*, BUFMGR_Buffer*, ERRLIB_ErrorStack* stack) {
  return pushError(stack, kDesModule, kUnknownAlgorithm);
}

// ---- Byte swap ----

struct ByteSwap_Context {
  std::array<uint32_t, 256> forward, inverse;
};

namespace {

enum ByteSwapMessage : uint32_t { kNoMemoryToSwap = 1, kCannotEncrypt = 3, kCannotDecrypt = 4 };

// Every party must draw the same numbers from a seed, so this generator is part of the protocol.
class SharedGenerator {
 public:
  constexpr explicit SharedGenerator(uint32_t seed) : state_(seed) {}
  constexpr uint8_t next() {
    state_ = state_ * 1664525 + 1013904223;
    return static_cast<uint8_t>(state_ >> 24);
  }

 private:
  uint32_t state_;
};

}  // namespace

uint32_t ByteSwap_CreateContext(const uint8_t* seed, ByteSwap_Context** context,
                                ERRLIB_ErrorStack* stack) {
  *context = new (std::nothrow) ByteSwap_Context;
  if (!*context) return pushError(stack, kByteSwapModule, kNoMemoryToSwap);
  auto& [forward, inverse] = **context;
  std::iota(forward.begin(), forward.end(), 0);
  SharedGenerator generator(seed[0] | seed[1] << 8);
  // Shuffles the 256 bytes; each side gets the same table from the two bytes of the handshake.
  for (uint32_t& entry : forward) std::swap(entry, forward[generator.next()]);
  for (uint32_t byte = 0; byte < forward.size(); ++byte) inverse[forward[byte]] = byte;
  return kOk;
}

uint32_t ByteSwap_DestroyContext(ByteSwap_Context* context, ERRLIB_ErrorStack*) {
  delete context;
  return kOk;
}

uint32_t DoTheMapping(const uint32_t* table, BUFMGR_Buffer* source, BUFMGR_Buffer* target,
                      ERRLIB_ErrorStack* stack) {
  if (uint64_t{source->dataOffset} + source->length > source->size) return kFailed;
  const uint64_t needed = uint64_t{target->dataOffset} + source->length;
  if (needed > target->size &&
      (needed > UINT32_MAX ||
       BUFMGR_Buf_Resize(target, static_cast<uint32_t>(needed), stack) != kOk))
    return pushError(stack, kByteSwapModule, kNoMemoryToSwap);
  target->length = source->length;
  const uint8_t* bytes = source->data + source->dataOffset;
  std::transform(bytes, bytes + source->length, target->data + target->dataOffset,
                 [table](uint8_t byte) { return static_cast<uint8_t>(table[byte]); });
  return kOk;
}

uint32_t ByteSwap_EncryptData(ByteSwap_Context* context, BUFMGR_Buffer* target,
                              BUFMGR_Buffer* source, ERRLIB_ErrorStack* stack) {
  if (DoTheMapping(context->forward.data(), source, target, stack) == kOk) return kOk;
  return pushError(stack, kByteSwapModule, kCannotEncrypt);
}

uint32_t ByteSwap_DecryptData(ByteSwap_Context* context, BUFMGR_Buffer* target,
                              BUFMGR_Buffer* source, ERRLIB_ErrorStack* stack) {
  if (DoTheMapping(context->inverse.data(), source, target, stack) == kOk) return kOk;
  return pushError(stack, kByteSwapModule, kCannotDecrypt);
}

// ---- Scrambler ----

namespace {

enum ScramblerMessage : uint32_t { kTextBufferTooSmall = 3, kBlockTooSmall = 4 };

constexpr uint8_t kLongLength = 255;
constexpr uint32_t kShortHeader = 2, kLongHeader = 6;

using KeyTable = std::array<uint8_t, SCRYP_KEY_TABLE_SIZE>;
constexpr KeyTable kDefaultKeyTable = [] {
  KeyTable table;
  SharedGenerator generator(0x5C0DE);
  for (uint8_t& byte : table) byte = generator.next();
  return table;
}();

std::mutex keyTableMutex;
KeyTable keyTable = kDefaultKeyTable;

// The key table is 32 keys of eight bytes. The lead byte's upper five bits choose the key, and its
// lower three the byte to begin with. A key byte changes each time it is used, but not by the data,
// so the same stream scrambles and unscrambles.
class KeyStream {
 public:
  explicit KeyStream(uint8_t lead) : step_(lead % kKeySize) {
    const std::lock_guard lock(keyTableMutex);
    std::copy_n(&keyTable[lead - step_], kKeySize, key_);
  }

  uint8_t apply(uint8_t byte) {
    byte ^= static_cast<uint8_t>(key_[0] * step_) ^ key_[step_];
    const size_t following = (step_ + 1) % kKeySize;
    key_[step_] = std::max<uint8_t>(key_[step_] + key_[following], 1);
    step_ = following;
    return byte;
  }

 private:
  static constexpr size_t kKeySize = 8;
  uint8_t key_[kKeySize];
  size_t step_;
};

uint8_t randomByte() {
  thread_local std::minstd_rand generator(
      std::chrono::steady_clock::now().time_since_epoch().count());
  return static_cast<uint8_t>(generator() >> 16);
}

}  // namespace

void SCRYP_SetKeyTable(const uint8_t* table) {
  const std::lock_guard lock(keyTableMutex);
  std::copy_n(table ? table : kDefaultKeyTable.data(), keyTable.size(), keyTable.begin());
}

uint32_t SCRYP_sCode_Encrypt(const void* text, uint32_t length, void* block, uint32_t blockSize,
                             ERRLIB_ErrorStack* stack) {
  const uint32_t header = length < kLongLength ? kShortHeader : kLongHeader;
  if (blockSize < uint64_t{length} + header)
    return pushError(stack, kScramblerModule, kBlockTooSmall);
  auto* bytes = static_cast<uint8_t*>(block);
  if (length != 0) std::memmove(bytes + header, text, length);
  std::generate(bytes + header + length, bytes + blockSize, randomByte);
  bytes[0] = randomByte();
  bytes[1] = static_cast<uint8_t>(std::min<uint32_t>(length, kLongLength));
  if (header == kLongHeader) STRM_Stream::store(bytes + kShortHeader, length);
  KeyStream key(bytes[0]);
  for (uint32_t i = 1; i < blockSize; ++i) bytes[i] = key.apply(bytes[i]);
  return kOk;
}

uint32_t SCRYP_sCode_Decrypt(const void* block, uint32_t blockSize, void* text, uint32_t capacity,
                             uint32_t* length, ERRLIB_ErrorStack* stack) {
  *length = 0;
  if (blockSize < kShortHeader) return pushError(stack, kScramblerModule, kTextBufferTooSmall);
  const auto* next = static_cast<const uint8_t*>(block);
  const uint8_t* end = next + blockSize;
  KeyStream key(*next++);
  uint32_t size = key.apply(*next++);
  if (size == kLongLength) {
    if (blockSize < kLongHeader) return pushError(stack, kScramblerModule, kTextBufferTooSmall);
    for (uint32_t i = kShortHeader; i < kLongHeader; ++i) size = size << 8 | key.apply(*next++);
  }
  *length = size;
  if (size > capacity || size > end - next)
    return pushError(stack, kScramblerModule, kTextBufferTooSmall);
  for (uint32_t i = 0; i < size; ++i) static_cast<uint8_t*>(text)[i] = key.apply(next[i]);
  return kOk;
}

// ---- Base64 ----

namespace {

enum Base64Message : uint32_t { kNoMemoryForBase64 = 1, kNotBase64 = 2 };

constexpr std::string_view kAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

}  // namespace

uint32_t BASE64_Encode(const void* data, uint32_t length, char** text, uint32_t* textLength,
                       ERRLIB_ErrorStack* stack) {
  const uint64_t size = (uint64_t{length} + 2) / 3 * 4;
  char* next = *text =
      size < UINT32_MAX ? static_cast<char*>(MMFLAT_New(size + 1, stack)) : nullptr;
  if (!next) return pushError(stack, kBase64Module, kNoMemoryForBase64);
  const auto* bytes = static_cast<const uint8_t*>(data);
  for (uint64_t start = 0; start < length; start += 3) {
    const uint64_t count = std::min<uint64_t>(length - start, 3);
    uint32_t group = 0;
    for (uint64_t i = 0; i < 3; ++i) group = group << 8 | (i < count ? bytes[start + i] : 0);
    for (uint64_t i = 0; i < 4; ++i)
      *next++ = i <= count ? kAlphabet[group >> (18 - 6 * i) & 0x3F] : '=';
  }
  *next = '\0';
  *textLength = static_cast<uint32_t>(size);
  return kOk;
}

uint32_t BASE64_Decode(const char* text, uint32_t textLength, uint8_t** data, uint32_t* length,
                       ERRLIB_ErrorStack* stack) {
  *data = nullptr;
  *length = 0;
  Owned<uint8_t> bytes(static_cast<uint8_t*>(MMFLAT_New(uint64_t{textLength} * 3 / 4, stack)));
  if (!bytes) return pushError(stack, kBase64Module, kNoMemoryForBase64);
  uint32_t digits = 0, padding = 0, bits = 0, size = 0;
  for (const char character : std::string_view(text, textLength)) {
    if (std::string_view(" \t\r\n").find(character) != std::string_view::npos) continue;
    if (character == '=') {
      ++padding;
      continue;
    }
    const size_t value = kAlphabet.find(character);
    if (value == kAlphabet.npos || padding != 0) return pushError(stack, kBase64Module, kNotBase64);
    bits = bits << 6 | static_cast<uint32_t>(value);
    // Every digit but the first of a group completes a byte.
    if (const uint32_t place = digits++ % 4)
      bytes.get()[size++] = static_cast<uint8_t>(bits >> (6 - 2 * place));
  }
  if (digits % 4 == 1 || padding > 2 || (padding != 0 && (digits + padding) % 4 != 0))
    return pushError(stack, kBase64Module, kNotBase64);
  *data = bytes.release();
  *length = size;
  return kOk;
}
