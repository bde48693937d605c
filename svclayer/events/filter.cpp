// A filter is compiled into steps in postfix order, which work on a stack of truth values:
// "A or not B and C" becomes A, B, not, C, and, or. So however long a filter is, running it needs
// no recursion.
#include "svclayer/events/filter.h"

#include <algorithm>
#include <bitset>
#include <charconv>
#include <cstring>
#include <variant>
#include <vector>

#include "platform/text.h"

namespace svclayer {
namespace {

using Connective = EventFilter_Connective;

// Bounds the recursion of the parser, and through kMaxWaitingValues also the size of the stack in
// EventFilter_Accepts, which is 3 * 101 + 1 = 304 values.
constexpr size_t kMaxNesting = 100;
// At each depth, one value may wait for each of the three binary operations.
constexpr size_t kMaxWaitingValues = 3 * (kMaxNesting + 1) + 1;

struct Operand {
  enum Kind { kVariable, kInteger, kText } kind;
  // Of an integer; of a variable, what it stands for.
  int64_t number = 0;
  std::string text = {};
};

// `outcomes` is a set of bits: less and equal together mean "at most". kContains is no such set
// and is recognised by comparing the whole number.
struct Comparison {
  Operand left, right;
  int outcomes;
};

using Step = std::variant<Comparison, Connective>;

// Returns a pointer into the table itself, or null if no row has the word, in whatever case it is
// written.
template <typename Words>
auto* findWord(const Words& words, std::string_view text) {
  const auto found = std::ranges::find_if(
      words, [&](const auto& row) { return platform::equalsIgnoreCase(row.word, text); });
  return found == std::end(words) ? nullptr : &*found;
}

// Parses by recursive descent with one token of lookahead: token_ and kind_ describe the token not
// yet used. Each method appends its steps after those of its operands, and that alone makes the
// postfix order.
class Parser {
 public:
  explicit Parser(const char* text) : start_(text), token_{text} { advance(); }

  std::vector<Step> parse() {
    // Text that is empty or blank gives no steps at all. Any token left over after a whole
    // expression, such as a second closing parenthesis, is an error.
    if (kind_ != kEventFilter_End) expression(Connective::kOr, 0);
    if (kind_ != kEventFilter_End) fail();
    return std::move(steps_);
  }

 private:
  void advance() { kind_ = EventFilter_NextToken(&token_); }
  [[noreturn]] void fail() const {
    // Gives the place of the current token, counted from 1: for two blanks and a stray ")" it is
    // 3. So fail() must be called before advancing past the culprit.
    throw AdminError(kBREMDM_ERR_SYNTAX_AT, std::to_string(token_.text.data() - start_ + 1));
  }

  // Uses up the token only if it matches. Otherwise it stays for a caller that handles a looser
  // operation.
  const Connective* takeConnective(Connective::Operation operation) {
    const Connective* word = findWord(kEventFilter_Connectives, token_.text);
    if (!word || word->operation != operation) return nullptr;
    advance();
    return word;
  }

  // All that binds at least as tightly as `operation`.
  void expression(Connective::Operation operation, size_t depth) {
    // The enumeration must run from the loosest operation, kOr, to the tightest, kNot, since
    // adding 1 leads to the next level and kNot ends the descent.
    if (operation == Connective::kNot) return negation(depth);
    const auto tighter = Connective::Operation(operation + 1);
    expression(tighter, depth);
    // A loop rather than recursion on the right, so equal operations group from the left, "A or B
    // or C" giving A, B, or, C, or, and a long chain adds no depth.
    while (const Connective* word = takeConnective(operation)) {
      expression(tighter, depth);
      steps_.emplace_back(*word);
    }
  }

  void negation(size_t depth) {
    const Connective* negating = nullptr;
    // Pairs cancel out: "not not A" leaves no step, and three give one. A long run of them needs
    // no recursion either.
    while (const Connective* word = takeConnective(Connective::kNot))
      negating = negating ? nullptr : word;
    if (kind_ == kEventFilter_Open) {
      // Depth starts at 0, so 100 parentheses may be open at once and the 101st fails.
      if (depth == kMaxNesting) fail();
      advance();
      expression(Connective::kOr, depth + 1);
      if (kind_ != kEventFilter_Close) fail();
      advance();
    } else {
      Operand left = operand();
      const auto* comparison = findWord(kEventFilter_Comparisons, token_.text);
      if (!comparison) fail();
      advance();
      steps_.emplace_back(Comparison{std::move(left), operand(), comparison->outcomes});
    }
    // Comes after the steps of what it negates, as it flips the value they leave on the stack.
    if (negating) steps_.emplace_back(*negating);
  }

