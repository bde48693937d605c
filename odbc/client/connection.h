// The driver's connection. An attempt to connect has two halves: the service logon opens a session
// and learns the data source's attributes, which then count as keywords; the database logon follows
// once the framework has read all keywords.
//
// The functions are spread over files by subject: connecting.cpp, connection.cpp (information,
// attributes and transactions) and data_types.cpp.
#pragma once

#include "odbc/client/server_information.h"
#include "odbc/framework/connection/translation_library.h"
#include "platform/callback.h"

namespace odbc::client {

struct LogonDialogParams;

class CorvantisConnection final : public BaseConnection {
 public:
  explicit CorvantisConnection(BaseEnv& environment);

  // ---- For statements, on any thread ----

  Session& session() const { return *session_; }
  // Fills the framework's type table, unless that is done.
  [[nodiscard]] bool cacheTypeInfo();
  // The type of a described column.
  std::shared_ptr<const BaseTypeInfo> findTypeRecord(const CCDescription& column);
  bool isUnsignedType(SQLSMALLINT sqlType) const;
  // Passes UTF-8 text through the translation library, if one is loaded.
  [[nodiscard]] bool translateText(TranslationLibrary::Direction direction, std::string& text);
  // A text as the service is to get it, and one of the service's as the application is to see it.
  [[nodiscard]] bool toDataSourceText(std::u16string_view text, std::string& sent);
  [[nodiscard]] bool toDriverText(std::string_view received, std::u16string& text);

  DriverSwitches switches;
  ServerInformation server;
  int32_t bytesPerChar = 4;                 // the most, of the text that the client is given
  CodePage serverCodePage = kCodePageUtf8;  // of the text on the wire

 private:
  enum class Attempt { kMade, kFailed, kPostponed };

  std::unique_ptr<BaseStatement> createStatement() override;
  std::u16string getDriverName() override;
  std::u16string getDriverResourceStrW(MessageId id) override;
  std::string getDriverResourceStr(MessageId id) override;
  // The service reads escape clauses itself.
  bool translateEscapes(std::u16string&, EscapeMode, EscapeSummary&) override { return true; }
  bool entryHook() override {
    firstAttemptDone_ = false;
    return true;
  }

  // connecting.cpp
  bool prepareConnect(SQLHWND window, SQLUSMALLINT completion, bool& cancelled,
                      KvValueParserW* dictionary) override;
  bool readDriverAttributes(KvValueParserW* dictionary) override;
  bool openDriverConnection() override;
  bool driverConnectPrompt(SQLHWND window, SQLUSMALLINT completion,
                           KvValueParserW& dictionary) override;
  bool closeDriverConnection() override;
  KvValueParserW* getDataSourceDictionary() override { return &serverDataSource_.keywords; }
  std::span<const FailoverKeyword> failoverKeywords() override;
  // Makes the attempt; after a failure shows its errors and repeats it with a prompt, as far as
  // `completion` allows. True, without diagnostics, also when the user has cancelled.
  bool withErrorBoxes(SQLHWND window, SQLUSMALLINT completion, bool& cancelled, bool canAskAgain,
                      platform::Callback<bool(SQLUSMALLINT completion)> attempt);
  bool logon(SQLHWND window, SQLUSMALLINT completion, bool& cancelled);
  void takeOverCredentials(const svclayer::AttributeList& sent,
                           const svclayer::AttributeList& returned);
  void reportPasswordChange();
  bool failNamingPasswordChange();
  void forgetPasswordChange();
  bool finishAttempt(KvValueParserW* dictionary);
  uint32_t logonKinds() const;
  bool databaseLogon(SQLHWND window, SQLUSMALLINT completion, uint32_t kinds, bool& cancelled);
  bool learnDatabase();
  bool checkDescribeParam();

  // connection.cpp
  bool driverGetInfo(SQLUSMALLINT type, InfoValue& value) override;
  bool isFunctionSupported(SQLUSMALLINT function, bool& supported) override;
  bool getConnectAttrValue(SQLINTEGER attribute, BaseOutString& output) override;
  bool setConnectAttrValue(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) override;
  bool driverEndTran(SQLSMALLINT completion) override;
  bool getXaOpenInfo(std::string& openString, std::string& library) override;
  bool beforeXaOpen() override;
  bool afterXaOpen(const std::string& openString) override;
  OptionalText currentCatalogOfServer();

  // data_types.cpp
  bool loadTypeInfo(Handle cursor);

  // A resource manager of the XA switch may share it, and may outlive the connection.
  std::shared_ptr<Session> session_ = std::make_shared<Session>();
  LogonKeywords keywords_;
  ServerDataSource serverDataSource_;
  std::u16string driverName_;                      // its section of odbcinst.ini
  OptionalText pendingLogonId_, pendingPassword_;  // as the authentication changed them

  // A connect changes a password once, however many attempts it makes.
  struct PasswordChange {
    std::vector<OptionalText> given;  // by which the same connect is known when it comes again
    OptionalText password, hostPassword;
    std::vector<BaseError> warnings;
  };
  std::optional<PasswordChange> passwordChange_;
  // The driver manager ends this object when its connect fails, and pyodbc then connects once more
  // with the old password. So the last change of a connect that has not succeeded outlives it.
  static inline std::mutex lastChangeLock_;
  static inline std::optional<PasswordChange> lastChange_;
  std::vector<OptionalText> given_;

  bool firstAttemptDone_ = false;  // in the function that is running
  Attempt attempt_ = Attempt::kFailed;
  BaseErrorList attemptDiagnostics_{this};  // kept for the moment at which failover looks at them

  std::mutex typesLock_;
  std::vector<std::shared_ptr<const BaseTypeInfo>> ownTypes_;  // as descriptions showed them
  std::vector<std::u16string> createParamTexts_;               // from kFirstTypeText on
};

}  // namespace odbc::client
