// The object behind a connection handle. The framework reads the connection string, fails over,
// keeps the attributes, answers SQLGetInfo and tracks the transaction; a driver derives from this
// class and overrides the hooks that reach its data source.
//
// Locks are taken in this order: the environment's, the connection's (or the driver's), a
// statement's, then the small ones here that guard the transaction and the lists. A statement never
// asks for the connection's lock while it holds its own, so unless THREADCAPABILITY says otherwise
// the hooks marked "any thread" may run for several statements at once.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "odbc/base/char_conv.h"
#include "odbc/base/value_parser.h"
#include "odbc/framework/connection/connection_settings.h"
#include "odbc/framework/connection/workarounds.h"
#include "odbc/framework/environment.h"
#include "odbc/framework/sql/escapes.h"
#include "odbc/framework/sql/sql_text.h"
#include "odbc/framework/statement/descriptor.h"
#include "odbc/framework/statement/statement_attributes.h"

namespace platform {
class Transaction;
class TransactionResource;
}  // namespace platform

namespace odbc {

class BufferPools;
class Enlistment;
class KvDataSink;
class KvWorker;
class TranslationLibrary;

using HandleLock = std::unique_lock<std::recursive_mutex>;

// The attributes that the framework keeps; a disconnect brings these defaults back.
struct ConnectionAttributes {
  SQLUINTEGER accessMode = SQL_MODE_READ_WRITE;
  SQLUINTEGER loginTimeout = 15;
  SQLUINTEGER connectionTimeout = 0;
  SQLUINTEGER isolation = 0;
  SQLUINTEGER packetSize = 0;
  SQLPOINTER quietWindow = nullptr;
  bool noQuietWindow = false;      // the application asked for no dialogs at all
  bool narrowResultTypes = false;  // the driver manager declared a narrow application
  bool narrowForWide = false;      // wide columns default to SQL_C_CHAR
};

// Who is connected to what.
struct ConnectionIdentity {
  std::u16string dataSourceName;  // empty when the connection string names only a DRIVER
  std::optional<std::u16string> userId;
  std::optional<std::u16string> password;
  bool userIdFromDataSource = false;
  bool passwordFromDataSource = false;
  std::u16string currentCatalog;
  std::u16string driverDescription;
  std::u16string dbmsName;
};

class BaseConnection : public DriverCapabilities, public ConnectionIdentity {
 public:
  explicit BaseConnection(BaseEnv& environment);
  BaseConnection(const BaseConnection&) = delete;
  virtual ~BaseConnection();

  // ---- The ODBC functions ----

  ReturnCode connect(BaseInStringW dataSource, BaseInStringW user, BaseInStringW authentication);
  ReturnCode driverConnect(SQLHWND window, BaseInStringW text, BaseOutString completed,
                           SQLUSMALLINT completion);
  // For a driver that exports SQLBrowseConnect. Ours doesn't.
  ReturnCode browseConnect(BaseInStringW text, BaseOutString answer);
  ReturnCode disconnect();
  ReturnCode getConnectAttr(SQLINTEGER attribute, BaseOutString output);
  ReturnCode setConnectAttr(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length);
  ReturnCode getFunctions(SQLUSMALLINT function, SQLUSMALLINT* supported);
  ReturnCode getInfo(SQLUSMALLINT type, BaseOutString output);
  ReturnCode nativeSql(BaseInStringW text, BaseOutString translated);
  ReturnCode endTran(SQLSMALLINT completion);
  ReturnCode allocStatement(SQLHANDLE* handle);
  ReturnCode allocDescriptor(SQLHANDLE* handle);

  // ---- Hooks: life and connecting. A null dictionary means that SQLConnect is running. ----

  // Runs once, after construction; false fails the allocation.
  virtual bool initialize() { return true; }
  // Constructs a statement of the driver's class; the framework initializes it. Any thread.
  virtual std::unique_ptr<BaseStatement> createStatement() = 0;
  // The file name of the driver library.
  virtual std::u16string getDriverName() = 0;

