// ICU's converters as this library uses them, and the process's default code page.
//
// A converter has state, so threads can't share one. A CodePage has none: it describes a code page,
// lives as long as the process, and lends each thread a converter of its own. Changing the default
// exchanges one pointer, and a call that is under way finishes with the code page it began with.
#pragma once

#include <unicode/ucnv.h>

#include <array>
#include <atomic>
#include <memory>
#include <string>

#include "backend/hostlayer/character.h"

namespace hostlayer {

struct ConverterCloser {
  void operator()(UConverter* converter) const { ucnv_close(converter); }
};
using OwnedConverter = std::unique_ptr<UConverter, ConverterCloser>;

// Opens a converter that writes "?" for what it can't map. Null when ICU doesn't know the name.
OwnedConverter openIcuConverter(const char* name);
// ICU's own name for its code page, the same for all aliases.
const char* icuNameOf(const UConverter* converter);

// Tells whether such a converter has written a "?" on this thread since the watch began. ICU's own
// status can't: later warnings overwrite it.
class SubstitutionWatch {
 public:
  SubstitutionWatch();
  bool sawOne() const { return sawOne_; }

 private:
  bool& sawOne_;
};

// The character at `text`, which has `room` bytes, at least one. Reads nothing behind a NUL.
Character decodeWith(UConverter* converter, const char* text, int room);

class CodePage {
 public:
  // In the table of first bytes: one that needs more, and one that begins no character.
  static constexpr char32_t kLeadByte = 0xFFFFFFFE;
  static constexpr char32_t kBadByte = 0xFFFFFFFF;

  explicit CodePage(OwnedConverter converter);

  const char* icuName() const { return icuNameOf(model_.get()); }
  // The name to report, which takes long to find.
  const std::string& name() const { return name_; }
  bool isUtf8() const { return isUtf8_; }
  // Never one that `codePageChanges` has, nor another page.
  int number() const { return number_; }
  // Whether the bytes from the blank to the tilde are ASCII's characters.
  bool hasPrintableAscii() const { return hasPrintableAscii_; }
  // The character that this byte is by itself, or one of the two marks.
  char32_t firstByte(char byte) const { return firstBytes_[valueOf(byte)]; }

  OwnedConverter newConverter() const;
  // The calling thread's, until it asks for that of another code page.
  UConverter* threadConverter() const;
  // One that callers may do with as they like; the library itself doesn't use it.
  UConverter* publicConverter() const { return public_.get(); }

 private:
  const OwnedConverter model_;  // only ever copied
  const OwnedConverter public_;
  const std::string name_;
  const bool isUtf8_;
  const int number_;
  bool hasPrintableAscii_ = true;
  std::array<char32_t, 256> firstBytes_;
};

inline std::atomic<bool> utf8Mode = false;
inline std::atomic<const CodePage*> currentCodePage = nullptr;
// How often `currentCodePage` has been set.
inline std::atomic<int> codePageChanges = 0;

// What a ThreadEncoding has put in place of the three for its thread, or null.
const CodePage*& threadCodePage();
inline std::atomic<int> threadCodePageCount = 0;  // of all threads

inline const CodePage* presentThreadCodePage() {
  const bool isRare = threadCodePageCount.load(std::memory_order_relaxed) > 0;
  return __builtin_expect(isRare, false) ? threadCodePage() : nullptr;
}

inline bool isUtf8Mode() {
  if (const CodePage* const own = presentThreadCodePage()) return own->isUtf8();
  return utf8Mode.load(std::memory_order_relaxed);
}

void setDefaultCodePage(OwnedConverter converter);
const CodePage& makeFirstCodePage();
// Lives as long as the process. Null when the name is unknown. Quick for the name that this thread
// has asked for last.
const CodePage* findCodePage(const std::string& name);

inline const CodePage& defaultCodePage() {
  if (const CodePage* const own = presentThreadCodePage()) return *own;
  const CodePage* const page = currentCodePage.load(std::memory_order_acquire);
  return page ? *page : makeFirstCodePage();
}

// The converter that a caller's handle stands for.
inline UConverter* converterOf(void* handle) {
  return handle ? static_cast<UConverter*>(handle) : defaultCodePage().threadConverter();
}

// The further converters that each thread keeps. Each is opened at its first use, by a name that
// must be the same every time; null when that doesn't open.
enum class ThreadConverter { kUtf8, kUtf16BigEndian, kSystem, kUser, kCount };
UConverter* threadConverter(ThreadConverter which, const char* name);

}  // namespace hostlayer
