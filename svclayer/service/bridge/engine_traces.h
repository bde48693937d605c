// How the service's trace words what the bridge does with the engine: the settings that it passes,
// the values that it moves and the calls that fail. The callers test the mask, so none of this lies
// on the road of a row.
#pragma once

#include <string_view>

#include "sqlengine.h"
#include "svclayer/service/trace.h"

namespace svclayer {

// What stands in a trace for a text that may hold a password.
inline constexpr char kMasked[] = "********";

// "PREFIX NAME: value", or "PREFIX NAME is NULL" for an empty one.
void traceSetting(BREMTRACE& trace, const char* prefix, const char* name, const std::string& value);

[[gnu::cold]] void traceEngineCall(BREMTRACE& trace, std::string_view entry, LFDS_STATUS status);

// "STEP : CALL failed STATUS", unless the step has words or a level of its own for that call.
void traceFailure(BREMTRACE& trace, TraceLevel level, std::string_view step, std::string_view call,
                  LFDS_STATUS status);

// What LFDS_get_colval gave for a column, counted from 0. The value itself is not shown.
[[gnu::cold]] void traceColumnValue(BREMTRACE& trace, const char* step, LFDS_STATUS status,
                                    int32_t column, int16_t type, int64_t length);

// What LFDS_init_param was given for a parameter, counted from 1. `bytes` is null for NULL.
[[gnu::cold]] void traceParameter(BREMTRACE& trace, int32_t position, int16_t type,
                                  std::string_view bytes);

}  // namespace svclayer
