// The enciphered form of a file:
//
//     "TBC1" | rounds, uint32 | 16 bytes of salt | the file under AES-256-CTR | HMAC-SHA256
//
// PBKDF2-HMAC-SHA256 makes both keys from the password. The HMAC covers all before it. Every
// writing has a new salt and so new keys, which is why the counter can start from 0.
#include <array>
#include <cerrno>
#include <cstring>
#include <vector>

#include "casebook/encrypted_file.h"
#include "platform/late_crypto.h"
#include "stashroom/scrambler.h"

namespace {

namespace late = platform::late;

constexpr char kMagic[4] = {'T', 'B', 'C', '1'};
constexpr std::uint32_t kRounds = 600'000;
// The rounds are read from the file before anything is verified. The limit keeps a damaged heading
// from asking for billions of them, and the number fits the `int` that PBKDF2 takes.
constexpr std::uint32_t kMostRounds = 10'000'000;
constexpr std::size_t kKeyBytes = 32;
constexpr std::size_t kPieceBytes = 256 << 10;

// Written and read as it lies in memory: 4 + 4 + 16 = 24 bytes without padding. A change of order
// or type changes the format.
struct Heading {
  char magic[sizeof kMagic];
  std::uint32_t rounds;
  unsigned char salt[16];
};
using Seal = std::array<unsigned char, 32>;
// 24 + 32 = 56 bytes, which is also the size of an enciphered empty file.
constexpr std::uint64_t kOverhead = sizeof(Heading) + sizeof(Seal);

// The function is taken by reference, so a pointer that is filled at run time is read when the
// object is released.
template <const auto& release>
struct Release {
  void operator()(auto* object) const { release(object); }
};

// One pass over one file. OpenSSL only fails here for lack of memory; a failure lasts, and shows in
// `finish`.
class Cipher {
 public:
  Cipher(const char* password, const Heading& heading) {
    // The first half is the AES key, the second the HMAC key.
    unsigned char keys[2 * kKeyBytes];
    const unsigned char counter[16] = {};
    char digest[] = "SHA256";
    const OSSL_PARAM choice[] = {
        late::OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
        late::OSSL_PARAM_construct_end()};
    const std::unique_ptr<EVP_MAC, Release<late::EVP_MAC_free>> hmac(
        late::EVP_MAC_fetch(nullptr, "HMAC", nullptr));
    if (hmac) mac_.reset(late::EVP_MAC_CTX_new(hmac.get()));
    // Any failed step leaves `good_` false, and every later call then does nothing.
    good_ = aes_ && mac_ &&
            late::PKCS5_PBKDF2_HMAC(password, -1, heading.salt, sizeof heading.salt,
                                    static_cast<int>(heading.rounds), late::EVP_sha256(),
                                    sizeof keys, keys) &&
            late::EVP_EncryptInit_ex(aes_.get(), late::EVP_aes_256_ctr(), nullptr, keys, counter) &&
            late::EVP_MAC_init(mac_.get(), keys + kKeyBytes, kKeyBytes, choice);
    // An ordinary memset of an array that is about to die could be optimized away.
    late::OPENSSL_cleanse(keys, sizeof keys);
    // The heading goes in first, so a changed salt or number of rounds also breaks the seal.
    cover(reinterpret_cast<const unsigned char*>(&heading), sizeof heading);
  }

  // In counter mode, both directions are the same operation.
  bool turn(unsigned char* bytes, std::size_t size) {
    int turned = 0;
    good_ =
        good_ && late::EVP_EncryptUpdate(aes_.get(), bytes, &turned, bytes, static_cast<int>(size));
    if (!good_) errno = ENOMEM;
    return good_;
  }
  // Takes the enciphered bytes: `encrypt` calls it after `turn`, `decrypt` before.
  void cover(const unsigned char* bytes, std::size_t size) {
    good_ = good_ && late::EVP_MAC_update(mac_.get(), bytes, size);
  }
  bool finish(Seal& seal) {
    std::size_t size = 0;
    good_ = good_ && late::EVP_MAC_final(mac_.get(), seal.data(), &size, seal.size());
    if (!good_) errno = ENOMEM;
    return good_;
  }

