// The two entries of the parser.
#include "engine/parse/parse.h"

#include "engine/base/masking.h"
#include "engine/base/preparation_budget.h"
#include "engine/base/trace.h"
#include "engine/parse/grammar.h"
#include "engine/provider/calls.h"
#include "engine/provider/capabilities.h"
#include "engine/tree/print.h"
#include "platform/text.h"

namespace engine {
namespace {

// The limit counts UTF-16 units, and a text of exactly that length still passes.
void checkLength(std::u16string_view text, int limit) {
  if (std::ssize(text) > limit) fail(Message::QueryTooLong, text.size(), limit);
}

// The common part of both entries. `hstmt` may be null; then negations aren't specially kept and
// no statement is dumped.
SqlStmtNode* parse(DamStmt* hstmt, XmTree& tree, std::u16string_view text, bool generated) {
  // With a comma as the locale's decimal point, 1,5 in a user's text is one number. Generated text
  // always uses the point, so there 1,5 stays a list of two.
  const bool localePoint = !generated && settings().config.localeDecimalPoint;
  TreeBuilder build(tree, text,
                    {.decimalPoint = localePoint ? settings().decimalPoint : '.',
                     .keepNegation = hstmt && isPassThroughPostProcessing(*hstmt),
                     .generated = generated});
  sql_yyparse(build);
  // A syntax error leaves `sql_yyparse` by throwing `Failure`, so the code from here on sees only
  // a completed tree.
  SqlStmtNode* root = build.root;
  root->comments = build.lexer.comments;
  root->paramCount = build.markerCount;
  // What reads as a comment may be the rest of a password with "--" in it.
  if (tracing(TM_INFORMATION) && maskStatement(text) == platform::toUtf8(text)) {
    for (const SqlComment* comment : root->comments)
      TRACE(TM_INFORMATION, "Comment=<%ls>", comment->wide);
  }
  if (root->paramCount > 0) TRACE(TM_DETAIL, "The stmt has %d paramters", root->paramCount);
  TRACE(TM_DETAIL, "Query successfuly checked...");
  if (hstmt && verbose(kVerboseStatements)) {
    dump(
        "\n*******************  Query  ****************************\nQuery:<%ls>\n"
        "********************* Parsed Query  **********************\n%s",
        maskStatement(text), printStatement(root));
  }
  return root;
}

// The parser's errors stand unless the provider takes the text, or fails with errors of its own.
SqlStmtNode* offerAsNativeCommand(DamStmt& hstmt, XmTree& tree, std::u16string_view text) {
  SqlStmtNode* command = makeStatement(tree, DAM_NATIVE_COMMAND);
  command->hstmt = &hstmt;
  // Sets the parser's errors aside, so that the provider starts with an empty list. They are
  // dropped if it accepts the command and put back if it declines.
  ErrorList refusal = std::exchange(currentErrors(), {});
  if (verifyNativeCommandSupport(hstmt, *command, text)) return command;
  currentErrors() = std::move(refusal);
  throw Failure{};
}

}  // namespace

SqlStmtNode* parseStatement(DamStmt* hstmt, XmTree& tree, std::u16string_view text) {
  TRACE(TM_CALL, "call to sql_parse_stmt(pXmTree, \"%ls\")", maskStatement(text));
  // Stands outside the `try`, so a text that is too long fails at once and is not offered to the
  // provider.
  checkLength(text, settings().config.queryMaxSize);
  try {
    return parse(hstmt, tree, text, false);
  } catch (const Failure&) {
    // Without a statement handle there is no provider to ask, and the parser's error goes to the
    // caller.
    if (!hstmt) throw;
  }
  return offerAsNativeCommand(*hstmt, tree, text);
}

// Has its own length limit and no native fallback: a failure goes straight to the caller. The cost
// is charged to the preparation budget before parsing, in proportion to the length, so repeated
// translations add up.
SqlStmtNode* parseGenerated(DamStmt* hstmt, XmTree& tree, std::u16string_view text) {
  const int limit = settings().config.translatedQueryMaxSize;
  if (std::ssize(text) > limit) fail(Message::TranslatedQueryTooLong, limit);
  PreparationBudget::spend(text.size() * PreparationBudget::kParsingCharacter);
  return parse(hstmt, tree, text, true);
}

}  // namespace engine
