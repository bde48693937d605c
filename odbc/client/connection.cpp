// What a connection that is made answers: information, supported functions, the attributes that
// live at the service, commit and rollback, and its part in distributed transactions.
#include "odbc/client/connection.h"

#include <algorithm>
#include <array>

#include "odbc/base/version.h"
#include "odbc/client/data_source_attributes.h"
#include "odbc/client/statement.h"
#include "odbc/client/xa_switch.h"
#include "platform/library.h"
#include "platform/paths.h"

namespace odbc::client {
namespace {

using enum InfoKind;

constexpr SQLINTEGER kAttrIgnored = 1041;
constexpr SQLINTEGER kAttrServerVersion = 1050;
constexpr size_t kLongestCatalogName = 512;
constexpr uint32_t kAssumedCatalogNameLength = 128;

constexpr uint32_t kScrollAttributes1 = SQL_CA1_NEXT | SQL_CA1_ABSOLUTE | SQL_CA1_RELATIVE |
                                        SQL_CA1_POSITIONED_UPDATE | SQL_CA1_POSITIONED_DELETE |
                                        SQL_CA1_SELECT_FOR_UPDATE;
constexpr uint32_t kScrollAttributes2 = SQL_CA2_READ_ONLY_CONCURRENCY |
                                        SQL_CA2_OPT_VALUES_CONCURRENCY | SQL_CA2_MAX_ROWS_SELECT |
                                        SQL_CA2_CRC_EXACT | SQL_CA2_SIMULATE_NON_UNIQUE;
constexpr uint32_t kAllDirections = SQL_FD_FETCH_NEXT | SQL_FD_FETCH_FIRST | SQL_FD_FETCH_LAST |
                                    SQL_FD_FETCH_PRIOR | SQL_FD_FETCH_ABSOLUTE |
                                    SQL_FD_FETCH_RELATIVE;
// The values are 7 + 8192 + 16384 + 32768 for the first mask and 1 + 8 + 128 + 4096 + 16384 for
// the second. A bit added or dropped above stops the build here until the sum is changed as well.
static_assert(kScrollAttributes1 == 57351 && kScrollAttributes2 == 20617);

// Rows with kAskDriver carry no value, because those answers depend on the switches or on the
// service; driverGetInfo has a case for each of them.
constexpr InfoRow kOwnInformation[] = {
    {SQL_DRIVER_VER, kText, 0, kWideDriverVersion},
    {SQL_STATIC_CURSOR_ATTRIBUTES1, kInteger, kScrollAttributes1},
    {SQL_STATIC_CURSOR_ATTRIBUTES2, kInteger, kScrollAttributes2},
    {SQL_KEYSET_CURSOR_ATTRIBUTES1, kAskDriver},
    {SQL_KEYSET_CURSOR_ATTRIBUTES2, kAskDriver},
    {SQL_FETCH_DIRECTION, kAskDriver},
    {SQL_SCROLL_OPTIONS, kAskDriver},
    {SQL_DESCRIBE_PARAMETER, kAskDriver},
    // At the minimum level, LibreOffice's query designer takes a typed AVG(x) for a count.
    {SQL_ODBC_SQL_CONFORMANCE, kSmallInt, SQL_OSC_CORE},
};

// isFunctionSupported denies these even without a connection. A number below 100 that is neither
// here nor in kCatalogFunctions counts as supported, SQLDescribeParam excepted.
constexpr SQLUSMALLINT kAbsentFunctions[] = {SQL_API_SQLGETCONNECTOPTION, SQL_API_SQLGETSTMTOPTION,
                                             SQL_API_SQLSETCONNECTOPTION, SQL_API_SQLSETSTMTOPTION,
                                             SQL_API_SQLBROWSECONNECT};
// In the order of the bits by which the service offers them.
constexpr SQLUSMALLINT kCatalogFunctions[] = {SQL_API_SQLCOLUMNPRIVILEGES, SQL_API_SQLCOLUMNS,
                                              SQL_API_SQLFOREIGNKEYS,      SQL_API_SQLPRIMARYKEYS,
                                              SQL_API_SQLPROCEDURECOLUMNS, SQL_API_SQLPROCEDURES,
                                              SQL_API_SQLSPECIALCOLUMNS,   SQL_API_SQLSTATISTICS,
                                              SQL_API_SQLTABLEPRIVILEGES,  SQL_API_SQLTABLES};

// The result is a span, so the array behind it must be static; it is filled once, at the first
// call, and keeps the order of kDataSourceAttributes.
std::span<const BrowseAttribute> browseKeywords() {
  static const auto keywords = [] {
    std::array<BrowseAttribute, std::size(kDataSourceAttributes)> all;
    std::ranges::transform(kDataSourceAttributes, all.begin(), &DataSourceAttribute::keyword);
    return all;
  }();
  return keywords;
}

// An object of this class stands for a client layer that is initialised: startDriver makes it only
// after CQInit has succeeded, and its destructor makes the matching CQTerm call. It must therefore
// outlive whatever still calls that layer.
class ClientDriver final : public Driver {
  std::unique_ptr<BaseConnection> createConnection(BaseEnv& environment) override {
    return std::make_unique<CorvantisConnection>(environment);
  }

