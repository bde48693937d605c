// Small classes and functions that the library keeps for its callers.
#pragma once

#include <cstdio>
#include <string>

#include "filestream/reference_count.h"

#pragma GCC visibility push(default)

class ErrorMonitor;

// The base of counted objects whose holders may live on different threads. Only the count and the
// shareable flag are safe for that, not what a derived class adds.
class ThreadSafeRefCntObject : public DORV_RefCntObject {
 public:
  ~ThreadSafeRefCntObject() override;
  ThreadSafeRefCntObject& operator=(const ThreadSafeRefCntObject&) = default;

 protected:
  ThreadSafeRefCntObject() = default;
  ThreadSafeRefCntObject(const ThreadSafeRefCntObject&) = default;
};

// Describes a failed assertion, for callers that throw one. The library never does.
class DORV_AssertFailed {
 public:
  // Copies both texts; a null one is replaced by a text that says so.
  DORV_AssertFailed(const char* condition, const char* sourceFile, unsigned line);

  // The texts last as long as this object.
  [[nodiscard]] const char* Condition() const { return condition_.c_str(); }
  [[nodiscard]] const char* SourceFile() const { return sourceFile_.c_str(); }
  [[nodiscard]] unsigned LineNumber() const { return line_; }

 private:
  std::string condition_;
  std::string sourceFile_;
  unsigned line_;
};

// Holds one monitor for the whole process, without owning or using it. Null at first.
class DorvErrorContext {
 public:
  [[nodiscard]] static ErrorMonitor* GetErrorMonitor();
  static void SetErrorMonitor(ErrorMonitor* monitor);
};

// Reads a line of at most size - 1 bytes into `buffer` and terminates it; `size` is at least 1.
// The line keeps its end, and CR, LF and CR LF all arrive as LF. NUL bytes are dropped. Returns
// `buffer`, or null at the end of the file.
char* ReadLine(char* buffer, int size, std::FILE* file);

#pragma GCC visibility pop