  Operand operand() {
    const std::string_view text = token_.text;
    Operand result{Operand::kInteger};
    if (kind_ == kEventFilter_Quoted) {
      // The token still has its quotes. A missing closing one fails here; the length is checked
      // because a lone quote also ends with a quote.
      if (text.size() < 2 || !text.ends_with('"')) fail();
      result = {Operand::kText, 0, EventFilter_Unquote(text)};
    } else if (text.starts_with("${") && text.ends_with('}')) {
      result = {Operand::kVariable, variableId(text)};
    } else {
      const auto [end, error] = std::from_chars(text.begin(), text.end(), result.number);
      // The whole token must be a number that fits 64 bits, so "12x" fails, as does one that is
      // too large. A parenthesis, a comma or the end of the text in place of an operand is
      // rejected here too.
      if (error != std::errc() || end != text.end()) fail();
    }
    advance();
    return result;
  }

  const char* const start_;
  EventFilter_Token token_;
  EventFilter_TokenKind kind_;
  std::vector<Step> steps_;
};

using Value = std::variant<int64_t, std::string_view>;

// Doubles and binary values are compared as text, and types not listed are read as integers. The
// text may be a temporary, so `test` must not keep the view.
template <typename Test>
bool testAttribute(const BREM_Attr* attribute, Test test) {
  switch (attribute->type) {
    case kBREM_TYPE_STRING: return test(Value(std::string_view(BREM_Attr_GetString(attribute))));
    case kBREM_TYPE_DOUBLE:
    case kBREM_TYPE_BINARY: return test(Value(valueText(attribute)));
  }
  return test(Value(BREM_Attr_GetInteger(attribute)));
}

// Whether any value that the operand has in the event passes the test.
template <typename Test>
bool anyValue(const Operand& operand, const EventView& event, Test test) {
  if (operand.kind == Operand::kInteger) return test(Value(operand.number));
  if (operand.kind == Operand::kText) return test(Value(operand.text));
  // An event's attributes as a whole have many values, and the test is tried on one after the
  // other until one passes.
  switch (operand.number) {
    case kBREV_FIELD_EVENTID: return test(Value(event.id));
    case kBREV_FIELD_SERVICENAME: return test(Value(event.source));
    case kBREV_FIELD_TIMESTAMP: return test(Value(event.time));
    case kBREV_FIELD_ATTRIBUTES:
    case kBREV_FIELD_EVENT:
      for (const BREM_Attr* each = BREM_AttrList_GetFirst(event.attributes); each;
           each = BREM_AttrList_GetNext(event.attributes, each))
        if (testAttribute(each, test)) return true;
      return false;
  }
  const BREM_Attr* attribute = event.find(operand.number);
  // An attribute the event lacks passes no test, so any comparison with it is false, even one for
  // inequality, and "not" before that comparison makes it true.
  return attribute && testAttribute(attribute, test);
}

// The result may point into `digits`, which must therefore outlive it. An int64_t takes at most 20
// characters with its sign, so the callers' 24 are enough.
std::string_view bytesOf(const Value& value, std::span<char> digits) {
  if (const auto* text = std::get_if<std::string_view>(&value)) return *text;
  char* start = digits.data();
  return {start, std::to_chars(start, start + digits.size(), std::get<int64_t>(value)).ptr};
}

bool compare(const Value& left, const Value& right, int outcomes) {
  using enum EventFilter_Comparison::Outcome;
  const auto holds = [&](auto order) {
    return (outcomes & (order < 0 ? kLess : order > 0 ? kGreater : kEqual)) != 0;
  };
  const auto *leftNumber = std::get_if<int64_t>(&left), *rightNumber = std::get_if<int64_t>(&right);
  // Two integers compare by value, so 9 is less than 10. If either side is text, bytes decide, and
  // "9" comes after "10". A search always works on text: 123 contains 23.
  if (leftNumber && rightNumber && outcomes != kContains)
    return holds(*leftNumber <=> *rightNumber);
  char leftDigits[24], rightDigits[24];
  const std::string_view first = bytesOf(left, leftDigits), second = bytesOf(right, rightDigits);
  return outcomes == kContains ? first.find(second) != first.npos : holds(first <=> second);
}

// One pair of values that fits is enough. So an inequality on all attributes holds as soon as one
// of them differs, not when all do.
bool holds(const Comparison& comparison, const EventView& event) {
  return anyValue(comparison.left, event, [&](const Value& left) {
    return anyValue(comparison.right, event,
                    [&](const Value& right) { return compare(left, right, comparison.outcomes); });
  });
}

}  // namespace
}  // namespace svclayer

