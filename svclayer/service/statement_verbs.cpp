// The verbs that address a statement.
#include <algorithm>

#include "platform/text.h"
#include "svclayer/service/bridge/database_statement.h"
#include "svclayer/service/request.h"

namespace svclayer::verbs {
namespace {

using namespace protocol;
using Rows = BREMSTMT::Rows;

// What a reply needs around its rows or its piece.
constexpr size_t kReplyOverhead = 100;
constexpr size_t kMaxPayload = kPacketSize - kReplyOverhead;
// Every set of an array takes at least a byte of the packet, which bounds their number, unless the
// statement has no input parameters. Then this does.
constexpr size_t kMaxEmptySets = UINT16_MAX;
constexpr int32_t kUnknownRowCount = -2;

void readParameters(Reader& in, BREMSTMT& statement) {
  for (BREMRECFLD& field : statement.parameters.fields) {
    if (!field.isDefined || !field.isInput()) continue;
    // A value that came in pieces is newer than the one in the client's buffer.
    Value superseded;
    Value& value = field.cameInPieces ? superseded : field.value;
    if (!field.cameInPieces) field.bytesToCome = 0;
    if (in.number() < 0)  // the indicator
      value.form = Value::kNull;
    else
      in.value(field.wireType, value);
  }
}

// A client overwrites its output parameters with every reply, so once known they go with each.
void writeOutputParameters(CVPREQUEST& request, const BREMSTMT& statement) {
  request.out.fullNumber(statement.outputAvailable);
  if (!statement.outputAvailable) return;
  for (const BREMRECFLD& field : statement.parameters.fields)
    if (field.isOutput()) request.out.field(field, request.diagnostics);
}

void writeOutcome(CVPREQUEST& request, BREMSTMT& statement, Outcome outcome) {
  statement.resetRows(outcome.kind == ResultKind::ResultSet ? Rows::kBeforeFirst
                                                            : Rows::kAfterLast);
  request.out.number(outcome.rowCount);
  request.out.number(outcome.kind);
}

// Reads the parameters, the last thing in the request, and executes.
template <typename Execute>
void serveExecution(CVPREQUEST& request, BREMSTMT& statement, Execute execute) {
  readParameters(request.in, statement);
  request.in.expectEnd();
  statement.resetRows(Rows::kNoResult);
  const Outcome outcome = execute();
  statement.noteExecuted(outcome.rowCount);
  writeOutcome(request, statement, outcome);
  request.out.number(0);  // nothing to say about the transaction
  writeOutputParameters(request, statement);
}

void writeDescription(Writer& out, std::vector<DescribeItem> items,
                      const std::vector<DescribeField>& fields) {
  out.number(items.size());
  for (DescribeItem& item : items) {
    for (const auto [id, type] : fields) {
      if (type == ValueType::Int32)
        out.fullNumber(item.number(id));
      else if (id == DescribeId::Encoding)
        out.stream.putRawString(platform::toUtf8(item.text(id)));
      else
        out.text(item.text(id));
    }
  }
}

// Makes the next row current; false after the last.
bool nextRow(BREMSTMT& statement) {
  if (statement.rows == Rows::kAfterLast) return false;
  if (statement.rows != Rows::kKept) return BREMDB_FetchNext(statement);
  if (!statement.database->areFieldsPrepared) BRLF_GetData(statement);
  return true;
}

// Writes rows until there are enough, the reply is full or the result ends, and returns their
// number. An error after the first row is left for the next Fetch.
int32_t BREMSRVC_ReplyFetch(CVPREQUEST& request, BREMSTMT& statement, int32_t wanted) {
  STRM_Stream& stream = request.out.stream;
  std::vector<Diagnostic>& records = request.diagnostics.records;
  int32_t count = 0;
  for (; count < wanted; ++count) {
    const uint64_t rowStart = stream.position;
    const size_t recordsBefore = records.size();
    const auto takeRowBack = [&] {
      stream.truncateTo(rowStart);
      records.erase(records.begin() + recordsBefore, records.end());
    };
    try {
      if (!nextRow(statement)) {
        statement.rows = Rows::kAfterLast;
        break;
      }
      for (const BREMRECFLD& field : statement.columns.fields)
        if (field.isDefined) request.out.field(field, request.diagnostics);
      if (stream.error != STRM_Stream::kSound) throw std::bad_alloc();
    } catch (...) {
      statement.database->closeResult();
      statement.resetRows(Rows::kNoResult);
      if (count == 0) throw;
      takeRowBack();
      statement.fetchError = std::current_exception();
      break;
    }
    // A row's size is known only when it is written. The one that overflows the reply is taken back
    // and begins the next; the first row of a reply goes whatever its size.
    if (stream.position > kMaxPayload && count > 0) {
      takeRowBack();
      statement.rows = Rows::kKept;
      break;
    }
    statement.rows = Rows::kDelivered;
  }
  return count;
}

// The bytes of a long value as they travel.
std::string_view wireBytesOf(BREMRECFLD& field) {
  Value& value = field.value;
  std::string scratch;
  if (value.form != Value::kBinary &&
      value.form != (field.travelsAsUtf8 ? Value::kNarrowText : Value::kWideText))
    value = field.travelsAsUtf8 ? Value::ofBytes(Value::kNarrowText, value.narrowText(scratch))
                                : Value::ofText(value.wideText());
  return value.bytes;
}

}  // namespace

void open(CVPREQUEST& request) {
  request.openedCursors.push_back(request.connection.openStatement(request.readLogon()));
  request.out.unsignedNumber(request.openedCursors.back());
}

void close(CVPREQUEST& request) {
  const uint32_t cursor = request.cursorNumber(request.in.unsignedNumber());
  request.connection.statement(cursor);  // raises the error for an unknown one
  request.connection.closeStatement(cursor);
}

void closeCursor(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  statement.resetRows(Rows::kNoResult);
  BREMDB_CloseCursor(statement);
}

void associate(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  const std::u16string sql = request.in.text();
  statement.resetRows(Rows::kNoResult);
  statement.announce(sql);
  BREMDB_Associate(statement, sql);
}

void getDescribe(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  writeDescription(request.out, BREMDB_GetDescribe(statement),
                   statement.logon.columnDescribeFields);
}

void getDescribeParam(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  writeDescription(request.out, BREMDB_GetDescribeParam(statement),
                   statement.logon.parameterDescribeFields);
}

void extendedDefine(CVPREQUEST& request) {
  Reader& in = request.in;
  BREMSTMT& statement = request.readStatement();
  // All or nothing, because a client sends the whole list again after a failure.
  std::vector<BREMRECFLD> fields;
  for (size_t left = in.checkedCount(in.fullNumber()); left > 0; --left) {
    BREMRECFLD& field = fields.emplace_back();
    field.isDefined = true;
    field.position = in.number();
    field.wireType = in.code<ValueType>();
    field.serviceType = in.number();
    field.kind = in.code<VariableKind>();
    field.size = in.number();
    // The name, the precision and the scale are not needed: every decimal value carries its own.
    in.skipText();
    in.number();
    in.number();
    BRLF_ExtendedDefine_SetFldTypeInfo(statement, field);
  }
  for (BREMRECFLD& field : fields) {
    const bool isColumn = field.kind == VariableKind::Column;
    if (isColumn) statement.database->areFieldsPrepared = false;
    (isColumn ? statement.columns : statement.parameters).add(std::move(field));
  }
}

void freeVariables(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  const auto kind = request.in.code<VariableKind>();
  if (kind != VariableKind::All && kind != VariableKind::Column && kind != VariableKind::Input)
    BREMERROR_Raise(message::kInvalidRequest, "the kind of variables to free");
  if (kind != VariableKind::Input) {
    statement.columns = {};
    statement.database->areFieldsPrepared = false;
  }
  if (kind != VariableKind::Column) {
    statement.parameters = {};
    statement.outputAvailable = false;
  }
}

void partialBind(CVPREQUEST& request) {
  Reader& in = request.in;
  BREMSTMT& statement = request.readStatement();
  BREMRECFLD definition{.position = in.number(),
                        .kind = VariableKind::Input,
                        .wireType = in.code<ValueType>(),
                        .serviceType = int16_t(in.number())};
  const int32_t totalSize = in.size();
  in.skipText();
  Value piece;
  if (in.number() != kNullIndicator) in.value(definition.wireType, piece);
  BREMDB_PartialBind(statement, std::move(definition), totalSize, std::move(piece));
}

void exec(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  request.in.skipText();  // a cursor name
  serveExecution(request, statement, [&] { return BREMDB_Exec(statement); });
}

void execDirect(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  const std::u16string sql = request.in.text();
  request.in.skipText();  // a cursor name
  serveExecution(request, statement, [&] {
    statement.announce(sql);
    return BREMDB_ExecDirect(statement, sql);
  });
}

void execArray(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  const size_t sets = request.in.size();
  const bool hasValues = std::ranges::any_of(
      statement.parameters.fields,
      [](const BREMRECFLD& field) { return field.isDefined && field.isInput(); });
  if (hasValues || sets > kMaxEmptySets) request.in.checkedCount(sets);
  statement.resetRows(Rows::kNoResult);

  // The reply is the total of rows, the number of statuses, then a status for each set that was
  // tried. It is built where a failure finds it, so that the client learns how far the array got:
  // if two sets insert a row each and the third fails, it is 2, 3, 1, 1, kFailedSetStatus.
  std::vector<int32_t>& reply = request.failureCounts;
  const auto endArray = [&] {
    try {
      BREMDB_EndArray(statement);
      statement.noteExecuted(reply[0]);
    } catch (...) {
      // The sets are written together, so none of them can be reported as done.
      reply = {0, 1, kFailedSetStatus};
      throw;
    }
  };
  BREMDB_BeginArray(statement);
  try {
    for (size_t set = 0; set < sets; ++set) {
      reply.push_back(kFailedSetStatus);
      ++reply[1];
      readParameters(request.in, statement);
      const int32_t rows = BREMDB_ExecArray(statement);
      reply.back() = rows < 0 ? kUnknownRowCount : rows;
      reply[0] = std::min<int64_t>(int64_t{reply[0]} + std::max(rows, 0), INT32_MAX);
    }
  } catch (...) {
    endArray();
    throw;
  }
  endArray();
  for (int32_t number : reply) request.out.number(number);
}

void execRsn(CVPREQUEST& request) {
  const int32_t requestId = request.in.number();
  BREMSTMT& statement = request.readStatement();
  readParameters(request.in, statement);
  request.in.expectEnd();
  statement.resetRows(Rows::kNoResult);
  BREMSTMT_ExecRSN(statement, requestId);
  statement.resetRows(Rows::kBeforeFirst);
  writeOutputParameters(request, statement);
}

void nextResult(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  statement.resetRows(Rows::kNoResult);
  writeOutcome(request, statement, BREMDB_NextResult(statement));
  writeOutputParameters(request, statement);
}

void fetch(CVPREQUEST& request) {
  BREMSTMT& statement = request.readStatement();
  const int32_t wanted = request.in.size();
  if (statement.fetchError) std::rethrow_exception(std::exchange(statement.fetchError, nullptr));
  if (statement.rows == Rows::kNoResult) BREMERROR_Raise(message::kNoResult);

  Writer& out = request.out;
  const size_t countPlace = out.placeholder();
  const size_t morePlace = out.placeholder();
  const int32_t count = BREMSRVC_ReplyFetch(request, statement, wanted);
  statement.noteFetched(count);
  out.fill(countPlace, count);
  out.fill(morePlace, statement.rows != Rows::kAfterLast);
  writeOutputParameters(request, statement);
}

void partialFetch(CVPREQUEST& request) {
  Reader& in = request.in;
  BREMSTMT& statement = request.readStatement();
  const int32_t position = in.number();
  const auto type = in.code<ValueType>();
  const size_t wanted = in.size();
  in.skipText();  // the column's name
  const size_t received = in.size();

  // The client may have freed or defined columns since it fetched the row.
  if (statement.rows == Rows::kDelivered && !statement.database->areFieldsPrepared)
    BRLF_GetData(statement);
  BREMRECFLD* field = statement.columns.find(position);
  if (statement.rows != Rows::kDelivered || !field)
    BREMERROR_Raise(message::kNoLongValue, std::to_string(position));
  if (field->value.isNull()) return request.out.number(kNullIndicator);
  if (type != ValueType::Text && type != ValueType::Binary)
    BREMERROR_Raise(message::kUnsuitableValue, field->name());
  // The service keeps no position in the value: the client says how many bytes it already has.
  std::string_view rest = wireBytesOf(*field);
  rest.remove_prefix(std::min(received, rest.size()));
  const std::string_view piece = rest.substr(0, std::min(wanted, kMaxPayload));
  request.out.number(std::min<size_t>(rest.size() - piece.size(), INT32_MAX));
  if (type == ValueType::Text)
    request.out.stream.putRawString(piece);
  else
    request.out.stream.putBinary(piece);
}

}  // namespace svclayer::verbs
