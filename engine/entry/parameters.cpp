#include "engine/entry/parameters.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/entry/given_values.h"
#include "engine/entry/refusals.h"
#include "engine/eval/comparison.h"
#include "engine/provider/loose_columns.h"
#include "engine/provider/stored_forms.h"
#include "engine/tree/walk.h"
#include "engine/types/conversion.h"
#include "engine/types/date_time.h"
#include "engine/types/decimal.h"
#include "engine/types/number_text.h"
#include "engine/validate/validate.h"
#include "platform/text.h"

namespace engine {
namespace {

// Whether a marker is added to a date or subtracted from it. In day > ? - ? both have been
// described as dates.
bool movesDate(const SqlValNode& marker) {
  const SqlValExp* const above = nodeCast<SqlValExp>(marker.parent->parent);
  if (!above || !above->isArithmetic()) return false;
  return isDateTime(above->operandType) ||
         (isDateTime(marker.param.type) && marker.parent == above->right);
}

// Whether a NULL for the marker makes a NULL of all that has its type. It then suits a plan for any
// other value.
bool nullsAllItTypes(const SqlValNode& marker) {
  const SqlValExp* above = nodeCast<SqlValExp>(marker.parent->parent);
  if (!above) return false;
  while (const SqlValExp* const next = nodeCast<SqlValExp>(above->parent)) above = next;
  return nodeCast<SqlCond>(above->parent) || nodeCast<SqlUpdateSet>(above->parent);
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
      marker.isFree |= place->param.isFree;
      marker.movesDate |= movesDate(*place);
    }
  }
  reset();
}

void Parameters::moveTo(SqlStmtNode& root) {
  findPlaces(root);
  bindAll();
}

void Parameters::bindAll() {
  for (int index = 0; index < count(); ++index)
    if (!markers_[index].given.isEmpty() && !bind(index)) throw Failure{};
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
    return std::tuple(param.type, param.kind, param.scale, param.compared, marker.isFree,
                      marker.movesDate);
  };
  // All that a marker could take fits into a longer one. A NULL that doesn't is refused later.
  const auto takesAsMuch = [](const SqlParam& known, const SqlParam& now) {
    return known.length <= now.length && known.precision <= now.precision;
  };
  // SQLite's columns may turn out to hold numbers. Who has been told to compare a text may then
  // bring that of a number.
  const auto hasBecomeNumber = [](const SqlParam& known, const SqlParam& now) {
    return known.compared && now.compared && isText(known.type) && isFloating(now.type);
  };
  return std::ranges::equal(markers_, others.markers_, [&](const Marker& a, const Marker& b) {
    return hasBecomeNumber(a.described, b.described) ||
           (description(a) == description(b) && takesAsMuch(a.described, b.described));
  });
}

SqlParam Parameters::describeToClient(int number) const {
  SqlParam described = describe(number);
  const Marker& marker = markers_[number - 1];
  if (!described.compared && !marker.isFree) return described;
  // It has no type yet. Beside a text, a number is to come as one: '10' > 9.
  if (marker.isFree)
    described.kind =
        described.compared && isText(described.type) ? LFDS_PARAM_ANY_VALUE : LFDS_PARAM_FREE;
  // What moves a date is a number of days, which only a text can bring as well as another date.
  if (marker.movesDate) described.type = SQL_VARCHAR;
  return withRoomForAnyValue(described);
}

bool Parameters::set(int index, bool isNull, const void* data, XoType type, int64_t bytes,
                     bool bindsAtOnce) {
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
  if (marker.isFree) findLiteral(marker);
  return !bindsAtOnce || bind(index);
}

void Parameters::findLiteral(Marker& marker) {
  const XoType type = marker.givenType;
  if (marker.given.isNull() || isBinary(type)) return;
  if (isDateTime(type)) {
    if (convertForStoring(marker.given, type, values_, marker.literal) == Conversion::Done)
      marker.type.code = type;
    return;
  }
  const bool keepsDigits = std::ranges::all_of(marker.places, [](const SqlValNode* place) {
    const SqlColNode* const column = columnStoring(*place, true);
    return column && isDecimal(column->type.code);
  });
  marker.number = asNumber(marker.given, type, keepsDigits, values_);
  const bool isFinite = marker.number.isEmpty() || !isFloating(marker.number.type) ||
                        std::isfinite(marker.number.floating());
  if (!isFinite && isText(type)) marker.number = {};  // nor is the literal 'nan' one
  if (isFinite && !marker.number.isEmpty()) {
    const Value written = isFloating(type) ? approximateAsText(marker.number.floating(), values_)
                                           : convert(marker.given, SQL_VARCHAR, values_);
    marker.written = copyText(platform::trim(written.text()), SQL_VARCHAR, values_).text().data();
  }
  // Beside a date, a text is the date that it says: day > ? - 7.
  if (marker.number.isEmpty() && hasDate(marker.described.type) &&
      convertForStoring(marker.given, SQL_TIMESTAMP, values_, marker.literal) == Conversion::Done) {
    // Without a time of day it mustn't bring one to DATEs beside it, which may become texts.
    const SqlDateTime& said = *marker.literal.dateTime;
    if (marker.described.type == SQL_DATE && secondOfDay(said) == 0 && said.fraction == 0)
      marker.literal = copyDateTime(said, SQL_DATE, values_);
    marker.type.code = marker.literal.type;
    return;
  }
  // Exact numbers arrive as CHAR, and an application's texts in another type.
  const bool isNumber = !isText(type) || (type == SQL_CHAR && readNumber(marker.written).isWhole());
  // A text where only a number will do is refused as its marker's description says. But what CASE
  // chooses among dates may be none, if it isn't chosen.
  const bool isChoice = hasDate(marker.described.type) && marker.described.compared;
  if (!isNumber && marker.number.isEmpty() && !isText(marker.described.type) && !isChoice) return;
  marker.literal = isNumber ? marker.number : convert(marker.given, SQL_VARCHAR, values_);
  if (marker.literal.isEmpty()) return;
  marker.type.code = marker.literal.type;
  if (!isNumber && !marker.number.isEmpty()) marker.type.number = marker.number.type;
}

