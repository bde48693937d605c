// What every exported function does around its work: serve the handle's context, forget the errors
// of the call before, and turn the outcome into a status.
#pragma once

#include <type_traits>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/entry/connection_driver.h"
#include "engine/entry/statement_driver.h"

// A line for the trace of `context`, from where the thread is not serving it: before and after a
// door.
#define TRACE_FOR(context, level, ...)               \
  do {                                               \
    if (::engine::tracing(level)) [[unlikely]] {     \
      const ::engine::ContextScope serving(context); \
      TRACE(level, __VA_ARGS__);                     \
    }                                                \
  } while (false)

namespace engine {

// `work` returns a status or nothing.
template <class Work>
LFDS_STATUS statusOf(Work&& work) {
  return guarded(LFDS_ERROR, [&]() -> LFDS_STATUS {
    if constexpr (std::is_void_v<decltype(work())>) {
      work();
      return LFDS_SUCCESS;
    } else {
      return static_cast<LFDS_STATUS>(work());
    }
  });
}

// Whether a provider is calling, from inside a call of the host. Errors that it has raised so far
// are not ours to forget.
inline bool isNested(const DamConn& connection) { return currentContext == &connection.context; }

inline void forgetErrors(DamConn& connection) {
  connection.errors.clear();
  connection.context.ownErrors.clear();
}

// Whether a door would find nothing to forget.
inline bool hasNoErrors(const DamStmt& statement) {
  return statement.errors.empty() && statement.connection.errors.empty() &&
         statement.connection.context.ownErrors.empty();
}

template <class Work>
LFDS_STATUS onConnection(DamConn* handle, Work&& work) {
  if (!handle) return LFDS_ERROR;
  ConnectionDriver& connection = ConnectionDriver::of(*handle);
  if (!isNested(connection)) forgetErrors(connection);
  const ContextScope scope(connection.context, &connection.errors);
  return statusOf([&] {
    connection.requireConnected();
    return work(connection);
  });
}

template <class Work>
LFDS_STATUS onStatement(DamStmt* handle, Work&& work) {
  if (!handle) return LFDS_ERROR;
  StatementDriver& statement = StatementDriver::of(*handle);
  statement.errors.clear();
  if (!isNested(statement.connection)) forgetErrors(statement.connection);
  const ContextScope scope(statement.connection.context, &statement.errors);
  return statusOf([&] { return work(statement); });
}

// The steps that the function table and the sqldrv_* exports share.

template <class Code, class Size>
LFDS_STATUS describeParameter(DamStmt* handle, bool toClient, int number, Code* type,
                              Code* nullable, Size* length, Size* precision, Code* scale,
                              Code* kind) {
  return onStatement(handle, [&](StatementDriver& statement) {
    const Parameters& parameters = statement.parameters;
    const SqlParam parameter =
        toClient ? parameters.describeToClient(number) : parameters.describe(number);
    setOut(type, parameter.type);
    setOut(nullable, parameter.nullable);
    setOut(length, parameter.length);
    setOut(precision, parameter.precision);
    setOut(scale, parameter.scale);
    setOut(kind, parameter.kind);
  });
}

inline LFDS_STATUS setParameter(DamStmt* handle, int index, int indicator, const void* value,
                                int type, int64_t length) {
  return onStatement(handle, [&](StatementDriver& statement) {
    TRACE(TM_CALL | TM_INFORMATION,
          "sqldrv_init_param(ParamNum=%d, iXoDataType=%d Indicator=%d, lValAsStrLen=%ld, "
          "Value='%s') called.",
          index, type, indicator, length,
          !value || indicator == LFDS_NULL_DATA ? "NULL"
          : isWideText(type) || isBinary(type)  ? "..."
                                                : textOf(static_cast<const char*>(value), length));
    const bool set =
        statement.setParameter(index, indicator == LFDS_NULL_DATA, value, type, length);
    return set ? LFDS_SUCCESS : LFDS_NOT_CONVERTED;
  });
}

template <class Count>
LFDS_STATUS openNextCursor(DamStmt* handle, Count* rows) {
  setOut(rows, 0);
  return onStatement(handle, [&](StatementDriver& statement) {
    const auto count = statement.hasNextResultSet() ? statement.openNextResultSet() : std::nullopt;
    if (!count) {
      TRACE(TM_INFORMATION, "sqldrv_open_next_cursor() No pending result sets to be processed.");
      return LFDS_NO_DATA;
    }
    setOut(rows, *count);
    return LFDS_SUCCESS;
  });
}

template <class Count>
LFDS_STATUS openOutputCursor(DamStmt* handle, Count* rows) {
  setOut(rows, 0);
  return onStatement(handle, [&](StatementDriver& statement) {
    if (!statement.hasOutputValues()) return LFDS_NO_DATA;
    statement.openOutputCursor();
    setOut(rows, 1);
    return LFDS_SUCCESS;
  });
}

}  // namespace engine
