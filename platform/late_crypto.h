// OpenSSL's functions for ciphers, under their own names. Its library takes longer to load than all
// of ours, and few programs need it. So it is loaded when one of these is first called:
//
//     if (platform::late::RAND_bytes(salt, sizeof salt) != 1) return false;
//
// Where it can't be loaded, they answer 0 or null.
#pragma once

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <atomic>
#include <cerrno>

#include "platform/library.h"

namespace platform::late {

// A failure isn't remembered: it may be one of the moment, as when too many files are open.
inline void* addressInCrypto(const char* name) {
  const Library library = Library::load("libcrypto.so.3");
  library.pin();
  return library.address(name);
}

// Whether the library can be loaded. If not, errno says why.
inline bool isThere() {
  errno = 0;
  if (addressInCrypto("OPENSSL_cleanse")) return true;
  // "No such file" would seem to be about the file that is to be enciphered.
  if (errno == 0 || errno == ENOENT) errno = ELIBACC;
  return false;
}

template <typename Type>
class Function;

template <typename Result, typename... Arguments>
class Function<Result(Arguments...)> {
 public:
  constexpr explicit Function(const char* name) : name_(name) {}

  Result operator()(Arguments... arguments) const {
    if (!address_) address_ = reinterpret_cast<Result (*)(Arguments...)>(addressInCrypto(name_));
    auto* const function = address_.load();
    return function ? function(arguments...) : Result();
  }

 private:
  const char* name_;
  mutable std::atomic<Result (*)(Arguments...)> address_ = nullptr;
};

#define LATE_FUNCTION(name) inline constinit const Function<decltype(::name)> name(#name)
LATE_FUNCTION(CRYPTO_memcmp);
LATE_FUNCTION(EVP_CIPHER_CTX_free);
LATE_FUNCTION(EVP_CIPHER_CTX_new);
LATE_FUNCTION(EVP_CIPHER_CTX_set_padding);
LATE_FUNCTION(EVP_CIPHER_fetch);
LATE_FUNCTION(EVP_CipherFinal_ex);
LATE_FUNCTION(EVP_CipherInit_ex2);
LATE_FUNCTION(EVP_CipherUpdate);
LATE_FUNCTION(EVP_EncryptInit_ex);
LATE_FUNCTION(EVP_EncryptUpdate);
LATE_FUNCTION(EVP_MAC_CTX_free);
LATE_FUNCTION(EVP_MAC_CTX_new);
LATE_FUNCTION(EVP_MAC_fetch);
LATE_FUNCTION(EVP_MAC_final);
LATE_FUNCTION(EVP_MAC_free);
LATE_FUNCTION(EVP_MAC_init);
LATE_FUNCTION(EVP_MAC_update);
LATE_FUNCTION(EVP_aes_256_ctr);
LATE_FUNCTION(EVP_sha256);
LATE_FUNCTION(OPENSSL_cleanse);
LATE_FUNCTION(OSSL_PARAM_construct_end);
LATE_FUNCTION(OSSL_PARAM_construct_utf8_string);
LATE_FUNCTION(PKCS5_PBKDF2_HMAC);
LATE_FUNCTION(RAND_bytes);
LATE_FUNCTION(RAND_priv_bytes);
#undef LATE_FUNCTION

}  // namespace platform::late
