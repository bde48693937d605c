// The client's half of the protocol, written apart from the service's so that they check each
// other.
#include "tests/service/session_client.h"

#include <charconv>

#include "platform/paths.h"
#include "platform/text.h"
#include "sqlengine.h"
#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/conversions.h"

namespace support {
namespace {

using namespace svclayer;

// A text or binary column longer than this gets size 0 from variableFor, and defineColumns then
// leaves it undefined, to be read with readInPieces. A length of 4096 is still defined; 4097 is
// not.
constexpr int32_t kLongColumn = 4096;
// logOn asks for these texts and then the numbers below, and Cursor::describe reads them back by
// position. A change of order or count here must be matched there and in ColumnDescription.
constexpr DescribeId kDescribedTexts[] = {DescribeId::Name, DescribeId::TypeName,
                                          DescribeId::TableName, DescribeId::Encoding};
constexpr DescribeId kDescribedNumbers[] = {DescribeId::Type, DescribeId::Length,
                                            DescribeId::Scale};

// Lives as long as the process.
BUFMGR_Manager* buffers() {
  // Static, so that the lambda below can reach it without a capture; the lambda itself runs once,
  // on the first call.
  static CNTXT_Context* root;
  static BUFMGR_Manager* const manager = [] {
    BUFMGR_Manager* made = nullptr;
    CNTXT_Init(&root, true, nullptr);
    BUFMGR_Create(root, &made, nullptr);
    BUFMGR_Start(made, nullptr);
    return made;
  }();
  return manager;
}

// Copies the bytes into a new buffer. For sending, the session's header size is left free in front
// of them, and dataOffset points past that gap. At least one byte of room is asked for, even for
// an empty text.
Owned<BUFMGR_Buffer> bufferOf(std::string_view bytes, SESMGR_Session* toSendOn = nullptr) {
  uint32_t headRoom = 0;
  if (toSendOn)
    SESMGR_Session_Attribute_Get(toSendOn, kSESMGR_ATTR_HEADER_SIZE, &headRoom, sizeof headRoom,
                                 nullptr, nullptr, nullptr);
  Owned<BUFMGR_Buffer> buffer = makeBuffer(buffers(), headRoom + std::max<size_t>(bytes.size(), 1));
  buffer->dataOffset = headRoom;
  // copy returns the number of bytes copied, so the length leaves out the head room.
  buffer->length = bytes.copy(reinterpret_cast<char*>(buffer->data) + headRoom, bytes.size());
  return buffer;
}

std::string_view payloadOf(const BUFMGR_Buffer& buffer) {
  return {reinterpret_cast<const char*>(buffer.data) + buffer.dataOffset, buffer.length};
}

// Takes the errors off the stack one by one, so the stack is empty afterwards and a second call
// would return an empty text.
std::string describeErrors(ERRLIB_ErrorStack* stack) {
  const Owned<MSGWICU_Handle> messages(MSGWICU_Create(nullptr));
  MSGWICU_Init(messages.get(), kMessageLibrary, "ccore", nullptr);
  std::string lines;
  while (const auto error = takeFirstError(stack)) {
    char16_t text[1024];
    MSGWICU_MessageU2_Get_Args(messages.get(), error->Origin, error->Id, "en", text, sizeof text,
                               nullptr, error->Params);
    lines += std::to_string(error->Origin) + "/" + std::to_string(error->Id) + ": " +
             platform::toUtf8(text) + "\n";
  }
  return lines;
}

// Throws a logic_error and not a Refusal, so refusalOf lets it through: a malformed reply fails
// the test instead of passing for an answer of the service.
void require(bool condition, const char* what) {
  if (!condition) throw std::logic_error(what);
}

// Both halves matter: a read past the end shows in the stream's error, an unread field in the
// bytes that remain.
void requireEnd(const Body& body) {
  require(body.stream->error == STRM_Stream::kSound && body.stream->remaining() == 0,
          "a reply is not of its stated form");
}

// to_chars writes the fewest digits that read back as the same number of the same type. A float
// 0.1 gives "0.1", while widened to double first it would give 0.10000000149011612.
template <typename Number>
std::string shortest(Number number) {
  char text[40];
  return {text, std::to_chars(text, std::end(text), number).ptr};
}

// Picks the form in which a described column is fetched. BIGINT travels as a decimal, like
// NUMERIC, and types that are not listed are fetched as text.
Variable variableFor(const ColumnDescription& column) {
  const auto sized = [&](ValueType type) {
    // A length of 0 is raised to 1, since size 0 is kept for columns that stay undefined.
    return Variable{type, 0, column.length > kLongColumn ? 0 : std::max(column.length, 1)};
  };
  switch (column.type) {
    case LFDS_TYPE_BIT: return {ValueType::Int8, 0, 1};
    case LFDS_TYPE_TINYINT:
    case LFDS_TYPE_SMALLINT: return {ValueType::Int16, 0, 2};
    case LFDS_TYPE_INTEGER: return {ValueType::Int32, 0, 4};
    case LFDS_TYPE_BIGINT:
    case LFDS_TYPE_NUMERIC:
    case LFDS_TYPE_DECIMAL: return {ValueType::Decimal, 0, 40};
    case LFDS_TYPE_REAL: return {ValueType::Real, 0, 4};
    case LFDS_TYPE_FLOAT:
    case LFDS_TYPE_DOUBLE: return {ValueType::Double, 0, 8};
    case 91: return {ValueType::Date, 0, 6};
    case 92: return {ValueType::Time, 0, 6};
    case 93: return {ValueType::Timestamp, 0, 16};
    case LFDS_TYPE_BINARY:
    case LFDS_TYPE_VARBINARY:
    case LFDS_TYPE_LONGVARBINARY: return sized(ValueType::Binary);
  }
  return sized(ValueType::Text);
}

}  // namespace

// A body to write: the stream takes over a buffer of 64 bytes and grows it in steps of 64.
Body::Body() {
  STRM_SetPutMode(stream.get(), makeBuffer(buffers(), 64).release());
  STRM_SetGrowSize(stream.get(), 64);
}

// A body to read. bufferOf copies the bytes, so `received` need not outlive this call.
Body::Body(std::string_view received) {
  STRM_SetGetMode(stream.get(), bufferOf(received).release());
}

Body& Body::text(std::string_view text) {
  const std::u16string wide = platform::toUtf16(text);
  return raw({reinterpret_cast<const char*>(wide.data()), wide.size() * sizeof(char16_t)});
}

// The text is parsed as a timestamp and as a time before the type is looked at; sscanf stops at
// the first mismatch and leaves the other fields zero. A bare date sent as a Timestamp thus means
// midnight. The fraction is read as a whole number, so it needs all nine digits: ".5" is stored as
// 5, which readValue prints as ".000000005".
Body& Body::value(ValueType type, const std::string& text) {
  STRM_Timestamp time = {};
  sscanf(text.c_str(), "%hd-%hu-%hu %hu:%hu:%hu.%u", &time.year, &time.month, &time.day, &time.hour,
         &time.minute, &time.second, &time.fraction);
  STRM_Date date{time.year, time.month, time.day};
  STRM_Time clock = {};
  sscanf(text.c_str(), "%hu:%hu:%hu", &clock.hour, &clock.minute, &clock.second);
  uint8_t packed[kMaxBcdSize];
  switch (type) {
    case ValueType::Int8: stream->putFixed<int8_t>(std::stoi(text)); break;
    case ValueType::Int16: stream->putFixed<int16_t>(std::stoi(text)); break;
    case ValueType::Int32: return full(std::stoi(text));
    case ValueType::Text: return this->text(text);
    case ValueType::Binary: return binary(text);
    case ValueType::Real: stream->putFixed(std::stof(text)); break;
    case ValueType::Double: stream->putFixed(std::stod(text)); break;
    case ValueType::Time: STRM_PutTime(stream.get(), &clock); break;
    case ValueType::Date: STRM_PutDate(stream.get(), &date); break;
    case ValueType::Timestamp: STRM_PutTimestamp(stream.get(), &time); break;
    case ValueType::Decimal:
      require(CONV_StringToCVPBCD(packed, text.c_str()) == kConverted, "not a decimal number");
      STRM_PutBCD(stream.get(), packed);
  }
  return *this;
}

Body& Body::attributes(const AttributeList& list, bool scrambled) {
  BRADM_Stream_PutAttrListEx(stream.get(), list.get(), scrambled);
  return *this;
}

// A copy of what has been written so far; the position of a stream being written is its length.
std::string Body::bytes() const {
  return {reinterpret_cast<const char*>(stream->payload), stream->position};
}

// Needs to know the encoding, as the wire does not repeat it with each text.
std::string Body::readText(bool isWide) {
  const std::string_view bytes = stream->getRawString();
  if (!isWide) return std::string(bytes);
  // One UTF-16 unit of two bytes needs at most three bytes in UTF-8, so twice the size is enough;
  // resize then cuts to what was written.
  std::string text(bytes.size() * 2, '\0');
  text.resize(platform::fromUtf16Bytes(bytes, text).written);
  return text;
}

// Gives the text forms that Body::value accepts, so a value that was sent can be compared with the
// one that comes back. isWide matters for Text alone.
std::string Body::readValue(ValueType type, bool isWide) {
  char text[kMaxBcdTextSize] = "";
  uint8_t packed[kMaxBcdSize] = {};
  int32_t size = sizeof packed;
  STRM_Time clock = {};
  STRM_Date date = {};
  STRM_Timestamp time = {};
  switch (type) {
    case ValueType::Int8: return std::to_string(stream->getFixed<int8_t>());
    case ValueType::Int16: return std::to_string(stream->getFixed<int16_t>());
    case ValueType::Int32: return std::to_string(fullNumber());
    case ValueType::Text: return readText(isWide);
    case ValueType::Binary: return std::string(stream->getBinary());
    case ValueType::Real: return shortest(stream->getFixed<float>());
    case ValueType::Double: return shortest(stream->getFixed<double>());
    case ValueType::Time:
      STRM_GetTime(stream.get(), &clock);
      sprintf(text, "%02d:%02d:%02d", clock.hour, clock.minute, clock.second);
      break;
    case ValueType::Date:
      STRM_GetDate(stream.get(), &date);
      sprintf(text, "%04d-%02d-%02d", date.year, date.month, date.day);
      break;
    case ValueType::Timestamp:
      STRM_GetTimestamp(stream.get(), &time);
      sprintf(text, "%04d-%02d-%02d %02d:%02d:%02d.%09u", time.year, time.month, time.day,
              time.hour, time.minute, time.second, time.fraction);
      break;
    case ValueType::Decimal:
      STRM_GetBCD(stream.get(), packed, &size);
      CONV_CVPBCDToString(text, packed);
  }
  return text;
}

std::vector<int32_t> Body::remainingNumbers() {
  std::vector<int32_t> numbers;
  // Without the check of the error, a broken number that leaves bytes unread could keep this loop
  // running forever.
  while (stream->remaining() > 0 && stream->error == STRM_Stream::kSound)
    numbers.push_back(number());
  return numbers;
}

// The try covers the whole function. Exceptions other than a Refusal pass through to the test.
std::string refusalOf(const std::function<void()>& action) try {
  action();
  return "";
} catch (const Refusal& refusal) {
  return refusal.what();
}

Site::Site(std::string_view service, std::string_view dataSource, std::string_view more) {
  platform::createFolders(folder.pathOf("data"));
  configure(service, dataSource, more);
  require(SESMGR_Create(nullptr, &manager, nullptr) == 0, "no session manager");
}

Site::~Site() { SESMGR_Destroy(manager, nullptr); }

// Replaces the whole file, so nothing of an earlier configuration remains. The texts need no
// newline at their end. `more` comes after the lines of DataSource_0: it can add lines to that
// section or open further sections with headers of its own.
void Site::configure(std::string_view service, std::string_view dataSource,
                     std::string_view more) const {
  std::string text = "[DataModel]\nVersion=1536\n\n[Service_0]\nServiceName=Local\n";
  text.append(service)
      .append("\n[DataSource_0]\nServiceName=Local\nDataSourceName=Default\n")
      .append(dataSource);
  text.append(
          "\nDataSourceIPType=LFCSV\nDataSourceIPSchemaPath=data\nDataSourceLogonMethod="
          "Anonymous\n")
      .append(more);
  platform::replaceFile(folder.pathOf("bremdm.ini"), text);
}

std::string Site::address(std::string_view service) const {
  return folder.pathOf("bremdm.ini:").append(service);
}

// All but the two limits is fixed, so that a test can vary the range by itself.
std::string handshakePacket(int32_t lowest, int32_t highest) {
  Body body;
  STRM_PutASCIILumenforge(body.stream.get());
  body.full(5).full(1).full(4).full(lowest).full(2).full(4).full(highest).full(8).full(4).full(
      0xFFF0);
  return body.full(99).binary("unknown").full(14).full(6).binary("en").bytes();
}

Session::Session(SESMGR_Manager* manager) {
  require(SESMGR_Session_Create(manager, &session, nullptr) == 0, "no session");
}

// Once the delegated constructor has finished, the object counts as constructed. If connect or
// logOn then throws, the destructor still runs and destroys the session.
Session::Session(const Site& site, bool logOn) : Session(site.manager) {
  connect(site.address());
  if (logOn) this->logOn();
}

Session::~Session() { SESMGR_Session_Destroy(session, nullptr); }

std::string Session::connect(const std::string& address, const std::string& handshake) {
  const auto errors = makeErrorStack();
  const auto buffer = bufferOf(handshake);
  // Goes in as the handshake and comes back as the reply, hence a separate pointer; `buffer` goes
  // on owning the handshake. The reply is copied into a string before returning.
  BUFMGR_Buffer* packet = buffer.get();
  SESMGR_Session_Attribute_Set(session, kSESMGR_ATTR_CONNECT_ADDRESS, address.data(),
                               address.size(), nullptr, nullptr);
  if (SESMGR_Session_Connect(session, &packet, kSESMGR_NO_TIME_LIMIT, nullptr, errors.get()) != 0)
    throw Refusal(describeErrors(errors.get()));
  // Texts are narrow until a logon states otherwise.
  isWide = false;
  return std::string(payloadOf(*packet));
}

// Names the data source, logs on, then fixes the layout of column descriptions that
// Cursor::describe relies on. The name goes out in the encoding in force before this logon, so a
// repeated logon may send it in UTF-16.
void Session::logOn(const std::string& dataSource, const AttributeList& attributes) {
  Body naming;
  naming.numbers(0, protocol::ContextType::Connection, Direction::Set, 1)
      .full(kCVP_PID_DATASOURCENAME)
      .numbers(ValueType::Text);
  call(Verb::Provide, isWide ? naming.text(dataSource) : naming.raw(dataSource));

  const TranslitCodePages codePages{kNarrowCodePage, isWide ? kWideCodePage : kNarrowCodePage};
  // Declared before the request, so that it is destroyed after the stream that points to it.
  const Owned<TransliterationHandle> transliterator(
      AllocTransliterationHandleIcu(&codePages, nullptr));
  Body request;
  STRM_SetTransliterator(request.stream.get(), transliterator.get());
  Body reply = call(Verb::Logon, request.attributes(attributes, true));
  // The DefineDescribe below replaces `warnings`, so those of the logon are kept here and put back
  // at the end.
  const std::vector<Record> logonWarnings = warnings;
  logon = reply.stream->getUnsigned();
  // The name of the encoding is itself narrow. From here on isWide governs how texts of errors and
  // records are read.
  isWide = reply.readText(false) == "UTF-16LE";

  // Announces seven items: four texts of up to 512 and three numbers of 4 bytes.
  Body layout;
  layout.handle(logon).numbers(std::size(kDescribedTexts) + std::size(kDescribedNumbers));
  for (DescribeId id : kDescribedTexts) layout.numbers(id, ValueType::Text, 512);
  for (DescribeId id : kDescribedNumbers) layout.numbers(id, ValueType::Int32, 4);
  call(Verb::DefineDescribe, layout);
  warnings = logonWarnings;
}

// The level, the Chain verb and the count are of full width; after them each sub-request is its
// verb, its body with a length, and an end mark.
std::string Session::packetOf(const std::vector<SubRequest>& chain) const {
  Body packet;
  packet.full(level).full(int32_t(Verb::Chain)).full(chain.size());
  for (const SubRequest& each : chain)
    packet.handle(uint32_t(each.verb)).binary(each.body).numbers(kSubRequestEndMark);
  return packet.bytes();
}

// Also takes packets that packetOf did not make, so that tests can send malformed ones. Throws a
// Refusal when the session fails; a failure that the service reports comes back in the Reply.
Reply Session::sendPacket(std::string_view packet) {
  const auto errors = makeErrorStack();
  Owned<BUFMGR_Buffer> buffer;
  // release() hands the buffer over whether or not the send succeeds, so it must not be freed
  // here.
  if (SESMGR_Session_Send(session, bufferOf(packet, session).release(), 1, errors.get(),
                          errors.get()) != 0)
    throw Refusal(describeErrors(errors.get()));
  if (SESMGR_Session_Recv(session, into(buffer), nullptr, errors.get()) != 0)
    throw Refusal("no reply: " + describeErrors(errors.get()));
  Body body(payloadOf(*buffer));
  require(body.fullNumber() == level, "a reply is of another level");
  Reply reply{.code = ReturnCode(body.fullNumber()), .size = buffer->length};
  // A fatal error carries one text and neither sub-replies nor records.
  if (reply.code == ReturnCode::Failure) {
    reply.text = body.readText(isWide);
    requireEnd(body);
    return reply;
  }
  // Reads the request again: the first number is the level, the second the verb. The reply to
  // anything but a chain is returned with its code and size alone, its body not being parsed.
  if (Body request(packet); request.fullNumber(), Verb(request.fullNumber()) != Verb::Chain)
    return reply;

  const int32_t count = body.fullNumber();
  reply.failingPosition = body.fullNumber();
  for (int32_t position = 1; position <= count; ++position) {
    const auto verb = Verb(body.stream->getUnsigned());
    reply.bodies.emplace_back(body.stream->getBinary());
    require(body.number() == kSubRequestEndMark, "a sub-reply lacks its end mark");
    // A GetDiagnostic that ends the chain is unpacked into records and taken out of `bodies`; an
    // earlier one stays as a plain body. A reply to Exec and GetDiagnostic thus leaves one body.
    if (verb != Verb::GetDiagnostic || position < count) continue;
    Body records(reply.bodies.back());
    reply.bodies.pop_back();
    for (int32_t left = records.number(); left > 0; --left) {
      // Braces evaluate their items from left to right, so the reads follow the order on the wire;
      // arguments in parentheses would give no such promise. The assignment to reply.text leaves
      // it with the last record's text.
      Record& record =
          reply.records.emplace_back(Record{reply.text = records.readText(isWide), records.number(),
                                            DiagnosticType(records.number())});
      // These fields are read just to get past them, as is the one after the column.
      records.number(), records.stream->getUnsigned();
      record.column = records.number();
      records.number();
    }
    requireEnd(records);
  }
  requireEnd(body);
  return reply;
}

// Turns both kinds of failure into a Refusal, with "fatal: " before the text when the whole packet
// failed. `warnings` changes only on success, so after a Refusal it still holds those of an
// earlier call.
Body Session::call(Verb verb, const Body& body) {
  const Reply reply = send({{verb, body}});
  if (reply.code == ReturnCode::Failure) throw Refusal("fatal: " + reply.text);
  if (reply.code == ReturnCode::Error) throw Refusal(reply.text);
  warnings = reply.records;
  return Body(reply.bodies.at(0));
}

int32_t Session::numberItem(int32_t id) {
  Body reply = call(Verb::Provide, Body()
                                       .handle(logon)
                                       .numbers(protocol::ContextType::Logon, Direction::Get, 1)
                                       .full(id)
                                       .numbers(ValueType::Int32));
  // The comma reads and drops the number in front of the value. textItem does the same.
  return reply.fullNumber(), reply.fullNumber();
}

// Reads the value as UTF-16, so it needs a logon that chose that encoding.
std::string Session::textItem(int32_t id) {
  Body reply = call(Verb::Provide, Body()
                                       .handle(logon)
                                       .numbers(protocol::ContextType::Logon, Direction::Get, 1)
                                       .full(id)
                                       .numbers(ValueType::Text));
  return reply.fullNumber(), reply.readText();
}

void Session::setItem(protocol::ContextType context, uint32_t number, int32_t id, int32_t value) {
  call(Verb::Provide, Body()
                          .handle(number)
                          .numbers(context, Direction::Set, 1)
                          .full(id)
                          .numbers(ValueType::Int32)
                          .full(value));
}

// The cursor is closed before this returns, so a result set cannot be fetched afterwards; rows
// does that on one cursor.
int32_t Session::execute(std::string_view sql) { return Cursor(*this).executeDirect(sql); }

std::vector<std::string> Session::rows(std::string_view sql) {
  Cursor cursor(*this);
  cursor.executeDirect(sql);
  cursor.defineDescribedColumns();
  return cursor.fetchAll();
}

Cursor::Cursor(Session& session)
    : session(session),
      number(session.call(Verb::Open, Body().handle(session.logon)).stream->getUnsigned()) {}

// The session may have been lost.
Cursor::~Cursor() {
  // Uses send and not call, so an error of the service throws nothing and `warnings` stays
  // untouched. refusalOf absorbs the Refusal of a lost session, which must not leave a destructor.
  refusalOf([&] { session.send({{Verb::Close, body()}}); });
}

// handle returns a reference to the temporary; the move takes the stream out of it before it is
// destroyed. A Body cannot be copied, as it owns its stream.
Body Cursor::body() const { return std::move(Body().handle(number)); }

// A missing variable is left out but keeps its place. For {number, nothing, text} the count is 2
// and the positions sent are 1 and 3, while columns_ or parameters_ holds the two without a gap.
void Cursor::define(VariableKind kind, const std::vector<std::optional<Variable>>& variables) {
  std::vector<Variable>& defined = kind == VariableKind::Column ? columns_ : parameters_;
  defined.clear();
  for (const auto& variable : variables)
    if (variable) defined.push_back(*variable);
  Body request = body();
  request.full(defined.size());
  for (size_t i = 0; i < variables.size(); ++i)
    if (const auto& each = variables[i])
      request
          .numbers(i + 1, each->type, each->sqlType,
                   kind == VariableKind::Column ? kind : each->kind, each->size)
          .text("")
          .numbers(each->size, 0);
  // Drops the earlier definitions first, so that those at positions not named now do not linger.
  session.call(Verb::FreeVariables, body().numbers(kind));
  session.call(Verb::ExtendedDefine, request);
}

void Cursor::defineParameters(const std::vector<Variable>& variables) {
  define(VariableKind::Input, {variables.begin(), variables.end()});
}

void Cursor::defineColumns(std::vector<Variable> variables) {
  std::vector<std::optional<Variable>> columns;
  for (const Variable& each : variables)
    columns.push_back(each.size ? std::optional(each) : std::nullopt);
  define(VariableKind::Column, columns);
  // The description is needed for the encodings. isUtf8_ runs parallel to columns_, not to the
  // result's columns: with 1 and 3 defined, isUtf8_[1] is about column 3. A column beyond the
  // description counts as UTF-16.
  const std::vector<ColumnDescription> described = describe();
  isUtf8_.clear();
  for (size_t i = 0; i < columns.size(); ++i)
    if (columns[i]) isUtf8_.push_back(i < described.size() && described[i].encoding == "UTF-8");
}

void Cursor::defineDescribedColumns() {
  std::vector<Variable> variables;
  for (const ColumnDescription& column : describe()) variables.push_back(variableFor(column));
  defineColumns(variables);
}

// `values` has one entry for each parameter that is not an Output, in their order; it must not be
// shorter, as the iterator is not checked. NULL is its indicator alone, with no value after it.
void Cursor::putParameters(Body& body, const Values& values) const {
  auto value = values.begin();
  for (const Variable& parameter : parameters_) {
    if (parameter.kind == VariableKind::Output) continue;
    body.numbers(*value ? 0 : kNullIndicator);
    if (*value) body.value(parameter.type, **value);
    ++value;
  }
}

// Reads the end of a reply, so it must come last. A leading 1 says that outputs follow, each with
// an indicator that is negative for NULL; two of them may give "7|NULL".
void Cursor::readOutputs(Body& reply) {
  outputs.clear();
  if (reply.fullNumber() == 1)
    for (const Variable& parameter : parameters_)
      if (parameter.kind != VariableKind::Input)
        outputs += (outputs.empty() ? "" : "|") +
                   (reply.number() < 0 ? "NULL" : reply.readValue(parameter.type));
  requireEnd(reply);
}

// The replies to Exec and ExecDirect have one more number after the kind of result; that to
// NextResult does not.
int32_t Cursor::readOutcome(Body reply, bool hasTransaction) {
  const int32_t rowCount = reply.number();
  resultKind = ResultKind(reply.number());
  if (hasTransaction) reply.number();
  readOutputs(reply);
  return rowCount;
}

int32_t Cursor::execute(const Values& values) {
  Body request = body();
  putParameters(request.text("a cursor's name"), values);
  return readOutcome(session.call(Verb::Exec, request), true);
}

int32_t Cursor::executeDirect(std::string_view sql, const Values& values) {
  Body request = body();
  putParameters(request.text(sql).text(""), values);
  return readOutcome(session.call(Verb::ExecDirect, request), true);
}

int32_t Cursor::nextResult() { return readOutcome(session.call(Verb::NextResult, body()), false); }

// Here the id comes before the cursor's number, so the request cannot start from body(). `values`
// skips the parameters that are not defined. The reply has no row count, and resultKind stays as
// it was.
void Cursor::runCatalog(int32_t id, const std::vector<std::optional<Variable>>& variables,
                        const Values& values) {
  define(VariableKind::Input, variables);
  Body request;
  putParameters(request.numbers(id).handle(number), values);
  Body reply = session.call(Verb::ExecRSN, request);
  readOutputs(reply);
}

std::vector<ColumnDescription> Cursor::describe() {
  Body reply = session.call(Verb::GetDescribe, body().numbers(1));
  std::vector<ColumnDescription> columns(reply.number());
  // The order of the reads is that of the layout that logOn defined, and the braces keep it. The
  // name of the encoding is narrow even after a UTF-16 logon.
  for (ColumnDescription& column : columns)
    column = {reply.readText(),   reply.readText(),   reply.readText(),  reply.readText(false),
              reply.fullNumber(), reply.fullNumber(), reply.fullNumber()};
  requireEnd(reply);
  return columns;
}

// The rows carry no types, so columns_ must match what the service has defined, or the reads lose
// step. A negative indicator means NULL and has no value after it. Outputs follow the last row.
std::vector<std::string> Cursor::fetch(int32_t wanted) {
  Body reply = session.call(Verb::Fetch, body().numbers(wanted));
  std::vector<std::string> rows(reply.fullNumber());
  hasMoreRows = reply.fullNumber();
  for (std::string& row : rows)
    for (size_t i = 0; i < columns_.size(); ++i)
      row += (i ? "|" : "") +
             (reply.number() < 0 ? "NULL" : reply.readValue(columns_[i].type, !isUtf8_[i]));
  readOutputs(reply);
  return rows;
}

std::vector<std::string> Cursor::fetchAll() {
  std::vector<std::string> rows;
  // hasMoreRows is set by fetch, so one fetch must come before the test.
  do {
    for (std::string& row : fetch()) rows.push_back(std::move(row));
  } while (hasMoreRows);
  return rows;
}

// Asks again with the number of bytes received so far as the offset, until nothing is left: 10
// bytes in pieces of 4 come from offsets 0, 4 and 8. The bytes are returned as they came, since
// converting piece by piece could split a character.
std::optional<std::string> Cursor::readInPieces(int32_t column, ValueType type, int32_t pieceSize) {
  std::string bytes;
  for (int32_t left = 1; left > 0;) {
    Body reply = session.call(
        Verb::PartialFetch, body().numbers(column, type, pieceSize).text("").numbers(bytes.size()));
    // Tested before the value is read, because none follows for NULL.
    if ((left = reply.number()) == kNullIndicator) return std::nullopt;
    const std::string piece = reply.readValue(type, false);
    require(piece.size() <= size_t(pieceSize), "a piece is larger than was asked");
    bytes += piece;
    requireEnd(reply);
  }
  return bytes;
}

}  // namespace support
