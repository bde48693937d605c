// What a provider is told about transactions, and what becomes of the rows.
#include "sqlengine_provider.h"
#include "tests/engine/provider/fixture.h"

namespace {

// Checks which transaction calls the provider receives and which rows survive, for autocommit,
// nested, distributed and XA transactions. SetUp() connects, opens a carrier statement and gets
// the driver's connection handle from it; commands then go in as text through command() or xa(),
// or directly through the driver functions. told() returns the events that start with one of these
// prefixes and drops the rest of the log, so each expectation covers what happened since the last
// look.
const Strings kTransactionEvents = {"begin", "commit", "rollback", "prepare", "xa "};

// A test must not call connect() again, since it would destroy the database that carrier and hdbc
// belong to.
class Transactions : public ProviderTest {
 protected:
  void SetUp() override {
    // The primary key of t is what the tests use to make an insert fail.
    connect("support XA; series s 5; procedure put, in a INTEGER, insert t, rows s",
            {"CREATE TABLE t (a INTEGER PRIMARY KEY)"});
    carrier.emplace(*database, "SELECT 1");
    // The connection handle comes from the carrier's query, so the carrier must exist first.
    dam_getInfo(nullptr, sqldrv_getQuery(carrierHandle()), DAM_INFO_HDBC, &hdbc, sizeof hdbc,
                nullptr);
  }

  DAM_HDRVSTMT carrierHandle() { return reinterpret_cast<DAM_HDRVSTMT>(carrier->handle()); }
  std::string command(const std::string& text) {
    // The carrier is passed to failureOf() as well, so that errors recorded on its statement are
    // found.
    return failureOf(sqldrv_set_info(hdbc, carrierHandle(), text.c_str()), &*carrier);
  }
  // The branch is "AB", "C".
  std::string xa(const std::string& verb, const std::string& flagsAndOptions = "") {
    // All three numbers are hexadecimal: 1f is the format 31, 4142 the bytes of "AB" and 43 that
    // of "C". Flags and options follow the slash.
    return command("XA " + verb + " X=1f,4142,43/" + flagsAndOptions);
  }
  template <class T>
  T information(int item) {
    // Starts zeroed, so a test never compares leftover memory.
    T value{};
    EXPECT_EQ(dam_getInfo(hdbc, nullptr, item, &value, sizeof value, nullptr), DAM_SUCCESS);
    return value;
  }

  void insert(int a) { database->execute("INSERT INTO t VALUES (" + std::to_string(a) + ")"); }
  Strings contents() { return rows("SELECT a FROM t"); }
  Strings told() { return events(kTransactionEvents); }

