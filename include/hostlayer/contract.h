// The contract checks of the back end, active in every build. A check that fails writes
// "Check failed: CONDITION (FILE:LINE)" on standard error, FILE being the stem of the source file.
//
//   REQUIRE(index < size);          aborts: for our own and our callers' mistakes, never for input
//   if (!REPORT(length > 0)) ...    goes on, and gives the condition's value
//
// The _AS forms print the text given in place of the condition's own.
#pragma once

#pragma GCC visibility push(default)
extern "C" {

// Changes and returns the number of `QuietErrors` on this thread. While there are any, a check that
// goes on writes nothing.
int DorvQuietScopes(int change) noexcept;
void DorvReportFailedCheck(const char* condition, const char* file, int line) noexcept;
[[noreturn]] void DorvAbortOnFailedCheck(const char* condition, const char* file,
                                         int line) noexcept;

}  // extern "C"
#pragma GCC visibility pop

#define REQUIRE_AS(condition, text) \
  (__builtin_expect(!!(condition), 1) ? void() : DorvAbortOnFailedCheck(text, __FILE__, __LINE__))
#define REQUIRE(condition) REQUIRE_AS(condition, #condition)

#define REPORT_AS(condition, text) hostlayer::reportUnless(!!(condition), text, __FILE__, __LINE__)
#define REPORT(condition) REPORT_AS(condition, #condition)

namespace hostlayer {

[[gnu::visibility("hidden")]] inline bool reportUnless(bool holds, const char* condition,
                                                       const char* file, int line) {
  if (!holds) [[unlikely]]
    DorvReportFailedCheck(condition, file, line);
  return holds;
}

}  // namespace hostlayer
