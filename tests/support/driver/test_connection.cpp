// The test driver's connection: its keywords, its information and its wording of escape clauses.
#include "tests/support/driver/test_connection.h"

#include <ranges>

#include "platform/text.h"

namespace testdriver {

using namespace odbc;
using platform::toUtf16;
using platform::toUtf8;

namespace {

// Plays a data source whose behaviour is set by connection keywords. `prepareConnect` switches the
// capabilities, `readKeywords` takes over the control object, the server and the information
// answers, and `openDriverConnection` then decides from the server's name whether the logon
// succeeds. The hooks that report themselves do so through `enter`, which can make them fail. Work
// on the tables goes through `withDatabase`, which holds the lock and turns exceptions into posted
// errors.
constexpr MessageId kDisplayName = 20101;
constexpr MessageId kTableTerm = 20106;
constexpr int kNativeCode = 4711;

// Pairs the field's name as a string with a pointer to the field, so the keywords With and Without
// take the names exactly as they are spelled in `DriverCapabilities`.
#define CAPABILITY(name) \
  { #name, &DriverCapabilities::name }
const std::map<std::string, bool DriverCapabilities::*> kCapabilities = {
    CAPABILITY(wideDriverHooks),           CAPABILITY(wideResultTypes),
    CAPABILITY(driverAnswersAllInfo),      CAPABILITY(asyncSupported),
    CAPABILITY(asyncPerConnection),        CAPABILITY(cancelWithoutConnectionLock),
    CAPABILITY(nativeParameters),          CAPABILITY(defaultParameterSupported),
    CAPABILITY(outputParametersSupported), CAPABILITY(returnValueSupported),
    CAPABILITY(returnValueInCall),         CAPABILITY(streamLongParameters),
    CAPABILITY(negativeScaleSupported),    CAPABILITY(resultRowCountAvailable),
    CAPABILITY(forUpdateSupported),        CAPABILITY(forUpdateManualCommitOnly),
    CAPABILITY(positionedUpdate),          CAPABILITY(positionedDelete),
    CAPABILITY(prepareEmulatedText),       CAPABILITY(updatableJoins),
    CAPABILITY(staticCursorEmulation),     CAPABILITY(xaEnlistment),
    CAPABILITY(enlistmentLocking),         CAPABILITY(enlistThroughWorker),
    CAPABILITY(loginTimeoutSupported),     CAPABILITY(driverEnlistsInDtc),
};

constexpr InfoRow kInfo[] = {
    {SQL_DBMS_NAME, InfoKind::kText, 0, u"Memory"},
    {SQL_IDENTIFIER_QUOTE_CHAR, InfoKind::kText, 0, u"\""},
    {SQL_NEED_LONG_DATA_LEN, InfoKind::kText, 0, u"N"},
    {SQL_MULT_RESULT_SETS, InfoKind::kText, 0, u"Y"},
    {SQL_KEYWORDS, InfoKind::kText, 0, u"SÉRIES"},
    {SQL_MAX_TABLE_NAME_LEN, InfoKind::kSmallInt, 128},
    {SQL_MAX_COLUMN_NAME_LEN, InfoKind::kSmallInt, 128},
    {SQL_TXN_ISOLATION_OPTION, InfoKind::kInteger, SQL_TXN_READ_COMMITTED | SQL_TXN_SERIALIZABLE},
    {SQL_DEFAULT_TXN_ISOLATION, InfoKind::kInteger, SQL_TXN_READ_COMMITTED},
    {SQL_SCROLL_OPTIONS, InfoKind::kInteger, SQL_SO_FORWARD_ONLY | SQL_SO_STATIC},
    {SQL_STATIC_CURSOR_ATTRIBUTES1, InfoKind::kInteger,
     SQL_CA1_NEXT | SQL_CA1_ABSOLUTE | SQL_CA1_RELATIVE},
};

constexpr FailoverKeyword kFailoverKeywords[] = {{u"Host", u"HST"}, {u"Port", u"PRT", true, u"7"}};
// The number after the names is the browse level: server and port are asked for first, the user at
// level 2, the same as `browsePasswordLevel`.
constexpr BrowseAttribute kBrowseAttributes[] = {
    {u"Host", u"HST", 1}, {u"Port", u"PRT", 1, true, u"7,8"}, {u"LogonID", u"UID", 2}};

// An empty list has no items, so a missing keyword leaves the loops over it without work. "a,b"
// gives two items; blanks are kept.
std::vector<std::string> itemsOf(const std::string& list) {
  std::vector<std::string> items;
  for (const auto item : std::views::split(list, ',')) items.emplace_back(item.begin(), item.end());
  return items;
}

// The result is always false, so that a hook can post and fail in a single return.
bool post(std::u16string_view state, std::u16string_view text) {
  basePostErrorText(SqlState::kHY000, kNativeCode, text, state);
  return false;
}

class TestDriver final : public Driver {
  std::unique_ptr<BaseConnection> createConnection(BaseEnv& environment) override {
    return std::make_unique<TestConnection>(environment);
  }
};

}  // namespace

TestConnection::TestConnection(BaseEnv& environment) : BaseConnection(environment) {
  // These are the defaults of a new connection; `prepareConnect` can change those that
  // `kCapabilities` lists.
  wideDriverHooks = wideResultTypes = cancelWithoutConnectionLock = nativeParameters = true;
  outputParametersSupported = streamLongParameters = forUpdateSupported = true;
  resultRowCountAvailable = caseBlindObjectNames = loginTimeoutSupported = true;
  browseAttributes = kBrowseAttributes;
  browsePasswordLevel = 2;
  own_.add(u"RGN", u"Süd");
  ownNarrow_.add("RGN", "Süd");
  // The type catalogue is built from the list that CREATE TABLE is parsed with, so a type added
  // there appears in both. Only character types get quotes around their literals.
  for (const TypeName& type : typeNames()) {
    BaseTypeInfo info{std::u16string(type.name), 0, type.type, static_cast<SQLINTEGER>(type.size)};
    if (isCharacterType(type.type)) info.literalPrefix = info.literalSuffix = u"'";
    if (type.type == SQL_TYPE_TIMESTAMP) info.maximumScale = 6;
    typeTable.push_back(std::make_shared<BaseTypeInfo>(info));
  }
}

// True lets the hook go on. Without a control object nothing is noted and nothing fails. A state
// such as "HY000" is posted, an empty one fails silently; both give false.
bool TestConnection::enter(const char* hook, const std::string& detail) {
  const auto state = control_ ? control_->enter(hook, detail) : std::nullopt;
  return !state || (!state->empty() && post(toUtf16(*state), toUtf16(hook) + u" failed."));
}

// The lock is held for all of `work`, and the exceptions of the database end here. A
// `ConversionError` is not posted again, since the conversion has already posted its reason.
bool TestConnection::withDatabase(const std::function<void(Database&)>& work) {
  const std::lock_guard held(databaseLock_);
  try {
    work(database_);
    return true;
  } catch (const SqlError& error) {
    return post(error.state, error.text);
  } catch (const ConversionError&) {
    return false;
  }
}

std::unique_ptr<BaseStatement> TestConnection::createStatement() {
  return createTestStatement(*this);
}

std::u16string TestConnection::getDriverResourceStrW(MessageId id) {
  return id == kDisplayName ? u"Test" : id == kTableTerm ? u"Table" : kvLookupMessage(id);
}
std::string TestConnection::getDriverResourceStr(MessageId id) {
  return toUtf8(getDriverResourceStrW(id));
}

bool TestConnection::driverGetInfo(SQLUSMALLINT type, InfoValue& value) {
  // Held at false during the call, so that the answer is looked up in the tables. The request is
  // noted before the lookup, whether or not it finds a value.
  const ScopedValue fromTables(driverAnswersAllInfo, false);
  return enter("info", std::to_string(type)) && getInfoValue(type, value);
}

// The function returned keeps the bare pointer and `this`, so it must not outlive either. A
// missing keyword gives "", the same as an empty one.
TestConnection::Lookup TestConnection::lookupIn(KvValueParserW* dictionary) {
  return [=, this](const char* longName, const char* shortName) {
    FoundAttribute found;
    return lookupAttribute(dictionary, toUtf16(shortName), toUtf16(longName), nullptr, found)
               ? toUtf8(found.value)
               : "";
  };
}

TestConnection::Lookup TestConnection::lookupIn(KvValueParser* dictionary) {
  return [=, this](const char* longName, const char* shortName) {
    KvValueParser::Found value;
    if (dictionary && dictionary->findEither(longName, shortName, value) && value)
      return std::string(*value);
    // Without a value in the narrow dictionary the wide lookup decides, with no dictionary of its
    // own. The cast is needed to choose that overload.
    return lookupIn(static_cast<KvValueParserW*>(nullptr))(longName, shortName);
  };
}

// The capabilities come first, since they decide which hooks the framework calls next.
bool TestConnection::prepareConnect(SQLHWND, SQLUSMALLINT, bool& cancelled,
                                    KvValueParserW* dictionary) {
  const Lookup lookup = lookupIn(dictionary);
  // Without is applied after With, so a name in both ends up false. Fields that neither names keep
  // their value, also from an earlier connect, and an unknown name makes `at` throw.
  for (const std::string& name : itemsOf(lookup("With", ""))) this->*kCapabilities.at(name) = true;
  for (const std::string& name : itemsOf(lookup("Without", "")))
    this->*kCapabilities.at(name) = false;
  cancelled = lookup("Cancel", "") == "1";
  return true;
}

bool TestConnection::readKeywords(const Lookup& lookup) {
  // The keyword holds the decimal address that `Control::address` writes, so it works only inside
  // the process of the test, while the object lives. Without it `control_` is null.
  control_ = Control::at(lookup("Control", ""));
  server_ = lookup("Host", "HST") + ':' + lookup("Port", "PRT");
  xaLibrary_ = lookup("XaLibrary", "");
  // A missing or unreadable number counts as 0. For `outerJoins_` that means no rewriting.
  arrayMode = ParameterArrayMode(std::atoi(lookup("ArrayMode", "").c_str()));
  outerJoins_ = std::atoi(lookup("OuterJoins", "").c_str());
  describeLate = lookup("DescribeLate", "") == "1";
  ownSetPos = lookup("OwnSetPos", "") == "1";

  // Back to the fixed rows first: `getInfoValue` below then tells the usual kind of each type, and
  // no table refers to `info_` while it is cleared and refilled.
  infoTables = {kInfo};
  info_.clear();
  for (const std::string& item : itemsOf(lookup("Info", ""))) {
    const auto type = static_cast<uint16_t>(std::stoi(item));
    // An item reads type:answer. For "17:Y" `stoi` stops at the colon and gives 17, and the answer
    // is "Y". Without a colon `find` gives `npos`, which plus 1 is 0, so the whole item is the
    // answer too.
    const std::string answer = item.substr(item.find(':') + 1);
    InfoValue usual;
    if (!getInfoValue(type, usual)) return false;
    // A text answer can only be "Y" or a blank; both are literals, so the row needs no storage of
    // its own. Other kinds must have a number as their answer.
    const bool isText = usual.kind == InfoKind::kText;
    info_.push_back({type, usual.kind, isText ? 0 : static_cast<uint32_t>(std::stoul(answer)),
                     answer == "Y" ? u"Y" : u" "});
  }
  // Set only once `info_` is complete, since growing it could move its rows. The answers from the
  // keyword stand before the fixed ones.
  infoTables = {info_, kInfo};
  return true;
}

bool TestConnection::openDriverConnection() {
  // Noted as server, user and login timeout: host db, port 7, no user and a timeout of 15 give
  // "connect db:7 - 15".
  if (!enter("connect", server_ + ' ' + toUtf8(userId.value_or(u"-")) + ' ' +
                            std::to_string(attributes.loginTimeout)))
    return false;
  // The host's name chooses the outcome: "down1" cannot be reached, "refusing" rejects the logon,
  // and any other connects.
  if (server_.starts_with("down")) return post(u"08001", u"Cannot reach " + toUtf16(server_));
  return !server_.starts_with("refusing") || post(u"28000", u"Logon refused.");
}

bool TestConnection::closeDriverConnection() {
  // All tables go with the connection, even if the hook below is told to fail.
  database_ = {};
  wideDriverHooks = true;  // for the next connect to read its capabilities
  return enter("disconnect");
}

std::span<const FailoverKeyword> TestConnection::failoverKeywords() { return kFailoverKeywords; }

// The first level names a server, which is tried; the second logs on.
bool TestConnection::browseConnectStep(KvValueParserW& dictionary) {
  if (!readDriverAttributes(&dictionary)) return false;
  // Before a user is known, a failed attempt does not end the browsing; once there is one, the
  // result of the logon counts.
  return openDriverConnection() || !userId;
}

bool TestConnection::translateEscapes(std::u16string& text, EscapeMode mode,
                                      EscapeSummary& summary) {
  // The outer joins are rewritten in `text` itself, before the base class sees it. `outerJoins_`
  // is one more than the style, so that 0 can mean off: 1 selects style 0.
  return (!outerJoins_ || rewriteOuterJoin(text, OuterJoinStyle(outerJoins_ - 1))) &&
         BaseConnection::translateEscapes(text, mode, summary);
}

bool TestConnection::formatEscapeW(const EscapeClauseW& clause, std::u16string& replacement) {
  const std::u16string body(clause.body);
  switch (clause.kind) {
    case EscapeKind::kDate:
    case EscapeKind::kTime:
    case EscapeKind::kTimestamp: replacement = u'\'' + body + u'\''; break;
    case EscapeKind::kOuterJoin: replacement = body; break;
    case EscapeKind::kLikeEscape: replacement = u"ESCAPE " + body; break;
    case EscapeKind::kCall: replacement = u"CALL " + body; break;
    case EscapeKind::kCallWithReturnValue: replacement = u"? = CALL " + body; break;
    case EscapeKind::kFunction:
      // The code is put into the name, so the text shows which function was recognised: code 12
      // with the body LEN(a) gives "f12_LEN(a)".
      replacement = toUtf16("f" + std::to_string(clause.functionCode) + '_') + body;
      break;
    default:
      replacement = toUtf16("kind" + std::to_string(static_cast<int>(clause.kind)) + ' ') + body;
  }
  return true;
}

// Goes through the wide version, so that both word a clause alike.
bool TestConnection::formatEscape(const EscapeClause& clause, std::string& replacement) {
  std::u16string wide;
  formatEscapeW({clause.kind, clause.functionCode, toUtf16(clause.body)}, wide);
  replacement = toUtf8(wide);
  return true;
}

bool TestConnection::getXaOpenInfo(std::string& openString, std::string& library) {
  // The address of the control object serves as the open string, from which the XA plugin finds
  // the same object again.
  openString = control_ ? control_->address() : "";
  library = xaLibrary_;
  return true;
}

}  // namespace testdriver

std::unique_ptr<odbc::Driver> odbc::startDriver(const DriverPaths&) {
  return std::make_unique<testdriver::TestDriver>();
}
