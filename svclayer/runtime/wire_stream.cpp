// The life of a stream and its values of fixed shape; strings are in wire_strings.cpp.
//
// A date is the year in two bytes, the month and the day; a time is hour, minute and second; a
// timestamp is both and the nanoseconds in four bytes. 2024-06-03 14:05:09.5 is
//
//   07E8 06 03  0E 05 09  1DCD6500
#include "svclayer/runtime/wire_stream.h"

#include <algorithm>

#include "platform/text.h"
#include "svclayer/runtime/conversions.h"
#include "svclayer/runtime/owned.h"

using namespace svclayer;

namespace {

using Stream = STRM_Stream;

// The signatures go out as bare bytes with neither length nor terminator, so the reader must know
// which one is due.
constexpr std::string_view kMiddlewareSignature = "Corvantis";
constexpr std::string_view kEngineSignature = "Lumenforge";
// These are sizes on the wire, not of the structures: STRM_Date takes 6 bytes in memory and 4
// here.
constexpr size_t kDateSize = 4, kTimeSize = 3, kFractionSize = 4, kLengthSize = 4;

// Derives what the operations need to know of the buffer.
void measure(Stream& stream) {
  // `payload` and `writeLimit` are cached copies, so this must run again after the buffer is
  // replaced or resized.
  const BUFMGR_Buffer* buffer = stream.buffer;
  // An offset beyond the end is cut to the size, which leaves no room instead of letting the
  // subtraction wrap. A size of 100 with an offset of 16 gives a limit of 84.
  const uint32_t offset = buffer ? std::min(buffer->dataOffset, buffer->size) : 0;
  stream.payload = buffer ? buffer->data + offset : nullptr;
  stream.writeLimit = buffer ? buffer->size - offset : 0;
}

// Neither frees the buffer attached before nor touches the error; setMode does both, and
// STRM_GetBuffer relies on neither happening.
void attach(Stream& stream, BUFMGR_Buffer* buffer, Stream::Mode mode) {
  stream.buffer = buffer;
  stream.mode = buffer ? mode : Stream::kIdle;
  stream.position = stream.commitPosition = 0;
  measure(stream);
  // The buffer's length counts from the payload, as STRM_GetBuffer writes it, and is cut to what
  // the buffer can hold.
  stream.readLimit = buffer ? std::min<uint64_t>(buffer->length, stream.writeLimit) : 0;
}

void setMode(Stream& stream, BUFMGR_Buffer* buffer, Stream::Mode mode) {
  // Giving the attached buffer again, for example to read back what was put, must not free it.
  if (stream.buffer && stream.buffer != buffer) BUFMGR_Buf_Free(stream.buffer, nullptr);
  attach(stream, buffer, mode);
  stream.error = Stream::kSound;
}

// Stores what `read` gives, if it could read.
template <typename T, typename Read>
void deliver(Stream* stream, T* target, Read read) {
  const uint64_t start = stream->position;
  const auto value = (stream->*read)();
  // A failed get returns 0, which is also a valid value, so the position tells them apart: a
  // successful read moves by at least one byte. The stream's error can't serve, since it may stem
  // from an earlier operation.
  if (stream->position != start) *target = static_cast<T>(value);
}

// A template, because STRM_Date and STRM_Timestamp share these field names but no base. Month and
// day keep their low byte only.
template <typename Date>
void storeDate(uint8_t* place, const Date& date) {
  Stream::store(place, date.year);
  place[2] = static_cast<uint8_t>(date.month);
  place[3] = static_cast<uint8_t>(date.day);
}

template <typename Time>
void storeTime(uint8_t* place, const Time& time) {
  place[0] = static_cast<uint8_t>(time.hour);
  place[1] = static_cast<uint8_t>(time.minute);
  place[2] = static_cast<uint8_t>(time.second);
}

template <typename Date>
void loadDate(const uint8_t* place, Date& date) {
  date.year = Stream::load<int16_t>(place);
  // The byte is read as signed and then widened to the unsigned field, so 0xFF comes back as
  // 65535, not 255.
  date.month = static_cast<int8_t>(place[2]);
  date.day = static_cast<int8_t>(place[3]);
}

template <typename Time>
void loadTime(const uint8_t* place, Time& time) {
  time.hour = static_cast<int8_t>(place[0]);
  time.minute = static_cast<int8_t>(place[1]);
  time.second = static_cast<int8_t>(place[2]);
}

// Two parts of at most 64 bytes just fill the 128 bytes of STRM_XID::data, so this check also
// bounds the copy in STRM_GetXID.
bool isXidLength(int32_t length) { return length >= 1 && length <= 64; }

void putBytes(Stream& stream, const void* bytes, size_t size) {
  if (uint8_t* place = stream.claim(size)) std::memcpy(place, bytes, size);
}

void getSignature(Stream& stream, std::string_view signature) {
  const uint8_t* place = stream.take(signature.size());
  // Leaves on a match, and also when too few bytes remain; take has then set kUnderflow and moved
  // nothing.
  if (!place || std::memcmp(place, signature.data(), signature.size()) == 0) return;
  stream.position -= signature.size();
  stream.fail(Stream::kBadValue);
}

}  // namespace

