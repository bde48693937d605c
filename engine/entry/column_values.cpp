// The columns of a statement's result, and their values in the form that callers take.

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/entry/refusals.h"
#include "engine/entry/statement_driver.h"
#include "engine/eval/comparison.h"
#include "engine/exec/keys.h"
#include "engine/provider/capabilities.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

// A host cuts texts and bytes to the size of their column, which a database need not keep to.
void requireWithinSize(const Value& value, const SqlColNode& column) {
  const int size = column.type.precision;
  const bool binary = isBinary(value.type);
  if (!(isText(value.type) || binary) || size <= 0) return;
  const size_t units = isWideText(value.type) ? value.wideText().size() : value.length;
  // Units are cheap to count, and never fewer than the characters.
  if (units <= static_cast<size_t>(size)) return;
  const std::string text = binary ? "" : displayText(value);
  if (!binary && std::ranges::count_if(text, std::not_fn(platform::isUtf8Continuation)) <= size)
    return;
  failWithState("22001", formatted("A value of column %ls is longer than its %d %s. Select it as "
                                   "CAST(... AS %s).",
                                   column.name, size, binary ? "bytes" : "characters",
                                   binary ? "LONGVARBINARY" : "WLONGVARCHAR"));
}

// Whoever casts to a size wants the value cut to it.
bool isCast(const SqlStmtNode& query, int item) {
  const SqlScalarCall* call =
      item < query.selectList.size() ? query.selectList[item]->call : nullptr;
  return call && sameName(call->name, "CAST");
}

// A NUMERIC has those of its scale. A DECIMAL is only padded, unless it has a digit more than
// clients make room for: they expect no point where the scale is 0.
int placesShown(std::string_view number, const SqlTypeInfo& type) {
  if (type.code != SQL_DECIMAL) return type.scale;
  const DecimalDigits digits(number);
  const int room = Decimal::kMaxDigits - std::max(digits.magnitude, 0) - (type.scale == 0);
  return std::max({type.scale, std::min(digits.places(), room), 0});
}

// Whether a value may be handed out as it is for a column of the other type.
bool areTypesCompatible(XoType a, XoType b) {
  const auto isNarrow = [](XoType type) { return isNarrowText(type) || type == SQL_NUMERIC; };
  return a == b || a == XO_TYPE_ANY || b == XO_TYPE_ANY || (isNarrow(a) && isNarrow(b)) ||
         (isWideText(a) && isWideText(b));
}

template <class Memory>
LfdsDataChain* addValueToChain(const Value& value, Memory& memory) {
  auto* chain = new (memory.allocate(sizeof(LfdsDataChain))) LfdsDataChain{};
  // The pieces form a ring with the chain itself, whose `first` and `last` lie where a piece has
  // its two links. They point at the value's own bytes.
  auto* const ring = reinterpret_cast<LfdsDataPiece*>(chain);
  chain->first = chain->last = ring;
  const auto append = [&](const char* bytes, size_t size) {
    if (size > static_cast<size_t>(INT32_MAX - chain->bytes)) failOutOfRange();
    auto* piece = new (memory.allocate(sizeof(LfdsDataPiece)))
        LfdsDataPiece{ring, chain->last, static_cast<int32_t>(size), bytes};
    (chain->count++ ? chain->last->next : chain->first) = piece;
    chain->last = piece;
    chain->bytes += piece->bytes;
  };
  if (value.isLiteral()) {
    append(value.bytes, value.length);
  } else {
    for (auto* piece = value.chain->first; piece; piece = piece->next) {
      append(piece->bytes(), piece->size);
    }
  }
  return chain;
}

XoType reported(XoType type) { return type == SQL_DECIMAL ? SQL_NUMERIC : type; }

}  // namespace

const SqlColNode& StatementDriver::column(int index, const char* step) const {
  if (index < 0 || index >= columnCount_) failInStep(step, "Invalid column number.");
  return *result_->outputColumns[index];
}

ColumnValue StatementDriver::columnValue(int index, XmTree* tree) {
  TRACE(TM_CALL, "sqldrv_get_colval() called.");
  const SqlColNode& described = column(index, "sqldrv_get_colval");
  if (!row_) failInStep("sqldrv_get_colval", "Invalid cursor state.");
  const Value* value = &row_->read(result_->outputSlots[index]);
  // A number is handed out by its address, so a value made here must last too.
  const auto replace = [&](const Value& made) {
    value = new (rowMemory_.allocate(sizeof(Value))) Value(made);
  };

  XoType type = described.type.code;
  if (!value->isLiteral() || value->type != type) [[unlikely]] {
    if (value->isEmpty()) {
      failWithText(Message::FreeText, formatted("Internal error. Row does not have value for "
                                                "Column:%ls.",
                                                described.name));
    }
    if (isArray(type)) type = xo_get_element_type(type);
    if (value->kind == ValueKind::Array) {
      const ValueArray& array = *value->array;
      const int element = described.arrayIndex;
      // Of a whole array the caller gets the number of elements.
      if (element == kNotSet) return {XO_TYPE_ARRAY, array.count ? &array.count : nullptr};
      if (element >= array.capacity) fail(Message::ArrayElement, described.name);
      replace(element < array.count ? array.elements[element] : Value::null(type));
    }
    const bool compatible = areTypesCompatible(value->type, type);
    if (value->isNull() || value->isEmpty()) {
      const XoType own = compatible ? value->type : type;
      return {own == XO_TYPE_ANY ? SQL_VARCHAR : reported(own)};
    }
    if (!compatible) {
      Value converted;
      if (const Conversion outcome = convertValue(*value, type, rowMemory_, converted);
          outcome != Conversion::Done) {
        recordCause(outcome);
        fail(Message::IncompatibleResultValue, index, type, value->type);
      }
      if (converted.isNull()) return {reported(type)};
      replace(converted);
    }
  }

  if (isLong(value->type)) {
    const LfdsDataChain* chain = tree ? addValueToChain(copyValue(*value, *tree), *tree)
                                      : addValueToChain(*value, rowMemory_);
    return {value->type, chain, chain->bytes};
  }
  if (!value->isLiteral()) replace(flatten(*value, rowMemory_));
  if (connection.distribution && !isOnSystemTable(*query) && !isCast(*query, index))
    requireWithinSize(*value, described);
  if (isDecimal(value->type) && isDecimal(type) && described.type.scale >= 0 &&
      connection.properties.convertNumericValues) {
    replace(convertNumericText(*value, placesShown(value->text(), described.type), rowMemory_,
                               roundingOfResults(connection)));
  }
  const int size = fixedSize(value->type);
  return {reported(value->type), value->data(), size ? size : value->length};
}

ColumnDescription StatementDriver::describeColumn(int index, const char* step) const {
  TRACE(TM_CALL, "%s() called.", step);
  const SqlColNode& described = column(index, step);
  const SqlTypeInfo& type = described.type;
  ColumnDescription description{.column = described, .type = type.code};
  if (isArray(type.code)) {
    description.arraySize = type.length;
    if (described.arrayIndex != kNotSet) description.type = xo_get_element_type(type.code);
  }
  description.type = reported(description.type);
  if (verbose(kVerboseStatements)) {
    if (index == 0) {
      dump("********************* Query Result Specification  **********************\n");
    }
    dump("Result Column:%d - Name:%ls, XoType=%d, Nullable=%d, Precision = %d, Scale=%d\n", index,
         described.name, description.type, type.nullable, type.precision, type.scale);
  }
  return description;
}

}  // namespace engine
