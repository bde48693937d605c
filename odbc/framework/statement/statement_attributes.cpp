// SQLSetStmtAttr, SQLGetStmtAttr and SQLSetScrollOptions. An attribute lives in the statement's own
// block or in the header of one of its descriptors; the connection decides which values are
// possible.
#include <algorithm>

#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

constexpr std::pair<SQLINTEGER, SQLULEN StatementAttributes::*> kNumbers[] = {
    {SQL_ATTR_QUERY_TIMEOUT, &StatementAttributes::queryTimeout},
    {SQL_ATTR_MAX_ROWS, &StatementAttributes::maxRows},
    {SQL_ATTR_MAX_LENGTH, &StatementAttributes::maxLength},
    {SQL_ATTR_CURSOR_TYPE, &StatementAttributes::cursorType},
    {SQL_ATTR_CONCURRENCY, &StatementAttributes::concurrency},
    {SQL_ATTR_KEYSET_SIZE, &StatementAttributes::keysetSize},
    {SQL_ROWSET_SIZE, &StatementAttributes::rowsetSize},
    {SQL_ATTR_USE_BOOKMARKS, &StatementAttributes::useBookmarks},
};
constexpr std::pair<SQLINTEGER, bool StatementAttributes::*> kSwitches[] = {
    {SQL_ATTR_NOSCAN, &StatementAttributes::noScan},
    {SQL_ATTR_ASYNC_ENABLE, &StatementAttributes::asyncEnable},
    {SQL_ATTR_RETRIEVE_DATA, &StatementAttributes::retrieveData},
    {SQL_ATTR_METADATA_ID, &StatementAttributes::metadataId},
};

// An attribute that is a header field of the descriptor which the attribute `descriptor` names.
struct HeaderAttribute {
  SQLINTEGER attribute;
  SQLINTEGER descriptor;
  SQLSMALLINT field;
};
constexpr HeaderAttribute kHeaderAttributes[] = {
    {SQL_ATTR_ROW_BIND_TYPE, SQL_ATTR_APP_ROW_DESC, SQL_DESC_BIND_TYPE},
    {SQL_ATTR_ROW_BIND_OFFSET_PTR, SQL_ATTR_APP_ROW_DESC, SQL_DESC_BIND_OFFSET_PTR},
    {SQL_ATTR_ROW_OPERATION_PTR, SQL_ATTR_APP_ROW_DESC, SQL_DESC_ARRAY_STATUS_PTR},
    {SQL_ATTR_ROW_ARRAY_SIZE, SQL_ATTR_APP_ROW_DESC, SQL_DESC_ARRAY_SIZE},
    {SQL_ATTR_ROW_STATUS_PTR, SQL_ATTR_IMP_ROW_DESC, SQL_DESC_ARRAY_STATUS_PTR},
    {SQL_ATTR_ROWS_FETCHED_PTR, SQL_ATTR_IMP_ROW_DESC, SQL_DESC_ROWS_PROCESSED_PTR},
    {SQL_ATTR_PARAM_BIND_TYPE, SQL_ATTR_APP_PARAM_DESC, SQL_DESC_BIND_TYPE},
    {SQL_ATTR_PARAM_BIND_OFFSET_PTR, SQL_ATTR_APP_PARAM_DESC, SQL_DESC_BIND_OFFSET_PTR},
    {SQL_ATTR_PARAM_OPERATION_PTR, SQL_ATTR_APP_PARAM_DESC, SQL_DESC_ARRAY_STATUS_PTR},
    {SQL_ATTR_PARAMSET_SIZE, SQL_ATTR_APP_PARAM_DESC, SQL_DESC_ARRAY_SIZE},
    {SQL_ATTR_PARAM_STATUS_PTR, SQL_ATTR_IMP_PARAM_DESC, SQL_DESC_ARRAY_STATUS_PTR},
    {SQL_ATTR_PARAMS_PROCESSED_PTR, SQL_ATTR_IMP_PARAM_DESC, SQL_DESC_ROWS_PROCESSED_PTR},
};

const HeaderAttribute* findHeaderAttribute(SQLINTEGER attribute) {
  const auto* found = std::ranges::find(kHeaderAttributes, attribute, &HeaderAttribute::attribute);
  return found == std::end(kHeaderAttributes) ? nullptr : found;
}

// Null for an attribute that is no descriptor.
BaseDescriptor* descriptorOf(BaseStatement& statement, SQLINTEGER attribute) {
  switch (attribute) {
    case SQL_ATTR_APP_ROW_DESC: return statement.ard;
    case SQL_ATTR_APP_PARAM_DESC: return statement.apd;
    case SQL_ATTR_IMP_ROW_DESC: return statement.ird.get();
    case SQL_ATTR_IMP_PARAM_DESC: return statement.ipd.get();
    default: return nullptr;
  }
}

