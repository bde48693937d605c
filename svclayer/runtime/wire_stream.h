// The typed reader and writer of the middleware protocol.
//
// Numbers are big-endian. A compact number is one byte when it is small (0 to 254, or -127 to 127)
// and otherwise an escape byte (0xFF, or 0x80) and four bytes. A string is its compact length and
// its bytes in the remote code page; a binary value has a length of four bytes.
//
// No operation reports by itself. The first failure stays in `error` until the next mode change or
// rollback, so a caller looks once after a run of values. A put writes a whole value or nothing,
// and nothing at all after an error. A get never leaves the payload: it then sets kUnderflow, moves
// nothing and leaves its target alone.
//
// The STRM_ functions are the contract. C++ may use the members instead, which are the same
// encodings compiled in place; their gets return 0 or an empty view on failure.
#pragma once

#include <bit>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "svclayer/runtime/api.h"
#include "svclayer/runtime/buffers.h"
#include "svclayer/runtime/transliteration.h"

// These three have the layouts of ODBC's structures.
struct STRM_Date {
  int16_t year;
  uint16_t month, day;
};
struct STRM_Time {
  uint16_t hour, minute, second;
};
struct STRM_Timestamp {
  int16_t year;
  uint16_t month, day, hour, minute, second;
  uint32_t fraction;
};
struct STRM_XID {
  int32_t formatID, gtrid_length, bqual_length;
  char data[128];
};

using STRM_Scrambler = uint32_t (*)(const void* text, uint32_t length, void* block,
                                    uint32_t blockSize, ERRLIB_ErrorStack*);
using STRM_Descrambler = uint32_t (*)(const void* block, uint32_t blockSize, void* text,
                                      uint32_t capacity, uint32_t* length, ERRLIB_ErrorStack*);

struct STRM_Stream;

// Life. The stream owns its buffer while that is attached, and nobody else may change it then.
SVCLAYER_API uint16_t STRM_New(STRM_Stream** stream);
SVCLAYER_API uint16_t STRM_Copy(const STRM_Stream* source, STRM_Stream** copy);
SVCLAYER_API void STRM_Free(STRM_Stream* stream);
// Both free a buffer that is still attached, unless it is the one given, and clear the error.
SVCLAYER_API void STRM_SetPutMode(STRM_Stream* stream, BUFMGR_Buffer* buffer);
SVCLAYER_API void STRM_SetGetMode(STRM_Stream* stream, BUFMGR_Buffer* buffer);
// Hands the buffer over, with the position as its length.
SVCLAYER_API void STRM_GetBuffer(STRM_Stream* stream, BUFMGR_Buffer** buffer);
// With 0, a full buffer is an error. Otherwise it doubles, and grows by at least `bytes`.
SVCLAYER_API void STRM_SetGrowSize(STRM_Stream* stream, uint32_t bytes);
// The handle stays its owner's; null converts nothing.
SVCLAYER_API void STRM_SetTransliterator(STRM_Stream* stream, TransliterationHandle* handle);
SVCLAYER_API void STRM_CopyXlateSettings(STRM_Stream* target, const STRM_Stream* source);

// Position. Commit marks it unless an error is set; rollback returns there and clears the error.
SVCLAYER_API void STRM_Commit(STRM_Stream* stream);
SVCLAYER_API void STRM_Rollback(STRM_Stream* stream);
// Gives null outside get mode and outside the payload.
SVCLAYER_API void STRM_GetDirectAccess(STRM_Stream* stream, const uint8_t** position);
SVCLAYER_API int32_t STRM_SkipBytes(STRM_Stream* stream, int32_t count);
// Makes sure that `count` bytes can be put, growing the buffer or setting the error.
SVCLAYER_API bool STRM_MakeRoom(STRM_Stream* stream, uint64_t count);
// Writes four bytes at `offset` from the start of the payload, without moving.
SVCLAYER_API void STRM_PutAtInt32(STRM_Stream* stream, int32_t value, int32_t offset);

