/*
 * Monitors nest per thread as a stack, so they must end in reverse order; Ask calls only the
 * innermost one's callback.
 */
#include "casebook/reading_monitor.h"

#include <utility>

namespace {

thread_local ReadingMonitor* innermostReading = nullptr;

}  // namespace

ReadingMonitor::ReadingMonitor(std::function<void()> ask)
    : ask_(std::move(ask)), outer_(std::exchange(innermostReading, this)) {}

ReadingMonitor::~ReadingMonitor() { innermostReading = outer_; }

void ReadingMonitor::Ask() {
  if (innermostReading) innermostReading->ask_();
}
