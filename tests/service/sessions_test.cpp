// Starting services, the handshake, chains, and sessions side by side.
#include <atomic>
#include <latch>
#include <random>
#include <thread>

#include "platform/paths.h"
#include "tests/service/service_fixture.h"
#include "tests/support/own_process.h"

namespace support {
namespace {

constexpr char kSecondService[] =
    "[Service_1]\nServiceName=Other\n[DataSource_1]\nServiceName=Other\nDataSourceName=Default\n"
    "DataSourceIPType=LFCSV\nDataSourceIPSchemaPath=other\nDataSourceLogonMethod=Anonymous\n";

TEST(Handshake, AgreesOnTheHighestCommonLevelAndTheOfferedFeatures) {
  Site site;
  Session session(site.manager);
  Body reply(session.connect(site.address(), handshakePacket(3, 8)));
  STRM_GetASCIILumenforge(reply.stream.get());
  std::map<int32_t, std::string> items;
  for (int32_t left = reply.fullNumber(); left > 0; --left) {
    const int32_t tag = reply.fullNumber();
    Body item(reply.stream->getBinary());
    items[tag] = item.readValue(tag == 10 ? ValueType::Binary : ValueType::Int32);
  }
  EXPECT_EQ(items, (decltype(items){{3, "8"},
                                    {6, "1"},
                                    {7, "100663359"},
                                    {9, "2032"},
                                    {10, "UTF-8"},
                                    {11, "0"},
                                    {13, "1536"}}));
  session.level = 8;
  EXPECT_THAT(REFUSAL_OF(session.logOn()), HasSubstr("needs protocol level 9"));
}

TEST(Connect, FailsWithItsReasonAndLeavesTheSessionUsable) {
  Site site("", "",
            "[Service_1]\nServiceName=NoEngine\nServiceIPSQLEngine=libmissing.so\n"
            "[Service_2]\nServiceName=NoStart\n" WATCHED_ENGINE);
  const std::string faulty =
      site.folder.write("with: colon.ini", "[DataModel]\nVersion=1536\nnonsense\n");
  const struct {
    std::string address, reason, handshake = handshakePacket();
  } cases[] = {
      {site.folder.pathOf("none.ini:Local"), "none.ini: No such file"},
      {faulty + ":Local", "with: colon.ini, line 3"},
      {site.address("Remote"), "no service \"Remote\""},
      {"no colon", "\"no colon\""},
      {site.address("NoEngine"), "libmissing.so"},
      {site.address("NoStart"), "LFDS_init failed"},
      {site.address(), "levels 10 to 11", handshakePacket(10, 11)},
      {site.address(), "levels 4 to 5", handshakePacket(4, 5)},
      {site.address(), "another product line", "Corvantis" + handshakePacket().substr(10)},
      {site.address(), "malformed", handshakePacket().substr(0, 30)},
  };
  takeCalls("");
  engineWatch()->failAfter["LFDS_init"] = 0;
  Session session(site.manager);
  for (const auto& each : cases)
    EXPECT_THAT(REFUSAL_OF(session.connect(each.address, each.handshake)),
                AllOf(StartsWith("55/"), HasSubstr(each.reason), HasSubstr("\n52/301: ")));
  EXPECT_THAT(REFUSAL_OF(session.logOn()), StartsWith("52/22: "));
  EXPECT_EQ(takeCalls("LFDS_free_env").size(), 1u);
  Session(site.manager).connect(site.address("NoStart"));
  session.connect(site.address());
  EXPECT_THAT(REFUSAL_OF(session.logOn("default")), HasSubstr("no data source \"default\""));
  session.logOn();
}

TEST(Connect, AChildThatIsForkedWhileAServiceStartsCanStartItToo) {
  constexpr unsigned kSecondsUntilHung = 60;
  Site site(WATCHED_ENGINE);
  std::latch starting(1), forked(1);
  engineWatch()->before["LFDS_init"] = [&] {
    starting.count_down();
    forked.wait();
  };
  const std::jthread other([&] { Session{site}; });
  starting.wait();
  inOwnProcess([&] {
    alarm(kSecondsUntilHung);
    Session{site};
    std::fflush(nullptr);
    _exit(HasFailure());  // at an exit, what the missing thread holds would pass for leaked
  });
  forked.count_down();
}

TEST(Connect, AnotherAccountOfTheProgramNeedsTheRightToReadTheFileItself) {
  constexpr uid_t kNobody = 65534;
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  Site site;
  chmod(site.folder.path().c_str(), 0755);
  chmod(site.folder.pathOf("bremdm.ini").c_str(), 0600);
  Session session(site.manager);
  session.connect(site.address());
  ASSERT_EQ(seteuid(kNobody), 0);
  const std::string refusal = REFUSAL_OF(Session(site.manager).connect(site.address()));
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_THAT(refusal, HasSubstr("Permission denied"));
}

TEST(Connect, StartsOneEngineForAFileAndGivesItItsSettings) {
  {
    Site site(WATCHED_ENGINE
              "312=7\n330=enable\n331=nonsense\nServiceIPLogOption=Enable Error Tracing\n");
    takeCalls("");
    Session first(site, false), second(site.manager);
    second.connect(site.folder.pathOf("data/../bremdm.ini:Local"));
    EXPECT_THAT(engineWatch()->calls, Contains("LFDS_set_env_info(2, 0, 1)"));
    EXPECT_THAT(takeCalls("LFDS_init"), ElementsAre("LFDS_init('', '', '')"));

    const SqlEngineConfig& given = engineWatch()->config;
    SqlEngineConfig expected = SQL_ENGINE_CONFIG_DEFAULTS;
    expected.fetchBlockSize = 7;
    expected.localeDecimalPoint = 1;
    EXPECT_STREQ(given.messagePrefix, expected.messagePrefix);
    EXPECT_EQ(memcmp(&given.cacheBlockRows, &expected.cacheBlockRows,
                     sizeof given - offsetof(SqlEngineConfig, cacheBlockRows)),
              0);
  }
  EXPECT_THAT(takeCalls("LFDS_"), ElementsAre("LFDS_exit()", "LFDS_free_env()"));
}

TEST(Refresh, FindsANewDataSourceAndSurvivesAFaultyFile) {
  Site site;
  Session open(site);
  fillTable(open, 1);
  site.configure("", "",
                 "[DataSource_1]\nServiceName=Local\nDataSourceName=New\n283=LFCSV\n284=data\n");
  for (int round = 0; round < 2; ++round) {
    Session later(site, false);
    later.logOn("New");
    EXPECT_THAT(later.rows("SELECT id FROM t"), ElementsAre("1"));
    site.configure("Misspelt=1", "");
  }
  EXPECT_THAT(open.rows("SELECT id FROM t"), ElementsAre("1"));
}

TEST(Chain, StopsAtItsFirstErrorAndEndsWithTheDiagnostics) {
  Site site;
  Session session(site);
  const auto direct = [](std::string_view sql) {
    return SubRequest(Verb::ExecDirect, Body().handle(kCursorOfChain).text(sql).text(""));
  };
  const Reply reply = session.send({{Verb::Open, Body().handle(session.logon)},
                                    direct("CREATE TABLE a (x INTEGER)"),
                                    direct("DELETE FROM b"),
                                    direct("DROP TABLE a")});
  EXPECT_EQ(reply.code, ReturnCode::Error);
  EXPECT_EQ(reply.failingPosition, 3);
  ASSERT_EQ(reply.bodies.size(), 3u);
  EXPECT_THAT(Body(reply.bodies[2]).remainingNumbers(), ElementsAre(-1, 0, 0));
  EXPECT_THAT(reply.text, StartsWith("[42S02]"));
  EXPECT_THAT(session.rows("SELECT * FROM a"), IsEmpty());

  // The next chain has no cursor of its own, and another connection has none at all.
  const Reply unknown = session.send({direct("DROP TABLE a")});
  EXPECT_EQ(unknown.text, "[HY000]The connection has no cursor with the number 0.");
  EXPECT_EQ(unknown.records.at(0).nativeCode, 3012);
  EXPECT_THAT(REFUSAL_OF(Session(site).call(Verb::Close, Body().handle(1))),
              HasSubstr("no cursor"));
  for (Verb verb : {Verb::Chain, Verb::Monitor, Verb(77)})
    EXPECT_THAT(REFUSAL_OF(session.call(verb, Body())), HasSubstr("does not serve verb"));
}

TEST(Chain, AVerbWithoutOneHasItsDiagnosticsBehindItsReply) {
  Site site;
  Session session(site);
  const auto commit = [&](uint32_t logon) {
    return session.sendPacket(
        Body().full(session.level).full(int32_t(Verb::Commit)).handle(logon).bytes());
  };
  EXPECT_THAT(commit(session.logon), AllOf(testing::Field(&Reply::code, ReturnCode::Success),
                                           testing::Field(&Reply::size, 8)));
  EXPECT_THAT(commit(9), AllOf(testing::Field(&Reply::code, ReturnCode::Error),
                               testing::Field(&Reply::size, testing::Gt(100))));
}

TEST(Chain, AFatalErrorEndsOnlyItsRequestAndLeavesNoCursorBehind) {
  Site site;
  Session session(site);
  const Reply reply = session.send({{Verb::Open, Body().handle(session.logon)},
                                    {Verb::Associate, Body().handle(kCursorOfChain)}});
  EXPECT_EQ(reply.code, ReturnCode::Failure);
  EXPECT_THAT(reply.text, HasSubstr("malformed"));
  EXPECT_EQ(Cursor(session).number, 1u);
}

TEST(Chain, DamagedPacketsGetAnAnswerAndNeverACrash) {
  Site site;
  Session setUp(site);
  fillTable(setUp, 3);
  AttributeList attributes;
  attributes.add(kBREM_ATTRIB_ATTRIBUTEID, 76).add(kBRSEC_ATTRIB_UID, "user");
  const std::string packet = setUp.packetOf({
      {Verb::Open, Body().handle(1)},
      {Verb::Associate, Body().handle(0).text("SELECT id, s FROM t WHERE id > ? AND s <> ?")},
      {Verb::GetDescribeParam, Body().handle(0)},
      {Verb::ExtendedDefine, Body()
                                 .handle(0)
                                 .full(2)
                                 .numbers(1, ValueType::Decimal, 2, 2, 5)
                                 .text("")
                                 .numbers(5, 0, 2, ValueType::Text, 12, 1, 300)
                                 .text("s")
                                 .numbers(0, 0)},
      {Verb::PartialBind, Body()
                              .handle(0)
                              .numbers(2, ValueType::Text, 12, 200)
                              .text("")
                              .numbers(0)
                              .text(std::string(100, 'y'))},
      {Verb::Exec, Body().handle(0).text("").numbers(0).value(ValueType::Decimal, "1.5")},
      {Verb::GetDescribe, Body().handle(0).numbers(1)},
      {Verb::Fetch, Body().handle(0).numbers(1)},
      {Verb::PartialFetch, Body().handle(0).numbers(2, ValueType::Text, 1000).text("").numbers(0)},
      {Verb::Provide,
       Body().handle(0).numbers(3, 3, 1).full(kRSRVC_PID_MAX_ROWS).numbers(3).full(5)},
      {Verb::ExecRSN, Body().numbers(214).handle(0).numbers(-1)},
      {Verb::NImmediate, Body().handle(1).numbers(1).text("DELETE FROM t WHERE id = 0")},
      {Verb::Admin, Body().numbers(1, 106, 0).attributes({}).attributes(attributes)},
      {Verb::Close, Body().handle(0)},
      {Verb::Logon, Body().attributes(attributes, true)},
      {Verb::Logoff, Body().handle(2)},
  });
  ASSERT_EQ(setUp.sendPacket(packet).text, "");
  for (size_t length = 0; length < packet.size(); ++length)
    ASSERT_EQ(setUp.sendPacket(packet.substr(0, length)).code, ReturnCode::Failure) << length;

  std::mt19937 random(1);
  for (int round = 0; round < 40; ++round) {
    Session session(site);
    for (int attempt = 0; attempt < 100; ++attempt) {
      std::string damaged = packet;
      // The escapes of the compact numbers make the bytes behind them a huge size.
      for (int changes = 1 + random() % 2; changes > 0; --changes)
        damaged[random() % damaged.size()] =
            std::array{0x80u, 0xFFu, uint32_t(random())}[random() % 3];
      const Reply reply = session.sendPacket(damaged);
      ASSERT_LT(reply.size, 100'000u);
      ASSERT_THAT(reply.text, Not(HasSubstr("out of memory")));
    }
  }
}

TEST(Threads, EightSessionsOfTwoServicesWorkSideBySide) {
  Site site("", "", kSecondService);
  platform::createFolders(site.folder.pathOf("other"));
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] {
      Session session(site.manager);
      session.connect(site.address(i % 2 ? "Other" : "Local"));
      session.logOn();
      const std::string table = "t" + std::to_string(i);
      session.execute("CREATE TABLE " + table + " (x INTEGER)");
      for (size_t count = 1; count <= 20; ++count) {
        session.execute("INSERT INTO " + table + " VALUES (1)");
        EXPECT_EQ(session.rows("SELECT * FROM " + table).size(), count);
      }
    });
  }
  threads.clear();
  Session local(site);
  EXPECT_THAT(local.rows("SELECT COUNT(*) FROM t0"), ElementsAre("20"));
  EXPECT_THAT(REFUSAL_OF(local.rows("SELECT * FROM t1")), StartsWith("[42S02]"));
}

