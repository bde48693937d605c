// The object behind an environment handle: the application's ODBC version and its connections.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "odbc/framework/diagnostics.h"
#include "odbc/framework/driver.h"

namespace odbc {

class BaseEnv {
 public:
  explicit BaseEnv(Driver& driver);
  ~BaseEnv();

  // The ODBC functions.
  ReturnCode getEnvAttr(SQLINTEGER attribute, SQLPOINTER value);
  ReturnCode setEnvAttr(SQLINTEGER attribute, SQLPOINTER value);
  ReturnCode endTran(SQLSMALLINT completion);
  ReturnCode allocConnection(SQLHANDLE* handle);
  void freeConnection(BaseConnection& connection);

  bool odbc2() const { return odbc2_.load(std::memory_order_relaxed); }
  // Guards the diagnostics and the list of connections. It is taken before a connection's lock.
  std::unique_lock<std::mutex> lock() { return std::unique_lock(mutex_); }

  BaseErrorList diagnostics{nullptr};

 private:
  Driver& driver_;
  std::atomic<bool> odbc2_ = false;
  std::mutex mutex_;
  std::vector<std::unique_ptr<BaseConnection>> connections_;
};

}  // namespace odbc
