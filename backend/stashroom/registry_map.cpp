// A standard map behind C texts, of which null reads as empty.
#include "stashroom/registry_map.h"

#include "platform/text.h"

using platform::viewOf;

void DORVRegistryMap::InsertValue(const char* key, const char* value) {
  entries_.insert_or_assign(std::string(viewOf(key)), std::string(viewOf(value)));
}

const char* DORVRegistryMap::GetValue(const char* key, const char* fallback) const {
  const auto entry = entries_.find(viewOf(key));
  return entry == entries_.end() ? fallback : entry->second.c_str();
}

void DORVRegistryMap::Remove(const char* key) { entries_.erase(std::string(viewOf(key))); }

const char* DORVRegistryMap::GetFirstKey() const {
  return entries_.empty() ? nullptr : entries_.begin()->first.c_str();
}

const char* DORVRegistryMap::GetNextKey(const char* key) const {
  auto entry = entries_.find(viewOf(key));
  return entry == entries_.end() || ++entry == entries_.end() ? nullptr : entry->first.c_str();
}

int DORVRegistryMap::GetMapSize() const { return static_cast<int>(entries_.size()); }
void DORVRegistryMap::Clone(const DORVRegistryMap& other) { entries_ = other.entries_; }
void DORVRegistryMap::ClearMap() { entries_.clear(); }
