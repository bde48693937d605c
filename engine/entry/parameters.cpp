#include "engine/entry/parameters.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <tuple>
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/entry/refusals.h"
#include "engine/eval/comparison.h"
#include "engine/tree/walk.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"

namespace engine {
namespace {

bool arrivesAsItIs(XoType type) { return isWideText(type) || isBinary(type); }

Value copyOfGiven(const void* data, XoType type, int64_t bytes, Arena& arena) {
  if (isWideText(type)) {
    const int64_t units = bytes < 0 ? bytes : bytes / 2;
    return copyText(textOf(static_cast<const char16_t*>(data), units), SQL_WVARCHAR, arena);
  }
  const std::string_view text = textOf(static_cast<const char*>(data), bytes);
  if (type != SQL_LONGVARBINARY) return copyText(text, isBinary(type) ? type : SQL_VARCHAR, arena);
  DataChain* chain = newChain(arena);
  appendPiece(*chain, text.data(), text.size(), arena);
  return Value::ofChain(chain, type);
}

// Whether an operand would be a decimal with any numbers in place of its markers, which may have
// been described as decimals for the sake of a column.
bool isDecimalByItself(const SqlValExp* exp) {
  for (; exp->isArithmetic(); exp = exp->left)
    if (isDecimalByItself(exp->right)) return true;
  return isDecimal(exp->resultType.code) && !exp->holds(SqlValType::kParam);
}

// The type of the arithmetic that a marker is an operand of, or of the CASE that may choose it as a
// number; text for one that stands alone; else none.
XoType operationOf(const SqlNode* operand) {
  SqlNode* const above = operand->parent;
  if (const SqlValExp* exp = nodeCast<SqlValExp>(above)) {
    if (!exp->isArithmetic()) return XO_TYPE_NONE;
    const SqlValExp* const other = exp->left == operand ? exp->right : exp->left;
    return isDecimal(exp->operandType) && !isDecimalByItself(other) ? SQL_DOUBLE : exp->operandType;
  }
  const SqlCaseWhen* const when = nodeCast<SqlCaseWhen>(above);
  const SqlCase* const choice = nodeCast<SqlCase>(when ? when->parent : above);
  if (!choice || operand != (when ? when->result : choice->otherwise)) return XO_TYPE_NONE;
  const SqlValExp* const exp = nodeCast<SqlValExp>(choice->parent);
  if (isNumber(exp->operandType)) return exp->operandType;
  // A CASE of nothing but markers passes for text until they have values.
  const XoType type = operationOf(exp);
  return isText(type) ? XO_TYPE_NONE : type;
}

XoType operationOf(const SqlValNode& marker) {
  return marker.param.alone ? SQL_VARCHAR : operationOf(marker.parent);
}

// Whether other results than the marker's have its type, as in IFNULL(?, a).
bool typesOtherResults(const SqlValNode& marker) {
  SqlNode* above = marker.parent->parent;
  while (above && nodeCast<SqlValExpList>(above)) above = above->parent;
  const SqlScalarCall* const call = nodeCast<SqlScalarCall>(above);
  return call && std::ranges::any_of(
                     std::initializer_list<const char*>{"IFNULL", "NVL", "ISNULL", "DECODE"},
                     [&](const char* name) { return sameName(call->name, name); });
}

// The fewest digits that give the same number back, with an exponent only where zeros would abound.
Value approximateAsText(double x, Arena& arena) {
  const bool plain = x == 0 || (std::abs(x) >= 1e-4 && std::abs(x) < 1e15);
  ShortText buffer;
  const char* end = std::to_chars(buffer.bytes, std::end(buffer.bytes), x,
                                  plain ? std::chars_format::fixed : std::chars_format::scientific)
                        .ptr;
  return copyText(std::string_view(buffer.bytes, end), SQL_VARCHAR, arena);
}

// The text of a REAL or a DOUBLE as the number that it stands for, in a form that becomes `wanted`
// without losing digits. Any other text stays as it is.
Value approximateFor(const Value& text, XoType wanted, const SqlParam& param, Arena& arena) {
  Value number;
  if (convertForStoring(text, SQL_DOUBLE, arena, number) != Conversion::Done) return text;
  // A stored number is cut at its column's scale, so 0.7 + 0.1, which is 0.7999999999999999, would
  // become 0.79. The digits that a double is sure of make 0.8, if they fill the column.
  constexpr int kSureDigits = std::numeric_limits<double>::digits10;
  if (isDecimal(wanted) && !param.compared &&
      std::abs(number.real) < std::pow(10.0, kSureDigits - param.scale))
    return convert(number, SQL_VARCHAR, arena);
  const bool asDigits = isText(wanted) || (isDecimal(wanted) && std::isfinite(number.real));
  return asDigits ? approximateAsText(number.real, arena) : number;
}

// A number or a date in the type that its literal would have beside `operation`; else empty. Exact
// numbers reach the engine as text, so a text may be one unless texts are being joined.
Value asOperand(const Value& given, XoType givenType, XoType operation, Arena& arena) {
  if (given.isNull() || isBinary(givenType) || (isText(givenType) && isText(operation))) return {};
  const auto as = [&](XoType type) {
    Value value;
    return convertForStoring(given, type, arena, value) == Conversion::Done ? value : Value{};
  };
  if (isDateTime(givenType)) return as(givenType);
  if (isDecimal(operation)) {
    if (const Value exact = as(SQL_NUMERIC); !exact.isEmpty()) return exact;
  }
  const Value text = convert(given, SQL_VARCHAR, arena);
  if (!isFloating(givenType) &&
      text.text().find_first_not_of("+-0123456789 ") == text.text().npos) {
    // The smallest of these that holds it. The sign of a literal is applied to its digits, so the
    // lowest INTEGER is a BIGINT.
    for (const XoType type : {SQL_INTEGER, SQL_BIGINT, SQL_NUMERIC}) {
      const Value whole = as(type);
      const bool isLowest = type == SQL_INTEGER && whole.integer == INT32_MIN;
      if (!whole.isEmpty() && !isLowest) return whole;
    }
  }
  return as(SQL_DOUBLE);
}

// PHP, for one, cuts what has no room in its marker's description. A value that is compared or
// computed with must not change on its way, or it picks other rows: it may have a fraction beside
// an INTEGER, a time of day beside a DATE, and more places than a column.
SqlParam withRoomForAnyValue(SqlParam marker) {
  // The fast arrays of pyodbc shift a number by the scale, in 128 bits. So there are only as many
  // spare places as the column's digits leave, and not more than a BIGINT has room for.
  constexpr int kSparePlaces = 18;
  // They also take all of a text's room for each row. A pattern may have a "%" beside each
  // character, whose four bytes some applications count.
  constexpr int kBytesOfPattern = 5, kLeastText = 255, kMostText = 4096;
  const bool isWhole = isInteger(marker.type) && marker.type != SQL_BIT;
  if (isWhole || isDecimal(marker.type)) {
    if (isWhole) marker.type = SQL_NUMERIC;
    const int digits = std::max(marker.precision - marker.scale, 0);
    marker.scale =
        std::max(marker.scale, std::min(marker.scale + kSparePlaces, Decimal::kMaxDigits - digits));
    marker.precision = Decimal::kMaxDigits + marker.scale;
    marker.length = marker.precision + 2;
  } else if (marker.type == SQL_DATE || marker.type == SQL_TIMESTAMP) {
    marker.type = SQL_TIMESTAMP;
    marker.precision = 29;
    marker.scale = 9;
  } else if (isText(marker.type) && !isLong(marker.type)) {
    const int size = marker.precision;
    marker.length = marker.precision = std::max(
        size, std::clamp(std::min(size, kMostText) * kBytesOfPattern, kLeastText, kMostText));
  }
  return marker;
}

}  // namespace

void Parameters::findPlaces(SqlStmtNode& root) {
  for (Marker& marker : markers_) marker.places.clear();
  for (SqlValNode* node : nodesOf<SqlValNode>(&root)) {
    if (node->type != SqlValType::kParam) continue;
    if (node->param.number >= count()) {
      failWithText(Message::General,
                   formatted("Invalid parameter number :%d. The statement's markers are :0 to :%d.",
                             node->param.number, count() - 1));
    }
    auto& places = markers_[node->param.number].places;
    if (std::find(places.begin(), places.end(), node) == places.end()) places.push_back(node);
  }
}

void Parameters::collect(SqlStmtNode* root) {
  markers_.assign(root ? root->paramCount : 0, {});
  if (!markers_.empty()) findPlaces(*root);
  for (Marker& marker : markers_) {
    if (!marker.places.empty()) marker.described = marker.places.front()->param;
    for (const SqlValNode* place : marker.places) {
      if (const XoType operation = operationOf(*place); operation != XO_TYPE_NONE)
        marker.operation = operation;
    }
  }
  reset();
}

void Parameters::moveTo(SqlStmtNode& root) {
  findPlaces(root);
  for (int index = 0; index < count(); ++index) {
    if (markers_[index].given.isEmpty()) continue;
    findOperand(markers_[index]);
    if (!bind(index)) throw Failure{};
  }
}

const SqlParam& Parameters::describe(int number) const {
  if (number < 1 || number > count() || markers_[number - 1].places.empty()) {
    failInStep("sqldrv_get_paramspec", "Invalid parameter number.");
  }
  return markers_[number - 1].described;
}

bool Parameters::areDescribedAs(const Parameters& others) const {
  const auto description = [](const Marker& marker) {
    const SqlParam& param = marker.described;
    return std::tuple(param.type, param.kind, param.nullable, param.length, param.precision,
                      param.scale, param.compared, marker.operation);
  };
  return std::ranges::equal(markers_, others.markers_, {}, description, description);
}

SqlParam Parameters::describeToClient(int number) const {
  SqlParam described = describe(number);
  const XoType operation = markers_[number - 1].operation;
  if (!described.compared && operation == XO_TYPE_NONE) return described;
  // What moves a date is a number of days, which only a text can bring as well as another date.
  if (isDateTime(operation)) described.type = SQL_VARCHAR;
  return withRoomForAnyValue(described);
}

bool Parameters::set(int index, bool isNull, const void* data, XoType type, int64_t bytes) {
  if (index < 0) failInStep("sqldrv_init_param", "Invalid column number.");
  if (index >= count()) {
    TRACE(TM_INFORMATION, "sqldrv_init_param() Query requires %d Params. Ignoring Param#%d.",
          count(), index);
    return true;
  }
  Marker& marker = markers_[index];
  marker.unset();
  if (!isNull && (bytes > INT32_MAX || (!data && bytes != 0))) {
    fail(Message::InvalidParameterValue, index + 1);
  }
  marker.givenType = type;
  marker.given = isNull ? Value::null(type) : copyOfGiven(data, type, bytes, values_);
  findOperand(marker);
  return bind(index);
}

// Until another marker has a type, a CASE that may choose either isn't known to give a number. So a
// later plan may find an operation that the first hasn't.
void Parameters::findOperand(Marker& marker) {
  XoType operation = marker.operation;
  for (const SqlValNode* place : marker.places)
    if (operation == XO_TYPE_NONE) operation = operationOf(*place);
  marker.operand = {};
  if (operation == XO_TYPE_NONE) return;
  // Exact numbers arrive as CHAR, and an application's texts in another type.
  const XoType type = marker.givenType;
  const bool isExact = marker.described.alone && type == SQL_CHAR && !marker.given.isNull() &&
                       isWholeNumberText(marker.given.text());
  marker.operand = asOperand(marker.given, isExact ? SQL_NUMERIC : type, operation, values_);
}

bool Parameters::bind(int index) {
  Marker& marker = markers_[index];
  const XoType type = marker.givenType;
  for (SqlValNode* place : marker.places) {
    const bool isOperand = operationOf(*place) != XO_TYPE_NONE;
    if (isOperand && !marker.operand.isEmpty()) {
      place->value = marker.operand;
      continue;
    }
    // An operand that was planned for an earlier value is again what it was described as.
    const XoType described = place->param.typedByValue ? marker.described.type : place->param.type;
    const bool typed = described != XO_TYPE_NONE && described != XO_TYPE_ANY && described != 0;
    const XoType wanted = typed ? described : type;
    const Value given = isFloating(type) && !marker.given.isNull()
                            ? approximateFor(marker.given, wanted, place->param, values_)
                            : marker.given;
    // A value that is compared must keep its true size: id < ? with 2.5 is not id < 2. One that is
    // stored is held to the stricter rules of convertForStoring.
    const bool compared = place->param.compared;
    if (compared && (isInteger(wanted) || wanted == SQL_DATE)) {
      place->value = given;
      if (makeComparable(place->value, wanted, values_)) continue;
    }
    Conversion outcome;
    if (isDecimal(wanted) && given.isLiteral() && isFloating(given.type)) {
      outcome = Conversion::OutOfRange;  // infinite, or not a number
    } else if (!compared) {
      outcome = convertForStoring(given, wanted, values_, place->value);
    } else if (given.isLiteral() && isNarrowText(given.type)) {
      outcome = textToValue(given.text(), wanted, values_, place->value);
    } else {
      outcome = convertValue(given, wanted, values_, place->value);
    }
    if (outcome == Conversion::Done) continue;
    marker.unset();
    if (outcome == Conversion::BadText && isNumber(wanted)) outcome = Conversion::NotANumber;
    recordCause(outcome, formatted("Parameter:%d", index + 1));
    if (!arrivesAsItIs(type)) fail(Message::InvalidParameterValue, index + 1);
    addError(Message::ParameterConversion, index + 1, type, wanted);
    return false;
  }
  return true;
}

std::vector<OperandType> Parameters::operandTypes(std::vector<OperandType> planned) const {
  for (int index = 0; index < count(); ++index) {
    const Marker& marker = markers_[index];
    const Value& value = marker.operand;
    if (marker.given.isNull()) {
      // It suits every plan in which nothing else has its type.
      if (!planned.empty() && std::ranges::any_of(marker.places, [](const SqlValNode* place) {
            return typesOtherResults(*place);
          }))
        planned[index] = {};
      continue;
    }
    if (value.isEmpty() && planned.empty()) continue;
    planned.resize(count());
    planned[index] = {value.type, isDecimal(value.type) ? DecimalDigits(value.text()).places() : 0};
  }
  return planned;
}

void Parameters::checkParametersAreSet() const {
  for (const Marker& marker : markers_) {
    for (SqlValNode* place : marker.places) {
      // A procedure's outputs need no value.
      if (!place->value.isEmpty() || place->param.kind > kProcInput) continue;
      TRACE(TM_WARNING, "sqldrv_open_cursor() Parameter values were not provided");
      fail(Message::ParameterNotSet, place->param.number + 1);
    }
  }
}

void Parameters::Marker::unset() {
  given = operand = {};
  for (SqlValNode* place : places) place->value = {};
}

void Parameters::reset() {
  for (Marker& marker : markers_) marker.unset();
  values_.reset();
}

}  // namespace engine
