// SQLite calls us for each database that is opened in the process, and so gives us the driver's. To
// forbid the functions instead wouldn't do: an authorizer isn't asked about a CHECK, and
// `PRAGMA trusted_schema` passes over full-text tables, and refuses JSON.
#include "engine/distributed/odbc/sqlite_guard.h"

#include "platform/library.h"

namespace engine {
namespace {

// As SQLite declares them.
using OnOpening = int(void* database, char**, const void*);
using CallForNew = int(OnOpening*);
using CreateFunction = int(void* database, const char* name, int arguments, int encoding, void*,
                           void*, void*, void*);
using EnableLoadExtension = int(void* database, int isEnabled);

struct Sqlite {
  CallForNew* callForNew = nullptr;
  CreateFunction* createFunction = nullptr;
  EnableLoadExtension* enableLoadExtension = nullptr;
};

// All null if there is none, so that it calls for no database.
const Sqlite& sqlite() {
  static const Sqlite functions = []() -> Sqlite {
    const auto library = platform::Library::load("libsqlite3.so.0");
    if (!library) return {};
    // It never forgets our address.
    library.pin();
    platform::Library::load(platform::ownLibraryPath()).pin();
    return {library.find<CallForNew>("sqlite3_auto_extension"),
            library.find<CreateFunction>("sqlite3_create_function"),
            library.find<EnableLoadExtension>("sqlite3_enable_load_extension")};
  }();
  return functions;
}

thread_local bool isWatching = false;
thread_local void* opened = nullptr;

// An extension that the driver loads may open others after it.
int noteIfOurs(void* database, char**, const void*) {
  if (isWatching && !opened) opened = database;
  return 0;
}

}  // namespace

SqliteGuard::SqliteGuard() {
  opened = nullptr;
  isWatching = true;
  // Each time, as an application may take it back.
  if (sqlite().callForNew) sqlite().callForNew(noteIfOurs);
}

SqliteGuard::~SqliteGuard() { isWatching = false; }

bool SqliteGuard::takeFunctions() const {
  constexpr int kUtf8 = 1;
  const auto take = [](const char* function, int arguments) {
    return sqlite().createFunction(opened, function, arguments, kUtf8, nullptr, nullptr, nullptr,
                                   nullptr) == 0;
  };
  // A tokenizer is named by an address in memory.
  return !opened ||
         (take("blob_import", 1) && take("blob_export", 2) && take("fts3_tokenizer", 1) &&
          take("fts3_tokenizer", 2) && sqlite().enableLoadExtension(opened, false) == 0);
}

}  // namespace engine
