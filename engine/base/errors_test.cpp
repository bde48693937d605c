/*
 * Checks what reaches the error list: the limit, the numbers and texts of messages, and the order
 * in which translations are sought. Each test serves a fresh context, whose own list receives the
 * errors.
 */
#include "engine/base/errors.h"

#include <gtest/gtest.h>

#include "engine/base/context.h"
#include "platform/file.h"

namespace engine {
namespace {

struct Errors : testing::Test {
  Settings settings;
  DamTls context{settings};
  // Declared after `context` so that it is destroyed first, while the context it restores still
  // exists.
  ContextScope scope{context};
  ErrorList& errors = context.ownErrors;
};

TEST_F(Errors, AFailureLeavesItsMessageUpToTheLimit) {
  context.errorLimit = 2;
  EXPECT_THROW(fail(Message::ColumnNotFound, u"größe"), Failure);
  EXPECT_EQ(guarded(-1, []() -> int { throw std::bad_alloc(); }), -1);
  // The third error, which the limit of 2 drops.
  addError(Message::DivisionByZero);
  ASSERT_EQ(errors.size(), 2u);
  EXPECT_EQ(errors[0].sqlState + errors[0].text, "42S22Column:größe not found.");
  // 10100 plus the message's index, 25.
  EXPECT_EQ(errors[0].nativeError, 10125);
  EXPECT_EQ(errors[1].sqlState, "HY001");
}

TEST_F(Errors, IndicesWithoutARowAreGeneralErrorsAndThoseOutOfRangeAddNothing) {
  // Within 1 to 300, but without a row in the table.
  for (const int index : {194, 201, 203}) {
    EXPECT_EQ(damdrv_getErrorString(Message(index)), "General error.");
    EXPECT_EQ(sqlStateOf(Message(index)), "HY000");
  }
  for (const int index : {-1, 0, 301}) damdrv_addError(nullptr, nullptr, Message(index), 0, "x");
  EXPECT_TRUE(errors.empty());
}

TEST_F(Errors, TextsComeFromTheClientsLanguageThenTheRootThenTheTable) {
  const platform::TemporaryFolder folder;
  folder.write("root.txt", R"(root { sqlengine { 10125 {"Root %ls"} 10129 {"Root table"} } })");
  folder.write("de.txt", R"(de { sqlengine { 10125 {"Spalte %ls fehlt."} } })");
  // Needs ICU's genrb on the path. It writes into the folder "texts"; no texts.dat is made, as
  // only the name without its ending is used.
  const std::string build =
      "cd " + folder.path() + " && mkdir texts && genrb -q -d texts root.txt de.txt";
  ASSERT_EQ(std::system(build.c_str()), 0);
  settings.messageFile = folder.pathOf("texts.dat");
  context.language = "de_DE";
  EXPECT_EQ(damdrv_getErrorString(Message::ColumnNotFound), "Spalte %ls fehlt.");
  // The German bundle lacks 10129, so the root's text is found.
  EXPECT_EQ(damdrv_getErrorString(Message::TableNotFound), "Root table");
  EXPECT_EQ(damdrv_getErrorString(Message::DivisionByZero), "Division by zero.");
}

}  // namespace
}  // namespace engine
