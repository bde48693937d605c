// SQLite asks an authorizer for each function in a text that it prepares, also in those of its own.
// To forbid by `PRAGMA trusted_schema` wouldn't do: that passes over the texts of full-text tables,
// and refuses JSON in a CHECK.
#include "engine/distributed/odbc/sqlite_guard.h"

#include "platform/library.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr int kAllowed = 0, kDenied = 1, kUseOfFunction = 31;

using Authorizer = int(void*, int action, const char*, const char* name, const char*, const char*);
using SetAuthorizer = int(void* database, Authorizer*, void*);
using OnOpening = int(void* database, char**, const void*);

SetAuthorizer* setAuthorizer = nullptr;
thread_local bool isGuarding = false;

int authorize(void*, int action, const char*, const char* name, const char*, const char*) {
  if (action != kUseOfFunction || !name) return kAllowed;
  for (const char* denied : {"blob_import", "blob_export", "load_extension", "fts3_tokenizer"})
    if (platform::equalsIgnoreCase(name, denied)) return kDenied;
  return kAllowed;
}

int guardIfOurs(void* database, char**, const void*) {
  return isGuarding ? setAuthorizer(database, authorize, nullptr) : kAllowed;
}

}  // namespace

SqliteGuard::SqliteGuard() {
  static const auto callForNew = []() -> int (*)(OnOpening*) {
    const auto sqlite = platform::Library::load("libsqlite3.so.0");
    if (!sqlite) return nullptr;
    // Databases in unixODBC's pool outlive the engine.
    sqlite.pin();
    platform::Library::load(platform::ownLibraryPath()).pin();
    setAuthorizer = sqlite.find<SetAuthorizer>("sqlite3_set_authorizer");
    return setAuthorizer ? sqlite.find<int(OnOpening*)>("sqlite3_auto_extension") : nullptr;
  }();
  if (callForNew) callForNew(guardIfOurs);  // each time, as an application may take it back
  isGuarding = true;
}

SqliteGuard::~SqliteGuard() { isGuarding = false; }

}  // namespace engine