 private:
  std::unique_ptr<EVP_CIPHER_CTX, Release<late::EVP_CIPHER_CTX_free>> aes_{
      late::EVP_CIPHER_CTX_new()};
  std::unique_ptr<EVP_MAC_CTX, Release<late::EVP_MAC_CTX_free>> mac_;
  bool good_ = false;
};

bool put(DORV_FileStream& stream, const void* bytes, std::size_t size) {
  return stream.Write(bytes, size) == size;
}

bool get(DORV_FileStream& stream, void* bytes, std::size_t size) {
  return stream.Read(bytes, size) == size;
}

// A wrong password and a changed file end here alike, with EBADMSG.
std::uint64_t refuse() {
  errno = EBADMSG;
  return 0;
}

}  // namespace

// Returns the bytes written, heading and seal included, or 0 on failure: 100 plain bytes give 156.
std::uint64_t TabulonCrypt::encrypt(const char* password, DORV_FileStream& plain,
                                    DORV_FileStream& enciphered) {
  if (!late::isReady()) return 0;
  Heading heading{{}, kRounds, {}};
  std::memcpy(heading.magic, kMagic, sizeof kMagic);
  // Set ahead as the reason for a failure that sets none itself; `turn` and `finish` replace it
  // with ENOMEM.
  errno = EIO;
  if (late::RAND_bytes(heading.salt, sizeof heading.salt) != 1) return 0;
  if (!put(enciphered, &heading, sizeof heading)) return 0;

  Cipher cipher(password, heading);
  std::vector<unsigned char> piece(kPieceBytes);
  std::uint64_t total = kOverhead;
  while (const std::size_t size = plain.Read(piece.data(), piece.size())) {
    if (!cipher.turn(piece.data(), size) || !put(enciphered, piece.data(), size)) return 0;
    cipher.cover(piece.data(), size);
    total += size;
  }
  Seal seal;
  return cipher.finish(seal) && put(enciphered, &seal, sizeof seal) && enciphered.Flush() ? total
                                                                                          : 0;
}

std::uint64_t TabulonCrypt::decrypt(const char* password, DORV_FileStream& enciphered,
                                    DORV_FileStream& plain) {
  if (!late::isReady()) return 0;
  // The size is measured from the current position, so the enciphered part may begin later in the
  // stream, but must reach to its end.
  const std::int64_t start = enciphered.Tell();
  enciphered.Seek(0, SeekFromEnd);
  const std::uint64_t total = std::max<std::int64_t>(enciphered.Tell() - start, 0);
  enciphered.Seek(start, SeekFromStart);
  Heading heading;
  if (total < kOverhead || !get(enciphered, &heading, sizeof heading) ||
      std::memcmp(heading.magic, kMagic, sizeof kMagic) != 0 || heading.rounds < 1 ||
      heading.rounds > kMostRounds)
    return refuse();

  Cipher cipher(password, heading);
  std::vector<unsigned char> piece(kPieceBytes);
  for (std::uint64_t left = total - kOverhead; left > 0;) {
    const std::size_t size = std::min<std::uint64_t>(left, piece.size());
    if (!get(enciphered, piece.data(), size)) return refuse();
    cipher.cover(piece.data(), size);
    // Plain bytes are written before the seal is compared, so the caller may use `plain` only
    // after a result other than 0.
    if (!cipher.turn(piece.data(), size) || !put(plain, piece.data(), size)) return 0;
    left -= size;
  }
  Seal expected, found;
  if (!cipher.finish(expected)) return 0;
  // CRYPTO_memcmp takes the same time wherever the first difference lies.
  if (!get(enciphered, &found, sizeof found) ||
      late::CRYPTO_memcmp(&found, &expected, sizeof found) != 0)
    return refuse();
  // Leaves `plain` at its start, ready to be read. The result is the enciphered size, not the
  // plain one.
  return plain.Flush() && plain.Seek(0, SeekFromStart) == 0 ? total : 0;
}

// Replaces the password in place. The buffer has half the length of the given text plus one, so 16
// bytes get 9, and is then cut at the first null. The local copy is wiped last, after `SetU8` has
// used it.
void PasswordCrypt::decrypt(ExtNameStr& password) {
  std::string plain(password.GetU8().size() / 2 + 1, '\0');
  DORV_ShortString(password.GetU8Z(), plain.data());
  plain.resize(std::strlen(plain.c_str()));
  password.SetU8(plain);
  WipeClean(plain);
}
