#include "engine/distributed/odbc/odbc_session.h"

#include <atomic>
#include <cstdlib>
#include <cstring>

#include "engine/distributed/odbc/connection_end.h"
#include "engine/distributed/odbc/odbc_values.h"
#include "engine/distributed/odbc/sqlite_guard.h"
#include "engine/distributed/sql_writer.h"
#include "platform/text.h"
#include "platform/time_zone.h"

namespace engine {
namespace {

using platform::toUtf16;

constexpr int64_t kMillisecondsTrusted = 1000;
// How long a second connection may take to be made, through which a statement is cancelled.
constexpr int kSecondsToConnect = 5;

// SQLite files that were seen to be. As part of the connect text, their number keeps unixODBC from
// giving a pooled connection to one.
std::atomic<size_t> replacedFiles;

const OdbcHandle& usingOdbc3(const OdbcHandle& environment) {
  environment.check(
      odbc().SetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, numberArgument(SQL_OV_ODBC3), 0));
  return environment;
}

}  // namespace

int64_t TextRow::number(size_t column) const {
  return std::atoll(platform::toUtf8(text(column)).c_str());
}

OdbcSession::OdbcSession(const std::u16string& database)
    : database(database),
      environment(SQL_HANDLE_ENV, this->database),
      connection(SQL_HANDLE_DBC, this->database, &usingOdbc3(environment)) {}

OdbcSession::~OdbcSession() {
  keptStatements.clear();
  idleStatement_.reset();
  // In a forked child this would end the parent's connection to a server. SQLite would take itself
  // for the last one that has the file open, and delete the log with what others have written.
  if (!dialect->isOurs && process_ != getpid()) {
    connection.release();
    environment.release();
    return;
  }
  endConnection(connection.release(), environment.release());
}

// ---- Connecting

void OdbcSession::connect(const ConnectionInformation& information) {
  schema = information.schema;
  logOnAndFindDialect(information.connectString);
  if (!dialect->askUnicode.empty() && answerTo(dialect->askUnicode) != u"1") {
    odbc().Disconnect(connection);
    logOn(std::string(dialect->neededOptions) + information.connectString +
          std::string(dialect->unicodeWords));
  }
  if (!dialect->sessionSetup.empty()) rowsOf(toUtf16(dialect->sessionSetup));
  // Whoever names a zone has his reasons.
  const std::string words = platform::toLower(information.connectString);
  if (words.find("timezone") == words.npos && words.find("time_zone") == words.npos)
    enterTimeZone();
  takesAllTexts = dialect->askEncoding.empty() || answerTo(dialect->askEncoding) == u"UTF8";
  enterSchema();
  prepareCancel(information.connectString);
  // Only now, since a database whose connect is cancelled would stay out of reach.
  user_ = information.user;
  trust();
}

