// The functions that choose between values or convert them, those that describe the connection, and
// the lf_ functions with which the catalog queries compute the columns that no table holds. Around
// its argument, lf_finished has that rounded, as any function does.
#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/eval/functions/call.h"
#include "engine/types/compare.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

// The type that the call's value is to have. Where validation knew none, it keeps its own.
XoType resultType(const Call& call) {
  return isScalar(call.node().resultType) ? call.node().resultType : XO_TYPE_ANY;
}

template <std::u16string DamConn::*name>
Value connectionName(Call& call) {
  return Value::ofText(call.evaluator().statement().connection.*name);
}

Value cardinality(Call& call) {
  const Value value = explained([&] { return call.raw(0); }, Message::CardinalityInput);
  return Value::ofInteger(value.kind == ValueKind::Array ? value.array->count : -1);
}

Value ifNull(Call& call) {
  TRACE(TM_INFORMATION, "Scalar Function:%s has been called", call.node().name);
  return explained([&] { return call.chosen(call.raw(0).isNull() ? 1 : 0, resultType(call)); },
                   Message::IfNullInput);
}

// Names the text that is no value of the type, and its column.
[[noreturn, gnu::cold]] void failForText(const Call& call, const Value& value, XoType type) {
  const SqlColNode* column = call.node().arguments.back()->column();
  recordText(value, type, column ? formatted(" in Column:%ls", column->name) : "");
  if (isDecimal(type)) recordCause(Conversion::BadDecimal);
  throw Failure{};
}

// Of '2 pcs' an INTEGER or a DOUBLE is 2, but a NUMERIC takes only the text of a number.
Value converted(Call& call) {
  const Value& value = call.raw(0);
  const XoType type = resultType(call);
  Value result;
  const auto isBadText = [&] {
    const Value whole = flatten(value, call.arena());
    return isText(value.type) &&
           convertValue(whole, type, call.arena(), result) != Conversion::OutOfRange;
  };
  const auto convert = [&] {
    const bool isWhole = isText(value.type) && isDecimal(type);
    result =
        isWhole ? operandAs(value, type, call.arena()) : call.converted(0, type, call.node().scale);
  };
  if (!succeedsQuietly(convert, isBadText)) failForText(call, value, type);
  return result;
}

template <Message refusal>
Value cast(Call& call) {
  return explained([&] { return converted(call); }, refusal);
}

Value convertToType(Call& call) {
  TRACE(TM_INFORMATION, "Scalar Function:%s has been called", call.node().name);
  TRACE(TM_INFORMATION, "CONVERT to type:%d", call.node().resultType);
  return cast<Message::ConvertInput>(call);
}

// The first `size` characters of a text.
Value cutTo(int size, const Value& value, Arena& arena) {
  const Value whole = flatten(value, arena);
  const auto start = [&](auto text) {
    const size_t units = unitsOf(text, size);
    return units < text.size() ? copyText(text.substr(0, units), whole.type, arena) : whole;
  };
  return isWideText(whole.type) ? start(whole.wideText()) : start(whole.text());
}

// A stated size or scale counts at once, so that GROUP BY and all later steps see what will be
// shown. Digits before a number's point are never cut.
Value castToSize(Call& call) {
  TRACE(TM_INFORMATION, "Scalar Function:%s has been called. CAST as %d", call.node().name,
        call.node().resultType);
  Value value = cast<Message::CastInput>(call);
  if (value.type == SQL_TIME && value.isLiteral()) {
    SqlDateTime whole = *value.dateTime;
    whole.fraction = 0;
    return copyDateTime(whole, SQL_TIME, call.arena());
  }
  const int size = call.node().precision, scale = call.node().scale;
  if (size != kNotSet && !value.isNull() && isText(value.type)) {
    const std::string number = isNumber(call.raw(0).type) ? displayText(value) : "";
    const size_t room = size;
    if (number.size() <= room) return cutTo(size, value, call.arena());
    // Of 3.4567E-05 the first characters are 0.0000.
    const Value plain = Decimal::parse(number).toValue(SQL_DECIMAL, call.arena());
    if (plain.text().substr(0, plain.text().find('.')).size() > room) failOutOfRange();
    return cutTo(size, convert(plain, value.type, call.arena()), call.arena());
  }
  if (!value.isLiteral() || !isDecimal(value.type)) return value;
  // Of '007' and '1e3', others need the plain digits.
  const Decimal number = Decimal::parse(value.text());
  value = (scale < 0 ? number : number.rounded(scale)).toValue(value.type, call.arena());
  if (!fitsDecimal(value.text(), size, scale)) failOutOfRange();
  if (scale < 0) return value;
  return convertNumericText(value, scale, call.arena());  // with its last zeros, as a column has it
}

