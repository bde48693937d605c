// Formatters as objects, and four that write as a locale does. The rules are ICU's, so no locale
// need be installed. Texts are in the generic encoding, with blanks for no-break spaces. An object
// serves one thread at a time.
#pragma once

#include <memory>
#include <vector>

#include "hostlayer/values.h"

// How to write a number in place of the locale's way.
struct NUMBERFMTA {
  unsigned NumDigits;    // set by each `Put`
  unsigned LeadingZero;  // "0.5" or ".5"
  unsigned Grouping;     // 3: "1,234,567"; 32: "12,34,567"; 0: none
  const char* lpDecimalSep;
  const char* lpThousandSep;
  unsigned NegativeOrder;  // 0 to 4: "(1)", "-1", "- 1", "1-", "1 -"
};

struct CURRENCYFMTA {
  unsigned NumDigits;
  unsigned LeadingZero;
  unsigned Grouping;
  const char* lpDecimalSep;
  const char* lpThousandSep;
  // 0 to 15: "($1)", "-$1", "$-1", "$1-", "(1$)", "-1$", "1-$", "1$-", "-1 $", "-$ 1", "1 $-",
  // "$ 1-", "$ -1", "1- $", "($ 1)", "(1 $)"
  unsigned NegativeOrder;
  unsigned PositiveOrder;  // 0 to 3: "$1", "1$", "$ 1", "1 $"
  const char* lpCurrencySymbol;
};

namespace valformat {
class LocaleNumbers;
class LocaleDates;
}  // namespace valformat

#pragma GCC visibility push(default)

// Both calls return an IocvError (routines.h).
class ObsFormatter {
 public:
  virtual ~ObsFormatter();
  // Reads `length` bytes. Here, and for a text that can't be read, IOCV_NO_CONVERTER.
  virtual int Get(OBS& value, const char* text, int length);
  // Writes exactly `width` bytes, aligned right. In UTF-8 a "€" takes three of them.
  virtual int Put(const OBS& value, char* text, int width, int decimals) = 0;
};

// One formatter for each type code, which is not negative. It deletes those that it holds.
class ObsFormatterVector {
 public:
  ObsFormatterVector() = default;
  ObsFormatterVector(const ObsFormatterVector&) = delete;
  ObsFormatterVector& operator=(const ObsFormatterVector&) = delete;
  virtual ~ObsFormatterVector();

  // A slot is null until it is set. The reference lasts until a higher code is asked for.
  virtual ObsFormatter*& operator[](int type);
  virtual ObsFormatter* const& operator[](int type) const;

 private:
  std::vector<ObsFormatter*> formatters_;
};

// A locale is named by its Windows identifier, such as 0x407 for German. 0, 0x400 and 0x800 mean
// the default locale (hostlayer/locales.h) at construction. When the locale is unknown, or its text
// doesn't fit the field or the encoding, the value is written as DATE or TIME, or as F with the
// locale's decimal character.
class WinLocaleFormatter : public ObsFormatter {
 public:
  explicit WinLocaleFormatter(unsigned long lcid) : lcid_(lcid) {}

 protected:
  const unsigned long lcid_;
};

// Writes as many of the decimals as fit, and reads back what it writes. A number in parentheses is
// negative; one with a separator behind the decimal character is refused.
class WinLocaleNumberFormatter : public WinLocaleFormatter {
 public:
  explicit WinLocaleNumberFormatter(unsigned long lcid);
  ~WinLocaleNumberFormatter() override;

  // Copies the record and its texts. Null goes back to the locale's way.
  void SetFormatInfo(const NUMBERFMTA* format);
  int Get(OBS& value, const char* text, int length) override;
  int Put(const OBS& value, char* text, int width, int decimals) override;

 private:
  const std::unique_ptr<valformat::LocaleNumbers> numbers_;
};

// The same with the currency's symbol.
class WinLocaleCurrencyFormatter : public WinLocaleFormatter {
 public:
  explicit WinLocaleCurrencyFormatter(unsigned long lcid);
  ~WinLocaleCurrencyFormatter() override;

  void SetFormatInfo(const CURRENCYFMTA* format);
  // The copy, until the next is set; or null.
  const CURRENCYFMTA* GetFormatInfo() const;
  int Get(OBS& value, const char* text, int length) override;
  int Put(const OBS& value, char* text, int width, int decimals) override;

 private:
  const std::unique_ptr<valformat::LocaleNumbers> numbers_;
};

// The full date if it fits, else the short one with a four-digit year.
class WinLocaleDateFormatter : public WinLocaleFormatter {
 public:
  explicit WinLocaleDateFormatter(unsigned long lcid);
  ~WinLocaleDateFormatter() override;

  int Put(const OBS& value, char* text, int width, int decimals) override;

 private:
  const std::unique_ptr<valformat::LocaleDates> dates_;
};

// The time of day with seconds if it fits, else without, else in 24 hours without a marker.
class WinLocaleTimeFormatter : public WinLocaleFormatter {
 public:
  explicit WinLocaleTimeFormatter(unsigned long lcid);
  ~WinLocaleTimeFormatter() override;

  int Put(const OBS& value, char* text, int width, int decimals) override;

 private:
  const std::unique_ptr<valformat::LocaleDates> dates_;
};

#pragma GCC visibility pop
