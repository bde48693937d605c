// Local and distributed transactions.
#include <thread>

#include "platform/transaction_coordinator.h"
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

// Runs local and distributed transactions through ODBC calls and checks two things: the answer,
// spelled as a text such as "ok" or "error 40001", and the calls that reached the driver. A
// connection's control scripts failures and hands out the log of calls. Taking the log empties it,
// so the place of each take decides which calls a later expectation sees. The distributed tests
// share a fixture that asks for XA enlistment by connection keywords and has an in-process
// coordinator; a connection joins by setting an attribute, and the coordinator, not SQLEndTran,
// decides the outcome.
std::string end(Connection& connection, SQLSMALLINT completion = SQL_COMMIT) {
  return connection(SQLEndTran(SQL_HANDLE_DBC, connection, completion));
}

TEST(Transactions, OpenWithTheFirstStatementAndHoldTheConnection) {
  Connection connection;
  // Neither end has anything to do: the first finds autocommit on, the second finds manual commit
  // without an open transaction. Both must succeed without reaching the driver, as the empty log
  // shows.
  EXPECT_EQ(end(connection, SQL_ROLLBACK), "ok");
  connection.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF);
  EXPECT_EQ(end(connection), "ok");
  EXPECT_EQ(connection.control.take(), Lines{});

  connection.rows("SELECT 1");
  // The second execution finds the transaction open, so there is one "begin" for both.
  connection.rows("SELECT 2");
  EXPECT_EQ(connection.control.take("begin").size(), 1u);
  // A failed commit leaves the transaction open, which is why the connection then refuses to
  // disconnect or to change its isolation level. Turning autocommit on commits again, and that is
  // the second "commit" in the log; the first is the one that failed.
  connection.control.fail("commit", "40001");
  EXPECT_EQ(end(connection), "error 40001");
  EXPECT_EQ(connection(SQLDisconnect(connection)), "error 25000");
  EXPECT_EQ(connection.set(SQL_ATTR_TXN_ISOLATION, SQL_TXN_SERIALIZABLE), "error HY011");
  EXPECT_EQ(connection.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_ON), "info 01000");
  EXPECT_EQ(connection.control.take(), (Lines{"commit", "commit"}));
  EXPECT_EQ(connection(SQLDisconnect(connection)), "ok");
}

TEST(Transactions, TheirEndTreatsCursorsAsTheDataSourceDoes) {
  // Each row holds the keywords, the answers to a fetch and to a new execution after the commit,
  // and the number of prepares. Info type 23 is SQL_CURSOR_COMMIT_BEHAVIOR: 2 preserves the
  // cursor, 1 closes it but keeps the statement prepared, and 0 drops the preparation too. In the
  // last row the statement is prepared again unasked, hence two prepares.
  for (const auto& [keywords, fetched, executed, prepares] :
       std::initializer_list<std::tuple<const char*, const char*, const char*, size_t>>{
           {"Info=23:2", "ok", "ok", 1},
           {"Info=23:1", "error 24000", "ok", 1},
           {"Info=23:0", "error 24000", "error HY010", 1},
           {"Info=23:0;WA=1", "error 24000", "ok", 2}}) {
    Connection connection(keywords);
    connection.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF);
    Statement statement(connection);
    statement.prepare("SELECT 1");
    statement.execute();
    EXPECT_EQ(end(connection), "ok");
    EXPECT_EQ(statement.fetch(), fetched) << keywords;
    // Where the cursor was preserved it is still open here, and it has to be closed before the
    // statement can be executed again.
    statement.close();
    EXPECT_EQ(statement.execute(), executed) << keywords;
    EXPECT_EQ(connection.control.take("prepare").size(), prepares) << keywords;
  }
}

TEST(Transactions, AnEnvironmentEndsThemAllDespiteAFailure) {
  Connection first, second;
  // The swap puts the second connection into the first one's environment, so that one SQLEndTran
  // on that environment reaches both. As locals are destroyed in reverse order, second goes before
  // first.
  OwnedHandle own(SQL_HANDLE_DBC, first.environment);
  std::swap(second.handle, own.handle);
  ASSERT_EQ(second.connect(""), "ok");
  for (Connection* connection : {&first, &second}) {
    connection->set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF);
    connection->run("SELECT 1");
  }
  first.control.fail("commit", "40001");
  EXPECT_EQ(first.environment(SQLEndTran(SQL_HANDLE_ENV, first.environment, SQL_COMMIT)),
            "error 40001");
  // The failure of the first connection is reported, yet the second one has been committed as
  // well.
  EXPECT_EQ(second.control.take("commit"), Lines{"commit"});
}

