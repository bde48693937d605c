// Rows as bytes, for the disk cache and for sorting.
//
// A record is a field for each value: its number from 1 (a byte, or from 128 on a zero and 16
// bits), its type as a signed byte, the length of its data (16 bits for text and binary, else a
// byte; 0 is NULL) and the data, without terminator. A value that this can't express exactly, such
// as an empty one, has the type kExtendedField, followed by its type, kind and flags and a length
// of 32 bits.
#pragma once

#include <span>

#include "engine/cache/byte_buffer.h"
#include "engine/types/row.h"

namespace engine {

class FieldWriter {
 public:
  // The values in `slots` of `row`. Valid until the next call.
  std::string_view encode(const SqlRow& row, std::span<const int> slots);

  // Appends the field with this number, counted from 0.
  void appendField(ByteBuffer& record, size_t number, const Value& value);

  // Fails if any field so far was too long for the disk cache.
  void checkFieldLengths() const;

 private:
  void appendValue(ByteBuffer& record, const Value& value);
  void appendExtended(ByteBuffer& record, const Value& value);

  ByteBuffer record_;
  size_t longestField_ = 0;
};

// Takes a record apart. What the values point to is put into `memory`. A record that contradicts
// the format fails.
class FieldReader {
 public:
  FieldReader(std::string_view record, Arena& memory) : rest_(record), memory_(memory) {}

  Value nextField();
  void decode(std::span<const int> slots, Value* cells) {
    for (const int slot : slots) cells[slot] = nextField();
  }

 private:
  const char* take(size_t size);
  template <class T>
  T take();
  Value value();
  Value valueOf(XoType type, ValueKind kind, size_t length);

  std::string_view rest_;
  Arena& memory_;
};

}  // namespace engine
