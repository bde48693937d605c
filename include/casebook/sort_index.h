// A sparse index over sorted cases: the sort keys, and for some rows their key text. A case's key
// text is its keys one after the other, a string with all its bytes and a number in 41 characters:
//
//     000000000000000000000005.0000000000000000
//
// Rows count from 1 here. Nothing checks that the cases are still in the order of the index:
// whoever selects or moves cases, or removes variables, empties it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#pragma GCC visibility push(default)

class DORV_DataSource;
class DORV_InputCaseIterator;

struct FileSort {
  struct SortKey {
    std::int32_t cell = 0;   // The key's first cell in a case.
    std::int32_t order = 0;  // Kept for the caller.
    std::int32_t width = 0;  // 0 for a number.
    bool operator==(const SortKey&) const = default;
  };
};

class SortIndexInfo {
 public:
  class SortIndexKeyRowPair {
   public:
    SortIndexKeyRowPair() = default;
    SortIndexKeyRowPair(std::string key, std::int64_t row) : key_(std::move(key)), row_(row) {}

    [[nodiscard]] const std::string& GetKeyValue() const { return key_; }
    void SetKeyValue(const std::string& key) { key_ = key; }
    [[nodiscard]] std::int64_t GetRowIndex() const { return row_; }
    void SetRowIndex(const std::int64_t& row) { row_ = row; }

   private:
    std::string key_;
    std::int64_t row_ = 0;
  };

  // The major key comes first.
  void SetIndexKeys(const std::vector<FileSort::SortKey>& keys) { keys_ = keys; }
  [[nodiscard]] std::vector<FileSort::SortKey> GetIndexKeys() const { return keys_; }
  // In ascending order of their keys.
  void SetIndex(const std::vector<SortIndexKeyRowPair>& pairs) { pairs_ = pairs; }
  [[nodiscard]] std::vector<SortIndexKeyRowPair> GetIndex() const { return pairs_; }
  // Kept for the caller.
  void SetRequestedIndexSize(const long& size) { requestedSize_ = size; }
  [[nodiscard]] long GetRequestedIndexSize() const { return requestedSize_; }
  // The source whose cases are searched. A dictionary's index searches its own data source, or
  // where that is a view, the source below it. Another one can be set, which is not owned; copies
  // keep it, also those in a copied dictionary.
  void SetDataSource(const DORV_DataSource* source) { fDataSource = source; }
  [[nodiscard]] const DORV_DataSource* GetDataSource() const;

  // The key text of the iterator's current case; empty if a key lies outside the case.
  [[nodiscard]] std::string BuildKeyValuesFromCase(DORV_InputCaseIterator* iterator) const;

  // The row of a case with this key text, or -1. Strings are compared as ObsValue does, numbers as
  // numbers. Throws std::out_of_range when the text ends before its last key begins.
  [[nodiscard]] std::int64_t FindRecordFromKeyValues(const std::string& key) const;
  // The same with the caller's iterator, if not null, which is left at any row. The flag is unused.
  [[nodiscard]] std::int64_t FindRecordFromKeyValues(const std::string& key, bool& flag,
                                                     DORV_InputCaseIterator* iterator) const;

  // The text without leading and trailing blanks.
  [[nodiscard]] static std::string LRTrim(const std::string& text);

 private:
  friend class DORV_DataSource;

  long requestedSize_ = 0;
  std::vector<FileSort::SortKey> keys_;
  std::vector<SortIndexKeyRowPair> pairs_;
  const DORV_DataSource* fDataSource = nullptr;
  std::weak_ptr<const DORV_DataSource> owner_;  // whose dictionary this is part of
};

#pragma GCC visibility pop