bool Parameters::bind(int index) {
  Marker& marker = markers_[index];
  for (SqlValNode* place : marker.places) {
    checkCompared(*place, marker.given, marker.givenType);
    if (place->param.isFree && !marker.literal.isEmpty()) {
      if (storesAsGiven(marker, *place)) continue;
      const bool asNumber = !marker.number.isEmpty() && !isText(place->param.type);
      place->value = asNumber ? marker.number : marker.literal;
      place->text = asNumber ? marker.written : NarrowText();
      continue;
    }
    // One that was planned for an earlier value is again what it was described as.
    const XoType described = place->param.typedByValue ? marker.described.type : place->param.type;
    const bool typed = described != XO_TYPE_NONE && described != XO_TYPE_ANY && described != 0;
    XoType wanted = typed ? described : marker.givenType;
    if (const SqlColNode* const column = columnStoring(*place))
      wanted = typeOfStoredMarker(*column, marker.given, marker.givenType, wanted, [&] {
        return asNumber(marker.given, SQL_CHAR, false, values_).type;
      });
    const Conversion outcome = convertGiven(marker, wanted, place->param, place->value);
    if (outcome == Conversion::Done) continue;
    const XoType type = marker.givenType;
    const Value given = marker.given;
    marker.unset();
    if (isText(given.type) && !isText(wanted) && outcome != Conversion::OutOfRange)
      recordText(given, wanted, formatted(" for Parameter:%d", index + 1));
    recordCause(outcome, formatted("Parameter:%d", index + 1));
    if (!arrivesAsItIs(type)) fail(Message::InvalidParameterValue, index + 1);
    addError(Message::ParameterConversion, index + 1, type, wanted);
    return false;
  }
  return true;
}

// SET pay = IFNULL(?, pay) takes what SET pay = ? would. What the column refuses is an error only
// if it is chosen, and so stays the literal that it is.
bool Parameters::storesAsGiven(const Marker& marker, SqlValNode& place) {
  const SqlColNode* const column = columnStoring(place);
  if (!column) return false;
  SqlParam stored;
  stored.scale = column->type.scale;
  place.text = {};
  return convertGiven(marker, column->type.code, stored, place.value) == Conversion::Done;
}

// A value that is compared keeps its true size: id < ? with 2.5 is not id < 2.
Conversion Parameters::convertGiven(const Marker& marker, XoType wanted, const SqlParam& param,
                                    Value& result) {
  Value given = marker.given;
  if (!given.isNull() && isFloating(marker.givenType))
    given = approximateFor(given, wanted, param, values_);
  if (param.compared && (isInteger(wanted) || wanted == SQL_DATE)) {
    result = given;
    if (makeComparable(result, wanted, values_)) return Conversion::Done;
  }
  const bool isInfiniteOrNaN = given.isLiteral() && isFloating(given.type) && isDecimal(wanted);
  if (isInfiniteOrNaN) return Conversion::OutOfRange;
  const Conversion outcome = convertForStoring(given, wanted, values_, result);
  if (outcome == Conversion::Done && isDecimal(result.type)) result = plainDecimal(result, values_);
  return outcome;
}

// Whether what has been planned for values of the type `planned` also serves the marker's value.
bool Parameters::suits(const Marker& marker, const OperandType& planned) {
  if (marker.given.isNull()) {
    return isNumber(planned.code) &&
           std::ranges::all_of(marker.places, [](auto* place) { return nullsAllItTypes(*place); });
  }
  return marker.type == planned;
}

std::vector<OperandType> Parameters::operandTypes(const std::vector<OperandType>& planned) const {
  std::vector<OperandType> types;
  for (const Marker& marker : markers_) {
    const bool staysPlanned = !planned.empty() && suits(marker, planned[types.size()]);
    types.push_back(staysPlanned ? planned[types.size()] : marker.type);
  }
  const bool hasTypes = std::ranges::any_of(types, [](auto& type) { return type.code != 0; });
  return hasTypes ? types : std::vector<OperandType>();
}

void Parameters::checkParametersAreSet() const {
  for (const Marker& marker : markers_) {
    for (const SqlValNode* place : marker.places) {
      // A procedure's outputs need no value.
      if (!marker.given.isEmpty() || place->param.kind > kProcInput) continue;
      TRACE(TM_WARNING, "sqldrv_open_cursor() Parameter values were not provided");
      fail(Message::ParameterNotSet, place->param.number + 1);
    }
  }
}

void Parameters::Marker::unset() {
  given = literal = number = {};
  written = {};
  type = {};
  for (SqlValNode* place : places) {
    place->value = {};
    place->text = {};
  }
}

void Parameters::reset() {
  for (Marker& marker : markers_) marker.unset();
  values_.reset();
}

}  // namespace engine