 public:
  ~ClientDriver() override { CQTerm(); }
};

}  // namespace

CorvantisConnection::CorvantisConnection(BaseEnv& environment) : BaseConnection(environment) {
  wideDriverHooks = wideResultTypes = cancelWithoutConnectionLock = true;
  nativeParameters = outputParametersSupported = streamLongParameters = true;
  // PHP's odbc_execute speaks ODBC 2 and passes over warnings.
  refusesLossyParameters = true;
  forUpdateSupported = resultRowCountAvailable = countsSearchedRows = true;
  // No request waits for a network, so any limit on that is kept. pyodbc can't set a query time-out
  // without setting the first, and LibreOffice takes a connection for read-only that warns of the
  // second.
  connectionTimeoutSupported = loginTimeoutSupported = true;
  caseBlindObjectNames = driverColumnsComplete = typeTableLacksDecimal = true;
  xaEnlistment = enlistmentLocking = true;
  infoTables = {kOwnInformation, ServerInformation::informationTypes()};
  browseAttributes = browseKeywords();
}

// A statement needs the data source's attributes, so before they are loaded the answer is null
// with 08003 (connection not open) posted.
std::unique_ptr<BaseStatement> CorvantisConnection::createStatement() {
  if (server.isLoaded()) return std::make_unique<CorvantisStatement>(*this);
  basePostError(SqlState::k08003);
  return nullptr;
}

// ---- Texts ----

std::u16string CorvantisConnection::getDriverName() {
  // The name follows the file that is loaded, so a renamed library reports its new name.
  return platform::toUtf16(platform::fileNameOf(platform::ownLibraryPath()));
}

// Ids have three sources: the fixed display name, the texts that loadTypeInfo collected from the
// service, and the message catalogue for the rest.
std::u16string CorvantisConnection::getDriverResourceStrW(MessageId id) {
  if (id == kDisplayNameId) return std::u16string(kDisplayName);
  // With three texts loaded, kFirstTypeText + 2 gives the last one, and kFirstTypeText + 3 goes on
  // to the catalogue. The first test has to come before the subtraction, which would give no valid
  // index for a smaller id.
  if (id >= kFirstTypeText && id - kFirstTypeText < std::ssize(createParamTexts_))
    return createParamTexts_[id - kFirstTypeText];
  return std::u16string(kvTrimRight(kvLookupMessage(id)));
}

std::string CorvantisConnection::getDriverResourceStr(MessageId id) {
  return platform::toUtf8(getDriverResourceStrW(id));
}

// A translation library works on text in the application's code page.
bool CorvantisConnection::translateText(TranslationLibrary::Direction direction,
                                        std::string& text) {
  // Without a library the text stays as it is, and that counts as success.
  if (!hasTranslationLibrary()) return true;
  KvIcuCache converters;
  std::string narrow;
  // The text goes from UTF-8 to the application's code page, through the library, and back. Each
  // step runs only if the one before it succeeded, and `text` is written by the last alone, so a
  // failure in the first two leaves it unchanged.
  return converters.convertAll(kCodePageUtf8, text, encodings.appCodePage, narrow) &&
         (direction == TranslationLibrary::kToDriver
              ? translateDataSourceToDriver(SQL_CHAR, narrow)
              : translateDriverToDataSource(SQL_CHAR, narrow)) &&
         converters.convertAll(encodings.appCodePage, narrow, kCodePageUtf8, text);
}

bool CorvantisConnection::toDataSourceText(std::u16string_view text, std::string& sent) {
  // The conversion below appends, so a string that is used again must be emptied first.
  sent.clear();
  platform::appendUtf8(sent, text);
  return translateText(TranslationLibrary::kToDataSource, sent);
}

bool CorvantisConnection::toDriverText(std::string_view received, std::u16string& text) {
  std::string translated;
  if (hasTranslationLibrary()) {
    // `translated` is declared outside this block because `received` points into it until the
    // conversion at the end. After a failure `text` is left untouched.
    if (!translateText(TranslationLibrary::kToDriver, translated = received)) return false;
    received = translated;
  }
  text = utf8ToUtf16(received);
  return true;
}

// ---- Information ----

OptionalText CorvantisConnection::currentCatalogOfServer() {
  CCProvideItem item = CCProvideItem::ofText(kRSRVC_PID_CURRENT_CATALOG);
  // No value means that the request failed; a catalog without a name comes back as an empty text
  // instead.
  if (!session().provide(ContextType::Logon, Direction::Get, {&item, 1})) return std::nullopt;
  return utf8ToUtf16(item.bytes);
}

// The cases of the switch can be answered without a connection. What comes after it reads the
// service's own answer and then adjusts a few types.
bool CorvantisConnection::driverGetInfo(SQLUSMALLINT type, InfoValue& value) {
  const auto mask = [&](uint32_t bits) {
    value = {kInteger, bits};
    return true;
  };
  // False before a connection is made, so the keyset masks are then 0.
  const bool keysets = server.isLoaded() && server.keysetCursors();
  switch (type) {
    case SQL_FETCH_DIRECTION:
      return mask(switches.fetchNextOnly ? SQL_FD_FETCH_NEXT : kAllDirections);
    case SQL_SCROLL_OPTIONS:
      // The result is 17 without keyset cursors (1 for forward-only and 16 for static) and 19 with
      // them.
      return mask(SQL_SO_FORWARD_ONLY | SQL_SO_STATIC | (keysets ? SQL_SO_KEYSET_DRIVEN : 0));
    case SQL_KEYSET_CURSOR_ATTRIBUTES1: return mask(keysets ? kScrollAttributes1 : 0);
    case SQL_KEYSET_CURSOR_ATTRIBUTES2: return mask(keysets ? kScrollAttributes2 : 0);
    case SQL_DESCRIBE_PARAMETER: {
      bool supported = true;
      // Asking the same function that serves SQLGetFunctions keeps the two answers from
      // contradicting each other. Its return value is always true and tells nothing; the answer is
      // in `supported`.
      isFunctionSupported(SQL_API_SQLDESCRIBEPARAM, supported);
      value = {kText, 0, supported ? u"Y" : u"N"};
      return true;
    }
  }

  if (!server.isLoaded()) return postFailure(SqlState::k08003);
  value = server.answer(type);
  // In ODBC a 0 here means no limit or an unknown one. With the switch on it becomes 128, while a
  // length that the service does state, such as 64, is kept.
  if (type == SQL_MAX_CATALOG_NAME_LEN && value.number == 0 && switches.enableDescribeParam)
    value.number = kAssumedCatalogNameLength;
  // The mask can only take bits away: 15 from the service becomes 11, which drops SQL_GD_BLOCK,
  // and a bit that the service lacks is not added.
  if (type == SQL_GETDATA_EXTENSIONS)
    value.number &= SQL_GD_ANY_COLUMN | SQL_GD_ANY_ORDER | SQL_GD_BOUND;
  // ODBC 2 defines just these two bits for this type.
  if (type == SQL_ALTER_TABLE && odbc2()) value.number &= SQL_AT_ADD_COLUMN | SQL_AT_DROP_COLUMN;
  // The catalog can change during a connection, so its name is asked for anew each time. If that
  // fails, the text is empty and the call returns false.
  if (type != SQL_DATABASE_NAME) return true;
  const OptionalText catalog = currentCatalogOfServer();
  value.text = catalog.value_or(u"");
  return catalog.has_value();
}

bool CorvantisConnection::isFunctionSupported(SQLUSMALLINT function, bool& supported) {
  // What follows is about functions of ODBC 2. The driver manager asks for 1,500 numbers.
  constexpr SQLUSMALLINT kOdbc2Functions = 100;
  if (function >= kOdbc2Functions) return supported = true;
  // The place in the list is the number of the bit. SQLColumns is at 1, so a mask of 2 gives 2 >>
  // 1 & 1 = 1, supported, and a mask of 1 gives 0. Before the service's attributes are loaded,
  // catalog functions reach the last branch and count as supported.
  const auto* catalogFunction = std::ranges::find(kCatalogFunctions, function);
  if (function == SQL_API_SQLDESCRIBEPARAM)
    supported = switches.enableDescribeParam || (server.isLoaded() && server.describesParameters());
  else if (catalogFunction != std::end(kCatalogFunctions) && server.isLoaded())
    supported = server.number(kRSRVC_PID_RSN_ODBC3) >> (catalogFunction - kCatalogFunctions) & 1;
  else
    supported = !std::ranges::count(kAbsentFunctions, function);
  return true;
}

// ---- Attributes and transactions ----

bool CorvantisConnection::getConnectAttrValue(SQLINTEGER attribute, BaseOutString& output) {
  // The buffer is written only when the service has given a number; otherwise it keeps its content
  // and the call fails.
  const auto give = [&](ConnectionOption id) {
    const auto number = session().integer(id);
    if (number) storeValue<SQLUINTEGER>(output.buffer, *number);
    return number.has_value();
  };
  switch (attribute) {
    case SQL_ATTR_PACKET_SIZE: return postFailure(SqlState::kHYC00);
    case kAttrServerVersion: return give(kCVP_PID_SERVERVERSION);
    case SQL_ATTR_CONNECTION_DEAD: return give(kCVP_PID_CONNECTIONDEAD);
    case SQL_ATTR_CURRENT_CATALOG: {
      if (!server.catalogsSupported()) return postFailure(SqlState::kHYC00);
      const OptionalText catalog = currentCatalogOfServer();
      if (catalog) output.setTextBytes(*catalog);
      return catalog.has_value();
    }
    default: return BaseConnection::getConnectAttrValue(attribute, output);
  }
}

// The framework keeps autocommit and the isolation, once the service has accepted them.
bool CorvantisConnection::setConnectAttrValue(SQLINTEGER attribute, SQLPOINTER value,
                                              SQLINTEGER length) {
  const auto send = [&](CCProvideItem item) {
    return session().set(ContextType::Logon, std::move(item));
  };
  // Only autocommit and the isolation use this number. For the catalog the pointer is the address
  // of a text.
  const auto number = static_cast<int32_t>(attributeNumber(value));
  switch (attribute) {
    case kAttrIgnored: return true;
    case SQL_ATTR_PACKET_SIZE: return postFailure(SqlState::kHYC00);
    case SQL_ATTR_CURRENT_CATALOG: {
      const std::u16string_view name =
          platform::cutText(BaseInStringW(value, SQL_NTS), kLongestCatalogName);
      // This returns without telling the framework, which therefore keeps no copy;
      // currentCatalogOfServer reads the name back from the service.
      return send(CCProvideItem::ofText(kRSRVC_PID_CURRENT_CATALOG, platform::toUtf8(name)));
    }
    case SQL_ATTR_AUTOCOMMIT:
      // Every value but SQL_AUTOCOMMIT_OFF turns autocommit on. When the service refuses, the
      // early return leaves the framework's old value in place, so the two still agree.
      if (!send(CCProvideItem::ofInteger(kRSRVC_PID_AUTOCOMMIT, number != SQL_AUTOCOMMIT_OFF)))
        return false;
      break;
    case SQL_ATTR_TXN_ISOLATION:
      if (!send(CCProvideItem::ofInteger(kRSRVC_PID_TXN_ISOLATION, number))) return false;
      break;
  }
  return BaseConnection::setConnectAttrValue(attribute, value, length);
}

// Any completion other than SQL_COMMIT rolls back. The request names the logon and no cursor, so
// it concerns the whole connection.
bool CorvantisConnection::driverEndTran(SQLSMALLINT completion) {
  return session().requestOnLogon(
      [&] { return (completion == SQL_COMMIT ? CQCommit : CQRollback)(session().logonNo); });
}

bool CorvantisConnection::getXaOpenInfo(std::string& openString, std::string& library) {
  // The string holds the user and password beside the keywords, and the library named with it is
  // this driver itself.
  openString = XaOpenInfo{keywords_, userId, password}.toString();
  library = platform::ownLibraryPath();
  return true;
}

// Hands the XA switch the address of the shared pointer, not a copy of it, so it is good only
// while this connection exists. afterXaOpen must follow to take it back.
bool CorvantisConnection::beforeXaOpen() {
  setXaConnection(&session_);
  return true;
}

bool CorvantisConnection::afterXaOpen(const std::string&) {
  setXaConnection(nullptr);
  return true;
}

}  // namespace odbc::client

// Null tells the framework that the client layer could not start. No ClientDriver exists then, so
// CQTerm is not called for an initialisation that failed.
std::unique_ptr<odbc::Driver> odbc::startDriver(const DriverPaths& paths) {
  if (!succeeded(middleware::CQInit({paths.messageLibrary, paths.folder, paths.settingsFile})))
    return nullptr;
  return std::make_unique<client::ClientDriver>();
}
