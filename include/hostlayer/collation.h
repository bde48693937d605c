// The order in which users expect to see texts, by the rules of a locale. All comparisons give -1,
// 0 or 1. Suffixes, lengths and `status` are as in strings.h, but where each text has a length of
// its own it may hold NULs.
#pragma once

#include <memory>
#include <string>
#include <utility>

struct UCollator;
struct UConverter;

#pragma GCC visibility push(default)
extern "C" {

// In the default locale (locales.h), with every difference counting. Any thread may call.
int DORVMBstrcoll_8(const char* left, const char* right);
int DORVMBstrcoll_C(const char* left, const char* right);
int DORVMBstrcoll_W(const char16_t* left, const char16_t* right);
int DORVMBstrcoll_A(const char* left, const char* right);
int DORVMBstrncoll_8(const char* left, const char* right, int length);
int DORVMBstrncoll_C(const char* left, const char* right, int length);
int DORVMBstrncoll_W(const char16_t* left, const char16_t* right, int length);
int DORVMBstrncoll_A(const char* left, const char* right, int length);
int DORVMBStringNColl_8(const char* left, int leftLength, const char* right, int rightLength,
                        int* status);
int DORVMBStringNColl_C(const char* left, int leftLength, const char* right, int rightLength,
                        int* status);
int DORVMBStringNColl_W(const char16_t* left, int leftLength, const char16_t* right,
                        int rightLength, int* status);
int DORVMBStringNColl_A(const char* left, int leftLength, const char* right, int rightLength,
                        int* status);

// The same without regard to case.
int DORVMBStringNiColl_8(const char* left, int leftLength, const char* right, int rightLength,
                         int* status);
int DORVMBStringNiColl_C(const char* left, int leftLength, const char* right, int rightLength,
                         int* status);
int DORVMBStringNiColl_W(const char16_t* left, int leftLength, const char16_t* right,
                         int rightLength, int* status);
int DORVMBStringNiColl_A(const char* left, int leftLength, const char* right, int rightLength,
                         int* status);

}  // extern "C"

// Compares generic texts by the default locale, code page and mode as they were at `Init`. Outside
// the UTF-8 mode trailing blanks don't count. Serves one thread at a time.
class DORVMBCollator {
 public:
  DORVMBCollator();
  // The copy of a bound collator is bound to the present defaults.
  DORVMBCollator(const DORVMBCollator& other);
  DORVMBCollator& operator=(const DORVMBCollator& other);
  ~DORVMBCollator();

  // Binds to the present defaults; cheap when they haven't changed. Must come before `Compare`.
  void Init();

  int Compare(const char* left, int leftLength, const char* right, int rightLength) const;
  int Compare(const std::string& left, const std::string& right) const;

 private:
  struct [[gnu::visibility("hidden")]] Binding;
  std::unique_ptr<Binding> binding_;
};

// A locale and a code page of one's own, apart from the defaults. Its "generic" text is UTF-8 if it
// has the Unicode flag, else in its code page. Serves one thread at a time.
class icuTracker {
 public:
  // The Unicode flag, and a text such as "sv.windows-1252". Without a "." it opens nothing.
  explicit icuTracker(const std::pair<bool, std::string>& unicodeAndCodePage);
  icuTracker(const icuTracker&) = delete;
  icuTracker& operator=(const icuTracker&) = delete;
  ~icuTracker();

  // These two stay the tracker's, and may be null.
  UConverter* getUConverter() const { return converter_; }
  UCollator* getUCollator() const { return collator_; }
  const std::string& getCodePage() const { return codePage_; }
  bool getUnicode() const { return isUnicode_; }

  bool canCompare() const;
  // Without a collator these give 0 and kConversionInvalid.
  int Compare(const char* left, int leftLength, const char* right, int rightLength,
              int* status) const;
  int CompareUTF8(const char* left, int leftLength, const char* right, int rightLength,
                  int* status) const;

  // The length of the first character of generic text; 0 or less when it is invalid.
  int mblen(const char* text, int length) const;

  std::string localeToU8String(const std::string& text) const;
  std::string u8ToLocaleString(const std::string& text) const;
  std::string genericToU8String(const std::string& text) const;
  std::string u8ToGenericString(const std::string& text) const;
  // The result ends at the first NUL.
  std::string u16ToGeneric(const char16_t* text, int bytes, bool isReversed) const;

 private:
  std::string codePage_;
  bool isUnicode_;
  UConverter* converter_ = nullptr;
  UCollator* collator_ = nullptr;
};

#pragma GCC visibility pop
