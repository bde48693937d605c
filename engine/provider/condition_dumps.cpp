// Conditions are written as a provider reads them, through the callbacks that describe them.
#include "engine/provider/condition_dumps.h"

#include <cstdio>

#include "engine/callbacks/callbacks.h"
#include "engine/callbacks/restrictions.h"
#include "engine/provider/capabilities.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

constexpr char kStars[] = "*****************";

// One of the two parts in which the callbacks describe a condition. The members have no values
// until `read` has returned true.
struct Part {
  // `number` is 1 for the left part and 2 for the right. The type and length are dropped, as
  // `value` brings its own type for `text`.
  bool read(SqlStmtNode& node, SqlCond& condition, int number) {
    int type, length;
    return dam_describeCondEx(&node, &condition, number, &op, &data, &type, &length, &value) ==
           DAM_SUCCESS;
  }
  std::string text() const {
    // This must come first: a part without data, as the right one of a simple comparison, may have
    // no value to look into.
    if (!data) return " NULL ";
    const XoType type = value->value.type;
    if (isInteger(type) || isFloating(type)) return displayText(value->value);
    if (isBinary(type) || !isScalar(type)) return formatted("Invalid Xo Value Type:%d", type);
    return formatted("'%s'", displayText(value->value));
  }
  // An operator is a set of bits, and each that is set adds its sign. Greater and equal with the
  // number 5 give "A >  = 5".
  std::string comparison(std::u16string_view column) const {
    return formatted("%ls%s%s%s%s%s", column, op & kOpNot ? " NOT " : "", op & kOpLess ? " < " : "",
                     op & kOpGreater ? " > " : "", op & kOpEqual ? " = " : "", text());
  }

  int op;
  const void* data;
  DAM_HVAL value;
};

std::string dumpCondition(SqlStmtNode& node, SqlCond& condition) {
  Part first, second;
  // Reading a part may add errors to the statement's list. Its length is kept so that just those
  // are cut off again.
  const size_t errors = currentErrors().size();
  const char* unreadable = !first.read(node, condition, 1)    ? "left"
                           : !second.read(node, condition, 2) ? "right"
                                                              : nullptr;
  currentErrors().resize(errors);  // looking must not fail the statement
  if (unreadable) return formatted("Error getting the condition details(%s part)\n", unreadable);

  const std::u16string_view column = condition.left->column()->name;
  const bool negated = first.op & kOpNot;
  if (first.op & kOpIsNull) return formatted(negated ? "%ls IS NOT NULL" : "%ls IS NULL ", column);
  // In a LIKE the right part is the escape character and not a second comparison, so this has to
  // be decided before `second.op` is looked at.
  if (first.op & kOpLike)
    return formatted("%ls%s LIKE %s%s", column, negated ? " NOT " : "", first.text(),
                     second.data ? " ESCAPE " + second.text() : "");
  // Two operators make a range: from 1 to 9 is written as "( A >  = 1 AND A <  = 9 )".
  if (!second.op) return first.comparison(column);
  return formatted("( %s AND %s )", first.comparison(column), second.comparison(column));
}

std::string dumpConditionList(SqlStmtNode& node, const SqlCondList& list) {
  std::string text;
  for (SqlCond* condition : list.conditions) {
    if (!text.empty()) text += list.type == ListType::kAnd ? " AND " : " OR ";
    text += dumpCondition(node, *condition);
  }
  return text + "\n";
}

// The lists are numbered from 1. A union joins them by OR, any other set by AND, while each list
// has a joining word of its own.
std::string dumpConditionSets(SqlStmtNode& node, const SqlSetOfCondLists& set) {
  std::string text;
  for (int i = 0; i < set.lists.size(); ++i) {
    if (i > 0) text += set.type == SetType::kUnion ? "OR " : "AND ";
    text += formatted("Condition List:%d\n%s", i + 1, dumpConditionList(node, *set.lists[i]));
  }
  return text;
}

// `body` must end with a line break, as the closing stars follow it directly. The list and set
// texts do.
void dumpFramed(std::string_view entry, std::string_view heading, const std::string& body) {
  dump("%s %s() %s\n%s%s%s%s%s\n", kStars, entry, kStars, heading, body, kStars, kStars, kStars);
}

}  // namespace

std::string columnHeading(const SqlColNode* column) {
  return formatted("Column:<%ls>\n", column ? column->name.c_str() : u"NULL");
}

void dumpSet(std::string_view entry, SqlStmtNode& node, std::string_view heading,
             const Restriction& result) {
  // Unlike a null list in dumpList, a missing set is reported, with a note if the result is
  // partial.
  if (!result.set)
    return dump("%s %s() - Returns empty conditions  %s\n%s", kStars, entry, kStars,
                result.partial ? "Partial List is being returned.\n" : "");
  dumpFramed(entry, heading,
             formatted("%sSet of Condition Lists:\n%s",
                       result.partial ? "Partial List is being returned:\n" : "",
                       dumpConditionSets(node, *result.set)));
}

void dumpList(std::string_view entry, SqlStmtNode& node, std::string_view heading,
              const SqlCondList* list) {
  if (list) dumpFramed(entry, heading, "Condition List:\n" + dumpConditionList(node, *list));
}

// The callbacks are called as a provider would call them and their results are dropped, since what
// counts here is the dump that they write.
void debugConditionsPrompt(SqlStmtNode& node) {
  // The provider sees its conditions as a union of lists only if it supports that, so the prompt
  // has to ask for the same form.
  const bool unionSets =
      isProviderTableOperationSupported(*node.hstmt, node, kSupportUnionConditionLists);
  const char* prompt =
      "\nDebug Mode for checking conditions accessible to IP is enabled.\n"
      "Enter the name of the column or <all>. Hit enter to continue execution\n\nDebug >";
  for (char line[DAM_NAME_SIZE];; prompt = "DEBUG >") {
    std::fputs(prompt, stdout);
    std::fflush(stdout);
    // The end of the input counts as an empty line, so that a process without a terminal goes on
    // instead of asking forever.
    if (!std::fgets(line, sizeof line, stdin)) return;
    // Without a line break in the buffer this only overwrites the closing zero.
    line[std::strcspn(line, "\n")] = 0;
    if (!line[0]) return;
    // Any text that names no column lands in the other branch. That is how <all> works, and a
    // mistyped name shows all conditions too.
    if (DAM_HCOL column = dam_getCol(&node, line)) {
      dam_getRestrictionList(&node, column);
    } else {
      dam_getSetOfConditionListsEx(&node, unionSets ? SQL_SET_UNION : SQL_SET_INTERSECT, nullptr,
                                   nullptr);
    }
  }
}

}  // namespace engine
