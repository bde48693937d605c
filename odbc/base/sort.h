// Sorts records of one length, lying one after another in the caller's memory, by several keys.
// Records that are equal in all keys keep their order.
//
// Our driver leaves sorting to its engine. This is offered to drivers on the framework whose data
// source cannot sort, as for the results of catalog functions.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

namespace odbc {

// Orders narrow texts as a reader would ("a" before "B"); each ends at its first NUL.
int kvCompareTextA(std::string_view a, std::string_view b);

class KvSort {
 public:
  static constexpr size_t kMaxKeys = 64;

  // Orders the fields of two records: negative, 0 or positive.
  using Comparison = std::function<int(std::string_view a, std::string_view b)>;
  static int compareBytes(std::string_view a, std::string_view b) { return a.compare(b); }
  // For a field that holds a pointer to an object with a member compare().
  template <class Object>
  static int compareObjects(std::string_view a, std::string_view b) {
    const Object *first, *second;
    a.copy(reinterpret_cast<char*>(&first), sizeof first);
    b.copy(reinterpret_cast<char*>(&second), sizeof second);
    return first->compare(*second);
  }

  explicit KvSort(size_t recordLength) : recordLength_(recordLength) {}

  // `comparison` is one of the three above, or the caller's own.
  [[nodiscard]] bool addKey(size_t offset, size_t length, Comparison comparison = compareBytes,
                            bool descending = false);
  void sort(std::span<char> records) const;

 private:
  struct Key {
    size_t offset, length;
    Comparison comparison;
    bool descending;
  };

  size_t recordLength_;
  std::vector<Key> keys_;
};

}  // namespace odbc
