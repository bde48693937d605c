// A select item without an alias is named after its expression, as in SUM(a) or a+1.
#include "engine/tree/print.h"
#include "engine/tree/rebuild.h"
#include "engine/tree/spelling.h"
#include "engine/types/date_time.h"
#include "engine/validate/validation.h"
#include "platform/text.h"

namespace engine {
namespace {

// Takes pieces until one doesn't fit or can't be written, and ignores the rest.
class NameWriter {
 public:
  // Recurses in the order of the text, so a negated sum of a gives -SUM(a). Once a piece is
  // refused, the calls still run to their end but add nothing.
  void formatValueExpression(SqlValExp& exp) {
    if (exp.negated) put("-");
    for (const Spelling& function : kSetFunctionWords) {
      if (exp.setFunctions & function.bit) put(function.word);
    }
    if (exp.setFunctions) put(exp.setFunctions & kSetDistinct ? "(DISTINCT " : "(");
    if (exp.value) {
      value(*exp.value);
    } else if (exp.call) {
      put(std::string(exp.call->name) + "(");
      const char* separator = "";
      for (SqlValExp* argument : exp.call->arguments) {
        put(std::exchange(separator, ", "));
        formatValueExpression(*argument);
      }
      put(")");
    } else if (exp.caseExp) {
      // A CASE isn't spelled out but ends the name: SUM(CASE ...) becomes "SUM(", as the closing
      // bracket is dropped too. A CASE alone leaves the name empty.
      truncated = true;
    } else {
      // The chain is walked from its innermost link: a+1-b writes a, then +1, then -b.
      const std::vector<SqlValExp*> chain = arithmeticChain(&exp);
      formatValueExpression(*chain.front()->left);
      for (SqlValExp* link : chain) {
        put(std::string(1, operatorSign(link->type)));
        formatValueExpression(*link->right);
      }
    }
    if (exp.setFunctions) put(")");
  }

  std::u16string name;
  bool truncated = false;

 private:
  // A subquery writes nothing.
  void value(const SqlValNode& node) {
    if (const SqlColNode* column = node.column) {
      put(column->isStar()              ? "*"
          : column->elementText.empty() ? platform::toUtf8(column->name)
                                        : formatted("%s(%ls)", column->elementText, column->name));
    } else if (!node.query) {
      const Value& v = node.value;
      put(v.isLiteral() && (isText(v.type) || isDecimal(v.type)) ? displayText(v) : printValue(v));
    }
  }

  // The flag stays set, so a shorter piece can't follow one that was left out, and the name is an
  // unbroken beginning of the whole text. Lengths count UTF-16 units, as the name does.
  void put(std::string_view piece) {
    truncated = truncated || name.size() + platform::utf16Length(piece) > kMaxNameLength;
    if (!truncated) platform::appendUtf16(name, piece);
  }
};

}  // namespace

// The position counts only if nothing was written, as for a lone subquery.
std::u16string makeResultColumnName(SqlValExp& item, int position) {
  NameWriter writer;
  writer.formatValueExpression(item);
  if (writer.truncated) TRACE(TM_INFORMATION, "Result Column Name is truncated.");
  return writer.name.empty() ? positionalName(position) : writer.name;
}

}  // namespace engine