  // Declared in the derived class and so destroyed before the database, whose connection it uses.
  std::optional<Statement> carrier;
  DAM_HDBC hdbc = nullptr;
};
ON_BOTH_WIDTHS(Transactions);

TEST_P(Transactions, AutocommitCommitsWhatSucceedsAndUndoesWhatFails) {
  // The insert and the query together log one commit and one begin: reading alone ends no
  // transaction.
  insert(1);
  contents();
  EXPECT_THAT(told(), ElementsAre("commit", "begin"));

  // Row 0 goes in before row 1 meets the existing key. The rollback must take 0 out again, and the
  // last check would show it if it stayed.
  EXPECT_THAT(errorOf("INSERT INTO t SELECT num FROM s"), HasSubstr("23000"));  // at its second row
  EXPECT_THAT(told(), ElementsAre("rollback", "begin"));

  // When the commit itself fails, the engine rolls back and begins anew, so neither 2 nor 3 is
  // kept.
  script("at commit, error");
  EXPECT_THAT(errorOf("INSERT INTO t VALUES (2)"), HasSubstr("Scripted failure at commit"));
  EXPECT_THAT(told(), ElementsAre("commit", "rollback", "begin"));
  script("at commit, status 1");
  EXPECT_EQ(database->errorOf("INSERT INTO t VALUES (3)").nativeError, 10300);
  insert(4);
  EXPECT_THAT(contents(), ElementsAre("1", "4"));
}

TEST_P(Transactions, ACallCommitsWhenItsCursorCloses) {
  Statement call(*database, "{CALL put(1)}");
  call.execute();
  call.rows();
  // Reading the rows to their end is not enough to commit; closing the cursor is.
  EXPECT_THAT(told(), IsEmpty());
  call.check(api().LFDS_close_cursor(call.handle()));
  EXPECT_THAT(told(), ElementsAre("commit", "begin"));

  // The procedure has inserted 2 before its result fails in the middle of the rows, and that
  // insert must be undone too.
  script("mode fetch; at row s, after 3, error");
  EXPECT_THAT(errorOf("{CALL put(2)}"), HasSubstr("Scripted"));
  EXPECT_THAT(contents(), ElementsAre("1"));
}

TEST_P(Transactions, AFailedRollbackDoesNotEndAutocommit) {
  insert(1);
  script("at rollback, error");
  // The duplicate key is the error reported, not the failure of the rollback that follows it. The
  // next insert must still work.
  EXPECT_THAT(errorOf("INSERT INTO t VALUES (1)"), HasSubstr("23000"));
  insert(2);
  EXPECT_THAT(contents(), ElementsAre("1", "2"));
}

TEST_P(Transactions, NestedOnesEndFromTheInside) {
  ASSERT_EQ(command("SQL_AUTOCOMMIT '0'"), "");
  EXPECT_EQ(information<int16_t>(DAM_INFO_TXN_TYPE), DAM_TXN_MANUAL);
  insert(1);
  // Opens level 1 inside the manual transaction and gives it an isolation of its own.
  ASSERT_EQ(sqldrv_start_transaction(hdbc, true, "(8)"), 0);
  insert(2);
  ASSERT_EQ(sqldrv_start_transaction(hdbc, true, nullptr), 0);
  insert(3);
  // While nested transactions are open, the engine refuses both to prepare and to start an XA
  // branch.
  EXPECT_THAT(failureOf(sqldrv_prepare_to_commit(hdbc, "(g,1,d)", nullptr)), HasSubstr("Nested"));
  EXPECT_THAT(xa("ST"), HasSubstr("XA error: -9"));
  // The rollback ends level 2 and removes 3. The commit ends level 1 and keeps 2, while the outer
  // transaction stays open, so no begin is logged.
  ASSERT_EQ(sqldrv_rollback(hdbc), 0);
  ASSERT_EQ(sqldrv_commit(hdbc), 0);
  EXPECT_THAT(contents(), ElementsAre("1", "2"));
  EXPECT_THAT(told(),
              ElementsAre("begin nested 1 isolation 8", "begin nested 2", "rollback", "commit"));

  // A failed start leaves the level at 0 and the outer transaction intact. Rolling that back
  // removes 1 and also 2, whose commit was only nested.
  script("at begin nested, error");
  EXPECT_EQ(sqldrv_start_transaction(hdbc, true, nullptr), -1);
  EXPECT_EQ(information<int16_t>(DAM_INFO_TXN_NESTING_LEVEL), 0);
  ASSERT_EQ(api().LFDS_rollback(database->handle()), 0);
  EXPECT_THAT(contents(), IsEmpty());
}

TEST_P(Transactions, DisconnectingRollsBack) {
  {
    support::Connection other = connectAgain();
    // With autocommit off the insert stays uncommitted, and leaving the block disconnects with it
    // still open.
    api().LFDS_set_connect_info(other.handle(), LFDS_CONN_INFO_AUTOCOMMIT, nullptr, 0, 0);
    other.execute("INSERT INTO t VALUES (1)");
    events();
  }
  EXPECT_THAT(events(), ElementsAre("rollback", "disconnect"));
  EXPECT_THAT(contents(), IsEmpty());
}

TEST_P(Transactions, PreparingMayCompleteTheTransaction) {
  ASSERT_EQ(command("SQL_AUTOCOMMIT '0'"), "");
  ASSERT_EQ(command("TXN_GUID 'one,two,three'"), "");
  EXPECT_EQ(information<int16_t>(DAM_INFO_TXN_TYPE), DAM_TXN_DISTRIBUTED);
  using Text = std::array<char, 20>;
  EXPECT_STREQ(information<Text>(DAM_INFO_RM_GUID).data(), "two");
  EXPECT_STREQ(information<Text>(DAM_INFO_DTC_GUID).data(), "three");

  int completed = -1;
  // Refused are missing parts, a missing first part, and the numbers 0 and 254.
  for (const char* wrong : {"", "(g)", "(g,0,d)", "(g,254,d)", "(,1,d)"})
    EXPECT_EQ(sqldrv_prepare_to_commit(hdbc, wrong, &completed), -1) << wrong;
  // What follows the second comma is passed on whole, so "a,b" reaches the provider. A completed
  // value of 1 means that preparing ended the transaction: the log shows a begin without a commit.
  ASSERT_EQ(sqldrv_prepare_to_commit(hdbc, "(g,3,a,b)", &completed), 0);
  EXPECT_EQ(completed, 1);
  insert(1);
  ASSERT_EQ(sqldrv_prepare_to_commit(hdbc, "(h,1,c)", &completed), 0);
  // Here the transaction is prepared but not complete, so the commit must still follow.
  EXPECT_EQ(completed, 0);
  ASSERT_EQ(sqldrv_commit(hdbc), 0);
  EXPECT_THAT(told(), ElementsAre("prepare g a,b", "begin", "prepare h c", "commit", "begin"));
  // The identifiers held for that transaction only, and the connection is back to manual commit.
  EXPECT_EQ(information<int16_t>(DAM_INFO_TXN_TYPE), DAM_TXN_MANUAL);
}

TEST_P(Transactions, TextCommandsAndAttributesReachTheProviderOrTheStatement) {
  EXPECT_EQ(command("SQL_CURRENT_QUALIFIER 'd\u00e9p\u00f4t'"), "");
  EXPECT_EQ(command("SQL_TXN_ISOLATION '4'"), "");
  EXPECT_THAT(events(), ElementsAre("set 2 d\u00e9p\u00f4t", "set 14 4"));
  LfdsConn* connection = database->handle();
  // The length of 3 cuts off the last letter; the value read back below must have three letters.
  ASSERT_EQ(api().LFDS_set_connect_info(connection, LFDS_CONN_INFO_CURRENT_QUALIFIER,
                                        u"\u00e9t\u00e9s", 3, 0),
            0);
  char16_t name[20];
  int64_t level = 0;
  ASSERT_EQ(api().LFDS_get_connect_info(connection, LFDS_CONN_INFO_CURRENT_QUALIFIER, name,
                                        sizeof name, nullptr, nullptr),
            0);
  ASSERT_EQ(api().LFDS_get_connect_info(connection, LFDS_CONN_INFO_TXN_ISOLATION, nullptr, 0,
                                        nullptr, &level),
            0);
  EXPECT_EQ(std::u16string(name), u"\u00e9t\u00e9");
  EXPECT_EQ(level, 4);
  // A text shows up in one column and a number in the other, and the unused one is NULL.
  EXPECT_THAT(rows("SELECT info_text, info_bitmask FROM LF_INFO WHERE info_num IN (16, 26)"),
              ElementsAre("\u00e9t\u00e9|NULL", "NULL|4"));

  // The faulty values include a switch other than 0 or 1, quotes that are not closed and too few
  // identifiers.
  for (const char* wrong : {"SQL_AUTOCOMMIT '2'", "SQL_AUTOCOMMIT '1", "STMT_MAXROWS '1",
                            "TXN_GUID 'a'", "SQL_TXN_ISOLATION '1"})
    EXPECT_THAT(command(wrong), HasSubstr("set information")) << wrong;
  // An unknown command is ignored without an error.
  EXPECT_EQ(command("SOMETHING else"), "");
  script("at set, error");
  EXPECT_THAT(command("SQL_TXN_ISOLATION '8'"), HasSubstr("Scripted"));

  // This limit and the options below belong to the carrier statement, so they apply to the query
  // that it prepares next.
  EXPECT_EQ(command("STMT_MAXROWS '3'"), "");
  EXPECT_EQ(command("STMT_OPTIONS 'mrows=1;OP=1;x;FETCH_BLOCK_SIZE=2;QT=0'"), "");
  script("mode fetch");
  carrier->prepare("SELECT label FROM s");
  carrier->execute();
  EXPECT_THAT(carrier->rows(), ElementsAre("row 0|0", "row 1|1", "row 2|2"));  // with the key added
  // Three rows in blocks of two take the select and one fetch.
  EXPECT_THAT(events({"select", "fetch"}), ElementsAre("select s", "fetch s"));
}

TEST_P(Transactions, ABranchOutlastsItsConnectionAndIsRecovered) {
  {
    support::Connection other = connectAgain();
    Statement statement(other);
    const auto send = [&](const char* text) {
      // The connection handle may be null, as the statement tells which connection is meant.
      return sqldrv_set_info(nullptr, reinterpret_cast<DAM_HDRVSTMT>(statement.handle()), text);
    };
    events();
    ASSERT_EQ(send("XA ST X=1f,4142,43/"), 0);
    other.execute("INSERT INTO t VALUES (1)");
    // The duplicate fails, but inside a branch this rolls nothing back: the log shows no rollback
    // after the start.
    other.errorOf("INSERT INTO t VALUES (1)");
    ASSERT_EQ(send("XA EN X=1f,4142,43/F=4000000/0/"), 0);
    ASSERT_EQ(send("XA PR X=1f,4142,43/"), 0);
    // The local transaction that was open is rolled back before the branch starts, and a new one
    // begins as soon as the branch has ended, before it is prepared.
    EXPECT_THAT(told(), ElementsAre("rollback", "xa start ABC 0", "xa end ABC 4000000", "begin",
                                    "xa prepare ABC 0"));
  }
  support::Connection recovery = connectAgain("XA_RECOVERY");
  // Format 31 is the 1f of the command. The lengths 2 and 1 split the bytes 414243 into "AB" and
  // "C".
  EXPECT_THAT(recovery.rows("SELECT * FROM LF_XA_LOG"), ElementsAre("31|2|1|0x414243"));
  EXPECT_THAT(events({"xa"}), ElementsAre("xa recover all 1800000"));
  // The recovery user may read the log but not touch tables, procedures or users.
  for (const char* sql : {"SELECT * FROM t", "DROP TABLE t", "{CALL put(1)}", "DROP USER u"})
    EXPECT_EQ(recovery.errorOf(sql).sqlState, "42000") << sql;

  EXPECT_THAT(contents(), ElementsAre("1"));
  // The branch is undone from a different connection than the one that started it, which is closed
  // by now. Its row disappears, and so does its entry in the log.
  EXPECT_EQ(xa("RB"), "");
  EXPECT_THAT(contents(), IsEmpty());
  EXPECT_THAT(rows("SELECT * FROM LF_XA_LOG"), IsEmpty());
}

TEST_P(Transactions, XaOperationsKeepTheirOrder) {
  struct Case {
    // A null start means that no branch is open when the verb is sent. An empty error means
    // success.
    const char *script, *start, *verb, *flags, *error;
    Strings told;
    // Whether the connection is still in the branch after the verb.
    bool enlisted = false;
  };
  // After SR a commit ends the branch by itself; after ST it is refused with -6. A plain rollback
  // ends it either way, unless option 4 forbids that. Options also decide what happens to a
  // status: 103 from the end is hidden without option 2 and reported with it, and with option 1
  // the commit's 7 leads to a forget and no error. Where a verb is refused, the expected events
  // are empty or show a provider call that failed.
  const Case cases[] = {
      {"", "SR", "CO", "", "", {"xa end ABC 4000000", "begin", "xa commit ABC 0"}},
      {"", "ST", "CO", "", "-6", {}, true},
      {"", "ST", "PR", "", "-6", {}, true},
      {"", "ST", "RB", "", "", {"xa end ABC 20000000", "begin", "xa rollback ABC 0"}},
      {"", "ST", "RB", "F=0/4/", "-6", {}, true},
      {"", "ST", "EN", "F=6000000/0/", "-5", {}, true},
      {"", "ST", "ST", "", "-8", {"xa start ABC 0"}, true},
      {"at xa end, status 103", "ST", "EN", "", "", {"xa end ABC 0", "begin"}},
      {"at xa end, status 103", "ST", "EN", "F=0/2/", "103", {"xa end ABC 0", "begin"}},
      {"at xa end, status -7", "ST", "EN", "", "-7", {"xa end ABC 0", "begin"}},
      {"at xa commit, status 7",
       "SR",
       "CR",
       "F=0/1/",
       "",
       {"xa end ABC 4000000", "begin", "xa commit ABC 0", "xa forget ABC 0"}},
      {"at xa rollback, status 6",
       "SR",
       "RR",
       "",
       "6",
       {"xa end ABC 20000000", "begin", "xa rollback ABC 0"}},
      {"at xa start, status -3", nullptr, "ST", "", "-3", {"rollback", "xa start ABC 0", "begin"}},
      {"", nullptr, "EN", "", "-6", {}},
      {"", nullptr, "FO", "", "-4", {"xa forget ABC 0"}},
      {"", nullptr, "ST", "F=a000000/0/", "-5", {}},
      {"", nullptr, "XX", "", "-5", {}},
      {"", nullptr, "ST", "F=z/0/", "-5", {}}};
  for (const Case& each : cases) {
    SCOPED_TRACE(&each - cases);
    script(each.script);
    if (each.start) xa(each.start);
    // Drops the events of the start, so that the comparison below sees the verb alone.
    told();
    const std::string error = xa(each.verb, each.flags);
    if (*each.error) {
      EXPECT_THAT(error, testing::AllOf(HasSubstr("63000"),
                                        HasSubstr("XA error: " + std::string(each.error))));
    } else {
      EXPECT_EQ(error, "");
    }
    // A failed start must also return to a local transaction: rollback, then the attempt, then
    // begin.
    EXPECT_EQ(told(), each.told);
    EXPECT_EQ(information<int16_t>(DAM_INFO_TXN_TYPE) == DAM_TXN_XA, each.enlisted);
    // "AB" has two bytes; outside a branch the identifier has length 0.
    EXPECT_EQ(information<DamXid>(DAM_INFO_XA_XID).globalLength, each.enlisted ? 2 : 0);
    // Ends a branch that the case left open, or the next start would find the connection still
    // enlisted. Where none is open the error is of no interest.
    xa("RB");
  }
  // Three hexadecimal digits do not make whole bytes. The 130 digits below make 65 bytes, one more
  // than the 64 that XA allows for this part.
  EXPECT_THAT(command("XA ST X=1,414,43/"), HasSubstr("-5"));
  EXPECT_THAT(command("XA ST X=1," + std::string(130, 'a') + ",43/"), HasSubstr("-5"));
}

}  // namespace
