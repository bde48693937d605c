// Numbers, dates and times as a locale writes them, through ICU.
#pragma once

#include <unicode/datefmt.h>
#include <unicode/decimfmt.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "backend/valformat/field.h"
#include "valformat/formatters.h"

namespace valformat {

class LocaleNumbers {
 public:
  LocaleNumbers(unsigned long lcid, bool isCurrency);

  // A number's record has no symbol and no positive order. Null goes back to the locale's way.
  void setRecord(const CURRENCYFMTA* record);
  const CURRENCYFMTA* record() const { return record_ ? &*record_ : nullptr; }

  // What has no text that fits is written as F, with the locale's decimal character.
  void put(double value, int decimals, Field field);
  std::optional<double> get(std::string_view text) const;

 private:
  struct Symbols {
    std::string decimal = ".", thousands, currency, minus;
  };

  const Symbols& symbols() const { return record_ ? ofRecord_ : ofLocale_; }
  // Both take a text as "-1234.50", and give an empty one on failure.
  std::string byLocale(const std::string& plain, int decimals);
  std::string byRecord(std::string_view plain) const;

  const bool isCurrency_;
  std::unique_ptr<icu::NumberFormat> format_;  // null for an unknown locale
  Symbols ofLocale_, ofRecord_;
  std::optional<CURRENCYFMTA> record_;  // its texts are those of `ofRecord_`
};

class LocaleDates {
 public:
  LocaleDates(unsigned long lcid, bool isTime);

  // Returns false, and leaves the field alone, when no text fits.
  bool put(double dateValue, Field field) const;

 private:
  std::vector<std::unique_ptr<icu::DateFormat>> forms_;  // from the longest
};

}  // namespace valformat