  // Runs before any keyword is read, at every attempt. It may prompt and change the dictionary.
  virtual bool prepareConnect(SQLHWND window, SQLUSMALLINT completion, bool& cancelled,
                              KvValueParserW* dictionary);
  virtual bool prepareConnectNarrow(SQLHWND window, SQLUSMALLINT completion, bool& cancelled,
                                    KvValueParser* dictionary);
  // Reads the driver's own keywords, with `lookupAttribute`. The default fails.
  virtual bool readDriverAttributes(KvValueParserW* dictionary);
  virtual bool readDriverAttributesNarrow(KvValueParser* dictionary);
  // Connects for SQLConnect and for browsing. A failure with 08001, 08S01 or HYT00 lets the next
  // server be tried.
  virtual bool openDriverConnection() = 0;
  // Connects for SQLDriverConnect, prompting as `completion` allows, and then calls
  // `completeConnect`. A success without that call means that the user gave up. The default fails.
  virtual bool driverConnectPrompt(SQLHWND window, SQLUSMALLINT completion,
                                   KvValueParserW& dictionary);
  virtual bool driverConnectPromptNarrow(SQLHWND window, SQLUSMALLINT completion,
                                         KvValueParser& dictionary);
  // Also runs after a failed attempt, however far that came. The statements have been reset, and
  // are destroyed afterwards.
  virtual bool closeDriverConnection() = 0;
  // Further keyword values, asked after the data source's settings; null for none.
  virtual KvValueParserW* getDataSourceDictionary() { return nullptr; }
  virtual KvValueParser* getDataSourceDictionaryNarrow() { return nullptr; }
  // The keywords of an entry of `AlternateServers`. Without any, failover is refused.
  virtual std::span<const FailoverKeyword> failoverKeywords() { return {}; }
  // The values to offer for a keyword while browsing, braces included; empty for none.
  virtual std::u16string getBrowseValues(std::u16string_view /*shortName*/) { return {}; }
  // Runs when a browse level is complete. Errors that it posts while it answers true make the
  // application answer that level again. The default reads the keywords and opens the connection.
  virtual bool browseConnectStep(KvValueParserW& dictionary);
  virtual bool browseConnectStepNarrow(KvValueParser& dictionary);

  // ---- Hooks: attributes, information and texts ----

  // Overrides pass on what they don't handle. The buffer is never null for reading. A text to set
  // is terminated UTF-16 with `length` SQL_NTS.
  virtual bool getConnectAttrValue(SQLINTEGER attribute, BaseOutString& output);
  virtual bool setConnectAttrValue(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length);
  // Whether an attribute that was set earlier is applied before or after the driver connects.
  virtual bool applyBufferedNow(bool connected, SQLINTEGER attribute);
  // Answers a row of kind kAskDriver. The default fails. Any thread.
  virtual bool driverGetInfo(SQLUSMALLINT type, InfoValue& value);
  // `supported` is true on entry.
  virtual bool isFunctionSupported(SQLUSMALLINT /*function*/, bool& /*supported*/) { return true; }
  // The driver's own messages: 1200 to 1499, 3800 to 4099 and its names from 20101 on. Any thread.
  virtual std::u16string getDriverResourceStrW(MessageId id);
  virtual std::string getDriverResourceStr(MessageId id);

  // Replaces the escape clauses of `text`. The default has `formatEscapeW` word each one; a driver
  // whose data source reads them itself just answers true. Any thread.
  virtual bool translateEscapes(std::u16string& text, EscapeMode mode, EscapeSummary& summary);
  // Sets `replacement` to the data source's text for one clause. The default fails.
  virtual bool formatEscapeW(const EscapeClauseW& clause, std::u16string& replacement);
  virtual bool formatEscape(const EscapeClause& clause, std::string& replacement);
  // For an override of `translateEscapes`: rewrites the outer-join clauses of `text` in an older
  // style, and moves their conditions into the WHERE clause.
  bool rewriteOuterJoin(std::u16string& text, OuterJoinStyle style);

  // ---- Hooks: transactions. The first two run on any thread, one at a time. ----

  // Starts a transaction in manual-commit mode.
  virtual bool beginTransaction() { return true; }
  // SQL_COMMIT or SQL_ROLLBACK. The default fails.
  virtual bool driverEndTran(SQLSMALLINT completion);
  // With `driverEnlistsInDtc`; null ends the enlistment. The defaults of these three post HYC00.
  virtual bool enlistInDtc(platform::Transaction* transaction);
  virtual bool enlistInXa();
  virtual bool unenlistFromXa();
  // With `xaEnlistment`: the string for xa_open and the library that exports `GetXaSwitch`.
  virtual bool getXaOpenInfo(std::string& /*openString*/, std::string& /*library*/) { return true; }
  virtual bool beforeXaOpen() { return true; }
  virtual bool afterXaOpen(const std::string& /*openString*/) { return true; }
  virtual bool afterEnlist() { return true; }
  virtual bool beforeUnenlist() { return true; }
  // What receives the coordinator's requests. The default is a `BaseITransactionResourceAsync`.
  virtual std::unique_ptr<platform::TransactionResource> createTransactionResource();
  // On the resource's thread: before a rollback, and after any outcome.
  virtual void abortRequested() {}
  virtual void transactionEnded() {}
  // With `enlistThroughWorker`: the thread on which all XA calls must be made.
  virtual KvWorker* getEnlistWorker() { return nullptr; }
  virtual bool beforeEnlistWorker() { return true; }
  virtual bool afterEnlistWorker() { return true; }