// Numbers. Int32 and UInt32 are compact, and so are the Padded ones.
SVCLAYER_API void STRM_PutInt8(STRM_Stream* stream, int8_t value);
SVCLAYER_API void STRM_GetInt8(STRM_Stream* stream, int8_t* value);
SVCLAYER_API void STRM_PutInt16(STRM_Stream* stream, int16_t value);
SVCLAYER_API void STRM_GetInt16(STRM_Stream* stream, int16_t* value);
SVCLAYER_API void STRM_PutFullInt32(STRM_Stream* stream, int32_t value);
SVCLAYER_API void STRM_GetFullInt32(STRM_Stream* stream, int32_t* value);
SVCLAYER_API void STRM_GetFullInt32WithUFCheck(STRM_Stream* stream, int32_t* value);
SVCLAYER_API void STRM_PutPaddedUInt16(STRM_Stream* stream, uint16_t value);
SVCLAYER_API void STRM_GetPaddedUInt16(STRM_Stream* stream, uint16_t* value);
SVCLAYER_API void STRM_PutPaddedInt16(STRM_Stream* stream, int16_t value);
SVCLAYER_API void STRM_GetPaddedInt16(STRM_Stream* stream, int16_t* value);
SVCLAYER_API void STRM_PutUInt32(STRM_Stream* stream, uint32_t value);
SVCLAYER_API void STRM_GetUInt32(STRM_Stream* stream, uint32_t* value);
SVCLAYER_API void STRM_PutInt32(STRM_Stream* stream, int32_t value);
SVCLAYER_API void STRM_GetInt32(STRM_Stream* stream, int32_t* value);
SVCLAYER_API void STRM_PutReal(STRM_Stream* stream, float value);
SVCLAYER_API void STRM_GetReal(STRM_Stream* stream, float* value);
SVCLAYER_API void STRM_PutDouble(STRM_Stream* stream, double value);
SVCLAYER_API void STRM_GetDouble(STRM_Stream* stream, double* value);

// Records.
SVCLAYER_API void STRM_PutDate(STRM_Stream* stream, const STRM_Date* value);
SVCLAYER_API void STRM_GetDate(STRM_Stream* stream, STRM_Date* value);
SVCLAYER_API void STRM_PutTime(STRM_Stream* stream, const STRM_Time* value);
SVCLAYER_API void STRM_GetTime(STRM_Stream* stream, STRM_Time* value);
SVCLAYER_API void STRM_PutTimestamp(STRM_Stream* stream, const STRM_Timestamp* value);
SVCLAYER_API void STRM_GetTimestamp(STRM_Stream* stream, STRM_Timestamp* value);
SVCLAYER_API void STRM_PutXID(STRM_Stream* stream, const STRM_XID* value);
SVCLAYER_API void STRM_GetXID(STRM_Stream* stream, STRM_XID* value);
// A packed decimal (see conversions.h). `size` goes in as the room, or -1, and out as the bytes.
SVCLAYER_API void STRM_PutBCD(STRM_Stream* stream, const uint8_t* value);
SVCLAYER_API void STRM_GetBCD(STRM_Stream* stream, uint8_t* value, int32_t* size);

// Bytes that are not converted. `size` goes in as the room, or -1, and out as the bytes copied; the
// position moves past the whole value.
SVCLAYER_API void STRM_PutBinary(STRM_Stream* stream, const void* bytes, int32_t length);
SVCLAYER_API void STRM_GetBinary(STRM_Stream* stream, void* bytes, int32_t* size);
SVCLAYER_API void STRM_GetBinaryWithUFCheck(STRM_Stream* stream, void* bytes, int32_t* size);
SVCLAYER_API uint32_t STRM_GetBinaryLength(STRM_Stream* stream);  // doesn't move
SVCLAYER_API void STRM_PutASCIIString(STRM_Stream* stream, const char* text);
// The target holds `size` bytes and a terminator.
SVCLAYER_API void STRM_GetASCIIStringWithUFCheck(STRM_Stream* stream, char* text, uint32_t size);
// Signatures; a get sets kBadValue, and stays where it is, when another text stands there.
SVCLAYER_API void STRM_PutASCIICorvantis(STRM_Stream* stream);
SVCLAYER_API void STRM_GetASCIICorvantis(STRM_Stream* stream);
SVCLAYER_API void STRM_PutASCIILumenforge(STRM_Stream* stream);
SVCLAYER_API void STRM_GetASCIILumenforge(STRM_Stream* stream);

