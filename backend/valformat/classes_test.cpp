// The C++ face: currencies, ISO texts, the settings' blob and the locale formatters.
#include <cmath>
#include <random>
#include <utility>

#include "backend/valformat/testing/conversions.h"
#include "hostlayer/converters.h"
#include "hostlayer/locales.h"

namespace valformat {
namespace {

using namespace std::string_literals;
constexpr unsigned long kAmerican = 0x409, kGerman = 0x407, kJapanese = 0x411;

TEST_F(Conversions, ADefinitionIsParsedEscapedSavedAndRestored) {
  currencyFormat table;
  const std::string escaped = "',-.'\".'.,.";
  EXPECT_EQ(table.Set(1, escaped), 1);
  EXPECT_EQ(table.Get(1), ",-.\"..,.");
  EXPECT_EQ(table.GetEscaped(1), escaped);
  EXPECT_EQ(table.GetCCX(1).suffix, ".,");

  const int64_t two = 2, six = 6, length = 5, size = 300;
  EXPECT_EQ(SAVECUSTOMCURRENCY(&two), IOCV_TRUE);
  EXPECT_EQ(SETCUSTOMCURRENCY(&two, "-,$,,ignored", &length), 1);
  EXPECT_EQ(SETCUSTOMCURRENCY(&two, "-,$,,", &length), 0);
  int64_t lengths[4];
  EXPECT_EQ(GETCUSTOMCURRENCYLENGTHS(&two, lengths, lengths + 1, lengths + 2, lengths + 3),
            IOCV_TRUE);
  EXPECT_EQ(std::vector(lengths, lengths + 4), (std::vector<int64_t>{1, 0, 1, 0}));
  EXPECT_EQ(RESTORECUSTOMCURRENCY(&six), IOCV_FALSE);
  EXPECT_EQ(RESTORECUSTOMCURRENCY(&two), IOCV_TRUE);
  char buffer[size];
  int64_t copied = 0;
  EXPECT_EQ(GETCUSTOMCURRENCYESCAPED(&two, buffer, &copied), IOCV_TRUE);
  EXPECT_EQ(std::string(buffer, copied), escaped);

  IocvSetCCFormat(1, std::string(size, 'x').c_str());
  GETCUSTOMCURRENCY(&two, buffer, &copied, &size);
  EXPECT_EQ(copied, 256);
  EXPECT_EQ(GETCUSTOMCURRENCY(&six, buffer, &copied, &size), IOCV_FALSE);
  EXPECT_EQ(SETCUSTOMCURRENCY(&six, "-,$,,", &length), 0);
  EXPECT_EQ(IocvSetCCFormat(5, "-,$,,"), 0);

  const int32_t code = IOCV_SET_CURRENCY;
  int32_t block[4] = {3};
  std::memcpy(block + 1, "-,#,,", 6);
  EXPECT_EQ(IOCVSET(&code, block), 1);
  OBS cell{-1.5};
  EXPECT_EQ(ToString(&cell, DORV_Format(FMT_CCC, 8, 2)), "-#1.50");
  EXPECT_EQ(FromString("1234.5", DORV_Format(FMT_CCC, 6, 2), &cell), 0);
  EXPECT_EQ(cell.NUMBER, 1234.5);
}

TEST_F(Conversions, ATextEndsAtItsTerminatorAndABinaryFieldDoesNot) {
  const auto read = [](const char* text, DORV_Format format) {
    OBS cells[2];
    std::memset(cells, '?', sizeof cells);
    const long error = FromString(text, format, cells);
    return std::pair(std::string(cells->STRING, 2 * sizeof(OBS)), Number{cells->NUMBER, error});
  };
  EXPECT_EQ(read("1500\0.25", {FMT_F, 8, 2}).second, Number{15});
  EXPECT_EQ(read("\0\5", {FMT_PIB, 2, 0}).second, Number{5 * 256});
  EXPECT_EQ(read("ab\0cdefghijkl", {FMT_A, 12, 0}).first, "ab              ");
  EXPECT_EQ(read("4142\0x", {FMT_AHEX, 24, 0}).first, "AB              ");

  const DORV_Format days(FMT_DTIME, 10, 0);
  for (const auto& [value, text, shown] : {std::tuple(3723.0, "0 01:02:03", 3723.0),
                                           {-3723.0, "-0 01:02", -3720.0},
                                           {93780.0, "1 02:03:00", 93780.0}}) {
    const OBS cell{value};
    EXPECT_EQ(ToString(&cell, days), text);
    EXPECT_EQ(read(text, days).second, Number{shown});
  }
}

TEST_F(Conversions, IsoTextsHaveADotWhateverTheDecimalCharacter) {
  IOCVSETDECCHARCOMMA();
  const auto textOf = [](auto function, auto... arguments) {
    Text text{"before"};
    text.error = function(text.value, arguments...);
    return text;
  };
  EXPECT_EQ(textOf(ToISODateTime, 86400, 2, true, true), Text{"1582-10-15T00:00:00"});
  EXPECT_EQ(textOf(ToISODateTime, 86400.25, 3, true, false), Text{"1582-10-15 00:00:00.250"});
  EXPECT_EQ(textOf(ToISODateTime, kSystemMissing, 1, false, true), Text{""});
  EXPECT_EQ(textOf(ToISODateTime, 5, 0, false, true), (Text{"", 1140}));
  EXPECT_EQ(textOf(ToISOTime, 3723.5, 1, false), Text{"01:02:03.5"});
  EXPECT_EQ(textOf(ToISOTime, std::nextafter(86400, 0), 0, false), Text{"23:59:59"});
  EXPECT_EQ(textOf(ToISOTime, 86400, 0, false), (Text{"", 1146}));
  EXPECT_EQ(textOf(ToISODuration, -90061, 2, true), Text{"-P1DT1H1M1S"});
  EXPECT_EQ(textOf(ToISODuration, 45.5, 2, true), Text{"PT0H0M45.50S"});
  EXPECT_EQ(textOf(ToISODuration, 59.999, 1, true), Text{"PT0H1M0.0S"});
  EXPECT_EQ(textOf(ToISODuration, 86399.99, 1, true), Text{"P1DT0H0M0.0S"});
}

TEST(BackendSettings, ABlobCarriesEverySettingAndAShortOneItsWholeItems) {
  BackendSettings sent;
  EXPECT_TRUE(
      sent.getSettings().starts_with("\1\0\5\0\0\0\0\0\0\0\0\0\0\0\2\0\0\0en\x0C\0\0\0windows"s));
  sent.setProcedureName("MEANS", "Mittelwerte");
  sent.setDatasetFileName("a.sav");
  sent.setCustomCurrencies({"-,$,,", "-,\xA3,,"});
  sent.setSeparator('\xA0');
  sent.setTimet(1L << 40);
  sent.setMaxCells(7);
  const std::string blob = sent.getSettings();

  BackendSettings received;
  received.setSettings(blob);
  EXPECT_EQ(received.getSettings(), blob);
  EXPECT_EQ(received.getSeparator(), ' ');
  received.setSettings(blob.substr(0, blob.find("\xA3")));
  EXPECT_EQ(received.getCustomCurrencies().size(), 3u);
  EXPECT_EQ(received.getMaxCells(), 2'000'000);

  DORVMBConverterSet_A("1252");
  EXPECT_NE(sent.getSettingsWithU8CCs().find("\6\0\0\0-,£,,"s), blob.npos);
  DORVMBConverterSet_A("UTF-8");

  std::mt19937 random(3);
  for (int round = 0; round < 5000; ++round) {
    std::string damaged = blob.substr(0, blob.size() - random() % 20);
    damaged[random() % damaged.size()] = char(random());
    BackendSettings any;
    any.setSettings(damaged);
    ASSERT_LT(any.getSettings().size(), 2 * blob.size());
  }
}

TEST(BackendSettings, OlderVersionsOfTheOtherByteOrderAreRead) {
  const std::string none = "\0\0\0\0"s;
  const auto blobOf = [&](char version, const std::string& newer) {
    return "\0\1\0\0\0"s + version + "\0\0\0\1P"s + none + none + none + none +
           "\2\0\0\0\0\x07\xD0,;"s + newer + "\0\0\0\1\0\0\0\2cc#\1"s;
  };
  const std::string ofThree = "\x3F\xE0\0\0\0\0\0\0\0"s;
  const std::string ofFour = ofThree + none + none + "\0\0\0\1S\0\0\0\0\0\0\1\0"s;
  for (const auto& [version, newer] : {std::pair(2, ""s), {3, ofThree}, {4, ofFour}}) {
    BackendSettings settings;
    settings.setTimet(5);
    settings.setSettings(blobOf(char(version), newer));
    EXPECT_EQ(settings.getProcedureName(), "P");
    EXPECT_TRUE(settings.getDigitGrouping());
    EXPECT_EQ(settings.getEpochBeginYear(), 2000);
    EXPECT_EQ(settings.getSmall(), version >= 3 ? 0.5 : 0.0001);
    EXPECT_EQ(settings.getTimeT(), version >= 4 ? 256 : 5);
    EXPECT_EQ(settings.getCustomCurrencies(), std::vector{"cc"s});
    EXPECT_EQ(settings.getSystemMissingChar(), '#');
  }
}

std::string put(ObsFormatter&& formatter, double value, int width, int decimals = 0) {
  std::string text(width, '?');
  formatter.Put({value}, text.data(), width, decimals);
  return text;
}

Number get(ObsFormatter&& formatter, std::string_view text) {
  OBS cell;
  const int error = formatter.Get(cell, text.data(), int(text.size()));
  return {cell.NUMBER, error};
}

TEST_F(Conversions, LocalesWriteTheirLongestFormThatFits) {
  using Numbers = WinLocaleNumberFormatter;
  using Money = WinLocaleCurrencyFormatter;
  using Dates = WinLocaleDateFormatter;
  using Times = WinLocaleTimeFormatter;
  const double day = date(2001, 7, 4);
  const std::pair<std::string, std::string> cases[] = {
      {put(Numbers(kAmerican), -1234.567, 10, 2), " -1,234.57"},
      {put(Numbers(kGerman), 1234.567, 7, 2), "1.234,6"},
      {put(Numbers(kGerman), 1234.567, 4, 2), "1235"},
      {put(Numbers(kGerman), 1e41, 6), "1E+041"},
      {put(Numbers(kGerman), 12345678, 9, 1), " 12345678"},
      {put(Money(kGerman), 1234567.89, 12, 2), "  1234567,89"},
      {put(Money(kAmerican), 41 * 0.075, 5, 2), "$3.08"},
      {put(Numbers(0x12345), 1234, 5), " 1234"},
      {put(Money(kAmerican), -1234.5, 10, 2), "-$1,234.50"},
      {put(Money(kGerman), 1234.5, 12, 2), "1.234,50 €"},
      {put(Money(kJapanese), 1234, 8), "￥1,234"},
      {put(Dates(kAmerican), day, 23), "Wednesday, July 4, 2001"},
      {put(Dates(kAmerican), day, 9), " 7/4/2001"},
      {put(Dates(kGerman), day, 22), "Mittwoch, 4. Juli 2001"},
      {put(Dates(kGerman), 86400, 10), "15.10.1582"},
      {put(Dates(kGerman), date(1951, 7, 4), 9), "04-JUL-51"},
      {put(Dates(kJapanese), day, 24), "2001年7月4日水曜日"},
      {put(Dates(kJapanese), kSystemMissing, 10), "         ."},
      {put(Times(kAmerican), -3600, 11), "11:00:00 PM"},
      {put(Times(kAmerican), -3600, 8), "11:00 PM"},
      {put(Times(kAmerican), -3600, 5), "23:00"},
      {put(Times(kGerman), day + 3723.9, 8), "01:02:03"},
      {put(Times(kGerman), 3723, 4), "1:02"}};
  for (const auto& [written, expected] : cases) EXPECT_EQ(written, expected);

  EXPECT_EQ(get(Money(kGerman), " (1.234,50 €)"), Number{-1234.5});
  EXPECT_EQ(get(Numbers(kAmerican), "-1,5e-1"), Number{-1.5});
  for (const char* bad : {"", "12a", "1e5", "1-", "1.2.3", "1.234,50", "1e-999", "nan"})
    EXPECT_EQ(get(Numbers(kAmerican), bad).error, 1105) << bad;

  DORVMBLocaleSet_A("de_DE");
  EXPECT_EQ(put(Numbers(0x400), 0.5, 3, 1), "0,5");
  DORVMBLocaleSet_A("en_US");
  DORVMBConverterSet_A("1252");
  EXPECT_EQ(put(Money(kGerman), 1, 3), "1 \x80");
  EXPECT_EQ(put(Dates(kJapanese), day, 24), std::string(14, ' ') + "2001/07/04");
  DORVMBConverterSet_A("UTF-8");
}

TEST_F(Conversions, ALocaleReadsWhatItWritesInAnyWidth) {
  constexpr unsigned long kSwedish = 0x41D, kSwiss = 0x807, kFrench = 0x40C, kIndian = 0x439,
                          kEgyptian = 0xC01, kHebrew = 0x40D, kPersian = 0x429;
  for (const unsigned long lcid : {kAmerican, kGerman, kSwedish, kSwiss, kFrench, kIndian,
                                   kEgyptian, kHebrew, kPersian, kJapanese})
    for (const double value : {1234567.89, -1234567.89, -0.5})
      for (int width = 10; width < 40; ++width) {
        const std::string amount = put(WinLocaleCurrencyFormatter(lcid), value, width, 2);
        const std::string number = put(WinLocaleNumberFormatter(lcid), value, width, 2);
        EXPECT_NEAR(get(WinLocaleCurrencyFormatter(lcid), amount).value, value, 0.5) << amount;
        EXPECT_NEAR(get(WinLocaleNumberFormatter(lcid), number).value, value, 0.5) << number;
      }
}

TEST_F(Conversions, ARecordReplacesTheLocalesWayAndIsCopied) {
  ObsFormatterVector formatters;
  auto* const money = new WinLocaleCurrencyFormatter(kAmerican);
  formatters[FMT_DOLLAR] = money;
  EXPECT_EQ(std::as_const(formatters)[FMT_YMDHMS], nullptr);
  std::string symbol = "Rs.";
  const CURRENCYFMTA record{0, 0, 32, ",", "'", 15, 2, symbol.c_str()};
  money->SetFormatInfo(&record);
  symbol = "xxx";
  money->SetFormatInfo(money->GetFormatInfo());
  EXPECT_EQ(put(std::move(*money), -1234567.5, 18, 2), "(12'34'567,50 Rs.)");
  EXPECT_EQ(put(std::move(*money), 0.5, 7, 2), "Rs. ,50");
  EXPECT_EQ(get(std::move(*money), "(12'34'567,50 Rs.)"), Number{-1234567.5});
  money->SetFormatInfo(nullptr);
  EXPECT_EQ(put(std::move(*money), 0.5, 5, 2), "$0.50");

  WinLocaleNumberFormatter number(kAmerican);
  const NUMBERFMTA ownWay{0, 1, 3, ",", "'", 0};
  number.SetFormatInfo(&ownWay);
  EXPECT_EQ(put(std::move(number), -1234.5, 10, 2), "(1'234,50)");
  EXPECT_EQ(get(std::move(number), "(1'234,50)"), Number{-1234.5});
}

}  // namespace
}  // namespace valformat
