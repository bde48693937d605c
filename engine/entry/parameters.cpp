#include "engine/entry/parameters.h"

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/tree/walk.h"
#include "engine/types/conversion.h"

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

}  // namespace

void Parameters::collect(SqlStmtNode* root) {
  values_.reset();
  markers_.assign(root ? root->paramCount : 0, {});
  if (markers_.empty()) return;
  for (SqlValNode* node : nodesOf<SqlValNode>(root)) {
    if (node->type != SqlValType::kParam) continue;
    if (node->param.number >= count()) {
      failWithText(Message::General,
                   format("Invalid parameter number :%d. The statement's markers are :0 to :%d.",
                          node->param.number, count() - 1));
    }
    auto& places = markers_[node->param.number];
    if (std::find(places.begin(), places.end(), node) == places.end()) places.push_back(node);
  }
  reset();
}

const SqlParam& Parameters::describe(int number) const {
  if (number < 1 || number > count() || markers_[number - 1].empty()) {
    failWithText(Message::General, "Invalid parameter number.");
  }
  return markers_[number - 1].front()->param;
}

bool Parameters::set(int index, bool isNull, const void* data, XoType type, int64_t bytes) {
  if (index < 0) failWithText(Message::General, "Invalid column number.");
  if (index >= count()) {
    TRACE(TM_INFORMATION, "sqldrv_init_param() Query requires %d Params. Ignoring Param#%d.",
          count(), index);
    return true;
  }
  const auto& places = markers_[index];
  const auto unset = [&] {
    for (SqlValNode* marker : places) marker->value = {};
  };
  unset();
  if (!isNull && (bytes > INT32_MAX || (!data && bytes != 0))) {
    fail(Message::InvalidParameterValue, index + 1);
  }

  const Value given = isNull ? Value::null(type) : copyOfGiven(data, type, bytes, values_);
  for (SqlValNode* marker : places) {
    const XoType described = marker->param.type;
    const bool typed = described != XO_TYPE_NONE && described != XO_TYPE_ANY && described != 0;
    const XoType wanted = typed ? described : type;
    if (marker->param.compared && (isInteger(wanted) || wanted == SQL_DATE)) {
      marker->value = given;
      if (makeComparable(marker->value, wanted, values_)) continue;
    }
    const Conversion outcome =
        isNull || arrivesAsItIs(type)
            ? xo_itype_cvrt(given, wanted, values_, marker->value)
            : xo_itype_str_to_val(given.text(), wanted, values_, marker->value);
    if (outcome == Conversion::Done) continue;
    unset();
    recordCause(outcome, format("Parameter:%d", index + 1));
    if (!arrivesAsItIs(type)) fail(Message::InvalidParameterValue, index + 1);
    addError(Message::ParameterConversion, index + 1, type, wanted);
    return false;
  }
  return true;
}

void Parameters::dam_check_params_set() const {
  for (const auto& places : markers_) {
    for (SqlValNode* marker : places) {
      if (!marker->value.isEmpty() || marker->param.kind > kProcInput) continue;
      TRACE(TM_WARNING, "sqldrv_open_cursor() Parameter values were not provided");
      fail(Message::ParameterNotSet, marker->param.number + 1);
    }
  }
}

void Parameters::reset() {
  for (const auto& places : markers_) {
    for (SqlValNode* marker : places) marker->value = {};
  }
  values_.reset();
}

}  // namespace engine
