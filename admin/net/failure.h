// How the network stack fails. Whoever notices a fault throws a Failure with one record, and each
// layer above may add its own, so that the records read from the cause to the consequence. On the
// way up the failure gains an abort source and reason, and at last the one diagnostic that the user
// is shown. The C doors copy all this to error stacks.
#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <vector>

#include "admin/net/aborts.h"
#include "svclayer/runtime/errors.h"

namespace net {

// The catalogue with the stack's texts.
inline constexpr char kMessageLibrary[] = "liblfclamsg.so";

// A message of some module. Each layer has an enumeration of its own, and a `moduleOf` for it.
struct Message {
  constexpr Message(uint32_t module, uint32_t number) : module(module), number(number) {}
  template <typename Enumeration>
  constexpr Message(Enumeration value) : Message(moduleOf(value), static_cast<uint32_t>(value)) {}
  bool operator==(const Message&) const = default;

  uint32_t module, number;
};

constexpr uint32_t moduleOf(Diagnostic) { return svclayer::kSessionManagerModule; }

// The catalogue's text, with `parameter` in place of its "%s".
std::string textOf(Message message, const std::string& parameter = {});

struct Details {
  std::string parameter;
  const char* call = nullptr;  // the one that failed
  bool isForUser = false;      // shown before the diagnostic, since that doesn't say enough
  uint32_t severity = svclayer::kErrorSeverity;
};

class Failure : public std::exception {
 public:
  struct Record {
    Message message;
    Details details;
    const char* function;
    uint32_t line;
  };

  Failure() = default;
  explicit Failure(Message message, Details details = {},
                   const char* function = __builtin_FUNCTION(), uint32_t line = __builtin_LINE());
  Failure& add(Message message, Details details = {}, const char* function = __builtin_FUNCTION(),
               uint32_t line = __builtin_LINE());
  Failure& because(Abort cause);
  Failure& shownAs(Diagnostic shown);

  const std::vector<Record>& records() const { return records_; }
  bool has(Message message) const;
  // For a person: the records meant for the user and the diagnostic, or without one all records.
  const char* what() const noexcept override;
  // Copies the records to `errors`; those for the user, and then the diagnostic, to `diagnostics`.
  // Either may be null.
  void report(ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* diagnostics = nullptr) const;

  Abort abort;
  Diagnostic diagnostic = Diagnostic::kNone;

 private:
  std::vector<Record> records_;
  mutable std::string text_;
};

inline void require(bool condition, Message otherwise, const char* function = __builtin_FUNCTION(),
                    uint32_t line = __builtin_LINE()) {
  if (!condition) throw Failure(otherwise, {}, function, line);
}

// A failed system call: the record with its errno, to which the caller adds its own.
Failure systemFailure(const char* call, int error, const char* function = __builtin_FUNCTION(),
                      uint32_t line = __builtin_LINE());

// Runs `work`, and adds `message` to its failure. `cause` counts unless the failure has one.
template <typename Work>
decltype(auto) within(Message message, Abort cause, Work work,
                      const char* function = __builtin_FUNCTION(),
                      uint32_t line = __builtin_LINE()) {
  try {
    return work();
  } catch (Failure& failure) {
    const char* call = failure.records().empty() ? nullptr : failure.records().back().function;
    failure.add(message, {.call = call}, function, line);
    if (!failure.abort) failure.abort = cause;
    throw;
  }
}
template <typename Work>
decltype(auto) within(Message message, Work work, const char* function = __builtin_FUNCTION(),
                      uint32_t line = __builtin_LINE()) {
  return within(message, Abort{}, work, function, line);
}

}  // namespace net
