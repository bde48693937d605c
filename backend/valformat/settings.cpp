// The routines that read and change the settings.
#include "backend/valformat/settings.h"

#include <langinfo.h>
#include <unicode/unum.h>

#include <clocale>
#include <string_view>
#include <utility>

#include "hostlayer/locales.h"
#include "valformat/currencies.h"
#include "valformat/extension.h"
#include "valformat/routines.h"

using valformat::settings;

// Chooses the process-wide decimal mark and changes the settings that conversions read. The
// routines below share the one object that settings() builds on its first call, and building it
// runs decimalOfLocale. A locale that the program has set decides first; in the "C" locale, ICU is
// asked about the user's language and country instead.
char valformat::decimalOfLocale() {
  if (std::string_view(std::setlocale(LC_NUMERIC, nullptr)) != "C")
    return *nl_langinfo(RADIXCHAR) == '.' ? '.' : ',';

  std::string language, country;
  DorvGetISOLocale(language, country);
  UErrorCode status = U_ZERO_ERROR;
  // "@numbers=latn" asks for the mark that goes with the digits 0 to 9, even where a country has
  // digits of its own.
  const icu::LocalUNumberFormatPointer format(
      unum_open(UNUM_DECIMAL, nullptr, 0, (language + "_" + country + "@numbers=latn").c_str(),
                nullptr, &status));
  // Stays "." if ICU fails, because unum_getSymbol does nothing once status holds an error.
  char16_t symbol[8] = u".";
  unum_getSymbol(format.getAlias(), UNUM_DECIMAL_SEPARATOR_SYMBOL, symbol, std::size(symbol),
                 &status);
  return symbol[0] == u'.' ? '.' : ',';
}

// The first use builds the settings, locale lookup included.
void IOCVINIT() { settings(); }
void IOCVSETDECCHARDOT() { settings().decimal = '.'; }
void IOCVSETDECCHARCOMMA() { settings().decimal = ','; }
void SETIOCVLOCALE() {
  // Also replaces a mark chosen earlier with IOCVSETDECCHARDOT or IOCVSETDECCHARCOMMA.
  settings().decimal = settings().localeDecimal = valformat::decimalOfLocale();
}
int64_t IOCVGETDECCHAR() { return settings().decimal; }
void IOCVSETLEADZEROON() { settings().leadingZero = true; }
void IOCVSETLEADZEROOFF() { settings().leadingZero = false; }
void IOCVSETSMALL(const double* small) { settings().small = *small; }

int IOCVSET(const int32_t* code, const int32_t* block) {
  constexpr int kUnknownCode = 1, kUnknownCurrency = 2;
  switch (*code) {
    case IOCV_SET_MISSING_CHARACTER:
      settings().missingCharacter = *reinterpret_cast<const char*>(block);
      return 0;
    case IOCV_SET_CURRENCY:
      // Callers count currencies from 1, IocvSetCCFormat from 0. The format's text starts four
      // bytes into the block, after the number.
      if (block[0] < 1 || block[0] > currencyFormat::getMaxCustomCurrencies())
        return kUnknownCurrency;
      return IocvSetCCFormat(block[0] - 1, reinterpret_cast<const char*>(block + 1));
    case IOCV_SET_BASE_YEAR: settings().baseYear = block[1]; return 0;
    default: return kUnknownCode;
  }
}

IocvExtension* SetIocvExtension(IocvExtension* extension) {
  // Returns the previous extension, so that a caller can put it back.
  return std::exchange(settings().extension, extension);
}
