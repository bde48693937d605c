// The built-in store as planning and execution see it.
#include "engine/storage/store_access.h"

#include "engine/base/statement.h"
#include "engine/storage/file_changes.h"

namespace engine {

bool takesDirectRoad(const DamConn& connection) {
  return connection.usesBuiltInStore() && !connection.storeIsObserved;
}

StoreChange::StoreChange(DamStmt& statement) : statement_(statement) {
  if (!statement.connection.usesBuiltInStore()) return;
  // The first one for a statement makes the FileChanges and publishes it; a nested one finds it
  // here and keeps only the pointer, so its `changes_` stays empty.
  if ((shared_ = statement.fileChanges)) return;
  changes_ = std::make_unique<FileChanges>(statement.connection.schemaPath, &statement);
  statement.fileChanges = changes_.get();
  const FolderLock& lock = changes_->lock();
  if (lock.mustShowWork()) statement.showWork = [&lock] { lock.showWork(); };
}

StoreChange::~StoreChange() {
  if (changes_) {
    statement_.fileChanges = nullptr;
    // This callback refers to the lock inside `changes_`, which is destroyed after this body, so
    // it has to go first.
    statement_.showWork = nullptr;
  }
  if (shared_) shared_->dropStatement();
}

void StoreChange::commit() {
  if (changes_) changes_->commit();
  // Clearing `shared_` keeps the destructor from dropping what is kept here.
  if (shared_) std::exchange(shared_, nullptr)->keepStatement();
}

StoreView::StoreView(DamStmt& statement) : statement_(statement) {
  if (statement.connection.usesBuiltInStore()) statement.storeView = this;
}

StoreView::~StoreView() {
  if (statement_.storeView == this) statement_.storeView = nullptr;
}

}  // namespace engine
