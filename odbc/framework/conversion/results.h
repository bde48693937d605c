// From a value as the driver holds it to the C type that the application asked for. The choice of
// the routine depends only on the value's kind, its SQL type and the C type, so it is made once for
// a column, and each value then costs one call.
#pragma once

#include <optional>
#include <string>

#include "odbc/base/errors.h"
#include "odbc/framework/conversion/type_rules.h"
#include "odbc/framework/string_arguments.h"

namespace odbc {

// How far successive SQLGetData calls have come in one value. The conversion keeps it up to date;
// its owner resets it before another value, or another C type, is read.
struct PieceProgress {
  size_t offset = 0;     // where the next piece starts, in the conversion's own measure
  size_t delivered = 0;  // bytes put into the application's buffers so far, without terminators
  bool more = false;     // the last piece wasn't the end; never for a number or a date
  bool isTranscoded = false;
  std::string transcoded;  // the whole text in the C type's encoding, once it didn't fit

  void reset() {
    offset = delivered = 0;
    more = isTranscoded = false;
  }
};

// The precision and scale that the application set on its descriptor for SQL_C_NUMERIC.
struct NumericShape {
  int precision;
  int scale;
};

// A plain value that is cheap to make and to copy.
struct ResultConverter {
  using Routine = bool(const ResultConverter&, std::string_view value, BaseOutString&,
                       PieceProgress*);

  ResultConverter() = default;
  // `cType` is resolved (not SQL_C_DEFAULT), and baseCanConvert has allowed it.
  ResultConverter(const ConversionContext& context, const SqlTypeDescription& type,
                  BaseValueKind kind, SQLSMALLINT cType, std::optional<NumericShape> shape = {});

  // Writes a value that is not NULL, and its length. `value` is always the whole value; `length`
  // counts for text, binary data and packed decimals only. With `progress`, text and binary data go
  // on where the last piece ended. Warnings and errors are posted, without the column's number.
  [[nodiscard]] bool convert(const void* value, size_t length, BaseOutString& output,
                             PieceProgress* progress = nullptr) const {
    const char* bytes = static_cast<const char*>(value);
    return routine(*this, {bytes, fixedSize ? fixedSize : length}, output, progress);
  }

  Routine* routine = nullptr;
  size_t fixedSize = 0;
  ConversionContext context;
  SqlTypeDescription type;
  BaseValueKind kind = BaseValueKind::kBinary;
  SQLSMALLINT cType = 0;
  std::optional<NumericShape> shape;
};

// The bytes of a buffer that text or binary data may fill: whole units, less the terminator.
constexpr size_t baseOutputRoom(SQLLEN bufferLength, int terminatorSize) {
  if (bufferLength <= terminatorSize) return 0;
  return (bufferLength - terminatorSize) & (terminatorSize == 2 ? ~size_t{1} : ~size_t{0});
}

// Appends message::kInColumn or message::kInParameter with `number` to the diagnostics of `list`
// from index `first` on.
void baseTagDiagnostics(KvErrorList& list, size_t first, MessageId tag, int number);

}  // namespace odbc
