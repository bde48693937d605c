// The rows of a result and the descriptions of its columns.
//
// A reply to Fetch is a count of rows, whether the service has more, the rows and the output
// parameters. The cursor swaps streams with its connection, so the rows stay where they arrived and
// the buffer of the block before carries the next request.
#include <algorithm>

#include "odbc/client/middleware/chain.h"

namespace odbc::middleware {
namespace {

// The output parameters lie behind the rows, so they can be read only when all rows have been.
void readTail(CCWorkArea& work, CCCursorContext& cursor) {
  // The flag is cleared before reading, so the tail of a block is read at most once, even if
  // reading it fails. Without a tail the call does nothing.
  if (std::exchange(cursor.block.hasTail, false))
    CL_GetOutputParams(work, *cursor.block.stream, cursor.parameters);
}

// Returns false when there are no more rows to be had.
bool requestBlock(CCWorkArea& work, CCCursorContext& cursor) {
  RowBlock& block = cursor.block;
  // Except in Single mode, the service decides how many rows make a block.
  int32_t wanted = block.mode == FetchMode::Single ? 1 : INT32_MAX;
  // With maxRows 100 and 60 rows fetched, 40 are asked for; at 100 the result ends here without a
  // request. A limit of 0 or less means none.
  if (cursor.maxRows > 0) wanted = std::min<int64_t>(wanted, cursor.maxRows - cursor.rowsFetched);
  if (wanted <= 0 || !block.serviceHasMore) return false;

  int32_t rows = 0;
  bool hasMore = false;
  uint64_t start = 0, end = 0;
  const auto write = [&](STRM_Stream& stream) {
    stream.putUnsigned(cursor.serverNumber);
    stream.putSigned(wanted);
  };
  const auto read = [&](STRM_Stream& stream) {
    rows = stream.getFixed<int32_t>();
    hasMore = stream.getFixed<int32_t>() != 0;
    // The rows begin behind the two numbers just read. They stay unread here; only their bounds
    // are noted for the cursor.
    start = stream.position;
    end = stream.readLimit;
  };
  // A long value of the former row must not be continued in the new one. With column 0 the next
  // CQPartialFetch starts afresh, whatever its caller asks.
  cursor.partialFetch.column = 0;
  CCQ_Exchange(work, {write, read});
  work.require(rows >= 0 && rows <= wanted, Message::UnexpectedReply);
  // A block without rows is taken for the end of the result, so it may not promise more.
  work.require(rows > 0 || !hasMore, Message::EmptyBlock);

  // The reply now belongs to the cursor, and other requests on the connection cannot overwrite its
  // rows. The tail of the block before must have been read by now, because its stream goes back to
  // the connection.
  block.stream.swap(cursor.connection.stream);
  block.stream->readWithin(start, end);
  block.rowsLeft = rows;
  // Set even when no row came, since such a reply can still carry output parameters.
  block.hasTail = true;
  // In Single mode the end is found only by a request that brings no row: without a limit, a
  // result of three rows takes four requests.
  block.serviceHasMore = hasMore || block.mode == FetchMode::Single;  // which asks each time
  return rows > 0;
}

bool fetchRow(CCWorkArea& work, CCCursorContext& cursor, size_t row) {
  RowBlock& block = cursor.block;
  // The first readTail takes the parameters behind the block just used up, before its stream is
  // given away. The second takes those of a reply that had no rows; if no request was made, it
  // finds nothing to do.
  if (block.rowsLeft == 0) {
    readTail(work, cursor);
    if (!requestBlock(work, cursor)) {
      readTail(work, cursor);
      return false;
    }
  }
  --block.rowsLeft;
  // Counts over all blocks of the result, as requestBlock needs it for the limit.
  ++cursor.rowsFetched;
  CL_GetFetchedRow(work, *block.stream, cursor.columns, row);
  return true;
}

// The kind also selects the member of `describeFields` and `descriptions`, so callers check it
// before using it that way.
void checkKind(CCWorkArea& work, DescribeKind kind) {
  work.require(kind == DescribeKind::Columns || kind == DescribeKind::Parameters, Message::BadKind);
}

const CCDescription::Value* find(const CCDescription& description, DescribeId id) {
  const auto found = std::ranges::find(description.values, id, &CCDescription::Value::id);
  return found == description.values.end() ? nullptr : &*found;
}

}  // namespace

Status CQFetch(Handle handle, FetchMode mode, uint32_t* rows) {
  // Kept outside the handler, so that rows delivered before a failure are still reported.
  uint32_t count = 0;
  const Status status = LAMBIC_Dispatch(Verb::Fetch, handle, [&](CCWorkArea& work) {
    CCCursorContext& cursor = work.cursor();
    const FetchMode before = cursor.block.mode;
    // Only a result's first fetch chooses the mode. Block and Single may then be repeated; All may
    // not.
    if (mode != before || mode == FetchMode::All || mode == FetchMode::None) {
      // A mode is accepted only while none is set: Block after Block skips this check, but Single
      // after Block and a second All are refused. The bounds also keep out numbers that are no
      // mode at all.
      work.require(before == FetchMode::None && mode > FetchMode::None && mode <= FetchMode::Single,
                   Message::BadFetchMode);
      cursor.block.mode = mode;
    }
    // The count doubles as the index of the row to fill, so the rows go to places 0, 1, 2 and so
    // on.
    if (mode == FetchMode::All) {
      while (fetchRow(work, cursor, count)) ++count;
      return;
    }
    count = fetchRow(work, cursor, 0);
    // The block held one row, which has been read, so the output parameters are next in the
    // stream. After a fetch without a row they have been read already.
    if (mode == FetchMode::Single) readTail(work, cursor);
  });
  setIfWanted(rows, count);
  return status;
}

// A field that was not defined gives 0, which cannot be told from a real 0.
int32_t CCDescription::integer(DescribeId id) const {
  const Value* value = find(*this, id);
  return value ? value->integer : 0;
}

// The view points into the record and must not outlive it.
std::string_view CCDescription::text(DescribeId id) const {
  const Value* value = find(*this, id);
  return value ? value->text : std::string_view();
}

Status CQDefineDescribe(Handle logon, DescribeKind kind, std::span<const CCDescribeField> fields) {
  const Verb verb =
      kind == DescribeKind::Parameters ? Verb::DefineDescribeParam : Verb::DefineDescribe;
  return LAMBIC_Dispatch(verb, logon, [&](CCWorkArea& work) {
    checkKind(work, kind);
    // The fields belong to the logon, so all its cursors share them. Each kind can be defined once
    // for a logon.
    std::vector<CCDescribeField>& defined = work.logon().describeFields[kind];
    work.require(!fields.empty(), Message::NoDescribeFields);
    work.require(defined.empty(), Message::DescribeDefinedTwice);
    for (const CCDescribeField& field : fields) checkType(work, field.type, field.length);
    CCQ_Exchange(work, {[&](STRM_Stream& stream) {
                   stream.putUnsigned(work.logon().serverNumber);
                   stream.putSigned(fields.size());
                   for (const CCDescribeField& field : fields) {
                     // For a type of fixed size the caller's length is ignored.
                     const uint32_t fixedSize = CCU_FixedTypeSize(field.type);
                     putEnum(stream, field.id);
                     putEnum(stream, field.type);
                     stream.putSigned(fixedSize != 0 ? fixedSize : field.length);
                   }
                 }});
    // Remembered only after the service has accepted them, so a failed attempt can be repeated.
    // Their order is kept because CL_RcveDescribe reads the values in it.
    defined.assign(fields.begin(), fields.end());
  });
}

void CL_SendDescribe(STRM_Stream& stream, const CCCursorContext& cursor, DescribeKind kind) {
  stream.putUnsigned(cursor.serverNumber);
  // For parameters the verb alone tells the service what is wanted.
  if (kind == DescribeKind::Columns) putEnum(stream, kind);
}

void CL_RcveDescribe(CCWorkArea& work, STRM_Stream& stream, DescribeKind kind) {
  // The records carry no ids; each is a row of values in the order in which CQDefineDescribe sent
  // the fields.
  const std::vector<CCDescribeField>& fields = work.cursor().logon.describeFields[kind];
  std::vector<CCDescription> descriptions(getCount(work, stream, stream.getSigned()));
  for (CCDescription& description : descriptions) {
    description.values.reserve(fields.size());
    for (const CCDescribeField& field : fields) {
      CCDescription::Value& value = description.values.emplace_back(field.id);
      if (field.type == ValueType::Int32) {
        value.integer = stream.getFixed<int32_t>();
      } else if (field.type == ValueType::Text && field.id != DescribeId::Encoding) {
        value.text = stream.getString();
      } else {
        // As it came. That includes the name of an encoding, which is ASCII in any code page.
        CCValueView view;
        CCLDX_GetValue(stream, field.type, view);
        value.text = std::string_view(static_cast<const char*>(view.data), view.length);
      }
    }
    // Checked after each record, so that a reply cut short ends the loop early instead of filling
    // up the announced count with empty records.
    work.requireSound(stream);
  }
  // Stored only when complete; after a failure the cursor still counts as not described.
  work.cursor().descriptions[kind] = std::move(descriptions);
}

Status CQGetDescribe(Handle handle, DescribeKind kind, int32_t number, const CCDescription** record,
                     int32_t* count) {
  setIfWanted(record, nullptr);
  const Verb verb = kind == DescribeKind::Parameters ? Verb::GetDescribeParam : Verb::GetDescribe;
  return LAMBIC_Dispatch(verb, handle, [&](CCWorkArea& work) {
    checkKind(work, kind);
    CCCursorContext& cursor = work.cursor();
    work.require(!record || number >= 0, Message::BadDescribeNumber);
    work.require(!cursor.logon.describeFields[kind].empty(), Message::DescribeNotDefined);
    // A reference into the cursor, so after the exchange it shows what CL_RcveDescribe has stored
    // there.
    const auto& descriptions = cursor.descriptions[kind];
    const bool wasKnown = descriptions.has_value();
    if (!wasKnown) {
      CCQ_Exchange(work, {[&](STRM_Stream& stream) { CL_SendDescribe(stream, cursor, kind); },
                          [&](STRM_Stream& stream) { CL_RcveDescribe(work, stream, kind); }});
    }
    setIfWanted(count, descriptions->size());
    // Records are numbered from 1, and 0 asks only for the count. With three columns, number 4
    // gives a null record without an error if this call fetched the descriptions, but fails if
    // they were known before. The record belongs to the cursor and is gone when its descriptions
    // are reset.
    if (!record || number == 0) return;
    if (number <= std::ssize(*descriptions))
      *record = &(*descriptions)[number - 1];
    else if (wasKnown)
      work.fail(Message::BadDescribeNumber);
  });
}

}  // namespace odbc::middleware
