// Transcoding for the conversions: the base library's, with terminators and full lengths.
#include "odbc/framework/conversion/transcoding.h"

#include <algorithm>
#include <cstring>

#include "odbc/base/errors.h"

namespace odbc {
namespace {

// An empty cache costs nothing, so one stands in for a missing one.
template <class Use>
auto withCache(KvIcuCache* cache, Use use) {
  if (cache) return use(*cache);
  // This cache dies when the call returns, so the result of `use` must not refer to anything
  // inside it.
  KvIcuCache own;
  return use(own);
}

}  // namespace

std::optional<Transcoded> baseTranscodeBytes(CodePage from, std::string_view source, CodePage to,
                                             std::span<char> target, KvIcuCache* cache) {
  const auto done = withCache(
      cache, [&](KvIcuCache& usable) { return usable.convert(from, source, to, target); });
  if (!done) return std::nullopt;
  // The cut is read from the source side: if 10 bytes were given and 8 consumed, the text is
  // truncated, however much room is left in the target.
  return Transcoded{done->written, done->consumed < source.size()};
}

std::optional<Transcoded> baseTranscodeText(CodePage from, std::string_view source, CodePage to,
                                            std::span<char> target, bool wantFullLength,
                                            KvIcuCache* cache) {
  const size_t wanted = kvIsUtf16(to) ? 2 : 1;
  // A target shorter than the terminator gets as many zero bytes as it holds. With one byte and
  // UTF-16, `terminator` is 1 and no room remains for text.
  const size_t terminator = std::min(wanted, target.size());
  // The terminator's room is set aside before converting, so the fill below stays inside the
  // target. Ten bytes of UTF-16 leave eight for text.
  auto done = baseTranscodeBytes(from, source, to, target.first(target.size() - terminator), cache);
  if (!done) return done;
  std::fill_n(target.data() + done->length, terminator, 0);
  // Without room for a full terminator even an empty text counts as truncated.
  done->truncated |= terminator < wanted;
  // An uncut text already has its full length, so the second conversion, which starts again from
  // the beginning, runs only after a cut.
  if (done->truncated && wantFullLength) {
    // What is only counted raises no diagnostic.
    KvErrorList ignored;
    const KvErrorScope scope(ignored);
    std::string whole;
    // If this conversion fails, the part it produced still counts. With nothing produced, the
    // length of the cut text stays.
    if (baseTranscodeAll(from, source, to, whole, cache) || !whole.empty())
      done->length = whole.size();
  }
  return done;
}

bool baseTranscodeAll(CodePage from, std::string_view source, CodePage to, std::string& target,
                      KvIcuCache* cache) {
  return withCache(cache,
                   [&](KvIcuCache& usable) { return usable.convertAll(from, source, to, target); });
}

std::optional<std::string> baseWideToEncoding(std::u16string_view text, CodePage to,
                                              KvIcuCache* cache) {
  std::string bytes;
  if (!baseTranscodeAll(kCodePageUtf16Le, bytesOf(text), to, bytes, cache)) return std::nullopt;
  return bytes;
}

std::optional<std::u16string> baseEncodingToWide(CodePage from, std::string_view text,
                                                 KvIcuCache* cache) {
  std::string bytes;
  if (!baseTranscodeAll(from, text, kCodePageUtf16Le, bytes, cache)) return std::nullopt;
  // The bytes are copied and not cast, because a std::string does not promise the type or
  // alignment of char16_t.
  std::u16string units(bytes.size() / 2, u'\0');
  std::memcpy(units.data(), bytes.data(), 2 * units.size());
  return units;
}

}  // namespace odbc