uint16_t STRM_New(Stream** stream) {
  // A failed allocation leaves null in `*stream`.
  return (*stream = new (std::nothrow) Stream) ? Stream::kSound : Stream::kNoMemory;
}

uint16_t STRM_Copy(const Stream* source, Stream** copy) {
  // Owns the new buffer until the stream takes it over, so it is freed if allocating the stream
  // fails.
  Owned<BUFMGR_Buffer> buffer;
  if (const BUFMGR_Buffer* original = source->buffer) {
    if (BUFMGR_Buf_Alloc(original->manager, into(buffer), original->size, nullptr) != kOk)
      return Stream::kNoMemory;
    // Copies the bytes before the payload as well, so that the offset and the positions mean the
    // same in both buffers.
    std::memcpy(buffer->data, original->data, original->size);
    buffer->dataOffset = original->dataOffset;
    buffer->length = original->length;
  }
  Stream* stream = *copy = new (std::nothrow) Stream(*source);
  if (!stream) return Stream::kNoMemory;
  stream->buffer = buffer.release();
  // The member-wise copy shares the scratch memory, which STRM_Free would otherwise free twice.
  stream->scratch = nullptr;
  stream->scratchSize = 0;
  // Until this call `payload` still points into the source's buffer.
  measure(*stream);
  return Stream::kSound;
}

void STRM_Free(Stream* stream) {
  if (!stream) return;
  // Setting a null buffer frees the attached one.
  setMode(*stream, nullptr, Stream::kIdle);
  MMFLAT_Free(stream->scratch);
  delete stream;
}

void STRM_SetPutMode(Stream* stream, BUFMGR_Buffer* buffer) {
  setMode(*stream, buffer, Stream::kPut);
}
void STRM_SetGetMode(Stream* stream, BUFMGR_Buffer* buffer) {
  setMode(*stream, buffer, Stream::kGet);
}

void STRM_GetBuffer(Stream* stream, BUFMGR_Buffer** buffer) {
  *buffer = stream->buffer;
  // Read as signed, a position that wrapped below the start is negative and gives length 0; one
  // beyond the buffer is cut to its limit.
  if (*buffer) (*buffer)->length = std::clamp<int64_t>(stream->position, 0, stream->writeLimit);
  // Uses attach instead of setMode, because the caller now owns the buffer and may still want to
  // look at the error.
  attach(*stream, nullptr, Stream::kIdle);
}

void STRM_SetGrowSize(Stream* stream, uint32_t bytes) { stream->growSize = bytes; }

void STRM_SetTransliterator(Stream* stream, TransliterationHandle* handle) {
  stream->transliterator = handle;
  // One byte per character holds without a handle; with one, the sizes are asked for once and kept
  // for the string operations.
  stream->charSizes = {1, 1, 1, 1};
  if (handle) handle->GetCharSizes(handle, &stream->charSizes);
}