// Strings, converted by the transliterator. Lengths are bytes; where one may be negative, that
// means a terminated text.
SVCLAYER_API void STRM_PutPString(STRM_Stream* stream, const void* text, int32_t length);
SVCLAYER_API void STRM_PutString(STRM_Stream* stream, const char* text);
SVCLAYER_API void STRM_PutU2String(STRM_Stream* stream, const char16_t* text, int32_t length);
SVCLAYER_API void STRM_PutStringByCharSize(STRM_Stream* stream, const void* text, int32_t length);
SVCLAYER_API void STRM_PutEmptyString(STRM_Stream* stream);
// The most local bytes that the next string can need; doesn't move.
SVCLAYER_API uint32_t STRM_GetStringLength(STRM_Stream* stream);
SVCLAYER_API uint32_t STRM_GetMaxCharSize(STRM_Stream* stream);
// `size` goes in as the room, or kNoLimit, and out as the bytes delivered. Returns the length on
// the wire, all of which is passed.
SVCLAYER_API uint32_t STRM_GetPString(STRM_Stream* stream, void* text, uint32_t* size);
// These write a terminator behind up to `size` bytes: STRM_GetMaxCharSize zero bytes, or two for a
// character width of 2.
SVCLAYER_API void STRM_GetString(STRM_Stream* stream, void* text, uint32_t size);
SVCLAYER_API void STRM_GetStringByCharSize(STRM_Stream* stream, void* text, uint32_t size);
SVCLAYER_API uint32_t STRM_SkipString(STRM_Stream* stream);
// A string scrambled into `blockSize` bytes. It never grows the buffer: see STRM_MakeRoom.
SVCLAYER_API void STRM_PutCipherString(STRM_Stream* stream, const char* text,
                                       STRM_Scrambler scramble, uint32_t blockSize);
// Reads a scrambled string, which stays in the remote code page, or a plain one. `capacity` and
// `expectedBlockSize` may be kNoLimit.
SVCLAYER_API void STRM_GetCipherString(STRM_Stream* stream, char* text, uint32_t capacity,
                                       STRM_Descrambler descramble, uint32_t expectedBlockSize);

struct STRM_Stream {
  enum Mode : uint16_t { kIdle = 1, kPut, kGet };
  enum Error : uint16_t {
    kSound = 0,
    kNoMemory = 1,
    kOverflow = 3,
    kBadLength = 5,
    kBadValue = 6,
    kUnderflow = 13,
  };
  static constexpr uint8_t kUnsignedEscape = 0xFF;
  static constexpr uint8_t kSignedEscape = 0x80;
  static constexpr size_t kEscapedSize = 5;

  // Owners read these and may set `charWidth`; the rest changes through operations only.
  uint16_t mode = kIdle;
  uint16_t error = kSound;
  uint8_t charWidth = 1;
  TransliterationHandle* transliterator = nullptr;
  BUFMGR_Buffer* buffer = nullptr;
  uint64_t position = 0;  // from the start of the payload; a skip to before it wraps round

  uint8_t* payload = nullptr;
  uint64_t readLimit = 0;
  uint64_t writeLimit = 0;
  uint64_t commitPosition = 0;
  uint32_t growSize = 0;
  TranslitCharSizes charSizes{1, 1, 1, 1};
  char* scratch = nullptr;
  size_t scratchSize = 0;

  void fail(Error reason) {
    if (error == kSound) error = reason;
  }
  // The payload bytes that have not been read.
  uint64_t remaining() const { return position <= readLimit ? readLimit - position : 0; }
  // Confines reading to the bytes from `start` to `end`, which must lie in the payload.
  void readWithin(uint64_t start, uint64_t end) {
    position = start;
    readLimit = end;
  }
  // The bytes that can be put without growing.
  uint64_t room() const { return position <= writeLimit ? writeLimit - position : 0; }

  // Lets gets go up to `end` only, a position that the payload reaches; returns the limit before.
  uint64_t limitReadsTo(uint64_t end) { return std::exchange(readLimit, end); }
  // Takes back what was put after `earlier`, a former position, and clears the error.
  void truncateTo(uint64_t earlier) {
    commitPosition = position = earlier;
    error = kSound;
  }

  // Steps over `count` bytes, at least one, for the caller to fill or to read; null on failure.
  uint8_t* claim(uint64_t count) {
    if ((error != kSound || count > room()) && !STRM_MakeRoom(this, count)) return nullptr;
    position += count;
    return payload + (position - count);
  }
  const uint8_t* take(uint64_t count) {
    if (count > remaining()) {
      fail(kUnderflow);
      return nullptr;
    }
    position += count;
    return payload + (position - count);
  }

