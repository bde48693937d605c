// How a field of a data file becomes a value, and how a value becomes a field.
#pragma once

#include "engine/storage/record_reader.h"
#include "engine/tree/nodes.h"
#include "engine/types/arena.h"

namespace engine {

struct CsvColumnInfo {
  enum class Reading : uint8_t { kInteger, kDouble, kText, kOther };

  const SqlColNode* column;
  uint32_t field;
  int slot;  // of its cell in a row
  XoType type;
  Reading reading;
};

// The lines of the trace that both roads through a data file write.
void traceColumnInfo(std::span<const CsvColumnInfo> columns);
[[gnu::cold]] void traceRecord(std::string_view line);
[[gnu::cold]] void traceValues(std::span<const CsvColumnInfo> columns);
// The levels at which the last two write.
inline constexpr unsigned kRecordTraceLevels = TM_DETAIL | TM_CALL;

// Reads the values of one record after the other.
class RecordValues {
 public:
  // `fieldCount` is enough for every column.
  explicit RecordValues(size_t fieldCount) : fields_(fieldCount) {}

  // Whose lines they are, so that messages can say which one is damaged.
  void readFrom(const RecordReader& reader) { reader_ = &reader; }

  // Ends the life of the last record's values.
  void start(std::string_view line) {
    fields_.start(line);
    if (arenaUsed_) arena_.reset();
    arenaUsed_ = false;
  }

  // Fails when the record has no such field.
  [[gnu::always_inline]] const RawField& fieldOf(const CsvColumnInfo& column) {
    const RawField* field = fields_.find(column.field);
    if (!field || field->size > kMaxFieldBytes) [[unlikely]]
      failMissing(column, field);
    return *field;
  }
  RecordFields& fields() { return fields_; }

  // The value of a field of this record. Text may lie in the line, where it is not terminated.
  [[gnu::always_inline]] Value valueOf(const CsvColumnInfo& column, const RawField& field) {
    if (field.size == 0) return Value::null(column.type);
    const char* end = field.start + field.size;
    switch (column.reading) {
      case CsvColumnInfo::Reading::kInteger:
        if (int64_t n; readWhole(field.start, end, n) && fitsInteger(n, column.type))
          return Value::ofInteger(n, column.type);
        break;
      case CsvColumnInfo::Reading::kDouble:
        if (double x; readShortDecimal(field.start, end, x)) return Value::ofDouble(x, column.type);
        break;
      case CsvColumnInfo::Reading::kText:
        if (!field.hasQuotes) return Value::ofText(field.raw(), column.type);
        break;
      case CsvColumnInfo::Reading::kOther: break;
    }
    return convertField(column, field);
  }

  [[noreturn]] void failMissing(const CsvColumnInfo& column, const RawField* tooLong) const;

 private:
  // Of so many digits a double holds every number, and every power of ten, exactly.
  static constexpr int kExactDigits = 15;

  static const char* readDigits(const char* at, const char* end, int64_t& n) {
    for (unsigned digit; at != end && (digit = *at - '0') < 10; ++at) n = n * 10 + digit;
    return at;
  }

  // These two take the common forms, and leave all others to the general conversion.
  static bool readWhole(const char* at, const char* end, int64_t& n) {
    const bool negative = *at == '-';
    n = 0;
    if (end - at > kExactDigits || readDigits(at + negative, end, n) != end) return false;
    if (negative) n = -n;
    return true;
  }

  // One division of two exact numbers is rounded correctly.
  static bool readShortDecimal(const char* at, const char* end, double& x) {
    static constexpr double kPowers[kExactDigits] = {1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6, 1e7,
                                                     1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14};
    if (end - at > kExactDigits) return false;
    const bool negative = *at == '-';
    int64_t digits = 0;
    const char* point = readDigits(at + negative, end, digits);
    if (point != end && (*point != '.' || readDigits(point + 1, end, digits) != end)) return false;
    x = point == end ? digits : digits / kPowers[end - point - 1];
    if (negative) x = -x;
    return true;
  }

  Value convertField(const CsvColumnInfo& column, const RawField& field);

  std::string place() const { return reader_ ? ' ' + reader_->place() : ""; }

  const RecordReader* reader_ = nullptr;
  RecordFields fields_;
  Arena arena_;
  bool arenaUsed_ = false;
};

// Adds a value as the next field. Fails for one that would not be read back as it is.
void addValue(RecordBuilder& record, const SqlColNode& column, const Value& value, Arena& scratch);

}  // namespace engine
