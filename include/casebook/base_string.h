// A byte string with the operations that the product's older code expects. Positions and lengths
// count bytes.
#pragma once

#include <string>
#include <utility>

#pragma GCC visibility push(default)

class BaseCString {
 public:
  BaseCString() = default;
  BaseCString(std::string text) : text_(std::move(text)) {}
  BaseCString(char character, int repeat);
  // A null text is an empty one, here and below.
  BaseCString(const char* text);
  BaseCString(const char* text, int length);
  BaseCString(const unsigned char* text);

  BaseCString& operator=(char character);
  BaseCString& operator=(const char* text);
  BaseCString& operator+=(const BaseCString& other);
  BaseCString& operator+=(char character);
  BaseCString& operator+=(const char* text);

  // The position GetLength() holds the terminator.
  [[nodiscard]] char operator[](int position) const { return text_[position]; }
  // Valid until the string changes.
  operator const char*() const { return text_.c_str(); }

  [[nodiscard]] int GetLength() const { return static_cast<int>(text_.size()); }
  [[nodiscard]] bool IsEmpty() const { return text_.empty(); }
  void Empty() { text_.clear(); }

  // Negative, 0 or positive, byte by byte.
  [[nodiscard]] int Compare(const char* text) const;
  // Despite its name the same as Compare: letter case counts.
  [[nodiscard]] int CompareNoCase(const char* text) const;
  // By the C library's locale.
  [[nodiscard]] int Collate(const char* text) const;

  // These give -1 when nothing is found.
  [[nodiscard]] int Find(char character) const;
  // The first byte that occurs in `set`; this is no search for a substring.
  [[nodiscard]] int Find(const char* set) const;
  [[nodiscard]] int ReverseFind(char character) const;

  [[nodiscard]] BaseCString Left(int count) const;
  // Throws std::out_of_range when `first` lies beyond the end.
  [[nodiscard]] BaseCString Mid(int first, int count) const;
  // Throws std::out_of_range when the string is shorter than `count`.
  [[nodiscard]] BaseCString Right(int count) const;
  // The start of the string, up to and including the first byte that occurs in `set`.
  [[nodiscard]] BaseCString SpanExcluding(const char* set) const;

  // In the active encoding.
  void MakeUpper();
  // Removes trailing blanks, tabs, line feeds and NUL bytes.
  void TrimRight();
  // Cuts a longer text to `length`; a shorter one keeps its length and gets that much room.
  // Returns the bytes, which are valid until the string changes.
  char* GetBufferSetLength(int length);

  [[nodiscard]] bool operator==(const BaseCString& other) const { return text_ == other.text_; }
  [[nodiscard]] bool operator==(const char* text) const { return Compare(text) == 0; }

 private:
  std::string text_;
};

[[nodiscard]] BaseCString operator+(const BaseCString& left, const BaseCString& right);
[[nodiscard]] BaseCString operator+(const BaseCString& left, const char* right);
[[nodiscard]] BaseCString operator+(const char* left, const BaseCString& right);

#pragma GCC visibility pop
