// Conversions between the types of values. A conversion makes a new value and leaves its input as
// it is; the result may point to the input's data or into the arena given.
//
// They differ in what they make of a text:
//
//   for                                       take                 as an INTEGER, '12abc' and '1.9'
//   a field of a stored file                  convertText          12, and 1
//   what a client or a provider is handed     convertValue         12, and 1
//   what a column is to keep, or a marker     convertForStoring    refused, and 1
//   an operand of an expression               convertOperand       refused, both
//
// The four leave it to the caller to report a failure. `operandAs` (engine/eval/evaluator.h) is
// convertOperand with a message, and `convert` is convertValue with one. `convertUncut` is
// `convert` for values that are put beside others, as in a UNION, where a date must not lose its
// time of day.
#pragma once

#include "engine/types/arena.h"
#include "engine/types/value.h"

namespace engine {

enum class Conversion : uint8_t {
  Done,
  Unsupported,  // not between these two types
  BadText,      // the text is no value of the type
  NotANumber,   // only for storing: the text is not one whole number
  BadDecimal,
  BadDateTime,
  DateTimeTooLong,
  OutOfRange,
};

// Converts `value` to `type` and records no error. NULL only changes its type, and XO_TYPE_ANY
// changes nothing. Fractions are cut off toward zero. Of a text that is to be a number, the number
// at its start counts (engine/types/number_text.h), and an empty one is NULL. Chains convert like
// their joined pieces; a value of a long type that comes out may be a chain or a literal. A DOUBLE
// becomes a decimal by its 15 digits, or by all if it needs more for `places` behind the point.
Conversion convertValue(const Value& value, XoType type, Arena& arena, Value& result,
                        int places = 0);

// Converts narrow text that need not be terminated, as the text of a provider's column is. A result
// of narrow text, decimal text or plain bytes points to `text` itself and so may be unterminated:
// store it in a row, or copy it. `12abc` is 12, `abc` is refused.
Conversion convertText(std::string_view text, XoType type, Arena& arena, Value& result);

// Converts a value that is to be kept, in a column or as a parameter. It is convertValue, but a
// text that becomes a number must be one whole, blanks aside: '1e3' is 1000, '12abc' is refused.
Conversion convertForStoring(const Value& value, XoType type, Arena& arena, Value& result,
                             int places = 0);

// The same for an operand of a comparison, an expression or a function: it must be all that the
// text says. Beside an INTEGER, '19.99' isn't 19, and 'nan' is no number. An empty one is NULL.
Conversion convertOperand(const Value& value, XoType type, Arena& arena, Value& result);

// Records what made a conversion fail, where that has a message of its own: an invalid date, an
// invalid number, a number out of range. Returns whether it had. The last two name the
// `destination`, since ODBC clients see only the first error.
bool recordCause(Conversion outcome, std::string_view destination = {});

// Records which text is no value of `type`, and where it stands, as " in Column:code".
void recordText(const Value& text, XoType type, std::string_view place = {},
                std::string_view advice = {});

// How to write what `given`, which is no value of `type`, may have meant; begins with a blank.
std::string_view adviceOn(const Value& given, XoType type);

// Converts or fails, with the cause or else "Error converting value from type...".
Value convert(const Value& value, XoType type, Arena& arena, int places = 0);

// The same, but a text isn't cut: '2024-01-02 10:00:00' is no DATE, nor a TIME.
Value convertUncut(const Value& value, XoType type, Arena& arena);

// A chain as one literal; any other value as it is.
Value flatten(const Value& value, Arena& arena);

// Writes a number or a date as a conversion to text does; returns what it wrote.
struct ShortText {
  char bytes[48];
};
std::string_view formatValue(const Value& value, ShortText& buffer);

// Any value as UTF-8, for messages, dumps and tests: "NULL", bytes as 0x..., arrays in brackets.
std::string displayText(const Value& value);

// The number at the start of `text`, after blanks; 0 when there is none.
double parseDouble(std::string_view text);

}  // namespace engine
