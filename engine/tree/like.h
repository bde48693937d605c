// The patterns of LIKE: % stands for any text, _ for one Unicode character, and the escape
// character makes the one after it stand for itself. Narrow text is UTF-8.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace engine {

enum LikeFlags : unsigned { kLikeIgnoreTrailingBlanks = 0x1, kLikeIgnoreCase = 0x2 };

// A pattern that is taken apart once and matched often. Matching allocates nothing, and its time
// grows linearly with the subject.
template <class Char>
class LikePattern {
 public:
  using Text = std::basic_string_view<Char>;

  // An `escape` of 0 means none.
  LikePattern(Text pattern, char32_t escape, unsigned flags);
  bool matches(Text subject) const;

 private:
  // What stands between two %.
  struct Segment {
    std::u32string characters;      // folded when case is ignored
    std::basic_string<Char> exact;  // the same as text, when `plain`
    bool plain = true;              // no _ and no folding: it can be compared unit by unit
  };

  size_t matchAt(const Segment& segment, Text subject, size_t start) const;
  size_t search(const Segment& segment, Text subject, size_t start) const;
  bool endsWith(const Segment& segment, Text subject) const;

  std::vector<Segment> segments_;
  unsigned flags_;
};

inline bool matchesLike(std::string_view pattern, char32_t escape, std::string_view subject,
                        unsigned flags) {
  return LikePattern<char>(pattern, escape, flags).matches(subject);
}
inline bool matchesLikeWide(std::u16string_view pattern, char32_t escape,
                            std::u16string_view subject, unsigned flags) {
  return LikePattern<char16_t>(pattern, escape, flags).matches(subject);
}

// The place just after the first escape character that is followed by anything but %, _ or itself;
// npos when there is none.
size_t findBadLikeEscape(std::string_view pattern, char32_t escape);
size_t findBadLikeEscapeWide(std::u16string_view pattern, char32_t escape);

}  // namespace engine
