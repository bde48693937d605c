// The formatter objects: each tries its locale's text, and falls back on a fixed format.
#include "valformat/formatters.h"

#include "backend/valformat/calendar.h"
#include "backend/valformat/formats.h"
#include "backend/valformat/locale_texts.h"
#include "hostlayer/contract.h"

using namespace valformat;

namespace {

// Connects the formatter objects to the texts of a locale: numbers and currency go through
// LocaleNumbers in both directions, dates and times through LocaleDates for writing. If a date or
// time cannot be written that way, writeValue does it in the fixed DATE or TIME format; numbers
// have no such second way. A width below one writes nothing and still counts as success. Reading
// that fails returns IOCV_NO_CONVERTER.
int putNumber(LocaleNumbers& numbers, const OBS& value, char* text, int width, int decimals) {
  if (width > 0) numbers.put(value.NUMBER, decimals, {text, width});
  return IOCV_OK;
}

// Sets the value in either case, to the system-missing value if the text is no number. A negative
// length counts as empty text; converted to size_t unchecked it would become huge.
int getNumber(const LocaleNumbers& numbers, OBS& value, const char* text, int length) {
  const std::optional<double> number = numbers.get({text, size_t(std::max(length, 0))});
  value.NUMBER = number.value_or(kSystemMissing);
  return number ? IOCV_OK : IOCV_NO_CONVERTER;
}

}  // namespace

ObsFormatter::~ObsFormatter() = default;
// For formatters that cannot read; the value stays as it was.
int ObsFormatter::Get(OBS&, const char*, int) { return IOCV_NO_CONVERTER; }

// The vector owns its formatters, so one object must not stand in two places. Places never filled
// are null, which delete ignores.
ObsFormatterVector::~ObsFormatterVector() {
  for (ObsFormatter* formatter : formatters_) delete formatter;
}

// Returns the place itself, to be assigned to. Asking for type 5 in an empty vector creates six
// places, all null but for what is then stored. Growing can move them, so a reference from an
// earlier call must not be kept.
ObsFormatter*& ObsFormatterVector::operator[](int type) {
  REQUIRE(0 <= type);
  if (size_t(type) >= formatters_.size()) formatters_.resize(size_t(type) + 1);
  return formatters_[type];
}

// Does not grow: a type beyond the end gives a reference to a shared null, static because the
// reference outlives the call.
ObsFormatter* const& ObsFormatterVector::operator[](int type) const {
  REQUIRE(0 <= type);
  static ObsFormatter* const none = nullptr;
  return size_t(type) < formatters_.size() ? formatters_[type] : none;
}

WinLocaleNumberFormatter::WinLocaleNumberFormatter(unsigned long lcid)
    : WinLocaleFormatter(lcid), numbers_(std::make_unique<LocaleNumbers>(lcid, false)) {}
WinLocaleNumberFormatter::~WinLocaleNumberFormatter() = default;

void WinLocaleNumberFormatter::SetFormatInfo(const NUMBERFMTA* format) {
  if (!format) return numbers_->setRecord(nullptr);
  // LocaleNumbers takes a currency record for both kinds. A number record lacks only the order for
  // positive amounts and the symbol, which are filled in at the end.
  const CURRENCYFMTA record{format->NumDigits,
                            format->LeadingZero,
                            format->Grouping,
                            format->lpDecimalSep,
                            format->lpThousandSep,
                            format->NegativeOrder,
                            0,
                            ""};
  numbers_->setRecord(&record);
}

int WinLocaleNumberFormatter::Get(OBS& value, const char* text, int length) {
  return getNumber(*numbers_, value, text, length);
}

int WinLocaleNumberFormatter::Put(const OBS& value, char* text, int width, int decimals) {
  return putNumber(*numbers_, value, text, width, decimals);
}

WinLocaleCurrencyFormatter::WinLocaleCurrencyFormatter(unsigned long lcid)
    : WinLocaleFormatter(lcid), numbers_(std::make_unique<LocaleNumbers>(lcid, true)) {}
WinLocaleCurrencyFormatter::~WinLocaleCurrencyFormatter() = default;

void WinLocaleCurrencyFormatter::SetFormatInfo(const CURRENCYFMTA* format) {
  numbers_->setRecord(format);
}
const CURRENCYFMTA* WinLocaleCurrencyFormatter::GetFormatInfo() const { return numbers_->record(); }

int WinLocaleCurrencyFormatter::Get(OBS& value, const char* text, int length) {
  return getNumber(*numbers_, value, text, length);
}

int WinLocaleCurrencyFormatter::Put(const OBS& value, char* text, int width, int decimals) {
  return putNumber(*numbers_, value, text, width, decimals);
}

WinLocaleDateFormatter::WinLocaleDateFormatter(unsigned long lcid)
    : WinLocaleFormatter(lcid), dates_(std::make_unique<LocaleDates>(lcid, false)) {}
WinLocaleDateFormatter::~WinLocaleDateFormatter() = default;

int WinLocaleDateFormatter::Put(const OBS& value, char* text, int width, int) {
  // A NaN fails both comparisons, and thus goes to the fixed format like a date out of range.
  const bool hasDate = value.NUMBER >= kFirstDate && value.NUMBER < kWritableDatesEnd;
  if (width < 1 || (hasDate && dates_->put(value.NUMBER, {text, width}))) return IOCV_OK;
  return writeValue(&value, FMT_DATE, width, 0, text);
}

WinLocaleTimeFormatter::WinLocaleTimeFormatter(unsigned long lcid)
    : WinLocaleFormatter(lcid), dates_(std::make_unique<LocaleDates>(lcid, true)) {}
WinLocaleTimeFormatter::~WinLocaleTimeFormatter() = default;

// The remainder keeps the sign of the value: -3600 becomes 169200, which is 23:00 on day 1, and
// 90000 becomes 176400, 01:00 on day 2.
int WinLocaleTimeFormatter::Put(const OBS& value, char* text, int width, int decimals) {
  // On day 1 or 2, so that a negative time counts back from midnight.
  const double moment = std::fmod(value.NUMBER, kSecondsPerDay) + 2 * kSecondsPerDay;
  // Tests the value and not the moment, because a finite missing value would look like an ordinary
  // time once reduced to a day.
  if (width < 1 || (!isMissing(value.NUMBER) && dates_->put(moment, {text, width}))) return IOCV_OK;
  return writeValue(&value, FMT_TIME, width, decimals, text);
}
