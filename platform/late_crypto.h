// OpenSSL's functions for ciphers, under their own names. Its library takes longer to load than all
// of ours, and few programs need it. So it is loaded when one of these is first called:
//
//     if (!platform::late::isReady()) return false;
//     if (platform::late::RAND_bytes(salt, sizeof salt) != 1) return false;
//
// Where it can't be loaded, they answer 0 or null.
#pragma once

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <mutex>

#include "platform/library.h"

namespace platform::late {

// A failure isn't remembered: it may be one of the moment, as when too many files are open.
inline void* addressInCrypto(const char* name) {
  const Library library = Library::load("libcrypto.so.3");
  library.pin();
  return library.address(name);
}

template <typename Type>
class Function;

template <typename Result, typename... Arguments>
class Function<Result(Arguments...)> {
 public:
  constexpr explicit Function(const char* name) : name_(name) {}

  Result operator()(Arguments... arguments) const {
    auto* const function = find();
    return function ? function(arguments...) : Result();
  }
  Result (*find() const)(Arguments...) {
    if (!address_) address_ = reinterpret_cast<Result (*)(Arguments...)>(addressInCrypto(name_));
    return address_;
  }

 private:
  const char* name_;
  mutable std::atomic<Result (*)(Arguments...)> address_ = nullptr;
};

#define LATE_FUNCTIONS(EACH)             \
  EACH(CRYPTO_memcmp)                    \
  EACH(EVP_CIPHER_CTX_free)              \
  EACH(EVP_CIPHER_CTX_new)               \
  EACH(EVP_CIPHER_CTX_set_padding)       \
  EACH(EVP_CIPHER_fetch)                 \
  EACH(EVP_CIPHER_free)                  \
  EACH(EVP_CipherFinal_ex)               \
  EACH(EVP_CipherInit_ex2)               \
  EACH(EVP_CipherUpdate)                 \
  EACH(EVP_EncryptInit_ex)               \
  EACH(EVP_EncryptUpdate)                \
  EACH(EVP_MAC_CTX_free)                 \
  EACH(EVP_MAC_CTX_new)                  \
  EACH(EVP_MAC_fetch)                    \
  EACH(EVP_MAC_final)                    \
  EACH(EVP_MAC_free)                     \
  EACH(EVP_MAC_init)                     \
  EACH(EVP_MAC_update)                   \
  EACH(EVP_aes_256_ctr)                  \
  EACH(EVP_sha256)                       \
  EACH(OPENSSL_cleanse)                  \
  EACH(OSSL_PARAM_construct_end)         \
  EACH(OSSL_PARAM_construct_utf8_string) \
  EACH(PKCS5_PBKDF2_HMAC)                \
  EACH(RAND_bytes)                       \
  EACH(RAND_priv_bytes)
#define LATE_FUNCTION(name) inline constinit const Function<decltype(::name)> name(#name);
LATE_FUNCTIONS(LATE_FUNCTION)
#undef LATE_FUNCTION

// Held while OpenSSL is prepared, and by every fork. Hold it as well wherever a child will need
// what is made. It is watched from the start, since a child would also inherit a first use that is
// about to register this.
inline std::mutex preparing;
inline const int watching = pthread_atfork([] { preparing.lock(); }, [] { preparing.unlock(); },
                                           [] { preparing.unlock(); });

// Loads the library and has it prepare itself, if no earlier call has. If it can't be loaded, errno
// says why. A fork waits meanwhile: the child would inherit locks of the loader and of OpenSSL, and
// hang in its own first use. So call this before taking a lock that is needed in a child.
inline bool isReady() {
  static constinit std::atomic<bool> ready = false;
  if (ready) return true;
  const std::lock_guard held(preparing);
  if (ready) return true;
  errno = 0;
  if (!OPENSSL_cleanse.find()) {
    // "No such file" would seem to be about the file that is to be enciphered.
    if (errno == 0 || errno == ENOENT) errno = ELIBACC;
    return false;
  }
#define LATE_FUNCTION(name) name.find();
  LATE_FUNCTIONS(LATE_FUNCTION)
#undef LATE_FUNCTION
  unsigned char random;
  if (RAND_priv_bytes(&random, 1) == 1 && RAND_bytes(&random, 1) == 1)
    EVP_CIPHER_free(EVP_CIPHER_fetch(nullptr, "AES-128-ECB", nullptr));
  return ready = true;
}
#undef LATE_FUNCTIONS

}  // namespace platform::late
