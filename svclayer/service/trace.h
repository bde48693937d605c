// The trace of a service: lines of seven kinds, each switched by one bit of a mask. They go to a
// file in the logging folder or, without one, to the system log. Threads may share a trace.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "platform/kept_file.h"

namespace svclayer {

enum TraceLevel : uint32_t {
  kTraceFatal = 0x01,
  kTraceError = 0x02,
  kTraceWarning = 0x04,
  kTraceInfo = 0x08,
  kTraceDebug = 0x10,
  // These two never go to the system log.
  kTracePackets = 0x20,
  kTraceRequests = 0x40,
};

class BREMTRACE {
 public:
  // `path` may be empty. The file is made when there is a first line for it, and opens with
  // `banner`.
  BREMTRACE(std::string path, std::string banner, uint32_t mask)
      : path_(std::move(path)), banner_(std::move(banner)), mask_(mask) {}
  // The trace of one session. It writes into the service's, and follows that one's mask until it is
  // given its own. `onDebugLine` hears of each line of that kind.
  BREMTRACE(BREMTRACE& service, std::function<void(const std::string&)> onDebugLine)
      : service_(&service), onDebugLine_(std::move(onDebugLine)), maskInUse_(&service.mask_) {}

  void setMask(uint32_t mask) { mask_ = mask, maskInUse_ = &mask_; }
  uint32_t mask() const {
    return maskInUse_.load(std::memory_order_relaxed)->load(std::memory_order_relaxed);
  }
  bool wants(TraceLevel level) const { return mask() & level; }

  // Use SERVICE_TRACE, which tests the mask before it works out the arguments. Control characters
  // are escaped, so that no client can forge a line.
  void write(TraceLevel level, const char* format, ...) __attribute__((format(printf, 3, 4)));
  // Sixteen bytes a line in hexadecimal, at the level of packets.
  void dump(std::string_view bytes);

  // The function of the innermost TraceScope, which lends its name to what fails below it. Only for
  // a trace that one thread has to itself, as that of a session.
  const char* step(const char* otherwise) const { return step_ ? step_ : otherwise; }

 private:
  friend class TraceScope;

  void writeLine(TraceLevel level, const std::string& line);

  const std::string path_;
  const std::string banner_;
  BREMTRACE* const service_ = nullptr;
  const std::function<void(const std::string&)> onDebugLine_;
  const char* step_ = nullptr;
  std::atomic<uint32_t> mask_ = 0;
  std::atomic<const std::atomic<uint32_t>*> maskInUse_ = &mask_;
  std::mutex mutex_;
  platform::KeptFile file_;
  time_t checkedAt_ = 0;
};

#define SERVICE_TRACE(trace, level, ...) \
  ((trace).wants(level) ? (trace).write(level, __VA_ARGS__) : void())

// Traces the entry and the exit of the function that holds it.
class TraceScope {
 public:
  explicit TraceScope(BREMTRACE& trace, const char* function = __builtin_FUNCTION())
      : trace_(trace), outer_(std::exchange(trace.step_, function)) {
    SERVICE_TRACE(trace_, kTraceDebug, "%s entry", function);
  }
  TraceScope(const TraceScope&) = delete;
  ~TraceScope() {
    SERVICE_TRACE(trace_, kTraceDebug, "%s exit", trace_.step_);
    trace_.step_ = outer_;
  }

 private:
  BREMTRACE& trace_;
  const char* outer_;
};

// "folder/name_pid[_number][-suffix].log", with what doesn't belong in a file name blanked out.
// Without a folder, nothing.
std::string BREMTRACE_BuildFileName(std::string_view folder, std::string_view name,
                                    uint32_t number = 0, std::string_view suffix = {});
// For what is the same in each process of this account, of which there may be one a minute for
// years. They share the file "folder/name_account.log", which gets the line unless it has had it
// today. If they can't write there, the system log gets it, and a file of that name in their
// temporary folder remembers it.
void writeOnceADay(std::string_view folder, std::string_view name, const std::string& line);

}  // namespace svclayer
