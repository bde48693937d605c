// Strings on the wire. Their length is known only after the conversion, so a string is converted
// straight into the buffer, behind the prefix that it will probably need, and moved in the rare
// case that the guess was wrong. Only when the buffer might be too small does it go through the
// scratch area, which tells exactly whether it fits.
//
// With UTF-16LE as the remote code page, "ab" is 04 61 00 62 00. From 255 bytes on, the prefix is
// FF and the length in four bytes.
#include <algorithm>

#include "platform/text.h"
#include "svclayer/runtime/memory.h"
#include "svclayer/runtime/wire_stream.h"

using namespace svclayer;

namespace {

using Stream = STRM_Stream;

// The first byte of a scrambled string, which tells it from a plain one.
constexpr uint8_t kScrambledMarker = 0;

size_t prefixSize(uint64_t length) {
  return length < Stream::kUnsignedEscape ? 1 : Stream::kEscapedSize;
}

// No byte becomes more than one UTF-16 unit; the slack is for byte-order marks and shift sequences.
uint64_t remoteBound(const Stream& stream, uint64_t length) {
  constexpr uint64_t kSlack = 10;
  const uint64_t units = stream.charSizes.localMin == 1 ? length : length / 2;
  return (units + kSlack) * stream.charSizes.remoteMax;
}

uint32_t toRemote(Stream& stream, std::string_view text, void* target, uint64_t capacity) {
  TransliterationHandle* handle = stream.transliterator;
  const int32_t length = handle->ToRemote(handle, text.data(), static_cast<int32_t>(text.size()),
                                          target, static_cast<uint32_t>(capacity), nullptr);
  if (length < 0) stream.fail(Stream::kNoMemory);
  return std::max(length, 0);
}

// The text in the remote code page, valid until the next conversion.
std::string_view viaScratch(Stream& stream, std::string_view text) {
  constexpr uint64_t kSmallestScratch = 1024;
  if (!stream.transliterator || text.empty()) return text;
  const uint64_t bound = std::max(remoteBound(stream, text.size()), kSmallestScratch);
  if (bound > stream.scratchSize) {
    MMFLAT_Free(stream.scratch);
    stream.scratch = bound <= INT32_MAX ? static_cast<char*>(MMFLAT_New(bound)) : nullptr;
    stream.scratchSize = stream.scratch ? bound : 0;
  }
  if (stream.scratch) return {stream.scratch, toRemote(stream, text, stream.scratch, bound)};
  stream.fail(Stream::kNoMemory);
  return {};
}

// Returns false, with the error set, when the string does not lie within the payload.
bool getText(Stream& stream, void* text, uint32_t& size, uint32_t& wireLength) {
  const std::string_view bytes = stream.getRawString();
  wireLength = static_cast<uint32_t>(bytes.size());
  if (TransliterationHandle* handle = stream.transliterator; handle && !bytes.empty()) {
    const int32_t length = handle->ToLocal(handle, bytes.data(), wireLength, text, size, nullptr);
    if (length < 0) stream.fail(Stream::kNoMemory);
    size = std::max(length, 0);
  } else {
    size = static_cast<uint32_t>(bytes.copy(static_cast<char*>(text), size));
  }
  return bytes.data() != nullptr;
}

void getTerminated(Stream& stream, void* text, uint32_t size, bool isWide) {
  uint32_t wireLength;
  if (!getText(stream, text, size, wireLength)) return;
  if (isWide && size % 2 != 0) return stream.fail(Stream::kBadLength);
  std::memset(static_cast<char*>(text) + size, 0,
              isWide ? sizeof(char16_t) : stream.charSizes.localMax);
}

}  // namespace

void STRM_PutPString(Stream* stream, const void* source, int32_t length) {
  if (length < 0) stream->fail(Stream::kBadLength);
  if (stream->error != Stream::kSound) return;
  const std::string_view text(static_cast<const char*>(source), length);
  const uint64_t bound = remoteBound(*stream, length);
  if (!stream->transliterator || length == 0 || bound > INT32_MAX ||
      Stream::kEscapedSize + bound > stream->room())
    return stream->putRawString(viaScratch(*stream, text));

  uint8_t* start = stream->payload + stream->position;
  // The guess is right if every character has its code page's smallest size, as ASCII does. The
  // shift halves the bytes of a local text in UTF-16.
  const size_t guess =
      prefixSize(text.size() * stream->charSizes.remoteMin >> (stream->charSizes.localMin / 2));
  const uint32_t size = toRemote(*stream, text, start + guess, bound);
  if (prefixSize(size) != guess) std::memmove(start + prefixSize(size), start + guess, size);
  stream->putUnsigned(size);
  if (stream->error == Stream::kSound) stream->position += size;
}

