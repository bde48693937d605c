// Long values travel outside the rows, one request for each piece. A piece is cut without regard to
// characters, so each cursor converts with a transliterator of its own, which keeps the half of a
// character until the rest comes.
#include <algorithm>

#include "odbc/client/middleware/chain.h"
#include "svclayer/runtime/conversions.h"

namespace odbc::middleware {
namespace {

bool hasPieces(ValueType type) { return type == ValueType::Text || type == ValueType::Binary; }

// Converts all of `input`, so that nothing but an unfinished character is held back.
void appendConverted(std::string& output, std::string_view input, TransliterationHandle* handle,
                     bool isToServer) {
  constexpr size_t kSlack = 16;
  const auto convert = isToServer ? handle->ToRemoteStream : handle->ToLocalStream;
  const auto flush = isToServer ? handle->FlushToRemote : handle->FlushToLocal;
  const char* next = input.begin();
  for (bool isPending = false; isPending || next != input.end();) {
    const size_t start = output.size();
    const char* before = next;
    output.resize(start + 2 * std::min<size_t>(input.end() - next, kPieceSize) + kSlack);
    char* place = &output[start];
    char* end = output.data() + output.size();
    isPending = next != input.end() ? convert(handle, &next, input.end(), &place, end, nullptr)
                                    : flush(handle, &place, end, nullptr);
    output.resize(place - output.data());
    // The transliterator has no other way to report that its memory ran out than doing nothing.
    if (next == before && next != input.end() && output.size() == start) throw std::bad_alloc();
  }
}

// Asks for the piece behind the bytes received so far. The reply is the number of bytes that remain
// after it, or kUnknownLength, and the piece; for NULL it is only kNullIndicator.
void receivePiece(CCWorkArea& work, ValueType type, std::string_view columnName) {
  PartialFetchState& state = work.cursor().partialFetch;
  CCValueView piece;
  int32_t onServer = 0;
  const auto write = [&](STRM_Stream& stream) {
    stream.putUnsigned(work.cursor().serverNumber);
    stream.putSigned(state.column);
    putEnum(stream, type);
    stream.putSigned(kPieceSize);
    stream.putString(columnName);
    stream.putSigned(state.received);
  };
  const auto read = [&](STRM_Stream& stream) {
    onServer = stream.getSigned();
    if (onServer != kNullIndicator) CCLDX_GetValue(stream, type, piece);
  };
  CCQ_Exchange(work, {write, read});
  // Refused: an empty piece with more to come, which would never end; NULL in the middle of a
  // value; and a value of more than 2 GB.
  work.require(onServer >= kUnknownLength && (piece.length != 0 || onServer <= 0) &&
                   (onServer != kNullIndicator || state.received == 0) &&
                   piece.length <= uint32_t(INT32_MAX - state.received),
               Message::UnexpectedReply);
  state.onServer = onServer == kUnknownLength && piece.length == 0 ? 0 : onServer;
  state.received += piece.length;
  state.ready.clear();
  state.delivered = 0;
  const std::string_view bytes(static_cast<const char*>(piece.data), piece.length);
  if (type == ValueType::Text)
    appendConverted(state.ready, bytes, state.conversion.handle.get(), false);
  else
    state.ready = bytes;
}

// How many bytes the rest on the server will be after conversion. Between two code pages that can
// only be told if both have characters of one size: 100 bytes of Latin-1 are 200 of UTF-16, but
// anything from 100 to 200 of UTF-8.
int64_t stillToCome(const PartialFetchState& state, ValueType type) {
  const auto& [pair, handle] = state.conversion;
  if (state.onServer <= 0 || type != ValueType::Text || pair.client == pair.server)
    return state.onServer;
  TranslitCharSizes sizes;
  handle->GetCharSizes(handle.get(), &sizes);
  const bool isCountable = sizes.localMin == sizes.localMax && sizes.remoteMin == sizes.remoteMax &&
                           sizes.localMax <= 2 && sizes.remoteMax <= 2;
  return isCountable ? int64_t{state.onServer} / sizes.remoteMin * sizes.localMin : kUnknownLength;
}

void sendPieces(CCWorkArea& work, uint16_t parameter, ValueType type, int16_t sqlType,
                int32_t indicator, std::string_view value) {
  work.require(value.size() <= INT32_MAX, Message::TooLarge);
  if (indicator != kNullIndicator && !hasPieces(type)) {
    const size_t size = type == ValueType::Decimal ? svclayer::bcdSize(value.empty() ? 0 : value[0])
                                                   : CCU_FixedTypeSize(type);
    work.require(value.size() >= size, Message::BadLength);
    value = value.substr(0, size);
  }
  size_t sent = 0;
  do {
    const std::string_view piece = value.substr(sent, kPieceSize);
    CCQ_Exchange(work, {[&](STRM_Stream& stream) {
                   stream.putUnsigned(work.cursor().serverNumber);
                   stream.putSigned(parameter);
                   putEnum(stream, type);
                   stream.putSigned(sqlType);
                   // The first piece announces the size of the whole value.
                   stream.putSigned(sent == 0 ? value.size() : 0);
                   STRM_PutEmptyString(&stream);  // the parameter's name
                   stream.putSigned(indicator);
                   STRM_SetTransliterator(&stream, nullptr);
                   if (indicator != kNullIndicator)
                     CCLDX_PutValue(stream, type, piece.data(), piece.size());
                 }});
    sent += piece.size();
  } while (sent < value.size());
}

}  // namespace

Status CQPartialFetch(Handle cursor, uint16_t column, ValueType type, std::span<char> buffer,
                      uint32_t* delivered, int32_t* remaining, bool continues,
                      CCCodePages codePages, std::string_view columnName) {
  setIfWanted(delivered, 0);
  return LAMBIC_Dispatch(Verb::PartialFetch, cursor, [&](CCWorkArea& work) {
    checkType(work, type, buffer.size());
    PartialFetchState& state = work.cursor().partialFetch;
    if (!continues || state.column != column || column == 0) {
      state = {.conversion = std::move(state.conversion)};
      if (type == ValueType::Text)
        startConversion(work, work.connection().codePages.pair(codePages), state.conversion);
      state.column = column;
    }
    work.require(type != ValueType::Text || state.conversion.handle, Message::BadType);

    // The loop ends with bytes in hand or none on the server, so "remaining" is 0 only at the end.
    size_t filled = 0;
    for (;;) {
      const size_t count =
          state.ready.copy(buffer.data() + filled, buffer.size() - filled, state.delivered);
      filled += count;
      state.delivered += count;
      if (state.delivered < state.ready.size() || state.onServer == 0 ||
          state.onServer == kNullIndicator)
        break;
      receivePiece(work, type, columnName);
    }
    int64_t left = stillToCome(state, type);
    if (left >= 0) left += state.ready.size() - state.delivered;
    setIfWanted(delivered, filled);
    setIfWanted(remaining, left > INT32_MAX ? kUnknownLength : left);
    if (left == 0) state.column = 0;
  });
}

Status CQPartialBind(Handle cursor, uint16_t parameter, ValueType type, int16_t sqlType,
                     PieceMode mode, std::string_view data, int32_t indicator,
                     CCCodePages codePages) {
  return LAMBIC_Dispatch(Verb::PartialBind, cursor, [&](CCWorkArea& work) {
    PartialBindState& state = work.cursor().partialBind;
    // Unless this call leaves the value unfinished and in order, nothing of it stays behind.
    const bool wasStarted = std::exchange(state.isStarted, false) &&
                            (mode == PieceMode::Next || mode == PieceMode::Last);
    std::string bytes = std::exchange(state.bytes, {});
    checkType(work, type, 0);
    if (mode == PieceMode::Abandon) return;
    if (indicator == kNullIndicator) data = {};
    if (!wasStarted) bytes.clear();
    if (!wasStarted || !data.empty()) state.indicator = indicator;

    if (type != ValueType::Text) {
      bytes += data;
    } else {
      const CodePagePair pair = work.connection().codePages.pair(codePages);
      if (!wasStarted || !state.conversion.handle ||
          (!data.empty() && state.conversion.pair != pair))
        startConversion(work, pair, state.conversion);
      appendConverted(bytes, data, state.conversion.handle.get(), true);
    }
    if (mode == PieceMode::Whole || mode == PieceMode::Last)
      return sendPieces(work, parameter, type, sqlType, state.indicator, bytes);
    state.bytes = std::move(bytes);
    state.isStarted = true;
  });
}

}  // namespace odbc::middleware
