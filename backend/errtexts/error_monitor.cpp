// The host numbers its kinds of report differently from our severities.
#include "errtexts/error_monitor.h"

#include <iterator>

#include "hostlayer/contract.h"

namespace {

// Indexed by severity: 0 becomes 1, and 3 becomes 5. Report sends 0 for a severity outside the
// table.
constexpr int kCodeOfSeverity[] = {1, 2, 0, 5, 6};

thread_local PackageProxy* currentCaller = nullptr;

}  // namespace

ErrorMonitor::~ErrorMonitor() = default;

DorvErrorMonitor::DorvErrorMonitor(ReportCallback report) : report_(report) {
  REQUIRE(report != nullptr);
}

void DorvErrorMonitor::Report(ErrorText error) {
  const bool isKnown = error._severity >= 0 && error._severity < std::ssize(kCodeOfSeverity);
  report_(error._text.c_str(), isKnown ? kCodeOfSeverity[error._severity] : 0);
}

// Without a checker, `attention` keeps its value.
void DorvErrorMonitor::AttentionCheck(int64_t* attention) {
  if (checker_) checker_(attention);
}

// Remembers the caller of this thread, and the destructor puts it back. Nested contexts must
// therefore end in reverse order, on the thread that began them.
DorvServerCallContext::DorvServerCallContext() : saved_(currentCaller) {}
DorvServerCallContext::~DorvServerCallContext() { currentCaller = saved_; }
PackageProxy* DorvServerCallContext::GetCaller() { return currentCaller; }
void DorvServerCallContext::SetCaller(PackageProxy* caller) { currentCaller = caller; }