class Enlistment : public testing::Test {
 protected:
  // The extra options go inside the braces, so they must begin with a comma. An argument replaces
  // the default: a test that wants enlistmentLocking and more has to name both.
  static std::string keywords(const std::string& more = ",enlistmentLocking") {
    return "XaLibrary=" LIBRARY_FOLDER "/libtestplugins.so;With={xaEnlistment" + more + "}";
  }
  // A null transaction takes the connection out of the one that it is in.
  static std::string enlist(Connection& connection, platform::Transaction* transaction) {
    return connection(SQLSetConnectAttrW(connection, SQL_ATTR_ENLIST_IN_DTC, transaction, 0));
  }

  std::shared_ptr<platform::TransactionCoordinator> coordinator_ =
      platform::TransactionCoordinator::createInProcess();
};

TEST_F(Enlistment, OneResourceManagerServesTransactionAfterTransaction) {
  Connection connection(keywords());
  connection.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF);
  const auto first = coordinator_->begin(), second = coordinator_->begin();
  ASSERT_EQ(enlist(connection, first.get()), "ok");
  EXPECT_EQ(connection.get(SQL_ATTR_ENLIST_IN_DTC), reinterpret_cast<SQLULEN>(first.get()));
  EXPECT_EQ(connection.info(SQL_CURSOR_COMMIT_BEHAVIOR), unsigned{SQL_CB_DELETE});
  connection.rows("SELECT 1");  // begins no local transaction, which would hold the connection
  // An undecided transaction keeps the connection from being closed.
  EXPECT_EQ(connection(SQLDisconnect(connection)), "error 25000");

  // The next enlistment waits for the outcome.
  std::thread committer([&] { EXPECT_TRUE(first->commit()); });
  // Whether the commit or this call comes first, the log is the same, since the second xa_start
  // cannot precede the first outcome.
  EXPECT_EQ(enlist(connection, second.get()), "ok");
  committer.join();
  second->abort();
  EXPECT_EQ(connection(SQLDisconnect(connection)), "ok");
  // With a single participant the commit takes one phase and there is no xa_prepare. One xa_open
  // serves both transactions, and xa_close comes with the disconnect.
  EXPECT_EQ(connection.control.take("xa_"),
            (Lines{"xa_open", "xa_start", "xa_end", "xa_commit one phase", "xa_start", "xa_end",
                   "xa_rollback", "xa_close"}));
}

TEST_F(Enlistment, TwoPhasesFollowTheVotes) {
  const Lines committed{"xa_end", "xa_prepare", "xa_commit"},
      rolledBack{"xa_end", "xa_prepare", "xa_rollback"};
  // The vote is what xa_prepare returns for the second connection. After 3, read-only, its branch
  // is finished and gets no xa_commit, while the first one is committed as usual. After 100 or -5
  // both are rolled back, without another xa_end, since that came before the prepare.
  for (const auto& [vote, succeeds, ofFirst, ofSecond] :
       std::initializer_list<std::tuple<const char*, bool, Lines, Lines>>{
           {"0", true, committed, committed},
           {"3", true, committed, {"xa_end", "xa_prepare"}},
           {"100", false, rolledBack, rolledBack},
           {"-5", false, rolledBack, rolledBack}}) {
    Connection first(keywords()), second(keywords(",enlistmentLocking,enlistThroughWorker"));
    const auto transaction = coordinator_->begin();
    for (Connection* connection : {&first, &second}) {
      ASSERT_EQ(enlist(*connection, transaction.get()), "ok");
      // Drops the calls of the enlistment, so that the lists above start at xa_end.
      connection->control.take();
    }
    second.control.fail("xa_prepare", vote);
    EXPECT_EQ(transaction->commit(), succeeds) << vote;
    EXPECT_EQ(first.control.take(), ofFirst) << vote;
    EXPECT_EQ(second.control.take(), ofSecond) << vote;
    // The outcome has already ended the branch, so leaving only closes the resource manager.
    EXPECT_EQ(enlist(second, nullptr), "ok");
    EXPECT_EQ(second.control.take(), Lines{"xa_close"});
  }
}

