// Conversion between code pages. Between the forms of Unicode it is done in place by
// platform/text.h. Otherwise a leading run of ASCII is copied where both sides keep it, and the
// rest passes through UTF-16 and ICU's converters.
#include "odbc/base/char_conv.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "odbc/base/errors.h"
#include "platform/code_page.h"
#include "platform/text.h"

namespace odbc {
namespace {

bool isUnicode(CodePage page) { return page == kCodePageUtf8 || kvIsUtf16(page); }

KvConverted copyBytes(std::string_view bytes, std::span<char> target) {
  const size_t count = bytes.copy(target.data(), target.size());
  return {count, count};
}

// The bytes of the whole UTF-16 characters within `limit`.
size_t wholeUnits(std::string_view bytes, size_t limit, bool bigEndian) {
  const size_t count = std::min(bytes.size(), limit) & ~size_t{1};
  if (count == 0 || count + 2 > bytes.size()) return count;
  const unsigned char highByte = bytes[count - (bigEndian ? 2 : 1)];
  return platform::isLeadSurrogate(highByte << 8) ? count - 2 : count;
}

KvConverted convertUnicode(CodePage from, std::string_view source, CodePage to,
                           std::span<char> target) {
  const bool fromBigEndian = from == kCodePageUtf16Be;
  KvConverted done;
  if (from == kCodePageUtf8) {
    if (to == from) return copyBytes(platform::cutText(source, target.size()), target);
    const platform::Converted counts = platform::toUtf16Bytes(source, target);
    done = {counts.written, counts.read};
  } else if (to == kCodePageUtf8) {
    std::string swapped;
    if (fromBigEndian) kvSwapBytes16(swapped = source);
    const platform::Converted counts =
        platform::fromUtf16Bytes(fromBigEndian ? swapped : source, target);
    done = {counts.written, counts.read};
  } else {
    done = copyBytes(source.substr(0, wholeUnits(source, target.size(), fromBigEndian)), target);
  }
  if (kvIsUtf16(to) && fromBigEndian != (to == kCodePageUtf16Be)) {
    kvSwapBytes16(target.first(done.written));
  }
  // An odd last byte is no character, and nothing was lost with it.
  if (kvIsUtf16(from) && done.consumed + 1 == source.size()) ++done.consumed;
  return done;
}

// Between the forms of Unicode, a text at most doubles its bytes.
constexpr size_t kMaxUnicodeGrowth = 2;

}  // namespace

// One code page, or one form of Unicode, as the way to and from the UTF-16 of the pivot.
class KvIcuCache::Encoding {
 public:
  explicit Encoding(CodePage number) : number(number), page(number) {
    const char* name = isUnicode(number) ? nullptr : kvIanaToIcuName(number);
    if (!name) {
      if (!isUnicode(number)) page = kCodePageUtf8;
      keepsAscii = page == kCodePageUtf8;
    } else if ((icu = platform::CodePage::open(name))) {
      keepsAscii = icu.keepsAscii();
      UErrorCode status = U_ZERO_ERROR;
      ucnv_setFromUCallBack(icu.converter(), substitute, this, nullptr, nullptr, &status);
    }
  }

  bool isUsable() const { return isUnicode(page) || icu; }

  void decode(std::string_view bytes, std::u16string& text) {
    if (icu) {
      icu.decode(bytes, text);
      return;
    }
    text.resize(bytes.size());
    const std::span<char> units(reinterpret_cast<char*>(text.data()), 2 * text.size());
    text.resize(convertUnicode(page, bytes, kCodePageUtf16Le, units).written / 2);
  }

  // Encodes the characters that fit into `limit` bytes, and answers their units.
  size_t encode(std::u16string_view text, size_t limit, std::string& bytes) {
    substituted = false;
    if (!icu) {
      const std::string_view units(reinterpret_cast<const char*>(text.data()), 2 * text.size());
      bytes.resize(std::min(limit, kMaxUnicodeGrowth * units.size()));
      const KvConverted done = convertUnicode(kCodePageUtf16Le, units, page, bytes);
      bytes.resize(done.written);
      return done.consumed / 2;
    }
    const size_t taken = icu.encodeAtMost(text, limit, bytes);
    // The substitution may have been in the part that didn't fit. Encoding what is delivered once
    // more tells.
    if (taken < text.size() && std::exchange(substituted, false)) {
      icu.encode(text.substr(0, taken), bytes);
    }
    return taken;
  }

  // The longest start of `bytes` within `limit` that ends with a whole character.
  std::string_view cut(std::string_view bytes, size_t limit) {
    if (bytes.size() <= limit) return bytes;
    if (page == kCodePageUtf8) return platform::cutText(bytes, limit);
    return bytes.substr(0, icu ? icu.completeLength(bytes.substr(0, limit))
                               : wholeUnits(bytes, limit, page == kCodePageUtf16Be));
  }

  // The bytes from which the first `units` of the decoded text came.
  size_t bytesOfUnits(std::string_view bytes, size_t units) {
    if (kvIsUtf16(page)) return 2 * units;
    if (icu) ucnv_resetToUnicode(icu.converter());
    size_t at = 0;
    for (size_t seen = 0; seen < units && at < bytes.size();) {
      const char32_t code = icu ? nextByIcu(bytes, at) : platform::nextCharacter(bytes, at);
      seen += code > 0xFFFF ? 2 : 1;
    }
    return at;
  }

  const CodePage number;  // as it was asked for
  CodePage page;
  platform::CodePage icu;  // empty for Unicode
  bool keepsAscii = false;
  bool substituted = false;

