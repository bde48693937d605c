#include "odbc/framework/cursors/row_memory.h"

#include <algorithm>

#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

// Where a text of characters with `unit` bytes ends: at its terminator, or else with the buffer.
SQLLEN endOfText(const char* text, SQLLEN size, int unit) {
  SQLLEN end = 0;
  while (end + unit <= size && (text[end] || text[end + unit - 1])) end += unit;
  return std::min(end, size);
}

bool holdsTerminator(const char* text, SQLLEN size, int unit) {
  return unit > 0 && endOfText(text, size, unit) + unit <= size;
}

}  // namespace

void RowMemory::reset() {
  buffers_.clear();
  changedRows_.clear();
}

// ---- The application's buffers ----

void RowMemory::beginFetch() {
  buffers_.clear();
  // Only a static cursor doesn't read its rows anew.
  if (statement_.attributes.cursorType != SQL_CURSOR_STATIC) changedRows_.clear();
}

const RowMemory::BufferState* RowMemory::stateOf(SQLULEN index, SQLUSMALLINT column) const {
  const auto state = buffers_.find({index, column});
  return state == buffers_.end() ? nullptr : &state->second;
}

BoundValue RowMemory::locate(SQLULEN index, const BoundColumn& bound) {
  BoundValue value = statement_.ard->locate(bound.binding, bound.elementSize, index);
  if (bound.cType != SQL_C_BINARY || value.octetLength) return value;
  const auto state = buffers_.find({index, bound.column});
  if (state != buffers_.end()) value.octetLength = &state->second.length;
  return value;
}

void RowMemory::noteFetched(SQLULEN index, const BoundColumn& bound, SQLLEN length) {
  const int terminator = statement_.terminatorSize(bound.cType);
  BufferState& state = buffers_[{index, bound.column}];
  state.length = length;
  state.hidesEnd = comesInPieces(bound.cType) && length != SQL_NULL_DATA &&
                   (length == SQL_NO_TOTAL || length + terminator > bound.elementSize ||
                    isCutInCursor(bound.column, length));
  if (bound.elementSize >= std::max(terminator, 1))
    state.content = contentOf(bound, locate(index, bound));
}

void RowMemory::noteWritten(SQLULEN index, const BoundColumn& bound) {
  const BoundValue value = locate(index, bound);
  BufferState& state = buffers_[{index, bound.column}];
  state.length = value.lengthOrIndicator();
  state.hidesEnd = false;
  state.content = contentOf(bound, value);
}

bool RowMemory::isUnchanged(const BufferState& state, const BoundColumn& bound,
                            const BoundValue& value) const {
  const SQLLEN length = value.lengthOrIndicator();
  // Who gives the length of a beginning wants the rest of the value to go.
  const bool isSameLength =
      length == state.length || length == SQL_NTS || (length >= 0 && !state.hidesEnd);
  // A fetch puts nothing into a buffer without a size.
  return isSameLength && !isDataAtExecution(length) && bound.elementSize > 0 &&
         state.content == contentOf(bound, value);
}

// What the buffer holds of its value; nothing for NULL.
std::optional<std::string_view> RowMemory::contentOf(const BoundColumn& bound,
                                                     const BoundValue& value) const {
  const SQLLEN length = value.lengthOrIndicator();
  if (length == SQL_NULL_DATA) return std::nullopt;
  const int terminator = statement_.terminatorSize(bound.cType);
  SQLLEN size = bound.elementSize;
  if (!comesInPieces(bound.cType) || (length == SQL_NTS && terminator) ||
      (length >= 0 && !isCut(bound, value))) {
    size = statement_.measure(bound.cType, value.data, length);
  } else if (terminator) {
    size = endOfText(value.data, size, terminator);
  }
  return std::string_view(value.data, size);
}

bool RowMemory::isCut(const BoundColumn& bound, const BoundValue& value) const {
  const SQLLEN length = value.lengthOrIndicator();
  const int terminator = statement_.terminatorSize(bound.cType);
  // A buffer without a size is taken at its word until a row has been fetched.
  if (length <= 0 || !comesInPieces(bound.cType) ||
      (bound.elementSize == 0 && !statement_.onRowset()))
    return false;
  // A text that just lacked room for the terminator has that within its length.
  return length > bound.elementSize || (length + terminator > bound.elementSize &&
                                        holdsTerminator(value.data, length, terminator));
}

// Whether the cursor may have only the first part of a value, of which it gives `length` bytes.
bool RowMemory::isCutInCursor(SQLUSMALLINT column, SQLLEN length) const {
  const NewValues* const changed = newValues();
  const bool isNew = changed && changed->contains(column) && changed->at(column).isShown;
  const SQLULEN maxLength = statement_.attributes.maxLength;
  return (!isNew && statement_.mayHoldPart(column)) ||
         (maxLength && isLongType(statement_.ird->record(column).type) &&
          length >= static_cast<SQLLEN>(std::min<SQLULEN>(maxLength, INT32_MAX)));
}

bool RowMemory::keepsOldLength(const BufferState& state, const BoundColumn& bound,
                               const BoundValue& value) const {
  return value.lengthOrIndicator() == state.length &&
         holdsTerminator(value.data, state.length, statement_.terminatorSize(bound.cType));
}

// ---- Changed rows ----

const RowMemory::NewValues* RowMemory::newValues() const {
  const auto row = changedRows_.find(statement_.loadedRow_);
  return row == changedRows_.end() ? nullptr : &row->second;
}

RowMemory::NewValue& RowMemory::newValue(SQLUSMALLINT column) {
  return changedRows_[statement_.loadedRow_][column];
}

void RowMemory::noteRefresh() {
  if (statement_.attributes.cursorType != SQL_CURSOR_STATIC)
    changedRows_.erase(statement_.loadedRow_);
}

}  // namespace odbc
