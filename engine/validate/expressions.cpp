// The one validator of expressions and conditions. It binds columns and functions, validates
// subqueries, and gives every node its type and class, operands first. What a clause allows, and
// the words in which it refuses the rest, is the table below.
#include <map>

#include "engine/base/strings.h"
#include "engine/eval/comparison.h"
#include "engine/eval/functions/function_table.h"
#include "engine/tree/copy.h"
#include "engine/tree/interval.h"
#include "engine/validate/validation.h"
#include "platform/text.h"

namespace engine {
namespace {

// How a clause refuses something: with the SQLSTATE and number of one message, and the text of
// another or one of its own. A default Refusal refuses nothing: its `raise` just returns.
struct Refusal {
  Message recordedAs = Message::NoError;
  Message text = Message::NoError;
  const char* ownText = nullptr;

  template <class... Arguments>
  void raise(const Arguments&... arguments) const {
    if (ownText) failWithText(recordedAs, formatted(ownText, arguments...));
    if (recordedAs != Message::NoError) failUnder(recordedAs, text, arguments...);
  }
};

struct Rules {
  const char* clause = "";
  uint16_t usage = kUsedInResult;
  bool seesOuterColumns = false;
  bool lendsColumns = false;  // to its subqueries
  Refusal setFunction, setFunctionAsOperand, column, unknownColumn, marker, subquery;
  Refusal interval, loneInterval, intervalField, caseExpression;
};

using enum Message;
constexpr Refusal plain(Message message) { return {message, message}; }
constexpr Refusal worded(const char* text) { return {FreeText, NoError, text}; }
constexpr Refusal kInvalidValue{General, NoError, "dam_validate_val_exp() Invalid value type:%d."};
constexpr Refusal kInvalidExpression{General, NoError,
                                     "dam_validate_val_exp() Invalid expression type:%d."};

constexpr Rules searchRules(uint16_t usage) {
  return {.usage = usage,
          .seesOuterColumns = true,
          .lendsColumns = true,
          .setFunction = {IntervalOutsideDateExpression, SetFunctionInCondition},
          .unknownColumn = plain(ColumnNotFound),
          .loneInterval = plain(IntervalOutsideDateExpression),
          .intervalField = {IntervalOutsideDateExpression, IntervalFieldMissingToo}};
}

// In the order of Place: select list, WHERE, ON, SET, GROUP BY, HAVING, ORDER BY, VALUES.
constexpr Rules kRules[] = {
    {.lendsColumns = true,
     .setFunctionAsOperand = plain(SetFunctionInExpression),
     .unknownColumn = plain(ColumnNotFound),
     .marker = {SetFunctionInExpression, MarkerOrSubqueryInSelectList},
     .subquery = {SetFunctionInExpression, MarkerOrSubqueryInSelectList},
     .loneInterval = {SetFunctionInExpression, IntervalOutsideDateExpression},
     .intervalField = {SetFunctionInExpression, IntervalFieldMissing}},
    searchRules(kUsedInCondition),
    searchRules(kUsedInCondition),
    searchRules(kUsedInSetValue),
    {.clause = "GROUP BY",
     .setFunction = worded("Invalid syntax. Aggregate functions are not allowed in GROUP BY"),
     .unknownColumn = plain(InvalidColumn),
     .marker = worded("Invalid syntax. Parameters and Subquery are not allowed in GROUP BY"),
     .subquery = worded("Invalid syntax. Parameters and Subquery are not allowed in GROUP BY"),
     .interval = worded("Invalid syntax. Interval literals are not allowed in GROUP BY"),
     .caseExpression = plain(CaseInGroupBy)},
    {.clause = "HAVING",
     .lendsColumns = true,
     .setFunctionAsOperand = plain(SetFunctionInExpression),
     .unknownColumn = plain(InvalidColumn),
     .interval = kInvalidValue,
     .caseExpression = kInvalidExpression},
    {.setFunctionAsOperand = plain(NestedSetFunctionInOrderBy),
     .unknownColumn = plain(ColumnNotFound),
     .marker = worded("Invalid syntax. Parameters and Subquery are not allowed in ORDER BY"),
     .subquery = worded("Invalid syntax. Parameters and Subquery are not allowed in ORDER BY"),
     .interval = worded("Invalid syntax. Interval literals are not allowed in ORDER BY"),
     .caseExpression = plain(CaseInOrderBy)},
    {.setFunction = plain(SetFunctionInInsertList),
     .column = {SetFunctionInInsertList, ColumnInInsertList},
     .subquery = kInvalidValue,
     .interval = kInvalidValue,
     .caseExpression = kInvalidExpression},
};

// What a marker is described with when nothing tells its type.
constexpr SqlTypeInfo kUntypedMarker{
    .code = SQL_VARCHAR, .length = 255, .precision = 255, .nullable = 1};
constexpr SqlTypeInfo kUntypedNumber{
    .code = SQL_DOUBLE, .length = 8, .precision = 15, .nullable = 1};

bool isList(const SqlValExp& exp) { return exp.query() && exp.query()->type == DAM_TABLE; }

class ExpressionValidator {
 public:
  ExpressionValidator(Validation& v, const Scope& scope, Place place)
      : v_(v), scope_(scope), place_(place), rules_(kRules[static_cast<int>(place)]) {}

