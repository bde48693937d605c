// UTF-8 and UTF-16 text: conversion, stepping, cutting at a whole character and letter case.
// Nothing here depends on a locale. Malformed input (a broken UTF-8 sequence, an unpaired
// surrogate) reads as U+FFFD, and no function steps outside the text that it is given.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

namespace platform {

inline constexpr char32_t kReplacementCharacter = 0xFFFD;
inline constexpr size_t kMaxUtf8Bytes = 4;         // of one character
inline constexpr size_t kMaxUtf8BytesPerUnit = 3;  // that one UTF-16 unit can become

constexpr bool isLeadSurrogate(char32_t unit) { return (unit & ~0x3FFu) == 0xD800; }
constexpr bool isTrailSurrogate(char32_t unit) { return (unit & ~0x3FFu) == 0xDC00; }
constexpr bool isUtf8Continuation(char byte) { return (byte & 0xC0) == 0x80; }
constexpr char32_t joinSurrogates(char32_t lead, char32_t trail) {
  return 0x10000 + ((lead & 0x3FF) << 10) + (trail & 0x3FF);
}

// Returns the character at `position`, which must lie inside the text, and steps over it.
char32_t nextCharacter(std::string_view text, size_t& position);
char32_t nextCharacter(std::u16string_view text, size_t& position);

// Writes one character and returns the units used: up to 4 bytes, or up to 2 UTF-16 units.
size_t encodeCharacter(char32_t character, char* target);
size_t encodeCharacter(char32_t character, char16_t* target);

// Converts whole texts.
std::u16string toUtf16(std::string_view text);
std::string toUtf8(std::u16string_view text);
void appendUtf16(std::u16string& target, std::string_view text);
void appendUtf8(std::string& target, std::u16string_view text);

// How far a conversion came, each side in its own units.
struct Converted {
  size_t read = 0;
  size_t written = 0;
};

// Converts as many whole characters as fit; writes no terminator. The text was cut when `read` is
// less than its size. Source and target must not overlap.
Converted toUtf16(std::string_view text, std::span<char16_t> target);
Converted toUtf8(std::u16string_view text, std::span<char> target);

// The same for UTF-16 that lies at any address, as in a message. Both counts are bytes, and an odd
// last byte is not read.
Converted toUtf16Bytes(std::string_view text, std::span<char> target);
Converted fromUtf16Bytes(std::string_view bytes, std::span<char> target);

// The units that the conversion of the whole text gives.
size_t utf16Length(std::string_view text);
size_t utf8Length(std::u16string_view text);

// The length of the leading run of characters below 0x80.
size_t asciiLength(std::string_view text);
size_t asciiLength(std::u16string_view text);
bool isValidUtf8(std::string_view text);

// The length of the text without a last character that is begun but not finished.
size_t completeLength(std::string_view text);
size_t completeLength(std::u16string_view text);

// The longest start of the text that has at most `limit` units and splits no character.
std::string_view cutText(std::string_view text, size_t limit);
std::u16string_view cutText(std::u16string_view text, size_t limit);

// Fills a caller's buffer of `capacity` units with as many whole characters as fit before a
// terminator, converting if need be, and returns the units before the terminator. A capacity of 0
// writes nothing.
size_t copyTerminated(std::string_view text, char* target, size_t capacity);
size_t copyTerminated(std::u16string_view text, char16_t* target, size_t capacity);
size_t copyTerminated(std::string_view text, char16_t* target, size_t capacity);
size_t copyTerminated(std::u16string_view text, char* target, size_t capacity);

// A terminated text as a view; null reads as empty.
template <typename Char>
constexpr std::basic_string_view<Char> viewOf(const Char* text) {
  return text ? std::basic_string_view<Char>(text) : std::basic_string_view<Char>();
}

// The text with each ASCII control character as "\x0A", so that it stays one line of a log.
std::string escapeControls(std::string_view text);

inline constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
inline constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";  // before UTF-8

// The text without leading and trailing `blanks`.
std::string_view trim(std::string_view text, std::string_view blanks = " \t");
std::u16string_view trim(std::u16string_view text, std::u16string_view blanks = u" \t");
constexpr std::string_view withoutTrailingBlanks(std::string_view text) {
  return text.substr(0, text.find_last_not_of(' ') + 1);
}
constexpr std::u16string_view withoutTrailingBlanks(std::u16string_view text) {
  return text.substr(0, text.find_last_not_of(u' ') + 1);
}

template <typename Char>
constexpr Char asciiLower(Char unit) {
  return unit >= 'A' && unit <= 'Z' ? static_cast<Char>(unit + ('a' - 'A')) : unit;
}
template <typename Char>
constexpr Char asciiUpper(Char unit) {
  return unit >= 'a' && unit <= 'z' ? static_cast<Char>(unit - ('a' - 'A')) : unit;
}

// Unicode's letters, and its white space without the no-break spaces.
bool isLetter(char32_t character);
bool isSpace(char32_t character);

// Unicode's simple case mapping: one character gives one character of the same UTF-16 length.
char32_t simpleLower(char32_t character);
char32_t simpleUpper(char32_t character);

// In the rest of this file narrow text changes the case of ASCII letters only, and wide text
// follows the simple case mapping.
void makeLower(std::span<char> text);
void makeUpper(std::span<char> text);
void makeLower(std::span<char16_t> text);
void makeUpper(std::span<char16_t> text);
std::string toLower(std::string_view text);
std::string toUpper(std::string_view text);
std::u16string toLower(std::u16string_view text);
std::u16string toUpper(std::u16string_view text);

// Orders the lower-case forms; the result is negative, 0 or positive.
int compareIgnoreCase(std::string_view left, std::string_view right);
int compareIgnoreCase(std::u16string_view left, std::u16string_view right);
inline bool equalsIgnoreCase(std::string_view left, std::string_view right) {
  return left.size() == right.size() && compareIgnoreCase(left, right) == 0;
}
inline bool equalsIgnoreCase(std::u16string_view left, std::u16string_view right) {
  return left.size() == right.size() && compareIgnoreCase(left, right) == 0;
}
template <typename Text, typename Prefix>
bool startsWithIgnoreCase(const Text& text, const Prefix& prefix) {
  using View = std::basic_string_view<std::remove_cvref_t<decltype(text[0])>>;
  return equalsIgnoreCase(View(text).substr(0, View(prefix).size()), View(prefix));
}

}  // namespace platform
