// Named settings in the byte order of their keys, for one thread at a time. A text that is handed
// out is valid until its entry is replaced or goes.
#pragma once

#include <map>
#include <string>

#pragma GCC visibility push(default)

class DORVRegistryMap {
 public:
  // Replaces the value of a key that is there.
  void InsertValue(const char* key, const char* value);
  const char* GetValue(const char* key, const char* fallback = nullptr) const;
  void Remove(const char* key);

  // Null at the end, and after a key that is not in the map.
  const char* GetFirstKey() const;
  const char* GetNextKey(const char* key) const;
  int GetMapSize() const;

  // Makes this map a copy of `other`.
  void Clone(const DORVRegistryMap& other);
  void ClearMap();

 private:
  std::map<std::string, std::string, std::less<>> entries_;
};

#pragma GCC visibility pop
