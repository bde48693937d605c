// The verbs that address the connection or one of its logons.
#include <algorithm>

#include "platform/text.h"
#include "svclayer/runtime/strings.h"
#include "svclayer/service/bridge/database_statement.h"
#include "svclayer/service/request.h"

namespace svclayer::verbs {
namespace {

using namespace protocol;

// A small request for a text can cause a long reply, also before the client has authenticated.
constexpr size_t kMostItems = 1024;
// Lower than for the other contexts, because a connection's items may be set and read without
// authentication.
constexpr size_t kMostItemsOfConnection = 16;
// Counted in UTF-16 units, before the conversion to UTF-8, so the stored text may take more bytes.
constexpr size_t kLongestItemOfConnection = 1024;

// The value keeps its default when the client only asks for the item.
struct Item {
  int32_t id;
  ValueType type;
  Value value = {};
};

// Reads the whole list before the caller acts on it, so a malformed item further down leaves
// everything unchanged. The count is compared with the limit before memory is reserved for it.
std::vector<Item> readItems(Reader& in, Direction direction, size_t most) {
  std::vector<Item> items;
  const size_t count = in.checkedCount(in.number());
  if (count > most) BREMERROR_Raise(message::kInvalidRequest, "Provide has too many items");
  items.reserve(count);
  for (size_t left = count; left > 0; --left) {
    // The braces fix the order of the two reads: the id, then the type, as they stand in the
    // packet.
    Item& item = items.emplace_back(Item{in.fullNumber(), in.code<ValueType>()});
    // Binary is accepted for Set alone, since provide answers with either a text or a number.
    if (item.type != ValueType::Int32 && item.type != ValueType::Text &&
        !(item.type == ValueType::Binary && direction == Direction::Set))
      BREMERROR_Raise(message::kInvalidRequest, "the type of item " + std::to_string(item.id));
    // A Get sends no values, so the next item follows at once.
    if (direction == Direction::Get) continue;
    if (item.type == ValueType::Text)
      item.value = Value::ofText(in.text());
    else
      in.value(item.type, item.value);
  }
  return items;
}

// Null for an item that a connection doesn't have.
std::string* connectionItem(BREMCONN& connection, int32_t id) {
  return id == kCVP_PID_DATASOURCENAME    ? &connection.dataSourceName
         : id == kCVP_PID_APPLICATIONNAME ? &connection.applicationName
                                          : nullptr;
}

std::vector<DescribeField> readDescribeFields(Reader& in) {
  std::vector<DescribeField> fields;
  for (size_t left = in.checkedCount(in.number()); left > 0; --left) {
    const DescribeField& field =
        fields.emplace_back(DescribeField{in.code<DescribeId>(), in.code<ValueType>()});
    // Read although it isn't used, since the next field begins behind it.
    in.size();  // the client cuts texts to its room itself
    if (field.type != ValueType::Int32 && field.type != ValueType::Text)
      BREMERROR_Raise(message::kInvalidRequest,
                      "the type of describe item " + std::to_string(int32_t(field.id)));
  }
  return fields;
}

const char* currentVerbName(const CVPREQUEST& request) {
  return CVPASSTR_cvpVerbAsString(uint32_t(request.diagnostics.currentVerb), "");
}

}  // namespace

void authenticate(CVPREQUEST& request) {
  request.connection.authentication.step(request.in, request.out);
}

void provide(CVPREQUEST& request) {
  BREMCONN& connection = request.connection;
  const uint32_t number = request.in.unsignedNumber();
  const auto context = request.in.code<protocol::ContextType>();
  const auto direction = request.in.code<Direction>();
  // The codes come from the packet and may have any value. The comparison relies on the order of
  // the enumerators: one added outside these bounds would be refused.
  if (context < protocol::ContextType::Connection || context > protocol::ContextType::Cursor ||
      direction < Direction::Set || direction > Direction::SetAndGet)
    BREMERROR_Raise(message::kInvalidRequest, "the context or direction of Provide");
  const std::vector<Item> items =
      readItems(request.in, direction,
                context == protocol::ContextType::Connection ? kMostItemsOfConnection : kMostItems);
  // The connection's own names must be open to a client that has yet to log on; logons and cursors
  // are not.
  if (context != protocol::ContextType::Connection) request.requireAuthentication();
  // Looked up before any output, so that an unknown number is refused before the reply has a
  // count. The context allows at most one of own, logon and statement to be set.
  BREMLOGON* logon = context == protocol::ContextType::Logon ? &connection.logon(number) : nullptr;
  BREMSTMT* statement = context == protocol::ContextType::Cursor
                            ? &connection.statement(request.cursorNumber(number))
                            : nullptr;

  if (direction != Direction::Set) request.out.fullNumber(items.size());
  for (const Item& item : items) {
    std::string* own = context == protocol::ContextType::Connection
                           ? connectionItem(connection, item.id)
                           : nullptr;
    // Setting comes before reading, so SetAndGet answers with what the item holds afterwards.
    // Items are handled one by one: when the third fails, the first two stay set.
    if (direction != Direction::Get) {
      if (own && item.value.wideText().size() > kLongestItemOfConnection)
        BREMERROR_Raise(message::kInvalidRequest,
                        "item " + std::to_string(item.id) + " is too long");
      if (own) *own = platform::toUtf8(item.value.wideText());
      if (logon) logon->setItem(item.id, item.value);
      if (statement) BREMDB_SetStmtInfo(*statement, item.id, item.value.integer);
    }
    if (direction == Direction::Set) continue;
    // A cursor's item, or one that the connection doesn't have, is answered with an empty value.
    // Leaving it out would contradict the count already written.
    const Value value = own     ? Value::ofBytes(Value::kNarrowText, *own)
                        : logon ? logon->item(item.id)
                                : Value();
    // The client chose the type with the item, and the reply doesn't repeat it.
    if (item.type == ValueType::Text)
      request.out.text(value.wideText());
    else
      request.out.fullNumber(value.integer);
  }
}

void logon(CVPREQUEST& request) {
  BREMCONN& connection = request.connection;
  const AttributeList attributes = request.in.attributes(true);
  // An older client could not be told that the code page changes.
  if (connection.level < kLogonCodePageLevel)
    BREMERROR_Raise(message::kLevelTooLow, std::to_string(connection.level));
  // Both refusals come before confirm(), so they leave the state of the authentication alone.
  if (connection.isAdministrationTool())
    BREMERROR_Raise(message::kNotNow, "an administration tool cannot log on");
  connection.service->refresh();
  connection.authentication.confirm();
  const auto settings = connection.service->settings();
  const Settings* dataSource = settings->findDataSource(connection.dataSourceName);
  // A missing data source and a service without a database get the same answer.
  if (!dataSource || !connection.service->hasDatabase())
    BREMERROR_Raise(
        message::kUnknownDataSource,
        '"' + connection.dataSourceName + "\" of the service " + connection.service->name());

  // The logon is built before addLogon looks for a number. If building it throws, no number is
  // used up and hasLoggedOn keeps its value.
  request.out.unsignedNumber(
      connection.addLogon(std::make_unique<BREMLOGON>(connection, *dataSource, attributes)));
  request.out.stream.putRawString(kWideCodePage);
  // Takes effect with the next packet: the streams of this one were set up before the verb ran.
  connection.hasLoggedOn = true;
}

void logoff(CVPREQUEST& request) {
  // The temporary pointer keeps the logon alive until the call has returned and then frees it. The
  // number is already free by then, even if the engine reports an error.
  BREMDB_Logoff(*request.connection.takeLogon(request.in.unsignedNumber()));
}

void commit(CVPREQUEST& request) {
  // Throws on failure, so the event is raised for a completed commit alone. The same holds for the
  // rollback below.
  BREMDB_Commit(request.readLogon());
  request.connection.events.raise(kBREV_TRANSACTION_COMMIT);
}

void rollback(CVPREQUEST& request) {
  BREMDB_Rollback(request.readLogon());
  request.connection.events.raise(kBREV_TRANSACTION_ROLLBACK);
}

void defineDescribe(CVPREQUEST& request) {
  BREMLOGON& logon = request.readLogon();
  // Assigned once the whole list has been read, so a faulty request leaves the previous fields in
  // force.
  logon.columnDescribeFields = readDescribeFields(request.in);
}

void defineDescribeParam(CVPREQUEST& request) {
  BREMLOGON& logon = request.readLogon();
  logon.parameterDescribeFields = readDescribeFields(request.in);
}

// Reads all statements before the first one runs, so a request that breaks off in the middle
// executes nothing.
void nImmediate(CVPREQUEST& request) {
  const uint32_t logonNumber = request.in.unsignedNumber();
  std::vector<std::u16string> statements;
  for (size_t left = request.in.checkedCount(request.in.number()); left > 0; --left)
    statements.push_back(request.in.text());

  // The number of the statement that failed, a row count for each, and the kind of result.
  std::vector<int32_t> rowCounts;
  // Raises an event for each statement that has a row count, then builds the numbers of the reply.
  // If the second of three fails after the first changed 5 rows, they are 2, 5, -1, -1 and the
  // kind of result.
  const auto finish = [&](int32_t failing) {
    for (size_t done = 0; done < rowCounts.size(); ++done)
      request.connection.events.raise(kBREV_STATEMENT_EXECUTED, [&](AttributeList& attributes) {
        // An event shows 0 in place of a negative row count, while the reply keeps the number as
        // it is.
        attributes.add(kBREM_EVATTRIB_STATEMENT, eventText(platform::toUtf8(statements[done])))
            .add(kBREM_EVATTRIB_ROWSAFFECTED, std::max(rowCounts[done], 0));
      });
    std::vector<int32_t> numbers = rowCounts;
    numbers.resize(statements.size(), -1);
    numbers.insert(numbers.begin(), failing);
    numbers.push_back(int32_t(ResultKind::RowCount));
    return numbers;
  };
  try {
    BREMDB_NImmediate(request.connection.logon(logonNumber), statements, rowCounts);
  } catch (...) {
    // The counts hold only the statements that were completed, so the next one is the one that
    // failed. An unknown logon also ends here, with no counts, and names statement 1. The numbers
    // are kept in the request because the exception goes on.
    request.failureCounts = finish(rowCounts.size() + 1);
    throw;
  }
  // 0 says that no statement failed.
  for (int32_t number : finish(0)) request.out.number(number);
}

// The engine takes no part in distributed transactions.
void refuseXa(CVPREQUEST& request) {
  // The result isn't needed, but reading it refuses an unknown logon.
  request.readLogon();
  SERVICE_TRACE(request.connection.trace, kTraceDebug, "BREMDB_%s not implemented",
                currentVerbName(request));
  if (request.diagnostics.currentVerb == Verb::XaPrepare)
    request.connection.events.raise(kBREV_TRANSACTION_PREPARE);
  // The refusal travels as a result in an ordinary reply and not as a raised error.
  request.out.number(kXaResourceManagerError);
}

// Nor has it savepoints or locators of large objects, whose verbs are accepted without effect.
void doNothing(CVPREQUEST& request) {
  // The arguments stay unread and the reply gets no content from here.
  for (const char* moment : {"entry", "exit"})
    SERVICE_TRACE(request.connection.trace, kTraceDebug, "BREMDB_%s %s", currentVerbName(request),
                  moment);
}

}  // namespace svclayer::verbs
