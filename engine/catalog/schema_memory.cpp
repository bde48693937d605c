/*
 * Keeps the tables read from the schema files and drops them all when a file's stamp changes. A
 * caller that gets null from `find` calls `refresh`, `newTree` and `remember` in that order. The
 * objects of all remembered tables hang from one tree, so they are forgotten together.
 */
#include "engine/catalog/schema_memory.h"

#include <algorithm>

#include "engine/catalog/schema_files.h"
#include "platform/file.h"
#include "platform/file_system.h"

namespace engine {

using platform::FileStamp;

namespace {

constexpr size_t kMostColumns = 2048;

}  // namespace

SchemaMemory::SchemaMemory(const std::string& folder)
    : isOnNetwork_(platform::isOnNetwork(
          platform::File::tryOpen(folder, O_RDONLY | O_DIRECTORY).descriptor())) {}

const StoredTable* SchemaMemory::find(const std::string& folder, const std::u16string& key,
                                      Purpose purpose) {
  if (!tables_.contains(key)) return nullptr;
  refresh(folder, purpose);
  // The key was there before `refresh`, which removes either nothing or everything.
  return tables_.empty() ? nullptr : &tables_.at(key);
}

void SchemaMemory::refresh(const std::string& folder, Purpose purpose) {
  const auto before = stamps_;
  // For kColumns the stamps of indexes and keys keep their old values, so a later kAll still
  // notices their change.
  const int last = purpose == kColumns ? DAMOBJ_TYPE_COLUMN : DAMOBJ_TYPE_FKEY;
  for (int kind = DAMOBJ_TYPE_TABLE; kind <= last; ++kind) {
    const std::string path = schemaFile(folder, kind).path;
    stamps_[kind - DAMOBJ_TYPE_TABLE] =
        (isOnNetwork_ ? platform::currentStatus(path) : platform::FileStatus::of(path)).stamp();
  }
  if (stamps_ != before) forget();
}

XmTree* SchemaMemory::newTree() {
  // A tree is left here when its reading was never remembered, for example because it failed.
  XmTree::free(std::exchange(unclaimed_, nullptr));
  if (columnCount_ > kMostColumns) forget();
  const bool settled = std::ranges::all_of(stamps_, &FileStamp::isSettled);
  return unclaimed_ = settled ? objects_.newChild() : nullptr;
}

void SchemaMemory::remember(const std::u16string& key, const StoredTable& table) {
  tables_.emplace(key, table);
  columnCount_ += table.columns.size();
  unclaimed_ = nullptr;
}

const FileStamp& SchemaMemory::columnsStamp() const {
  return stamps_[DAMOBJ_TYPE_COLUMN - DAMOBJ_TYPE_TABLE];
}

void SchemaMemory::forget() {
  tables_.clear();
  objects_.reset();
  unclaimed_ = nullptr;
  columnCount_ = 0;
}

}  // namespace engine
