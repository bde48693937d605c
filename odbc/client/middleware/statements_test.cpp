// Chains, rows, parameters, long values, XA and administration, also with replies that are damaged.
#include "odbc/client/middleware/administration.h"
#include "odbc/client/middleware/testing/scripted_service.h"
#include "platform/text.h"

namespace odbc::middleware {
namespace {

using enum Status;
using testing::ElementsAre;
using Stream = STRM_Stream;

// Drives the client calls of the middleware against a scripted service and compares the delivered
// values, the error numbers and the requests that travelled. The constructor logs on, so a test
// starts with a connection, a logon and a cursor; it then puts replies, refusals or damage into
// service and makes its calls. takeTraffic gives the verbs sent since it was last asked, with a
// plus between verbs of one chain and a space between requests, which makes deferral visible.
// Answers read their request and write their reply in wire order, so their statements can't be
// reordered.
class Statements : public MiddlewareTest {
 protected:
  Statements() { logOn(); }
  Status define(CCVariableDescription description) {
    return CQExtendedDefine(cursor, {&description, 1});
  }
  void defineNumberColumn() { define({.ordinal = 1, .type = ValueType::Int32, .values = &number}); }
  // The numbers up to the end of the result, then -1 if an error ended it.
  std::vector<int32_t> fetchNumbers(FetchMode mode) {
    // The loop ends only when CQFetch stores 0 in rows, so a failed fetch has to store it too, or
    // -1 would be appended again. The 1 in rows only lets the first fetch run.
    std::vector<int32_t> numbers;
    for (uint32_t rows = 1; rows != 0;) {
      if (CQFetch(cursor, mode, &rows) != Success)
        numbers.push_back(-1);
      else if (rows != 0)
        numbers.push_back(number);
    }
    return numbers;
  }
  // Writes a row of one column: the indicator 0 for a value that is not null, then the number in
  // four bytes.
  static void putNumber(Stream& reply, int row) {
    reply.putSigned(0);
    reply.putFixed(row);
  }
  void defineDescriptions() {
    const CCDescribeField fields[] = {{DescribeId::Name, ValueType::Text, 9},
                                      {DescribeId::Length, ValueType::Int32},
                                      {DescribeId::Encoding, ValueType::Text, 9}};
    for (const DescribeKind kind : {DescribeKind::Columns, DescribeKind::Parameters})
      CQDefineDescribe(logon, kind, fields);
    // One description follows, its values in the order of the fields defined above. The name goes
    // through the transliterator of the session, while the encoding travels as raw bytes.
    service.answers[Verb::GetDescribe] = [](Stream&, Stream& reply) {
      reply.putSigned(1);
      reply.putString("größe");
      reply.putFixed<int32_t>(12);
      reply.putRawString("UTF-8");
    };
    takeTraffic();
  }

