// The one validator of expressions and conditions. It binds columns and functions, validates
// subqueries, and gives every node its type and class, operands first. What a clause allows, and
// the words in which it refuses the rest, is the table below.
#include "engine/base/strings.h"
#include "engine/eval/functions/function_table.h"
#include "engine/tree/copy.h"
#include "engine/tree/interval.h"
#include "engine/validate/validate.h"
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
  std::string_view advice = {};  // its row in the table

  template <class... Arguments>
  void raise(const Arguments&... arguments) const {
    if (recordedAs == Message::NoError) return;
    const std::string pattern = ownText ? ownText : damdrv_getErrorString(text);
    failWithText(recordedAs, advised(formatted(pattern, arguments...), advice));
  }
};

struct Rules {
  const char* clause = "";
  uint16_t usage = kUsedInResult;
  bool seesOuterColumns = false;
  bool lendsColumns = false;  // to its subqueries
  Refusal setFunction, setFunctionAsOperand, column, marker, subquery;
  Refusal interval, loneInterval, intervalField, caseExpression;
};

using enum Message;
constexpr Refusal plain(Message message, std::string_view advice = {}) {
  return {message, message, nullptr, advice};
}
constexpr Refusal worded(const char* text, std::string_view advice = {}) {
  return {FreeText, NoError, text, advice};
}
constexpr Refusal kInvalidValue{General, NoError, "dam_validate_val_exp() Invalid value type:%d."};
constexpr Refusal kNoInterval{General, NoError, kInvalidValue.ownText, "INTERVAL"};

constexpr Rules searchRules(uint16_t usage) {
  return {
      .usage = usage,
      .seesOuterColumns = true,
      .lendsColumns = true,
      .setFunction = {IntervalOutsideDateExpression, SetFunctionInCondition, nullptr, "WHERE SUM"},
      .loneInterval = plain(IntervalOutsideDateExpression),
      .intervalField = {IntervalOutsideDateExpression, IntervalFieldMissingToo}};
}

// In the order of Place: select list, WHERE, ON, SET, GROUP BY, HAVING, ORDER BY, VALUES.
constexpr Rules kRules[] = {
    {.lendsColumns = true,
     .setFunctionAsOperand = plain(SetFunctionInExpression, "EXPRESSION SUM"),
     .marker = {SetFunctionInExpression, MarkerOrSubqueryInSelectList, nullptr, "SELECT MARKER"},
     .subquery = {SetFunctionInExpression, MarkerOrSubqueryInSelectList, nullptr,
                  "SELECT SUBQUERY"},
     .loneInterval = {SetFunctionInExpression, IntervalOutsideDateExpression},
     .intervalField = {SetFunctionInExpression, IntervalFieldMissing}},
    searchRules(kUsedInCondition),
    searchRules(kUsedInCondition),
    searchRules(kUsedInSetValue),
    {.clause = "GROUP BY",
     .setFunction = worded("Invalid syntax. Aggregate functions are not allowed in GROUP BY"),
     .marker = worded("Invalid syntax. Parameters and Subquery are not allowed in GROUP BY"),
     .subquery = worded("Invalid syntax. Parameters and Subquery are not allowed in GROUP BY"),
     .interval =
         worded("Invalid syntax. Interval literals are not allowed in GROUP BY", "GROUP BY CASE"),
     .caseExpression = plain(CaseInGroupBy, "GROUP BY CASE")},
    {.clause = "HAVING",
     .lendsColumns = true,
     .setFunctionAsOperand = plain(SetFunctionInExpression, "EXPRESSION SUM"),
     .interval = kNoInterval,
     .caseExpression = {General, NoError,
                        "Unsupported syntax. CASE expression is not allowed in HAVING",
                        "HAVING CASE"}},
    {.setFunctionAsOperand = plain(NestedSetFunctionInOrderBy, "ORDER BY SUM"),
     .marker = worded("Invalid syntax. Parameters and Subquery are not allowed in ORDER BY"),
     .subquery = worded("Invalid syntax. Parameters and Subquery are not allowed in ORDER BY"),
     .interval =
         worded("Invalid syntax. Interval literals are not allowed in ORDER BY", "ORDER BY CASE"),
     .caseExpression = plain(CaseInOrderBy, "ORDER BY CASE")},
    {.setFunction = plain(SetFunctionInInsertList),
     .column = {SetFunctionInInsertList, ColumnInInsertList},
     .subquery = kInvalidValue,
     .interval = kNoInterval,
     .caseExpression = {General, NoError,
                        "Unsupported syntax. CASE expression is not allowed in VALUES"}},
};

