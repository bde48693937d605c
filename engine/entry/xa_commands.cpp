// XA branches. Starting one rolls the local transaction back, and no local one runs until the
// branch has ended. The engine checks the order of the operations; the provider carries them out.

#include <bit>
#include <charconv>
#include <cstring>
#include <optional>

#include "engine/base/trace.h"
#include "engine/entry/text_commands.h"
#include "engine/entry/transactions.h"
#include "engine/provider/calls.h"
#include "engine/provider/xa.h"

namespace engine {
namespace {

struct Verb {
  std::string_view text;
  int operation;
  // For a start: a later prepare, commit or rollback ends the branch by itself. For a commit or a
  // rollback: a heuristic outcome is forgotten, if the options say so.
  bool automatic = false;
};

constexpr Verb kVerbs[] = {
    {"ST", DAM_XA_START},    {"SR", DAM_XA_START, true},    {"EN", DAM_XA_END},
    {"PR", DAM_XA_PREPARE},  {"CO", DAM_XA_COMMIT},         {"CR", DAM_XA_COMMIT, true},
    {"RB", DAM_XA_ROLLBACK}, {"RR", DAM_XA_ROLLBACK, true}, {"FO", DAM_XA_FORGET},
};

struct XaCommand {
  Verb verb;
  DamXid xid{};
  uint32_t flags = 0;
  uint32_t options = 0;
};

template <class Number>
bool readHexadecimal(std::string_view digits, Number& number) {
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number, 16);
  return error == std::errc() && end == digits.end();
}

bool readIdentifier(std::string_view digits, char* target, int32_t& length) {
  constexpr size_t kMostDigits = 128;
  if (digits.size() % 2 != 0 || digits.size() > kMostDigits) return false;
  for (uint8_t byte; !digits.empty(); digits.remove_prefix(2)) {
    if (!readHexadecimal(digits.substr(0, 2), byte)) return false;
    target[length++] = static_cast<char>(byte);
  }
  return true;
}

// "ST X=1,0a0b,0c/F=0/2/" starts the branch with the format 1, the global identifier 0A 0B and the
// branch qualifier 0C, with the flags 0 and the options 2. The part from "F=" on may be left out.
std::optional<XaCommand> parse(std::string_view text) {
  if (!text.ends_with('/')) return std::nullopt;
  const std::string_view name = takeField(text, ' ');
  const Verb* verb = std::find_if(std::begin(kVerbs), std::end(kVerbs),
                                  [&](const Verb& candidate) { return candidate.text == name; });
  if (verb == std::end(kVerbs) || takeField(text, '=') != "X") return std::nullopt;

  XaCommand command{*verb};
  DamXid& xid = command.xid;
  std::string_view identifiers = takeField(text, '/');
  uint32_t formatId = 0;
  const bool wellFormed =
      std::count(identifiers.begin(), identifiers.end(), ',') == 2 &&
      readHexadecimal(takeField(identifiers, ','), formatId) &&
      readIdentifier(takeField(identifiers, ','), xid.data, xid.globalLength) &&
      readIdentifier(identifiers, xid.data + xid.globalLength, xid.branchLength) &&
      (text.empty() ||
       (takeField(text, '=') == "F" && readHexadecimal(takeField(text, '/'), command.flags) &&
        readHexadecimal(takeField(text, '/'), command.options)));
  xid.formatId = static_cast<int32_t>(formatId);
  return wellFormed ? std::optional(command) : std::nullopt;
}

class XaBranch {
 public:
  XaBranch(DamConn& connection, SqlStmtNode* node, const XaCommand& command)
      : connection_(connection), state_(connection.transaction), node_(node), command_(command) {}

  // Returns the XA result; any but XA_OK has been recorded.
  int run() {
    const int operation = command_.verb.operation;
    const int result = operation == DAM_XA_START    ? start()
                       : operation == DAM_XA_END    ? end(command_.flags)
                       : operation == DAM_XA_FORGET ? call(operation, command_.flags)
                                                    : complete(operation);
    if ((result == DAM_FAILURE || result == XAER_RMFAIL) && state_.enlisted()) {
      TRACE(TM_ERROR, "Removing XA transaction from connection due to error");
      leave();
    }
    return result;
  }

