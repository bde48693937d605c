// The two halves of an attempt to connect, and the disconnect.
//
// The framework runs the first service logon before it has read anything about failover, and would
// give up if that failed. So a failure is kept back here, and reported by the hook that makes the
// database logon, where the framework judges whether another server is worth trying.
//
// Where the application allows prompting, each half shows its errors to the user and asks again.
#include "odbc/base/profile.h"
#include "odbc/client/connection.h"
#include "odbc/client/prompts.h"
#include "odbc/client/stored_password.h"
#include "odbc/client/wire_values.h"

namespace odbc::client {
namespace {

using svclayer::AttributeList;

constexpr FailoverKeyword kFailoverKeywords[] = {
    {u"Host", u"HST"}, {u"Port", u"PRT"}, {u"ServerDataSource", u"SDSN", true, u"Default"}};

bool isEmpty(const OptionalText& text) { return !text || text->empty(); }

bool wantsPrompt(SQLUSMALLINT completion, bool isIncomplete) {
  return completion == SQL_DRIVER_PROMPT || (completion != SQL_DRIVER_NOPROMPT && isIncomplete);
}

void addText(AttributeList& list, uint32_t id, const OptionalText& text) {
  if (text) list.add(id, platform::toUtf8(*text));
}

bool addPassword(AttributeList& list, uint32_t id, const OptionalText& stored) {
  if (!stored) return true;
  const auto password = decodeStoredPassword(*stored);
  if (password) list.add(id, *password);
  return password.has_value();
}

using Asked = std::pair<DialogSlot<> LogonDialogParams::*, OptionalText*>;

// Shows the values in a dialog, and replaces them unless the user cancels.
bool ask(SQLHWND window, LogonDialogParams& block, const char* dialog, std::string_view keywords,
         std::initializer_list<Asked> values) {
  for (const auto& [slot, value] : values) (block.*slot).store(*value);
  if (!loadDialogLibrary(window, block, dialog, keywords)) return false;
  if (block.cancelled) return true;
  for (const auto& [slot, value] : values) *value = (block.*slot).load();
  return true;
}

std::string keywordsOf(uint32_t logonKinds) {
  std::string keywords = logonKinds & kTakesLogonId     ? "UID and PWD"
                         : logonKinds & kTakesDbLogonId ? "DBUID and DBPWD"
                                                        : "";
  if (logonKinds & kTakesDatabaseName) keywords += keywords.empty() ? "DB" : ", and DB";
  return keywords;
}

// unixODBC keeps no list of data sources, but a data source may name its driver's section itself.
std::u16string driverNameOf(KeywordReader& reader, const std::u16string& dataSource) {
  std::u16string name;
  if (!dataSource.empty())
    name = bosGetProfileStringW(u"ODBC Data Sources", dataSource, u"", u"ODBC.INI");
  if (!dataSource.empty() && name.empty()) {
    name = bosGetProfileStringW(dataSource, u"Driver", u"", u"ODBC.INI");
    if (name.find(u'/') != name.npos) name.clear();
  }
  const std::u16string given = reader.find(u"DRIVER", u"DRVR").value_or(u"");
  if (!name.empty()) return name;
  return given.size() > 2 && given.starts_with(u'{') ? given.substr(1, given.size() - 2) : given;
}

}  // namespace

std::span<const FailoverKeyword> CorvantisConnection::failoverKeywords() {
  return kFailoverKeywords;
}

// When a dialog could not be shown, no box with that error could be either, so the connect ends.
bool CorvantisConnection::withErrorBoxes(SQLHWND window, SQLUSMALLINT completion, bool& cancelled,
                                         bool canAskAgain,
                                         platform::Callback<bool(SQLUSMALLINT)> attempt) {
  KvErrorList& errors = *kvThreadErrorList();
  const size_t earlier = errors.size();
  for (; !attempt(completion); completion = SQL_DRIVER_PROMPT) {
    const MessageId reason = kvLastErrorId();
    if (completion == SQL_DRIVER_NOPROMPT || reason == kNoDialog || reason == kNoDialogLibrary)
      return false;
    const ErrorBoxes boxes = showConnectErrors(window, driverName_, errors, earlier);
    cancelled = boxes == ErrorBoxes::kCancelled;
    if (!cancelled && (boxes == ErrorBoxes::kNotShown || !canAskAgain)) return false;
    errors.truncate(earlier);
    if (cancelled) break;
  }
  return true;
}

// ---- The service logon ----

bool CorvantisConnection::prepareConnect(SQLHWND window, SQLUSMALLINT completion, bool& cancelled,
                                         KvValueParserW* dictionary) {
  const bool isFirst = !std::exchange(firstAttemptDone_, true);
  closeDriverConnection();

  KeywordReader reader(*this, dictionary);
  reader.readServer(keywords_);
  driverName_ = driverNameOf(reader, dataSourceName);
  const OptionalText givenId = reader.find(u"LogonID", u"UID"),
                     givenPassword = reader.find(u"Password", u"PWD");
  if (isEmpty(userId) && givenId) userId = givenId;
  if (isEmpty(password) && givenPassword) password = givenPassword;
  if (isFirst) {
    given_ = {keywords_.host,         keywords_.port,       userId, password, keywords_.hostLogonId,
              keywords_.hostPassword, keywords_.newPassword};
    const std::lock_guard lock(lastChangeLock_);
    passwordChange_ = lastChange_ && lastChange_->given == given_ ? lastChange_ : std::nullopt;
    if (passwordChange_) password = passwordChange_->password;
  }
  if (passwordChange_) {
    keywords_.newPassword.reset();
    keywords_.hostPassword = passwordChange_->hostPassword;
  }
  // With load balancing it is the framework that picks the first server.
  const bool isBalanced = !isEmpty(reader.find(u"AlternateServers", u"ASRV")) &&
                          !reader.find(u"LoadBalancing", u"LB").value_or(u"0").starts_with(u'0');
  if (reader.failed()) return false;
  if (isFirst && isBalanced && completion == SQL_DRIVER_NOPROMPT) {
    attempt_ = Attempt::kPostponed;
    return true;
  }

  {
    const KvErrorScope scope(attemptDiagnostics_);
    const bool isMade = withErrorBoxes(window, completion, cancelled, true, [&](SQLUSMALLINT mode) {
      if (logon(window, mode, cancelled)) return true;
      session().close();
      return false;
    });
    attempt_ = isMade ? Attempt::kMade : Attempt::kFailed;
  }
  if (passwordChange_) reportPasswordChange();
  return true;
}

// Whatever becomes of the connect, and of an attempt whose records failover drops, the user must
// hear which password counts. Once is enough.
void CorvantisConnection::reportPasswordChange() {
  const auto textOf = [](const auto& record) { return record->getText(); };
  for (const BaseError& warning : passwordChange_->warnings)
    if (!std::ranges::count(diagnostics, warning.getText(), textOf))
      diagnostics.commit(std::make_unique<BaseError>(warning));
}

// Some applications, like pyodbc, show only the first record.
bool CorvantisConnection::failNamingPasswordChange() {
  const auto error =
      std::ranges::find_if(diagnostics, [](const auto& record) { return !record->isWarning(); });
  if (!passwordChange_ || error == diagnostics.end()) return false;
  for (const BaseError& warning : passwordChange_->warnings) {
    const std::u16string_view text = warning.getText();
    (*error)->appendText(u" ").appendText(text.substr(text.rfind(u']') + 1));
  }
  return false;
}

void CorvantisConnection::forgetPasswordChange() {
  const std::lock_guard lock(lastChangeLock_);
  if (passwordChange_ && lastChange_ && lastChange_->given == given_) lastChange_.reset();
}

bool CorvantisConnection::logon(SQLHWND window, SQLUSMALLINT completion, bool& cancelled) {
  if (wantsPrompt(completion, isEmpty(keywords_.host) || isEmpty(keywords_.port))) {
    using Block = LogonDialogParams;
    const auto block = std::make_unique<Block>();
    block->driverName.store(driverName_);
    if (!ask(window, *block, "DoConnectDialog", "Host and Port",
             {{&Block::host, &keywords_.host},
              {&Block::port, &keywords_.port},
              {&Block::serverDataSource, &keywords_.serverDataSource}}))
      return false;
    if ((cancelled = block->cancelled)) return true;
  }

  AttributeList sent;
  addText(sent, kBRSEC_ATTRIB_UID, userId);
  if (!addPassword(sent, kBRSEC_ATTRIB_PWD, password)) return false;
  addText(sent, kBRSEC_ATTRIB_HUID, keywords_.hostLogonId);
  if (!addPassword(sent, kBRSEC_ATTRIB_HPWD, keywords_.hostPassword) ||
      !addPassword(sent, kBRSEC_ATTRIB_NEWPWD, keywords_.newPassword))
    return false;
  addText(sent, kBRSEC_ATTRIB_DRIVERNAME, driverName_);
  if (!BREM_AttrList_AddBinary(sent.address(), kBRSEC_ATTRIB_WINDOW, &window, sizeof window))
    throw std::bad_alloc();

  AttributeList returned = sent;
  if (!session().MakeCorvantisConnection(keywords_, completion, returned)) return false;
  takeOverCredentials(sent, returned);
  if (!isEmpty(keywords_.newPassword)) basePostWarning(SqlState::k01000, kPasswordUnchanged);
  auto source = ServerDataSource::load(session());
  if (source) serverDataSource_ = std::move(*source);
  return source.has_value();
}

// A mechanism may have asked the user, or have changed a password. What it left alone keeps the
// form in which it was given, so a stored password is never handed back in the clear.
void CorvantisConnection::takeOverCredentials(const AttributeList& sent,
                                              const AttributeList& returned) {
  const auto takeOver = [&](uint32_t id, OptionalText& value, bool isPassword) {
    if (!returned.find(id)) return;
    if (isPassword && returned.find(kBRSEC_ATTRIB_NEWPWD))
      value = utf8ToUtf16(returned.text(kBRSEC_ATTRIB_NEWPWD));
    else if (!sent.find(id) || std::string_view(sent.text(id)) != returned.text(id))
      value = utf8ToUtf16(returned.text(id));
  };
  takeOver(kBRSEC_ATTRIB_UID, pendingLogonId_, false);
  takeOver(kBRSEC_ATTRIB_PWD, pendingPassword_, true);
  takeOver(kBRSEC_ATTRIB_HUID, keywords_.hostLogonId, false);
  takeOver(kBRSEC_ATTRIB_HPWD, keywords_.hostPassword, true);
  if (!returned.find(kBRSEC_ATTRIB_NEWPWD)) return;
  if (pendingPassword_) password = pendingPassword_;
  keywords_.newPassword.reset();
  PasswordChange& change =
      passwordChange_.emplace(PasswordChange{given_, password, keywords_.hostPassword, {}});
  for (const auto& record : attemptDiagnostics_)
    change.warnings.push_back(static_cast<const BaseError&>(*record));
  attemptDiagnostics_.clear();
  const std::lock_guard lock(lastChangeLock_);
  lastChange_ = change;
}

// This also runs without a session, or the framework would call the driver's keywords unknown.
bool CorvantisConnection::readDriverAttributes(KvValueParserW* dictionary) {
  if (pendingLogonId_) userId = pendingLogonId_;
  if (pendingPassword_) password = pendingPassword_;
  KeywordReader reader(*this, dictionary);
  reader.readDatabase(keywords_);
  reader.readSwitches(switches);
  const std::u16string merged = reader.mergeCustomProperties(serverDataSource_.customProperties);
  if (!merged.empty()) keywords_.customProperties = merged;
  return !reader.failed();
}

// ---- The database logon ----

bool CorvantisConnection::finishAttempt(KvValueParserW* dictionary) {
  if (bool cancelled = false;
      attempt_ == Attempt::kPostponed &&
      !(prepareConnect(nullptr, SQL_DRIVER_NOPROMPT, cancelled, dictionary) &&
        readDriverAttributes(dictionary)))
    return false;
  const ScopedValue keepAll(diagnostics.keepAll, true);
  for (const auto& record : attemptDiagnostics_)
    diagnostics.commit(std::make_unique<BaseError>(static_cast<const BaseError&>(*record)));
  attemptDiagnostics_.clear();
  return attempt_ == Attempt::kMade;
}

bool CorvantisConnection::openDriverConnection() {
  bool cancelled = false;
  if (!finishAttempt(nullptr) ||
      !databaseLogon(nullptr, SQL_DRIVER_NOPROMPT, logonKinds(), cancelled))
    return failNamingPasswordChange();
  forgetPasswordChange();
  return true;
}

bool CorvantisConnection::driverConnectPrompt(SQLHWND window, SQLUSMALLINT completion,
                                              KvValueParserW& dictionary) {
  bool cancelled = false;
  if (!finishAttempt(&dictionary)) return failNamingPasswordChange();
  // The user may empty the catalog's field, which must not take it out of the next dialog.
  const uint32_t kinds = logonKinds();
  if (!withErrorBoxes(window, completion, cancelled, kinds != 0, [&](SQLUSMALLINT mode) {
        return databaseLogon(window, mode, kinds, cancelled);
      }))
    return failNamingPasswordChange();
  if (cancelled) return true;

  const std::tuple<std::u16string_view, std::u16string_view, const OptionalText&> used[] = {
      {u"SDSN", u"ServerDataSource", keywords_.serverDataSource},
      {u"HST", u"Host", keywords_.host},
      {u"PRT", u"Port", keywords_.port},
      {u"HUID", u"HLogonID", keywords_.hostLogonId},
      {u"HPWD", u"HPassword", keywords_.hostPassword},
      {u"DBUID", u"DBLogonID", keywords_.dbLogonId},
      {u"DBPWD", u"DBPassword", keywords_.dbPassword},
      {u"DB", u"DatabaseName", keywords_.databaseName}};
  for (const auto& [shortName, longName, value] : used) {
    if (value) dictionary.add(shortName, *value, longName);
  }
  // The completed string must serve for the next connect, when the password has already been
  // changed.
  dictionary.remove(u"NPWD");
  dictionary.remove(u"NewPassword");
  if (!completeConnect()) return false;
  forgetPasswordChange();
  return true;
}

uint32_t CorvantisConnection::logonKinds() const {
  return serverDataSource_.logonKinds | (keywords_.databaseName ? kTakesDatabaseName : 0u);
}

bool CorvantisConnection::databaseLogon(SQLHWND window, SQLUSMALLINT completion, uint32_t kinds,
                                        bool& cancelled) {
  const bool isIncomplete = (kinds & kTakesLogonId && (isEmpty(userId) || isEmpty(password))) ||
                            (kinds & kTakesDbLogonId &&
                             (isEmpty(keywords_.dbLogonId) || isEmpty(keywords_.dbPassword))) ||
                            (kinds & kTakesDatabaseName && isEmpty(keywords_.databaseName));
  if (kinds && wantsPrompt(completion, isIncomplete)) {
    using Block = LogonDialogParams;
    const auto block = std::make_unique<Block>();
    block->driverName.store(driverName_);
    block->customProperties.store(keywords_.customProperties);
    block->wanted = kinds;
    if (!ask(window, *block, "DoLogonDialog", keywordsOf(kinds),
             {{&Block::logonId, &userId},
              {&Block::password, &password},
              {&Block::dbLogonId, &keywords_.dbLogonId},
              {&Block::dbPassword, &keywords_.dbPassword},
              {&Block::databaseName, &keywords_.databaseName}}))
      return false;
    if ((cancelled = block->cancelled)) return true;
    keywords_.customProperties = block->customProperties.load();
  }

  AttributeList credentials;
  if (kinds & kTakesLogonId) {
    addText(credentials, kBRSEC_ATTRIB_UID, userId);
    if (!addPassword(credentials, kBRSEC_ATTRIB_PWD, password)) return false;
  } else if (kinds & kTakesDbLogonId) {
    addText(credentials, kBRSEC_ATTRIB_DBUID, keywords_.dbLogonId);
    if (!addPassword(credentials, kBRSEC_ATTRIB_DBPWD, keywords_.dbPassword)) return false;
  }
  addText(credentials, kBREM_ATTRIB_BREMDATASOURCE_CURRENTCATALOG, keywords_.databaseName);
  addText(credentials, kBREM_ATTRIB_BREMDATASOURCE_CUSTOMPROPERTIES, keywords_.customProperties);
  if (session().logOn(credentials) && learnDatabase()) return true;
  session().logOff();
  return false;
}

bool CorvantisConnection::learnDatabase() {
  using Item = CCProvideItem;
  if (switches.transliterationWorkaround &&
      !session().set(ContextType::Connection, Item::ofInteger(kCVP_PID_CONVERSIONOPTION,
                                                              switches.transliterationWorkaround)))
    return false;
  Item text[] = {Item::ofInteger(kCVP_PID_MAXCHARSIZE), Item::ofText(kCVP_PID_LOGONCODEPAGE)};
  if (!session().provide(ContextType::Connection, Direction::Get, text)) return false;
  // The client's figure is for one UTF-16 unit. An application may count a character beyond the
  // basic plane as one, and that takes four bytes of UTF-8.
  bytesPerChar = std::max<int32_t>(text[0].integer, platform::kMaxUtf8Bytes);
  serverCodePage = codePageNamed(text[1].bytes);

  if (!defineColumnDescribe(session()) || !server.fetchServerInfo(session()) ||
      (session().serverVersion < kVersion55 && !cacheTypeInfo()) ||
      (server.describesParameters() && !defineParamDescribe(session())) || !checkDescribeParam())
    return false;

  const char16_t quote = utf8ToUtf16(server.text(kRSRVC_PID_IDENTIFIER_QUOTE_CHAR))[0];
  // Beside ' and ", the scanner must know the database's own quote. Our engine, which says " or a
  // blank, also reads [Do you agree?] as a name.
  quotes[2] = quote == u' ' || quote == u'"' ? u'[' : quote;
  autocommit = server.number(kRSRVC_PID_AUTOCOMMIT) != 0;
  queryTimeoutSupported = server.number(kRSRVC_PID_QUERY_TIMEOUT_SUPPORTED) != 0;
  return !queryTimeoutSupported ||
         BaseConnection::setConnectAttrValue(SQL_ATTR_QUERY_TIMEOUT,
                                             attributePointer(serverDataSource_.queryTimeout), 0);
}

// Calling every parameter a text works on one kind of database only, once it reads dates as ODBC
// writes them.
bool CorvantisConnection::checkDescribeParam() {
  constexpr const char* kStatements[] = {
      "ALTER SESSION SET NLS_DATE_FORMAT = 'YYYY-MM-DD HH24:MI:SS'"};
  switches.enableDescribeParam &=
      platform::equalsIgnoreCase(server.text(kRSRVC_PID_DBMS_NAME), "ORACLE");
  return !switches.enableDescribeParam || session().requestOnLogon([&] {
    return CQImmediate(session().logonNo, kStatements, {}, nullptr, nullptr);
  });
}

bool CorvantisConnection::closeDriverConnection() {
  std::exchange(session_, std::make_shared<Session>())->close();
  keywords_ = {};
  serverDataSource_ = {};
  server = {};
  pendingLogonId_ = pendingPassword_ = std::nullopt;
  attemptDiagnostics_.clear();
  typeTable.clear();
  ownTypes_.clear();
  createParamTexts_.clear();
  return true;
}

}  // namespace odbc::client