 private:
  static void substitute(const void* context, UConverterFromUnicodeArgs* arguments,
                         const UChar* units, int32_t length, UChar32 code,
                         UConverterCallbackReason reason, UErrorCode* status) {
    if (reason > UCNV_IRREGULAR) return;  // the converter is being reset or closed
    static_cast<Encoding*>(const_cast<void*>(context))->substituted = true;
    UCNV_FROM_U_CALLBACK_SUBSTITUTE(nullptr, arguments, units, length, code, reason, status);
  }

  char32_t nextByIcu(std::string_view bytes, size_t& at) {
    const char* next = bytes.data() + at;
    UErrorCode status = U_ZERO_ERROR;
    const char32_t code = ucnv_getNextUChar(icu.converter(), &next, bytes.end(), &status);
    at = next - bytes.data();
    return code;
  }
};

KvIcuCache::KvIcuCache() = default;
KvIcuCache::~KvIcuCache() = default;

void KvIcuCache::setFallbacks(bool useFallbacks) {
  if (std::exchange(useFallbacks_, useFallbacks) != useFallbacks) closeAll();
}

void KvIcuCache::closeAll() { encodings_.clear(); }

KvIcuCache::Encoding* KvIcuCache::find(CodePage page) {
  for (const auto& known : encodings_) {
    if (known->number == page) return known.get();
  }
  auto opened = std::make_unique<Encoding>(page);
  if (!opened->isUsable()) return nullptr;
  if (opened->icu) ucnv_setFallback(opened->icu.converter(), useFallbacks_);
  return encodings_.emplace_back(std::move(opened)).get();
}

KvIcuCache::Encoding* KvIcuCache::require(CodePage page) {
  Encoding* encoding = find(page);
  if (!encoding) {
    basePostError(SqlState::kHY000, message::kUnknownCodePage).appendText(std::to_string(page));
  }
  return encoding;
}

KvCharSizes KvIcuCache::charSizes(CodePage page) {
  if (kvIsUtf16(page)) return {2, 2};
  const Encoding* encoding = find(page);
  if (!encoding) return {};
  if (!encoding->icu) return {platform::kMaxUtf8Bytes, 1};
  return {encoding->icu.maxCharacterBytes(), encoding->icu.minCharacterBytes()};
}

bool KvIcuCache::reportSubstitution(Encoding& target) const {
  if (!target.substituted || mode_ == ConversionErrors::kSubstitute) return true;
  if (mode_ == ConversionErrors::kWarn) {
    basePostWarning(SqlState::k01000, message::kConversionSubstituted);
    return true;
  }
  basePostError(SqlState::kHY000, message::kConversionFailed);
  return false;
}

std::optional<KvConverted> KvIcuCache::convert(CodePage from, std::string_view source, CodePage to,
                                               std::span<char> target) {
  if (isUnicode(from) && isUnicode(to)) return convertUnicode(from, source, to, target);
  Encoding* reader = require(from);
  Encoding* writer = reader ? require(to) : nullptr;
  if (!writer) return std::nullopt;
  if (reader->page == writer->page) return copyBytes(reader->cut(source, target.size()), target);

  KvConverted done;
  if (reader->keepsAscii && writer->keepsAscii) {
    const std::string_view start = source.substr(0, target.size());
    done = copyBytes(start.substr(0, platform::asciiLength(start)), target);
    source.remove_prefix(done.consumed);
    target = target.subspan(done.written);
    if (source.empty()) return done;
  }
  // No more is decoded than can possibly fit. Otherwise a text that is taken in pieces would be
  // decoded to its end for each piece.
  constexpr size_t kMaxSourceBytesPerByte = 8;
  source = reader->cut(source, kMaxSourceBytesPerByte * (target.size() + 1));
  reader->decode(source, pivot_);
  const size_t units = writer->encode(pivot_, target.size(), encoded_);
  if (!reportSubstitution(*writer)) return std::nullopt;
  done.written += encoded_.copy(target.data(), target.size());
  done.consumed += units == pivot_.size() ? source.size() : reader->bytesOfUnits(source, units);
  return done;
}

bool KvIcuCache::convertAll(CodePage from, std::string_view source, CodePage to,
                            std::string& target) {
  if (from == to) {
    target = source;
    return true;
  }
  if (isUnicode(from) && isUnicode(to)) {
    target.resize(kMaxUnicodeGrowth * source.size());
    target.resize(convertUnicode(from, source, to, target).written);
    return true;
  }
  Encoding* reader = require(from);
  Encoding* writer = reader ? require(to) : nullptr;
  if (!writer) return false;
  reader->decode(source, pivot_);
  writer->encode(pivot_, SIZE_MAX, target);
  return reportSubstitution(*writer);
}

std::optional<KvConverted> KvCharConv::convertBetween(std::span<char> target,
                                                      std::string_view source, CodePage from,
                                                      CodePage to) {
  const auto done = convert(from, source, to, target);
  if (!done) return done;
  const std::span<char> rest = target.subspan(done->written);
  std::fill_n(rest.data(), std::min<size_t>(rest.size(), kvIsUtf16(to) ? 2 : 1), 0);
  if (done->consumed < source.size()) {
    basePostWarning(SqlState::k01004, message::kConversionTruncated);
  }
  return done;
}

void kvSwapBytes16(std::span<char> bytes) {
  for (size_t at = 0; at + 1 < bytes.size(); at += 2) std::swap(bytes[at], bytes[at + 1]);
}

}  // namespace odbc
