// The columns of a result: describing them, telling the client about them, and delivering their
// values. All that can be decided for a column is decided when it is described, so that the usual
// value costs one test here before its conversion.
#include <algorithm>

#include "odbc/client/statement.h"
#include "odbc/framework/conversion/transcoding.h"

namespace odbc::client {
namespace {

using enum DescribeId;

// A column of a long type that is no larger travels with its row.
constexpr SQLULEN kLargestInRow = 4096;
// The size of the literal includes its terminating null, hence the subtraction: 8 characters.
constexpr SQLSMALLINT kTimeSize = sizeof "hh:mm:ss" - 1;

// Numbers out of range stop at the nearest limit instead of wrapping: 40000 gives 32767.
SQLSMALLINT narrowed(int64_t number) { return std::clamp<int64_t>(number, INT16_MIN, INT16_MAX); }

// The service gives the size of a decimal with its sign and its point: 9 for a signed DECIMAL(7,2),
// whose precision is then 7. The record's length is again that of the value as a text.
void setSizes(BaseIRDRecord& record, int64_t size) {
  const int scale = record.scale, sign = !record.isUnsigned;
  if (isLengthFieldType(record.type)) {
    // A text has none. LibreOffice takes it for the most UTF-16 units that fit, and cuts what is
    // longer.
    record.precision = isCharacterType(record.type) ? 0 : narrowed(size);
    record.length = size;
    // The length of wide text counts UTF-16 units, so 10 of them take 20 octets.
    record.octetLength = isWideCharacterType(record.type) ? 2 * size : size;
    return;
  }
  if (isDecimalType(record.type)) {
    // The lower bound keeps at least one digit when the service gives no usable size: a size of 0
    // gives precision 1.
    const int digits = record.precision = narrowed(std::max<int64_t>(size - (scale > 0) - sign, 1));
    // The longest text of a value, in three cases. With 3 digits and scale 5 it is a point and
    // five digits, 6 and the sign. With 3 digits and scale -2 two zeros follow the digits, 5 and
    // the sign. With 7 digits and scale 2 it is the digits and a point, 8 and the sign.
    record.length = sign + (scale > digits ? scale + 1
                            : scale < 0    ? digits - scale
                                           : digits + (scale > 0));
  } else {
    record.precision = record.type == SQL_TYPE_TIME        ? kTimeSize
                       : record.type == SQL_TYPE_TIMESTAMP ? narrowed(size)
                                                           : 0;
    record.length = record.type == SQL_BIGINT ? transferOf(record)->length
                                              : baseKindSize(baseTransferKind(record.type, false));
  }
  record.octetLength = record.length;
}

// The view borrows the bytes, and holds only while the value's data stays where it is.
std::string_view bytesOf(const CCValueView& value) {
  return {static_cast<const char*>(value.data), value.length};
}

}  // namespace

// ---- Describing ----

bool CorvantisStatement::describeResult() {
  // The old definitions must go first: they hold the addresses of the values in `columns_`, which
  // is filled anew below.
  if (!freeColumns()) return false;
  resetResultColumns();
  int32_t count = 0;
  if (!request([&] { return CQGetDescribe(cursor_, DescribeKind::Columns, 0, nullptr, &count); }))
    return false;
  // ODBC counts result columns in a signed 16-bit number, so a larger result is refused before
  // anything is sized by it.
  if (count > INT16_MAX)
    return postFailure(SqlState::kHY000, message::kTooManyColumns, count, INT16_MAX);

  setResultColumns(count);
  // The elements must stay in place from defineColumns until freeColumns, because the service's
  // definitions point into them.
  columns_.assign(count, {});
  for (int32_t number = 1; number <= count; ++number) {
    const CCDescription* description = nullptr;
    if (!request([&] {
          return CQGetDescribe(cursor_, DescribeKind::Columns, number, &description, nullptr);
        }) ||
        !describeColumn(*description, ird->record(number), columns_[number - 1])) {
      // One column that fails undoes the records of those before it, so that no half-described
      // result is left.
      resetResultColumns();
      return false;
    }
  }
  return true;
}

// The order of the steps matters. setSizes reads the type, the scale and the sign from the record,
// so these are set first; the transfer and the test for a long column then need the finished
// sizes.
bool CorvantisStatement::describeColumn(const CCDescription& description, BaseIRDRecord& record,
                                        Column& column) {
  const SQLSMALLINT type = baseDescribedType(narrowed(description.integer(Type)));
  record.setType(type);
  record.scale = narrowed(description.integer(Scale));
  record.nullable = narrowed(description.integer(Nullable));
  record.searchable = narrowed(description.integer(Searchable));
  record.updatable = narrowed(description.integer(Updatable));
  // The attribute counts only for numeric types. It also decides in setSizes whether a place for
  // the sign is part of the size.
  record.isUnsigned = description.integer(Unsigned) == 1 &&
                      (isIntegerType(type) || isDecimalType(type) || isApproximateType(type));
  record.fixedPrecisionScale = description.integer(FixedPrecScale) == 1;
  record.autoUnique = description.integer(UniqueValue) == 1;
  record.caseSensitive = description.integer(CaseSensitive) == 1;
  const int flags = description.integer(ColumnFlags);
  record.rowVersion = flags & svclayer::protocol::kRowVersionColumn;
  // Approximate numbers are unreliable in a comparison for equality, so such a column is not
  // offered for finding its row again; nor is one of a long type.
  record.rowIdentifying = !isLongType(type) && !isApproximateType(type);
  record.typeInfo = owner_.findTypeRecord(description);
  for (const auto& [id, name] : {std::pair(DescribeId::Name, &record.name),
                                 {Label, &record.label},
                                 {CatalogName, &record.catalogName},
                                 {SchemaName, &record.schemaName},
                                 {TableName, &record.tableName}}) {
    if (!owner_.toDriverText(description.text(id), *name)) return false;
  }
  // This must follow the loop, which fills both texts.
  if (record.label.empty()) record.label = record.name;

  // A negative length counts as 0, which the limit below then leaves alone.
  int64_t size = std::max(description.integer(Length), 0);
  const int64_t limit = owner_.switches.limitCursorColumnSize;
  // The limit applies to narrow text and binary columns only. Wide text and the long types keep
  // the size that the service gave.
  if (limit > 0 && size > limit && isLengthFieldType(type) && !isLongType(type) &&
      !isWideCharacterType(type)) {
    constexpr int64_t kLongestCharacter = 4;  // which is cut as a whole
    size = limit;
    // The shortest value that may have lost something. With a limit of 100, a four-byte character
    // that begins after 97 bytes would end at 101 and is dropped whole, so a value of 97 bytes may
    // already be a cut one: 100 - 4 + 1. Limits below 3 give 0, and then even an empty value is
    // suspect.
    record.cutFrom = std::max<int64_t>(limit - kLongestCharacter + 1, 0);
  }
  setSizes(record, size);
  // With this flag the size counts bytes, so the length is at the same time the bound in bytes.
  if (flags & svclayer::protocol::kSizeInBytes) record.mostBytes = record.length;
  const std::optional<Transfer> transfer = transferOf(record);
  // A single type without a transfer form makes the whole description fail, since describeResult
  // gives up at the first false.
  if (!transfer) return postFailure(SqlState::kHY000, kUnsupportedSqlType, type);

  column.transfer = *transfer;
  // The size decides along with the type: a long column of up to 4096 is defined and fetched like
  // any other, and does not force the rows to come one at a time.
  column.isLong = isLongType(type) && record.length > kLargestInRow;
  // Only the fixed-length character types are filled up with blanks, and the switch turns that off
  // for both.
  column.isPadded = (type == SQL_CHAR || type == SQL_WCHAR) && !owner_.switches.fixCharTrim;
  column.serverCodePage = description.text(Encoding);
  return true;
}

bool CorvantisStatement::defineColumns() {
  hasLongColumns_ = std::ranges::any_of(columns_, &Column::isLong);
  // Long values can be asked for only of the service's current row, and only that row is locked for
  // an update. In both cases the service must not run ahead of the application.
  fetchMode_ = hasLongColumns_ || (forUpdate && !owner_.switches.blockFetchForUpdate)
                   ? FetchMode::Single
                   : FetchMode::Block;
  // The fetch mode above is worked out on every call, but the definitions stand until freeColumns
  // clears the flag.
  if (columnsDefined_) return true;

  std::vector<CCVariableDescription> variables;
  variables.reserve(columns_.size());
  for (uint16_t number = 1; number <= columns_.size(); ++number) {
    Column& column = columns_[number - 1];
    BaseIRDRecord& record = ird->record(number);
    const bool isTranslated = isCharacterType(record.type) && owner_.hasTranslationLibrary();
    // This is the one test that getColumnData makes for each value. Whatever needs a request of
    // its own, blanks, translation or decoding must therefore be excluded here, or it would reach
    // the application unconverted.
    column.isPlain = !column.isLong && !column.isPadded && !isTranslated &&
                     column.transfer.type != ValueType::Decimal;
    // Long text is asked for in UTF-8 by loadLongValue. Other columns come in their own code page
    // if they name one, else in that of the connection.
    record.encoding = column.isLong                   ? kCodePageUtf8
                      : column.serverCodePage.empty() ? owner_.serverCodePage
                                                      : codePageNamed(column.serverCodePage);
    // Long columns are left out and read on demand with CQPartialFetch. The others keep their real
    // ordinals, so with a long column 2 the definitions are for 1 and 3.
    if (column.isLong) continue;
    variables.push_back({.ordinal = number,
                         .type = column.transfer.type,
                         .length = column.transfer.length,
                         .view = &column.value,
                         .sqlType = foldWideType(record.type),
                         .columnSize = static_cast<int32_t>(record.size()),
                         .decimalDigits = record.scale,
                         .serverCodePage = column.serverCodePage.c_str()});
  }
  // Set before the request, so that definitions made by a call that fails are still freed later.
  columnsDefined_ = true;
  return request([&] { return CQExtendedDefine(cursor_, variables); });
}

bool CorvantisStatement::freeColumns() {
  // The flag is cleared even if the request fails, so one definition is freed at most once, and a
  // call with nothing defined succeeds without a request.
  return !std::exchange(columnsDefined_, false) ||
         request([&] { return CQFreeVariables(cursor_, VariableKind::Column); });
}

// ---- Values ----

bool CorvantisStatement::fetchRowset(bool& endOfData) {
  uint32_t rows = 0;
  if (!requestCancellable([&] { return CQFetch(cursor_, fetchMode_, &rows); })) return false;
  // Zero rows is the only sign of the end. A failed fetch returns above and leaves `endOfData`
  // untouched.
  endOfData = rows == 0;
  // Output parameters are returned once the result is used up, and a failure there is a failure of
  // this fetch.
  return !endOfData || returnOutputParameters(kAtEndOfResult);
}

// Columns are numbered from 1. A number of 0 wraps around in the unsigned subtraction and is
// answered with NULL, like one past the last column.
bool CorvantisStatement::getColumnData(SQLUSMALLINT number, SQLSMALLINT cType,
                                       BaseOutString& output) {
  // An older service has fewer columns in a catalog result.
  if (number - 1u >= columns_.size()) [[unlikely]]
    return output.setNull(terminatorSize(cType));
  const Column& column = columns_[number - 1];
  if (!column.isPlain) return convertSpecialValue(number, cType, output);
  const CCValueView& value = column.value;
  return convertColumnValue(number, cType, output, value.data,
                            value.indicator < 0 ? SQL_NULL_DATA : SQLLEN{value.length},
                            column.transfer.kind);
}

// Brings a value that is not plain into the form that convertColumnValue takes: first it gets a
// long value, then tests for NULL, then decodes a decimal or translates and pads the text.
bool CorvantisStatement::convertSpecialValue(SQLUSMALLINT number, SQLSMALLINT cType,
                                             BaseOutString& output) {
  Column& column = columns_[number - 1];
  const BaseIRDRecord& record = ird->record(number);
  const bool isText = isCharacterType(record.type);
  const bool isTranslated = isText && owner_.hasTranslationLibrary();
  // A static cursor has its long values in the spool, and restoreRow has already set the column's
  // value from there; the service's cursor no longer stands on that row.
  if (column.isLong && rows_ != Rows::kStatic) {
    // Pieces go straight into the application's buffer only if the target type allows it. A
    // translation needs the whole text, so translated columns are loaded completely even when the
    // application reads in parts.
    if (isText ? comesInPieces(cType) && !isTranslated : cType == SQL_C_BINARY)
      return streamLongValue(number, cType, output);
    bool wasCut;
    // Only the first call for a value loads it. Calls that continue, with an offset other than 0,
    // go on from the copy kept in the column.
    if (progress.offset == 0 && !loadLongValue(number, SIZE_MAX, wasCut)) return false;
  }
  // The test comes after the loading, because for a long column it is loadLongValue that sets the
  // indicator.
  if (column.value.indicator < 0) return output.setNull(terminatorSize(cType));

  std::string_view value = bytesOf(column.value);
  if (column.transfer.type == ValueType::Decimal) {
    // A BIGINT that travels as a decimal becomes a 64-bit integer. If wireToInteger gives none,
    // the value falls through to the digit record.
    if (const auto integer = record.type == SQL_BIGINT ? wireToInteger(value) : std::nullopt)
      return convertColumnValue(number, cType, output, &*integer, sizeof *integer,
                                BaseValueKind::kSInt64);
    BaseDigitRecord digits;
    return wireToDigits(value, digits) &&
           convertColumnValue(number, cType, output, &digits, sizeof digits,
                              BaseValueKind::kDigitRecord);
  }
  std::string translated;
  // The translation library is given UTF-8, so the text goes there and back to the column's
  // encoding, which padValue and the conversion expect. The result is in a string of its own
  // because padValue overwrites `scratch_`.
  if (isTranslated) {
    KvIcuCache* converters = conversionContext().converters;
    if (!baseTranscodeAll(record.encoding, value, kCodePageUtf8, scratch_, converters) ||
        !owner_.translateText(TranslationLibrary::kToDriver, scratch_) ||
        !baseTranscodeAll(kCodePageUtf8, scratch_, record.encoding, translated, converters))
      return false;
    value = translated;
  }
  return padValue(number, cType, value) && convertColumnValue(number, cType, output, value.data(),
                                                              value.size(), column.transfer.kind);
}

// The column's size counts characters or, by a keyword, the bytes that the application gets.
bool CorvantisStatement::padValue(SQLUSMALLINT number, SQLSMALLINT cType, std::string_view& value) {
  // Values read for a search are compared without the blanks.
  if (!columns_[number - 1].isPadded || readsToSearch) return true;
  const BaseIRDRecord& record = ird->record(number);
  // One blank in the column's encoding. The UTF-16 forms need an explicit length because they
  // contain a null byte, and their order must match that of the text.
  const std::string_view blank = record.encoding == kCodePageUtf16Be ? std::string_view("\0 ", 2)
                                 : kvIsUtf16(record.encoding)        ? std::string_view(" \0", 2)
                                                                     : " ";
  // This counts code units, which are characters in a single-byte code page; the branches below
  // replace it where bytes or UTF-8 characters count.
  size_t size = value.size() / blank.size();
  if (owner_.switches.padBlanksInBytes && record.type == SQL_CHAR &&
      (cType == SQL_C_CHAR || cType == SQL_C_BINARY)) {
    // The text is converted here only to learn how many bytes the application will get. For a
    // CHAR(5) delivered in UTF-8, a lone "é" takes 2 of them and is given 3 blanks, where counting
    // characters would give 4.
    const CodePage delivered = cType == SQL_C_CHAR ? encodings.narrowEncoding() : record.encoding;
    if (!baseTranscodeAll(record.encoding, value, delivered, scratch_,
                          conversionContext().converters))
      return false;
    size = scratch_.size();
  } else if (record.encoding == kCodePageUtf8) {
    size = kvCharCount(value);
  }
  // A value that is already full keeps pointing to its source and is not copied.
  if (size >= record.length) return true;
  scratch_ = value;
  for (; size < record.length; ++size) scratch_ += blank;
  // The caller's view now refers to `scratch_`, so it must be used before anything else writes
  // there.
  value = scratch_;
  return true;
}

// ---- Long values ----

bool CorvantisStatement::streamLongValue(SQLUSMALLINT number, SQLSMALLINT cType,
                                         BaseOutString& output) {
  const Column& column = columns_[number - 1];
  // A binary target has no encoding of its own: wide columns are delivered as UTF-16 in
  // little-endian order, others as UTF-8.
  const CodePage encoding = cType != SQL_C_BINARY ? conversionContext().encodingOf(cType)
                            : isWideCharacterType(ird->record(number).type) ? kCodePageUtf16Le
                                                                            : kCodePageUtf8;
  const CCCodePages pages{getCodePageName(encoding), column.serverCodePage.c_str()};
  const int terminator = terminatorSize(cType);
  // The terminator's place is kept back, and the size must fit a signed 32-bit number. Without a
  // buffer the room is 0, and the request only tells how much there is.
  const size_t room =
      output.buffer
          ? std::min<size_t>(baseOutputRoom(output.bufferLength, terminator), INT32_MAX - 1)
          : 0;
  uint32_t delivered = 0;
  int32_t remaining = 0;
  if (!requestCancellable([&] {
        return CQPartialFetch(cursor_, number, column.transfer.type, {output.buffer, room},
                              &delivered, &remaining, progress.offset != 0, pages);
      }))
    return false;
  if (remaining == kNullIndicator) return output.setNull(terminator);

  if (output.buffer && output.bufferLength >= terminator)
    std::memset(output.buffer + delivered, 0, terminator);
  // ODBC wants the length that was left before this call: 100 bytes delivered with 50 remaining
  // give 150. A negative remainder other than the NULL indicator means that the total is unknown.
  output.setLength(remaining < 0 ? SQL_NO_TOTAL : SQLLEN{delivered} + remaining);
  // An offset other than 0 makes the next request continue this value instead of starting it
  // again.
  progress.offset = progress.delivered += delivered;
  // An unknown remainder counts as more to come, so it too brings the truncation warning.
  progress.more = remaining != 0;
  if (progress.more) basePostWarning(SqlState::k01004, message::kColumnTruncated).addParam(number);
  return true;
}

// Makes the column's value the first `limit` bytes of the long one; text is UTF-8.
bool CorvantisStatement::loadLongValue(SQLUSMALLINT number, size_t limit, bool& wasCut) {
  Column& column = columns_[number - 1];
  std::string& whole = column.whole;
  whole.clear();
  int32_t remaining = 0;
  do {
    // Each round appends at `done`, and a `done` other than 0 tells the service to continue. If
    // 4096 bytes arrive first and 10000 remain, the second round makes room for 14096 and can
    // finish. The body runs at least once, so a NULL is noticed even with a limit of 0.
    const size_t done = whole.size();
    // Room for all the rest if its size is known. Otherwise a little at first, then a packet's
    // worth.
    whole.resize(std::min<size_t>(limit, done + (remaining > 0 ? remaining
                                                 : done == 0   ? kLargestInRow
                                                               : kPacketSize)));
    uint32_t delivered = 0;
    if (!requestCancellable([&] {
          return CQPartialFetch(cursor_, number, column.transfer.type,
                                std::span(whole).subspan(done), &delivered, &remaining, done != 0,
                                {kNarrowCodePage, column.serverCodePage.c_str()});
        }))
      return false;
    whole.resize(done + delivered);
    // The NULL indicator is not 0 either, but nothing is missing then, and the loop must end.
    wasCut = remaining != 0 && remaining != kNullIndicator;
  } while (wasCut && whole.size() < limit);

  // The limit may fall inside a UTF-8 character. With a limit of 5, three letters and two bytes of
  // a three-byte character are shortened to the three letters.
  if (wasCut && column.transfer.type == ValueType::Text)
    whole.resize(platform::completeLength(whole));
  // The value points into the column's own string, so it holds until the next long value of this
  // column is loaded.
  column.value = {whole.data(), static_cast<uint32_t>(whole.size()),
                  remaining == kNullIndicator ? kNullIndicator : 0};
  return true;
}

}  // namespace odbc::client
