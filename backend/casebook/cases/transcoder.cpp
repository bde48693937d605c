// Converting texts and string cells, with a short cut for ASCII.
#include "backend/casebook/cases/transcoder.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/messages.h"
#include "hostlayer/conversions.h"
#include "hostlayer/converters.h"

namespace casebook {
namespace {

// Only these count as ASCII: control codes shift some code pages, and others exchange them.
constexpr char kFirstPrintable = ' ';
constexpr char kLastPrintable = '~';

// Tests whole cells, eight bytes at once. A byte below the blank borrows into its own high bit, and
// one above the tilde has that bit or gets it.
bool isPrintableAscii(const OBS* cells, std::size_t width) {
  constexpr std::uint64_t kEachByte = 0x0101010101010101;
  std::uint64_t outside = 0;
  for (std::size_t cell = 0; cell * sizeof(OBS) < width; ++cell) {
    const std::uint64_t bytes = bitsOf(cells[cell]);
    outside |= bytes | (bytes - kEachByte * kFirstPrintable) | (bytes + kEachByte);
  }
  return (outside & kEachByte * 0x80) == 0;
}

}  // namespace

Transcoder::Transcoder(const std::string& codePage, Direction direction)
    : direction_(direction), converter_(DORVMBConverterNew_A(codePage.c_str())) {
  if (!converter_) refuseContent(kUnknownCodePage, {codePage});
  std::string printable(kLastPrintable - kFirstPrintable + 1, 0);
  std::iota(printable.begin(), printable.end(), kFirstPrintable);
  copiesAscii_ = text(printable) == printable && !lost_;
  lost_ = false;
}

Transcoder::~Transcoder() { DORVMBConverterDelete_A(converter_); }

std::string Transcoder::text(const std::string& source) {
  const std::string terminated = source.c_str();
  std::string target;
  lost_ |= (direction_ == Direction::kIntoUtf8
                ? DORVMBCodePageToU8(converter_, target, terminated)
                : DORVMBU8ToCodePage(converter_, target, terminated)) != 0;
  return target;
}

void Transcoder::cells(const OBS* source, std::size_t width, OBS* target, std::size_t size) {
  std::size_t written = width;
  if (copiesAscii_ && width <= size && isPrintableAscii(source, width)) {
    std::memcpy(target, source, width);
  } else {
    // Padding that doesn't fit is no loss. It is text only where a blank is something else.
    std::string_view value(bytesOf(source), width);
    if (copiesAscii_) value = withoutTrailingBlanks(value);
    const auto convert = direction_ == Direction::kIntoUtf8 ? DORVMBCodePageto8 : DORVMB8toCodePage;
    int status = 0;
    written = convert(converter_, bytesOf(target), static_cast<int>(size), value.data(),
                      static_cast<int>(value.size()), &status);
    lost_ |= status != 0;
  }
  std::fill(bytesOf(target) + written, bytesOf(target) + size, ' ');
}

}  // namespace casebook