void STRM_PutString(Stream* stream, const char* text) { stream->putString(platform::viewOf(text)); }

void STRM_PutU2String(Stream* stream, const char16_t* text, int32_t length) {
  const size_t size = length < 0 ? platform::viewOf(text).size() * sizeof(char16_t) : length;
  if (size % 2 != 0) return stream->fail(Stream::kBadLength);
  stream->putString({reinterpret_cast<const char*>(text), size});
}

void STRM_PutStringByCharSize(Stream* stream, const void* text, int32_t length) {
  if (stream->charWidth == 2)
    return STRM_PutU2String(stream, static_cast<const char16_t*>(text), length);
  if (stream->charWidth != 1) return stream->fail(Stream::kBadValue);
  if (length < 0) return STRM_PutString(stream, static_cast<const char*>(text));
  STRM_PutPString(stream, text, length);
}

void STRM_PutEmptyString(Stream* stream) { stream->putUnsigned(0); }

uint32_t STRM_GetStringLength(Stream* stream) {
  const uint64_t start = stream->position;
  const uint64_t length = STRM_SkipString(stream);
  stream->position = start;
  // The local maximum is that of one UTF-16 unit, and four remote bytes can be two units. A byte
  // left over at the end becomes a replacement character.
  const uint64_t units = stream->charSizes.remoteMin == 1 ? length : (length + 1) / 2;
  return std::min<uint64_t>(units * stream->charSizes.localMax, INT32_MAX);
}

uint32_t STRM_GetMaxCharSize(Stream* stream) { return stream->charSizes.localMax; }

uint32_t STRM_GetPString(Stream* stream, void* text, uint32_t* size) {
  uint32_t wireLength;
  getText(*stream, text, *size, wireLength);
  return wireLength;
}

void STRM_GetString(Stream* stream, void* text, uint32_t size) {
  getTerminated(*stream, text, size, false);
}

void STRM_GetStringByCharSize(Stream* stream, void* text, uint32_t size) {
  if (stream->charWidth != 1 && stream->charWidth != 2) return stream->fail(Stream::kBadValue);
  getTerminated(*stream, text, size, stream->charWidth == 2);
}

uint32_t STRM_SkipString(Stream* stream) {
  return static_cast<uint32_t>(stream->getRawString().size());
}

void STRM_PutCipherString(Stream* stream, const char* text, STRM_Scrambler scramble,
                          uint32_t blockSize) {
  if (stream->error != Stream::kSound) return;
  const std::string_view converted = viaScratch(*stream, platform::viewOf(text));
  const uint64_t length = uint64_t{blockSize} + sizeof kScrambledMarker;
  if (prefixSize(length) + length > stream->room()) stream->fail(Stream::kOverflow);
  if (stream->error != Stream::kSound) return;
  uint8_t* block =
      stream->payload + stream->position + prefixSize(length) + sizeof kScrambledMarker;
  if (scramble(converted.data(), static_cast<uint32_t>(converted.size()), block, blockSize,
               nullptr) != kOk)
    return stream->fail(Stream::kBadLength);
  stream->putUnsigned(static_cast<uint32_t>(length));
  stream->putFixed(kScrambledMarker);
  stream->position += blockSize;
}

void STRM_GetCipherString(Stream* stream, char* text, uint32_t capacity,
                          STRM_Descrambler descramble, uint32_t expectedBlockSize) {
  const uint64_t start = stream->position;
  const std::string_view bytes = stream->getRawString();
  if (!bytes.starts_with(static_cast<char>(kScrambledMarker))) {
    stream->position = start;
    return STRM_GetString(stream, text, capacity);
  }
  const auto blockSize = static_cast<uint32_t>(bytes.size() - sizeof kScrambledMarker);
  uint32_t length = 0;
  if ((expectedBlockSize != kNoLimit && expectedBlockSize != blockSize) ||
      descramble(bytes.data() + sizeof kScrambledMarker, blockSize, text,
                 std::min(capacity, blockSize), &length, nullptr) != kOk) {
    stream->position = start;
    return stream->fail(Stream::kBadLength);
  }
  text[length] = '\0';
}
