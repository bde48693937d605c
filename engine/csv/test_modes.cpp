// Errors on request, and printouts of what the engine offers a provider.
#include "engine/csv/test_modes.h"

#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "engine/tree/print.h"

namespace engine {
namespace {

// One long error ends just below the length of a message buffer, the other beyond it.
[[noreturn]] void failWithLongText(size_t letters, const char* end) {
  constexpr int kNativeError = 99;
  // The text goes to the error list here, as the exception itself carries none.
  damdrv_addError(nullptr, nullptr, Message::General, kNativeError,
                  "Start" + std::string(letters, 'A') + end);
  throw Failure{};
}

}  // namespace

// Returns normally when the mode asks for no error, so it can be called whatever the mode is.
void failOnPurpose(TestMode mode, int type) {
  // The text has 5 + 2010 + 4 = 2019 characters.
  if (mode == TestMode::kLongError) failWithLongText(2010, "End.");
  // "End." finishes at character 5 + 2039 + 4 = 2048, and "Extra" takes the text to 2053. A cut at
  // 2048 would lose exactly that word.
  if (mode == TestMode::kTooLongError) failWithLongText(2039, "End.Extra");
  if (mode == TestMode::kFailEndOfQuery && type == DAM_END_QUERY)
    failWithText(Message::CannotOpenFile, "END_QUERY error check");
  if (mode != TestMode::kManyErrors) return;
  // Ten errors, with native codes 0 to 9, are gathered before the single throw, so that one
  // failure carries them all.
  for (int code = 0; code < 10; ++code)
    damdrv_addError(nullptr, nullptr, Message::General, code,
                    formatted("Query has encountered error:%d", code));
  throw Failure{};
}

void traceComments(const SqlStmtNode& query) {
  TRACE(TM_PROVIDER_RESULT, "[CSV IP] Comments as ASCII strings:");
  for (const SqlComment* comment : query.comments)
    TRACE(TM_PROVIDER_RESULT, "Comments:<%s>", comment->narrow);
  TRACE(TM_PROVIDER_RESULT, "[CSV IP] Comments as Unicode strings:");
  for (const SqlComment* comment : query.comments)
    TRACE(TM_PROVIDER_RESULT, "Unicode Comments:<%ls>", comment->wide);
}

// Drops the word on whether the lists are partial, so a caller must not take them for the whole
// condition.
const SqlSetOfCondLists* unionListsOf(SqlStmtNode& node) {
  int partial;
  return dam_getSetOfConditionListsEx(&node, SQL_SET_UNION, nullptr, &partial);
}

const SqlSetOfCondLists* printConditionLists(SqlStmtNode& node) {
  constexpr char kRule[] = "******************************\n";
  printProgress(kRule);
  int partial = 0;
  const SqlSetOfCondLists* set =
      dam_getSetOfConditionListsEx(&node, SQL_SET_UNION, nullptr, &partial);
  // Partial lists are printed below like complete ones, but the engine has to go on testing the
  // conditions itself.
  if (!set) {
    printProgress("IP did not get any Condition list.\n");
  } else if (partial) {
    printProgress("IP gets partial Condition list. Cannot mark list as evaluated.\n");
  } else {
    // From here on the caller must apply the returned lists, or rows that fail them would get
    // through.
    dam_setOption(DAM_STMT_OPTION, &node, DAM_STMT_OPTION_SUBQUERY_CONDLISTS, DAM_PROCESSING_OFF);
    printProgress("IP gets complete Condition list. Condition list is marked evaluated by IP.\n");
  }
  // "OR" stands before each list but the first, and a null set prints nothing.
  for (int i = 0; set && i < set->lists.size(); ++i) {
    const auto& conditions = set->lists[i]->conditions;
    dump("%s%s\n", i ? "OR\n" : "",
         printConditionList({conditions.begin(), conditions.end()}, true));
  }
  printProgress(kRule);
  // Null for partial lists too, so that the caller doesn't take over a test that the engine still
  // makes.
  return partial ? nullptr : set;
}

}  // namespace engine
