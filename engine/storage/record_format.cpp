// Quoting and unquoting the fields of a record.
#include "engine/storage/record_format.h"

#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "platform/text.h"

namespace engine {
namespace {

// `field` counts from 0, as count_ does while a field is being added, so the message adds 1.
[[noreturn]] void failTooLong(size_t field, size_t length, size_t limit) {
  TRACE(TM_ERROR, "Data length %d exceeds supported limit of %d", length, limit);
  failWithText(Message::General,
               formatted("Data for Column:[%d] exceeds supported length of %d", field + 1, limit));
}

}  // namespace

std::string_view RawField::unquoted(char* buffer) const {
  if (!hasQuotes) return raw();
  char* out = buffer;
  for (const char* in = start; in != start + size; ++in) {
    *out++ = *in;
    // Keeps one quote of each pair. readField has paired them all, so the skip can't pass the end:
    // the 12 bytes of say ""when"" become 10.
    if (*in == '"') ++in;
  }
  return {buffer, out};
}

bool RecordFields::isComplete() {
  if (!fields_.empty() && !find(fields_.size() - 1)) return false;
  for (RawField surplus; next_ != end_;)
    if (!readField(surplus)) return false;
  // A comma at the very end leaves the loop nothing to read, so `!"1",` gets this far and fails on
  // its last character.
  return end_[-1] == '"';
}

void RecordBuilder::add(std::string_view value, std::u16string_view column) {
  if (count_) line_ += ',';
  line_ += '"';
  const size_t start = line_.size();
  for (const char byte : value) {
    if (byte == '\n') {
      failWithText(Message::General,
                   formatted("Data for Column:[%ls] contains a line feed, which cannot be stored. "
                             "Write REPLACE(?, CHAR(10), ' ').",
                             column.empty() ? platform::toUtf16(std::to_string(count_ + 1))
                                            : std::u16string(column)));
    }
    if (byte == '"') line_ += byte;
    line_ += byte;
  }
  // Measured after doubling: a value of 1024 quotes takes 2048 bytes and passes, one of 1025
  // fails.
  if (line_.size() - start > kMaxFieldBytes)
    failTooLong(count_, line_.size() - start, kMaxFieldBytes);
  line_ += '"';
  ++count_;
}

void RecordBuilder::add(std::u16string_view value, std::u16string_view column) {
  // Must come before the conversion, since it keeps the text within the array.
  if (value.size() > kMaxWideUnits) failTooLong(count_, value.size(), kMaxWideUnits);
  char bytes[kMaxWideUnits * platform::kMaxUtf8BytesPerUnit];
  add(std::string_view(bytes, platform::toUtf8(value, bytes).written), column);
}

void RecordBuilder::addRaw(std::string_view fields) {
  if (count_++) line_ += ',';
  // Goes in unchecked, so it must already be quoted and free of line feeds.
  line_ += fields;
}

std::string_view RecordBuilder::line() const {
  // Counts the status character, quotes and commas too, which no single add can judge.
  if (line_.size() > kMaxRecordBytes) {
    failWithText(Message::General, formatted("Record length %d exceeds supported limit of %d",
                                             line_.size(), kMaxRecordBytes));
  }
  return line_;
}

}  // namespace engine