  int32_t number = 0;
};

TEST_F(Statements, DeferredWorkTravelsOnceWithTheNextRequest) {
  // This cursor is opened, closed and freed before anything is sent, so the expected traffic holds
  // a single Open, the one for the fixture's cursor.
  Handle unused;
  CQOpen(logon, &unused);
  CQCloseCursor(unused);
  CQClose(unused);
  set(logon, CCProvideItem::ofInteger(kRSRVC_PID_AUTOCOMMIT), ContextType::Logon, true);
  set(cursor, CCProvideItem::ofInteger(kRSRVC_PID_NOSCAN), ContextType::Cursor, true);
  defineNumberColumn();
  // The deferred CQExecDirect takes the place of this deferred execution: only ExecDirect appears
  // in the chain.
  CQExec(cursor, "", nullptr, true);
  CQExecDirect(cursor, "x", "", nullptr, true);
  EXPECT_EQ(takeTraffic(), "");
  // Five rows in blocks of three need two replies, 3 and then 2 rows. The first Fetch joins the
  // chain of deferred work. The second reply says that no more rows follow, so reading on after
  // the end sends nothing.
  service.answers[Verb::Fetch] = rowsInBlocks(5, 3, putNumber);
  EXPECT_THAT(fetchNumbers(FetchMode::Block), ElementsAre(0, 1, 2, 3, 4));
  EXPECT_THAT(fetchNumbers(FetchMode::Block), ElementsAre());
  EXPECT_EQ(takeTraffic(), "Provide+Open+Provide+ExtendedDefine+ExecDirect+Fetch Fetch");

  // 300 is the cursor number that answerPlainly hands out for Open.
  service.answers[Verb::FreeVariables] = [](Stream& request, Stream&) {
    EXPECT_EQ(request.getUnsigned(), 300u);
    EXPECT_EQ(request.getSigned(), 0);
  };
  CQFreeVariables(cursor, VariableKind::Column);
  CQFreeVariables(cursor, VariableKind::Input);
  // This deferred execution never travels, because the cursor is closed before another request
  // could take it along.
  CQExecRSN(cursor, CatalogRequest::Tables, true);
  CQCloseCursor(cursor);
  CQExec(cursor, "", nullptr);
  EXPECT_EQ(takeTraffic(), "FreeVariabels+CloseCursor Exec");
}

TEST_F(Statements, WhatTheServiceRefusedStaysPendingButDoesNotBlockClosing) {
  defineNumberColumn();
  for (const Verb refused : {Verb::Open, Verb::ExtendedDefine}) {
    // The assignment replaces the whole map, so in the second round Open succeeds and only
    // ExtendedDefine is refused. The service stops at the refused verb, which is why Exec is
    // missing from the traffic of both rounds.
    service.failures = {{refused, "no"}};
    CCOutcome outcome;
    EXPECT_EQ(CQExec(cursor, "", &outcome), Error);
    EXPECT_EQ(errorsOf(cursor), "no");
    EXPECT_EQ(outcome.rowCount, -1);
  }
  // ExtendedDefine would still be refused here. Closing succeeds because the pending definition is
  // left out of its chain; the next execution takes it along again.
  EXPECT_EQ(CQCloseCursor(cursor), Success);
  service.failures.clear();
  EXPECT_EQ(CQExec(cursor, "", nullptr), Success);
  EXPECT_EQ(takeTraffic(), "Open Open+ExtendedDefine CloseCursor ExtendedDefine+Exec");
}

TEST_F(Statements, DescriptionsComeWithTheStatement) {
  defineDescriptions();
  const CCDescription* column;
  CQExecDirect(cursor, "x", "", nullptr);
  ASSERT_EQ(CQGetDescribe(cursor, DescribeKind::Columns, 1, &column, nullptr), Success);
  EXPECT_EQ(std::tuple(column->text(DescribeId::Name), column->integer(DescribeId::Length),
                       column->text(DescribeId::Encoding)),
            std::tuple("größe", 12, "UTF-8"));
  // The service described one column, so ordinal 2 is out of range.
  CQGetDescribe(cursor, DescribeKind::Columns, 2, &column, nullptr);
  EXPECT_EQ(errorsOf(cursor), "330");
  // Executing the same statement again asks for no descriptions; a new statement text does, as the
  // traffic below shows.
  CQExec(cursor, "", nullptr);
  CQExecDirect(cursor, "y", "", nullptr);
  EXPECT_EQ(takeTraffic(), "Open+ExecDirect+GetDescribe Exec ExecDirect+GetDescribe");

  // Both 32-bit halves of this number are 1, so it differs from 1 but not from zero when its upper
  // half is dropped.
  service.answers[Verb::Provide] = [](Stream&, Stream& reply) {
    reply.putFixed<int64_t>(0x100000001);
  };
  auto describes = CCProvideItem::ofInteger(kRSRVC_PID_DESCRIBE_PARAMETER);
  CQProvide(logon, ContextType::Logon, Direction::Get, {&describes, 1});
  // A refused description does not fail the CQAssociate it travels with. The error comes when the
  // descriptions are wanted: CQGetDescribe then sends the request again and reports the refusal.
  service.failures[Verb::GetDescribeParam] = "cannot";
  EXPECT_EQ(CQAssociate(cursor, "x"), Success);
  EXPECT_EQ(CQGetDescribe(cursor, DescribeKind::Parameters, 0, nullptr, nullptr), Error);
  EXPECT_EQ(takeTraffic(), "Provide Associate+GetDescribeParam GetDescribeParam");
}

TEST_F(Statements, FetchKeepsToItsModeAndItsLimit) {
  defineNumberColumn();
  set(cursor, CCProvideItem::ofInteger(kCVP_PID_MAXROWS, 3), ContextType::Cursor);
  for (const FetchMode mode : {FetchMode::Block, FetchMode::Single}) {
    // The answer counts the rows it has served, so each mode needs a fresh one to start from row
    // 0.
    service.answers[Verb::Fetch] = rowsInBlocks(9, 2, putNumber);
    CQExec(cursor, "", nullptr);
    takeTraffic();
    EXPECT_THAT(fetchNumbers(mode), ElementsAre(0, 1, 2));
    // The limit of 3 rows ends both results early. Block mode needs two replies of up to 2 rows,
    // Single mode one reply for each row, and neither sends a further request to find the end.
    EXPECT_EQ(takeTraffic(), mode == FetchMode::Block ? "Fetch Fetch" : "Fetch Fetch Fetch");
  }
  // The current result was read in Single mode, and without a new execution a Block fetch on it is
  // an error. Fetching past the end in the same mode would merely give no rows.
  CQFetch(cursor, FetchMode::Block, nullptr);
  EXPECT_EQ(errorsOf(cursor), "290");

  // With a block size of 0 each reply holds no rows yet says that more follow. The client has to
  // report that, since asking again would go on forever.
  service.answers[Verb::Fetch] = rowsInBlocks(9, 0, putNumber);
  CQExec(cursor, "", nullptr);
  EXPECT_THAT(fetchNumbers(FetchMode::Block), ElementsAre(-1));
  EXPECT_EQ(errorsOf(cursor), "361");
}

TEST_F(Statements, AViewShowsWholeAlignedTextWhileOtherRequestsRun) {
  // Row 5 gives 250 letters and a character of two UTF-16 units, 504 bytes in all, far beyond the
  // length of 1 in the definition. A view still has to show the whole text.
  const auto textOf = [](int row) { return std::string(row * 50, 'x') + "😀"; };
  CCValueView flag, text;
  define({.ordinal = 1, .type = ValueType::Int8, .view = &flag});
  define({.ordinal = 2, .length = 1, .view = &text});
  service.answers[Verb::Fetch] = rowsInBlocks(6, 4, [&](Stream& reply, int row) {
    // Rows 0 and 3 are null, and a null column sends its indicator without a value.
    reply.putSigned(row % 3 ? 0 : kNullIndicator);
    if (row % 3) reply.putFixed<int8_t>(row);
    reply.putSigned(0);
    reply.putString(textOf(row));
  });
  for (int row = 0; row < 6; ++row) {
    ASSERT_EQ(CQFetch(cursor, FetchMode::Block, nullptr), Success);
    // Another request and its reply pass over the same logon while the views still point at the
    // fetched row. Their data must outlast that.
    CQCommit(logon);
    EXPECT_EQ(flag.indicator < 0 ? 0 : *static_cast<const int8_t*>(flag.data), row % 3 ? row : 0);
    // The one-byte column before the text is present in some rows and absent in others, so the
    // text may start at an odd place in the reply. Reading it as char16_t needs an even address.
    ASSERT_EQ(reinterpret_cast<uintptr_t>(text.data) % 2, 0u);
    // The length of a view counts bytes, hence the division by two.
    EXPECT_EQ(platform::toUtf8({static_cast<const char16_t*>(text.data), text.length / 2}),
              textOf(row));
  }
}

TEST_F(Statements, AllRowsFillArraysThatTheClientMakes) {
  // No buffer is given, so the client allocates the arrays; they are reached by the column's name
  // through CQGetVarDef.
  define({.ordinal = 1, .length = 2, .name = "word", .serverCodePage = "ISO-8859-1"});
  // The rows arrive in four blocks of 7, 7, 7 and 4. The text is sent raw because the column names
  // its own code page, in which the accented letter is the single byte E9.
  service.answers[Verb::Fetch] = rowsInBlocks(25, 7, [](Stream& reply, int row) {
    reply.putSigned(0);
    reply.putRawString("\xE9" + std::to_string(row));
  });
  uint32_t rows;
  CCVarInfo info{.name = "word"};
  ASSERT_EQ(CQFetch(cursor, FetchMode::All, &rows), Success);
  ASSERT_EQ(CQGetVarDef(cursor, info, 0), Success);
  EXPECT_EQ(std::pair(rows, info.elementSize), std::pair(25u, 6u));
  // The last of the 25 elements starts at byte 24 * 6 = 144. Its text has three characters but
  // four bytes, since the accented letter takes two in UTF-8.
  EXPECT_EQ(std::string_view(static_cast<char*>(info.values) + 24 * 6, info.lengths[24]), "é24");
  CQPutVarDef(cursor, info, 2);
  EXPECT_EQ(errorsOf(cursor), "202");
}

TEST_F(Statements, ADecimalLargerThanItsCellIsRefusedAndTheNextRowIsSound) {
  std::vector<uint8_t> cell(4);
  define({.ordinal = 1, .type = ValueType::Decimal, .length = 3, .values = cell.data()});
  defineNumberColumn();
  service.answers[Verb::Fetch] = rowsInBlocks(2, 2, [](Stream& reply, int row) {
    const uint8_t kLarge[] = {5, 0, 0x12, 0x34, 0x5C}, kSmall[] = {1, 0, 0x1C};
    reply.putSigned(0);
    STRM_PutBCD(&reply, row == 0 ? kLarge : kSmall);
    putNumber(reply, row);
  });
  EXPECT_THAT(fetchNumbers(FetchMode::Block), ElementsAre(-1));
  CCDiag record;
  CQGetDiagnosticW(cursor, ContextType::Cursor, 1, &record, nullptr);
  // 22003 is the SQLSTATE for a numeric value out of range.
  EXPECT_TRUE(record.text.starts_with(u"[22003]"));
  // The refused row counts as read, so this call goes on with row 1 of the block already received.
  EXPECT_THAT(fetchNumbers(FetchMode::Block), ElementsAre(1));
}

TEST_F(Statements, EveryTypeComesBackFromAnInputOutputParameter) {
  const auto bytesOf = [](auto value) {
    return std::string(reinterpret_cast<char*>(&value), sizeof value);
  };
  // The order matters: the entry at index i is bound as the ValueType with the number i + 1. The
  // binary value states its size because its zero byte would otherwise end the literal.
  const std::string kValues[] = {bytesOf(int8_t{-2}),
                                 bytesOf(int16_t{-300}),
                                 bytesOf(INT32_MIN),
                                 "é😀",
                                 {"\0\xFF", 2},
                                 bytesOf(1.5f),
                                 bytesOf(-2.25),
                                 bytesOf(STRM_Time{1, 2, 3}),
                                 bytesOf(STRM_Date{2009, 8, 14}),
                                 bytesOf(STRM_Timestamp{2009, 8, 14, 1, 2, 3, 4}),
                                 "\x03\x01\x12\x5D"};
  std::string cells[std::size(kValues)];
  uint32_t lengths[std::size(kValues)];
  int32_t indicators[std::size(kValues)] = {};
  for (uint16_t i = 0; i < std::size(kValues); ++i) {
    cells[i] = kValues[i];
    lengths[i] = cells[i].size();
    define({.ordinal = uint16_t(i + 1),
            .kind = VariableKind::InputOutput,
            .type = static_cast<ValueType>(i + 1),
            .length = 2,
            .values = cells[i].data(),
            .lengths = &lengths[i],
            .indicators = &indicators[i]});
  }
  service.answers[Verb::Exec] = [&](Stream& request, Stream& reply) {
    // answerChain has just read the length of this sub-request, so it lies in the four bytes
    // before the position. Without the two bytes taken next, what is left are the parameters, and
    // they are sent back unchanged as output values.
    const size_t size = Stream::load<uint32_t>(request.payload + request.position - 4) - 2;
    request.take(2);  // the cursor and its name
    for (const int32_t outcome : {0, 0, 0}) reply.putSigned(outcome);
    reply.putFixed<int32_t>(1);
    std::memcpy(reply.claim(size), request.take(size), size);
    // Overwrites the bound buffers once the request has been read. Without this the comparison
    // would pass on the input values even if no output arrived.
    for (std::string& cell : cells) std::ranges::fill(cell, '?');
  };
  ASSERT_EQ(CQExec(cursor, "", nullptr), Success);
  EXPECT_THAT(cells, testing::ElementsAreArray(kValues));
  service.answers.clear();  // the plain answer has no output values
  CQExec(cursor, "", nullptr);
  EXPECT_THAT(indicators, testing::Each(kNullIndicator));
}

TEST_F(Statements, AnArrayTravelsInOneRequestAndItsStatusesStayInTheirArray) {
  constexpr int kRows = 20000;
  std::vector<int32_t> values(kRows, 7), indicators(kRows), statuses(2);
  std::vector<uint32_t> lengths(kRows);
  // Row 1 alone is null and sends no value, so the service adds up 19999 sevens and the expected
  // total is 139993.
  indicators[1] = kNullIndicator;
  define({.ordinal = 1, .kind = VariableKind::Input, .type = ValueType::Int32});
  // The parameter has no buffers yet. The call fails before sending, so the traffic below begins
  // with the ExecArray chain, which still carries the Open.
  EXPECT_EQ(CQExec(cursor, "", nullptr), Error);
  EXPECT_EQ(errorsOf(cursor), "108");
  // Supplies buffers for the parameter defined above and leaves its type out, as that stays in
  // force.
  define({.ordinal = 1,
          .kind = kNewBuffers,
          .values = values.data(),
          .lengths = lengths.data(),
          .indicators = indicators.data()});
  service.answers[Verb::ExecArray] = [](Stream& request, Stream& reply) {
    request.getUnsigned();
    int32_t sum = 0;
    for (int32_t rows = request.getSigned(); rows > 0; --rows)
      sum += request.getSigned() < 0 ? 0 : request.getFixed<int32_t>();
    // After the total come the number of statuses and the three statuses themselves. The caller's
    // array holds two, so the count must come back as 2 and nothing may be written behind it.
    for (const int32_t word : {sum, 3, 1, 1, kFailedSetStatus}) reply.putSigned(word);
  };
  // answerChain sends the scripted answer as well as the diagnostic, so the call returns Error and
  // still has to deliver total and statuses.
  service.failures[Verb::ExecArray] = "third row";
  int32_t total, count;
  EXPECT_EQ(CQExecArray(cursor, kRows, &total, statuses, &count), Error);
  EXPECT_EQ(std::pair(total, count), std::pair(7 * (kRows - 1), 2));
  EXPECT_EQ(takeTraffic(), "Open+ExtendedDefine+ExecArray");

  // The null entry makes the call fail before a request goes out.
  const char* statements[] = {"a", nullptr};
  EXPECT_EQ(CQImmediate(logon, statements, statuses, &count, nullptr), Error);
  EXPECT_EQ(std::pair(count, takeTraffic()), std::pair(2, std::string()));
}

// Appends whole units, so no character is cut and the text may be longer than asked: six-byte
// units with a size of 500 give 84 units, 504 bytes.
std::string longText(const char* unit, size_t size) {
  std::string text;
  while (text.size() < size) text += unit;
  return text;
}

// Gives the bytes of the UTF-16 form, as character data travels after a logon.
std::string wide(const std::string& text) {
  const std::u16string units = platform::toUtf16(text);
  return {reinterpret_cast<const char*>(units.data()), units.size() * 2};
}

// Serves each column's bytes in pieces of an odd size.
Answer piecesOf(std::map<int32_t, std::string> columns) {
  return [=](Stream& request, Stream& reply) {
    request.getUnsigned();
    const auto column = columns.find(request.getSigned());
    request.getSigned();
    // At most 101 bytes go out at once, an odd number, so pieces of two-byte text end in the
    // middle of a unit and the client has to keep the half for the next piece.
    const size_t wanted = std::min(request.getSigned(), 101);
    request.getRawString();
    // A column that is not in the map is null. The offset then stays unread, which answerChain
    // allows.
    if (column == columns.end()) return reply.putSigned(kNullIndicator);
    const std::string_view rest = std::string_view(column->second).substr(request.getSigned());
    // The reply states how many bytes are left after this piece. For 300 bytes the offset 0 gives
    // 199, and the offset 202 gives 0 with a piece of 98 bytes.
    reply.putSigned(rest.size() - std::min(wanted, rest.size()));
    reply.putRawString(rest.substr(0, wanted));
  };
}

TEST_F(Statements, LongValuesReadInTurnsDoNotMixAndEveryCutFillsTheBuffer) {
  const std::string texts[] = {longText("a€😀", 600), longText("😀ü", 500)};
  service.answers[Verb::PartialFetch] =
      piecesOf({{1, wide(texts[0])}, {2, wide(texts[1])}, {3, longText("\xE9", 300)}});
  Handle cursors[] = {cursor, 0};
  CQOpen(logon, &cursors[1]);
  uint32_t delivered;
  // With a buffer of one byte each character outside ASCII is spread over several calls. The
  // cursors take turns, so the rest of a character must be kept for each cursor separately.
  for (const size_t size : {1, 7, 1000}) {
    std::string read[2], buffer(size, 0);
    for (int32_t remaining[] = {1, 1}; remaining[0] != 0 || remaining[1] != 0;) {
      for (const int i : {0, 1}) {
        if (remaining[i] == 0) continue;
        ASSERT_EQ(CQPartialFetch(cursors[i], i + 1, ValueType::Text, buffer, &delivered,
                                 &remaining[i], !read[i].empty()),
                  Success);
        // Only the last piece of a value may leave room in the buffer.
        ASSERT_TRUE(delivered == size || remaining[i] == 0);
        read[i].append(buffer, 0, delivered);
        // The remaining length may be unknown, but where it is given it has to be exact in bytes
        // of the client's encoding, not of the wire's.
        ASSERT_TRUE(remaining[i] == kUnknownLength ||
                    read[i].size() + remaining[i] == texts[i].size());
      }
    }
    EXPECT_THAT(read, testing::ElementsAreArray(texts));
  }
  int32_t remaining;
  // An empty buffer only asks for the length. The 300 single-byte characters become 300 UTF-16
  // units, so 600 bytes remain.
  CQPartialFetch(cursor, 3, ValueType::Text, {}, &delivered, &remaining, false,
                 {"UTF-16LE", "ISO-8859-1"});
  EXPECT_EQ(remaining, 600);
  CQPartialFetch(cursor, 4, ValueType::Text, {}, &delivered, &remaining, true);
  EXPECT_EQ(remaining, kNullIndicator);
}

TEST_F(Statements, LongValuesAreSentWhenTheyAreComplete) {
  std::map<int32_t, std::string> received;
  std::vector<int32_t> totals;
  service.answers[Verb::PartialBind] = [&](Stream& request, Stream&) {
    request.getUnsigned();
    // A braced list is evaluated from left to right, so these four reads follow the order on the
    // wire. The first is the parameter number and the last the total length.
    const int32_t head[] = {request.getSigned(), request.getSigned(), request.getSigned(),
                            request.getSigned()};
    totals.push_back(head[3]);
    request.getRawString();
    received[head[0]] += request.getSigned() == kNullIndicator ? "NULL" : request.getRawString();
  };
  const auto bind = [](Handle on, int parameter, PieceMode mode, std::string_view data,
                       int32_t indicator = 0) {
    EXPECT_EQ(CQPartialBind(on, parameter, ValueType::Text, -1, mode, data, indicator), Success);
  };
  Handle other;
  CQOpen(logon, &other);
  const std::string text = longText("😀", 40000);
  // Abandon throws away what has been collected, so this piece must not show up in the received
  // value. The Next that follows starts the value anew.
  bind(cursor, 1, PieceMode::First, "dropped");
  bind(cursor, 1, PieceMode::Abandon, "");
  // The cut after three bytes splits a four-byte character, and the other cursor holds half a
  // character at the same time. Neither can be converted until its remaining bytes arrive.
  bind(cursor, 1, PieceMode::Next, text.substr(0, 3));
  bind(other, 2, PieceMode::First, "\xC3");
  bind(cursor, 1, PieceMode::Next, text.substr(3));
  EXPECT_EQ(takeTraffic(), "");
  bind(cursor, 1, PieceMode::Last, "");
  bind(other, 2, PieceMode::Last, "\xA9");
  bind(other, 3, PieceMode::Whole, "");
  bind(other, 4, PieceMode::First, "", kNullIndicator);
  bind(other, 4, PieceMode::Last, "");
  // The value of parameter 1 takes two requests: the first announces all 40000 bytes and the
  // second announces 0. The other three values take one request each, with 2 bytes for the second.
  EXPECT_THAT(totals, ElementsAre(40000, 0, 2, 0, 0));
  EXPECT_EQ(received, (std::map<int32_t, std::string>{
                          {1, wide(text)}, {2, wide("é")}, {3, ""}, {4, "NULL"}}));
}

TEST_F(Statements, XaPassesCodesOnAndChecksIdentifiers) {
  // XA allows at most 64 bytes for the global part of an identifier, so 65 is refused without a
  // request, just like the null pointer below.
  STRM_XID xid{1, 65, 1, "ab"};
  int32_t result = 1;
  EXPECT_EQ(CQXAStart(logon, &xid, 0, &result), Error);
  EXPECT_EQ(CQXAEnd(logon, nullptr, 0, &result), Error);
  EXPECT_EQ(takeTraffic(), "");

  xid.gtrid_length = 1;
  service.answers[Verb::XaCommit] = [](Stream&, Stream& reply) { reply.putSigned(100); };
  // The service sends its code together with a diagnostic; the code has to reach result although
  // the call fails.
  service.failures[Verb::XaCommit] = "rolled back";
  EXPECT_EQ(CQXACommit(logon, &xid, 0, &result), Error);
  EXPECT_EQ(result, 100);

  service.answers[Verb::XaRecover] = [&](Stream&, Stream& reply) {
    reply.putSigned(3);
    // The loop numbers the three identifiers 0 to 2 by their format. Only two fit into found, so
    // result is 2 and the second one has format 1.
    for (xid.formatID = 0; xid.formatID < 3; ++xid.formatID) STRM_PutXID(&reply, &xid);
  };
  std::vector<STRM_XID> found(2);
  EXPECT_EQ(CQXARecover(logon, found, 0, &result), Success);
  EXPECT_EQ(std::tuple(result, found[1].formatID, std::string(found[1].data)),
            std::tuple(2, 1, "ab"));
}

// Writes a node without its children. The caller must write as many nodes after it as children
// says, since the parent comes first.
void putNode(Stream& reply, const char* name, int32_t children) {
  reply.putString(name);
  BRADM_Stream_PutAttrList(&reply, svclayer::AttributeList().add(1, name).get());
  reply.putFixed(children);
}

// Gives each of two records the same small tree: Services with the single child Local.
void answerMonitor(Stream&, Stream& reply) {
  reply.putUnsigned(0);
  reply.putUnsigned(2);
  for (int record = 0; record < 2; ++record) {
    reply.putSigned(0);
    reply.putFixed<int32_t>(1);
    putNode(reply, "Services", 1);
    putNode(reply, "Local", 0);
  }
}

TEST_F(Statements, AdministrationAnswersReachTheirRecords) {
  service.answers[Verb::Monitor] = answerMonitor;
  const svclayer::TreePointer tree = svclayer::makeTree();
  TREE_Node *services, *stale;
  TREE_Node_Add(tree.get(), nullptr, nullptr, "services", &services);
  TREE_Node_Add(tree.get(), services, nullptr, "stale", &stale);
  // No node matches the first path, while the second finds its node in spite of the different
  // case. The failed record must not keep the other from being filled.
  CCMonitorRecord monitored[] = {{MonitorVerb::ObjectList, "root.missing", tree.get()},
                                 {MonitorVerb::ObjectList, "Root.SERVICES", tree.get()}};
  uint32_t word;
  EXPECT_EQ(CQMonitor(connection, monitored, &word), Error);
  EXPECT_EQ(errorsOf(connection, ContextType::Connection),
            "The requested node can not be found in the monitor tree.");
  EXPECT_EQ(word, 1u);
  // The node has one child, so the answer replaced the old children instead of joining them.
  ASSERT_EQ(services->firstChild, services->lastChild);
  EXPECT_STREQ(services->firstChild->info.attributes.text(1), "Local");

  service.answers[Verb::QueryEventLog] = [](Stream&, Stream& reply) {
    const BRADM_NamedEntity event{.name = "started"};
    reply.putUnsigned(0);
    reply.putBinary("\1");
    for (const char* origin : {"service", "host"}) reply.putString(origin);
    for (const int32_t word : {2, 0, 1}) reply.putSigned(word);
    BRADM_Stream_PutEntity(&reply, &event);
    for (const int32_t word : {0, 0}) reply.putSigned(word);
  };
  CCEventLogRecord asked[] = {{EventLogVerb::GetFirst, 5}, {EventLogVerb::GetService}};
  ASSERT_EQ(CQQueryEventLog(connection, 0, "", asked, nullptr), Success);
  EXPECT_EQ(asked[0].events.at(0).name + asked[1].origin[1], "startedhost");

  service.answers[Verb::Management] = [](Stream&, Stream& reply) {
    // After the leading 0 come the number of records, 2, and a code for each: 4 marks the first as
    // failed, 0 the second as successful.
    for (const int32_t word : {0, 2, 4, 0}) reply.putSigned(word);
  };
  CCManagementRecord managed[] = {{106}, {107}};
  CQManagement(connection, managed, nullptr);
  EXPECT_TRUE(!managed[0].isSuccess && managed[1].isSuccess);

  // The answer differs only in the data model version that it reports, and that alone decides the
  // result.
  for (const auto& [version, result] :
       {std::pair{0x600, BRADMCLT_Result::Success}, {0x500, BRADMCLT_Result::WrongVersion}}) {
    service.answers[Verb::Admin] = [version](Stream&, Stream& reply) {
      for (const int32_t word : {0, 1, 0}) reply.putSigned(word);
      BRADM_Stream_PutEntityList(&reply, nullptr);
      BRADM_Stream_PutAttrList(
          &reply, svclayer::AttributeList().add(kBREM_ATTRIB_DATAMODELVERSION, version).get());
    };
    BRADMCLT_Admin admin;
    EXPECT_EQ(BRADMCLT_Admin_CreateRemote(admin, connection), result);
  }
}

TEST_F(Statements, TheFrameOfAReplyIsChecked) {
  // The reply to Commit: level, code, count, failing position, then verb, length and end mark.
  const std::tuple<size_t, char, const char*> kCases[] = {
      {3, 8, "107"}, {7, 9, "44"},  {7, 3, "53|53"}, {11, 0, "47"},
      {16, 6, "46"}, {20, 2, "31"}, {21, 0, "45"}};
  // The four leading words fill bytes 0 to 15, so places 3, 7 and 11 are the last bytes of level,
  // code and count. The verb is at 16, the length fills 17 to 20 and the end mark is at 21,
  // because Commit is answered with an empty body.
  for (const auto& [place, byte, error] : kCases) {
    service.damage = [&](std::string& reply) { reply.at(place) = byte; };
    EXPECT_EQ(CQCommit(logon), Error);
    EXPECT_EQ(errorsOf(logon, ContextType::Logon), error);
  }
}

TEST_F(Statements, ACutReplyIsAnErrorAndADamagedOneNeverACrash) {
  defineDescriptions();
  const Answer rows = rowsInBlocks(2, 2, [](Stream& reply, int) {
    const uint8_t kDecimal[] = {3, 1, 0x12, 0x5D};
    for (int column = 0; column < 2; ++column) reply.putSigned(0), reply.putString("text");
    reply.putSigned(0);
    STRM_PutBCD(&reply, kDecimal);
  });
  // Copies the answer for each request, so its row counter starts at 0 every time. Shared, it
  // would run out of rows after the first fetch.
  service.answers[Verb::Fetch] = [&](Stream& request, Stream& reply) {
    Answer{rows}(request, reply);
  };
  service.answers[Verb::PartialFetch] = piecesOf({{1, "long"}});
  service.answers[Verb::Monitor] = answerMonitor;
  // Makes the reply carry a diagnostic, so that the reading of diagnostics is also tried with cut
  // and damaged bytes.
  service.failures[Verb::NextResult] = "refused";
  CCValueView view;
  define({.ordinal = 1, .view = &view});
  define({.ordinal = 2, .length = 4});
  define({.ordinal = 3, .type = ValueType::Decimal, .length = 3});
  CQExec(cursor, "", nullptr);

  char buffer[8];
  const svclayer::TreePointer tree = svclayer::makeTree();
  CCMonitorRecord record{MonitorVerb::ObjectListAll, "root", tree.get()};
  const std::function<Status()> verbs[] = {
      [&] { return CQExecDirect(cursor, "x", "", nullptr); },
      [&] { return CQExec(cursor, "", nullptr, true), CQFetch(cursor, FetchMode::Block, nullptr); },
      [&] { return CQPartialFetch(cursor, 1, ValueType::Text, buffer, nullptr, nullptr, false); },
      [&] { return CQNextResult(cursor, nullptr); },
      [&] {
        return CQMonitor(connection, {&record, 1}, nullptr);
      },
      [&] { return CQDoConnect(allocate()); }};
  for (const auto& verb : verbs) {
    size_t size = 0;
    // A first run without damage measures the reply. Its status is not checked, as the refused
    // CQNextResult is an error even then.
    service.damage = [&](std::string& reply) { size = reply.size(); };
    verb();
    for (size_t place = 0; place < size; ++place) {
      // Every length short of the full reply is tried, and each must be noticed.
      service.damage = [&](std::string& reply) { reply.resize(place); };
      ASSERT_EQ(verb(), Error) << &verb - verbs << " cut to " << place;
      for (const char byte : {'\0', '\x7F', '\x80', '\xFF'}) {
        bool isDone = false;
        service.damage = [&](std::string& reply) {
          // Only the first reply of a call is changed. A later one may be shorter than place, and
          // at would then throw.
          if (!std::exchange(isDone, true)) reply.at(place) = byte;
        };
        // The status is open here, because a changed byte can still make a valid reply. What
        // counts is that the call returns without a bad memory access.
        verb();
      }
    }
  }
  // The last function refers to variables of the loop that no longer exist, so it has to go before
  // the next request. The cursor must still work after all the damaged replies.
  service.damage = nullptr;
  EXPECT_EQ(verbs[1](), Success);
}

}  // namespace
}  // namespace odbc::middleware