// DECODE(x, search, result, ... [, default]). Here a NULL equals a NULL.
Value decode(Call& call) {
  // A NULL has no type to compare with.
  int typing = 1;
  while (typing + 3 < call.count() && call.node().arguments[typing]->holds(SqlValType::kNull))
    typing += 2;
  XoType type = call.declaredType(typing);
  if (!isScalar(type)) type = call.actualType(0);
  // 1.5 is not 1, and a BIGINT may exceed what it is searched for.
  for (int i = 0; isNumber(type) && i + 1 < call.count(); i += i == 0 ? 1 : 2) {
    const XoType other = call.declaredType(i);
    if (other != type && isNumber(other)) type = commonType(type, other);
  }
  // A text with places, or of a long number, is no INTEGER, but not therefore an error.
  constexpr size_t kDigitsOfAnyInteger = 9;
  const auto read = [&](int i, Message refusal) {
    const std::string text =
        isInteger(type) && isText(call.raw(i).type) ? displayText(call.raw(i)) : "";
    const bool isOther = text.size() > kDigitsOfAnyInteger || text.find('.') != text.npos;
    return explained([&] { return call.argument(i, isOther ? SQL_NUMERIC : type); }, refusal, type);
  };
  const auto choose = [&](int i) {
    return explained([&] { return call.chosen(i, resultType(call)); }, Message::DecodeResult,
                     resultType(call));
  };
  const DamConn& connection = call.evaluator().statement().connection;
  const auto& arguments = call.node().arguments;
  const Value x = read(0, Message::DecodeInput);
  int i = 1;
  for (; i + 1 < call.count(); i += 2) {
    const Value search = read(i, Message::DecodeSearch);
    if (x.isNull() || search.isNull()
            ? x.isNull() == search.isNull()
            : compareValues(x, search, comparisonFlags(connection, {arguments[0], arguments[i]})) ==
                  0)
      return choose(i + 1);
  }
  return i < call.count() ? choose(i) : Value::null(resultType(call));
}

Value null(Call&) { return Value::null(SQL_SMALLINT); }

Value deferrability(Call&) {
  constexpr int kNotDeferrable = 7;
  return Value::ofInteger(kNotDeferrable);
}

Value radix(Call& call) {
  const XoType type = call.requiredInteger(0);
  const bool has = isNumber(type) && type != SQL_BIT && type != SQL_DECIMAL && type != SQL_FLOAT;
  return has ? Value::ofInteger(10) : Value::null(SQL_INTEGER);
}

Value isNullable(Call& call) {
  constexpr int kNullable = 1, kUnknown = 2;
  const int64_t code = call.requiredInteger(0);
  return Value::ofText(code == kNullable ? "YES" : code == kUnknown ? "" : "NO");
}

Value ordinalPosition(Call& call) {
  const Value name = call.argument(0, SQL_WVARCHAR);
  return Value::ofInteger(call.evaluator().nextOrdinal(name.isNull() ? u"" : name.wideText()));
}

Value octetLength(Call& call) {
  const XoType type = call.requiredInteger(0);
  return isText(type) || isBinary(type) ? call.required(1, SQL_INTEGER) : Value::null(SQL_INTEGER);
}

constexpr SqlScalarDesc kGeneralFunctions[] = {
    {"DATABASE", connectionName<&DamConn::dataSource>, SQL_VARCHAR, 0},
    {"USER", connectionName<&DamConn::user>, SQL_VARCHAR, 0},
    {"CARDINALITY", cardinality, SQL_INTEGER, 1},
    {"DECODE", decode, kTypeOfThird, -255, "decode", kDecoded, 0, kPerRow},
    {"IFNULL", ifNull, kTypeOfFirst, 2, "", kChosen},
    {"NVL", ifNull, kTypeOfFirst, 2, "", kChosen},
    {"ISNULL", ifNull, kTypeOfFirst, 2, "", kChosen},
    {"CONVERT", convertToType, kTypeOfFirst, 2, "", kConverted, numbersAt(1)},
    {"CAST", castToSize, SQL_VARCHAR, 1, "", kConverted},
    {"lf_finished", [](Call& call) { return call.raw(0); }, kTypeOfFirst, 1, "lf_finished"},
    {"lf_sql_datetime_sub", null, SQL_SMALLINT, 0},
    {"lf_num_prec_radix", radix, SQL_INTEGER, 1, "lf_num_prec_radix", kComputed, numbersAt(1)},
    {"lf_interval_precision", null, SQL_SMALLINT, 0},
    {"lf_column_def", null, SQL_WVARCHAR, 0},
    {"lf_ordinal_position", ordinalPosition, SQL_INTEGER, 1, "lf_ordinal_position", kComputed, 0,
     kPerRow},
    {"lf_is_nullable", isNullable, SQL_VARCHAR, 1, "lf_is_nullable", kComputed, numbersAt(1)},
    {"lf_deferrability", deferrability, SQL_SMALLINT, 0},
    {"lf_octet_length", octetLength, SQL_INTEGER, 2, "lf_octet_length", kComputed, numbersAt(1, 2),
     kPerRow},
};

}  // namespace

std::span<const SqlScalarDesc> generalFunctions() { return kGeneralFunctions; }

}  // namespace engine
