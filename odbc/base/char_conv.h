// Text between code pages, with every outcome turned into a diagnostic. Opening one of ICU's
// converters is the costly step, so a handle keeps those it has used; UTF-8 and UTF-16 need none.
// A cut always falls between whole characters, and all lengths are bytes. A number that names no
// code page stands for UTF-8. One thread at a time uses an object.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "odbc/base/code_pages.h"

namespace odbc {

// What happens to a character that the target code page lacks.
enum class ConversionErrors { kSubstitute = 0, kFail = 1, kWarn = 2 };

// The mode for a value of the setting ReportCodePageConversionErrors.
constexpr ConversionErrors kvConversionErrors(uint64_t setting) {
  return static_cast<ConversionErrors>(setting < 2 ? setting : 2);
}

struct KvCharSizes {
  size_t maximum = 2;  // bytes of a character
  size_t minimum = 1;
};

// How far a conversion came. The text was cut when `consumed` is less than its size.
struct KvConverted {
  size_t written = 0;
  size_t consumed = 0;
};

// The converters of one handle. A conversion posts a warning when it substituted a character (if
// the mode says so) and an error when it fails, but nothing for a cut.
class KvIcuCache {
 public:
  KvIcuCache();
  ~KvIcuCache();

  void setErrorMode(ConversionErrors mode) { mode_ = mode; }
  // Whether a character that a code page lacks may become a similar one.
  void setFallbacks(bool useFallbacks);
  // 2 and 2 for UTF-16; 2 and 1 for a code page that cannot be opened. Posts nothing.
  KvCharSizes charSizes(CodePage page);
  void closeAll();

  // Converts what fits, and writes no terminator.
  std::optional<KvConverted> convert(CodePage from, std::string_view source, CodePage to,
                                     std::span<char> target);
  // Converts the whole text, in place of what `target` held.
  [[nodiscard]] bool convertAll(CodePage from, std::string_view source, CodePage to,
                                std::string& target);

 private:
  class Encoding;

  Encoding* find(CodePage page);
  Encoding* require(CodePage page);
  bool reportSubstitution(Encoding& target) const;

  std::vector<std::unique_ptr<Encoding>> encodings_;
  ConversionErrors mode_ = ConversionErrors::kSubstitute;
  bool useFallbacks_ = false;
  std::u16string pivot_;
  std::string encoded_;
};

// Conversions into a caller's buffer: terminated when there is room, with a warning for a cut.
class KvCharConv : public KvIcuCache {
 public:
  std::optional<KvConverted> convertBetween(std::span<char> target, std::string_view source,
                                            CodePage from, CodePage to);
  std::optional<KvConverted> toUtf8(std::span<char> target, std::string_view source,
                                    CodePage from) {
    return convertBetween(target, source, from, kCodePageUtf8);
  }
  std::optional<KvConverted> fromUtf8(std::span<char> target, std::string_view source,
                                      CodePage to) {
    return convertBetween(target, source, kCodePageUtf8, to);
  }
};

// Exchanges the two bytes of each 16-bit unit.
void kvSwapBytes16(std::span<char> bytes);

}  // namespace odbc
