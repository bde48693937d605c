#include "engine/catalog/schema_memory.h"

#include <algorithm>

#include "engine/catalog/schema_files.h"

namespace engine {

using platform::FileStamp;

namespace {

constexpr size_t kMostColumns = 2048;

}  // namespace

FileStamp stampOf(const std::string& folder, int kind) {
  return platform::FileStatus::of(schemaFile(folder, kind).path).stamp();
}

const StoredTable* SchemaMemory::find(const std::string& folder, const std::u16string& key,
                                      Purpose purpose) {
  if (!tables_.contains(key)) return nullptr;
  refresh(folder, purpose);
  return tables_.empty() ? nullptr : &tables_.at(key);
}

void SchemaMemory::refresh(const std::string& folder, Purpose purpose) {
  const auto before = stamps_;
  const int last = purpose == kColumns ? DAMOBJ_TYPE_COLUMN : DAMOBJ_TYPE_FKEY;
  for (int kind = DAMOBJ_TYPE_TABLE; kind <= last; ++kind)
    stamps_[kind - DAMOBJ_TYPE_TABLE] = stampOf(folder, kind);
  if (stamps_ != before) forget();
}

XmTree* SchemaMemory::newTree() {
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
