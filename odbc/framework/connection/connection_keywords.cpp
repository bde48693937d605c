// Where the value of a connection keyword comes from, and the keywords that the framework reads.
#include <variant>

#include "odbc/base/numbers.h"
#include "odbc/base/profile.h"
#include "odbc/base/utilities.h"
#include "odbc/framework/connection/connect_attempts.h"
#include "platform/file.h"

namespace odbc {
namespace {

constexpr std::u16string_view kDataSourcesFile = u"ODBC.INI";
constexpr uint64_t kDefaultMaxRowsetSize = 10000;
constexpr uint64_t kSmallestLongColumnBytes = 80;

using Settings = ConnectionSettings;
// The ways in which a value turns a switch on.
struct UnlessZero {
  bool Settings::*field;
};  // it doesn't begin with "0"
struct BeginsWithOne {
  bool Settings::*field;
};
struct NonZero {
  bool Settings::*field;
};  // it is a number of 16 bits

struct Keyword {
  std::u16string_view longName;
  std::u16string_view shortName;
  const char16_t* defaultValue;
  std::variant<std::monostate, UnlessZero, BeginsWithOne, NonZero, uint16_t Settings::*,
               uint64_t Settings::*>
      target;
};

// The keywords that are just stored. Those without a target are only known.
constexpr Keyword kKeywords[] = {
    {u"DESCRIPTION", u"DESC", u"", {}},
    {u"FILEDSN", u"", u"", {}},
    {u"APPCODEPAGE", u"ACP", u"", {}},
    {u"IANAAPPCODEPAGE", u"IACP", u"", {}},
    {u"MODIFYSQL", u"MS", u"1", UnlessZero{&Settings::modifySql}},
    {u"WORKAROUNDS", u"WA", u"0", &Settings::workarounds},
    {u"WORKAROUNDS2", u"WA2", u"0", &Settings::workarounds2},
    {u"WORKAROUNDS3", u"WA3", u"0", &Settings::workarounds3},
    {u"CATALOGOPTIONS", u"CO", u"0", &Settings::catalogOptions},
    {u"STATICTOKEYSET", u"STK", u"0", NonZero{&Settings::staticToKeyset}},
    {u"DRIVERCOMPATIBILITY", u"DCOMP", u"0", &Settings::driverCompatibility},
    {u"USELONGQUALIFIERS", u"ULQ", u"0", NonZero{&Settings::useLongQualifiers}},
    {u"USEPOSITIVESCALE", u"UPS", u"1", NonZero{&Settings::usePositiveScale}},
    {u"STATICCURSORLONGCOLBUFFLEN", u"SCLCBL", u"4096", &Settings::staticCursorLongColumnBytes},
    {u"REPORTCODEPAGECONVERSIONERRORS", u"RCCE", u"0", &Settings::reportCodePageConversionErrors},
    {u"COLUMNSIZEASCHARACTER", u"CSAC", u"0", UnlessZero{&Settings::columnSizeAsCharacter}},
    {u"ENABLEPACKETLOGGING", u"EPL", u"0", UnlessZero{&Settings::enablePacketLogging}},
    {u"REPORTBINARYPRECISION", u"RBP", u"1", BeginsWithOne{&Settings::reportBinaryPrecision}},
    {u"GETDATAACTUALLENGTH", u"GDAL", u"0", UnlessZero{&Settings::getDataActualLength}},
    {u"EnableFallbackMapping", u"EFM", u"0", UnlessZero{&Settings::fallbackMapping}},
};

constexpr std::pair<std::u16string_view, ThreadCapability> kThreadCapabilities[] = {
    {u"THREADSAFE", ThreadCapability::kThreadSafe},
    {u"THREADPERCONNECTION", ThreadCapability::kPerConnection},
    {u"THREADPERDRIVER", ThreadCapability::kPerDriver},
};

template <typename Field, typename Number>
bool assignParsed(Field& field, std::optional<Number> number) {
  if (number) field = static_cast<Field>(*number);
  return number.has_value();
}

// Stores a keyword's value in the way that its target asks for.
struct Store {
  bool operator()(std::monostate) const { return true; }
  bool operator()(UnlessZero rule) const { return turn(rule.field, !value.starts_with(u'0')); }
  bool operator()(BeginsWithOne rule) const { return turn(rule.field, value.starts_with(u'1')); }
  bool operator()(NonZero rule) const {
    return assignParsed(settings.*rule.field, kvParseUInt16W(value));
  }
  bool operator()(uint16_t Settings::*field) const {
    return assignParsed(settings.*field, kvParseUInt16W(value));
  }
  bool operator()(uint64_t Settings::*field) const {
    return assignParsed(settings.*field, kvParseUInt64W(value));
  }
  bool turn(bool Settings::*field, bool on) const {
    settings.*field = on;
    return true;
  }