using namespace svclayer;

struct EventFilter {
  std::vector<Step> steps;
};

std::shared_ptr<const EventFilter> svclayer::compileFilter(const char* text) {
  std::vector<Step> steps = Parser(text ? text : "").parse();
  // No steps become a null pointer, which EventFilter_Accepts takes as "accept everything". So a
  // filter compiled here has at least one step, and there is a result to read at the end.
  return steps.empty() ? nullptr : std::make_shared<const EventFilter>(std::move(steps));
}

EventFilter_TokenKind EventFilter_NextToken(EventFilter_Token* token) {
  const char* start = token->cursor + std::strspn(token->cursor, " \t\r\n");
  // Stores the token and moves the cursor behind it. At the end of the text the length is 0, so
  // asking again gives the end again.
  const auto take = [&](size_t length, EventFilter_TokenKind kind) {
    *token = {start + length, {start, length}};
    return kind;
  };
  switch (*start) {
    case '\0': return take(0, kEventFilter_End);
    case '(': return take(1, kEventFilter_Open);
    case ')': return take(1, kEventFilter_Close);
    case ',': return take(1, kEventFilter_Comma);
    case '"': {
      const size_t length = 1 + std::strcspn(start + 1, "\"");
      // The token includes the closing quote if there is one: for "ab" in quotes, length is 3 and
      // the quote found there makes it 4. An unclosed text runs to the end, and the parser rejects
      // it.
      return take(length + (start[length] == '"'), kEventFilter_Quoted);
    }
  }
  // Only blanks, quotes, parentheses and commas end a word, so a comparison sign written without
  // blanks around it stays part of its neighbour.
  return take(std::strcspn(start, " \t\r\n\"(),"), kEventFilter_Word);
}

int EventFilter_Create(const char* text, EventFilter** filter, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(filter);
    *filter = nullptr;
    // The caller gets a copy of its own, to be freed with EventFilter_Destroy, because
    // compileFilter returns shared ownership. An empty text leaves *filter null.
    if (const auto compiled = compileFilter(text))
      *filter = std::make_unique<EventFilter>(*compiled).release();
  });
}

void EventFilter_Destroy(EventFilter* filter) { std::unique_ptr<EventFilter> owned(filter); }

// Runs all steps without short-circuiting. With A and B true and C false, "A or not B and C" gives
// the stacks 1; 1 1; 1 0; 1 0 0; 1 0; and finally 1.
bool EventFilter_Accepts(const EventFilter* filter, const EventView& event) {
  if (!filter) return true;
  std::bitset<kMaxWaitingValues> stack;
  size_t count = 0;
  for (const Step& step : filter->steps) {
    if (const auto* comparison = std::get_if<Comparison>(&step)) {
      stack[count++] = holds(*comparison, event);
      continue;
    }
    const Connective& word = std::get<Connective>(step);
    if (word.operation == Connective::kNot) {
      stack.flip(count - 1);
      continue;
    }
    // Takes the right value off the stack and leaves the left one in place, where the result then
    // overwrites it.
    const bool right = stack[--count], left = stack[count - 1];
    // Comparing with isNegated inverts the result for words that negate their operation. What is
    // neither "and" nor "or" is true if the two sides differ.
    stack[count - 1] = word.isNegated != (word.operation == Connective::kAnd  ? left && right
                                          : word.operation == Connective::kOr ? left || right
                                                                              : left != right);
  }
  // A comparison adds one value and a binary connective removes one, so the parser's steps leave
  // exactly this one.
  return stack[0];
}
