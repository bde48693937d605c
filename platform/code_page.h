// Code pages other than UTF-8 and UTF-16, through ICU's converters.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "platform/text.h"

struct UConverter;

namespace platform {

// Owns one converter, which has state: it serves one thread at a time. The whole-text operations
// reset it first. What cannot be mapped becomes the code page's substitute, unless the owner has
// installed a callback on `converter()` that stops the conversion.
class CodePage {
 public:
  CodePage() = default;
  // Test the result: it is empty when ICU doesn't know the name. A bare number N is tried as "cpN".
  static CodePage open(const std::string& name);

  explicit operator bool() const { return converter_ != nullptr; }
  UConverter* converter() const { return converter_.get(); }
  // ICU's own name, the same for all aliases.
  std::string_view name() const;
  size_t minCharacterBytes() const;
  size_t maxCharacterBytes() const;  // for one UTF-16 unit
  // Whether every run of bytes below 0x80 is that ASCII text, in both directions. Ask once.
  bool keepsAscii();

  // These replace the content of the target and return false when a callback stopped them; the
  // target then holds what came before.
  bool decode(std::string_view bytes, std::u16string& text);
  bool encode(std::u16string_view text, std::string& bytes);
  // Like `encode`, for the longest run of whole characters that takes at most `limit` bytes, a
  // closing shift sequence included. Returns the units of `text` that it stands for.
  size_t encodeAtMost(std::u16string_view text, size_t limit, std::string& bytes);
  // The length of the bytes without a last character that is begun but not finished.
  size_t completeLength(std::string_view bytes);

 private:
  struct Closer {
    void operator()(UConverter* converter) const;
  };
  std::unique_ptr<UConverter, Closer> converter_;
};

}  // namespace platform
