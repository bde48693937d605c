// How the engine fails.
//
// An error is recorded where it is noticed, on the list of the statement, connection or environment
// that the thread is serving, and `Failure` is thrown to abandon the work. The exception says
// nothing: the reasons wait on the list for LFDS_error. It never leaves the engine or crosses a
// provider's frames, because every exported function runs its work under `guarded`.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "engine/base/format.h"

namespace engine {

struct DamConn;
struct DamStmt;

enum class Message {
#define MESSAGE(index, name, sqlState, text) name = index,
#include "engine/base/messages.inc"
#undef MESSAGE
};

struct DamError {
  std::string sqlState;
  int32_t nativeError = 0;
  std::string text;
};

// Oldest first.
using ErrorList = std::vector<DamError>;

struct Failure {};

// The message's SQLSTATE, and its template in the client's language if the message file has it.
std::string_view sqlStateOf(Message message);
std::string damdrv_getErrorString(Message message);
// The message file's template alone; empty if it has none.
std::string translatedText(Message message);

// Adds to the statement's list, else the connection's, else `currentErrors()`, unless the list has
// reached the connection's limit. A native error of 0 becomes the message's own.
void damdrv_addError(DamConn* connection, DamStmt* statement, Message message, int32_t nativeError,
                     std::string_view text);
void damdrv_addErrorEx(DamConn* connection, DamStmt* statement, std::string_view sqlState,
                       int32_t nativeError, std::string_view text);

// The list of what the thread is serving. Shortening it takes errors back.
ErrorList& currentErrors();

void addFormattedError(Message message, FormatArguments arguments);

// Records and traces a message, its template filled with the arguments.
template <class... Arguments>
[[gnu::cold]] void addError(Message message, const Arguments&... arguments) {
  addFormattedError(message, formatArguments(arguments...));
}

// fail(Message::ColumnNotFound, name);
template <class... Arguments>
[[noreturn, gnu::cold]] void fail(Message message, const Arguments&... arguments) {
  addError(message, arguments...);
  throw Failure{};
}

// Fails under a message's SQLSTATE and number, but with a text of one's own.
[[noreturn]] void failWithText(Message message, std::string_view text);
// The same under an SQLSTATE that no message has. The other only records the error.
[[noreturn]] void failWithState(std::string_view sqlState, std::string_view text);
void addErrorWithState(std::string_view sqlState, std::string_view text);
// "Cannot open file", with the system's reason.
[[noreturn]] void failToOpen(const std::string& path, int code);
// 22003, "Numeric value out of range.", followed by what the value was meant for, if that is known.
void addOutOfRange(std::string_view destination = {});
[[noreturn]] void failOutOfRange();

// Inside a handler: records the exception's reason, unless it is a Failure, which has done so.
void recordException() noexcept;

// Runs the work of an exported function: its result, or `failed` if it throws.
template <class Result, class Work>
auto guarded(Result failed, Work&& work) noexcept -> decltype(work()) {
  try {
    return work();
  } catch (...) {
    recordException();
    return failed;
  }
}

template <class Work>
void guarded(Work&& work) noexcept {
  try {
    work();
  } catch (...) {
    recordException();
  }
}

// The same for work whose failure the caller has to see to.
template <class Work>
bool succeeds(Work&& work) noexcept {
  return guarded(false, [&] {
    work();
    return true;
  });
}

// Runs work that may fail and is then done without, or again: its errors are taken back. False if
// it fails. A failure of another kind than `Expected`, or that isn't excused, goes on its way.
template <class Expected = Failure, class Work, class IsExcused = std::true_type>
bool succeedsQuietly(Work&& work, IsExcused&& isExcused = {}) {
  const size_t errors = currentErrors().size();
  try {
    work();
    return true;
  } catch (const Expected&) {
    if (!isExcused()) throw;
    // A provider may have cleared the list.
    if (currentErrors().size() > errors) currentErrors().resize(errors);
    return false;
  }
}

}  // namespace engine
