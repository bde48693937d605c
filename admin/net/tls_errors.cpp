// OpenSSL hands its errors out oldest first.
#include "admin/net/tls_errors.h"

#include <openssl/err.h>

#include <ranges>

#include "platform/file.h"

namespace net {

// Drains OpenSSL's error queue into text records that are added to the given failure.
// ERR_get_error_all removes each entry it returns and gives 0 at the end, so the errors are
// gathered first and then added in reverse.
Failure SSL_ConvertOpenSSLErrorStack(Failure failure) {
  constexpr Message kOpenSslError{svclayer::kOpenSslModule, 2};
  struct Error {
    std::string text;
    int line;
  };
  std::vector<Error> errors;
  const char* data;
  int line, flags;
  while (const unsigned long code = ERR_get_error_all(nullptr, &line, nullptr, &data, &flags)) {
    const char* reason = ERR_reason_error_string(code);
    // A system error holds an errno, for which ERR_reason_error_string gives null.
    std::string text = ERR_SYSTEM_ERROR(code) ? platform::systemErrorText(ERR_GET_REASON(code))
                       : reason               ? reason
                                              : "[Error code: " + std::to_string(code) + "]";
    // Only this flag marks the data as text.
    if ((flags & ERR_TXT_STRING) && *data) text += " [Data: '" + std::string(data) + "']";
    errors.push_back({std::move(text), line});
  }
  for (const Error& error : errors | std::views::reverse)
    failure.add(kOpenSslError, {error.text}, "OpenSSL", error.line);
  return failure;
}

}  // namespace net