  // What an expression is a part of. In the first two it stands alone; in the others it is an
  // operand.
  enum class Within { kClause, kExistence, kArithmetic, kCallOrCase, kTextArgument };

  void condition(SqlLogicExp* root, Within within) {
    std::vector<SqlLogicExp*> pending{root};
    std::vector<SqlCond*> conditions;
    while (!pending.empty()) {
      SqlLogicExp& exp = *pending.back();
      pending.pop_back();
      if (exp.right) pending.push_back(exp.right);
      if (exp.left) pending.push_back(exp.left);
      if (exp.cond) conditions.push_back(exp.cond);
    }
    const LeftSides sides = findMarkers(conditions);
    for (const SqlCond* cond : conditions) {
      const bool existence = cond->op & (kOpExists | kOpUnique);
      for (SqlValExp* operand : {cond->left, cond->right, cond->third}) {
        if (operand) expression(*operand, existence ? Within::kExistence : within);
      }
    }
    for (const auto& [left, side] : sides) {
      XoType type = XO_TYPE_NONE;
      const auto consider = [&](const SqlValExp* right, const SqlValExp* third) {
        if (type == XO_TYPE_NONE || isText(type)) type = comparisonType(*left, right, third);
      };
      for (SqlCond* cond : side.typed) {
        if (!isList(*cond->right))
          consider(cond->right, cond->third);
        else
          for (const SqlUpdateSetList* row : cond->right->query()->rows)
            consider(row->front()->value, nullptr);
      }
      for (SqlCond* cond : side.untyped) cond->compareType = type;
      for (SqlCond* cond : side.typed)
        if (isList(*cond->right)) cond->compareType = type;
    }
  }

  void expression(SqlValExp& exp, Within within) {
    // The comparisons that spell out an IN list share their left operand.
    if (exp.evalClass != EvalClass::kUnknown) return;
    if (exp.setFunctions) checkSetFunction(exp, within);
    const bool wasInSetFunction = std::exchange(inSetFunction_, inSetFunction_ || exp.setFunctions);
    switch (exp.type) {
      case SqlExpType::kVal: value(exp, within); break;
      case SqlExpType::kScalar: call(exp); break;
      case SqlExpType::kCase: caseExpression(*exp.caseExp); break;
      default: arithmetic(exp);
    }
    inSetFunction_ = wasInSetFunction;
    if (exp.evalClass == EvalClass::kUnknown) finish(exp);
  }

 private:
  void finish(SqlValExp& exp) {
    generateValueType(v_.tree, exp);
    setValueExpressionClass(exp);
  }

