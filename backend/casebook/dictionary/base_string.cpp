// BaseCString's operations, in terms of std::string's.
#include "casebook/base_string.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "hostlayer/strings.h"

namespace {

// Wraps a std::string in an interface of int counts and positions and of C strings that may be
// null. Three helpers do the translation: a null text is read as an empty one, a negative count as
// 0, and "not found" becomes -1. The other operations pass their arguments through these helpers
// or build on each other, as the three operator+ do on operator+=.
const char* orEmpty(const char* text) { return text ? text : ""; }

std::size_t asCount(int count) { return static_cast<std::size_t>(std::max(count, 0)); }

int asPosition(std::size_t found) {
  return found == std::string::npos ? -1 : static_cast<int>(found);
}

}  // namespace

BaseCString::BaseCString(char character, int repeat) : text_(asCount(repeat), character) {}

BaseCString::BaseCString(const char* text) : text_(orEmpty(text)) {}

// A null text gives an empty string whatever the length. Otherwise exactly `length` bytes are
// copied, NULs included, so that many must be readable.
BaseCString::BaseCString(const char* text, int length)
    : text_(orEmpty(text), text ? asCount(length) : 0) {}

BaseCString::BaseCString(const unsigned char* text)
    : BaseCString(reinterpret_cast<const char*>(text)) {}

BaseCString& BaseCString::operator=(char character) {
  text_ = character;
  return *this;
}

BaseCString& BaseCString::operator=(const char* text) {
  text_ = orEmpty(text);
  return *this;
}

BaseCString& BaseCString::operator+=(const BaseCString& other) {
  text_ += other.text_;
  return *this;
}

BaseCString& BaseCString::operator+=(char character) {
  text_ += character;
  return *this;
}

BaseCString& BaseCString::operator+=(const char* text) {
  text_ += orEmpty(text);
  return *this;
}

int BaseCString::Compare(const char* text) const { return text_.compare(orEmpty(text)); }

int BaseCString::CompareNoCase(const char* text) const { return Compare(text); }

// The order is that of the C library's current locale, and the comparison ends at the first NUL on
// either side.
int BaseCString::Collate(const char* text) const {
  return std::strcoll(text_.c_str(), orEmpty(text));
}

int BaseCString::Find(char character) const { return asPosition(text_.find(character)); }

// Looks for any one character of the set, not for the set as a substring: in "a-b+c" the set "+-"
// is found at 1.
int BaseCString::Find(const char* set) const {
  return asPosition(text_.find_first_of(orEmpty(set)));
}

int BaseCString::ReverseFind(char character) const { return asPosition(text_.rfind(character)); }

// A count beyond the end gives the whole string, as substr stops there.
BaseCString BaseCString::Left(int count) const { return text_.substr(0, asCount(count)); }

BaseCString BaseCString::Mid(int first, int count) const {
  return text_.substr(static_cast<std::size_t>(first), static_cast<std::size_t>(count));
}

BaseCString BaseCString::Right(int count) const {
  return text_.substr(text_.size() - asCount(count));
}

BaseCString BaseCString::SpanExcluding(const char* set) const {
  const int found = Find(set);
  return found < 0 ? *this : Left(found + 1);
}

void BaseCString::MakeUpper() { DORVMBstrupr_A(text_.data()); }

void BaseCString::TrimRight() {
  using namespace std::string_view_literals;
  // The sv literal carries its own length, which is what brings the NUL into the set. If nothing
  // else is left, the search returns npos, npos + 1 wraps to 0, and the whole string is erased.
  text_.erase(text_.find_last_not_of("\n \t\0"sv) + 1);
}

char* BaseCString::GetBufferSetLength(int length) {
  if (text_.size() > asCount(length)) text_.resize(asCount(length));
  text_.reserve(asCount(length));
  return text_.data();
}

BaseCString operator+(const BaseCString& left, const BaseCString& right) {
  BaseCString sum = left;
  sum += right;
  return sum;
}

BaseCString operator+(const BaseCString& left, const char* right) {
  return left + BaseCString(right);
}

BaseCString operator+(const char* left, const BaseCString& right) {
  return BaseCString(left) + right;
}