// What a marker is described with when nothing tells its type.
constexpr SqlTypeInfo kUntypedMarker{
    .code = SQL_VARCHAR, .length = 255, .precision = 255, .nullable = 1};
constexpr SqlTypeInfo kMarkerBesideDate{.code = SQL_TIMESTAMP,
                                        .length = 16,
                                        .precision = kTimestampSize,
                                        .scale = kTimestampScale,
                                        .nullable = 1};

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
    const MarkerGroups groups = freeComparedMarkers(v_, conditions);
    const bool keptTexts = std::exchange(keepsTexts_, false);
    for (const SqlCond* cond : conditions) {
      const bool existence = cond->op & (kOpExists | kOpUnique);
      for (SqlValExp* operand : {cond->left, cond->right, cond->third}) {
        if (operand) expression(*operand, existence ? Within::kExistence : within);
      }
    }
    keepsTexts_ = keptTexts;
    for (const SqlCond* cond : conditions) freeBesideMadeText(*cond);
    const bool isOfGroup = !scope_.stmt.groupBy.empty() && !inSetFunction_ &&
                           place_ != Place::kWhere && place_ != Place::kOn;
    for (SqlCond* cond : conditions) {
      takeSumsAsNumbers({cond->left, cond->right, cond->third});
      compareAsNumbers(v_, *cond, isOfGroup);
    }
    shareComparisonTypes(groups);
  }

  void takeSumsAsNumbers(const std::vector<SqlValExp*>& compared) const {
    const auto isOne = [](auto* each) { return each && isNumber(each->resultType.code); };
    if (std::ranges::none_of(compared, isOne)) return;
    for (SqlValExp* each : compared)
      if (each) takeSumAsNumber(v_, *each);
  }

  // LEFT(code, 2) = 5 and code > 5 compare numbers, but code = 5 texts. So only a column that isn't
  // ordered tells what a marker is.
  void freeBesideMadeText(const SqlCond& cond) const {
    const bool isOrder = cond.op & kOpOrder;
    const auto isMadeText = [&](const SqlValExp* side) {
      return side && isText(side->resultType.code) && side->evalClass != EvalClass::kConstant &&
             (isOrder || side->evalClass != EvalClass::kColumn);
    };
    if (cond.op & kOpLike || !(isMadeText(cond.left) || isMadeText(cond.right))) return;
    for (SqlValExp* side : {cond.left, cond.right, cond.third}) {
      if (!side || !side->holds(SqlValType::kParam)) continue;
      freeMarker(v_, side->value->param);
      generateValueType(v_.tree, *side);
    }
  }

  void expression(SqlValExp& exp, Within within) {
    // The comparisons that spell out an IN list share their left operand.
    if (exp.evalClass != EvalClass::kUnknown) return;
    if (exp.setFunctions) checkSetFunction(exp, within);
    const bool wasInSetFunction = std::exchange(inSetFunction_, inSetFunction_ || exp.setFunctions);
    switch (exp.type) {
      case SqlExpType::kVal: value(exp, within); break;
      case SqlExpType::kScalar: call(exp, within); break;
      case SqlExpType::kCase: caseExpression(exp, within); break;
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
    SqlValExp& first = *chain.front()->left;
    // SET day = ? + ? can't join '2024-02-01' and '3', which would make the 13th.
    const bool movesDate = first.holds(SqlValType::kParam) && isDateTime(first.value->param.type);
    // Of a * b / c + d, the first three are parts of the quotient.
    const bool wasInQuotient = inQuotient_;
    auto quotients = std::ranges::count(chain, SqlExpType::kDiv, &SqlValExp::type);
    inQuotient_ |= quotients > 0;
    expression(first, Within::kArithmetic);
    for (SqlValExp* link : chain) {
      expression(*link->right, Within::kArithmetic);
      quotients -= link->type == SqlExpType::kDiv;
      inQuotient_ = wasInQuotient || quotients > 0;
      const bool joinsTexts = !movesDate && link->type == SqlExpType::kAdd &&
                              isText(link->left->resultType.code) &&
                              isText(link->right->resultType.code);
      if (!joinsTexts)
        for (SqlValExp* operand : {link->left, link->right}) takeAsNumber(v_, *operand);
      finish(*link);
    }
  }

  void caseExpression(SqlValExp& exp, Within within) {
    const SqlCase& node = *exp.caseExp;
    rules_.caseExpression.raise(SqlExpType::kCase);
    const bool wasInCase = std::exchange(inCase_, true);
    if (node.operand) expression(*node.operand, Within::kCallOrCase);
    for (SqlCaseWhen* when : node.whens) {
      when->match ? expression(*when->match, Within::kCallOrCase)
                  : condition(when->condition, Within::kCallOrCase);
      expression(*when->result, Within::kCallOrCase);
    }
    if (node.otherwise) expression(*node.otherwise, Within::kCallOrCase);
    inCase_ = wasInCase;
    if (node.operand) {
      std::vector<SqlValExp*> compared{node.operand};
      for (SqlCaseWhen* when : node.whens) compared.push_back(when->match);
      takeSumsAsNumbers(compared);
    }
    takeAsNumbersIfOneIs(resultsOfChoice(exp));
    describeAsDatesIfOneIs(resultsOfChoice(exp), within);
  }

  // For values of which one is given or compared with another.
  void takeAsNumbersIfOneIs(const std::vector<SqlValExp*>& values) const {
    if (std::ranges::any_of(values, [](auto* value) { return isNumber(value->resultType.code); }))
      for (SqlValExp* value : values) takeAsNumber(v_, *value);
  }

  // So that a text beside a date comes as the date that it says, with its time of day. If all the
  // others are DATEs, it may be one, too.
  void describeAsDatesIfOneIs(const std::vector<SqlValExp*>& values, Within within) const {
    if (keepsTexts_ && within != Within::kArithmetic) return;
    SqlTypeInfo type = kMarkerBesideDate;
    type.code = 0;
    for (const SqlValExp* value : values)
      if (hasDate(value->resultType.code)) type.code = std::max(type.code, value->resultType.code);
    if (!type.code) return;
    for (SqlValExp* value : values) {
      if (!value->holds(SqlValType::kParam) || value->value->param.typedByValue) continue;
      describeMarker(value->value->param, type);
      value->value->param.compared = true;
    }
  }

  void value(SqlValExp& exp, Within within) {
    SqlValNode& node = *exp.value;
    if (node.column) {
      column(exp, within);
    } else if (node.query) {
      subquery(*node.query, within);
    } else if (node.type == SqlValType::kParam) {
      rules_.marker.raise();
      node.param.inQuotient = inQuotient_;
      if (within == Within::kArithmetic || within == Within::kCallOrCase)
        freeMarker(v_, node.param);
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
    if (validateColumn(v_, scope_, reference, usage_, rules_.seesOuterColumns) ||
        bindDottedName(reference)) {
      if (reference.outerJoinMarker && !(place_ == Place::kWhere && scope_.stmt.isQuery()))
        refuseOuterJoinMarker();
      // CASE compares a text that a view computes as it does a column, so the view can't be merged.
      SqlTableNode& table = *reference.table;
      if (inCase_ && table.query && isText(reference.type.code))
        table.columns[reference.columnNumber]->usage |= kUsedInCondition;
      if (reference.arrayIndex != kNotSet && !isArray(reference.type.code)) {
        fail(ArrayReferenceOnColumn, reference.name);
      }
    } else if (!replaceBySelectItem(exp, within) && !validateColumnAsScalarFunction(exp) &&
               !replaceByTruthValue(exp)) {
      refuseColumn(reference);
    }
  }

  [[noreturn]] void refuseColumn(const SqlColNode& reference) const {
    const auto isMeant = [&](const SqlTableNode* table) {
      return sameName(reference.qualifier->name, table->visibleName());
    };
    bool hasTable = !reference.qualifier;
    for (const Scope* scope = &scope_; scope && !hasTable; scope = scope->outer)
      hasTable = std::ranges::any_of(scope->tables, isMeant);
    const std::u16string quoted = u'"' + std::u16string(reference.name) + u'"';
    const std::string clause = rules_.clause;
    SqlValExp* const item = selectItemNamed(scope_.stmt, reference);
    refuse(clause.empty() ? ColumnNotFound : InvalidColumn,
           !hasTable                           ? "NAME WITHOUT TABLE"
           : item && place_ == Place::kGroupBy ? adviceToGroup(*item)
           : item                              ? "ALIAS IN " + (clause.empty() ? "WHERE" : clause)
           : v_.hstmt.text.find(quoted) != v_.hstmt.text.npos ? "NAME OR TEXT"
                                                              : "",
           reference.name, clause);
  }

  // A survey may have a column q1.a, also as w.q1.a.
  bool bindDottedName(SqlColNode& reference) {
    const SqlTableNode* const start = reference.qualifier;
    if (!start || !start->qualifier.empty()) return false;
    SqlColNode& whole = *v_.tree.make<SqlColNode>(reference);
    whole.qualifier = start->owner.empty() ? nullptr : makeTable(v_.tree, start->owner);
    whole.name = {v_.tree, platform::toUtf16(formatted("%ls.%ls", start->name, reference.name))};
    if (!validateColumn(v_, scope_, whole, usage_, rules_.seesOuterColumns)) return false;
    reference = whole;
    return true;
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
    call(exp, Within::kClause);
    return true;
  }

  // TRUE and FALSE are 1 and 0 where no column is called so.
  bool replaceByTruthValue(SqlValExp& exp) const {
    const SqlColNode& reference = *exp.column();
    const bool isTrue = sameName(reference.name, u"TRUE");
    if (reference.qualifier || !(isTrue || sameName(reference.name, u"FALSE"))) return false;
    exp.value = makeValueExpression(v_.tree, Value::ofInteger(isTrue, SQL_INTEGER))->value;
    return true;
  }

  void call(SqlValExp& exp, Within within) {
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
    const bool takesTexts = !function || function->registered || function->takesTexts();
    const bool tookTexts = std::exchange(keepsTexts_, keepsTexts_ || takesTexts);
    for (SqlValExp* argument : node.arguments)
      expression(*argument, takesTexts ? Within::kTextArgument : Within::kCallOrCase);
    keepsTexts_ = tookTexts;
    usage_ = usage;
    const std::vector<SqlValExp*> given = resultsOfChoice(exp);
    takeArgumentsAsNumbers(node, given);
    describeAsDatesIfOneIs(given, within);
    const bool makesNumber =
        function && function->result == ResultIs::kConverted && isNumber(node.resultType);
    for (int i = 0; function && i < node.arguments.size(); ++i)
      if (makesNumber || function->takesNumber(i)) takeSumAsNumber(v_, *node.arguments[i]);
    validateScalarFunctionResultType(exp);
    if (mayMap) mapScalarFunctionAsColumn(exp);
  }

  // For IFNULL and DECODE, which give one of the values `given` and may compare the others.
  void takeArgumentsAsNumbers(const SqlScalarCall& node,
                              const std::vector<SqlValExp*>& given) const {
    if (given.empty()) return;
    std::vector<SqlValExp*> compared;
    for (int i = 0; i < node.arguments.size(); ++i)
      if (!node.function->mayGive(i, node.arguments.size())) compared.push_back(node.arguments[i]);
    // DECODE compares in the type of the first two.
    if (compared.size() > 1 &&
        (isNumber(compared[0]->resultType.code) || isNumber(compared[1]->resultType.code)))
      takeAsNumbersIfOneIs(compared);
    // The first result tells the type. An INTEGER takes 0.5 from a number, but from no text. And
    // SET zip = IFNULL(?, 0) stores 00501 as it is.
    if (isInteger(given.front()->resultType.code) || (compared.empty() && !keepsTexts_))
      takeAsNumbersIfOneIs(given);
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
      mapped->type = typeOfCall(v_.tree, exp);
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
  bool inCase_ = false;
  bool inQuotient_ = false;
  // As they were given. PHP sends a text as its marker is described: a date would lose its form.
  bool keepsTexts_ = place_ == Place::kSetValue || place_ == Place::kValues;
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

}  // namespace engine
