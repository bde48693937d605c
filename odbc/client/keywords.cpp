// The tables of keywords, and reading them.
#include "odbc/client/keywords.h"

#include <algorithm>

#include "odbc/base/numbers.h"
#include "odbc/client/logon_dialog.h"
#include "odbc/client/wire_values.h"

namespace odbc::client {
namespace {

template <typename Field>
struct Keyword {
  std::u16string_view longName, shortName;
  Field field;
};
using TextKeyword = Keyword<OptionalText LogonKeywords::*>;

constexpr TextKeyword kServerKeywords[] = {
    {u"Host", u"HST", &LogonKeywords::host},
    {u"Port", u"PRT", &LogonKeywords::port},
    {u"ServerDataSource", u"SDSN", &LogonKeywords::serverDataSource},
    {u"ApplicationName", u"APPNAME", &LogonKeywords::applicationName},
    {u"IIOPObjectKey", u"IIOPOK", &LogonKeywords::iiopObjectKey},
    {u"IIOPOperationTarget", u"IIOPOT", &LogonKeywords::iiopOperationTarget},
    {u"HLogonID", u"HUID", &LogonKeywords::hostLogonId},
    {u"HPassword", u"HPWD", &LogonKeywords::hostPassword},
    {u"NewPassword", u"NPWD", &LogonKeywords::newPassword},
};
constexpr TextKeyword kDatabaseKeywords[] = {
    {u"DatabaseName", u"DB", &LogonKeywords::databaseName},
    {u"DBLogonID", u"DBUID", &LogonKeywords::dbLogonId},
    {u"DBPassword", u"DBPWD", &LogonKeywords::dbPassword},
};
// On when the value begins with "1".
constexpr Keyword<bool DriverSwitches::*> kSwitchKeywords[] = {
    {u"EnableDescribeParam", u"EDP", &DriverSwitches::enableDescribeParam},
    {u"FixCharTrim", u"FCT", &DriverSwitches::fixCharTrim},
    {u"FetchNextOnly", u"FNO", &DriverSwitches::fetchNextOnly},
    {u"BlockFetchForUpdate", u"BFFU", &DriverSwitches::blockFetchForUpdate},
    {u"WABadParamDescribe54", u"WABPD54", &DriverSwitches::badParamDescribe54},
    {u"MSAccessWorkaroundCreateParams", u"MAWCP", &DriverSwitches::accessCreateParams},
    {u"DisableStaticCursor", u"DSTC", &DriverSwitches::disableStaticCursor},
};
constexpr Keyword<int64_t DriverSwitches::*> kSignedKeywords[] = {
    {u"TransliterationWorkaroundServer", u"TWAS", &DriverSwitches::transliterationWorkaround},
    {u"LimitParameterBindSize", u"LPBS", &DriverSwitches::limitParameterBindSize},
    {u"LimitCursorColumnsize", u"LCCS", &DriverSwitches::limitCursorColumnSize},
};

struct ServerAttribute {
  uint32_t id;
  std::u16string_view keyword;  // empty for those that stand for none
  BREM_AttrType type = kBREM_TYPE_INTEGER;
};
constexpr ServerAttribute kServerAttributes[] = {
    {kBREM_ATTRIB_BREMDATASOURCE_CURRENTCATALOG, u"DB", kBREM_TYPE_STRING},
    {kBREM_ATTRIB_BREMDATASOURCE_WORKAROUNDS, u"WA"},
    {kBREM_ATTRIB_BREMDATASOURCE_WORKAROUNDS2, u"WA2"},
    {kBREM_ATTRIB_BREMDATASOURCE_FIXCHARTRIM, u"FCT"},
    {kBREM_ATTRIB_BREMDATASOURCE_CVKSTATICCURSORLONGCOLBUFFLEN, u"SSCLCBL"},
    {kBREM_ATTRIB_BREMDATASOURCE_FETCHNEXTONLY, u"FNO"},
    {kBREM_ATTRIB_BREMDATASOURCE_BLOCKFETCHFORUPDATE, u"BFFU"},
    {kBREM_ATTRIB_BREMDATASOURCE_GETOUTPUTPARAMS, u"GOP"},
    {kBREM_ATTRIB_BREMDATASOURCE_ENABLEDESCRIBEPARAM, u"EDP"},
    {kBREM_ATTRIB_BREMDATASOURCE_TRANSLITERATIONWORKAROUNDSERVER, u"TWAS"},
    {kBREM_ATTRIB_BREMDATASOURCE_LIMITPARAMETERBINDSIZE, u"LPBS"},
    {kBREM_ATTRIB_BREMDATASOURCE_WABADPARAMDESCRIBE54, u"WABPD54"},
    {kBREM_ATTRIB_BREMDATASOURCE_LIMITCURSORCOLUMNSIZE, u"LCCS"},
    {kBREM_ATTRIB_BREMDATASOURCE_MSACCESSWORKAROUNDCREATEPARAMS, u"MAWCP"},
    {kBREM_ATTRIB_BREMDATASOURCE_PADBLANKSUPTOCOLUMNSIZEINBYTES, u"PBCSB"},
    {kBREM_ATTRIB_BREMDATASOURCE_DISABLESTATICCURSOR, u"DSTC"},
    {kBREM_ATTRIB_BREMDATASOURCE_CUSTOMPROPERTIES, u"", kBREM_TYPE_STRING},
    {kBREM_ATTRIB_BREMDATASOURCE_QUERYTIMEOUT, u""},
    {kBREM_ATTRIB_BREMDATASOURCE_LOGONMETHOD, u"", kBREM_TYPE_STRING},
};

void take(ServerDataSource& source, const ServerAttribute& known, const BREM_Attr* attribute) {
  const int32_t number = BREM_Attr_GetInteger(attribute);
  const std::u16string text = known.type == kBREM_TYPE_STRING
                                  ? utf8ToUtf16(BREM_Attr_GetString(attribute))
                                  : kvFormatNumberW(number);
  switch (known.id) {
    case kBREM_ATTRIB_BREMDATASOURCE_CUSTOMPROPERTIES: source.customProperties = text; break;
    case kBREM_ATTRIB_BREMDATASOURCE_QUERYTIMEOUT: source.queryTimeout = std::max(number, 0); break;
    case kBREM_ATTRIB_BREMDATASOURCE_LOGONMETHOD:
      if (kvStrEqualNoCase(text, u"DBMSLogon(UID,PWD)")) source.logonKinds |= kTakesLogonId;
      if (kvStrEqualNoCase(text, u"DBMSLogon(DBUID,DBPWD)")) source.logonKinds |= kTakesDbLogonId;
      break;
    default:
      if (!text.empty()) source.keywords.add(known.keyword, text);
  }
}

using Property = std::pair<std::u16string_view, std::u16string_view>;

std::vector<Property> propertiesOf(std::u16string_view list) {
  std::vector<Property> properties;
  while (!list.empty()) {
    const std::u16string_view item = list.substr(0, list.find(u';'));
    const std::u16string_view name = item.substr(0, item.find(u'='));
    if (!name.empty())
      properties.emplace_back(name, item.substr(std::min(name.size() + 1, item.size())));
    list.remove_prefix(std::min(item.size() + 1, list.size()));
  }
  return properties;
}

}  // namespace

std::optional<ServerDataSource> ServerDataSource::load(Session& session) {
  uint32_t ids[std::size(kServerAttributes)];
  std::ranges::transform(kServerAttributes, ids, &ServerAttribute::id);
  const auto attributes = session.serverAttributes(ids);
  if (!attributes) return std::nullopt;

  ServerDataSource source;
  for (const BREM_Attr* attribute : *attributes) {
    const auto* known = std::ranges::find(kServerAttributes, attribute->id, &ServerAttribute::id);
    if (known == std::end(kServerAttributes))
      basePostWarning(SqlState::k01000, kUnrequestedAttribute).addParam(attribute->id);
    else if (known->type != attribute->type)
      basePostWarning(SqlState::k01000, kAttributeOfWrongType).addParam(attribute->id);
    else
      take(source, *known, attribute);
  }
  return source;
}

OptionalText KeywordReader::find(std::u16string_view longName, std::u16string_view shortName) {
  FoundAttribute found;
  failed_ =
      failed_ || !connection_.lookupAttribute(dictionary_, shortName, longName, nullptr, found);
  return found.found() ? OptionalText(std::move(found.value)) : std::nullopt;
}

int64_t KeywordReader::number(std::u16string_view longName, std::u16string_view shortName,
                              int64_t fallback, bool isSigned) {
  const OptionalText text = find(longName, shortName);
  if (!text) return fallback;
  KvErrorList unheard;
  const KvErrorScope scope(unheard);
  return isSigned ? int64_t{kvParseInt32W(*text).value_or(fallback)}
                  : kvParseUInt32W(*text).value_or(fallback);
}

void KeywordReader::readServer(LogonKeywords& keywords) {
  for (const auto& [longName, shortName, field] : kServerKeywords)
    keywords.*field = find(longName, shortName);
  keywords.connectTimeout = number(u"SessionConnectTimeout", u"SCTO", 0, false);
}

void KeywordReader::readDatabase(LogonKeywords& keywords) {
  for (const auto& [longName, shortName, field] : kDatabaseKeywords)
    keywords.*field = find(longName, shortName);
}

void KeywordReader::readSwitches(DriverSwitches& switches) {
  constexpr int64_t kKilobyte = 1024;
  switches = {};
  for (const auto& [longName, shortName, field] : kSwitchKeywords) {
    if (const OptionalText value = find(longName, shortName))
      switches.*field = value->starts_with(u'1');
  }
  for (const auto& [longName, shortName, field] : kSignedKeywords)
    switches.*field = number(longName, shortName, 0, true);
  switches.getOutputParams = number(u"GetOutputParams", u"GOP", switches.getOutputParams, false);
  switches.staticCursorLongColBytes =
      kKilobyte * number(u"CvkStaticCursorLongColBuffLen", u"SSCLCBL",
                         switches.staticCursorLongColBytes / kKilobyte, false);
  // "1" asks for it where the system's narrow text is Japanese; here that is always UTF-8.
  switches.padBlanksInBytes = find(u"PadBlanksUpToColumnSizeInBytes", u"PBCSB") == u"2";
}

// The server's list says which properties there are. Each takes its value from a keyword of its own
// ("CP_NAME" or "NAME"), else from the client's CustomProperties, else from the server: "a=1;b=2"
// with "CustomProperties={b=5;c=6}" gives "a=1;b=5".
std::u16string KeywordReader::mergeCustomProperties(std::u16string_view ofServer) {
  const std::u16string ofClient = find(u"CustomProperties", u"CUPS").value_or(u"");
  const std::vector<Property> given = propertiesOf(ofClient);
  std::u16string merged;
  for (const Property& property : propertiesOf(ofServer)) {
    const std::u16string name(property.first);
    const auto same = std::ranges::find_if(
        given, [&](const Property& own) { return kvStrEqualNoCase(own.first, name); });
    const std::u16string value(same == given.end() ? property.second : same->second);
    merged +=
        (merged.empty() ? u"" : u";") + name + u'=' + find(u"CP_" + name, name).value_or(value);
  }
  return merged;
}

}  // namespace odbc::client
