// Turns a file's numbers round, by the format's description and with none of the library's code.
#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "backend/casebook/datafile/testing/samples.h"
#include "platform/bytes.h"

namespace samples {
namespace {

// Walks a data file from front to back with one cursor, at_, and reverses numbers in place,
// returning the value each had before. So the input has to be in the byte order of the machine
// that runs this. The dictionary records come before the cases, because variable() fills
// isNumber_, which the later steps need to tell numbers from text that keeps its bytes. Compressed
// cases can't be turned in place, so zlibBlocks() unpacks them, turns them with a second Turner
// and builds the end of the file anew.
class Turner {
 public:
  explicit Turner(std::string bytes) : bytes_(std::move(bytes)) {}

  std::string file() {
    at_ = 64;
    turn();
    turn();
    const int compression = turn();
    turn();
    turn();
    turn<double>();
    at_ = 176;
    for (int type = turn(); type != 999; type = turn()) record(type);
    turn();
    if (compression == 0) plainCases();
    if (compression == 1) codedCases();
    if (compression == 2) zlibBlocks();
    return bytes_;
  }

 private:
  // Returns what the number was.
  template <typename Number = std::int32_t>
  Number turn() {
    // The value is read before its bytes are reversed, since counts, lengths and types steer the
    // rest of the walk.
    const auto number = platform::loadUnaligned<Number>(&bytes_[at_]);
    std::reverse(&bytes_[at_], &bytes_[at_ + sizeof number]);
    at_ += sizeof number;
    return number;
  }
  void cell(bool isNumber) { isNumber ? void(turn<double>()) : void(at_ += 8); }
  void skip(std::size_t bytes) { at_ += bytes; }
  void text() { skip(turn()); }

  void record(int type) {
    if (type == 2) variable();
    if (type == 3) valueLabels();
    if (type == 6) skip(80 * turn());
    if (type == 7) extension();
  }

  void variable() {
    isNumber_.push_back(turn() == 0);
    const int hasLabel = turn(), rule = turn();
    turn();
    turn();
    at_ += 8;
    if (hasLabel) skip((turn() + 3) / 4 * 4);
    for (int i = 0; i < std::abs(rule); ++i) cell(isNumber_.back());
  }

  void valueLabels() {
    std::vector<std::size_t> values(turn());
    for (std::size_t& value : values) {
      value = at_;
      // A value takes 8 bytes, and its label with the length byte is filled up to a multiple of 8:
      // length 7 gives 23 / 8 * 8 = 16, length 8 gives 24.
      at_ += (static_cast<unsigned char>(bytes_[at_ + 8]) + 16) / 8 * 8;
    }
    turn();
    bool areNumbers = false;
    for (int count = turn(); count > 0; --count) areNumbers = isNumber_[turn() - 1];
    // Only the variables listed after the labels tell whether the values are numbers, so the walk
    // goes back to the values and then returns to this end.
    const std::size_t end = at_;
    for (const std::size_t value : values) {
      at_ = value;
      cell(areNumbers);
    }
    at_ = end;
  }

  void extension() {
    const int subtype = turn(), size = turn(), count = turn();
    for (const std::size_t end = at_ + size * count; at_ < end;) {
      if (size == 4) {
        turn();
      } else if (size == 8) {
        turn<double>();
      } else if (subtype == 21) {
        text();
        turn();
        for (int texts = 2 * turn(); texts > 0; --texts) text();
      } else if (subtype == 22) {
        text();
        const int values = bytes_[at_++];
        skip(values * turn());
      } else if (subtype == 25) {
        text();
        turn();
        turn();
      } else {
        at_ = end;
      }
    }
  }

  void plainCases() {
    for (std::size_t place = 0; at_ < bytes_.size(); ++place)
      cell(isNumber_[place % isNumber_.size()]);
  }

  void codedCases() {
    for (std::size_t place = 0; at_ < bytes_.size();) {
      const std::string codes = bytes_.substr(std::exchange(at_, at_ + 8), 8);
      for (const unsigned char code : codes) {
        if (code == 253) cell(isNumber_[place % isNumber_.size()]);
        // Code 253 has its cell after the eight codes. Code 0 stands for no cell and must not move
        // the place, or later cells would be matched with the wrong variable.
        place += code != 0;
      }
    }
  }

  template <typename Number>
  void append(Number number) {
    at_ = bytes_.size();
    bytes_.append(reinterpret_cast<const char*>(&number), sizeof number);
    turn<Number>();
  }

  // Only for cases that fit one block.
  void zlibBlocks() {
    const auto start = static_cast<std::int64_t>(at_);
    Turner cases(std::string(0x3FF000, '\0'));
    uLongf size = cases.bytes_.size(), packedSize = compressBound(size);
    uncompress(bytesOf(cases.bytes_), &size, bytesOf(bytes_) + start + 24,
               bytes_.size() - start - 24);
    cases.bytes_.resize(size);
    cases.isNumber_ = isNumber_;
    cases.codedCases();
    std::string packed(packedSize, '\0');
    compress(bytesOf(packed), &packedSize, bytesOf(cases.bytes_), size);

    bytes_.resize(start);
    // The header holds its own position, that of the trailer behind the packed bytes, and the
    // trailer's length, which for one block is 8 + 8 + 4 + 4 + 8 + 8 + 4 + 4 = 48.
    for (const std::int64_t number : {start, start + 24 + std::int64_t(packedSize), 48L})
      append(number);
    bytes_.append(packed, 0, packedSize);
    for (const std::int64_t number : {-100, 0}) append(number);
    for (const std::int32_t number : {0x3FF000, 1}) append(number);
    for (const std::int64_t number : {start, start + 24}) append(number);
    for (const uLongf number : {size, packedSize}) append(static_cast<std::int32_t>(number));
  }
  static Bytef* bytesOf(std::string& text) { return reinterpret_cast<Bytef*>(text.data()); }

  std::string bytes_;
  std::size_t at_ = 0;
  std::vector<bool> isNumber_;  // by cell
};

}  // namespace

std::string reversed(const std::string& file) { return Turner(file).file(); }

}  // namespace samples