void STRM_CopyXlateSettings(Stream* target, const Stream* source) {
  // Takes over the handle and its character sizes, but not `charWidth`.
  STRM_SetTransliterator(target, source->transliterator);
}

void STRM_Commit(Stream* stream) {
  if (stream->error == Stream::kSound) stream->commitPosition = stream->position;
}

void STRM_Rollback(Stream* stream) {
  // Bytes put since the commit stay in the buffer until later puts overwrite them, and a buffer
  // that has grown stays large.
  stream->position = stream->commitPosition;
  stream->error = Stream::kSound;
}

void STRM_GetDirectAccess(Stream* stream, const uint8_t** position) {
  // At the very end of the payload the pointer is not null, but no byte may be read there.
  const bool isReadable = stream->mode == Stream::kGet && stream->position <= stream->readLimit;
  *position = isReadable ? stream->payload + stream->position : nullptr;
}

int32_t STRM_SkipBytes(Stream* stream, int32_t count) {
  // Nothing is checked here. A negative count moves back, and a position before the start wraps to
  // a huge value, for which remaining() and room() give 0, so the next number fails instead of
  // leaving the payload.
  stream->position += count;
  return count;
}

bool STRM_MakeRoom(Stream* stream, uint64_t count) {
  // claim comes here after an error even if there is room, and this line is what keeps puts from
  // writing then.
  if (stream->error != Stream::kSound) return false;
  if (count <= stream->room()) return true;
  BUFMGR_Buffer* buffer = stream->buffer;
  // Position and count are bounded so that the sum below can't wrap in 64 bits.
  if (!buffer || stream->growSize == 0 || stream->position > UINT32_MAX || count > UINT32_MAX) {
    stream->fail(Stream::kOverflow);
    return false;
  }
  // Doubling keeps the time to fill a stream linear in its size.
  const uint64_t needed = buffer->dataOffset + stream->position + count;
  // A buffer of 1000 bytes grows to 2000 with a grow size of 300, and to 5096 with 4096.
  const uint64_t roomy = uint64_t{buffer->size} + std::max(buffer->size, stream->growSize);
  // The extra room is capped at the 32-bit limit, so growth fails there only if the bytes really
  // needed don't fit.
  const uint64_t size = std::max(needed, std::min<uint64_t>(roomy, UINT32_MAX));
  if (size > UINT32_MAX || BUFMGR_Buf_Resize(buffer, static_cast<uint32_t>(size), nullptr) != kOk) {
    stream->fail(Stream::kNoMemory);
    return false;
  }
  // Resizing may move the bytes, so `payload` is renewed; pointers and views taken earlier must
  // not be used after a put that can grow.
  measure(*stream);
  return true;
}

void STRM_PutAtInt32(Stream* stream, int32_t value, int32_t offset) {
  // Checks the buffer's limit, not the position, and never grows. With a limit of 100, the last
  // valid offset is 96. A caller can thus put a placeholder and fill in a length once it is known.
  if (offset < 0 || offset + sizeof value > stream->writeLimit) stream->fail(Stream::kOverflow);
  if (stream->error == Stream::kSound) Stream::store(stream->payload + offset, value);
}

void STRM_PutInt8(Stream* stream, int8_t value) { stream->putFixed(value); }
void STRM_PutInt16(Stream* stream, int16_t value) { stream->putFixed(value); }
void STRM_PutFullInt32(Stream* stream, int32_t value) { stream->putFixed(value); }
void STRM_PutReal(Stream* stream, float value) { stream->putFixed(value); }
void STRM_PutDouble(Stream* stream, double value) { stream->putFixed(value); }
// 254 is the single byte FE, but 255 would look like the escape and becomes FF 00 00 00 FF. A
// 16-bit value also takes five bytes once escaped.
void STRM_PutPaddedUInt16(Stream* stream, uint16_t value) { stream->putUnsigned(value); }
// -127 is the single byte 81, while -128 would equal the escape and becomes 80 FF FF FF 80.
void STRM_PutPaddedInt16(Stream* stream, int16_t value) { stream->putSigned(value); }
void STRM_PutUInt32(Stream* stream, uint32_t value) { stream->putUnsigned(value); }
void STRM_PutInt32(Stream* stream, int32_t value) { stream->putSigned(value); }