  void checkSetFunction(const SqlValExp& exp, Within within) const {
    rules_.setFunction.raise();
    // The engine can't compute SUM(a) + 1, but a database behind a distributed query can. Whether
    // the database will get the whole query is known only when it runs, so it passes here.
    const bool computable = v_.providerComputes || (v_.connection.distribution && !inSetFunction_);
    if (within > Within::kExistence && !computable) rules_.setFunctionAsOperand.raise();
    // MAX(SUM(a)) is one node with two bits.
    if (exp.nestedSetFunction || !std::has_single_bit(exp.setFunctions & ~kSetDistinct)) {
      failUnder(SetFunctionInExpression, NestedSetFunction);
    }
  }

  void arithmetic(SqlValExp& exp) {
    const std::vector<SqlValExp*> chain = arithmeticChain(&exp);
    typeFirstOperands(chain);
    expression(*chain.front()->left, Within::kArithmetic);
    for (SqlValExp* link : chain) {
      expression(*link->right, Within::kArithmetic);
      const bool joinsTexts = link->type == SqlExpType::kAdd &&
                              isText(link->left->resultType.code) &&
                              isText(link->right->resultType.code);
      if (!joinsTexts)
        for (SqlValExp* operand : {link->left, link->right}) takeAsNumber(*operand);
      finish(*link);
    }
  }

  std::vector<SqlValExp*> typingOperands(const SqlValExp& exp) const {
    const SqlScalarCall* const call = exp.call;
    return engine::typingOperands(
        exp,
        call ? findScalarFunction(v_.connection, call->name, call->arguments.size()) : nullptr);
  }

  // Collects the markers of an expression that has no type but that of their values; false for any
  // other.
  bool addMarkers(const SqlValExp* exp, std::vector<SqlParam*>& markers) const {
    for (; exp->isArithmetic(); exp = exp->left)
      if (!addMarkers(exp->right, markers)) return false;
    if (exp->holds(SqlValType::kParam)) markers.push_back(&exp->value->param);
    if (exp->holds(SqlValType::kParam) || exp->holds(SqlValType::kNull)) return true;
    if (isList(*exp))
      return !exp->query()->rows.find(
          [&](auto* row) { return !addMarkers(row->front()->value, markers); });
    const std::vector<SqlValExp*> operands = typingOperands(*exp);
    return !operands.empty() && std::ranges::all_of(operands, [&](const SqlValExp* operand) {
      return addMarkers(operand, markers);
    });
  }

  // Whether the type of an expression depends on that of a marker's value.
  bool hasTypeOfMarker(const SqlValExp* exp) const {
    for (; exp->isArithmetic(); exp = exp->left)
      if (hasTypeOfMarker(exp->right)) return true;
    return exp->holds(SqlValType::kParam) ||
           std::ranges::any_of(typingOperands(*exp),
                               [&](auto* each) { return hasTypeOfMarker(each); });
  }

  // The markers of expressions that consist of nothing else; none if anything tells a type.
  std::vector<SqlParam*> markersAmongThemselves(
      std::initializer_list<const SqlValExp*> operands) const {
    std::vector<SqlParam*> markers;
    for (const SqlValExp* operand : operands)
      if (operand && !addMarkers(operand, markers)) return {};
    return markers;
  }

  // A marker's text that is computed with stands for the number that it says, also where a CASE or
  // a function hands it on.
  void takeAsNumber(SqlValExp& exp) const {
    if (!isText(exp.resultType.code)) return;
    if (exp.holds(SqlValType::kParam)) {
      SqlParam& marker = exp.value->param;
      if (!marker.typedByValue || !v_.hstmt.operandTypes[marker.number].number) return;
      const OperandType& type = v_.hstmt.operandTypes[marker.number];
      typeAs(marker, type.number, type.scale);
    } else {
      const std::vector<SqlValExp*> operands = typingOperands(exp);
      if (operands.empty()) return;
      for (SqlValExp* operand : operands) takeAsNumber(*operand);
      if (exp.call && exp.call->function && exp.call->function->typingArgument()) {
        exp.call->resultType = exp.call->function->resultType;
        exp.call->scale = exp.call->function->scale;
        validateScalarFunctionResultType(*exp.call);
      }
    }
    generateValueType(v_.tree, exp);
  }