// A statement that was prepared with other values of these must be prepared again.
bool shapesCursor(SQLINTEGER attribute) {
  return attribute == SQL_ATTR_CURSOR_TYPE || attribute == SQL_ATTR_CONCURRENCY ||
         attribute == SQL_ATTR_USE_BOOKMARKS || attribute == SQL_ATTR_NOSCAN;
}

}  // namespace

SQLULEN StatementAttributes::get(SQLINTEGER attribute) const {
  for (const auto& [known, field] : kNumbers) {
    if (known == attribute) return this->*field;
  }
  for (const auto& [known, field] : kSwitches) {
    if (known == attribute) return this->*field;
  }
  if (attribute == SQL_ATTR_FETCH_BOOKMARK_PTR) return attributeNumber(fetchBookmark);
  return attribute == SQL_ATTR_CURSOR_SCROLLABLE && cursorType != SQL_CURSOR_FORWARD_ONLY;
}

void StatementAttributes::set(SQLINTEGER attribute, SQLULEN value) {
  if (attribute == SQL_ATTR_KEYSET_SIZE) return;  // only SQLSetScrollOptions sets it
  for (const auto& [known, field] : kNumbers) {
    if (known == attribute) this->*field = value;
  }
  for (const auto& [known, field] : kSwitches) {
    if (known == attribute) this->*field = value == 1;
  }
  if (attribute == SQL_ATTR_FETCH_BOOKMARK_PTR) fetchBookmark = attributePointer(value);
  if (attribute == SQL_ATTR_CONCURRENCY) savedConcurrency = 0;
}

ReturnCode BaseStatement::setStmtAttr(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) {
  return call(SQL_API_SQLSETSTMTATTR, [&] {
    if (attribute == kAttrResultRowCount) return reportResultRows(value);
    if (attribute == SQL_ATTR_ASYNC_ENABLE && connection.asyncPerConnection)
      return postFailure(SqlState::kHYC00);
    if (attribute != SQL_ATTR_XML_SAVE_FILE && attribute != SQL_ATTR_XML_SAVE_LAYOUT) {
      return setStmtOption(attribute, value, length);
    }
    if (attributes.cursorType != SQL_CURSOR_STATIC)
      return postFailure(SqlState::kHY000, message::kXmlNeedsStaticCursor);
    if (executionState != ExecutionState::kExecuted &&
        executionState != ExecutionState::kCursorOpen) {
      return postFailure(SqlState::k24000);
    }
    if (attribute == SQL_ATTR_XML_SAVE_FILE)
      return persistAsXml({value, length < 0 ? SQL_NTS : length});
    xmlLayout = attributeNumber(value);
    return true;
  });
}

bool BaseStatement::reportResultRows(SQLPOINTER count) {
  if (executionState != ExecutionState::kCursorOpen) return postFailure(SqlState::k24000);
  if (!scrollable()) return postFailure(SqlState::kHY106, message::kOnlyFetchNext);
  SQLLEN rows;
  SQLUSMALLINT status;
  // Counting may move the driver off the current row.
  if (!lastRowNumber(rows) || (onRowset() && !moveToRow(currentRowNumber(), status))) return false;
  storeValue(count, rows);
  return true;
}

bool BaseStatement::setStmtOption(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) {
  SQLULEN number = attributeNumber(value);
  if (!connection.adjustStmtOption(attribute, number, attributes, message::kDefault)) return false;
  if (attribute == SQL_ATTR_CURSOR_SCROLLABLE)
    return setStmtOption(SQL_ATTR_CURSOR_TYPE, attributePointer(number), length);
  if (const HeaderAttribute* header = findHeaderAttribute(attribute)) {
    return descriptorOf(*this, header->descriptor)
        ->writeField(0, header->field, attributePointer(number), length);
  }
  if (attribute == SQL_ATTR_APP_ROW_DESC || attribute == SQL_ATTR_APP_PARAM_DESC) {
    const bool ofRows = attribute == SQL_ATTR_APP_ROW_DESC;
    BaseAXD* own = (ofRows ? implicitArd_ : implicitApd_).get();
    auto* given = value ? static_cast<BaseDescriptor*>(value) : own;
    if (given->statement && given != own) return postFailure(SqlState::kHY017);
    if (&given->connection != &connection) return postFailure(SqlState::kHY024);
    (ofRows ? ard : apd) = static_cast<BaseAXD*>(given);
    forgetResolvedColumns();
    return true;
  }
  if (shapesCursor(attribute) && attributes.get(attribute) != number) {
    // An open cursor keeps the way in which it fetches.
    if (attribute == SQL_ATTR_CURSOR_TYPE && !requireClosedCursor()) return false;
    cursorAttributesChanged_ = true;
  }
  attributes.set(attribute, number);
  if (attribute == SQL_ATTR_MAX_LENGTH) bufferedColumns_ = true;
  if (attribute == SQL_ATTR_MAX_ROWS) lastRow_.reset();
  if (attribute == SQL_ATTR_USE_BOOKMARKS) describeBookmark();
  return true;
}

