// The writer's values and expressions.
#include <charconv>
#include <cmath>

#include "engine/base/strings.h"
#include "engine/distributed/sql_writer.h"
#include "engine/eval/comparison.h"
#include "engine/provider/loose_columns.h"
#include "engine/tree/spelling.h"
#include "engine/types/arithmetic.h"
#include "engine/types/date_time.h"

namespace engine {
namespace {

// Of a text. A few keys of a longer kind would fill up a statement.
constexpr size_t kLongestLiteral = 1000;

// The fewest digits that give the number back, never in the form of an integer.
std::string digitsOf(double number) {
  ShortText buffer;
  std::string text(buffer.bytes, std::to_chars(buffer.bytes, std::end(buffer.bytes), number).ptr);
  return text.find_first_of(".e") == text.npos ? text + ".0" : text;
}

std::string escapeOf(const SqlDateTime& time, XoType type) {
  const std::string date = formatted("%04d-%02d-%02d", time.year, time.month + 1, time.day);
  std::string clock = formatted("%02d:%02d:%02d", time.hour, time.minute, time.second);
  if (type == SQL_DATE) return "{d '" + date + "'}";
  if (time.fraction) {
    clock += formatted(".%09d", time.fraction);
    clock.erase(clock.find_last_not_of('0') + 1);
  }
  if (type == SQL_TIME) return "{t '" + clock + "'}";
  return "{ts '" + date + " " + clock + "'}";
}

std::string typeOfCast(const SqlScalarCall& call) {
  std::string type = getSqlTypeName(call.resultType);
  if (isDecimal(call.resultType) && call.precision > 0)
    return type + formatted("(%d, %d)", call.precision, std::max(call.scale, 0));
  const bool sized = (isText(call.resultType) || isBinary(call.resultType)) && call.precision > 0;
  return sized ? type + formatted("(%d)", call.precision) : type;
}

// Whether the database will see the same characters between the quotes of a literal.
bool arrivesUnchanged(const std::u16string& text, const Dialect& dialect) {
  const auto isUnsafe = [&](char16_t unit) {
    return unit == 0 || (unit == '\\' && !dialect.backslashIsPlain) ||
           (unit > '~' && dialect.encoding == Dialect::Encoding::kUnknown);
  };
  // A driver may join half a surrogate pair with the quote that follows it.
  return std::ranges::none_of(text, isUnsafe) && platform::toUtf16(platform::toUtf8(text)) == text;
}

}  // namespace

// `context` is the type of the operation that it is an operand of.
void SqlWriter::formatValueExpression(SqlValExp& exp, XoType context, LooseText loose) {
  if (!target_.isFixed(exp) || target_.isWritten(exp))
    return written(exp, loose, /*isOperand=*/isDecimal(context));
  const Value value = isDecimal(context) ? operandValue(exp, context) : valueOf(exp, context);
  // PostgreSQL finds no operator for two NULLs without a type.
  const bool isNullNumber = value.isNull() && isNumber(exp.resultType.code);
  isNullNumber ? put("CAST(NULL AS INTEGER)") : formatLiteral(value);
}

void SqlWriter::written(SqlValExp& exp, LooseText loose, bool isOperand) {
  if (exp.setFunctions & kSetCountAll) return put("COUNT (*) ");
  // This gives the whole part of an average, unless SQLite's integers have fractions. Then it has
  // one, too, and fails the fetch.
  if (exp.setFunctions & kSetAvg && isInteger(exp.operandType) &&
      target_.dialect().storesAnything) {
    SqlValExp sum = exp, count = exp;
    sum.setFunctions ^= kSetAvg | kSetSum;
    count.setFunctions ^= kSetAvg | kSetCount;
    written(sum);
    put("/ ");
    return written(count);
  }
  const bool isRounded = target_.isToRound(exp) && !isOperand;
  put(isRounded ? "ROUND(" : "");
  for (const Spelling& function : kSetFunctionWords) {
    if (exp.setFunctions & function.bit)
      put(function.word, exp.setFunctions & kSetDistinct ? " ( DISTINCT " : " ( ");
  }
  const uint32_t relation = exp.setFunctions & (kSetMin | kSetMax) ? kOpLess : kOpEqual;
  const bool isExact = exp.setFunctions & (kSetMin | kSetMax | kSetDistinct) &&
                       needsExact(exp.operandType, relation);
  put(isExact ? target_.dialect().beforeExact : "");
  SqlValExp operand = operandOf(exp);
  if (exp.setFunctions & kSetDistinct && target_.hasUnknownType(operand)) {
    toTellApart(operand);
  } else if (exp.call) {
    call(*exp.call);
  } else if (exp.caseExp) {
    formatCase(*exp.caseExp, [&](SqlValExp& chosen) { formatValueExpression(chosen); });
  } else if (exp.isArithmetic()) {
    // The blanks keep `a - -1` from being a comment.
    put("(");
    formatValueExpression(*exp.left, exp.operandType);
    put(" ", std::string(1, operatorSign(exp.type)), " ");
    formatValueExpression(*exp.right, exp.operandType);
    put(")");
  } else if (exp.query()) {
    subquery(*exp.query(), true);
  } else if (exp.column()) {
    const bool isMoney = target_.isMoney(*exp.column());
    const bool mayBeEmpty = exp.column() != soughtColumn_ && mayBeEmptyText(*exp.column());
    // Of a number and a text SQLite's MIN gives the number, and of two texts here the empty one.
    const bool staysText = loose == LooseText::kStays && !exp.setFunctions;
    const bool isOfNumbers = mayBeEmpty && !staysText && isNumber(exp.column()->type.code);
    put(isMoney ? "CAST(" : mayBeEmpty ? "NULLIF(" : "", isOfNumbers ? "MIN(" : "");
    formatColumnValue(*exp.column());
    put(isOfNumbers ? ", '')" : "", isMoney ? " AS NUMERIC)" : mayBeEmpty ? ", '')" : "");
  } else {
    formatLiteral(exp.value->value);
  }
  put(isExact ? target_.dialect().afterExact : "");
  const bool isExactAverage = exp.setFunctions & kSetAvg && !isFloating(exp.operandType);
  put(isExactAverage ? target_.dialect().averageFactor : "");
  if (exp.setFunctions) put(" )");
  put(isExact && relation == kOpLess ? target_.dialect().afterExtreme : "");
  if (isRounded) put(formatted(", %d)", exp.resultType.scale));
}

void SqlWriter::call(const SqlScalarCall& call) {
  const bool escaped = sameName(call.name, "CONVERT");
  put(escaped ? "{fn " : "", call.name);
  if (call.arguments.empty() && !target_.functionSupport(call.name).formatBracket) return;
  put("(");
  for (int i = 0; i < call.arguments.size(); ++i) {
    put(i > 0 ? ", " : "");
    const std::string keyword = keywordArgument(call, i);
    keyword.empty() ? formatValueExpression(*call.arguments[i]) : put(keyword);
  }
  if (sameName(call.name, "CAST")) put(" AS ", typeOfCast(call));
  put(escaped ? ")}" : ")");
}

void SqlWriter::formatCase(const SqlCase& node, const std::function<void(SqlValExp&)>& write) {
  put("CASE ");
  if (node.operand) {
    const bool isExact = needsExact(node.operand->resultType.code, kOpEqual);
    exactly(isExact, [&] { formatValueExpression(*node.operand); });
  }
  for (const SqlCaseWhen* when : node.whens) {
    put(" WHEN ");
    when->match ? formatValueExpression(*when->match) : formatLogicExpression(*when->condition);
    put(" THEN ");
    write(*when->result);
  }
  if (node.otherwise) {
    put(" ELSE ");
    write(*node.otherwise);
  }
  put(" END ");
}

// SQLite's loose columns hold any values. Of a text such as N/A, CAST makes 0, and of 12abc 12,
// neither of which equals it. And 12.0 is a number as 12 is, which the engine compares with the
// texts beside it.
void SqlWriter::formatColumnValue(const SqlColNode& reference) {
  const SqlColNode& column = *reference.table->columns[reference.columnNumber];
  const bool isTyped = !isReading(column);
  if (isTyped && !(column.traits & kColumnHasNumbers)) return formatColumn(reference);
  const char* const type = column.traits & kColumnReadAsNumber ? "NUMERIC" : "INTEGER";
  const size_t start = out_.text.size();
  formatColumn(reference);
  const std::u16string x = out_.text.substr(start);
  out_.text.resize(start);
  put("CASE WHEN CAST(", x, " AS ", type, ") = ", x);
  if (isTyped) put(" AND typeof(", x, ") = 'real'");
  put(" THEN CAST(", x, " AS ", type, ")");
  // SQLite's own text of a number has 15 digits, from which CAST would make another one.
  if (isTyped)
    put(" WHEN typeof(", x, ") = 'real' AND CAST(CAST(", x, " AS TEXT) AS REAL) <> ", x,
        " THEN printf('%!.17g', ", x, ") ELSE ", x);
  // 5.5 is a number, and so unequal to every integer. It comes as one that is no key.
  if (column.traits & kColumnReadAsInteger)
    put(" WHEN CAST(", x, " AS NUMERIC) = ", x, " THEN -9223372036854775807");
  put(" END");
}

// A reference is spelled as the user likes; the table's own column as the database has it.
void SqlWriter::formatColumn(const SqlColNode& reference) {
  const SqlColNode& column = *reference.table->columns[reference.columnNumber];
  if (column.type.code == SQL_TIMESTAMP)
    target_.database().provider->requireTrueTimes(reference.table->location->name,
                                                  std::u16string(column.name));
  if (const auto table = names_.find(reference.table); table != names_.end())
    put(quotedForDatabase(table->second), ".");
  // With the second flag of the user data, the name is shown with " (UDC)", which the database
  // lacks.
  const bool userDefined = column.userData.size() > 1 && column.userData[1] == '1';
  put(quotedForDatabase(
      column.name.substr(0, userDefined ? column.name.find(u" (UDC)") : column.name.npos)));
  if (reference.table == markedTable_) put(" (+) ");
}

void SqlWriter::formatLiteral(const Value& given) {
  const Value value = flatten(given, memory_);
  if (value.isNull()) return put("NULL");
  if (isInteger(value.type)) return put(formatted("%d", value.integer));
  if (isDecimal(value.type)) return put(value.text());
  if (isDateTime(value.type)) return put(escapeOf(*value.dateTime, value.type));
  if (isFloating(value.type) && std::isfinite(value.floating()))
    return put(digitsOf(value.floating()));
  if (!isText(value.type)) return marker(value);

  const bool wide = isWideText(value.type);
  if (!wide && !platform::isValidUtf8(value.text())) return marker(value);
  const std::u16string text =
      wide ? std::u16string(value.wideText()) : platform::toUtf16(value.text());
  const Dialect& dialect = target_.dialect();
  if (text.size() > kLongestLiteral || !arrivesUnchanged(text, dialect)) return marker(value);
  const bool prefixed =
      target_.database().settings.bUseUnicodeLiteralPrefix && dialect.takesUnicodePrefix;
  put(wide && prefixed ? "N'" : "'");
  for (const char16_t unit : text) out_.text.append(unit == '\'' ? 2 : 1, unit);
  put("'");
}

// As Dialect::beforeUtf8 makes them of a column.
void SqlWriter::utf8Of(const Value& text) {
  put("decode('");
  for (const unsigned char byte : platform::toUtf8(convert(text, SQL_WVARCHAR, memory_).wideText()))
    put(formatted("%02x", byte));
  put("', 'hex')");
}

void SqlWriter::marker(const Value& value) {
  put(" ? ");
  out_.parameters.push_back(copyValue(flatten(value, memory_), memory_));
}

// Of price * (1 / 3.0) only the product is rounded, so the third has all its digits.
Value SqlWriter::operandValue(const SqlValExp& exp, XoType context) {
  Evaluator& evaluator = *target_.statement().evaluator;
  const Arena::Scope scope(evaluator.scratch());
  const Value value = evaluator.evaluateUnrounded(exp, outerRow_);
  const std::optional<Decimal> number = value.isLiteral() ? exactValue(value) : std::nullopt;
  return number ? number->toValue(context, memory_) : valueOf(exp, context);
}

Value SqlWriter::valueOf(const SqlValExp& exp, XoType context) {
  Evaluator& evaluator = *target_.statement().evaluator;
  const Arena::Scope scope(evaluator.scratch());
  const Value value = asWritten(exp, evaluator.evaluate(exp, outerRow_), context, memory_);
  // Beside a decimal, the 1.19 of 1 + 19.0 / 100 has the digits that it shows.
  const bool countsAsDecimal = isDecimal(context) && isFloating(value.type);
  return copyValue(countsAsDecimal ? convert(value, context, memory_) : value, memory_);
}

}  // namespace engine