// unixODBC may pool connections, and then gives one with the same text, as its last user has left
// it: in another schema, or with the application's settings. So the text says whose it is, in a
// word that drivers know or pass over.
void OdbcSession::logOn(const std::string& givenString) const {
  const size_t use = dialect->isInProcess ? SqliteFile::markIn(givenString) + replacedFiles : 0;
  const std::string connectString =
      formatted("Description=Tabulon %zx;", std::hash<std::u16string>()(schema) + use) +
      givenString;
  std::optional<SqliteGuard> guard;
  if (dialect->isInProcess) guard.emplace();
  // As Dialect::encoding says, a path with an umlaut would else be that of another file.
  const bool isNarrow = dialect->encoding == Dialect::Encoding::kUtf8;
  const SQLRETURN status =
      isNarrow ? odbc().DriverConnect(connection, nullptr, argument(connectString), SQL_NTS,
                                      nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT)
               : odbc().DriverConnectW(connection, nullptr, argument(toUtf16(connectString)),
                                       SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
  if (!SQL_SUCCEEDED(status) && dialect->isInProcess) {
    OdbcHandle::Diagnostics said = connection.diagnostics();
    said.text +=
        " (Its Database must be the whole path of a file that is there, which you may read.)";
    connection.fail(said);
  }
  connection.check(status);
  if (guard && !guard->takeFunctions()) refuseDriver();
}

void OdbcSession::refuseDriver() {
  failWithText(
      Message::General,
      "Its driver or its SQLite isn't Debian's, and would let the file read and write yours.");
}

// Some dialects need words of their own in the connection string, which may hide behind a DSN whose
// database it means. So the dialect is guessed, and a wrong guess costs a second connect.
void OdbcSession::logOnAndFindDialect(const std::string& connectString) {
  const std::string words = platform::toLower(connectString);
  const auto hasWord = [&](const char* word) { return words.find(word) != words.npos; };
  // Whoever gives a Timeout wants the driver to wait as long as that. Otherwise SQLite's must be
  // told not to sleep before it connects, as it sleeps there, too.
  const bool repeats = !hasWord("timeout=");
  const auto wordsFor = [&](const Dialect& each) {
    return std::string(each.neededOptions) + std::string(repeats ? each.shortSleep : "");
  };
  dialect = &dialectOf(hasWord("sqlite") ? "SQLite" : hasWord("maria") ? "MariaDB" : "");
  const std::string guess = wordsFor(*dialect);
  const size_t fileBefore = SqliteFile::markIn(connectString);
  logOn(guess + connectString);
  char product[kMaxNameLength] = {};
  SQLSMALLINT length;
  connection.check(odbc().GetInfo(connection, SQL_DBMS_NAME, product, sizeof product - 1, &length));
  dialect = &dialectOf(product);
  if (wordsFor(*dialect) != guess) {
    odbc().Disconnect(connection);
    logOn(wordsFor(*dialect) + connectString);
  }
  if (repeats) lockWait.lockedError = dialect->lockedError;
  if (!dialect->isInProcess) return;
  {
    const OdbcHandle statement(SQL_HANDLE_STMT, database, &connection);
    if (SQL_SUCCEEDED(prepareResult(statement, u"SELECT blob_import('')"))) refuseDriver();
  }
  findFile();
  if (file_->isReallyOpen() && SqliteFile::markIn(connectString) == fileBefore) return;
  odbc().Disconnect(connection);
  ++replacedFiles;
  logOn(wordsFor(*dialect) + connectString);
  findFile();
}

void OdbcSession::findFile() {
  constexpr size_t kPath = 3;
  file_.emplace(platform::toUtf8(rowsOf(u"PRAGMA database_list").at(0).text(kPath)));
}

void OdbcSession::requireOwnProcess() const {
  // Opening the new one here could write into it what others are just changing in the old one.
  if (file_ && file_->isReplaced()) {
    ++replacedFiles;
    failWithState("08S01", formatted("Database %ls: another file has replaced the one that is "
                                     "open. Connect anew.",
                                     database));
  }
  if (!dialect->isInProcess || process_ == getpid()) return;
  failWithState("08S01", formatted("Database %ls: this process was forked after its connection was "
                                   "made, which is the parent's. Connect after the fork.",
                                   database));
}

void OdbcSession::requireLocks() {
  requireOwnProcess();
  // Only with a log is a file locked for as long as it is open.
  if (!file_ || !file_->isInherited() || rowsOf(u"PRAGMA journal_mode").at(0).text(1) != u"wal")
    return;
  failWithState(
      "HY000",
      formatted(
          "Database %ls: this process was forked while its parent had the "
          "file open, so that it would miss what others write, and lose "
          "what it writes itself. Close such connections before you fork, and "
          "have none pooled, or start the process anew, as Python's multiprocessing does with "
          "'spawn'.",
          database));
}

// NOW() is this machine's time here, and so would have to be that of a column's default there. A
// server may not know the machine's zone by its name. Its own may then be the same, or the present
// offset may hold all year. That is told by the clocks of some years. Otherwise that offset is only
// right for NOW().
void OdbcSession::enterTimeZone() {
  if (dialect->enterTimeZone.empty()) return;
  constexpr int kQuarters = 24, kSecondsOfQuarter = 91 * 86400;
  std::string query = "SELECT CONCAT('', ", expected;
  for (time_t time = std::time(nullptr), i = 0; i < kQuarters; ++i, time -= kSecondsOfQuarter) {
    query += (i > 0 ? ", " : "") + formatted(dialect->askClock, time);
    expected += platform::localClock(time);
  }
  query += ")";
  const std::string zone = platform::timeZoneName();
  for (const std::string& each : {zone, std::string(), platform::presentUtcOffset()}) {
    const std::u16string name = quotedForDatabase(toUtf16(each), '\'');
    const auto enter = [&] { rowsOf(toUtf16(formatted(dialect->enterTimeZone, name))); };
    if ((each.empty() || succeedsQuietly(enter)) && answerTo(query) == toUtf16(expected)) return;
  }
  presentOffset_ = platform::presentUtcOffset();
  zoneFailure = formatted(
      "Database %ls: its times would be hours off, as it has no time zone %s "
      "like this machine's. %s",
      database, zone, formatted(dialect->zoneHint, presentOffset_));
}

void OdbcSession::enterSchema() {
  if (schema.empty() && !dialect->askSchema.empty()) {
    schema = answerTo(dialect->askSchema);
    if (schema.empty())
      failWithText(Message::General, "Neither its Connect nor a Schema says where its tables are.");
  } else if (!schema.empty() && !dialect->enterSchema.empty()) {
    // It would end the text there, and whoever may write the list could add statements.
    constexpr char kQuote[] = "$$";
    if (dialect->enterSchema.find(kQuote) != std::string_view::npos &&
        platform::toUtf8(schema).find(kQuote) != std::string::npos)
      failWithText(Message::General, "Its Schema may not have $$ in its name.");
    rowsOf(toUtf16(formatted(dialect->enterSchema, quotedForDatabase(schema))));
    // PostgreSQL passes over one that isn't there, and would only lack its tables.
    if (dialect->findsOtherSchemas && answerTo(dialect->askSchema) != schema)
      failWithText(Message::General,
                   formatted("It has no schema %ls that its user may read.", schema));
  }
}

void OdbcSession::prepareCancel(const std::string& connectString) {
  if (dialect->isInProcess)
    watch.cancelledInstead = idleStatement_.emplace(SQL_HANDLE_STMT, database, &connection);
  if (!dialect->endCancelled.empty()) {
    watch.afterCancel = [this] {
      const auto runs = [this](std::string_view text) {
        return succeedsQuietly([&] {
          const OdbcHandle handle(SQL_HANDLE_STMT, database, &connection);
          handle.check(odbc().ExecDirect(handle, argument(std::string(text)), SQL_NTS));
        });
      };
      // Otherwise a ROLLBACK would only end the results that are open.
      if (!runs("SELECT 1")) runs(dialect->endCancelled);
      mayBeInTransaction = openCursors > 0;
    };
  }
  if (dialect->askSession.empty()) return;
  const std::u16string session = answerTo(dialect->askSession);
  watch.prepareOtherCancel = [name = database, connectString,
                              cancel = toUtf16(formatted(dialect->cancelSession, session))] {
    std::function<void()> ready;
    succeeds([&] {
      const auto other = std::make_shared<OdbcSession>(name);
      other->connection.check(odbc().SetConnectAttr(other->connection, SQL_ATTR_LOGIN_TIMEOUT,
                                                    numberArgument(kSecondsToConnect), 0));
      other->logOn(connectString);
      ready = [other, cancel] { succeeds([&] { other->rowsOf(cancel); }); };
    });
    return ready;
  };
}

// ---- Asking

SQLRETURN OdbcSession::prepare(const OdbcHandle& statement, const std::u16string& text) const {
  return dialect->encoding == Dialect::Encoding::kUtf8
             ? odbc().Prepare(statement, argument(platform::toUtf8(text)), SQL_NTS)
             : odbc().PrepareW(statement, argument(text), SQL_NTS);
}

SQLRETURN OdbcSession::prepareResult(const OdbcHandle& statement,
                                     const std::u16string& query) const {
  SQLSMALLINT count;
  const SQLRETURN status = prepare(statement, query);
  return SQL_SUCCEEDED(status) ? odbc().NumResultCols(statement, &count) : status;
}

SQLRETURN OdbcSession::describing(const OdbcHandle& handle,
                                  const std::function<SQLRETURN()>& call) {
  DamStmt* const asker = user_ ? user_->describedFor : nullptr;
  mayBeInTransaction |= openCursors > 0;
  ++failures;  // unless it succeeds
  const SQLRETURN status = lockWait.run(
      handle, [&] { return asker ? watch.run(*asker, handle, call) : call(); },
      [&] { checkAsker(); });
  failures -= SQL_SUCCEEDED(status);
  return status;
}

bool OdbcSession::isLost() {
  const bool isTrusted = coarseMilliseconds() < nextLook_ && failures == failuresBefore_;
  if (dialect->isInProcess || openCalls > 0 || isTrusted) return false;
  // Since last night NOW() may be an hour off there.
  if (!zoneFailure.empty() && presentOffset_ != platform::presentUtcOffset()) return true;
  const size_t known = currentErrors().size();
  const bool answers = succeeds([&] { rowsOf(u"SELECT 1"); });
  const bool isLost = !answers && currentErrors().at(known).sqlState.starts_with("08");
  currentErrors().resize(known);
  if (!isLost) trust();
  return isLost;
}

void OdbcSession::trust() {
  nextLook_ = coarseMilliseconds() + kMillisecondsTrusted;
  failuresBefore_ = failures;
}

void OdbcSession::checkAsker() const {
  if (user_ && user_->describedFor) user_->describedFor->checkCancelAndTimeout();
}

std::vector<TextRow> OdbcSession::rowsAfter(const std::function<SQLRETURN(SQLHSTMT)>& ask,
                                            bool canBeCancelled) {
  const OdbcHandle handle(SQL_HANDLE_STMT, database, &connection);
  const SQLRETURN status =
      canBeCancelled ? describing(handle, [&] { return ask(handle); }) : ask(handle);
  try {
    handle.check(status);
  } catch (const Failure&) {
    const int error = handle.nativeError();
    if (error && error == dialect->brokenViewError) throw BrokenView{};
    throw;
  }
  SQLSMALLINT count = 0;
  handle.check(odbc().NumResultCols(handle, &count));
  std::vector<TextRow> rows;
  std::string bytes;
  while (count > 0 && handle.check(odbc().Fetch(handle))) {
    TextRow& row = rows.emplace_back();
    for (int column = 1; column <= count; ++column) {
      std::u16string& text = row.values.emplace_back();
      const bool wide = !dialect->exchangesUtf8;
      if (!readWhole(handle, column, cTypeOf(wide ? SQL_WVARCHAR : SQL_VARCHAR), bytes)) continue;
      if (!wide) {
        text = toUtf16(bytes);
        continue;
      }
      text.resize(bytes.size() / sizeof(char16_t));
      std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    }
  }
  return rows;
}

std::vector<TextRow> OdbcSession::rowsOf(const std::u16string& text) {
  return rowsAfter([&](SQLHSTMT handle) {
    return dialect->encoding == Dialect::Encoding::kUtf8
               ? odbc().ExecDirect(handle, argument(platform::toUtf8(text)), SQL_NTS)
               : odbc().ExecDirectW(handle, argument(text), SQL_NTS);
  });
}

std::u16string OdbcSession::answerTo(std::string_view query) {
  return rowsOf(toUtf16(query)).at(0).text(1);
}

}  // namespace engine
