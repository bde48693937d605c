#include "engine/cache/record.h"

#include "engine/base/errors.h"

namespace engine {
namespace {

constexpr int8_t kExtendedField = 0x40;
constexpr size_t kLongestField = UINT16_MAX;
constexpr size_t kFirstWideNumber = 128;
constexpr size_t kNumberHeadBytes = 3;  // a field's number, type and length

[[noreturn]] void failForLength(size_t length) {
  fail(Message::CacheRecordLength, formatted("%d", length));
}

bool hasWideLength(XoType type) { return isText(type) || isBinary(type); }

size_t dataSizeOf(const Value& value) {
  switch (value.kind) {
    case ValueKind::Empty:
    case ValueKind::Null: return 0;
    case ValueKind::Literal: return value.isSelfContained() ? fixedSize(value.type) : value.length;
    case ValueKind::Chain: return value.chain->size;
    case ValueKind::Array: return value.array->count;
    default: fail(Message::CacheValueKind, value.kind);
  }
}

// Whether the short form brings the value back as it is.
bool isOrdinary(const Value& value, size_t size) {
  if (isArray(value.type) || value.type == XO_TYPE_NONE || value.flags & Value::kOuterJoinNull) {
    return false;
  }
  if (value.isNull()) return true;
  return size > 0 && size <= (hasWideLength(value.type) ? kLongestField : UINT8_MAX) &&
         value.kind == (isLong(value.type) ? ValueKind::Chain : ValueKind::Literal);
}

void appendData(ByteBuffer& record, const Value& value, size_t size) {
  if (value.kind != ValueKind::Chain) {
    return record.append({static_cast<const char*>(value.data()), size});
  }
  for (const DataChain::Piece* piece = value.chain->first; piece; piece = piece->next) {
    record.append({piece->bytes(), piece->size});
  }
}

// A whole field in the short form, in one step.
template <class Number>
void appendNumber(ByteBuffer& record, size_t number, XoType type, Number value) {
  char* field = record.extend(kNumberHeadBytes + sizeof value);
  field[0] = static_cast<char>(number + 1);
  field[1] = static_cast<char>(type);
  field[2] = sizeof value;
  std::memcpy(field + kNumberHeadBytes, &value, sizeof value);
}

}  // namespace

// The INTEGER 7, the VARCHAR 'ab' and a DOUBLE that is NULL make these three fields:
//
//   01 04 04 07 00 00 00     02 0C 02 00 61 62     03 08 00
std::string_view FieldWriter::encode(const SqlRow& row, std::span<const int> slots) {
  record_.clear();
  for (size_t i = 0; i < slots.size(); ++i) appendField(record_, i, row.read(slots[i]));
  return record_.view();
}

void FieldWriter::appendField(ByteBuffer& record, size_t number, const Value& value) {
  if (number + 1 < kFirstWideNumber) {
    if (value.isLiteral() && !(value.flags & Value::kOuterJoinNull)) {
      if (value.type == SQL_DOUBLE) return appendNumber(record, number, SQL_DOUBLE, value.real);
      if (value.type == SQL_INTEGER)
        return appendNumber(record, number, SQL_INTEGER, static_cast<int32_t>(value.integer));
    }
    record.put(static_cast<uint8_t>(number + 1));
  } else {
    record.put(uint8_t{0});
    record.put(static_cast<uint16_t>(number + 1));
  }
  appendValue(record, value);
}

void FieldWriter::appendValue(ByteBuffer& record, const Value& value) {
  const size_t size = dataSizeOf(value);
  if (!isOrdinary(value, size)) return appendExtended(record, value);
  record.put(static_cast<int8_t>(value.type));
  if (hasWideLength(value.type)) {
    record.put(static_cast<uint16_t>(size));
  } else {
    record.put(static_cast<uint8_t>(size));
  }
  appendData(record, value, size);
}

void FieldWriter::appendExtended(ByteBuffer& record, const Value& value) {
  const size_t size = dataSizeOf(value);
  record.put(kExtendedField);
  record.put(value.type);
  record.put(value.kind);
  record.put(static_cast<uint8_t>(value.flags & Value::kOuterJoinNull));
  record.put(static_cast<uint32_t>(size));
  if (value.kind == ValueKind::Array) {
    for (const Value& element : std::span(value.array->elements, size))
      appendValue(record, element);
  } else {
    longestField_ = std::max(longestField_, size);
    appendData(record, value, size);
  }
}

void FieldWriter::checkFieldLengths() const {
  if (longestField_ > kLongestField) fail(Message::CacheFieldTooLong, longestField_);
}

inline const char* FieldReader::take(size_t size) {
  if (size > rest_.size()) [[unlikely]]
    failForLength(rest_.size());
  const char* bytes = rest_.data();
  rest_.remove_prefix(size);
  return bytes;
}

template <class T>
T FieldReader::take() {
  T value;
  std::memcpy(&value, take(sizeof value), sizeof value);
  return value;
}

Value FieldReader::nextField() {
  // The field's number is passed over: fields are read in the order in which they were written.
  if (take<uint8_t>() == 0) take<uint16_t>();
  return value();
}

Value FieldReader::value() {
  const XoType type = take<int8_t>();
  if (type == kExtendedField) {
    const XoType trueType = take<int16_t>();
    const auto kind = take<ValueKind>();
    const uint8_t flags = take<uint8_t>() & Value::kOuterJoinNull;
    Value extended = valueOf(trueType, kind, take<uint32_t>());
    extended.flags = flags;
    return extended;
  }
  const size_t length = hasWideLength(type) ? take<uint16_t>() : take<uint8_t>();
  if (length == 0) return Value::null(type);
  // The usual numbers, without the detour.
  if (type == SQL_INTEGER && length == sizeof(int32_t)) return Value::ofInteger(take<int32_t>());
  if (type == SQL_DOUBLE && length == sizeof(double)) return Value::ofDouble(take<double>());
  return valueOf(type, isLong(type) ? ValueKind::Chain : ValueKind::Literal, length);
}

Value FieldReader::valueOf(XoType type, ValueKind kind, size_t length) {
  switch (kind) {
    case ValueKind::Empty: return {};
    case ValueKind::Null: return Value::null(type);
    case ValueKind::Literal: break;
    case ValueKind::Chain: {
      DataChain* chain = newChain(memory_);
      appendPiece(*chain, take(length), length, memory_);
      return Value::ofChain(chain, type);
    }
    case ValueKind::Array: {
      if (length > rest_.size()) failForLength(length);
      ValueArray* array = newArray(static_cast<int32_t>(length), memory_);
      while (array->count < array->capacity) array->elements[array->count++] = value();
      return Value::ofArray(array, type);
    }
    default: fail(Message::CacheValueKind, kind);
  }
  const size_t fixed = fixedSize(type);
  if (fixed ? length != fixed : !hasWideLength(type) && !isDecimal(type) && type != kUnrounded) {
    fail(Message::CacheDataType, type);
  }
  switch (type) {
    case SQL_BIT:
    case SQL_TINYINT: return Value::ofInteger(take<uint8_t>(), type);
    case SQL_SMALLINT: return Value::ofInteger(take<int16_t>(), type);
    case SQL_INTEGER: return Value::ofInteger(take<int32_t>(), type);
    case SQL_BIGINT: return Value::ofInteger(take<int64_t>(), type);
    case SQL_REAL: return Value::ofDouble(take<float>(), type);
    case SQL_FLOAT:
    case SQL_DOUBLE: return Value::ofDouble(take<double>(), type);
    default: return Value::pointingTo(copyBytes(take(length), length, memory_), length, type);
  }
}

}  // namespace engine
