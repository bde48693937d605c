// The built-in store as planning and execution see it.
#include "engine/catalog/store_access.h"

#include <sys/stat.h>

#include "engine/base/statement.h"
#include "engine/catalog/record_files.h"
#include "engine/catalog/schema_ddl.h"
#include "engine/tree/nodes.h"

namespace engine {

bool takesDirectRoad(const DamConn& connection) {
  return connection.usesBuiltInStore() && !connection.storeIsObserved;
}

uint64_t storedTableBytes(const DamConn& connection, const SqlTableNode& table) {
  const std::string path =
      csv_build_data_file_name(connection.schemaPath, table.owner, table.name, table.path);
  struct stat status;
  // A file that is missing or can't be asked about counts as 0 bytes.
  return stat(path.c_str(), &status) == 0 ? status.st_size : 0;
}

// If the statement already has its changes, this object stays empty and its commit does nothing,
// so the outer owner decides when they take effect.
StoreChange::StoreChange(DamStmt& statement) : statement_(statement) {
  if (!statement.connection.usesBuiltInStore() || statement.fileChanges) return;
  changes_ = std::make_unique<FileChanges>(statement.connection.schemaPath, &statement);
  statement.fileChanges = changes_.get();
}

StoreChange::~StoreChange() {
  // This runs before the member is destroyed, so the statement never keeps a pointer to freed
  // changes.
  if (changes_) statement_.fileChanges = nullptr;
}

void StoreChange::commit() {
  if (changes_) changes_->commit();
}

}  // namespace engine
