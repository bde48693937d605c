// The type and the evaluation class of an expression, from those of its operands. Clients size
// their buffers by these types, and decimals are rounded to their scale: a type must hold every
// value. A sum has as many places as the longer operand, a product as both, and a quotient 12.
#include <climits>

#include "engine/base/strings.h"
#include "engine/eval/comparison.h"
#include "engine/eval/functions/function_table.h"
#include "engine/types/arithmetic.h"
#include "engine/types/date_time.h"
#include "engine/validate/validation.h"

namespace engine {
namespace {

constexpr int kMaxDigits = Decimal::kMaxDigits;
constexpr int kSignAndPoint = 2;
constexpr int kDoublePrecision = 15;
// A bare NULL is described as a CHAR of this length.
constexpr int kNullLength = 32;

struct SizeOfType {
  XoType code;
  int length, precision, scale = 0;
};
constexpr SizeOfType kSizesOfTypes[] = {
    {SQL_INTEGER, 4, 10},
    {SQL_VARCHAR, 8000, 8000},
    {SQL_NUMERIC, 34, 32, 5},
    {SQL_DECIMAL, 34, 32},
    {SQL_SMALLINT, 2, 5},
    {SQL_FLOAT, 8, 15},
    {SQL_DOUBLE, 8, 15},
    {SQL_REAL, 4, 7},
    {SQL_DATE, 6, 10},
    {SQL_TIME, 6, 8},
    {SQL_TIMESTAMP, 16, kTimestampSize, kTimestampScale},
    {SQL_CHAR, 255, 255},
    {SQL_BINARY, 255, 255},
    {SQL_VARBINARY, 8000, 8000},
    {SQL_WCHAR, 510, 255},
    {SQL_LONGVARCHAR, 1000000, 1000000},
    {SQL_BIT, 1, 1},
    {SQL_LONGVARBINARY, 1000000, 1000000},
    {SQL_TINYINT, 1, 3},
    {SQL_WVARCHAR, 16000, 8000},
    {SQL_BIGINT, 19, 19},
    {SQL_WLONGVARCHAR, 2000000, 1000000},
};

SizeOfType defaultSize(XoType code) {
  const SizeOfType* row = std::ranges::find(kSizesOfTypes, code, &SizeOfType::code);
  return row == std::end(kSizesOfTypes) ? SizeOfType{code, 0, 0} : *row;
}

SqlTypeInfo defaultType(XmTree& tree, XoType code, bool nullable) {
  const SizeOfType size = defaultSize(code);
  return makeTypeInfo(tree, code, {}, size.length, size.precision, 0, size.scale, nullable);
}

SqlTypeInfo nullable(SqlTypeInfo type) {
  type.nullable = 1;
  return type;
}

// Sizes a text or binary type for `count` characters or bytes.
SqlTypeInfo withCount(SqlTypeInfo type, int64_t count) {
  type.precision = std::min<int64_t>(count, INT_MAX);
  type.length =
      std::min<int64_t>(isWideText(type.code) ? count * sizeof(char16_t) : count, INT_MAX);
  return type;
}
// A long type without a size has no limit.
int64_t countOf(const SqlTypeInfo& type) {
  const int count = std::max(type.precision, isWideText(type.code) ? type.length / 2 : type.length);
  return count <= 0 && isLong(type.code) ? INT_MAX : count;
}

// The digits that values need before and behind the point.
struct Digits {
  int whole, scale;
};
Digits digitsOf(const SqlTypeInfo& type) {
  if (isInteger(type.code)) return {defaultSize(type.code).precision, 0};
  if (!isDecimal(type.code))
    return {kMaxDigits, type.exactPlaces == kNotSet ? kDoublePrecision : type.exactPlaces};
  const int scale = std::clamp(type.scale, 0, kMaxDigits);
  return {type.precision > 0 ? std::clamp(type.precision - scale, 0, kMaxDigits) : kMaxDigits,
          scale};
}
// 1.5 is a DOUBLE, but beside a decimal it counts with the digits it has.
Digits digitsOf(const SqlValExp& exp) {
  if (exp.holds(SqlValType::kNull)) return {0, 0};
  if (!exp.holds(SqlValType::kLiteral)) return digitsOf(exp.resultType);
  const std::string text =
      exp.value->text.empty() ? displayText(exp.value->value) : std::string(exp.value->text);
  if (text.find_first_of("eE") != text.npos) {
    const DecimalDigits digits(text);
    return {std::max(digits.magnitude, 0), digits.places()};
  }
  const int size = std::min<size_t>(text.size(), 2 * kMaxDigits);
  const int point = std::min<size_t>(text.find('.'), size);
  return {point - text.starts_with('-'), std::max(size - point - 1, 0)};
}
Digits mostOf(Digits a, Digits b) {
  return {std::max(a.whole, b.whole), std::max(a.scale, b.scale)};
}
SqlTypeInfo withDigits(SqlTypeInfo type, Digits digits) {
  type.scale = std::min(digits.scale, kMaxDigits);
  type.precision = std::max(type.precision, std::min(digits.whole + digits.scale, kMaxDigits));
  type.length = std::max(type.length, std::min(type.precision, kMaxDigits) + kSignAndPoint);
  return type;
}

// Whether it is computed as decimals are. 2e-3 isn't, nor what is stored as a DOUBLE.
bool isExact(const SqlTypeInfo& type) {
  return !isFloating(type.code) || type.exactPlaces != kNotSet;
}

// For a number that is made of decimals.
SqlTypeInfo ofDecimals(SqlTypeInfo type, int places) {
  if (type.code == SQL_DOUBLE) type.exactPlaces = std::min(places, kMaxDigits);
  return type;
}

SqlTypeInfo typeOfLiteral(XmTree& tree, const SqlValExp& exp) {
  const Value& value = exp.value->value;
  SqlTypeInfo type = defaultType(tree, value.type, false);
  if (isWideText(type.code)) return withCount(type, value.wideText().size());
  if (isText(type.code) || isBinary(type.code)) return withCount(type, value.length);
  if (isDecimal(type.code)) return withDigits(type, digitsOf(exp));
  const bool isWritten = exp.value->text.find_first_of("eE") == NarrowText::npos;
  return isWritten ? ofDecimals(type, digitsOf(exp).scale) : type;
}

SqlTypeInfo typeOfValue(XmTree& tree, const SqlValExp& exp) {
  const SqlValNode& node = *exp.value;
  switch (node.type) {
    case SqlValType::kLiteral: return typeOfLiteral(tree, exp);
    case SqlValType::kColumn: {
      const SqlColNode& column = *node.column;
      if (column.isStar()) return defaultType(tree, SQL_INTEGER, false);
      SqlTypeInfo element = typeOfColumn(column);
      if (column.arrayIndex == kNotSet) return element;
      element.code = xo_get_element_type(element.code);
      return element;
    }
    case SqlValType::kParam:
      if (node.param.typedByValue) {
        const SqlTypeInfo type = defaultType(tree, node.param.type, true);
        return isDecimal(type.code) ? withDigits(type, {kMaxDigits, kDoublePrecision})
                                    : ofDecimals(type, kDoublePrecision);
      }
      if (!isNumber(node.param.type)) return defaultType(tree, SQL_CHAR, true);
      return ofDecimals(makeTypeInfo(tree, node.param.type, {}, node.param.length,
                                     node.param.precision, 0, node.param.scale, 1),
                        kDoublePrecision);
    case SqlValType::kInterval: {
      const SqlInterval& interval = *node.value.interval;
      return defaultType(tree,
                         interval.leading >= IntervalField::Hour    ? SQL_TIME
                         : interval.trailing >= IntervalField::Hour ? SQL_TIMESTAMP
                                                                    : SQL_DATE,
                         true);
    }
    default:
      if (node.query && node.query->isQuery())
        return nullable(node.query->selectList.front()->describedType());
      return withCount(defaultType(tree, SQL_CHAR, true), kNullLength);
  }
}

// Neither NULL nor a marker whose value isn't known has a type to give, nor has ABS(NULL) or a
// choice between such.
bool hasType(const SqlValExp& exp) {
  const auto operands = typingOperands(exp, exp.call ? exp.call->function : nullptr);
  if (!operands.empty())
    return std::ranges::any_of(operands, [](auto* operand) { return hasType(*operand); });
  return !exp.holds(SqlValType::kNull) &&
         (!exp.holds(SqlValType::kParam) || exp.value->param.typedByValue);
}

SqlTypeInfo typeOfArithmetic(XmTree& tree, const SqlValExp& exp) {
  const SqlTypeInfo& left = exp.left->resultType;
  const SqlTypeInfo& right = exp.right->resultType;
  // The values of another database's row may all be NULL.
  if (exp.type != SqlExpType::kAdd && !hasType(*exp.left) && !hasType(*exp.right))
    return defaultType(tree, SQL_DOUBLE, true);
  const XoType code = left.code == right.code ? left.code : commonType(left.code, right.code);
  if (code == XO_TYPE_NONE) {
    const bool moves = isDateTime(left.code) && isDecimal(right.code);
    failWithText(Message::IncompatibleTypes,
                 formatted(damdrv_getErrorString(Message::IncompatibleTypes) + "%s", left.code,
                           right.code, moves ? " To add days, cast their number to DOUBLE." : ""));
  }
  if (code != left.code && code != right.code) {
    fail(Message::UnsupportedArithmeticResult, code, left.code, right.code);
  }
  if (!hasArithmetic(code) || (isText(code) && exp.type != SqlExpType::kAdd) ||
      (isDateTime(code) && exp.type >= SqlExpType::kMul)) {
    for (const SqlValExp* operand : {exp.left, exp.right}) refuseLooseText(*operand);
    std::string text = formatted(damdrv_getErrorString(Message::UnsupportedArithmetic), code);
    if (isText(code)) text += ' ' + adviceToCast(exp.left->column() ? *exp.left : *exp.right);
    failWithText(Message::UnsupportedArithmetic, text);
  }
  SqlTypeInfo type = code == left.code ? left : right;
  type.nullable = left.nullable || right.nullable;
  type.exactPlaces = kNotSet;
  if (isText(code)) return withCount(type, countOf(left) + countOf(right));
  // Three symptoms that are BITs make 3, and 200 * 200 is no SMALLINT.
  if (isInteger(code) && defaultSize(code).precision < defaultSize(SQL_INTEGER).precision)
    type = defaultType(tree, SQL_INTEGER, type.nullable);
  if (!isDecimal(code) && !(code == SQL_DOUBLE && isExact(left) && isExact(right))) return type;
  // With 5 digits before the point and 2 behind it on both sides, a sum needs 6 and 2, and a
  // product 10 and 4. A quotient may have any number before the point.
  const Digits a = digitsOf(*exp.left), b = digitsOf(*exp.right);
  const Digits digits = exp.type == SqlExpType::kMul ? Digits{a.whole + b.whole, a.scale + b.scale}
                        : exp.type == SqlExpType::kDiv
                            ? Digits{kMaxDigits, std::max(a.scale, kPlacesOfQuotient)}
                            : Digits{std::max(a.whole, b.whole) + 1, std::max(a.scale, b.scale)};
  if (!isDecimal(code)) return ofDecimals(type, digits.scale);
  type.keepsPlaces = (left.keepsPlaces || right.keepsPlaces) && exp.type != SqlExpType::kDiv;
  return withDigits(type, digits);
}

SqlTypeInfo typeOfCase(XmTree& tree, const SqlValExp& exp) {
  std::vector<SqlValExp*> branches = resultsOfChoice(exp);
  const SqlTypeInfo& first = branches.front()->resultType;
  std::erase_if(branches, [](const SqlValExp* branch) { return !hasType(*branch); });
  if (branches.empty()) return first;
  SqlTypeInfo type = branches.front()->resultType;
  for (const SqlValExp* branch : branches) {
    const SqlTypeInfo& other = branch->resultType;
    const XoType code = typeOfEither(type.code, other.code);
    if (code == XO_TYPE_NONE) fail(Message::IncompatibleTypes, type.code, other.code);
    type = widened(tree, code, type, other);
  }
  if (isDecimal(type.code)) {
    Digits most{0, 0};
    for (const SqlValExp* branch : branches) most = mostOf(most, digitsOf(*branch));
    type.length = type.precision = 0;
    type = withDigits(type, most);
  }
  return nullable(type);
}

// The type of a set function's result. A sum may need more room than any of its values, and an
// average has more places.
SqlTypeInfo typeOfSetFunction(XmTree& tree, uint32_t setFunctions, const SqlTypeInfo& operand) {
  if (setFunctions & (kSetCountAll | kSetCount)) return defaultType(tree, SQL_INTEGER, false);
  if (setFunctions & kSetSum && isInteger(operand.code)) return defaultType(tree, SQL_BIGINT, true);
  if (setFunctions & (kSetAvg | kSetSum)) {
    const bool isAverage = setFunctions & kSetAvg;
    const int scale = digitsOf(operand).scale;
    const int places = isAverage ? std::max(scale, kPlacesOfQuotient) : scale;
    if (isDecimal(operand.code)) {
      SqlTypeInfo type = nullable(withDigits(operand, {kMaxDigits, places}));
      type.keepsPlaces &= !isAverage;
      return type;
    }
    if (operand.exactPlaces != kNotSet) return nullable(ofDecimals(operand, places));
    if (operand.code == SQL_SMALLINT || operand.code == SQL_TINYINT)
      return defaultType(tree, SQL_INTEGER, true);
    if (operand.code == SQL_REAL) return defaultType(tree, SQL_DOUBLE, true);
  }
  return nullable(operand);
}

// CONVERT(value, SQL_INTEGER), or CONVERT(VARCHAR(20), value, style).
XoType typeOfConvert(SqlScalarCall& call) {
  if (call.arguments.empty()) return XO_TYPE_NONE;
  const bool odbcForm = call.arguments.size() == 2;
  const SqlValExp& target = *call.arguments[odbcForm ? 1 : 0];
  if (!target.holds(SqlValType::kLiteral)) return XO_TYPE_NONE;
  const std::string name = displayText(target.value->value);
  if (odbcForm) {
    if (const XoType code = getSqlTypeCode(name); code != XO_TYPE_NONE) return code;
  } else if (const std::optional<ResultSpec> spec = mapResultSpecification(name)) {
    call.length = spec->length;
    call.precision = spec->precision;
    call.scale = spec->scale;
    return spec->type;
  }
  refuse(Message::UnknownSystemType, "CONVERT()", name);
}

// For a function that has the type of one of its arguments, counted from 1.
XoType getScalarFunctionResultType(const SqlValExp& exp, int argument) {
  SqlScalarCall& call = *exp.call;
  TRACE(TM_INFORMATION,
        "dam_get_scalar_func_result_type() Scalar Function:%s result is set to type of argument:%d",
        call.name, argument);
  const ResultIs result = call.function->result;
  if (result == ResultIs::kConverted) return typeOfConvert(call);
  if (result == ResultIs::kJoined) {
    for (int i = 0; i < std::min(2, call.arguments.size()); ++i) {
      if (isWideText(call.arguments[i]->resultType.code)) return SQL_WVARCHAR;
    }
    return SQL_VARCHAR;
  }
  if (argument < 1 || argument > call.arguments.size())
    fail(Message::WrongArgumentCount, call.name, argument);
  // IFNULL(NULL, a) has the type of a.
  const std::vector<SqlValExp*> results = resultsOfChoice(exp);
  const auto typed = std::ranges::find_if(results, [](auto* result) { return hasType(*result); });
  const SqlValExp& typing = typed == results.end() ? *call.arguments[argument - 1] : **typed;
  XoType type = typing.resultType.code;
  // IFNULL(dept, 0.5) has room for the fraction, DECODE(id, 1, 0.5, total) for all digits of the
  // total, and IFNULL(planned, came) for the time of day.
  const bool isWritten = isInteger(type) || typing.resultType.exactPlaces != kNotSet;
  for (const SqlValExp* each : results) {
    const XoType other = each->resultType.code;
    const bool isWider = isWritten ? isNumber(other) : type == SQL_DATE && other == SQL_TIMESTAMP;
    if (isWider && hasType(*each)) type = commonType(type, other);
  }
  // Clients fill a CHAR with blanks up to its size.
  return type == SQL_CHAR ? SQL_VARCHAR : type == SQL_WCHAR ? SQL_WVARCHAR : type;
}

// The characters of a call's text, or the places of its number.
int64_t sizeOfResult(const SqlScalarCall& call, const std::vector<SqlValExp*>& sources) {
  ArgumentSizes sizes;
  for (const SqlValExp* source : sources) {
    const SqlTypeInfo& type = source->resultType;
    sizes.each.push_back(isNumber(call.resultType)                  ? digitsOf(*source).scale
                         : isText(type.code) || isBinary(type.code) ? countOf(type)
                                                                    : 0);
  }
  const SqlValExp* const last = call.arguments.empty() ? nullptr : call.arguments.back();
  if (last && last->holds(SqlValType::kLiteral) && isInteger(last->resultType.code))
    sizes.last = last->value->value.integer;
  return call.function->resultType.size(sizes);
}

}  // namespace

std::string adviceToCast(const SqlValExp& text) {
  const WideText name = text.column() ? text.column()->name : WideText(u"...");
  return formatted("Write CAST(%ls AS DOUBLE), or AS NUMERIC(10, 2) for amounts.", name);
}

std::vector<SqlValExp*> typingOperands(const SqlValExp& exp, const SqlScalarDesc* function) {
  std::vector<SqlValExp*> operands = resultsOfChoice(exp, function);
  if (!operands.empty() || !function || function->takesTexts() ||
      function->result == ResultIs::kConverted)
    return operands;
  const int typing = function->typingArgument();
  const SqlValExpList& arguments = exp.call->arguments;
  if (typing > 0 && typing <= arguments.size()) operands.push_back(arguments[typing - 1]);
  return operands;
}

XoType typeOfEither(XoType a, XoType b) {
  if (a == b) return a;
  if (isText(a) && isText(b) && (isLong(a) || isLong(b)))
    return isWideText(a) || isWideText(b) ? SQL_WLONGVARCHAR : SQL_LONGVARCHAR;
  return commonType(a, b);
}

SqlTypeInfo widened(XmTree& tree, XoType code, const SqlTypeInfo& a, const SqlTypeInfo& b) {
  SqlTypeInfo type = code == a.code ? a : code == b.code ? b : defaultType(tree, code, false);
  type.nullable = a.nullable || b.nullable;
  type.exactPlaces = kNotSet;
  type.keepsPlaces = a.keepsPlaces || b.keepsPlaces;
  if (isText(code) || isBinary(code)) return withCount(type, std::max(countOf(a), countOf(b)));
  if (isDecimal(code)) return withDigits(type, mostOf(digitsOf(a), digitsOf(b)));
  if (code == SQL_DOUBLE && isExact(a) && isExact(b))
    return ofDecimals(type, mostOf(digitsOf(a), digitsOf(b)).scale);
  if (a.code == b.code) {
    type.length = std::max(a.length, b.length);
    type.precision = std::max(a.precision, b.precision);
    type.scale = std::max(a.scale, b.scale);
  }
  return type;
}

SqlTypeInfo typeOfCall(XmTree& tree, const SqlValExp& exp) {
  const SqlScalarCall& call = *exp.call;
  SqlTypeInfo type = defaultType(tree, call.resultType, true);
  if (call.length != kNotSet) type.length = call.length;
  if (call.precision != kNotSet) type.precision = call.precision;
  if (call.scale != kNotSet) type.scale = call.scale;
  const bool isSized = call.length != kNotSet || call.precision != kNotSet;
  // CAST(x AS WCHAR(n)) gives its length in characters.
  if (isSized || !call.function)
    return isWideText(type.code) && type.length == type.precision ? withCount(type, type.precision)
                                                                  : type;
  std::vector<SqlValExp*> sources = resultsOfChoice(exp);
  if (sources.empty()) sources.assign(call.arguments.begin(), call.arguments.end());
  if (isText(type.code) || isBinary(type.code)) {
    // Clients may give a short type a buffer of its whole size, so it has one if a long type
    // hasn't.
    const int64_t count = sizeOfResult(call, sources);
    const int64_t most = isLong(type.code) ? INT_MAX
                         : count < INT_MAX ? kMaxMadeText
                                           : defaultSize(SQL_LONGVARCHAR).precision;
    return withCount(type, std::max(countOf(type), std::min(count, most)));
  }
  const bool isConverted = call.function->result == ResultIs::kConverted;
  // A CAST to NUMERIC without sizes has the places of that type, and to DECIMAL those that it
  // finds.
  if (isConverted && type.code == SQL_DECIMAL) {
    const SqlValExp& source = *call.arguments.front();
    const SqlTypeInfo& given = source.resultType;
    type.keepsPlaces = given.keepsPlaces || !isNumber(given.code) || !isExact(given);
    return type.keepsPlaces ? type : withDigits(type, digitsOf(source));
  }
  if (isConverted || !isNumber(type.code) || isInteger(type.code)) return type;
  const int places = static_cast<int>(sizeOfResult(call, sources));
  if (isFloating(type.code)) {
    const bool followsExact =
        call.function->typingArgument() > 0 &&
        std::ranges::all_of(sources, [](auto* source) { return isExact(source->resultType); });
    return followsExact ? ofDecimals(type, places) : type;
  }
  if (call.scale != kNotSet) return type;
  // Digits enough for a product, and one more for 99.9, which may be rounded.
  int whole = 1;
  for (const SqlValExp* source : sources) {
    whole += digitsOf(*source).whole;
    type.keepsPlaces |= source->resultType.keepsPlaces;
  }
  type.length = type.precision = 0;
  return withDigits(type, {whole, places});
}

SqlTypeInfo typeOfColumn(const SqlColNode& column) {
  SqlTypeInfo type = column.type;
  // Another database has such a column only where it knows no sizes.
  type.keepsPlaces |= type.code == SQL_DECIMAL && column.table && column.table->location;
  return type;
}

// Of 38 digits the last are errors: price / 12 * 6 would be 9.99499...98, and net - net / 3 * 3
// would leave 1E-36. 24 places are sure for amounts of up to a trillion. Only where nothing is
// subtracted does a DOUBLE take all digits, however small the number is, as it rounds the last ones
// away.
void keepDigitsFor(const SqlTypeInfo& type, SqlValExp& exp) {
  constexpr int kSurePlaces = 24;
  const bool hasRoom =
      isFloating(type.code) ||
      (isDecimal(type.code) && (type.keepsPlaces || type.scale > exp.operandPlaces));
  if (!hasRoom || exp.operandPlaces == kNotSet) return;
  const auto isSum = [](const SqlValExp* part) {
    return part->type == SqlExpType::kAdd || part->type == SqlExpType::kSub;
  };
  const bool takesAll = isFloating(type.code) &&
                        std::ranges::none_of(nodesOf<SqlValExp>(&exp, Reach::kOwnStatement), isSum);
  exp.operandPlaces = takesAll ? kNotSet : std::max(exp.operandPlaces, kSurePlaces);
}

void generateValueType(XmTree& tree, SqlValExp& exp) {
  const SqlTypeInfo type = exp.value     ? typeOfValue(tree, exp)
                           : exp.call    ? typeOfCall(tree, exp)
                           : exp.caseExp ? typeOfCase(tree, exp)
                                         : typeOfArithmetic(tree, exp);
  exp.operandType = type.code;
  exp.isExact = isDecimal(type.code) || type.exactPlaces != kNotSet;
  exp.operandPlaces = isDecimal(type.code) ? type.shownPlaces() : kNotSet;
  exp.resultType = exp.setFunctions ? typeOfSetFunction(tree, exp.setFunctions, type) : type;
  if (exp.call && exp.call->function && exp.call->function->result == ResultIs::kConverted)
    keepDigitsFor(type, *exp.call->arguments.front());
}

void setValueExpressionClass(SqlValExp& exp) {
  using enum EvalClass;
  auto variesForCall = [](SqlValExp* e) {
    return e->evalClass != kConstant && e->evalClass != kConstantCall;
  };
  exp.evalClass = kPerRow;
  if (exp.setFunctions) return;
  if (exp.column()) {
    exp.evalClass = exp.column()->isCorrelated() ? kOuterColumn : kColumn;
  } else if (exp.value) {
    if (!exp.query() || !exp.query()->isCorrelated()) exp.evalClass = kConstant;
  } else if (exp.call) {
    if (exp.call->constant && !exp.call->arguments.find(variesForCall))
      exp.evalClass = kConstantCall;
  } else if (exp.isArithmetic() && isConstant(*exp.left) && isConstant(*exp.right)) {
    exp.evalClass = kConstantArithmetic;
  }
}

void validateScalarFunction(const Validation& v, SqlScalarCall& call) {
  const int count = call.arguments.size();
  const SqlScalarDesc* function = findScalarFunction(v.connection, call.name, count);
  if (!function) {
    if (v.connection.properties.validateScalarFunctions && !v.passThrough) {
      refuseCall(call, Message::UnsupportedFunction);
    }
    TRACE(TM_DETAIL, "dam_validate_scalar_func() Skipping validation of function %s.", call.name);
    call.resultType = SQL_VARCHAR;
    return;
  }
  const int wanted = function->argumentCount;
  // A negative count -n means "at most n".
  if (wanted < 0 ? count > -wanted : count != wanted) {
    refuseCall(call, wanted < 0 ? Message::TooManyArguments : Message::WrongArgumentCount,
               std::abs(wanted));
  }
  call.function = function;
  call.constant = function->constant;
  call.mapAsColumn = function->mapAsColumn;
  // What a CAST has written holds over what the function says. NUMERIC(5) has no places.
  if (isDecimal(call.resultType) && call.precision != kNotSet && call.scale == kNotSet)
    call.scale = 0;
  if (call.resultType == XO_TYPE_NONE) call.resultType = function->resultType.code;
  if (call.length == kNotSet) call.length = function->length;
  if (call.precision == kNotSet) call.precision = function->precision;
  if (call.scale == kNotSet) call.scale = function->scale;
}

void validateScalarFunctionResultType(const SqlValExp& exp) {
  SqlScalarCall& call = *exp.call;
  // Such a code is no type, but stands for "the type of argument n": see SqlScalarDesc.
  if (call.resultType <= SqlScalarDesc::kArgumentTypes && call.resultType != XO_TYPE_NONE) {
    call.resultType = getScalarFunctionResultType(exp, call.function->typingArgument());
  }
  if (call.resultType == XO_TYPE_NONE) {
    failWithText(Message::UnsupportedFunction,
                 formatted("Scalar Function:%s result type is not valid", call.name));
  }
  TRACE(TM_INFORMATION,
        "dam_validate_scalar_func_result_type() Scalar Function:%s will have result type:%d",
        call.name, call.resultType);
}

}  // namespace engine