  Settings& settings;
  std::u16string_view value;
};

std::u16string settingOf(std::u16string_view section, std::u16string_view key) {
  if (section.empty() || key.empty()) return {};
  return bosGetProfileStringW(section, key, u"", kDataSourcesFile);
}

template <typename Dictionary, typename View = typename Dictionary::View>
bool findIn(Dictionary& dictionary, View longName, View shortName, std::optional<View>& value) {
  if (!shortName.empty()) return dictionary.findEither(longName, shortName, value);
  value = dictionary.find(longName);
  return true;
}

// Large enough to mean "no limit", and small enough to be multiplied.
uint64_t scaled(uint64_t number, uint64_t factor) {
  return std::min<uint64_t>(number, UINT32_MAX) * factor;
}

}  // namespace

uint64_t numberOr(std::u16string_view text, uint64_t fallback) {
  KvErrorList unheard;
  const KvErrorScope scope(unheard);
  return kvParseUInt64W(text).value_or(fallback);
}

bool BaseConnection::lookupAttribute(KvValueParserW* dictionary, std::u16string_view shortName,
                                     std::u16string_view longName, const char16_t* defaultValue,
                                     FoundAttribute& found, bool descramble) {
  const auto answer = [&](std::u16string_view value, AttributeSource source) {
    found = {std::u16string(value), source};
    return true;
  };
  std::optional<std::u16string_view> value;
  if (dictionary && !findIn(*dictionary, longName, shortName, value)) return false;
  if (value) return answer(*value, AttributeSource::kConnectString);

  const auto isSet = [&](const std::u16string& key) { return kvStrEqualNoCase(key, longName); };
  if (const auto key = std::ranges::find_if(dataSourceKeys_, isSet);
      key != dataSourceKeys_.end() && (!dictionary || !dictionary->contains(u"DRIVER"))) {
    std::u16string setting = settingOf(dataSourceName, *key);
    if (descramble && setting.starts_with(u' '))
      kvCryptW(setting.erase(0, 1), CryptMode::kDecipher);
    if (!setting.empty()) return answer(setting, AttributeSource::kDataSource);
  }

  if (KvValueParserW* own = wideDriverHooks ? getDataSourceDictionary() : nullptr) {
    if (!findIn(*own, longName, shortName, value)) return false;
    if (value) return answer(*value, AttributeSource::kDriver);
  } else if (KvValueParser* narrow = wideDriverHooks ? nullptr : getDataSourceDictionaryNarrow()) {
    std::string narrowLong, narrowShort;
    std::optional<std::string_view> narrowValue;
    if (!wideToAppString(longName, narrowLong) || !wideToAppString(shortName, narrowShort) ||
        !findIn<KvValueParser, std::string_view>(*narrow, narrowLong, narrowShort, narrowValue)) {
      return false;
    }
    found.source = AttributeSource::kDriver;
    if (narrowValue) return appToWideString(*narrowValue, found.value);
  }
  return defaultValue ? answer(defaultValue, AttributeSource::kDefault)
                      : answer(u"", AttributeSource::kNone);
}

void BaseConnection::setDataSourceName(std::u16string_view name) {
  dataSourceName = settingOf(name, u"Driver").empty() ? u"Default" : name;
  dataSourceKeys_ = kvDataSourceKeys(dataSourceName);
}

bool BaseConnection::readCommonAttributes(std::u16string_view connectString,
                                          KvValueParserW* dictionary, bool readLogon) {
  FoundAttribute found;
  const auto lookUp = [&](std::u16string_view longName, std::u16string_view shortName,
                          const char16_t* defaultValue) {
    return lookupAttribute(dictionary, shortName, longName, defaultValue, found);
  };
  const auto readCredential = [&](std::u16string_view longName, std::u16string_view shortName,
                                  std::optional<std::u16string>& credential, bool& fromDataSource) {
    if (!lookUp(longName, shortName, nullptr)) return false;
    credential = found.found() ? std::optional(found.value) : std::nullopt;
    fromDataSource = found.source == AttributeSource::kDataSource;
    return true;
  };
  if (readLogon && (!readCredential(u"LOGONID", u"UID", userId, userIdFromDataSource) ||
                    !readCredential(u"PASSWORD", u"PWD", password, passwordFromDataSource))) {
    return false;
  }

  for (const Keyword& keyword : kKeywords) {
    if (!lookUp(keyword.longName, keyword.shortName, keyword.defaultValue)) return false;
    if (!std::visit(Store{settings, found.value}, keyword.target)) return false;
  }
  if (uses(Workaround::kNarrowForWide)) attributes.narrowForWide = true;
  settings.staticCursorLongColumnBytes =
      std::max(settings.staticCursorLongColumnBytes, kSmallestLongColumnBytes);

  uint64_t number = 0;
  const auto readNumber = [&](std::u16string_view longName, std::u16string_view shortName,
                              const char16_t* defaultValue, auto parse) {
    return lookUp(longName, shortName, defaultValue) && assignParsed(number, parse(found.value));
  };
  if (!readNumber(u"DEFAULTLONGDATABUFFLEN", u"DLDBL", u"1024", kvParseUInt64W)) return false;
  settings.defaultLongDataBytes = scaled(number, 1024);
  if (!lookUp(u"ENLISTRETRYTIMEOUT", u"ERT", u"30")) return false;
  settings.enlistRetryMilliseconds = scaled(numberOr(found.value, 30), 1000);
  if (!readNumber(u"MAXROWSETSIZE", u"MRS", u"0", kvParseUInt64W)) return false;
  statementLimits.rowsetSize = number ? number : kDefaultMaxRowsetSize;
  if (!readNumber(u"FILEHANDLES", u"FH", u"0", kvParseUInt16W)) return false;
  platform::reserveFileHandles(number);
  if (!readNumber(u"APPLICATIONUSINGTHREADS", u"AUT", u"1", kvParseUInt16W)) return false;
  applicationUsingThreads = number != 0;
  if (!lookUp(u"SETUNICODEWORKAROUNDS", u"SUW", wideResultTypes ? u"1" : u"0")) return false;
  settings.setUnicodeWorkarounds = found.value == u"1";
  if (!lookUp(u"THREADCAPABILITY", u"TCA", nullptr)) return false;
  for (const auto& [name, capability] : kThreadCapabilities) {
    if (kvStrEqualNoCase(found.value, name)) threadCapability = capability;
  }

  codePages_.setErrorMode(kvConversionErrors(settings.reportCodePageConversionErrors));
  codePages_.setFallbacks(settings.fallbackMapping);
  if (!std::exchange(knowsAppCodePage, false))
    encodings.appCodePage = kvGetAppCodePage(connectString);
  // The driver would take an unknown number for UTF-8, and change all that isn't ASCII.
  if (!kvIanaToIcuName(encodings.appCodePage))
    return postFailure(SqlState::kHY000, message::kNoSuchAppCodePage,
                       kvFormatNumberW(encodings.appCodePage));
  const KvCharSizes sizes = codePages_.charSizes(encodings.appCodePage);
  encodings.appMaxCharBytes = sizes.maximum;
  encodings.appCharUnit = sizes.minimum;
  return readTranslationKeywords(dictionary) && readDriverDescription(dictionary);
}

bool BaseConnection::readTranslationKeywords(KvValueParserW* dictionary) {
  FoundAttribute library, option;
  if (!lookupAttribute(dictionary, u"", u"TRANSLATIONDLL", nullptr, library)) return false;
  if (library.value.empty()) return true;
  return lookupAttribute(dictionary, u"", u"TRANSLATIONOPTION", u"0", option) &&
         assignParsed(translationOption_, kvParseUInt64W(option.value)) &&
         loadTranslationLibrary(library.value);
}

bool BaseConnection::readDriverDescription(KvValueParserW* dictionary) {
  FoundAttribute driver;
  if (!lookupAttribute(dictionary, u"DRVR", u"DRIVER", nullptr, driver)) return false;
  if (driver.source != AttributeSource::kConnectString) {
    driverDescription = settingOf(u"ODBC Data Sources", dataSourceName);
    if (driverDescription.empty()) driverDescription = driver.value;
  } else if (driver.value.size() > 2 && driver.value.starts_with(u'{')) {
    driverDescription = driver.value.substr(1, driver.value.size() - 2);
  } else {
    driverDescription.clear();
  }
  return true;
}

}  // namespace odbc
