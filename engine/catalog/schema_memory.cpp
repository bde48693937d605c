#include "engine/catalog/schema_memory.h"

#include <algorithm>

#include "engine/catalog/schema_files.h"
#include "platform/file_status.h"

namespace engine {
namespace {

constexpr size_t kMostColumns = 2048;

}  // namespace

FileVersion versionOf(const std::string& folder, int kind) {
  const auto status = platform::FileStatus::of(schemaFile(folder, kind).path);
  return {status.st_ino, status.st_size,
          status.st_ctim.tv_sec * 1'000'000'000 + status.st_ctim.tv_nsec, status.isSettled()};
}

const StoredTable* SchemaMemory::find(const std::string& folder, const std::u16string& key) {
  if (!tables_.contains(key)) return nullptr;
  refresh(folder);
  return tables_.empty() ? nullptr : &tables_.at(key);
}

void SchemaMemory::refresh(const std::string& folder) {
  const auto before = versions_;
  for (int kind = DAMOBJ_TYPE_TABLE; kind <= DAMOBJ_TYPE_FKEY; ++kind)
    versions_[kind - DAMOBJ_TYPE_TABLE] = versionOf(folder, kind);
  if (versions_ != before) forget();
}

XmTree* SchemaMemory::newTree() {
  XmTree::free(std::exchange(unclaimed_, nullptr));
  if (columnCount_ > kMostColumns) forget();
  const bool settled = std::ranges::all_of(versions_, &FileVersion::isSettled);
  return unclaimed_ = settled ? objects_.newChild() : nullptr;
}

void SchemaMemory::remember(const std::u16string& key, const StoredTable& table) {
  tables_.emplace(key, table);
  columnCount_ += table.columns.size();
  unclaimed_ = nullptr;
}

const FileVersion& SchemaMemory::columnsVersion() const {
  return versions_[DAMOBJ_TYPE_COLUMN - DAMOBJ_TYPE_TABLE];
}

void SchemaMemory::forget() {
  tables_.clear();
  objects_.reset();
  unclaimed_ = nullptr;
  columnCount_ = 0;
}

}  // namespace engine
