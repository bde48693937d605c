// A value is a cell of 16 bytes that is passed and returned by value. Numbers lie in the cell. Text
// (always terminated), decimal text, bytes, dates, long values and arrays lie elsewhere and are
// only pointed to: a cell owns nothing and is as long-lived as the row, tree or arena behind it.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include "engine/types/xo_types.h"

namespace engine {

struct DataChain;
struct SqlInterval;
struct ValueArray;

enum class ValueKind : uint8_t {
  Empty = 0,  // a slot that nobody has filled yet
  Null = 1,
  Literal = 5,
  Chain = 7,  // a long value in pieces
  Interval = 8,
  Array = 9,
};

struct Value {
  // The cell lies in a row whose pool holds its data. Only SqlRow sets and reads this.
  static constexpr uint8_t kPooled = 0x1;
  // A NULL that stands for a missing row of an outer join. Travels with the value between rows.
  static constexpr uint8_t kOuterJoinNull = 0x2;

  int16_t type = 0;  // an XoType
  ValueKind kind = ValueKind::Empty;
  uint8_t flags = 0;
  int32_t length = 0;  // bytes pointed to by a literal, without terminator; 0 for numbers
  union {
    int64_t integer = 0;  // BIT to BIGINT
    double real;          // FLOAT and DOUBLE
    float single;         // REAL
    const char* bytes;    // narrow text, decimal text and binary
    const char16_t* units;
    const SqlDateTime* dateTime;
    DataChain* chain;
    const SqlInterval* interval;
    ValueArray* array;
  };

  // None of these copies anything. Texts must be followed by a terminator.
  static Value empty() { return make(0, ValueKind::Empty, 0, 0); }
  static Value null(XoType type) { return make(type, ValueKind::Null, 0, 0); }
  static Value ofInteger(int64_t n, XoType type = SQL_INTEGER) {
    return make(type, ValueKind::Literal, 0, static_cast<uint64_t>(n));
  }
  static Value ofDouble(double x, XoType type = SQL_DOUBLE) {
    return make(type, ValueKind::Literal, 0,
                type == SQL_REAL ? std::bit_cast<uint32_t>(static_cast<float>(x))
                                 : std::bit_cast<uint64_t>(x));
  }
  // Also for decimal text and for bytes.
  static Value ofText(std::string_view text, XoType type = SQL_VARCHAR) {
    return pointingTo(text.data(), text.size(), type);
  }
  static Value ofText(std::u16string_view text, XoType type = SQL_WVARCHAR) {
    return pointingTo(text.data(), text.size() * sizeof(char16_t), type);
  }
  static Value ofDateTime(const SqlDateTime* time, XoType type) {
    return pointingTo(time, sizeof *time, type);
  }
  static Value ofChain(DataChain* chain, XoType type) {
    return pointingTo(chain, 0, type, ValueKind::Chain);
  }
  static Value ofInterval(const SqlInterval* interval) {
    return pointingTo(interval, 0, XO_TYPE_ANY, ValueKind::Interval);
  }
  static Value ofArray(ValueArray* array, XoType type) {
    return pointingTo(array, 0, type, ValueKind::Array);
  }
  static Value pointingTo(const void* data, size_t size, XoType type,
                          ValueKind kind = ValueKind::Literal) {
    return make(type, kind, size, std::bit_cast<uint64_t>(data));
  }

  bool isEmpty() const { return kind == ValueKind::Empty; }
  bool isNull() const { return kind == ValueKind::Null; }
  bool isLiteral() const { return kind == ValueKind::Literal; }
  // Whether the cell alone is the whole value.
  bool isSelfContained() const {
    return kind <= ValueKind::Null || (isLiteral() && (isInteger(type) || isFloating(type)));
  }

  // These read literals of the matching types.
  double floating() const { return type == SQL_REAL ? single : real; }
  std::string_view text() const { return {bytes, static_cast<size_t>(length)}; }
  std::u16string_view wideText() const { return {units, length / sizeof(char16_t)}; }

  // A literal as providers read it. For a number this points into this very cell.
  const void* data() const {
    static_assert(std::endian::native == std::endian::little, "short integers lie in front");
    return isInteger(type) || isFloating(type) ? static_cast<const void*>(&integer) : bytes;
  }
  // The length that goes with data().
  int reportedLength() const { return isNull() ? XO_NULL_DATA : defaultLengthOf(type, length); }