  // Run at the start and the end of every function on this handle; false fails the function.
  virtual bool entryHook() { return true; }
  virtual bool exitHook() { return true; }
  // A sink of a kind that the framework doesn't know. The default posts HY000.
  virtual std::unique_ptr<KvDataSink> createSink(int kind);

  // ---- For drivers ----

  // Looks in the dictionary, the data source's settings (unless a DRIVER is named), the driver's
  // dictionary and then takes `defaultValue`, if not null. Fails when both names are given.
  // With `descramble`, a setting that begins with a blank is deciphered.
  [[nodiscard]] bool lookupAttribute(KvValueParserW* dictionary, std::u16string_view shortName,
                                     std::u16string_view longName, const char16_t* defaultValue,
                                     FoundAttribute& found, bool descramble = false);
  // An empty name, or one that the settings don't know, selects "Default".
  void setDataSourceName(std::u16string_view name);
  [[nodiscard]] bool readCommonAttributes(std::u16string_view connectString,
                                          KvValueParserW* dictionary, bool readLogon);
  // Applies the attributes set so far that `applyBufferedNow` selects. Failures become warnings.
  void applyBufferedAttributes();
  // Marks the connection as made and learns what its cursors can do.
  [[nodiscard]] bool completeConnect();
  [[nodiscard]] bool disconnectInternal();

  // What the framework itself goes by: SQLGetInfo without its concessions to applications.
  [[nodiscard]] bool getInfoValue(SQLUSMALLINT type, InfoValue& value);
  std::optional<uint32_t> infoNumber(SQLUSMALLINT type);
  // The first unit of a text; 0 for an empty one.
  std::optional<char16_t> infoCharacter(SQLUSMALLINT type);
  std::u16string messageText(MessageId id);

  // Between UTF-16 and the application's narrow encoding.
  [[nodiscard]] bool wideToAppString(std::u16string_view wide, std::string& narrow);
  [[nodiscard]] bool appToWideString(std::string_view narrow, std::u16string& wide);
  // Pass bytes through the translation library, if one is loaded, in place.
  bool hasTranslationLibrary() const { return translation_ != nullptr; }
  [[nodiscard]] bool translateDataSourceToDriver(SQLSMALLINT sqlType, std::span<char> bytes);
  [[nodiscard]] bool translateDriverToDataSource(SQLSMALLINT sqlType, std::span<char> bytes);

  bool odbc2() const { return environment.odbc2(); }
  bool uses(Workaround bit) const { return settings.workarounds & static_cast<uint64_t>(bit); }
  bool uses(Workaround2 bit) const { return settings.workarounds2 & static_cast<uint64_t>(bit); }
  const CursorCapabilities& cursorCapabilities(SQLULEN cursorType) const;
  bool hasScrollableCursors() const;
  Enlistment& enlistment() { return *enlistment_; }

  // ---- For the framework's other handles ----

  // The lock of this handle's functions; not owned when the application uses no threads.
  HandleLock lock();
  // The lock that this connection's statements share, or null when each has its own.
  std::recursive_mutex* sharedLock();
  // Takes one from the share count in WORKAROUNDS; false when that is 0.
  bool releaseShare();
  // Destroys the statements and descriptors, while the driver's part of this object is still whole.
  void releaseHandles();

  // An initialized statement that the application doesn't see; null on failure.
  std::unique_ptr<BaseStatement> newStatement();
  // The application's statements at this moment, kept alive for the caller.
  std::vector<std::shared_ptr<BaseStatement>> statements() const;
  void dropStatement(BaseStatement& statement);
  void dropDescriptor(BaseAXD& descriptor);
  // The statement with exactly that cursor name, else the first whose name differs only in case.
  std::shared_ptr<BaseStatement> findStatementByCursorName(std::u16string_view name) const;
  // False when another statement has that name.
  bool assignCursorName(BaseStatement& statement, std::u16string_view name);

  [[nodiscard]] bool beginTransactionIfNeeded();
  [[nodiscard]] bool endTransaction(SQLSMALLINT completion);
  // Makes one transaction of a parameter array, and commits it; autocommit is then on in any case.
  [[nodiscard]] bool suspendAutocommit();
  [[nodiscard]] bool resumeAutocommit();

