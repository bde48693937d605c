// Each side against packets that were written by hand: ours must equal them, and damaged ones must
// do no harm. Then the parts of the protocol that no conversation of ours reaches.
#include <gmock/gmock.h>

#include "admin/net/session_attributes.h"
#include "admin/net/session_io.h"
#include "admin/net/wire.h"
#include "tests/admin/net/network.h"
#include "tests/admin/net/watched_buffers.h"

namespace network {
namespace {

using namespace net;
using testing::EndsWith;

// One session in each framing, with a unit size that leaves a fragment 4 bytes of data. KEY, and
// the ports CLIENT and SERVER, are filled in.
struct Script {
  // The strings are in the notation of hex(), in the order they cross the wire: the client sends
  // connect, probe, request and finish, the service accept, reply and disconnect. The probe gets
  // no answer.
  const char* framing;
  // The sizes of a full packet. Native: 12 bytes of head, 4 of request number, 9 of key with its
  // length, 1 of type and 4 of data make 30. With GIOP a request also carries GIOP_TARGET, so it
  // takes 71 where a reply takes 43.
  uint32_t requestUnit, replyUnit;
  const char *connect, *accept, *probe, *request, *reply, *finish, *disconnect;
};

// 32 bytes that each GIOP request repeats. 0000000A counts the ten characters before the two zeros
// that fill up to a multiple of four, and 00000004 counts 'CVP' with its zero.
#define GIOP_TARGET "01 000000 0000000A 'IIOP:cvx::' 0000 00000004 'CVP' 00 00000000"
// In the GIOP packets the length before the lone 00 counts from the byte after it: 0000000E is 1 +
// 8 for the key, 1 for the type and 4 of data.
const Script kScripts[] = {
    {"BREM", 30, 30,
     "'BREM' 00000000 00000029 00000001 00 0D 050101 02010E 0408 7FFFFFFF 7FFFFFFF 03020035"
     "  0706 7F000001 CLIENT 0800 090002 'hi'",
     "'BREM' 00000001 00000037 00000001 08 KEY 0E 050101 02010E 0408 UNIT UNIT 03020035"
     "  0706 7F000001 CLIENT 0806 7F000001 SERVER 090002 'hi'",
     "'BREM' 00000000 0000000E 00000002 08 KEY 21",
     "'BREM' 00000100 00000012 00000003 08 KEY F4 'abcd'"
     "'BREM' 00000200 00000012 00000003 08 KEY F0 'efgh'"
     "'BREM' 00000300 0000000F 00000003 08 KEY F2 'i'",
     "'BREM' 00000101 00000012 00000003 08 KEY F4 'abcd'"
     "'BREM' 00000201 00000012 00000003 08 KEY F0 'efgh'"
     "'BREM' 00000301 0000000F 00000003 08 KEY F2 'i'",
     "'BREM' 00000000 0000000E 00000004 08 KEY 09", "'BREM' 00000001 0000000E 00000004 08 KEY 0A"},
    {"IIOP", 71, 43,
     "'GIOP' 01010000 00000052 00000000 00000001" GIOP_TARGET "00000025 00"
     "  00 0D 050101 02010E 0408 7FFFFFFF 7FFFFFFF 03020035 0706 7F000001 CLIENT 0800 090002 'hi'",
     "'GIOP' 01010001 00000044 00000000 00000001 00000000 00000033 00"
     "  08 KEY 0E 050101 02010E 0408 UNIT UNIT 03020035"
     "  0706 7F000001 CLIENT 0806 7F000001 SERVER 090002 'hi'",
     "'GIOP' 01010000 00000037 00000000 00000002" GIOP_TARGET "0000000A 00 08 KEY 21",
     "'GIOP' 01010200 0000003B 00000000 00000003" GIOP_TARGET "0000000E 00 08 KEY F4 'abcd'"
     "'GIOP' 01010207 0000003B 00000000 00000003" GIOP_TARGET "0000000E 00 08 KEY F0 'efgh'"
     "'GIOP' 01010007 00000038 00000000 00000003" GIOP_TARGET "0000000B 00 08 KEY F2 'i'",
     "'GIOP' 01010201 0000001F 00000000 00000003 00000000 0000000E 00 08 KEY F4 'abcd'"
     "'GIOP' 01010207 0000001F 00000000 00000003 00000000 0000000E 00 08 KEY F0 'efgh'"
     "'GIOP' 01010007 0000001C 00000000 00000003 00000000 0000000B 00 08 KEY F2 'i'",
     "'GIOP' 01010000 00000037 00000000 00000004" GIOP_TARGET "0000000A 00 08 KEY 09",
     "'GIOP' 01010001 0000001B 00000000 00000004 00000000 0000000A 00 08 KEY 0A"},
};
const Script& kNative = kScripts[0];

struct Blanks {
  // The key that the scripted services hand out; a real listener makes its own, which takeKey has
  // to pick up.
  std::string key = hex("A1B2C3D4 00000001");
  uint32_t unit = INT32_MAX;
  uint16_t client = 1, server = 2;