 private:
  // A cell is soon copied whole, and the processor can hand a fresh store on to a load only if that
  // needs no other. So the cell is put together in a register, and not field by field in memory.
  static Value make(XoType type, ValueKind kind, size_t length, uint64_t content) {
    using Words = uint64_t __attribute__((vector_size(16)));
    const uint64_t head =
        static_cast<uint16_t>(type) | static_cast<uint64_t>(kind) << 16 | length << 32;
    return std::bit_cast<Value>(Words{head, content});
  }
};
static_assert(sizeof(Value) == 16 && std::is_trivially_copyable_v<Value>);

// A long value as it arrived. Each piece is followed by its bytes and a terminator.
struct DataChain {
  struct Piece {
    Piece* next;
    size_t size;  // in bytes, also for wide text
    const char* bytes() const { return reinterpret_cast<const char*>(this + 1); }
  };
  Piece* first = nullptr;
  Piece* last = nullptr;
  const Piece* cursor = nullptr;  // the piece that a provider reads next; null: the first
  size_t size = 0;                // of all pieces
};

struct ValueArray {
  int32_t capacity = 0;
  int32_t count = 0;
  Value* elements = nullptr;
};

// What follows works with any `memory` that has `void* allocate(size_t)`: an Arena, a memory tree
// or a row pool.

inline constexpr size_t kTerminatorSize = sizeof(char16_t);

// A terminated copy of `size` bytes.
template <class Memory>
inline char* copyBytes(const void* data, size_t size, Memory& memory) {
  char* copy = static_cast<char*>(memory.allocate(size + kTerminatorSize));
  if (size) std::memcpy(copy, data, size);
  std::memset(copy + size, 0, kTerminatorSize);
  return copy;
}

// A value of text, decimal text or bytes that need not be terminated.
template <class Memory>
Value copyText(std::string_view text, XoType type, Memory& memory) {
  return Value::pointingTo(copyBytes(text.data(), text.size(), memory), text.size(), type);
}
template <class Memory>
Value copyText(std::u16string_view text, XoType type, Memory& memory) {
  const size_t size = text.size() * sizeof(char16_t);
  return Value::pointingTo(copyBytes(text.data(), size, memory), size, type);
}
template <class Memory>
Value copyDateTime(const SqlDateTime& time, XoType type, Memory& memory) {
  return Value::pointingTo(copyBytes(&time, sizeof time, memory), sizeof time, type);
}

template <class Memory>
DataChain* newChain(Memory& memory) {
  return new (memory.allocate(sizeof(DataChain))) DataChain;
}
template <class Memory>
void appendPiece(DataChain& chain, const void* data, size_t size, Memory& memory) {
  auto* piece = new (memory.allocate(sizeof(DataChain::Piece) + size + kTerminatorSize))
      DataChain::Piece{nullptr, size};
  char* bytes = reinterpret_cast<char*>(piece + 1);
  if (size) std::memcpy(bytes, data, size);
  std::memset(bytes + size, 0, kTerminatorSize);
  (chain.last ? chain.last->next : chain.first) = piece;
  chain.last = piece;
  chain.size += size;
}

template <class Memory>
ValueArray* newArray(int32_t capacity, Memory& memory) {
  auto* array = new (memory.allocate(sizeof(ValueArray) + capacity * sizeof(Value))) ValueArray;
  array->capacity = capacity;
  array->elements = reinterpret_cast<Value*>(array + 1);
  return array;
}

template <class Memory>
Value copyValue(Value value, Memory& memory);

// The rare part of copyValue, which would keep the rest from being inlined.
template <class Memory>
Value copyChainOrArray(Value value, Memory& memory) {
  if (value.kind == ValueKind::Chain) {
    DataChain* chain = newChain(memory);
    for (const DataChain::Piece* piece = value.chain->first; piece; piece = piece->next)
      appendPiece(*chain, piece->bytes(), piece->size, memory);
    value.chain = chain;
  } else if (value.kind == ValueKind::Array) {
    ValueArray* array = newArray(value.array->count, memory);
    for (; array->count < array->capacity; ++array->count)
      array->elements[array->count] = copyValue(value.array->elements[array->count], memory);
    value.array = array;
  }
  return value;
}

// A copy that shares nothing with `value`. An interval, which only trees hold, is not copied.
template <class Memory>
inline Value copyValue(Value value, Memory& memory) {
  value.flags &= ~Value::kPooled;
  if (value.isSelfContained()) return value;
  if (!value.isLiteral()) [[unlikely]]
    return copyChainOrArray(value, memory);
  value.bytes = copyBytes(value.bytes, value.length, memory);
  return value;
}

// A literal over data in the form in which providers pass it; nothing is checked or copied, so text
// is terminated only if the caller's is. `length` may be XO_NULL_DATA or XO_NTS and counts units
// for wide text. Text ends at its first NUL.
Value viewOfData(XoType type, const void* data, int length);

// The same with a copy of the data. A long type gives a chain of one piece.
template <class Memory>
Value copyData(XoType type, const void* data, int length, Memory& memory) {
  const Value view = viewOfData(type, data, length);
  if (view.isNull() || !isLong(type)) return copyValue(view, memory);
  DataChain* chain = newChain(memory);
  appendPiece(*chain, view.bytes, view.length, memory);
  return Value::ofChain(chain, type);
}

}  // namespace engine