void STRM_GetInt8(Stream* stream, int8_t* value) {
  deliver(stream, value, &Stream::getFixed<int8_t>);
}
void STRM_GetInt16(Stream* stream, int16_t* value) {
  deliver(stream, value, &Stream::getFixed<int16_t>);
}
void STRM_GetFullInt32(Stream* stream, int32_t* value) {
  deliver(stream, value, &Stream::getFixed<int32_t>);
}
void STRM_GetFullInt32WithUFCheck(Stream* stream, int32_t* value) {
  STRM_GetFullInt32(stream, value);
}
void STRM_GetReal(Stream* stream, float* value) {
  deliver(stream, value, &Stream::getFixed<float>);
}
void STRM_GetDouble(Stream* stream, double* value) {
  deliver(stream, value, &Stream::getFixed<double>);
}
void STRM_GetPaddedUInt16(Stream* stream, uint16_t* value) {
  // The wire may carry 32 bits, of which the low 16 are kept without an error: FF 00 01 00 05
  // gives 5.
  deliver(stream, value, &Stream::getUnsigned);
}
void STRM_GetPaddedInt16(Stream* stream, int16_t* value) {
  deliver(stream, value, &Stream::getSigned);
}
void STRM_GetUInt32(Stream* stream, uint32_t* value) {
  deliver(stream, value, &Stream::getUnsigned);
}
void STRM_GetInt32(Stream* stream, int32_t* value) { deliver(stream, value, &Stream::getSigned); }

void STRM_PutDate(Stream* stream, const STRM_Date* value) {
  if (uint8_t* place = stream->claim(kDateSize)) storeDate(place, *value);
}

void STRM_GetDate(Stream* stream, STRM_Date* value) {
  if (const uint8_t* place = stream->take(kDateSize)) loadDate(place, *value);
}

void STRM_PutTime(Stream* stream, const STRM_Time* value) {
  if (uint8_t* place = stream->claim(kTimeSize)) storeTime(place, *value);
}

void STRM_GetTime(Stream* stream, STRM_Time* value) {
  if (const uint8_t* place = stream->take(kTimeSize)) loadTime(place, *value);
}

void STRM_PutTimestamp(Stream* stream, const STRM_Timestamp* value) {
  // One claim for all 11 bytes makes the timestamp whole or absent; the fraction begins at byte 7.
  uint8_t* place = stream->claim(kDateSize + kTimeSize + kFractionSize);
  if (!place) return;
  storeDate(place, *value);
  storeTime(place + kDateSize, *value);
  Stream::store(place + kDateSize + kTimeSize, value->fraction);
}

void STRM_GetTimestamp(Stream* stream, STRM_Timestamp* value) {
  const uint8_t* place = stream->take(kDateSize + kTimeSize + kFractionSize);
  if (!place) return;
  loadDate(place, *value);
  loadTime(place + kDateSize, *value);
  value->fraction = Stream::load<uint32_t>(place + kDateSize + kTimeSize);
}

void STRM_PutXID(Stream* stream, const STRM_XID* value) {
  if (!isXidLength(value->gtrid_length) || !isXidLength(value->bqual_length))
    return stream->fail(Stream::kBadValue);
  const size_t size = value->gtrid_length + value->bqual_length;
  // Reserving everything first keeps the four puts below from failing halfway. Parts of 10 and 6
  // bytes need 4 + 2 + 16 = 22.
  if (!STRM_MakeRoom(stream, sizeof value->formatID + 2 + size))
    return;  // both lengths take one byte
  stream->putFixed(value->formatID);
  stream->putSigned(value->gtrid_length);
  stream->putSigned(value->bqual_length);
  putBytes(*stream, value->data, size);
}

