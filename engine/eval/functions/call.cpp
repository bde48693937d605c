// Finds functions, runs them and serves their arguments.
#include "engine/eval/functions/call.h"

#include <memory>

#include "engine/base/trace.h"
#include "platform/text.h"

namespace engine {
namespace {
// Looks up a scalar function by name, runs its body on a Call and brings the result to the type of
// the call's node. The body asks the Call for arguments, which are computed on demand and kept in
// values_. For a provider's function the body is runRegistered(), which links the Call into a list
// for this thread while the provider's code runs. This variable is the head of that list and
// outerServed_ leads outwards, so that served() can find the Call again from its argument list.
constinit thread_local Call* innermostServed = nullptr;
}

const SqlScalarDesc* findScalarFunction(const DamConn& connection, std::string_view name,
                                        int argumentCount) {
  if (connection.scalarFunctions) {
    const bool countMatters = platform::equalsIgnoreCase(name, "CONVERT");
    // Of several registered functions that match, the first one registered wins.
    for (const SqlScalarDesc& function : connection.scalarFunctions->functions)
      if (platform::equalsIgnoreCase(function.name, name) &&
          (!countMatters || function.argumentCount == argumentCount))
        return &function;
  }
  return findBuiltInFunction(name);
}

const SqlScalarDesc* findBuiltInFunction(std::string_view name) {
  for (auto family : {stringFunctions, numericFunctions, dateFunctions, generalFunctions})
    for (const SqlScalarDesc& function : family())
      if (platform::equalsIgnoreCase(function.name, name)) return &function;
  return nullptr;
}

std::vector<SqlValExp*> resultsOfChoice(const SqlValExp& exp) {
  return resultsOfChoice(exp, exp.call ? exp.call->function : nullptr);
}

std::vector<SqlValExp*> resultsOfChoice(const SqlValExp& exp, const SqlScalarDesc* function) {
  std::vector<SqlValExp*> results;
  if (const SqlCase* const choice = exp.caseExp) {
    for (const SqlCaseWhen* when : choice->whens) results.push_back(when->result);
    if (choice->otherwise) results.push_back(choice->otherwise);
  }
  // A given `function` requires that exp.call is set. Of DECODE(x, s1, r1, s2, r2, d) the
  // arguments 2, 4 and 5 are taken: both results and the default.
  const int count = function ? exp.call->arguments.size() : 0;
  for (int i = 0; i < count; ++i)
    if (function->mayGive(i, count)) results.push_back(exp.call->arguments[i]);
  return results;
}

Call::Call(Evaluator& evaluator, const SqlScalarCall& node, const SqlRow* row, bool isExact)
    : evaluator_(evaluator),
      node_(node),
      row_(row),
      values_(arena().allocateArray<Value>(count())),
      isExact_(isExact) {
  // raw() takes an empty value for one not yet computed, so the array must be constructed before
  // any argument is read.
  std::uninitialized_default_construct_n(values_, count());
}

Value Call::run(Evaluator& evaluator, const SqlScalarCall& node, const SqlRow* row, bool isExact) {
  if (!node.function) fail(Message::UnsupportedFunction, node.name);
  Call call(evaluator, node, row, isExact);
  const Value value =
      explained([&] { return node.function->body(call); }, Message::FunctionFailed, node.name);
  // An unrounded value is passed on as it is, since conversion to the node's type could round it.
  if (value.type == node.resultType || value.type == kUnrounded || !isScalar(node.resultType))
    return value;
  Value result;
  // REPLACE(price, '.', ',') makes no 19 of 19.99. But LEFT(balance, 1) may be a mere sign.
  Conversion outcome = convertForStoring(value, node.resultType, call.arena(), result);
  // A text of nothing but signs, points and spaces counts as 0: "-" does, while "-a" still fails.
  if (outcome == Conversion::NotANumber &&
      displayText(value).find_first_not_of(" +-.") == std::string::npos)
    outcome = convertValue(Value::ofInteger(0), node.resultType, call.arena(), result);
  if (outcome == Conversion::Done) return result;
  if (isText(value.type) && outcome != Conversion::OutOfRange)
    recordText(value, node.resultType);
  else
    recordCause(outcome);
  fail(Message::FunctionResultConversion, node.name, value.type, node.resultType);
}

Value Call::runRegistered(Call& call) {
  // The destructor also runs when the provider's function fails, so the list and the counter stay
  // right. Calls can nest, as in f(g(1)), and those of one evaluator share its provider memory;
  // hence only the end of the outermost resets it.
  struct Serving {
    Call& call;
    explicit Serving(Call& call) : call(call) {
      call.outerServed_ = std::exchange(innermostServed, &call);
      ++call.evaluator_.providerCalls_;
    }
    ~Serving() {
      innermostServed = call.outerServed_;
      if (--call.evaluator_.providerCalls_ == 0) call.evaluator_.providerMemory_.reset();
    }
  } serving(call);
  if (!call.node_.function->registered) {
    TRACE(TM_ERROR,
          "dam_evaluate_simple_exp() Scalar function:%s registration did not have a valid function",
          call.node_.name);
    fail(Message::UnsupportedFunction, call.node_.name);
  }
  Evaluator& evaluator = call.evaluator_;
  // served() recognises the call by the address of this list, so a copy of the list would not do.
  const SqlValNode* result =
      call.node_.function->registered(evaluator.statement().query, &evaluator.providerMemory_,
                                      const_cast<SqlValExpList*>(&call.node_.arguments));
  if (!result) throw Failure{};  // run() says so
  // The result may lie in the provider's memory, so it is copied before `serving` ends and may
  // reset that.
  return copyValue(result->value, call.arena());
}

Call* Call::served(const SqlNode* arguments) {
  // Starts at the innermost call, so if one node is being served twice, the inner call is found.
  Call* call = innermostServed;
  while (call && &call->node_.arguments != arguments) call = call->outerServed_;
  return call;
}

const Value& Call::raw(int i) {
  if (values_[i].isEmpty()) {
    const SqlValExp& argument = *node_.arguments[i];
    // Only an argument that may become the result is left unrounded; what DECODE compares is
    // evaluated as usual. If evaluation fails, the slot stays empty and the next request tries
    // again. The index is not checked here.
    values_[i] = isExact_ && node_.function->mayGive(i, count())
                     ? evaluator_.evaluateUnrounded(argument, row_)
                     : evaluator_.evaluate(argument, row_);
  }
  return values_[i];
}

Value Call::valueOf(const SqlValExp& expression) {
  // Looks for the same node, not an equal one. An argument thus shares the value kept by raw()
  // instead of being evaluated twice.
  const auto found = std::find(node_.arguments.begin(), node_.arguments.end(), &expression);
  return found == node_.arguments.end() ? evaluator_.evaluate(expression, row_)
                                        : raw(found - node_.arguments.begin());
}

Value Call::converted(int i, XoType type, int places) {
  const Value& value = raw(i);
  if (value.isLiteral() && (value.type == type || type == XO_TYPE_ANY)) return value;
  const SqlValExp& argument = *node_.arguments[i];
  // constantAs() is not told the places, so it is asked only if none are wanted or the argument is
  // a literal.
  const bool isKnown = places <= 0 || argument.isLiteral();
  if (const Value* known = isKnown ? evaluator_.constantAs(argument, type) : nullptr) return *known;
  return flatten(convert(value, type, arena(), places), arena());
}

Value Call::argument(int i, XoType type) {
  try {
    // A missing argument passes both conditions by and ends in failInput(), just as a failed
    // conversion does.
    if (i < count() && isNumber(type) && isText(raw(i).type))
      return operandAs(raw(i), type, arena());
    if (i < count()) return converted(i, type);
  } catch (const Failure&) {
    // The cause is recorded; what follows says where.
  }
  failInput();
}

Value Call::required(int i, XoType type) {
  const Value value = argument(i, type);
  // Outside the try block of argument(), so this error is not followed by the one about invalid
  // input.
  if (value.isNull()) fail(Message::NullFunctionArgument, messageName());
  return value;
}

XoType Call::declaredType(int i) {
  // A scalar type on the node is enough, and the argument is then not computed.
  const XoType type = i < count() ? node_.arguments[i]->resultType.code : XO_TYPE_NONE;
  return isScalar(type) ? type : actualType(i);
}

void Call::failInput() const { fail(Message::InvalidFunctionInput, messageName()); }

std::string Call::messageName() const {
  std::string name(node_.function->messageName);
  // In the case of the name: "leftw", but "SUBSTRINGW".
  if (wide_) name += name[0] == platform::asciiUpper(name[0]) ? 'W' : 'w';
  return name;
}

}  // namespace engine
