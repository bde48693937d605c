// Text and buffers in the forms in which ODBC passes them. An input is a pointer with a length that
// may be SQL_NTS. An output is a buffer with a length variable of 16, 32 or 64 bits and perhaps an
// indicator of its own. Every output follows one rule: copy what fits, terminate it, report the
// full length and warn with 01004. Text is UTF-16, unless an output names another code page.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

#include "odbc/base/code_pages.h"
#include "odbc/framework/odbc_api.h"

namespace odbc {

// A view of the application's text, which ends at its first zero even if the length counts more:
// many give that of the buffer, or count bytes, and what follows the zero mustn't be read. A null
// pointer and an invalid length both read as empty.
class BaseInStringW : public std::u16string_view {
  using View = std::u16string_view;

 public:
  BaseInStringW() = default;
  BaseInStringW(View text) : View(text) {}
  // `length` counts units, or is SQL_NTS.
  BaseInStringW(const void* text, SQLLEN length)
      : valid_(!text || length >= 0 || length == SQL_NTS) {
    if (!text || !valid_) return;
    const auto* units = static_cast<const char16_t*>(text);
    View::operator=(length == SQL_NTS ? View(units) : View(units, length));
    if (length > 0) View::operator=(substr(0, find(u'\0')));
  }

  bool isNull() const { return !data(); }
  // False for a negative length other than SQL_NTS, which callers answer with HY090.
  bool valid() const { return valid_; }

 private:
  bool valid_ = true;
};

// The application's output buffer. Any of its pointers may be null or unaligned.
class BaseOutString {
 public:
  // `Length` is SQLSMALLINT, SQLINTEGER or SQLLEN.
  template <typename Length>
  BaseOutString(void* data, SQLLEN bytes, Length* length, SQLLEN* indicator = nullptr)
      : buffer(static_cast<char*>(data)),
        bufferLength(bytes),
        length_(length),
        indicator_(indicator == length_ ? nullptr : indicator),
        lengthBytes_(sizeof(Length)) {}

  char* buffer;
  SQLLEN bufferLength;                   // bytes
  CodePage codePage = kCodePageUtf16Le;  // of the texts that the application expects

  // Reports the length of a value that is not NULL.
  void setLength(SQLLEN length) {
    if (length_ && lengthBytes_ == sizeof length) {
      std::memcpy(length_, &length, sizeof length);
    } else if (length_) {
      setShortLength(length);
    }
    if (indicator_) std::memset(indicator_, 0, sizeof *indicator_);
    reported_ = length;
  }
  // What the last `setLength` or `setNull` reported, also where the application has no variable.
  SQLLEN length() const { return reported_; }

  // Reports SQL_NULL_DATA and empties the buffer with a terminator of that many bytes. Fails with
  // 22002 when there is nowhere to report it.
  [[nodiscard]] bool setNull(int terminatorWidth = 0);

  // Delivers text and reports its length in characters, which in a narrow code page are bytes.
  void setText(std::u16string_view text);
  // Delivers text and reports its length in bytes.
  void setTextBytes(std::u16string_view text);
  // The same two without a warning, as descriptor and diagnostic fields want it. They answer
  // whether the text was cut.
  bool copyText(std::u16string_view text);
  bool copyTextBytes(std::u16string_view text);
  // Delivers bytes followed by `terminatorWidth` zero bytes and reports their number. With a
  // terminator of two bytes the cut falls between whole units.
  void setBytes(const void* data, size_t size, int terminatorWidth = 0);

 private:
  void setShortLength(SQLLEN length);

  void* length_;
  SQLLEN* indicator_;
  SQLLEN reported_ = 0;
  uint8_t lengthBytes_;
};

// Stores a number at an address of the application, which may be null or unaligned.
template <typename T>
void storeValue(void* address, T value) {
  if (address) std::memcpy(address, &value, sizeof value);
}

template <typename T>
T loadValue(const void* address) {
  T value;
  std::memcpy(&value, address, sizeof value);
  return value;
}

}  // namespace odbc
