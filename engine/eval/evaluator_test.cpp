// What no statement shows: chains deeper than a statement's text allows, and the evaluator's notes.
#include "engine/eval/evaluator.h"

#include <gtest/gtest.h>

#include "engine/eval/comparison.h"
#include "engine/eval/functions/call.h"
#include "engine/tree/factory.h"

namespace engine {
namespace {

// Builds expression trees node by node, without SQL text, and checks how an Evaluator walks them
// and what it keeps. The fixture holds the tree and the connection and statement over it, from
// which the tests make their evaluators. Separate tests cover the lookup of functions by name and
// the wildcards of patterns.
class EvaluatorTest : public testing::Test {
 protected:
  SqlValExp* typed(SqlValExp* e, EvalClass evalClass) {
    e->resultType.code = SQL_INTEGER;
    e->evalClass = evalClass;
    return e;
  }
  SqlValExp* number(int n) {
    return typed(makeValueExpression(tree, Value::ofInteger(n)), EvalClass::kConstant);
  }

  // The order matters: the connection is built from the tree, and the statement from both.
  XmTree tree;
  DamConn connection{tree, threadContext()};
  DamStmt statement{connection, tree};
};

TEST_F(EvaluatorTest, WalksLongChainsWithoutRecursion) {
  constexpr int kLength = 200'000;
  SqlValExp* sum = number(0);
  SqlLogicExp *leaningLeft = nullptr, *leaningRight = nullptr;
  for (int i = 1; i <= kLength; ++i) {
    sum = typed(makeValueExpression(tree, SqlExpType::kAdd, sum, number(1)), EvalClass::kPerRow);
    SqlLogicExp* isLast =
        makeLogicExpression(tree, makeCondition(tree, kOpEqual, number(i), number(kLength)));
    // Only the condition for i = 200,000 is true, and it ends up at the top of both chains. So
    // leaningRight->right has false ones alone and must be walked to its end.
    leaningLeft = makeLogicExpression(tree, SqlLogicType::kOr, leaningLeft, isLast);
    leaningRight = makeLogicExpression(tree, SqlLogicType::kOr, isLast, leaningRight);
  }
  Evaluator evaluator(statement);
  EXPECT_EQ(evaluator.evaluate(*sum, nullptr).integer, kLength);
  EXPECT_TRUE(evaluator.holds(leaningLeft, nullptr));
  EXPECT_FALSE(evaluator.holds(leaningRight->right, nullptr));
}

TEST_F(EvaluatorTest, KeepsConstantsForOneExecution) {
  SqlValExp* marker = number(1);
  const SqlCond* isTwo =
      makeCondition(tree, kOpEqual,
                    typed(makeValueExpression(tree, SqlExpType::kMul, marker, number(2)),
                          EvalClass::kConstantArithmetic),
                    number(2));
  {
    Evaluator first(statement);
    EXPECT_TRUE(first.holds(*isTwo, nullptr));
    // The product was 2 and would now be 10, but the first evaluator answers with what it has
    // kept. A new one computes 10.
    marker->value->value = Value::ofInteger(5);
    EXPECT_TRUE(first.holds(*isTwo, nullptr));
  }
  EXPECT_FALSE(Evaluator(statement).holds(*isTwo, nullptr));
}

TEST_F(EvaluatorTest, FindsEachFunctionByItsNameAndHasLostNone) {
  constexpr int kFirstFunctions = 90;
  int count = 0;
  for (auto family : {stringFunctions, numericFunctions, dateFunctions, generalFunctions}) {
    for (const SqlScalarDesc& function : family()) {
      // Compares addresses, so a second function of the same name fails here: the lookup stops at
      // the first.
      EXPECT_EQ(findScalarFunction(connection, function.name, 0), &function) << function.name;
      ++count;
    }
  }
  EXPECT_GE(count, kFirstFunctions);
}

TEST(CatalogPattern, HasWildcardsUnlessTheyAreEscaped) {
  EXPECT_TRUE(hasLikeWildcards(u"ab_"));
  EXPECT_TRUE(hasLikeWildcards(u"ab\\\\%"));
  EXPECT_FALSE(hasLikeWildcards(u"ab\\_c\\"));
}

}  // namespace
}  // namespace engine
