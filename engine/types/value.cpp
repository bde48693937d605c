// Values made from the data of providers and hosts.
#include "engine/types/value.h"

#include "platform/bytes.h"

namespace engine {
namespace {

using platform::loadUnaligned;

template <class Char>
Value viewOfText(XoType type, const void* data, int length) {
  using Text = std::basic_string_view<Char>;
  const auto* start = static_cast<const Char*>(data);
  // Any negative length, not just XO_NTS, means that the text runs to its terminator.
  if (length < 0) return Value::ofText(Text(start), type);
  const Text text(start, length);
  // With no NUL inside, find() gives npos and the whole text stays. Five units holding "ab", a NUL
  // and "cd" give "ab".
  return Value::ofText(text.substr(0, text.find(Char())), type);
}

}  // namespace

Value viewOfData(XoType type, const void* data, int length) {
  // No data with length 0 is an empty value for text, decimals and bytes, but NULL for types of
  // fixed size, which have no empty form.
  if (length == XO_NULL_DATA || (!data && (length != 0 || fixedSize(type))))
    return Value::null(type);
  // A wide literal, so that its terminator serves narrow and wide text alike.
  if (!data) data = u"";
  switch (type) {
    case SQL_BIT: return Value::ofInteger(loadUnaligned<uint8_t>(data) != 0, type);
    case SQL_TINYINT: return Value::ofInteger(loadUnaligned<uint8_t>(data), type);
    case SQL_SMALLINT: return Value::ofInteger(loadUnaligned<int16_t>(data), type);
    case SQL_INTEGER: return Value::ofInteger(loadUnaligned<int32_t>(data), type);
    case SQL_BIGINT: return Value::ofInteger(loadUnaligned<int64_t>(data), type);
    case SQL_REAL: return Value::ofDouble(loadUnaligned<float>(data), type);
    case SQL_FLOAT:
    case SQL_DOUBLE: return Value::ofDouble(loadUnaligned<double>(data), type);
    default: break;
  }
  if (isDateTime(type)) return Value::pointingTo(data, sizeof(SqlDateTime), type);
  if (isWideText(type)) return viewOfText<char16_t>(type, data, length);
  // Bytes with a length keep their zeros. With a negative length they fall through and end at the
  // first zero, like narrow text.
  if (isBinary(type) && length >= 0) return Value::pointingTo(data, length, type);
  if (isNarrowText(type) || isDecimal(type) || isBinary(type))
    return viewOfText<char>(type, data, length);
  return Value::null(type);
}

}  // namespace engine
