// A client of the service that knows only the session interface and the wire stream. It shows
// values as text, and throws a Refusal when the service reports a failure.
#pragma once

#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/file.h"
#include "svclayer/config/attribute_wire.h"
#include "svclayer/protocol/protocol.h"
#include "svclayer/protocol/session.h"
#include "svclayer/runtime/owned.h"

namespace support {

using namespace svclayer::protocol;

// The bytes of a packet or of a part of one, to write or to read.
class Body {
 public:
  Body();
  explicit Body(std::string_view received);

  template <typename... Numbers>
  Body& numbers(Numbers... values) {
    (stream->putSigned(static_cast<int32_t>(values)), ...);
    return *this;
  }
  Body& handle(uint32_t number) { return stream->putUnsigned(number), *this; }
  Body& full(int32_t number) { return stream->putFixed(number), *this; }
  // In UTF-16, as after a logon.
  Body& text(std::string_view text);
  Body& raw(std::string_view bytes) { return stream->putRawString(bytes), *this; }
  Body& binary(std::string_view bytes) { return stream->putBinary(bytes), *this; }
  // Dates and times as in SQL, with nine digits of a fraction.
  Body& value(ValueType type, const std::string& text);
  Body& attributes(const svclayer::AttributeList& list, bool scrambled = false);
  std::string bytes() const;

  int32_t number() { return stream->getSigned(); }
  int32_t fullNumber() { return stream->getFixed<int32_t>(); }
  std::string readText(bool isWide = true);
  std::string readValue(ValueType type, bool isWide = true);
  std::vector<int32_t> remainingNumbers();

  svclayer::Owned<STRM_Stream> stream = svclayer::makeStream();
};

struct Record {
  std::string text;
  int32_t nativeCode;
  DiagnosticType type;
  int32_t column;
};

struct Reply {
  ReturnCode code;
  int32_t failingPosition = 0;
  std::vector<std::string> bodies;
  std::vector<Record> records;
  // Of the last record, or of a fatal error.
  std::string text;
  size_t size;
};

struct Refusal : std::runtime_error {
  using runtime_error::runtime_error;
};
// The text of the Refusal that `action` throws; empty when it throws none.
std::string refusalOf(const std::function<void()>& action);

// A session manager and a folder with "bremdm.ini" and "data" in it.
class Site {
 public:
  // The service "Local" with the data source "Default" on the built-in store. The two texts are
  // lines that come first in their sections, and so prevail; `more` follows at the end.
  explicit Site(std::string_view service = "", std::string_view dataSource = "",
                std::string_view more = "");
  ~Site();
  void configure(std::string_view service, std::string_view dataSource,
                 std::string_view more = "") const;
  std::string address(std::string_view service = "Local") const;

  platform::TemporaryFolder folder;
  SESMGR_Manager* manager = nullptr;
};

struct SubRequest {
  SubRequest(Verb verb, const Body& body) : verb(verb), body(body.bytes()) {}
  Verb verb;
  std::string body;
};

std::string handshakePacket(int32_t lowest = 7, int32_t highest = 9);

class Session {
 public:
  // Not yet connected.
  explicit Session(SESMGR_Manager* manager);
  // Connected to "Local", and with `logOn` logged on to "Default".
  explicit Session(const Site& site, bool logOn = true);
  Session(const Session&) = delete;
  ~Session();

  // Returns the reply. A Refusal has a line "module/message: text" for each record.
  std::string connect(const std::string& address, const std::string& handshake = handshakePacket());
  void logOn(const std::string& dataSource = "Default",
             const svclayer::AttributeList& attributes = {});

  std::string packetOf(const std::vector<SubRequest>& chain) const;
  Reply sendPacket(std::string_view packet);
  Reply send(const std::vector<SubRequest>& chain) { return sendPacket(packetOf(chain)); }
  // Sends one verb and returns the body of its reply.
  Body call(Verb verb, const Body& body);
  bool cancel() { return SESMGR_Session_Cancel(session, INT32_MAX, nullptr, nullptr) == 0; }

  int32_t numberItem(int32_t id);
  std::string textItem(int32_t id);
  void setItem(ContextType context, uint32_t number, int32_t id, int32_t value);

  // On a cursor of their own.
  int32_t execute(std::string_view sql);
  std::vector<std::string> rows(std::string_view sql);

  SESMGR_Session* session = nullptr;
  int32_t level = kHighestLevel;
  uint32_t logon = 0;
  bool isWide = false;
  // Of the last call.
  std::vector<Record> warnings;
};

struct Variable {
  ValueType type;
  int16_t sqlType = 0;
  int32_t size = 0;
  VariableKind kind = VariableKind::Input;
};

struct ColumnDescription {
  std::string name, typeName, table, encoding;
  int32_t type, length, scale;
};

using Values = std::vector<std::optional<std::string>>;

class Cursor {
 public:
  explicit Cursor(Session& session);
  Cursor(const Cursor&) = delete;
  ~Cursor();

  // A body that begins with the cursor's number.
  Body body() const;
  void prepare(std::string_view sql) { session.call(Verb::Associate, body().text(sql)); }
  void defineParameters(const std::vector<Variable>& variables);
  void putParameters(Body& body, const Values& values) const;
  // These return the row count, and note the kind of result and the output parameters.
  int32_t execute(const Values& values = {});
  int32_t executeDirect(std::string_view sql, const Values& values = {});
  int32_t nextResult();
  // A parameter without a type is not defined.
  void runCatalog(int32_t id, const std::vector<std::optional<Variable>>& variables,
                  const Values& values);

  std::vector<ColumnDescription> describe();
  // From column 1 on; a column without a size is left undefined.
  void defineColumns(std::vector<Variable> variables);
  // As a driver would, from the description.
  void defineDescribedColumns();
  // One Fetch. Each row is its values with "|" between them.
  std::vector<std::string> fetch(int32_t wanted = INT32_MAX);
  std::vector<std::string> fetchAll();
  // Nothing for NULL.
  std::optional<std::string> readInPieces(int32_t column, ValueType type, int32_t pieceSize);

  Session& session;
  uint32_t number;
  ResultKind resultKind = ResultKind::Unknown;
  bool hasMoreRows = false;
  // Like a row; empty when the last reply had none.
  std::string outputs;

 private:
  void define(VariableKind kind, const std::vector<std::optional<Variable>>& variables);
  int32_t readOutcome(Body reply, bool hasTransaction);
  void readOutputs(Body& reply);

  std::vector<Variable> parameters_, columns_;
  std::vector<bool> isUtf8_;
};

}  // namespace support
