// Filling fields.
#include "backend/valformat/field.h"

#include "backend/valformat/settings.h"
#include "hostlayer/strings.h"

namespace valformat {

void Field::alignLeft(std::string_view content) const {
  if (content.size() > size_t(width)) return overflow();
  std::fill(std::ranges::copy(content, text).out, end(), ' ');
}

void Field::alignRight(std::string_view content) const {
  if (content.size() > size_t(width)) return overflow();
  std::fill(text, std::ranges::copy_backward(content, end()).out, ' ');
}

void Field::showMissing(int columnsBehind) const {
  fill(' ');
  // Kept within the field: width 5 with 2 columns behind marks index 2, width 2 with 3 behind
  // marks index 0.
  text[std::max(0, width - 1 - columnsBehind)] = settings().missingCharacter;
}

int characterLength(std::string_view text) {
  // As a signed char, a zero byte and all bytes from 0x80 fail this test and go to the multibyte
  // routine, whose negative results become 0.
  if (static_cast<signed char>(text[0]) > 0) return 1;
  return std::max(0, DORVMBmblen_A(text.data(), int(text.size())));
}

}  // namespace valformat
