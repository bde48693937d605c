// The driver's containers: thin, typed shapes over std::vector, whose types say who owns what.
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "odbc/base/text.h"

namespace odbc {

// Owns its objects, which never move in memory.
template <class T>
using KvArray = std::vector<std::unique_ptr<T>>;

// Refers to objects that enter and leave it themselves (std::erase).
template <class T>
using KvList = std::vector<T*>;

using KvBitArray = std::vector<bool>;

// Keeps its items in order; equal ones stay in the order of their insertion.
template <class T, class Less = std::less<T>>
class KvSortedArray {
 public:
  void insert(T item) {
    items_.insert(std::upper_bound(items_.begin(), items_.end(), item, Less()), std::move(item));
  }
  const std::vector<T>& items() const { return items_; }

 private:
  std::vector<T> items_;
};

// A few values by name, in the order in which they were added. Of equal keys the first is found.
template <class Char, class Value>
class KvSeqDictionary {
 public:
  using Key = std::basic_string_view<Char>;
  struct Entry {
    std::basic_string<Char> key;
    Value value;
  };

  explicit KvSeqDictionary(bool ignoreCase = false) : ignoreCase_(ignoreCase) {}

  void add(Key key, Value value) {
    entries_.push_back({decltype(Entry::key)(key), std::move(value)});
  }
  // size() when the key is absent.
  size_t indexOf(Key key) const {
    const auto matches = [&](const Entry& entry) {
      return ignoreCase_ ? kvStrEqualNoCase(Key(entry.key), key) : entry.key == key;
    };
    return std::find_if(begin(), end(), matches) - begin();
  }
  bool contains(Key key) const { return indexOf(key) < size(); }
  Value* find(Key key) {
    const size_t index = indexOf(key);
    return index < size() ? &entries_[index].value : nullptr;
  }
  void remove(Key key) {
    if (const size_t index = indexOf(key); index < size()) entries_.erase(begin() + index);
  }

  size_t size() const { return entries_.size(); }
  const Entry& operator[](size_t index) const { return entries_[index]; }
  Value& valueAt(size_t index) { return entries_[index].value; }
  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  std::vector<Entry> entries_;
  bool ignoreCase_;
};

}  // namespace odbc