// Without enlistmentLocking the connection may leave before the outcome. The log then has a second
// xa_open, and even a lone branch goes through xa_prepare.
TEST_F(Enlistment, WithoutAResourceTheCoordinatorCallsTheSwitchItself) {
  Connection connection(keywords(""));
  const auto transaction = coordinator_->begin();
  ASSERT_EQ(enlist(connection, transaction.get()), "ok");
  EXPECT_EQ(enlist(connection, nullptr), "ok");
  EXPECT_TRUE(transaction->commit());
  EXPECT_EQ(connection.control.take(), (Lines{"xa_open", "xa_start", "xa_open", "xa_end",
                                              "xa_prepare", "xa_commit", "xa_close"}));
}

TEST_F(Enlistment, AFailureSaysWhatFailedAndLeavesTheConnectionFree) {
  Connection connection(keywords() + ";ERT=0");
  const auto transaction = coordinator_->begin();
  // The first round stops at xa_open, so there is nothing to close; the second gets as far as
  // xa_start and must undo its xa_open by xa_close. Each failure posts two records, the call that
  // failed and then the enlistment.
  for (const std::string call : {"xa_open", "xa_start"}) {
    connection.control.fail(call, "-3");
    EXPECT_EQ(enlist(connection, transaction.get()), "error HY000 HY000");
    EXPECT_THAT(connection.message(1), HasSubstr(call + "() failed."));
    EXPECT_THAT(connection.message(2), HasSubstr("enlistment failed."));
  }
  EXPECT_EQ(connection.control.take(), (Lines{"xa_open", "xa_open", "xa_start", "xa_close"}));
  // The same transaction can still be joined after both failures, but once joined it cannot be
  // left before its outcome.
  EXPECT_EQ(enlist(connection, transaction.get()), "ok");
  EXPECT_EQ(enlist(connection, nullptr), "error 25000");

  // The mathematics library can be loaded but exports no XA switch.
  Connection withoutSwitch("With=xaEnlistment;XaLibrary=libm.so.6");
  EXPECT_EQ(enlist(withoutSwitch, transaction.get()), "error HY000");
}

TEST_F(Enlistment, ADriverMayDoItAllItself) {
  Connection connection("With=driverEnlistsInDtc");
  const auto transaction = coordinator_->begin();
  EXPECT_EQ(enlist(connection, transaction.get()), "ok");
  // Joining again, even the same transaction, first leaves the old one. Disconnecting is allowed
  // here and leaves it too, before the driver disconnects.
  EXPECT_EQ(enlist(connection, transaction.get()), "ok");
  EXPECT_EQ(connection(SQLDisconnect(connection)), "ok");
  EXPECT_EQ(connection.control.take(),
            (Lines{"enlist", "unenlist", "enlist", "unenlist", "disconnect"}));
}

TEST_F(Enlistment, InXaIsTheDriversOwnAffair) {
  Connection connection(keywords());
  EXPECT_EQ(connection.set(SQL_ATTR_ENLIST_IN_XA, 1), "ok");
  // Setting the value again leaves and joins anew, as the log shows. Only the value 0 frees the
  // connection for a disconnect.
  EXPECT_EQ(connection.set(SQL_ATTR_ENLIST_IN_XA, 1), "ok");
  EXPECT_EQ(connection.get(SQL_ATTR_ENLIST_IN_XA), 1u);
  EXPECT_EQ(connection(SQLDisconnect(connection)), "error 25000");
  EXPECT_EQ(connection.set(SQL_ATTR_ENLIST_IN_XA, 0), "ok");
  EXPECT_EQ(connection.control.take(),
            (Lines{"enlistInXa", "unenlistFromXa", "enlistInXa", "unenlistFromXa"}));
}

TEST(Transactions, OnlyTwoXaCodesAreConsent) {
  // The range spans the XA error codes below zero, the success and heuristic codes from 0 up and
  // the rollback codes from 100 on. Comparing two truth values also catches a consent that is no
  // longer recognised.
  for (int code = -10; code < 110; ++code) {
    const platform::Vote vote = platform::voteOf(code);
    EXPECT_EQ(vote == platform::Vote::kOk || vote == platform::Vote::kReadOnly,
              code == 0 || code == 3)
        << code;
  }
}

}  // namespace
}  // namespace testdriver
