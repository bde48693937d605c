/*
 * Records errors on lists and throws for those that must abandon the work. A message number is
 * resolved to an SQLSTATE and a text, which comes from an ICU resource bundle if one is configured
 * and has it, and otherwise from the compiled table. The failing functions pass through `record`,
 * which traces the text and adds it to the current list, before they throw an empty `Failure`. The
 * damdrv_ functions choose the list by handle instead and leave the throwing to others. Both ways
 * end in `addSqlState`, which applies the limit.
 */
#include "engine/base/errors.h"

#include <unicode/ures.h>

#include <array>
#include <new>
#include <optional>

#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr int kFirstNativeError = 10100;  // plus a message's index: the number that clients see
constexpr int kLastIndex = 300;
constexpr size_t kSqlStateLength = 5;
constexpr char kComponent[] = "sqlengine";

struct MessageRow {
  const char* sqlState = nullptr;
  const char* text = nullptr;
};

// Filled at compile time, so an index above 301, the last in the array, doesn't compile. Indices
// that messages.inc leaves out keep a null text, which `rowOf` tests for.
constexpr auto kMessages = [] {
  std::array<MessageRow, kLastIndex + 2> rows;
#define MESSAGE(index, name, sqlState, text) rows[index] = {sqlState, text};
#include "engine/base/messages.inc"
#undef MESSAGE
  return rows;
}();

int indexOf(Message message) { return static_cast<int>(message); }
bool inRange(Message message) { return indexOf(message) >= 1 && indexOf(message) <= kLastIndex; }

const MessageRow& rowOf(Message message) {
  // The range is tested first because it guards the array access.
  const bool exists = inRange(message) && kMessages[indexOf(message)].text;
  return kMessages[indexOf(exists ? message : Message::General)];
}

bool succeeded(UErrorCode status, const char* call) {
  if (U_FAILURE(status)) {
    TRACE(TM_ERROR, "Error from ICU API %s(). Message=%s", call, u_errorName(status));
  } else if (status != U_ZERO_ERROR) {
    TRACE(TM_INFORMATION, "Warning from ICU API %s(). Message=%s", call, u_errorName(status));
  }
  // ICU's warnings, such as a fallback to another locale, are negative codes and count as success.
  return U_SUCCESS(status);
}

std::string lookUp(const std::string& bundleName, const char* locale, Message message) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::LocalUResourceBundlePointer bundle(ures_open(bundleName.c_str(), locale, &status));
  // Clearing the status keeps a warning from being traced again as the next call's.
  if (!succeeded(std::exchange(status, U_ZERO_ERROR), "ures_open")) return {};
  const icu::LocalUResourceBundlePointer table(
      ures_getByKey(bundle.getAlias(), kComponent, nullptr, &status));
  if (!succeeded(std::exchange(status, U_ZERO_ERROR), "ures_getByKey")) return {};

  int32_t length = 0;
  const std::string key = std::to_string(kFirstNativeError + indexOf(message));
  const char16_t* text = ures_getStringByKey(table.getAlias(), key.c_str(), &length, &status);
  // A bundle needn't translate every message, so a missing key isn't traced as an error.
  if (status == U_MISSING_RESOURCE_ERROR || !succeeded(status, "ures_getStringByKey")) return {};
  // Copies the text while the bundle that holds it is still open.
  return platform::toUtf8({text, static_cast<size_t>(length)});
}

// The statement wins if both handles are given.
ErrorList& listOf(DamConn* connection, DamStmt* statement) {
  if (statement) {
    TRACE(TM_INFORMATION, "damdrv_addError(): Adding error to statement context. hstmt_da=0x%lx.",
          statement);
    return statement->errors;
  }
  if (connection) {
    TRACE(TM_INFORMATION, "damdrv_addError(): Adding error to connection context. hdbc=0x%lx.",
          connection);
    return connection->errors;
  }
  TRACE(TM_INFORMATION,
        "damdrv_addError(): Empty Connection & Statement Handles passed. Adding error to global "
        "context.");
  return currentErrors();
}

void addSqlState(ErrorList& list, std::string_view sqlState, int32_t nativeError,
                 std::string_view text) {
  DamTls& context = threadContext();
  // A full list keeps its oldest errors and drops the new one. The limit is that of the thread's
  // context, even when the list belongs to a handle passed in.
  if (context.errorLimit > 0 && std::ssize(list) >= context.errorLimit) {
    TRACE(
        TM_ERROR,
        "dam_addSqlState(): Error limit of <%d> errors has reached. Error message is being ignored",
        context.errorLimit);
    return;
  }
  list.push_back(
      {std::string(platform::cutText(sqlState, kSqlStateLength)), nativeError, std::string(text)});
}