  StatementAttributes statementDefaults() const;
  // The largest value of a statement attribute, 0 for any; nothing when it isn't supported.
  std::optional<SQLULEN> stmtOptionLimit(SQLINTEGER attribute) const;
  // Lowers `value` to what the data source offers for a statement that has `current`, with 01S02.
  // For SQL_ATTR_CURSOR_SCROLLABLE it becomes the cursor type to be set.
  [[nodiscard]] bool adjustStmtOption(SQLINTEGER attribute, SQLULEN& value,
                                      const StatementAttributes& current, MessageId aboveLimit);
  BufferPools& pools() { return *pools_; }

  BaseEnv& environment;
  BaseErrorList diagnostics{this};
  ConnectionSettings settings;
  ConnectionAttributes attributes;
  ApplicationEncodings encodings;
  bool knowsAppCodePage = false;  // from the texts of the connect that is under way
  bool connected = false;
  bool needLongDataLen = false;
  std::atomic<bool> autocommit = true;
  std::atomic<bool> transactionOpen = false;
  std::atomic<bool> applicationUsingThreads = true;
  std::atomic<ThreadCapability> threadCapability = ThreadCapability::kThreadSafe;

  // Filled by the driver.
  std::vector<std::span<const InfoRow>> infoTables;  // searched in order, before the framework's
  std::vector<std::shared_ptr<const BaseTypeInfo>> typeTable;
  StatementLimits statementLimits;
  QuoteCharacters quotes{u'\'', u'"', 0};
  std::span<const BrowseAttribute> browseAttributes;
  int browsePasswordLevel = 0;  // 0 when browsing asks for none
  bool browsePasswordRequired = false;

 private:
  // An attribute as it was last set; every connect applies it again.
  struct BaseBufferedAttr {
    SQLINTEGER attribute;
    SQLPOINTER value;
    SQLINTEGER length;
    std::optional<std::u16string> text;  // stands for `value`
  };
  struct BrowseState {
    int level = 0;
    KvValueParserW answers = KvValueParserW::forConnectString();
  };

  // Runs `body` as an ODBC function on this handle.
  template <typename Body>
  ReturnCode call(SQLUSMALLINT function, Body body) {
    const HandleLock held = lock();
    return diagnostics.serve(function, [&]() -> ReturnCode {
      const bool ready = entryHook();
      enterEnlistmentLock();
      const ReturnCode result = ready ? guarded(body) : ReturnCode::kError;
      leaveEnlistmentLock();
      return exitHook() ? result : ReturnCode::kError;
    });
  }
  void enterEnlistmentLock();
  void leaveEnlistmentLock();

  // Runs `body`, and disconnects unless it made or continues a connection.
  template <typename Body>
  ReturnCode connecting(Body body) {
    if (connected) return postError(SqlState::k08002);
    const ReturnCode result = guarded(body);
    if (result == ReturnCode::kError || result == ReturnCode::kNoData)
      static_cast<void>(disconnectInternal());
    return result;
  }
  bool readTranslationKeywords(KvValueParserW* dictionary);
  bool readDriverDescription(KvValueParserW* dictionary);
  bool learnCursorCapabilities();
  ReturnCode browseStep(std::u16string_view text, BaseOutString& answer);
  std::u16string browsePrompt();
  bool applyConnectAttr(const BaseBufferedAttr& setting);
  bool setEncoding(SQLINTEGER attribute, SQLULEN value);
  bool setStatementDefault(SQLINTEGER attribute, SQLULEN value);
  bool lookUpInfo(SQLUSMALLINT type, InfoValue& value);
  void adjustInfoForApplication(SQLUSMALLINT type, InfoValue& value) const;
  bool loadTranslationLibrary(std::u16string_view name);

  std::recursive_mutex connectionLock_;
  std::recursive_mutex transactionLock_;
  mutable std::mutex listLock_;  // the two lists, the cursor names and the statement defaults
  std::vector<std::shared_ptr<BaseStatement>> statements_;
  std::vector<std::unique_ptr<BaseAXD>> descriptors_;
  StatementAttributes statementDefaults_;
  std::mutex codePagesLock_;
  KvIcuCache codePages_;
  CursorCapabilities cursors_[4];  // by cursor type
  std::vector<BaseBufferedAttr> bufferedAttributes_;
  std::vector<std::u16string> dataSourceKeys_;  // in its section of odbc.ini
  std::optional<BrowseState> browse_;
  std::shared_ptr<TranslationLibrary> translation_;
  SQLUINTEGER translationOption_ = 0;
  std::unique_ptr<BufferPools> pools_;
  std::unique_ptr<Enlistment> enlistment_;
};

}  // namespace odbc
