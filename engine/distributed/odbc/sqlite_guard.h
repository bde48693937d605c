// SQLite's ODBC driver gives each database functions that read and write files, or load libraries.
// A view, a trigger, a CHECK or a full-text table calls them with the rights of whoever opens its
// file, who may only have listed the columns.
#pragma once

namespace engine {

// Begins before a connect, and ends on the same thread. The application's own databases aren't
// touched.
class SqliteGuard {
 public:
  SqliteGuard();
  SqliteGuard(const SqliteGuard&) = delete;
  ~SqliteGuard();

  // After the connect has succeeded: takes those functions from the database that it has opened.
  // One from unixODBC's pool has lost them before. False if they stay.
  bool takeFunctions() const;
};

}  // namespace engine