TEST(Threads, ACancelEndsALongQueryAndMayMeetADisconnect) {
  Site site;
  Session session(site);
  fillTable(session, 300);
  EXPECT_FALSE(session.cancel());
  std::jthread canceller([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      session.cancel();
      std::this_thread::sleep_for(std::chrono::microseconds(300));
    }
  });
  EXPECT_THAT(REFUSAL_OF(session.rows(
                  "SELECT COUNT(*) FROM t a, t b, t c, t d WHERE a.id + b.id + c.id + d.id < 0")),
              StartsWith("[HY008]"));
  for (int round = 0; round < 20; ++round) {
    REFUSAL_OF(session.rows("SELECT id FROM t"));
    if (round == 10) {
      ASSERT_EQ(SESMGR_Session_Disconnect(session.session, nullptr, nullptr), 0);
      session.connect(site.address());
      while (!REFUSAL_OF(session.logOn()).empty()) continue;
    }
  }
  canceller = {};
  EXPECT_THAT(session.rows("SELECT COUNT(*) FROM t"), ElementsAre("300"));
}

TEST(Threads, ACancelEndsAnArrayOfQuickStatements) {
  Site site;
  Session session(site);
  fillTable(session, 0);
  Cursor insert(session);
  insert.prepare("INSERT INTO t (id) VALUES (1)");
  std::jthread canceller([&](std::stop_token stop) {
    while (!stop.stop_requested() && !session.cancel()) std::this_thread::yield();
  });
  const Reply reply = session.send({{Verb::ExecArray, insert.body().numbers(UINT16_MAX)}});
  canceller = {};
  EXPECT_THAT(reply.text, StartsWith("[HY008]"));
  const std::vector<int32_t> counts = Body(reply.bodies.at(0)).remainingNumbers();
  EXPECT_EQ(counts.back(), kFailedSetStatus);
  EXPECT_THAT(session.rows("SELECT COUNT(*) FROM t"), ElementsAre(std::to_string(counts.front())));
}

}  // namespace
}  // namespace support
