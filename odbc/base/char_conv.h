// Text between code pages, with every outcome turned into a diagnostic. Opening one of ICU's
// converters is the costly step, so a handle keeps a pool of them. Neither class has a lock: one
// thread at a time uses an object.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "odbc/base/code_pages.h"

namespace platform {
class CodePage;
}

namespace odbc {

// What happens to a character that the target code page lacks.
enum class ConversionErrors { kSubstitute = 0, kFail = 1, kWarn = 2 };

// The mode for a value of the setting ReportCodepageConversionErrors.
constexpr ConversionErrors kvConversionErrors(uint64_t setting) {
  return static_cast<ConversionErrors>(setting < 2 ? setting : 2);
}

struct KvCharSizes {
  size_t maximum = 2;  // bytes of a character
  size_t minimum = 1;
};

// The converters of one handle.
class KvIcuCache {
 public:
  KvIcuCache();
  ~KvIcuCache();

  void setErrorMode(ConversionErrors mode);
  // Whether a character that a code page lacks may become a similar one.
  void setFallbacks(bool useFallbacks);
  // 2 and 2 for UTF-16; 2 and 1 for a code page that cannot be opened. Posts nothing.
  KvCharSizes charSizes(CodePage page);
  void closeAll();
};

}  // namespace odbc