  // Fills in the blanks as hex digits, and only then turns the whole text into bytes. With the
  // defaults CLIENT becomes 0001 and UNIT 7fffffff. The digits are in lower case, so a value can't
  // contain a name and the replacing ends.
  std::string operator()(std::string text) const {
    std::string numbers;
    putNumber<uint32_t>(numbers, unit);
    putNumber<uint16_t>(numbers, client);
    putNumber<uint16_t>(numbers, server);
    const std::pair<std::string, std::string> values[] = {{"KEY", key},
                                                          {"UNIT", numbers.substr(0, 4)},
                                                          {"CLIENT", numbers.substr(4, 2)},
                                                          {"SERVER", numbers.substr(6)}};
    for (const auto& [name, bytes] : values) {
      std::string digits;
      for (const uint8_t byte : bytes)
        digits += {"0123456789abcdef"[byte / 16], "0123456789abcdef"[byte % 16]};
      for (size_t at; (at = text.find(name)) != text.npos;) text.replace(at, name.size(), digits);
    }
    return hex(text);
  }

  // From an ACCEPT with two bytes of data.
  void takeKey(const std::string& accept) { key = accept.substr(accept.size() - 50, 8); }
};

// Cut at that place, or with one of two changes there.
constexpr int kDamages = 3;
// Damage 0 keeps the first `place` bytes; 1 flips the lowest bit and 2 the lower seven, so 0D
// becomes 0C or 72. `place` must lie within the bytes.
std::string damaged(std::string bytes, size_t place, int damage) {
  if (damage == 0) return bytes.substr(0, place);
  bytes[place] ^= damage == 1 ? 0x01 : 0x7F;
  return bytes;
}

TEST(Packets, TheClientWritesAndReadsThemAsGiven) {
  for (const Script& script : kScripts) {
    ScriptedService service([&](RawPeer& peer) {
      const std::string connect = peer.readPacket();
      // The system chose the client's port, so it is taken from the packet: CONNECT ends with the
      // port (2), 0800 (2), 090002 (3) and 'hi' (2), 9 bytes in all.
      const auto port = WireReader(connect.substr(connect.size() - 9), {0, 0}).number<uint16_t>();
      const Blanks fill{.unit = script.requestUnit, .client = port};
      EXPECT_EQ(connect, fill(script.connect));
      peer.write(fill(script.accept));
      EXPECT_EQ(peer.readPacket(), fill(script.probe));
      // The request is three packets, 'abcd', 'efgh' and 'i', because the ACCEPT has named
      // requestUnit as the unit; so it is read by its size and not with readPacket.
      EXPECT_EQ(peer.read(fill(script.request).size()), fill(script.request));
      peer.write(fill(script.reply));
      EXPECT_EQ(peer.readPacket(), fill(script.finish));
      peer.write(fill(script.disconnect));
      EXPECT_EQ(peer.readRest(), "");
    });
    Client client(service.address(), script.framing);
    EXPECT_EQ(client.connect("hi"), 0);
    EXPECT_EQ(client.exchange("abcdefghi"), 0);
    EXPECT_EQ(client.data, "abcdefghi");
    EXPECT_EQ(client.disconnect(), 0);
  }
}

TEST(Packets, TheListenerReadsAndWritesThemAsGiven) {
  for (const Script& script : kScripts) {
    EchoService service({.hosts = {"127.0.0.1"}, .unitSize = script.replyUnit});
    // CLIENT stays 1, not the peer's real port: the ACCEPT must give back the address that CONNECT
    // named.
    Blanks fill{.unit = script.replyUnit, .server = service.listener.port()};
    RawPeer peer = RawPeer::to(service.listener.port());
    peer.write(fill(script.connect));
    const std::string accept = peer.readPacket();
    // The listener chose the key. It starts 50 bytes before the end in both framings, as the
    // fields after it have fixed sizes and the data is 'hi'.
    fill.takeKey(accept);
    EXPECT_THAT(fill.key, EndsWith(hex("00000001")));
    EXPECT_EQ(accept, fill(script.accept));
    peer.write(fill(script.probe) + fill(script.request) + fill(script.finish));
    EXPECT_EQ(peer.readRest(), fill(script.reply) + fill(script.disconnect));
  }
}

TEST(Packets, TheClientUnderstandsEveryAnswer) {
  // Each answer is sent in place of a reply to request 3, after a good ACCEPT. An answer with
  // diagnostic 0 has to deliver 'x'; the others must give their diagnostic and no data.
  const std::pair<const char*, int> cases[] = {
      {"'BREM' FFFF0001 0000000F 00000003 08 KEY F7 'x'", 0},
      // Answers to the probe come first.
      {"'BREM' 00000001 0000000E 00000002 08 KEY 21 'BREM' 00000001 0000000E 00000002 08 KEY F7"
       "'BREM' 00000001 00000007 00000003 00 F7 'x'",
       0},
      {"'GIOP' 01000101 1C000000 00000000 03000000 00000000 0000000B 00 08 KEY F7 'x'", 0},
      {"'GIOP' 01010001 00000017 00000000 00000003 00000003 08 KEY F7 'x'", 0},
      {"'GIOP' 01010001 0000000C 00000000 00000003 00000001", 253},
      {"'GIOP' 01010001 0000001A 00000000 00000003 00000002 00000002 'E' 00 00001005 00000001",
       254},
      {"'GIOP' 01010001 00000012 00000000 00000003 00000002 7FFFFFFF 'E' 00", 315},
      {"'GIOP' 01010001 0000001C 00000000 00000003 00000000 0000000C 00 08 KEY F7 'x'", 315},
      {"'GIOP' 01010006 00000000", 255},
      {"'GIOP' 01010005 00000000", 251},
      {"'GIOP' 01000201 00000020", 315},
      {"'GIOP' 01010004 00000020", 315},
      {"'BREM' 00000003 00000011 08 KEY 20 010103 09020005", 252},
      {"'BREM' 00000003 00000011 08 KEY 20 010103 09020063", 250},
      {"'BREM' 00000003 00000011 08 KEY 20 010105 09020005", 207},
      {"'BREM' 00000001 00000015 00000003 08 KEY 19 010105 06020002", 205},
      {"'BREM' 00000001 00000012 00000003 08 KEY 00 06020030", 217},
      {"'BREM' 00000001 00000014 00000003 08 KEY 05 05 02 0000002C", 213},
      {"'BREM' 00000001 0000000E 00000003 08 KEY 77", 207},
      {"'BREM' 00000001 0000000E 00000003 08 KEY 0A", 204},
      {"'BREM' 00000001 0000000E 00000003 08 0000000000000001 F7", 208},
      {"'BREM' 00000101 0000000E 00000003 08 KEY F4 'BREM' 00000301 00000006 00000003 00 F2", 212},
      {"'BREM' 00000001 FFFFFFFF 00000003 08 KEY F7 'and no more'", 300},
      {"'HTTP/1.1 400 Bad Request'", 315},
      {"16030100", 322},
  };
  // Some answers claim lengths such as 7FFFFFFF; the check after the loop wants no resize near
  // that, whatever a head claims.
  largestResize = 0;
  for (const auto& [answer, diagnostic] : cases) {
    ScriptedService service([&](RawPeer& peer) {
      const Blanks fill;
      peer.readPacket();
      peer.write(fill(kNative.accept));
      peer.readPacket();
      peer.readPacket();
      peer.write(fill(answer));
      peer.finish();
    });
    Client client(service.address(), "BREM");
    ASSERT_EQ(client.connect(), 0);
    EXPECT_EQ(client.exchange("?"), diagnostic) << answer;
    EXPECT_EQ(client.data, diagnostic ? "" : "x") << answer;
    // A failure has to take down the endpoint and the transport manager; a session that goes on
    // has one of each, so 2.
    EXPECT_EQ(client.transportObjects(), diagnostic ? 0 : 2) << answer;
  }
  EXPECT_LT(largestResize, 1u << 20);
}

TEST(Packets, TheListenerAbortsWhatIsNotInOrder) {
  EchoService service;
  const struct {
    bool isConnected;
    std::string packet;
    const char* reason;
  } cases[] = {
      {false, kNative.finish, "0002"},
      {false, "'BREM' 00000000 000003F5", "0003"},
      {true, kNative.connect, "002C"},
      {true, "'BREM' 00000000 0000000E 00000002 08 0000000000000001 F7", "002C"},
      {true, "'BREM' 00000000 0000000E 00000002 08 KEY F0", "0002"},
      {true, "'BREM' 00000000 0000000E 00000002 08 KEY 77", "002B"},
      {true, "'BREM' 00000000 7FFFFFFF", "0003"},
  };
  for (const auto& test : cases) {
    Blanks fill;
    RawPeer peer = RawPeer::to(service.listener.port());
    if (test.isConnected) {
      peer.write(fill(kNative.connect));
      fill.takeKey(peer.readPacket());
    }
    peer.write(fill(test.packet));
    const std::string answer = peer.readRest();
    EXPECT_EQ(answer.substr(0, 4), "BREM");
    EXPECT_THAT(answer, EndsWith(hex("19 010105 0602") + hex(test.reason))) << test.packet;
  }
}

TEST(Packets, ACancelNeedsTheKeyTheHostAndTheRunningRequest) {
  EchoService service;
  Blanks fill, guess;
  RawPeer session = RawPeer::to(service.listener.port());
  session.write(fill(kNative.connect));
  fill.takeKey(session.readPacket());
  session.write(fill("'BREM' 00000000 00000012 00000007 08 KEY F7 'wait'"));
  // Without this a cancel could overtake the request and find nothing running.
  service.awaitCount(service.waits, 1);

  const auto expectAnswer = [&](const Blanks& with, const char* from, const std::string& id,
                                const std::string& answer) {
    RawPeer peer = RawPeer::to(service.listener.port(), from);
    peer.write(with("'BREM' 00000000 00000014 00000009 08 KEY 05 05 01" + id));
    EXPECT_EQ(peer.readRest(), with("'BREM' 00000001 00000014 00000009 08 KEY 05 05" + answer));
  };
  // `guess` has the default key, not the one from the ACCEPT; `fill` has the right one but then
  // comes from another address. Both get the same refusal, which doesn't tell what was wrong.
  expectAnswer(guess, "127.0.0.1", "00000007", "02 0000002C");
  expectAnswer(fill, "127.0.0.2", "00000007", "02 0000002C");
  // A request that isn't running is answered like one that is, but the handler isn't called: the
  // count stays 0 here, and 1 after the repeated cancel below.
  expectAnswer(fill, "127.0.0.1", "00000006", "01 00000006");
  EXPECT_EQ(service.cancels, 0);
  expectAnswer(fill, "127.0.0.1", "00000007", "01 00000007");
  EXPECT_THAT(session.readPacket(), EndsWith("cancelled"));
  expectAnswer(fill, "127.0.0.1", "00000007", "01 00000007");
  EXPECT_EQ(service.cancels, 1);
}

TEST(Packets, ASecondCancelStillNamesTheRequest) {
  std::optional<RawPeer> session;
  int cancels = 0;
  ScriptedService service([&](RawPeer& peer) {
    const Blanks fill;
    const std::string packet = peer.readPacket();
    // The first connection is moved out of the script, or it would close when the script returns.
    // Those that follow carry cancels.
    if (!session) return session.emplace(std::move(peer)).write(fill(kNative.accept));
    // CONNECT was 1, the probe 2 and the request 3. The cancels take 4 and 5 as their own numbers,
    // but both must name 3.
    EXPECT_EQ(packet, fill("'BREM' 00000000 00000014 0000000" + std::to_string(4 + cancels++) +
                           "08 KEY 05 05 01 00000003"));
    peer.write(fill("'BREM' 00000001 00000014 00000004 08 KEY 05 05 02 0000002C"));
  });
  Client client(service.address(), "BREM");
  ASSERT_EQ(client.connect(), 0);
  ASSERT_EQ(client.send("?"), 0);
  EXPECT_EQ(client.cancel(), 213);
  EXPECT_EQ(client.cancel(), 213);
  EXPECT_EQ(client.transportObjects(), 2);
}

TEST(Packets, DamagedOnesEndTheListenersSession) {
  EchoService service;
  service.largestRequest = SIZE_MAX;
  largestResize = 0;
  for (const Script& script : kScripts) {
    const std::string connect = Blanks()(script.connect);
    const std::string rest = std::string(script.probe) + script.request + script.finish;
    // `place` runs over the bytes of CONNECT and then over those of the other packets, so each
    // byte is cut at and changed in turn. Keys have one size, so the default serves for counting.
    for (size_t place = 0; place < connect.size() + Blanks()(rest).size(); ++place) {
      for (int damage = 0; damage < kDamages; ++damage) {
        RawPeer peer = RawPeer::to(service.listener.port());
        Blanks fill;
        if (place < connect.size()) {
          peer.write(damaged(connect, place, damage));
        } else {
          peer.write(connect);
          fill.takeKey(peer.readPacket());
          peer.write(damaged(fill(rest), place - connect.size(), damage));
        }
        const bool endsInOrder = peer.finish().ends_with(fill(script.disconnect));
        // The cut drops at least the last byte of FINISH, so no orderly end may follow. A changed
        // byte can go unnoticed, and then an orderly end is accepted.
        ASSERT_FALSE(damage == 0 && endsInOrder) << script.framing << place;
        ASSERT_EQ(service.closes, service.connects) << script.framing << place;
      }
    }
  }
  EXPECT_LT(largestResize, 1u << 20);
}

TEST(Packets, DamagedOnesAbortTheClientsSession) {
  largestResize = 0;
  for (const Script& script : kScripts) {
    const std::string accept = Blanks()(script.accept), reply = Blanks()(script.reply);
    std::atomic<size_t> next = 0;
    ScriptedService service([&](RawPeer& peer) {
      // One counter gives both: connection 7 has place 2 and damage 1. It keeps step with `i`
      // below, as each turn of that loop connects once.
      const size_t place = next / kDamages;
      const int damage = next++ % kDamages;
      peer.readPacket();
      peer.write(place < accept.size() ? damaged(accept, place, damage) : accept);
      if (place >= accept.size()) {
        peer.readPacket();
        peer.readPacket();
        peer.write(damaged(reply, place - accept.size(), damage));
      }
      peer.finish();
    });
    Client client(service.address(), script.framing);
    for (size_t i = 0; i < (accept.size() + reply.size()) * kDamages; ++i) {
      // Not every change can be noticed, but the end of the stream that follows it must be.
      int diagnostic = client.connect();
      if (!diagnostic) diagnostic = client.exchange("?");
      // Every third turn is a cut, and a cut must be seen as the end of the stream, 300, wherever
      // it falls.
      if (i % kDamages == 0) {
        ASSERT_EQ(diagnostic, 300) << script.framing << i;
      }
      // If a change went unnoticed, the disconnect finds the stream ended and must fail.
      if (!diagnostic) diagnostic = client.disconnect();
      ASSERT_NE(diagnostic, 0) << script.framing << i;
      ASSERT_EQ(client.transportObjects(), 0) << script.framing << i;
    }
  }
  EXPECT_LT(largestResize, 1u << 20);
}

TEST(Packets, TheCipherHookSeesEachBodyFromItsKeyOn) {
  const auto transport = std::make_shared<TransportManager>(nullptr);
  // Encrypting puts a '#' in front and decrypting takes it off, so a body that was missed or done
  // twice shows at once. False means that the body is refused.
  const CipherHook mark = [](std::string& body, Cipher direction) {
    if (direction == Cipher::kDecrypt && !body.starts_with('#')) return false;
    body = direction == Cipher::kEncrypt ? "#" + body : body.substr(1);
    return true;
  };
  // The '#' comes after the request number and is counted in the length: 4 + 1, then 1 for the
  // empty key, 1 for the type and 2 of data make 9.
  const std::string marked =
      hex("'BREM' 00000100 00000009 00000001 '#' 00 F4 'ab'"
          "'BREM' 00000300 00000008 00000001 '#' 00 F2 'c'");
  ScriptedService service([&](RawPeer& peer) {
    EXPECT_EQ(peer.read(marked.size()), marked);
    peer.write(marked + Blanks()(kNative.finish));
  });
  const auto endpoint =
      SESSION_TrEndPoint_Connect(transport, service.address(), {}, Deadline::never());
  MessageHead head{{.conversation = {Framing::kNative}, .requestId = 1}};
  // 28 leaves 2 bytes of data, as 30 leaves 4: the unit reckons with a key of 8 bytes although
  // this one is empty, and not with the '#'.
  SESSION_TrEndPoint_Send(*endpoint, head, "abc", {.unitSize = 28, .cipher = mark});
  const svclayer::BufferPool pool;
  const auto buffer = pool.makeBuffer(1);
  const auto receive = [&] { SESSION_TrEndPoint_Recv(*endpoint, head, *buffer, {.cipher = mark}); };
  receive();
  EXPECT_EQ(dataOf(*buffer), "abc");
  // The FINISH that follows has no '#', so the hook refuses it.
  EXPECT_EQ(failureOf(receive), 103u);
}

TEST(Protocol, TheMachineRefusesWhatItHasNoStepFor) {
  // Puts the session where it waits for an ACCEPT, with the token on the other side, and lets the
  // ACCEPT name the functional units.
  const auto inTransfer = [](SESSION& session, uint32_t units) {
    session.state = SessionState::kAwaitingAccept;
    session.token = DataToken::kTheirs;
    SESSION_HandleIncomingReply(session, {.unit = {SpduType::kAccept, {.functionalUnits = units}}});
  };
  SESSION session(nullptr, Role::kInitiator);
  const auto request = [&](SpduType type) {
    return failureOf([&] { SESSION_HandleUserRequest(session, type); });
  };
  inTransfer(session, kAllUnits);
  EXPECT_EQ(request(SpduType::kConnect), 15u);
  EXPECT_EQ(request(SpduType::kData), 15u);  // the token is lost
  EXPECT_EQ(request(SpduType::kExceptionData), 0u);
  // Once these two have come in, data may be sent again.
  SESSION_HandleIncomingReply(session, {.unit = {SpduType::kType8}});
  SESSION_HandleIncomingReply(session, {.unit = {SpduType::kData}});
  EXPECT_EQ(request(SpduType::kData), 0u);
  EXPECT_EQ(request(SpduType::kType16), 15u);
  // Only the kernel and typed units are agreed now, so typed data passes and expedited data is
  // refused.
  inTransfer(session, kKernelUnit | kTypedUnit);
  EXPECT_EQ(request(SpduType::kTypedData), 0u);
  EXPECT_EQ(request(SpduType::kExpeditedData), 15u);
  EXPECT_EQ(request(SpduType::kProviderAbort), 35u);
}

TEST(Protocol, SessionAttributes) {
  // longKey yields both sides of two limits: for 20, 65 characters fail and 64 pass; for 21, 33
  // fail and 32 pass.
  const std::string longKey(65, 'k'), selector(21, 0);
  const struct {
    uint32_t attribute;
    std::string value;
    uint32_t error;
  } cases[] = {
      {13, std::string(bytesOf(0x10)), 74},
      {13, "x", 57},
      {26, "BREM.2.5", 88},
      {26, "IIOP.1.2", 88},
      {26, "BREM.2.0", 0},
      {20, longKey, 106},
      {20, longKey.substr(1), 0},
      {21, longKey.substr(32), 107},
      {21, longKey.substr(33), 0},
      {4, selector, 55},
      {5, selector, 54},
      {11, "four", 56},
      {27, "four", 56},
      {1, "", 4},
      {24, std::string(sizeof(void*), 0), 0},
      {24, std::string(sizeof(void*), 0), 113},
      {25, "four", 0},
  };
  SESSION session(nullptr, Role::kInitiator);
  for (const auto& test : cases)
    EXPECT_EQ(failureOf([&] { SESSION_Attribute_Set(session, test.attribute, test.value); }),
              test.error)
        << test.attribute << test.value;
  EXPECT_EQ(session.conversation, (Conversation{Framing::kNative, 2, 0}));
  EXPECT_EQ(session.options(), 0xEu);
  for (const auto& [attribute, value] : {std::pair{13, std::string(bytesOf(0xE))},
                                         {20, longKey.substr(1) + '\0'},
                                         {21, longKey.substr(33) + '\0'}}) {
    std::string read(value.size(), '?');
    uint32_t length;
    SESSION_Attribute_Get(session, attribute, read, length);
    EXPECT_EQ(read.substr(0, length), value);
  }
  EXPECT_FALSE(SESSION_Attribute_IsSet(session, kSESSION_ATTR_SERVICEURL));
  EXPECT_TRUE(SESSION_Attribute_IsSet(session, kSESSION_ATTR_INACTIVITY));

  session.conversation = {};
  // Ties kHeadRoom to the heads it must hold; a buffer with less room couldn't take them in front
  // of its data.
  EXPECT_EQ(PKTLIB_GetLen(SESSION_PktCntxt_Fill(session)) + SPDU_GetLen(SpduType::kAccept),
            kHeadRoom);
}

TEST(Addresses, InEveryForm) {
  const ServiceAddress split = TrEndPoint_ServiceUrl_Check(" [ ::1 ] : 65534\t");
  EXPECT_EQ(split.host + " " + split.port, "::1 65534");
  EXPECT_EQ(TrEndPoint_ServiceUrl_Check("h:7up").port, "7up");
  EXPECT_EQ(resolve({"::ffff:127.0.0.1", "2003"}).front().binary(), hex("7F000001 07D3"));

  using enum AddressFormat;
  // The length tells the kind: 6 bytes are IPv4 with a port, 16 are IPv6 alone and 18 IPv6 with a
  // port. A missing port is shown as 65535, and the 5 bytes of "short" fail.
  const std::string ipv4 = hex("7F000001 07D3"), ipv6 = std::string(15, 0) + '\1';
  EXPECT_EQ(TrEndPoint_AddrStr_Get(ipv4, kHostTwoDotsPort, false), "127.0.0.1..2003");
  EXPECT_EQ(TrEndPoint_AddrStr_Get(ipv4, kHostDotPort, false), "127.0.0.1.2003");
  EXPECT_EQ(TrEndPoint_AddrStr_Get(ipv6, kHostColonPort, false), "::1:65535");
  EXPECT_EQ(TrEndPoint_AddrStr_Get(ipv6 + hex("0005"), kHostColonPort, false), "::1:5");
  EXPECT_EQ(failureOf([] { TrEndPoint_AddrStr_Get("short", kHost, false); }), 1u);
  EXPECT_EQ(failureOf([] { GNSKT_ServiceName_Get(0xFEFF, "tcp"); }), 3u);
}

}  // namespace
}  // namespace network
