// One line of a data or schema file:
//
//   !"1","say ""when""",""
//
// A status character ("#" for a deleted record, anything else for a live one), then the fields in
// double quotes, with commas between them and inner quotes doubled. An empty field is NULL. Text is
// UTF-8, and nothing can stand for a line feed.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

inline constexpr char kLiveRecord = '!';
inline constexpr char kDeletedRecord = '#';
inline constexpr size_t kMaxRecordBytes = 10239;
inline constexpr size_t kMaxFieldBytes = 2048;  // between the quotes
inline constexpr size_t kMaxWideUnits = 254;

// A field as it lies in its line, without the outer quotes.
struct RawField {
  const char* start;
  uint32_t size;
  bool hasQuotes;  // doubled ones

  std::string_view raw() const { return {start, size}; }
  // The value: the field itself, or a copy in `buffer`, which must have room for `size` bytes.
  std::string_view unquoted(char* buffer) const;
};

// Finds the fields of a line in place, and no further than it is asked to.
class RecordFields {
 public:
  explicit RecordFields(size_t fieldCount) : fields_(fieldCount) {}

  // `line` must not be empty.
  void start(std::string_view line) {
    next_ = line.data() + 1;
    end_ = line.data() + line.size();
    found_ = 0;
  }

  // Null when the line has no such field, or is malformed up to it. `number` is below the count.
  const RawField* find(size_t number) {
    while (found_ <= number)
      if (!findNext()) return nullptr;
    return &fields_[number];
  }

  // Whether the line is well-formed to its end and has at least the fields counted.
  bool isComplete();

 private:
  // Fields are short, so this beats a call to memchr.
  static const char* findQuote(const char* at, const char* end) {
    constexpr uint64_t kOnes = 0x0101010101010101, kHighBits = kOnes << 7;
    for (uint64_t word; end - at >= 8; at += 8) {
      std::memcpy(&word, at, sizeof word);
      word ^= kOnes * '"';
      if (const uint64_t zeros = (word - kOnes) & ~word & kHighBits)
        return at + std::countr_zero(zeros) / 8;
    }
    while (at != end && *at != '"') ++at;
    return at;
  }

  bool readField(RawField& field) {
    if (next_ == end_ || *next_ != '"') return false;
    const char* start = next_ + 1;
    bool hasQuotes = false;
    const char* quote = findQuote(start, end_);
    for (; end_ - quote >= 2 && quote[1] == '"'; quote = findQuote(quote + 2, end_))
      hasQuotes = true;
    if (quote == end_) return false;
    const bool isLast = quote + 1 == end_;
    if (!isLast && quote[1] != ',') return false;
    next_ = isLast ? end_ : quote + 2;
    field = {start, static_cast<uint32_t>(quote - start), hasQuotes};
    return true;
  }

  bool findNext() { return readField(fields_[found_]) && ++found_; }

  std::vector<RawField> fields_;
  size_t found_ = 0;
  const char* next_ = nullptr;
  const char* end_ = nullptr;
};

// Builds a live record. It fails for whatever could not be read back.
class RecordBuilder {
 public:
  void clear() {
    line_.assign(1, kLiveRecord);
    count_ = 0;
  }
  void add(std::string_view value);
  void add(std::u16string_view value);
  void add(int value) { add(std::to_string(value)); }
  // Takes over one field or several, with their quotes, from another line.
  void addRaw(std::string_view fields);

  std::string_view line() const;

 private:
  std::string line_{kLiveRecord};
  size_t count_ = 0;
};

// makeRecord(u"EMP", "", 4)
template <class... Values>
std::string makeRecord(const Values&... values) {
  RecordBuilder builder;
  (builder.add(values), ...);
  return std::string(builder.line());
}

}  // namespace engine