ReturnCode BaseStatement::getStmtAttr(SQLINTEGER attribute, SQLPOINTER value,
                                      SQLINTEGER bufferLength, SQLINTEGER* length) {
  return call(SQL_API_SQLGETSTMTOPTION, [&] {
    if (attribute == SQL_ATTR_ROW_NUMBER || attribute == SQL_GET_BOOKMARK) {
      if (!onRowset()) return postFailure(SqlState::k24000);
      if (!isReadable(rowStatus_.at(rowIndex))) return postFailure(SqlState::kHY109);
      if (attribute == SQL_GET_BOOKMARK && !attributes.useBookmarks)
        return postFailure(SqlState::kHY011);
      if (attribute == SQL_ATTR_ROW_NUMBER ||
          cursorCapabilities().emulates(CursorCapabilities::kBookmarks)) {
        const bool hidden =
            attribute == SQL_ATTR_ROW_NUMBER && connection.uses(Workaround2::kHideRowNumbers);
        storeValue<SQLLEN>(value, hidden ? SQL_ROW_NUMBER_UNKNOWN : currentRowNumber());
        return true;
      }
    }
    return getStmtOption(attribute, value, bufferLength, length);
  });
}

bool BaseStatement::getStmtOption(SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER, SQLINTEGER*) {
  if (!connection.stmtOptionLimit(attribute) ||
      (attribute == SQL_ATTR_ASYNC_ENABLE && connection.asyncPerConnection)) {
    return postFailure(SqlState::kHYC00);
  }
  SQLULEN number = attributes.get(attribute);
  if (attribute == SQL_ATTR_ROW_STATUS_PTR) {
    number = attributeNumber(applicationRowStatus());
  } else if (const HeaderAttribute* header = findHeaderAttribute(attribute)) {
    number = std::get<SQLLEN>(descriptorOf(*this, header->descriptor)->readField(0, header->field));
  } else if (BaseDescriptor* descriptor = descriptorOf(*this, attribute)) {
    number = attributeNumber(descriptor);
  }
  // Each is a SQLULEN or a pointer, both of eight bytes.
  storeValue(value, number);
  return true;
}

ReturnCode BaseStatement::setScrollOptionsEntry(SQLUSMALLINT concurrency, SQLLEN keysetSize,
                                                SQLUSMALLINT rowsetSize) {
  return call(SQL_API_SQLSETSCROLLOPTIONS,
              [&] { return setScrollOptions(concurrency, keysetSize, rowsetSize); });
}

bool BaseStatement::setScrollOptions(SQLUSMALLINT concurrency, SQLLEN keysetSize,
                                     SQLUSMALLINT rowsetSize) {
  // By the negated keyset size.
  constexpr std::pair<SQLULEN, uint32_t> kCursors[] = {
      {SQL_CURSOR_FORWARD_ONLY, SQL_SO_FORWARD_ONLY},
      {SQL_CURSOR_KEYSET_DRIVEN, SQL_SO_KEYSET_DRIVEN},
      {SQL_CURSOR_DYNAMIC, SQL_SO_DYNAMIC},
      {SQL_CURSOR_STATIC, SQL_SO_STATIC}};
  constexpr std::pair<SQLULEN, uint32_t> kMixed{SQL_CURSOR_KEYSET_DRIVEN, SQL_SO_MIXED};
  if (!requireClosedCursor()) return false;
  const auto concurrencies = connection.infoNumber(SQL_SCROLL_CONCURRENCY);
  const auto cursors = connection.infoNumber(SQL_SCROLL_OPTIONS);
  if (!concurrencies || !cursors) return false;
  if (concurrency < SQL_CONCUR_READ_ONLY || concurrency > SQL_CONCUR_VALUES || keysetSize == 1 ||
      keysetSize < SQL_SCROLL_STATIC) {
    return postFailure(SqlState::kHYC00);
  }
  const auto [cursorType, bit] = keysetSize > 0 ? kMixed : kCursors[-keysetSize];
  // The concurrencies 1 to 4 are offered by the lowest four bits.
  if (!(*concurrencies & (1 << (concurrency - 1))) || !(*cursors & bit))
    return postFailure(SqlState::kHYC00);

  attributes.set(SQL_ATTR_CONCURRENCY, concurrency);
  attributes.cursorType = cursorType;
  attributes.keysetSize = std::max<SQLLEN>(keysetSize, 0);
  attributes.rowsetSize = ard->arraySize = rowsetSize;
  cursorAttributesChanged_ = true;
  return true;
}

}  // namespace odbc
