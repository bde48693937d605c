// The language in which profiles and readers of a trace choose events:
//
//   ${EventId} = 17 and not (${Statement} contains "LF_" or ${RowsAffected} smaller 1)
//
// A comparison is operand, operator, operand; an operand is a variable, a quoted text or an
// integer. Two integers compare as numbers, all else as bytes. A missing attribute makes a
// comparison false, and ${Attributes} and ${Event} stand for any attribute. From the tightest, the
// logical words are "not"; "and", "nand"; "xor", "nxor"; "or", "nor". Words ignore case.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "svclayer/events/event.h"

// The words of the language, beside kBREV_Variables.
struct EventFilter_Comparison {
  // The outcomes that make it true.
  enum Outcome { kLess = 1, kEqual = 2, kGreater = 4, kContains = 8 };
  const char* word;
  int outcomes;
};
inline constexpr auto kEventFilter_Comparisons = [] {
  using enum EventFilter_Comparison::Outcome;
  return std::to_array<EventFilter_Comparison>({{"=", kEqual},
                                                {"!=", kLess | kGreater},
                                                {"<", kLess},
                                                {">", kGreater},
                                                {"<=", kLess | kEqual},
                                                {">=", kGreater | kEqual},
                                                {"equals", kEqual},
                                                {"nequals", kLess | kGreater},
                                                {"contains", kContains},
                                                {"bigger", kGreater},
                                                {"nbigger", kLess | kEqual},
                                                {"smaller", kLess},
                                                {"nsmaller", kGreater | kEqual}});
}();

struct EventFilter_Connective {
  // From the loosest to the tightest.
  enum Operation { kOr, kXor, kAnd, kNot };
  const char* word;
  Operation operation;
  bool isNegated = false;
};
inline constexpr EventFilter_Connective kEventFilter_Connectives[] = {
    {"not", EventFilter_Connective::kNot},        {"and", EventFilter_Connective::kAnd},
    {"nand", EventFilter_Connective::kAnd, true}, {"or", EventFilter_Connective::kOr},
    {"nor", EventFilter_Connective::kOr, true},   {"xor", EventFilter_Connective::kXor},
    {"nxor", EventFilter_Connective::kXor, true}};

// The tokens of filters and of actions.
enum EventFilter_TokenKind : int {
  kEventFilter_End,
  // With its quotes; it runs to the closing one or to the end of the text.
  kEventFilter_Quoted,
  kEventFilter_Word,
  kEventFilter_Open,
  kEventFilter_Close,
  kEventFilter_Comma,
};
struct EventFilter_Token {
  // Where the next token is looked for, in a text with a terminator.
  const char* cursor;
  // The token that was found last. It lies in that text and has any length.
  std::string_view text = {};
};
SVCLAYER_API EventFilter_TokenKind EventFilter_NextToken(EventFilter_Token* token);
// A quoted token without its first and last character.
inline std::string EventFilter_Unquote(std::string_view quoted) {
  return std::string(quoted.size() < 2 ? "" : quoted.substr(1, quoted.size() - 2));
}

struct EventFilter;

// Returns 0, or 1 after recording why. A null or blank text gives no filter, which accepts all.
SVCLAYER_API int EventFilter_Create(const char* text, EventFilter** filter,
                                    ERRLIB_ErrorStack* errors);
SVCLAYER_API void EventFilter_Destroy(EventFilter* filter);
// Threads may share a filter.
SVCLAYER_API bool EventFilter_Accepts(const EventFilter* filter, const svclayer::EventView& event);

namespace svclayer {

// For libsvclayer.so itself: EventFilter_Create that throws AdminError.
std::shared_ptr<const EventFilter> compileFilter(const char* text);

}  // namespace svclayer