 private:
  bool isCurrent() const {
    return state_.enlisted() && std::memcmp(&state_.xid, &command_.xid, sizeof(DamXid)) == 0;
  }

  int call(int operation, int32_t flags, uint32_t optionsLeftOut = kXaAutomaticForget) {
    return callProviderXa(connection_, node_, operation, &command_.xid, flags,
                          static_cast<int>(command_.options & ~optionsLeftOut));
  }

  // Goes back to local transactions; false if the provider doesn't.
  bool leave() {
    state_.xid = {};
    const bool started = succeeds([&] { startTransaction(connection_); });
    if (!started) TRACE(TM_ERROR, "Error starting new local transaction");
    return started;
  }

  int start() {
    if (command_.flags & TMRESUME && command_.flags & TMSUSPEND) return addXaError(XAER_INVAL);
    if (state_.nestingLevel > 0) {
      TRACE(TM_ERROR, "xa_start called inside local transaction  iTxnNestingLevel=%d",
            state_.nestingLevel);
      return addXaError(XAER_OUTSIDE);
    }
    if (state_.enlisted()) {
      TRACE(TM_INFORMATION,
            "xa_start called when still enlisted, might be OK if transaction is rolled back pass "
            "on and let IP decide if this is correct");
    } else if (!succeeds([&] { rollback(connection_, false); })) {
      return addXaError(XAER_RMFAIL);
    }

    const int result = call(DAM_XA_START, command_.flags);
    if (result == XA_OK) {
      state_.xid = command_.xid;
      state_.endsImplicitly = command_.verb.automatic;
    } else if (state_.enlisted()) {
      TRACE(TM_ERROR, "Error starting XA transaction, connection left in old XA tran");
    } else {
      leave();
    }
    return result;
  }

  int end(uint32_t flags) {
    if (!isCurrent()) return addXaError(XAER_PROTO);
    if (std::popcount(flags & (TMSUCCESS | TMFAIL | TMSUSPEND)) > 1) return addXaError(XAER_INVAL);
    const int result = call(DAM_XA_END, flags);
    return result < 0 || leave() ? result : addXaError(XAER_RMFAIL);
  }

  // Prepares, commits or rolls back.
  int complete(int operation) {
    ErrorList& errors = currentErrors();
    const size_t earlierErrors = errors.size();
    if (isCurrent()) {
      // The connection still works for this branch, which must be ended first.
      const bool rollsBack = operation == DAM_XA_ROLLBACK;
      const bool mayEnd =
          state_.endsImplicitly || (rollsBack && !(command_.options & kXaStrictRollback));
      if (!mayEnd) return addXaError(XAER_PROTO);
      if (const int ended = end(rollsBack ? TMFAIL : TMSUCCESS); ended < 0) return ended;
      errors.resize(earlierErrors);
    }
    const int result = call(operation, command_.flags);
    if (!command_.verb.automatic || !isHeuristicOutcome(result) ||
        !(command_.options & kXaAutomaticForget)) {
      return result;
    }
    TRACE(TM_INFORMATION, "Automatic xa_forget due to rc %d from commit/rollback", result);
    errors.resize(earlierErrors);
    return call(DAM_XA_FORGET, 0, 0);
  }

  DamConn& connection_;
  Transaction& state_;
  SqlStmtNode* node_;
  const XaCommand& command_;
};

int runCommand(DamConn& connection, DamStmt* statement, std::string_view text) {
  if (!connection.properties.xa) return addXaError(XAER_RMFAIL);
  const std::optional<XaCommand> command = parse(text);
  if (!command) {
    TRACE(TM_ERROR, "Invalid XA set information.");
    return addXaError(XAER_INVAL);
  }
  return XaBranch(connection, statement ? statement->query : nullptr, *command).run();
}

}  // namespace

void setXaInfo(DamConn& connection, DamStmt* statement, std::string_view command) {
  if (runCommand(connection, statement, command) != XA_OK) throw Failure{};
}

}  // namespace engine