void record(std::string_view sqlState, Message number, std::string_view text) {
  // Traced ahead of the limit, so the trace also shows errors that the list drops.
  TRACE(TM_ERROR, "%s", text);
  addSqlState(currentErrors(), sqlState, kFirstNativeError + indexOf(number), text);
}

}  // namespace

std::string translatedText(Message message) {
  const std::string& file = settings().messageFile;
  if (file.empty()) return {};
  // "/x/texts.dat" becomes "/x/texts", as ICU takes a bundle's name without the ending.
  const std::string bundle = platform::joinPath(platform::folderOf(file), platform::stemOf(file));
  const std::string& language = threadContext().language;
  // For an empty language ICU gets null and uses its default locale. The empty name in the second
  // lookup stands for the root bundle.
  const std::string text = lookUp(bundle, language.empty() ? nullptr : language.c_str(), message);
  return text.empty() ? lookUp(bundle, "", message) : text;
}

std::string_view sqlStateOf(Message message) { return rowOf(message).sqlState; }

std::string damdrv_getErrorString(Message message) {
  const std::string text = translatedText(message);
  return text.empty() ? rowOf(message).text : text;
}

void damdrv_addError(DamConn* connection, DamStmt* statement, Message message, int32_t nativeError,
                     std::string_view text) {
  // Without this test `rowOf` would pass the index off as a general error.
  if (!inRange(message)) {
    TRACE(TM_ERROR, "%s() : Error index out range iErrorIndex %d, iNativeError 0x%lx", __func__,
          message, nativeError);
    return;
  }
  damdrv_addErrorEx(connection, statement, sqlStateOf(message),
                    nativeError ? nativeError : kFirstNativeError + indexOf(message), text);
}

void damdrv_addErrorEx(DamConn* connection, DamStmt* statement, std::string_view sqlState,
                       int32_t nativeError, std::string_view text) {
  addSqlState(listOf(connection, statement), sqlState, nativeError, text);
}

ErrorList& currentErrors() { return *threadContext().errors; }

void addFormattedError(Message message, FormatArguments arguments) {
  record(sqlStateOf(message), message, formatText(damdrv_getErrorString(message), arguments));
}

void failWithText(Message message, std::string_view text) {
  record(sqlStateOf(message), message, text);
  throw Failure{};
}

void failToOpen(const std::string& path, int code) {
  const std::string text = formatted(damdrv_getErrorString(Message::CannotOpenFile), path, code);
  // The path is filled in here and the result goes to `failWithText`, which doesn't format again,
  // so a percent sign in the path or in the system's reason stays as it is.
  failWithText(Message::CannotOpenFile, text + ' ' + platform::systemErrorText(code) + '.');
}

void addErrorWithState(std::string_view sqlState, std::string_view text) {
  // The client sees the given SQLSTATE together with the native number of Message::General.
  record(sqlState, Message::General, text);
}

void failWithState(std::string_view sqlState, std::string_view text) {
  addErrorWithState(sqlState, text);
  throw Failure{};
}

void addOutOfRange(std::string_view destination) {
  // The first pattern has no placeholder, so an empty destination leaves no stray blank or full
  // stop.
  addErrorWithState("22003", formatted(destination.empty() ? "Numeric value out of range."
                                                           : "Numeric value out of range. %s.",
                                       destination));
}

void failOutOfRange() {
  addOutOfRange();
  throw Failure{};
}

// Call it only while an exception is being handled, since a bare `throw` ends the program
// otherwise. The outer handler takes what isn't a std::exception, and whatever is thrown while
// recording.
void recordException() noexcept {
  try {
    try {
      throw;
    } catch (const Failure&) {
    } catch (const std::bad_alloc&) {
      // This handler has to stand before that of std::exception, from which std::bad_alloc
      // derives.
      addErrorWithState("HY001", "Cannot allocate memory.");
    } catch (const std::exception& exception) {
      record(sqlStateOf(Message::General), Message::General, exception.what());
    }
  } catch (...) {
    // No room even for the reason. The caller still sees the failure.
  }
}

}  // namespace engine