  template <typename T>
  static void store(uint8_t* place, T value) {
    const T swapped = reversed(value);
    std::memcpy(place, &swapped, sizeof(T));
  }
  template <typename T>
  static T load(const uint8_t* place) {
    T value;
    std::memcpy(&value, place, sizeof(T));
    return reversed(value);
  }

  // An integer or floating-point number at its full width.
  template <typename T>
  void putFixed(T value) {
    if (uint8_t* place = claim(sizeof(T))) store(place, value);
  }
  template <typename T>
  T getFixed() {
    const uint8_t* place = take(sizeof(T));
    return place ? load<T>(place) : T();
  }

  // The compact forms; the 16-bit ones differ only in what the reader keeps.
  void putUnsigned(uint32_t value) { putCompact(value < kUnsignedEscape, kUnsignedEscape, value); }
  void putSigned(int32_t value) { putCompact(value >= -127 && value <= 127, kSignedEscape, value); }
  uint32_t getUnsigned() { return getCompact<uint8_t>(kUnsignedEscape); }
  int32_t getSigned() { return static_cast<int32_t>(getCompact<int8_t>(kSignedEscape)); }

  // A string whose bytes are, and stay, in the remote code page. Views point into the buffer.
  void putRawString(std::string_view bytes) {
    const size_t prefix = bytes.size() < kUnsignedEscape ? 1 : kEscapedSize;
    if (uint8_t* place = claim(prefix + bytes.size())) {
      storeCompact(place, prefix == 1, kUnsignedEscape, static_cast<uint32_t>(bytes.size()));
      if (!bytes.empty()) std::memcpy(place + prefix, bytes.data(), bytes.size());
    }
  }
  std::string_view getRawString() {
    const uint64_t start = position;
    return takeCounted(start, getUnsigned());
  }
  void putBinary(std::string_view bytes) { STRM_PutBinary(this, bytes.data(), lengthOf(bytes)); }
  std::string_view getBinary() {
    const uint64_t start = position;
    return takeCounted(start, getFixed<uint32_t>());
  }

  // A string in the local code page.
  void putString(std::string_view text) { STRM_PutPString(this, text.data(), lengthOf(text)); }
  std::string getString() {
    uint32_t size = STRM_GetStringLength(this) + charSizes.localMax;
    std::string text(size, '\0');
    const uint64_t start = position;
    STRM_GetPString(this, text.data(), &size);
    text.resize(position == start ? 0 : size);
    return text;
  }

 private:
  template <typename T>
  static T reversed(T value) {
    if constexpr (sizeof(T) == 2)
      return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<uint16_t>(value)));
    if constexpr (sizeof(T) == 4)
      return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<uint32_t>(value)));
    if constexpr (sizeof(T) == 8)
      return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<uint64_t>(value)));
    return value;
  }
  static void storeCompact(uint8_t* place, bool isSmall, uint8_t escape, uint32_t bits) {
    place[0] = isSmall ? static_cast<uint8_t>(bits) : escape;
    if (!isSmall) store(place + 1, bits);
  }
  void putCompact(bool isSmall, uint8_t escape, uint32_t bits) {
    if (uint8_t* place = claim(isSmall ? 1 : kEscapedSize))
      storeCompact(place, isSmall, escape, bits);
  }
  template <typename Small>
  uint32_t getCompact(uint8_t escape) {
    if (remaining() != 0 && payload[position] != escape)
      return static_cast<Small>(payload[position++]);
    const uint8_t* place = take(kEscapedSize);
    return place ? load<uint32_t>(place + 1) : 0;
  }
  // The bytes behind a length that began at `start`; the view's data is null on failure.
  std::string_view takeCounted(uint64_t start, uint32_t length) {
    const uint8_t* bytes = position == start ? nullptr : take(length);
    if (bytes) return {reinterpret_cast<const char*>(bytes), length};
    position = start;
    return {};
  }
  int32_t lengthOf(std::string_view bytes) {
    if (bytes.size() > INT32_MAX) fail(kBadLength);
    return static_cast<int32_t>(bytes.size());
  }
};
