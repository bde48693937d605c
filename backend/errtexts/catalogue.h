// A file of numbered messages. It consists of 32-bit words in its writer's byte order, and counts
// positions in words. Message n is entry n % 100 in the directory of group n / 100.
//
//   header          the position of the top directory; the number of the last group
//   top directory   for each group: the position of its directory; the number of its last entry
//   directory       for each entry: the position of its message; its number of lines
//   message         for each line: its length in words; its UTF-8 text, filled up with blanks
//
// A file whose only message is number 1, "English":
//
//   0: 9 0    2: 2 "Engl" "ish "    5: 0 0  2 1    9: 5 1
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace errtexts {

inline constexpr int kWordSize = 4;
inline constexpr int kGroupSize = 100;
// A header with a higher number than this is taken to have the other byte order.
inline constexpr int kLastPossibleGroup = 9999;

// Believes nothing in its file: what points outside it is not there.
class Catalogue {
 public:
  // Nothing when the content is not a catalogue.
  static std::optional<Catalogue> from(std::string_view content);

  bool lists(int64_t number) const { return find(number).has_value(); }
  // Empty when the message is not listed, is empty, or cannot be read.
  std::string text(int64_t number) const;

 private:
  // An entry of either kind of directory.
  struct Entry {
    int64_t position;
    int64_t extent;  // the last entry of a directory, or the lines of a message
  };

  explicit Catalogue(std::string_view content) : content_(content.begin(), content.end()) {}
  int64_t wordCount() const { return static_cast<int64_t>(content_.size() / kWordSize); }
  int64_t word(int64_t position) const;
  std::optional<Entry> entry(int64_t directory, int64_t index) const;
  std::optional<Entry> group(int64_t number) const;
  std::optional<Entry> find(int64_t number) const;

  std::vector<char> content_;
  bool reversed_ = false;
};

}  // namespace errtexts
