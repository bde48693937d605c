// A number is first rounded into plain digits, which ICU or the caller's record then only dresses.
#include "backend/valformat/locale_texts.h"

#include <unicode/smpdtfmt.h>
#include <unicode/uchar.h>
#include <unicode/uloc.h>

#include <charconv>
#include <span>

#include "backend/valformat/digits.h"
#include "backend/valformat/number_output.h"
#include "hostlayer/conversions.h"
#include "hostlayer/converters.h"
#include "hostlayer/locales.h"
#include "platform/text.h"

namespace valformat {
namespace {

constexpr unsigned long kDefaultLocales[] = {0, 0x400, 0x800};
constexpr double kTooLarge = 1e40;
constexpr int kMostDecimals = 99;
constexpr double kStartOf1970 = DayNumber(1, 1, 1970) * kSecondsPerDay;
constexpr int kMillisecondsPerSecond = 1000;

// "n" stands for the number and "$" for the symbol.
constexpr std::string_view kPositiveNumbers[] = {"n"};
constexpr std::string_view kNegativeNumbers[] = {"(n)", "-n", "- n", "n-", "n -"};
constexpr std::string_view kPositiveAmounts[] = {"$n", "n$", "$ n", "n $"};
constexpr std::string_view kNegativeAmounts[] = {"($n)", "-$n",  "$-n",   "$n-",  "(n$)", "-n$",
                                                 "n-$",  "n$-",  "-n $",  "-$ n", "n $-", "$ n-",
                                                 "$ -n", "n- $", "($ n)", "(n $)"};
using Orders = std::span<const std::string_view>;
constexpr Orders kOrders[2][2] = {{kPositiveNumbers, kNegativeNumbers},
                                  {kPositiveAmounts, kNegativeAmounts}};

std::optional<icu::Locale> localeOf(unsigned long lcid) {
  char name[ULOC_FULLNAME_CAPACITY + kConverterNameCapacity] = "";
  UErrorCode status = U_ZERO_ERROR;
  if (std::ranges::count(kDefaultLocales, lcid) > 0)
    DORVMBDefaultLocaleName_8(name, sizeof name);
  else if (lcid == uint32_t(lcid))
    uloc_getLocaleForLCID(uint32_t(lcid), name, sizeof name, &status);
  if (U_FAILURE(status) || !*name) return std::nullopt;
  name[std::strcspn(name, ".")] = '\0';  // a code page may follow
  return icu::Locale(name);
}

// Empty when the generic encoding lacks a character.
std::string genericText(const icu::UnicodeString& text) {
  std::u16string wide(text.getBuffer(), text.length());
  std::ranges::replace_if(
      wide, [](char16_t unit) { return unit == u'\u00A0' || unit == u'\u202F'; }, u' ');
  std::string generic;
  return DORVMBU16ToGeneric(generic, wide) == 0 ? generic : "";
}

// What `get` compares: digits are ASCII's, and there are no marks of the writing's direction.
std::string comparable(std::string_view generic) {
  std::u16string wide;
  if (DORVMBGenericToU16(wide, std::string(generic)) != 0) return std::string(generic);
  icu::UnicodeString plain;
  const icu::UnicodeString text(wide.data(), int32_t(wide.size()));
  for (int32_t at = 0; at < text.length(); at = text.moveIndex32(at, 1)) {
    const UChar32 each = text.char32At(at);
    const int32_t digit = u_charDigitValue(each);
    if (u_charType(each) != U_FORMAT_CHAR) plain.append(digit < 0 ? each : '0' + digit);
  }
  return genericText(plain);
}

bool putIfFits(const std::string& text, Field field) {
  if (text.empty() || text.size() > size_t(field.width)) return false;
  field.alignRight(text);
  return true;
}

// As "-1234.50", without a sign when it rounds to zero.
std::string plainDigits(double value, int decimals) {
  char text[2 * kMostDecimals];
  Digits digits = Digits::rounded(std::abs(value), decimals);
  const bool isNegative = value < 0 && !digits.isZero();
  Backwards out(std::end(text));
  out.putFraction(digits, decimals, '.');
  out.putAll(digits);
  if (isNegative) out.put('-');
  return {out.start(), std::end(text)};
}

// The digits of `grouping` are the sizes of the groups from the point on. The last one repeats,
// unless it is 0.
std::string grouped(std::string digits, unsigned grouping, const std::string& separator) {
  const std::string sizes = std::to_string(grouping);
  size_t ungrouped = digits.size();
  for (size_t group = 0;; ++group) {
    const size_t size = sizes[std::min(group, sizes.size() - 1)] - '0';
    if (size == 0 || ungrouped <= size) return digits;
    digits.insert(ungrouped -= size, separator);
  }
}

// An exponent must have its sign, and only zeros may give 0.
std::optional<double> strictNumber(std::string_view text) {
  const std::string_view magnitude = text.substr(text.starts_with('-'));
  const size_t letter = magnitude.find_first_not_of("0123456789.");
  if (letter != text.npos && magnitude.find_first_of("+-") != letter + 1) return std::nullopt;
  double value = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  if (error != std::errc() || end != text.end()) return std::nullopt;
  if (value == 0 && letter != text.npos) return std::nullopt;
  return value + 0.0;  // never -0
}

icu::DateFormat* withFullYear(icu::DateFormat* format) {
  if (auto* const simple = dynamic_cast<icu::SimpleDateFormat*>(format)) {
    icu::UnicodeString pattern;
    simple->applyPattern(
        simple->toPattern(pattern).findAndReplace(u"yy", u"y").findAndReplace(u"yy", u"y"));
  }
  return format;
}

}  // namespace

LocaleNumbers::LocaleNumbers(unsigned long lcid, bool isCurrency) : isCurrency_(isCurrency) {
  const std::optional<icu::Locale> locale = localeOf(lcid);
  if (!locale) return;
  UErrorCode status = U_ZERO_ERROR;
  format_.reset(isCurrency ? icu::NumberFormat::createCurrencyInstance(*locale, status)
                           : icu::NumberFormat::createInstance(*locale, status));
  using Names = icu::DecimalFormatSymbols;
  const Names names(*locale, status);
  const auto symbol = [&](Names::ENumberFormatSymbol which) {
    return genericText(names.getSymbol(which));
  };
  ofLocale_ = {
      symbol(isCurrency ? Names::kMonetarySeparatorSymbol : Names::kDecimalSeparatorSymbol),
      symbol(isCurrency ? Names::kMonetaryGroupingSeparatorSymbol
                        : Names::kGroupingSeparatorSymbol),
      isCurrency ? symbol(Names::kCurrencySymbol) : "", symbol(Names::kMinusSignSymbol)};
}

void LocaleNumbers::setRecord(const CURRENCYFMTA* record) {
  if (!record) return record_.reset();
  const auto copyOf = [](const char* text) { return std::string(platform::viewOf(text)); };
  ofRecord_ = {copyOf(record->lpDecimalSep), copyOf(record->lpThousandSep),
               copyOf(record->lpCurrencySymbol), ""};
  record_ = *record;
  record_->lpDecimalSep = ofRecord_.decimal.c_str();
  record_->lpThousandSep = ofRecord_.thousands.c_str();
  record_->lpCurrencySymbol = ofRecord_.currency.c_str();
}

void LocaleNumbers::put(double value, int decimals, Field field) {
  decimals = std::clamp(decimals, 0, kMostDecimals);
  for (int kept = decimals; kept >= 0 && format_ && std::abs(value) < kTooLarge; --kept) {
    const std::string plain = plainDigits(value, kept);
    if (record_) record_->NumDigits = kept;
    if (putIfFits(record_ ? byRecord(plain) : byLocale(plain, kept), field)) return;
  }
  const std::string& point = symbols().decimal;
  writePlainWith(point.size() == 1 ? point[0] : '.', value, decimals, field);
}

std::string LocaleNumbers::byLocale(const std::string& plain, int decimals) {
  format_->setMaximumFractionDigits(decimals);
  format_->setMinimumFractionDigits(decimals);
  icu::UnicodeString text;
  UErrorCode status = U_ZERO_ERROR;
  format_->format(icu::StringPiece(plain), text, nullptr, status);
  return U_SUCCESS(status) ? genericText(text) : "";
}

std::string LocaleNumbers::byRecord(std::string_view plain) const {
  const bool isNegative = plain.starts_with('-');
  const Orders orders = kOrders[isCurrency_][isNegative];
  const unsigned order = isNegative ? record_->NegativeOrder : record_->PositiveOrder;
  if (order >= orders.size()) return "";

  plain.remove_prefix(isNegative);
  const size_t point = plain.find('.');
  std::string number =
      grouped(std::string(plain.substr(0, point)), record_->Grouping, ofRecord_.thousands);
  if (point != plain.npos) {
    if (number == "0" && !record_->LeadingZero) number.clear();
    number.append(ofRecord_.decimal).append(plain.substr(point + 1));
  }
  std::string text;
  for (const char part : orders[order])
    text += part == 'n' ? number : part == '$' ? ofRecord_.currency : std::string(1, part);
  return text;
}

std::optional<double> LocaleNumbers::get(std::string_view written) const {
  std::string text = comparable(written);
  const auto replace = [&text](const std::string& symbol, std::string_view replacement) {
    const std::string old = comparable(symbol);
    for (size_t at = 0; !old.empty() && (at = text.find(old, at)) != text.npos;
         at += replacement.size())
      text.replace(at, old.size(), replacement);
  };
  replace(symbols().currency, "");  // first, since it may hold a separator, as "kr." does
  replace(" ", "");
  replace(symbols().minus, "-");
  // Separators behind the decimal character stay, and so make no number: "1.234,50" in English.
  constexpr char kSeparator = '\x1F';
  replace(symbols().thousands, {&kSeparator, 1});
  replace(symbols().decimal, ".");
  const auto point = std::ranges::find(text, '.');
  text.erase(std::remove(text.begin(), point, kSeparator), point);
  if (text.starts_with('(') && text.ends_with(')')) {
    text.pop_back();
    text[0] = '-';
  }
  return strictNumber(text);
}

LocaleDates::LocaleDates(unsigned long lcid, bool isTime) {
  using icu::DateFormat;
  const std::optional<icu::Locale> locale = localeOf(lcid);
  if (!locale) return;
  const auto add = [this](DateFormat* form) {
    if (form) forms_.emplace_back(form)->setTimeZone(*icu::TimeZone::getGMT());
  };
  UErrorCode status = U_ZERO_ERROR;
  if (isTime) {
    add(DateFormat::createTimeInstance(DateFormat::kMedium, *locale));
    add(DateFormat::createTimeInstance(DateFormat::kShort, *locale));
    add(DateFormat::createInstanceForSkeleton(u"Hm", *locale, status));
  } else {
    add(DateFormat::createDateInstance(DateFormat::kFull, *locale));
    add(withFullYear(DateFormat::createDateInstance(DateFormat::kShort, *locale)));
  }
}

bool LocaleDates::put(double dateValue, Field field) const {
  const UDate moment = (std::floor(dateValue) - kStartOf1970) * kMillisecondsPerSecond;
  return std::ranges::any_of(forms_, [&](const auto& form) {
    icu::UnicodeString text;
    return putIfFits(genericText(form->format(moment, text)), field);
  });
}

}  // namespace valformat
