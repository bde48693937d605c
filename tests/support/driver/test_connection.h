// The test driver: the framework with a data source in memory behind it, a fresh one for each
// connection. It can act as any driver that the framework allows for, by these keywords:
//
// - With, Without: capabilities to switch on and off, as in With={positionedUpdate,asyncSupported}
// - Info: numeric answers of SQLGetInfo, as in Info={23:0,167:7}
// - ArrayMode: a ParameterArrayMode
// - DescribeLate=1: a result is described only when somebody asks
// - OwnSetPos=1: SQLSetPos is not left to the framework
// - OuterJoins: an OuterJoinStyle, from 1; otherwise they keep the standard form
// - Host, Port: a host named "down..." cannot be reached, and "refusing" refuses the logon
// - XaLibrary: the library with the XA switch
// - Control: the address of a `Control`
//
// Without keywords it has the capabilities of the real driver, and static cursors that it scrolls.
#pragma once

#include "odbc/base/threads.h"
#include "odbc/framework/statement/statement.h"
#include "tests/support/driver/control.h"
#include "tests/support/driver/database.h"

namespace testdriver {

class TestConnection final : public odbc::BaseConnection {
 public:
  explicit TestConnection(odbc::BaseEnv& environment);

  // Notes the call of a hook; false when it is to fail.
  bool enter(const char* hook, const std::string& detail = "");
  bool isWatched() const { return control_; }
  // Runs `work` alone on the database, and posts what it throws.
  bool withDatabase(const std::function<void(Database&)>& work);

  odbc::ParameterArrayMode arrayMode{};
  bool describeLate = false;
  bool ownSetPos = false;

 private:
  using Lookup = std::function<std::string(const char* longName, const char* shortName)>;
  Lookup lookupIn(odbc::KvValueParserW* dictionary);
  Lookup lookupIn(odbc::KvValueParser* dictionary);
  bool readKeywords(const Lookup& lookup);

  std::unique_ptr<odbc::BaseStatement> createStatement() override;
  std::u16string getDriverName() override { return u"libtestdriver.so"; }
  std::u16string getDriverResourceStrW(odbc::MessageId id) override;
  std::string getDriverResourceStr(odbc::MessageId id) override;
  bool driverGetInfo(SQLUSMALLINT type, odbc::InfoValue& value) override;

  bool prepareConnect(SQLHWND, SQLUSMALLINT, bool& cancelled,
                      odbc::KvValueParserW* dictionary) override;
  bool readDriverAttributes(odbc::KvValueParserW* dictionary) override {
    return readKeywords(lookupIn(dictionary));
  }
  bool readDriverAttributesNarrow(odbc::KvValueParser* dictionary) override {
    return readKeywords(lookupIn(dictionary));
  }
  bool openDriverConnection() override;
  bool driverConnectPrompt(SQLHWND, SQLUSMALLINT, odbc::KvValueParserW&) override {
    return openDriverConnection() && completeConnect();
  }
  bool driverConnectPromptNarrow(SQLHWND, SQLUSMALLINT, odbc::KvValueParser&) override {
    return openDriverConnection() && completeConnect();
  }
  bool closeDriverConnection() override;
  std::span<const odbc::FailoverKeyword> failoverKeywords() override;
  odbc::KvValueParserW* getDataSourceDictionary() override { return &own_; }
  odbc::KvValueParser* getDataSourceDictionaryNarrow() override { return &ownNarrow_; }
  bool browseConnectStep(odbc::KvValueParserW& dictionary) override;

  bool translateEscapes(std::u16string& text, odbc::EscapeMode mode,
                        odbc::EscapeSummary& summary) override;
  bool formatEscapeW(const odbc::EscapeClauseW& clause, std::u16string& replacement) override;
  bool formatEscape(const odbc::EscapeClause& clause, std::string& replacement) override;

  bool beginTransaction() override { return enter("begin"); }
  bool driverEndTran(SQLSMALLINT completion) override {
    return enter(completion == SQL_COMMIT ? "commit" : "rollback");
  }
  bool getXaOpenInfo(std::string& openString, std::string& library) override;
  bool enlistInDtc(platform::Transaction* transaction) override {
    return enter(transaction ? "enlist" : "unenlist");
  }
  bool enlistInXa() override { return enter("enlistInXa"); }
  bool unenlistFromXa() override { return enter("unenlistFromXa"); }
  odbc::KvWorker* getEnlistWorker() override { return &worker_; }

  odbc::KvValueParserW own_;
  odbc::KvValueParser ownNarrow_;
  Control* control_ = nullptr;
  std::string server_, xaLibrary_;
  int outerJoins_ = 0;
  std::vector<odbc::InfoRow> info_;
  odbc::KvWorker worker_;
  std::mutex databaseLock_;
  Database database_;
};

std::unique_ptr<odbc::BaseStatement> createTestStatement(TestConnection& connection);

}  // namespace testdriver
