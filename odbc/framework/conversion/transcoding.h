// Text from any encoding into any other. Cuts fall between whole characters. Between UTF-8 and
// UTF-16 no converter is needed, and `cache` may be null. A failure, or a character that had to be
// replaced, posts a diagnostic; a cut does not, for the caller knows what it means. All lengths are
// bytes.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "odbc/base/char_conv.h"

namespace odbc {

struct Transcoded {
  size_t length = 0;
  bool truncated = false;
};

// Fills `target` as far as whole characters fit, without a terminator.
std::optional<Transcoded> baseTranscodeBytes(CodePage from, std::string_view source, CodePage to,
                                             std::span<char> target, KvIcuCache* cache);
// The same with a terminator. With `wantFullLength` the length is what the whole text would need.
std::optional<Transcoded> baseTranscodeText(CodePage from, std::string_view source, CodePage to,
                                            std::span<char> target, bool wantFullLength,
                                            KvIcuCache* cache);
// The whole text, in place of what `target` held.
[[nodiscard]] bool baseTranscodeAll(CodePage from, std::string_view source, CodePage to,
                                    std::string& target, KvIcuCache* cache);

std::optional<std::string> baseWideToEncoding(std::u16string_view text, CodePage to,
                                              KvIcuCache* cache);
std::optional<std::u16string> baseEncodingToWide(CodePage from, std::string_view text,
                                                 KvIcuCache* cache);

// The bytes of a UTF-16 text.
inline std::string_view bytesOf(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

}  // namespace odbc
