// Connecting: addresses, keywords from all three sources, failover, prompts and other services.
#include "tests/odbc/dialogs.h"
#include "tests/odbc/site.h"
#include "tests/odbc/tap.h"

namespace stack {
namespace {

using odbc::client::LogonDialogParams;
using testing::Not;
using testing::StartsWith;

// A Connection made with this tag is not yet connected, so a test can make the connecting call
// itself and look at its outcome. A Connected is built straight from its connection string.
const Connection::Later later;

// Joins the texts of the first three records, because one failure can leave several and the text
// sought need not be in the first.
std::string allMessages(const Handle& handle) {
  return handle.message(1) + handle.message(2) + handle.message(3);
}

// One handle goes through all the failures and then connects, so anything a failed attempt leaves
// behind on it shows up at the end.
TEST(Connecting, AWrongAddressIsNamedAndTheHandleConnectsAfterwards) {
  const Site site;
  Connection connection(later);
  const struct {
    std::string keywords, state, text;
  } cases[] = {
      {"Host=/no/such.ini;Port=Local", "08S01", "/no/such.ini"},
      {"Host=" + site.file + ";Port=Remote", "08S01", "Remote"},
      {"Host=" + site.file + ";Port=Local;SDSN=absent", "HY000", "absent"},
      {"Port=Local", "HY000", "No Configuration File"},
      {"Host=" + site.file, "HY000", "No Service Name"},
      {"Host=" + site.file + ";Port=Local;PWD=" + std::string(1537, 'x'), "HY000",
       "Password too long"},
  };
  for (const auto& [keywords, state, text] : cases) {
    // The state is looked for inside the outcome rather than compared with it, since an outcome
    // can list several states, such as "error HY000 08S01".
    EXPECT_THAT(connection.connectTo("DRIVER=Ours;" + keywords),
                AllOf(StartsWith("error"), HasSubstr(state)));
    EXPECT_THAT(allMessages(connection), HasSubstr(text));
  }
  // SQL_DRIVER_COMPLETE lets a driver ask for what is missing, but no user is passed here, so the
  // wrong address must still end in an error. Only the first five characters are compared, which
  // leaves the state open.
  EXPECT_EQ(connection.connectTo("DRIVER=Ours;Host=/no/such.ini;Port=Local", SQL_DRIVER_COMPLETE)
                .substr(0, 5),
            "error");
  ASSERT_EQ(connection.connectTo(site.store()), "ok");
  EXPECT_EQ(connection.rows("SELECT 1"), "1");
  // The seven failed attempts before must not leave the handle marked as dead.
  EXPECT_EQ(connection.get(SQL_ATTR_CONNECTION_DEAD), SQL_CD_FALSE);
}

TEST(Connecting, DoesNotWaitLongForWhoeverHasLockedTheStore) {
  const Site site;
  const Connected first(site.store());
  // The test process itself takes the lock, after the first connection is made and before the
  // second is tried. That is why the message must name the number of this very process.
  platform::File folder = platform::File::open(site.folder.pathOf("data"));
  folder.lock(platform::File::Lock::kExclusive);
  Connection connection(later);
  EXPECT_THAT(connection.connectTo(site.store()), StartsWith("error HYT00"));
  EXPECT_THAT(allMessages(connection), HasSubstr("process " + std::to_string(getpid())));
}

TEST(Connecting, ADataSourceMayHaveAnyPathAndFailsOver) {
  // The file name has a space, a colon, a letter outside ASCII and a character that takes two
  // UTF-16 units. The colon also separates the parts of an entry in AlternateServers, so the paths
  // there stand in quotes.
  const Site site("", "a b:ü😀.ini");
  addDataSource("odd", "Driver=Ours\nHost=" + site.file + "\nPort=Local\n");
  // The main address and the first alternate name files that don't exist, so only the second
  // alternate can answer. Getting there gives a warning, hence "info 01000" for "failing".
  const std::string failover =
      "Driver=Ours\nHost=/no/such.ini\nPort=Local\nConnectionRetryDelay=0\n"
      "AlternateServers=(Host=\"/nor/this.ini\":Port=Local, Host=\"" +
      site.file + "\":Port=Local)\n";
  addDataSource("failing", failover);
  addDataSource("balanced", failover + "LoadBalancing=1\n");
  // With load balancing the good address may or may not be tried first, so "balanced" may give a
  // plain "ok" or the failover warning. It runs three times to give both orders a chance.
  for (const std::string name : {"odd", "failing", "balanced", "balanced", "balanced"}) {
    Connection byName(later), byString(later);
    // The matcher's type is spelled out because both branches of the conditional need a common
    // type, and the plain strings of the other branch convert to it.
    const auto expected = name == "balanced"
                              ? testing::Matcher<std::string>(testing::AnyOf("ok", "info 01000"))
                          : name == "odd" ? "ok"
                                          : "info 01000";
    EXPECT_THAT(byName(SQLConnectW(byName, Wide(name), SQL_NTS, nullptr, 0, nullptr, 0)), expected)
        << byName.message();
    EXPECT_THAT(byString.connectTo("DSN=" + name), expected) << byString.message();
    // Both connections are open at the same time and each answers its own query: "1" and "2" join
    // to "12".
    EXPECT_EQ(byName.rows("SELECT 1") + byString.rows("SELECT 2"), "12");
  }
  // Only a server that cannot be reached makes way for the next.
  Connection refused(later);
  // The file and port are good here and only the data source name is unknown. The server has thus
  // been reached, and the alternate in ASRV must not hide its error.
  EXPECT_EQ(
      refused.connectTo(site.store("SDSN=absent;ASRV=(Host=\"" + site.file + "\":Port=Local)")),
      "error HY000");
}

TEST(Connecting, TheReturnedStringConnectsAgain) {
  const Site site;
  Connection first(later);
  // Nobody has changed a password.
  EXPECT_EQ(first.connectTo(site.provider("DatabaseName=SCHEMA;NewPassword=sesame")), "info 01000");
  // The returned string keeps the keyword in the long form in which it was given and leaves out
  // the new password.
  EXPECT_THAT(first.completed, AllOf(HasSubstr("DatabaseName=SCHEMA"), Not(HasSubstr("DB=")),
                                     Not(HasSubstr("sesame"))));
  // The returned string is used as it stands, so it must hold all that a connection needs.
  const Connected second(first.completed);
}

TEST(Connecting, TheServicesAttributesStandInForKeywords) {
  const Site site("DataSourceFetchNextOnly=1\nDataSourceQueryTimeout=7\nDataSourceWorkArounds=2");
  // The first connection takes its settings from the service alone. The second also says FNO=0,
  // which must win over the service's DataSourceFetchNextOnly=1.
  Connected byService(site.store()), byString(site.store("FNO=0"));
  // The bookmark bit is masked out, as this test makes no claim about it.
  EXPECT_EQ(byService.info(SQL_FETCH_DIRECTION) & ~SQL_FD_FETCH_BOOKMARK, SQL_FD_FETCH_NEXT);
  // 63 is the sum of the six bits 1, 2, 4, 8, 16 and 32: next, first, last, prior, absolute and
  // relative.
  EXPECT_EQ(byString.info(SQL_FETCH_DIRECTION) & ~SQL_FD_FETCH_BOOKMARK, 63);
  EXPECT_EQ(byService.info(SQL_MAX_CATALOG_NAME_LEN), 0);
  // A new statement starts with the service's timeout although the application has set none.
  EXPECT_EQ(Statement(byService).get(SQL_ATTR_QUERY_TIMEOUT), 7);

  const Site untimed("DataSourceQueryTimeout=-1");
  Connected connection(untimed.store());
  // With -1 at the service the application can't set a timeout of its own, and the attempt is
  // refused instead of being silently ignored.
  EXPECT_EQ(Statement(connection).set(SQL_ATTR_QUERY_TIMEOUT, 1), "error HYC00");
}

TEST(Connecting, TheProviderGetsItsLogonValuesAndNoPasswordIsLogged) {
  // It outlives the loop, so its log covers both rounds when it is searched at the end.
  const PrivateDriver driver("Logging", "Logging", "7");
  // The first round uses UID and PWD, the second DBUID and DBPWD. The same prefix goes into the
  // service's logon method and into the connection string, since the two must name the same
  // keywords.
  for (const std::string prefix : {"", "DB"}) {
    const platform::TemporaryFolder folder;
    const Site site("DataSourceLogonMethod=DBMSLogon(" + prefix + "UID," + prefix +
                    "PWD)\nDataSourceIPProperties=log " + folder.pathOf("log"));
    // The stored form of "sesame".
    const Connected connection(site.store("DRIVER=" + driver.path + ";SDSN=memory;" + prefix +
                                          "UID=joe;" + prefix + "PWD=@01#$qxqhmbhlilbfldcqd"));
    // This is the provider's log, not the driver's. It shows that the password arrives in plain
    // form although the connection string held the stored form.
    EXPECT_THAT(platform::readFile(folder.pathOf("log")), HasSubstr("connect joe sesame"));
    EXPECT_THAT(connection.completed, Not(HasSubstr("sesame")));
  }
  // That "Logon" is found proves that the log was written at all. Without it, the two checks for
  // absent passwords would also pass on an empty log.
  EXPECT_THAT(driver.log(),
              AllOf(HasSubstr("Logon"), Not(HasSubstr("sesame")), Not(HasSubstr("@01#$"))));
}

TEST(Connecting, PromptsGoThroughTheDialogLibrary) {
  const Site site("DataSourceLogonMethod=DBMSLogon(UID,PWD)\nDataSourceCustomProperties=A=1;B=2;C");
  std::string seen, cancelAt;
  // Plays the person at the dialogs: it notes each dialog by name, checks what the driver has
  // filled in and stores the answers in the same block.
  User user = [&](std::string_view dialog, LogonDialogParams& block) {
    seen += std::string(dialog) + ' ';
    block.cancelled = dialog == cancelAt;
    if (dialog == "connect") {
      EXPECT_EQ(block.port.load(), u"Local");
      // The strings that start with "DRIVER=Prompting" give no Host, so the connection can only
      // succeed if this answer is used.
      block.host.store(platform::toUtf16(site.file));
    } else {
      EXPECT_EQ(block.wanted, odbc::client::kTakesLogonId);
      EXPECT_EQ(block.logonId.load(), u"joe");
      // The service offers A=1, B=2 and C without a value. CP_A=9 replaces A, b=5 replaces B
      // whatever its case, D=7 is dropped because the service has no D, and C stays empty.
      EXPECT_EQ(block.customProperties.load(), u"A=9;B=5;C=");
      block.password.store(u"typed");
    }
    return 0;
  };
  const auto connect = [&](const std::string& keywords, SQLUSMALLINT completion) {
    Connection connection(later);
    seen.clear();
    // The braces keep the semicolon between b=5 and D=7 from ending the CustomProperties keyword.
    const std::string outcome = connection.connectTo(
        keywords + ";Port=Local;UID=joe;CustomProperties={b=5;D=7};CP_A=9", completion, &user);
    // The typed password is in the returned string exactly when a dialog was shown and the
    // connection succeeded. After a cancel, or when nothing was asked, it must not appear.
    EXPECT_EQ(connection.completed.find("PWD=typed") != std::string::npos,
              outcome == "ok" && !seen.empty());
    return seen + outcome;
  };
  const std::string complete = "DRIVER={Prompting};PWD=x;Host=" + site.file;
  // Host and password are both missing, so both dialogs appear, the address first.
  EXPECT_EQ(connect("DRIVER=Prompting", SQL_DRIVER_COMPLETE), "connect logon ok");
  // Nothing is missing, so no dialog appears. SQL_DRIVER_PROMPT on the next line shows both for
  // the same string.
  EXPECT_EQ(connect(complete, SQL_DRIVER_COMPLETE_REQUIRED), "ok");
  EXPECT_EQ(connect(complete, SQL_DRIVER_PROMPT), "connect logon ok");
  cancelAt = "logon";
  EXPECT_EQ(connect("DRIVER=Prompting", SQL_DRIVER_COMPLETE), "connect logon no data");
  cancelAt = "connect";
  // A cancel in the first dialog ends the attempt, so the logon dialog never follows.
  EXPECT_EQ(connect("DRIVER=Prompting", SQL_DRIVER_COMPLETE), "connect no data");

  Connection without(later);
  // Here no dialog comes up even though a user is passed. The missing address becomes an error
  // that names the keywords to give.
  EXPECT_THAT(without.connectTo("DRIVER=Ours", SQL_DRIVER_COMPLETE, &user), "error HY000");
  EXPECT_THAT(without.message(), HasSubstr("Give Host and Port"));
}

TEST(Connecting, ErrorsAreShownInBoxesAndTheUserIsAskedAgain) {
  const Site site("DataSourceLogonMethod=DBMSLogon(DBUID,DBPWD)"), anonymous;
  // The user's moves, one for each window: "ok", "cancel", "fail", or what to type.
  Lines moves;
  std::string seen;
  User user = [&](std::string_view dialog, LogonDialogParams& block) {
    seen += std::string(dialog) + ' ';
    // When the script has run out the move is "fail", so a window too many ends the attempt and
    // shows in the result instead of asking for ever.
    const std::string move = moves.empty() ? "fail" : moves.front();
    if (!moves.empty()) moves.erase(moves.begin());
    if (dialog == "box") {
      EXPECT_THAT(platform::toUtf8(*block.host.load()), HasSubstr(" Error"));
      EXPECT_TRUE(block.customProperties.load()->starts_with(
          u"[QRM DORV][ODBC Tabulon Data File Local driver]"));
    }
    (dialog == "logon" ? block.dbPassword : block.port).store(platform::toUtf16(move));
    block.cancelled = move == "cancel";
    // A result other than zero tells the driver that the window itself failed, which is not the
    // same as a cancel.
    return move == "fail";
  };
  // This gives two errors: that there is no such service, and that the link has failed.
  const std::string wrongPort = "DRIVER=Prompting;Port=Wrong;Host=" + anonymous.file;
  // A password that is too long fails the database logon.
  const std::string asksUser =
      site.store("DRIVER=Prompting;DBUID=joe;DBPWD=" + std::string(1600, 'p'));
  const std::string asksNothing = anonymous.store("DRIVER=Prompting;SDSN=Broken");
  // Adds a second data source to the existing file, so the first one stays usable for the cases
  // with a wrong port. The new one logs on anonymously, so there is nothing to ask the user that
  // could mend it.
  platform::writeFile(anonymous.file,
                      platform::readFile(anonymous.file) +
                          "[DataSource_2]\nServiceName=Local\nDataSourceName=Broken\n"
                          "DataSourceIPType=Unknown\nDataSourceLogonMethod=Anonymous\n");
  // In the first case each wrong port gives two boxes, one for each error, and then the dialog.
  // "Worse" brings the same two boxes again, and "Local" connects. If a window fails, the attempt
  // ends in an error, and if the user cancels, in "no data".
  const std::tuple<std::string, Lines, const char*> cases[] = {
      {wrongPort, {"ok", "ok", "Worse", "ok", "ok", "Local"}, "box box connect box box connect ok"},
      {wrongPort, {"cancel"}, "box no data"},
      {wrongPort, {"ok", "ok", "cancel"}, "box box connect no data"},
      {wrongPort, {"ok", "fail"}, "box box error HY000 08S01"},
      {wrongPort, {"ok", "ok", "fail"}, "box box connect error HY000"},
      {asksUser + ";Odd=1", {"ok", "right"}, "box logon info 01S00"},
      {asksUser, {"ok", "cancel"}, "box logon no data"},
      {asksNothing, {"ok"}, "box error IM003"},
      {asksNothing, {"cancel"}, "box no data"},
  };
  for (const auto& [text, script, expected] : cases) {
    Connection connection(later);
    moves = script;
    seen.clear();
    const std::string outcome = connection.connectTo(text, SQL_DRIVER_COMPLETE, &user);
    EXPECT_EQ(seen + outcome, expected) << text << connection.message();
  }
}

TEST(Connecting, InformationAndAttributesComeFromTheService) {
  const Site site;
  Connected connection(site.provider());
  EXPECT_EQ(connection.infoText(SQL_DRIVER_VER), "6.0.00.0063");
  EXPECT_EQ(connection.infoText(SQL_DRIVER_NAME), "libodbcdriver.so");
  EXPECT_EQ(connection.infoText(SQL_IDENTIFIER_QUOTE_CHAR), "\"");
  EXPECT_EQ(connection.infoText(SQL_DESCRIBE_PARAMETER), "Y");
  EXPECT_EQ(connection.info(SQL_SCROLL_OPTIONS), SQL_SO_FORWARD_ONLY | SQL_SO_STATIC);
  for (const auto& [function, offered] :
       {std::pair(SQL_API_SQLCOLUMNS, 1), {SQL_API_SQLBROWSECONNECT, 0}}) {
    // Starts with a value that is neither answer, so a call that writes nothing fails the check.
    SQLUSMALLINT supported = 9;
    SQLGetFunctions(connection, function, &supported);
    EXPECT_EQ(supported, offered) << function;
  }
  Connected store(site.store());
  for (Connected* each : {&connection, &store}) {
    // No catalog of this name is created here. What counts is that the name, with its letters
    // outside ASCII, comes back unchanged.
    EXPECT_EQ((*each)(SQLSetConnectAttrW(*each, SQL_ATTR_CURRENT_CATALOG, Wide("größe"), SQL_NTS)),
              "ok");
    EXPECT_EQ(each->infoText(SQL_DATABASE_NAME), "größe");
  }
}

TEST(Connecting, EnableDescribeParamHoldsForOneKindOfDatabase) {
  const Site site("DataSourceDescribeParam=Disabled");
  // The string asks for the feature with EDP=1, but the answer stays "N" for the database as it
  // is.
  EXPECT_EQ(Connected(site.store("EDP=1")).infoText(SQL_DESCRIBE_PARAMETER), "N");

  // Builds a name as it stands in the reply: one byte with the length in bytes, then the UTF-16
  // units. Six letters give a 12 and twelve bytes, thirteen in all.
  const auto onWire = [](std::u16string_view text) {
    return static_cast<char>(2 * text.size()) +
           std::string(reinterpret_cast<const char*>(text.data()), 2 * text.size());
  };
  Tap tap;
  tap.damage = [&, own = onWire(u"Lumenforge"), other = onWire(u"Oracle")](Verb verb,
                                                                           std::string& reply) {
    if (verb != Verb::Provide || reply.find(own) == reply.npos) return;
    reply.replace(reply.find(own), own.size(), other);
    // Keeps the reply at its old length. The names take 21 and 13 bytes, so eight zero bytes go in
    // just before the last byte, which stays last.
    reply.insert(reply.size() - 1, own.size() - other.size(), '\0');
  };
  // The engine doesn't know the statement that sets the form of dates.
  EXPECT_EQ(Connection(later).connectTo(site.store("EDP=1")), "error 42000");
  // From here on the tap answers this verb itself with a fixed body, so the connection string that
  // has just failed now succeeds.
  tap.bodies[Verb::NImmediate] = std::string(3, '\0');
  Connected connection(site.store("EDP=1"));
  Statement statement(connection);
  ASSERT_EQ(statement.prepare("SELECT 1 FROM LF_TYPES WHERE DATA_TYPE = ?"), "ok");
  SQLSMALLINT type = 0;
  SQLULEN size = 0;
  EXPECT_EQ(statement(SQLDescribeParam(statement, 1, &type, &size, nullptr, nullptr)), "ok");
  EXPECT_EQ(std::pair(type, size), std::pair(SQLSMALLINT{SQL_VARCHAR}, SQLULEN{999}));
}

TEST(Connecting, TransactionsEndAtTheProvider) {
  const Site site;
  Connected connection(site.provider());
  connection.run("CREATE TABLE t (a INTEGER)");
  ASSERT_EQ(connection.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "ok");
  EXPECT_EQ(connection.get(SQL_ATTR_AUTOCOMMIT), SQL_AUTOCOMMIT_OFF);
  // SQL_COMMIT is 0 and SQL_ROLLBACK is 1, and each round inserts its own number. Only the 0 may
  // be left at the end.
  for (const SQLSMALLINT completion : {SQL_COMMIT, SQL_ROLLBACK}) {
    connection.run("INSERT INTO t VALUES (" + std::to_string(completion) + ")");
    EXPECT_EQ(connection(SQLEndTran(SQL_HANDLE_DBC, connection, completion)), "ok");
  }
  EXPECT_EQ(connection.rows("SELECT a FROM t"), "0");
}

TEST(Connecting, AnOlderServiceIsAskedLessOrRefused) {
  const Site site;
  Tap tap;
  tap.handshake[HandshakeItem::ServerVersion] = 0x5020000;
  {
    Connected connection(site.store());
    EXPECT_EQ(connection.infoText(SQL_DESCRIBE_PARAMETER), "N");
    EXPECT_EQ(connection.infoText(SQL_MULTIPLE_ACTIVE_TXN), "Y");
    EXPECT_EQ(connection.rows("SELECT 1, N'wide'"), "1,wide");
    Statement keys(connection);
    EXPECT_EQ(keys(SQLForeignKeysW(keys, nullptr, 0, nullptr, 0, Wide("t"), SQL_NTS, nullptr, 0,
                                   nullptr, 0, nullptr, 0)),
              "ok");
  }
  Connection connection(later);
  tap.handshake = {{HandshakeItem::ServerVersion, 0x4090000}};
  EXPECT_EQ(connection.connectTo(site.store()), "error HY000");
  EXPECT_THAT(connection.message(), HasSubstr("too old"));
  // The assignment replaces the whole map, so the old version is no longer reported and only the
  // type of the server is wrong.
  tap.handshake = {{HandshakeItem::ServerType, 2}};
  EXPECT_EQ(connection.connectTo(site.store()), "error HY000");
  EXPECT_THAT(connection.message(), HasSubstr("not a database service"));
}

// What matters is that the sanitizers stay silent, and that a failure is never without a record.
TEST(Connecting, ACutOrDamagedReplyGivesADiagnostic) {
  const Site site;
  Tap tap;
  Connected connection(site.store());
  connection.run(
      "CREATE TABLE t (a BIGINT, b NUMERIC(9,2), c CHAR(3), d WVARCHAR(3), e TIMESTAMP, f "
      "LONGVARCHAR)");
  connection.run("INSERT INTO t VALUES (1, 2.5, 'c', N'd', {ts '2024-01-02 03:04:05'}, 'f')");
  for (const Verb target : {Verb::ExecDirect, Verb::Fetch, Verb::PartialFetch}) {
    // 0 cuts the reply short at the chosen byte. The other two flip its lowest or its highest bit.
    for (const int change : {0, 0x01, 0x80}) {
      bool wasReached = true;
      // Each pass damages one byte further on, and the loop ends after the first pass in which no
      // reply was long enough. With a longest reply of three bytes, the passes 0, 1 and 2 do
      // damage and pass 3 is the last.
      for (size_t at = 0; std::exchange(wasReached, false); ++at) {
        tap.damage = nullptr;
        Statement statement(connection);
        statement.set(SQL_ATTR_MAX_ROWS, 9);  // opens its cursor, whose number is not to be damaged
        tap.damage = [&](Verb verb, std::string& reply) {
          // The length is checked before the flag is set, so a reply that is too short doesn't
          // count as reached. The flag then keeps later replies of the same pass whole.
          if (verb != target || at >= reply.size() || std::exchange(wasReached, true)) return;
          change ? void(reply[at] ^= change) : reply.resize(at);
        };
        std::string outcome = statement.run("SELECT * FROM t");
        if (!outcome.starts_with("error")) {
          SQLSMALLINT columns = 0;
          SQLNumResultCols(statement, &columns);
          // A damaged reply may announce no columns at all, and then there are no rows to read.
          if (columns > 0) outcome = statement.rows();
        }
        // An outcome that ends in the bare word "error" has no state after it, which means that no
        // record was left.
        EXPECT_THAT(outcome, Not(testing::EndsWith("error")));
        // A cut must always be noticed. A flipped bit may only change a value, so there an outcome
        // without an error is accepted.
        if (wasReached && !change) {
          EXPECT_THAT(outcome, HasSubstr("error")) << at;
        }
      }
    }
  }
  tap.damage = nullptr;
  EXPECT_EQ(connection.rows("SELECT a FROM t"), "1");
}

}  // namespace
}  // namespace stack
