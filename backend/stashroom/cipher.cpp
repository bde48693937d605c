// The key is made once and kept whatever fails later: under a second key, all that was enciphered
// before would decipher to rubbish without any error.
#include "stashroom/cipher.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <mutex>
#include <new>

#include "platform/late_crypto.h"

namespace {

namespace late = platform::late;

// Enciphers and deciphers with AES-128 in ECB mode under one random key that lives as long as the
// process. There are two ways in. Encrypt and Decrypt feed a single stream shared by the whole
// process, whose context stays between calls until EndEncrypt or EndDecrypt closes it.
// EncryptBlocks and DecryptBlocks take whole blocks, each call with a context of its own, and
// share only the key with the stream.
enum class Direction { kNone, kDecrypt, kEncrypt };

struct Key {
  EVP_CIPHER* cipher = nullptr;
  unsigned char bytes[16];
};

// Null while it cannot be made; the next call tries again. Whoever calls holds `late::preparing`:
// a child that is forked meanwhile would inherit any other lock, and OpenSSL's own, as taken.
const Key* processKey() {
  static Key key;
  // The cipher is set last and so marks the key as complete. If only the fetch fails, the next
  // call draws new bytes, which does no harm because nothing has been enciphered yet.
  if (!key.cipher && late::RAND_priv_bytes(key.bytes, sizeof key.bytes) == 1)
    key.cipher = late::EVP_CIPHER_fetch(nullptr, "AES-128-ECB", nullptr);
  return key.cipher ? &key : nullptr;
}

// Without padding the output is as long as the input, but the total must then be a multiple of 16
// bytes.
bool start(EVP_CIPHER_CTX* context, const Key* key, Direction direction) {
  return context && key &&
         late::EVP_CipherInit_ex2(context, key->cipher, key->bytes, nullptr,
                                  direction == Direction::kEncrypt, nullptr) == 1 &&
         late::EVP_CIPHER_CTX_set_padding(context, 0) == 1;
}

// One step of the process's stream; the last one has no input.
int step(Direction direction, bool isLast, unsigned char** output, int* outputLength,
         const unsigned char* input, int length) {
  static EVP_CIPHER_CTX* context = nullptr;
  static Direction started = Direction::kNone;

  *output = nullptr;
  *outputLength = 0;
  // Keeps the sum of length and block size, which sizes the output below, within an int.
  if (length < 0 || length > INT_MAX - static_cast<int>(kCipherBlockSize)) return 0;
  late::isReady();
  const std::lock_guard lock(late::preparing);
  if (!context) context = late::EVP_CIPHER_CTX_new();
  // A change of direction starts the context afresh and drops a block that is still incomplete.
  // After Encrypt with 20 bytes, 4 are waiting, so the stream has to be ended before Decrypt is
  // called.
  if (started != direction)
    started = start(context, processKey(), direction) ? direction : Direction::kNone;
  if (started != direction) return 0;

  *output = new (std::nothrow) unsigned char[length + kCipherBlockSize];
  if (!*output) return 0;
  // The buffer is already the caller's here, even if OpenSSL reports a failure, and goes back
  // through FreeOutData.
  if (!isLast) return late::EVP_CipherUpdate(context, *output, outputLength, input, length);
  // Whatever the final call returns, the next step begins a new stream. With 4 bytes left over it
  // fails, as there is no padding to fill the block.
  started = Direction::kNone;
  return late::EVP_CipherFinal_ex(context, *output, outputLength);
}

bool transformBlocks(Direction direction, const void* input, void* output, size_t size) {
  // OpenSSL takes lengths as int. This step fits and is a multiple of 16, so 3 GiB go through in
  // three steps and no block is split between two.
  constexpr size_t kLargestStep = 1 << 30;
  late::isReady();
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(late::EVP_CIPHER_CTX_free)&> context(
      late::EVP_CIPHER_CTX_new(), late::EVP_CIPHER_CTX_free);
  // The lock is needed only while the key is being made. Once complete it does not change, so it
  // is read below without the lock.
  const Key* key = [] {
    const std::lock_guard lock(late::preparing);
    return processKey();
  }();
  if (size % kCipherBlockSize != 0 || !start(context.get(), key, direction)) return false;
  for (size_t done = 0; done < size; done += kLargestStep) {
    int made = 0;
    if (late::EVP_CipherUpdate(context.get(), static_cast<unsigned char*>(output) + done, &made,
                               static_cast<const unsigned char*>(input) + done,
                               static_cast<int>(std::min(size - done, kLargestStep))) != 1)
      return false;
  }
  return true;
}

}  // namespace

int Encrypt(unsigned char** output, int* outputLength, const unsigned char* input, int length) {
  return step(Direction::kEncrypt, false, output, outputLength, input, length);
}

int Decrypt(unsigned char** output, int* outputLength, const unsigned char* input, int length) {
  return step(Direction::kDecrypt, false, output, outputLength, input, length);
}

int EndEncrypt(unsigned char** output, int* outputLength) {
  return step(Direction::kEncrypt, true, output, outputLength, nullptr, 0);
}

int EndDecrypt(unsigned char** output, int* outputLength) {
  return step(Direction::kDecrypt, true, output, outputLength, nullptr, 0);
}

void FreeOutData(unsigned char* output) { delete[] output; }

bool EncryptBlocks(const void* input, void* output, size_t size) {
  return transformBlocks(Direction::kEncrypt, input, output, size);
}

bool DecryptBlocks(const void* input, void* output, size_t size) {
  return transformBlocks(Direction::kDecrypt, input, output, size);
}
