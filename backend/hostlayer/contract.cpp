// What happens when a contract check fails.
#include "hostlayer/contract.h"

#include <cstdio>
#include <cstdlib>

#include "backend/hostlayer/waiting.h"
#include "platform/paths.h"

namespace {

// Prints failed checks to stderr, and aborts after those that are fatal, with a counter in each
// thread that silences the reports.
thread_local int quietScopes = 0;

}  // namespace

// Callers have to balance their changes; a change of 0 just reads the count.
int DorvQuietScopes(int change) noexcept { return quietScopes += change; }

void DorvReportFailedCheck(const char* condition, const char* file, int line) noexcept {
  if (quietScopes > 0) return;
  const hostlayer::NoCancellation noCancellation;
  const std::string_view stem = platform::stemOf(file);
  std::fprintf(stderr, "Check failed: %s (%.*s:%d)\n", condition, static_cast<int>(stem.size()),
               stem.data(), line);
}

void DorvAbortOnFailedCheck(const char* condition, const char* file, int line) noexcept {
  // Lifts the silence so that the message appears before the abort even within a quiet scope.
  quietScopes = 0;
  DorvReportFailedCheck(condition, file, line);
  std::abort();
}
