// The shapes that providers see. That the rewrites keep the meaning is shown by the SQL scripts.
#include "engine/plan/rewrites.h"

#include <gtest/gtest.h>

#include "engine/parse/parse.h"
#include "engine/plan/condition_lists.h"
#include "platform/text.h"

namespace engine {
namespace {

class NormalFormTest : public testing::Test {
 protected:
  // Each list as the columns of its conditions; "none" above the limit.
  std::string listsOf(const std::string& condition, SetType type, int limit = 0) {
    SqlLogicExp* exp =
        parseStatement(nullptr, tree_, platform::toUtf16("SELECT 1 FROM t WHERE " + condition))
            ->where;
    exp = transformInCondition(tree_, transformNotExpression(tree_, exp));
    splitNotBetween(tree_, exp);
    const SqlSetOfCondLists* set = generateConditionLists(tree_, exp, type, limit);
    if (!set) return "none";
    std::string text;
    for (const SqlCondList* list : set->lists) {
      if (!text.empty()) text += ' ';
      for (const SqlCond* cond : list->conditions)
        text += platform::toUtf8(cond->left->column()->name);
    }
    return platform::toLower(text);
  }

  XmTree tree_;
};

TEST_F(NormalFormTest, DistributesInTheWrittenOrder) {
  const char* const cases[][3] = {
      {"a = 1", "a", "a"},
      {"(a = 1 OR b = 1) AND c = 1", "ab c", "ac bc"},
      {"c = 1 OR (a = 1 AND b = 1)", "ac bc", "c ab"},
      {"(a = 1 AND b = 1) OR (c = 1 AND d = 1)", "ac ad bc bd", "ab cd"},
      {"NOT (a IN (1, 2) OR b BETWEEN 1 AND 2)", "a a bb", "baa baa"},
  };
  for (const auto& [condition, intersect, united] : cases) {
    EXPECT_EQ(listsOf(condition, SetType::kIntersect), intersect) << condition;
    EXPECT_EQ(listsOf(condition, SetType::kUnion), united) << condition;
  }
}

TEST_F(NormalFormTest, MayHaveOneListMoreThanTheLimit) {
  EXPECT_EQ(listsOf("a IN (1, 2, 3)", SetType::kUnion, 2), "a a a");
  EXPECT_EQ(listsOf("a IN (1, 2, 3, 4)", SetType::kUnion, 2), "none");
}

TEST_F(NormalFormTest, GivesUpBeforeItExplodes) {
  std::string condition = "a = 0";
  for (int i = 0; i < 200; ++i) condition += " OR (a = 1 AND b = 1)";
  EXPECT_EQ(listsOf(condition, SetType::kIntersect, 1024), "none");
}

}  // namespace
}  // namespace engine