  // In ? + ? - a the first two are markers among themselves. Texts can be added; anything else
  // takes numbers until the values are known.
  void typeFirstOperands(const std::vector<SqlValExp*>& chain) const {
    const SqlValExp* among = nullptr;
    bool isSum = true;
    for (const SqlValExp* link : chain) {
      if (markersAmongThemselves({link == chain.front() ? link : link->right}).empty()) break;
      among = link;
      isSum &= link->type == SqlExpType::kAdd;
    }
    if (!among) return;
    const std::vector<SqlParam*> markers = markersAmongThemselves({among});
    typeAlone({among});
    const auto isUnknown = [](const SqlParam* marker) {
      return marker->type == XO_TYPE_NONE || isText(marker->type);
    };
    if (isSum || !std::ranges::all_of(markers, isUnknown)) return;
    for (SqlParam* marker : markers)
      if (!marker->typedByValue) describeMarker(*marker, kUntypedNumber);
  }

  void caseExpression(SqlCase& node) {
    rules_.caseExpression.raise(SqlExpType::kCase);
    if (node.operand) expression(*node.operand, Within::kCallOrCase);
    for (SqlCaseWhen* when : node.whens) {
      when->match ? expression(*when->match, Within::kCallOrCase)
                  : condition(when->condition, Within::kCallOrCase);
      expression(*when->result, Within::kCallOrCase);
    }
    if (node.otherwise) expression(*node.otherwise, Within::kCallOrCase);
  }

  void value(SqlValExp& exp, Within within) {
    SqlValNode& node = *exp.value;
    if (node.column) {
      column(exp, within);
    } else if (node.query) {
      subquery(*node.query, within);
    } else if (node.type == SqlValType::kParam) {
      rules_.marker.raise();
      if (within == Within::kArithmetic || within == Within::kCallOrCase) typeByValue(node.param);
      if (node.param.type == XO_TYPE_NONE) {
        TRACE(TM_INFORMATION,
              "dam_validate_search_val_exp(): Found parameter without value type specification.");
        describeMarker(node.param, kUntypedMarker);
        node.param.compared = true;
      }
    } else if (node.type == SqlValType::kInterval) {
      rules_.interval.raise(node.type);
      if (within != Within::kArithmetic) rules_.loneInterval.raise();
      SqlInterval interval = *node.value.interval;
      const IntervalField missing = validateIntervalLiteral(interval);
      if (missing != IntervalField::None)
        rules_.intervalField.raise(interval.text, intervalFieldName(missing));
    }
  }

  // The comparisons that a left side of markers is part of: those of markers alone, and others.
  struct Comparisons {
    std::vector<SqlCond*> untyped, typed;
  };
  using LeftSides = std::map<const SqlValExp*, Comparisons>;

  // Of ? IN (?, a) one comparison tells the type of the other, and so it is for NOT BETWEEN. Where
  // none does, the markers have the types of their values: ? = ? is true for 4 and 4.0.
  LeftSides findMarkers(const std::vector<SqlCond*>& conditions) const {
    LeftSides sides;
    for (SqlCond* cond : conditions) {
      if (!cond->right || cond->op & kOpLike) continue;
      // What i * ? is compared with can't be described before the other marker has a value.
      const auto operands = {cond->left, cond->right, cond->third};
      if (std::ranges::any_of(operands, [&](const SqlValExp* operand) {
            return operand && !operand->holds(SqlValType::kParam) && hasTypeOfMarker(operand);
          })) {
        for (const SqlValExp* operand : operands)
          if (operand && operand->holds(SqlValType::kParam)) typeByValue(operand->value->param);
      }
      if (!cond->left->holds(SqlValType::kParam)) continue;
      Comparisons& side = sides[cond->left];
      const bool isTyped = markersAmongThemselves({cond->left, cond->right, cond->third}).empty();
      (isTyped ? side.typed : side.untyped).push_back(cond);
    }
    std::erase_if(sides, [&](const auto& each) {
      const auto& [left, side] = each;
      if (!side.typed.empty() && !left->value->param.isFree) return false;
      for (const SqlCond* cond : side.untyped) typeAlone({cond->left, cond->right, cond->third});
      return true;
    });
    return sides;
  }