void STRM_GetXID(Stream* stream, STRM_XID* value) {
  // Reading from a copy of the stream tells this value's failure from an earlier one, and leaves
  // the position alone unless the whole value is there.
  Stream reader = *stream;
  reader.error = Stream::kSound;
  // The remaining fields start as zero, so the bytes of `data` behind the two parts are zero in
  // the result.
  STRM_XID xid = {reader.getFixed<int32_t>()};
  // A missing length reads as 0 and is rejected too, but the kUnderflow set before it stands,
  // since fail keeps the first reason.
  for (int32_t* length : {&xid.gtrid_length, &xid.bqual_length})
    if (!isXidLength(*length = reader.getSigned())) reader.fail(Stream::kBadValue);
  const size_t size = reader.error == Stream::kSound ? xid.gtrid_length + xid.bqual_length : 0;
  const uint8_t* data = reader.take(size);
  if (reader.error != Stream::kSound) return stream->fail(static_cast<Stream::Error>(reader.error));
  std::memcpy(xid.data, data, size);
  *value = xid;
  stream->position = reader.position;
}

void STRM_PutBCD(Stream* stream, const uint8_t* value) {
  putBytes(*stream, value, bcdSize(value[0]));
}

void STRM_GetBCD(Stream* stream, uint8_t* value, int32_t* size) {
  // The caller sees a size of 0 if either check below fails.
  const int32_t room = std::exchange(*size, 0);
  const auto needed =
      static_cast<int32_t>(bcdSize(stream->remaining() ? stream->payload[stream->position] : 0));
  if (static_cast<uint64_t>(needed) > stream->remaining()) return stream->fail(Stream::kUnderflow);
  // Checked before take, so a value too large for the room is not passed over.
  if (room != -1 && room < needed) return stream->fail(Stream::kBadLength);
  std::memcpy(value, stream->take(needed), needed);
  *size = needed;
}

void STRM_PutBinary(Stream* stream, const void* bytes, int32_t length) {
  if (length < 0) return stream->fail(Stream::kBadLength);
  // The length and the bytes are claimed together, so a length never stands without its value.
  uint8_t* place = stream->claim(kLengthSize + length);
  if (!place) return;
  Stream::store(place, length);
  std::copy_n(static_cast<const uint8_t*>(bytes), length, place + kLengthSize);
}

void STRM_GetBinary(Stream* stream, void* bytes, int32_t* size) {
  // -1 means no limit, and other negative sizes mean no room. With room for 4, a value of 10 bytes
  // delivers 4 and the position still moves by 14.
  const size_t room = *size == -1 ? INT32_MAX : std::max(*size, 0);
  *size = static_cast<int32_t>(stream->getBinary().copy(static_cast<char*>(bytes), room));
}

void STRM_GetBinaryWithUFCheck(Stream* stream, void* bytes, int32_t* size) {
  STRM_GetBinary(stream, bytes, size);
}

uint32_t STRM_GetBinaryLength(Stream* stream) {
  const uint64_t start = stream->position;
  const size_t length = stream->getBinary().size();
  // Only the position is restored: a value that is cut short gives 0 and leaves kUnderflow set.
  stream->position = start;
  return static_cast<uint32_t>(length);
}

void STRM_PutASCIIString(Stream* stream, const char* text) {
  stream->putBinary(platform::viewOf(text));
}

void STRM_GetASCIIStringWithUFCheck(Stream* stream, char* text, uint32_t size) {
  const std::string_view bytes = stream->getBinary();
  // Null data means failure and leaves the target alone, whereas an empty value has data and gives
  // an empty text. With a size of 3, "abcdef" becomes "abc" and the terminator goes to index 3.
  if (bytes.data()) text[bytes.copy(text, size)] = '\0';
}

void STRM_PutASCIICorvantis(Stream* stream) {
  putBytes(*stream, kMiddlewareSignature.data(), kMiddlewareSignature.size());
}
void STRM_PutASCIILumenforge(Stream* stream) {
  putBytes(*stream, kEngineSignature.data(), kEngineSignature.size());
}
// After a mismatch the other signature can be tried at the same place, but a match doesn't clear
// kBadValue.
void STRM_GetASCIICorvantis(Stream* stream) { getSignature(*stream, kMiddlewareSignature); }
void STRM_GetASCIILumenforge(Stream* stream) { getSignature(*stream, kEngineSignature); }
