// Where the libraries report what doesn't stop their work, and on whose behalf a thread works.
#pragma once

#include <cstdint>

#include "errtexts/error_text.h"

// The host's own record of a caller.
class PackageProxy;

#pragma GCC visibility push(default)

// Belongs to whoever made it, and is called on the thread that has something to report.
class ErrorMonitor {
 public:
  virtual ~ErrorMonitor();
  virtual void Report(ErrorText error) = 0;
};

// Passes reports on to plain functions of the host.
class DorvErrorMonitor : public ErrorMonitor {
 public:
  // The severities 0 to 4 arrive as the codes 1, 2, 0, 5 and 6; any other as 0.
  using ReportCallback = void (*)(const char* text, int code);
  using AttentionChecker = void (*)(int64_t* attention);

  // `report` must not be null.
  explicit DorvErrorMonitor(ReportCallback report);

  void Report(ErrorText error) override;
  // The host's chance to interrupt long work. Does nothing without a checker.
  virtual void AttentionCheck(int64_t* attention);
  void SetAttentionChecker(AttentionChecker checker) { checker_ = checker; }

 private:
  ReportCallback report_;
  AttentionChecker checker_ = nullptr;
};

// A scope after which the thread has the caller again that it had before.
class DorvServerCallContext {
 public:
  DorvServerCallContext();
  DorvServerCallContext(const DorvServerCallContext&) = delete;
  DorvServerCallContext& operator=(const DorvServerCallContext&) = delete;
  ~DorvServerCallContext();

  // The calling thread's caller, null until one is set.
  static PackageProxy* GetCaller();
  static void SetCaller(PackageProxy* caller);

 private:
  PackageProxy* saved_;
};

#pragma GCC visibility pop