  void typeAlone(std::initializer_list<const SqlValExp*> operands) const {
    for (SqlParam* marker : markersAmongThemselves(operands))
      if (marker->type == XO_TYPE_NONE) typeByValue(*marker);
  }

  // A marker that no column describes counts as the literal of its value would, once that is known.
  void typeByValue(SqlParam& marker) const {
    marker.isFree = true;
    const std::vector<OperandType>& types = v_.hstmt.operandTypes;
    if (marker.number < std::ssize(types) && types[marker.number].code)
      typeAs(marker, types[marker.number].code, types[marker.number].scale);
  }
  void typeAs(SqlParam& marker, XoType code, int scale) const {
    describeMarker(marker, {.code = code, .scale = scale, .nullable = 1});
    marker.typedByValue = true;
  }

  void subquery(SqlStmtNode& query, Within within) {
    const bool allowedHere =
        place_ == Place::kSelectList && (query.type == DAM_TABLE || v_.providerComputes);
    if (!allowedHere) rules_.subquery.raise(SqlValType::kQuery);
    if (!query.validated) validateSingleStatement(v_, query, &scope_, rules_.lendsColumns);
    if (query.isCorrelated() && (place_ == Place::kSetValue || place_ == Place::kSelectList)) {
      TRACE(TM_INFORMATION,
            "dam_validate_col_with_parent_stmt() Found Correlated column reference in %s.",
            place_ == Place::kSetValue ? "Update Value Expression" : "select-list");
    }
    if (within != Within::kExistence && query.resultColumnCount > 1)
      fail(SubqueryWithSeveralColumns);
  }

  void column(SqlValExp& exp, Within within) {
    SqlColNode& reference = *exp.column();
    rules_.column.raise();
    if (reference.isStar() || reference.table) return;
    // In ORDER BY the name of a select item comes first, but SUM(a) AS a ... SUM(a) means the
    // column.
    if (!inSetFunction_ && replaceBySelectItem(exp, within)) return;
    if (validateColumn(v_, scope_, reference, usage_, rules_.seesOuterColumns)) {
      if (reference.arrayIndex != kNotSet && !isArray(reference.type.code)) {
        fail(ArrayReferenceOnColumn, reference.name);
      }
    } else if (!replaceBySelectItem(exp, within) && !validateColumnAsScalarFunction(exp)) {
      rules_.unknownColumn.raise(reference.name, rules_.clause);
    }
  }

  bool replaceBySelectItem(SqlValExp& exp, Within within) {
    const SqlValExp* item =
        place_ == Place::kOrderBy ? selectItemNamed(scope_.stmt, *exp.column()) : nullptr;
    if (!item) return false;
    if (item->setFunctions && !v_.providerComputes &&
        (within != Within::kClause || exp.setFunctions)) {
      rules_.setFunctionAsOperand.raise();
    }
    // The key becomes the item's expression, under its own direction, sign and set function.
    SqlValExp& copy = *copyTree(v_.tree, item);
    copy.name = {};
    copy.unionType = nullptr;
    copy.selectPosition = kNotSet;
    copy.sortOrder = exp.sortOrder;
    copy.negated ^= exp.negated;
    copy.setFunctions |= exp.setFunctions;
    if (copy.column()) copy.column()->resultFlags = 0;
    finish(exp = copy);
    return true;
  }

  // A bare name that is no column may be a function without arguments.
  bool validateColumnAsScalarFunction(SqlValExp& exp) {
    const SqlColNode& reference = *exp.column();
    const std::string name = platform::toUtf8(reference.name);
    const SqlScalarDesc* function = findScalarFunction(v_.connection, name, 0);
    if (reference.qualifier || reference.arrayIndex != kNotSet || !function ||
        function->argumentCount > 0) {
      return false;
    }
    TRACE(
        TM_INFORMATION,
        "dam_validate_col_as_scalar_func() Identifier:%s is being validated as as Scalar Function.",
        name);
    exp.type = SqlExpType::kScalar;
    exp.value = nullptr;
    exp.call = makeScalarCall(v_.tree, name, {})->call;
    call(exp);
    return true;
  }

