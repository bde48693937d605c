// SQLite's ODBC driver has functions that read and write files, or load libraries. A view, a
// trigger or a full-text table calls them with the rights of whoever opens its file, who may only
// have listed the columns.
#pragma once

namespace engine {

// While it lives, each SQLite database that its thread opens refuses those functions from then on.
// The application's own databases aren't touched.
class SqliteGuard {
 public:
  SqliteGuard();
  SqliteGuard(const SqliteGuard&) = delete;
  ~SqliteGuard();
};

}  // namespace engine
