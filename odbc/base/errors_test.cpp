// Posting, the keeping rules, parameters and message texts.
#include "odbc/base/errors.h"

#include <gtest/gtest.h>

#include <thread>

#include "odbc/base/test_support.h"

namespace odbc {
namespace {

// Checks what an error list ends up holding after posts, and which text a message id yields. A
// CapturedErrors collects what is posted while it is in scope, and taking its states or texts
// empties it for the next step. The keeping rules get one fixed input: two warnings, an error, a
// warning and an error.
void postMixture() {
  for (const char kind : std::string_view("wwEwE")) {
    kvPost(kind == 'w' ? Severity::kWarning : Severity::kError,
           kind == 'w' ? SqlState::k01004 : SqlState::kHY000, message::kDefault);
  }
}

TEST(Errors, NothingIsKeptAfterTheFirstErrorUnlessAllIs) {
  CapturedErrors errors;
  postMixture();
  EXPECT_TRUE(kvPostError(message::kNumberTooLarge).addParam("1").isNull());
  EXPECT_EQ(errors.status(), KvErrorList::Status::kErrorsAndWarnings);
  EXPECT_EQ(errors.takeStates(), "01004|01004|HY000");

  errors.keepAll = true;
  postMixture();
  // The record at 1 isn't touched; those at 2 to 4 become warnings, so neither error is left for
  // status().
  errors.demoteFrom(1);
  EXPECT_EQ(errors.status(), KvErrorList::Status::kWarnings);
  errors.moveLastTo(0);
  EXPECT_EQ(errors.takeStates(), "HY000|01004|01004|HY000|01004");
}

TEST(Errors, OnlyTheMessagesOwnMarkersAreFilled) {
  CapturedErrors errors;
  // The first parameter itself contains "%s2", which must survive when the second one is filled
  // in.
  kvPostError(message::kCannotRenameFile).addParam("%s2 ä").addParam(u"b");
  kvLastErrorAppend(" %d1");
  kvContinueError(message::kInColumn).addParam(-7);
  EXPECT_EQ(errors.takeTexts(), "Cannot rename '%s2 ä' to 'b'. %d1 Error in column -7.");

  // "%s1" takes its parameter twice, the tenth goes to "%sx10", and "%d2" stays because the second
  // parameter is text.
  KvParamStringW text(u"%s1%s1 %sx10 %d2");
  for (int i = 0; i < 10; ++i) text.addParam(i == 9 ? u"ten" : u"x");
  EXPECT_EQ(text.text(), u"xx ten %d2");
}

TEST(Errors, RunningOutOfMemoryTakesThePlaceOfTheFirstError) {
  struct Exhausted : CapturedErrors {
    std::u16string messageText(MessageId id) override {
      // Throwing here stands for a failed allocation while the text of a post is fetched.
      return id == message::kDiskFull ? throw std::bad_alloc() : kvLookupMessage(id);
    }
  } errors;
  kvPostWarning(message::kDataTruncated);
  kvPostError(message::kNumericOverflow);
  EXPECT_TRUE(kvPostError(message::kDiskFull).isNull());
  EXPECT_EQ(kvLastErrorId(), 30190);
  EXPECT_EQ(kvLastError()->getTextA(), "Out Of Memory");
  // This removes the out-of-memory record. The overflow error doesn't come back, since its place
  // was taken.
  kvDiscardLastError();
  EXPECT_EQ(errors.takeTexts(), "Data Truncated.");
}

TEST(Errors, EachThreadAndEachScopePostsIntoItsOwnList) {
  EXPECT_TRUE(kvPostError(message::kDiskFull).isNull());
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 8; ++thread) {
    threads.emplace_back([thread] {
      CapturedErrors outer;
      for (int round = 0; round < 500; ++round) {
        kvPostError(message::kFileIoError).addParam(thread);
        // Writing to the null record is allowed, and eight threads can do it at once because each
        // has its own.
        kvPostError(message::kDiskFull).state = SqlState::kHY000;  // the null record
        {
          CapturedErrors inner;
          kvPostError(message::kDiskFull);
        }
        ASSERT_EQ(kvThreadErrorList(), &outer);
        ASSERT_EQ(outer.takeTexts(),
                  "Error (" + std::to_string(thread) + ") on input or output to a file.");
      }
    });
  }
}

TEST(Messages, TheCatalogueGoesBeforeTheTableAndTheTableBeforeTheNumber) {
  EXPECT_EQ(kvLookupMessageA(kvDefaultMessage(SqlState::kHYC00)),
            "Optional feature not implemented.");
  EXPECT_EQ(kvLookupMessageA(kvDefaultMessage(SqlState::kS1094)), "E268");
  // An id without a row would read "E1200", so this one has a row that yields an empty text.
  EXPECT_EQ(kvLookupMessageA(1200), "");
  kvSetMessageCatalog([](MessageId id) {
    return id == message::kDiskFull ? std::optional(std::u16string(600, u'x')) : std::nullopt;
  });
  EXPECT_EQ(kvLookupMessage(message::kDiskFull), std::u16string(511, u'x'));
  EXPECT_EQ(kvLookupMessageA(message::kUnknownCodePage), "Unknown codepage. ");
  kvSetMessageCatalog(nullptr);
}

}  // namespace
}  // namespace odbc