  void call(SqlValExp& exp) {
    SqlScalarCall& node = *exp.call;
    validateScalarFunction(v_, node);
    // A provider may offer F(column) as a column of its own. The argument is then bound without a
    // usage, so that the provider isn't asked for the plain column as well.
    const bool mayMap = std::exchange(node.mapAsColumn, false) && node.arguments.size() == 1 &&
                        node.arguments.front()->column() && !node.arguments.front()->setFunctions;
    if (mayMap) {
      TRACE(TM_INFORMATION,
            "Found column:%ls in argument list of scalar function marked as iMapAsColumn",
            node.arguments.front()->column()->name);
    }
    const uint16_t usage = std::exchange(usage_, mayMap ? 0 : usage_);
    const SqlScalarDesc* const function = node.function;
    // A text function takes any value by its text, and a provider's function has always got texts.
    const bool takesTexts = !function || function->registered || isTextFunction(*function);
    for (SqlValExp* argument : node.arguments)
      expression(*argument, takesTexts ? Within::kTextArgument : Within::kCallOrCase);
    usage_ = usage;
    validateScalarFunctionResultType(node);
    if (mayMap) mapScalarFunctionAsColumn(exp);
  }

  // Turns F(c) into a reference to one more column of c's table, which has the name c and the
  // `elementText` F. All calls of F on c share it.
  void mapScalarFunctionAsColumn(SqlValExp& exp) {
    const NarrowText function = exp.call->name;
    TRACE(TM_INFORMATION, "Called to map Scalar function:%s as column.", function);
    SqlValExp& argument = *exp.call->arguments.front();
    SqlColNode* reference = argument.column();
    if (!reference || reference->isCorrelated()) return;
    SqlTableNode& table = *reference->table;
    SqlColNode& base = *table.columns[reference->columnNumber];
    if (table.query || reference->arrayIndex != kNotSet || !base.elementText.empty() ||
        argument.negated) {
      // It stays a call, so the plain column is needed after all.
      return bindColumn(*reference, table, base, usage_);
    }
    SqlColNode* mapped = table.columns.find([&](SqlColNode* column) {
      return sameName(column->name, base.name) && sameName(column->elementText, function);
    });
    if (!mapped) {
      mapped = v_.tree.make<SqlColNode>(base);
      mapped->usage = 0;
      mapped->elementText = function;
      mapped->type = typeOfCall(v_.tree, *exp.call);
      addColumn(v_.tree, table, mapped);
    }
    reference->elementText = function;
    bindColumn(*reference, table, *mapped, usage_);
    exp.type = SqlExpType::kVal;
    exp.call = nullptr;
    exp.value = argument.value;
    TRACE(TM_INFORMATION, "Scalar function:%s has been mapped as column.", function);
  }

  Validation& v_;
  const Scope& scope_;
  const Place place_;
  const Rules& rules_;
  uint16_t usage_ = rules_.usage;
  bool inSetFunction_ = false;
};

}  // namespace

void validateExpression(Validation& v, const Scope& scope, SqlValExp& exp, Place place) {
  ExpressionValidator(v, scope, place).expression(exp, ExpressionValidator::Within::kClause);
}

void validateCondition(Validation& v, const Scope& scope, SqlLogicExp* exp, Place place) {
  if (exp)
    ExpressionValidator(v, scope, place).condition(exp, ExpressionValidator::Within::kClause);
}

SqlValExp* selectItemNamed(const SqlStmtNode& stmt, const SqlColNode& reference) {
  if (reference.qualifier || reference.arrayIndex != kNotSet) return nullptr;
  return stmt.selectList.find(
      [&](SqlValExp* item) { return sameName(item->name, reference.name); });
}

void describeMarker(SqlParam& marker, const SqlTypeInfo& type, int kind) {
  marker.kind = kind;
  marker.type = type.code;
  marker.nullable = type.nullable;
  marker.length = type.length;
  marker.precision = type.precision;
  marker.scale = type.scale;
  marker.compared = false;
}

}  // namespace engine
