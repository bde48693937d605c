// GROUP BY, set functions and DISTINCT: one row for each key, in the order of the keys, made of the
// key's first row and the results of its set functions.
//
// Rows are hashed as they arrive and only the groups are sorted. Once the table is full, the rows
// of keys that are not in it go to an external sort, and at the end the two are merged. So a group
// is wholly in one or the other, and no partial results are ever combined.
#pragma once

#include "engine/exec/external_sort.h"
#include "engine/exec/key_index.h"
#include "engine/exec/set_functions.h"

namespace engine {

class Grouping final : public RowStage {
 public:
  struct Options {
    std::vector<KeyPart> keys;  // none: all rows are one group, which exists even without rows
    // The rows come grouped: each run of equal keys is a group, and the groups keep their order.
    bool consecutive = false;
    Slots carried;  // what is kept of a group's first row
    MemoryLimit limit;
  };

  Grouping(DamStmt& statement, const SqlResultTable& table, Options options,
           SetFunctions functions = {});

  void add(const SqlRow& row) override;
  void finish() override;
  const SqlRow* next() override;
  int64_t size() const override;
  bool onDisk() const override { return overflow_.onDisk(); }
  int64_t rowsAdded() const { return rowsAdded_; }

 private:
  // The state of the set functions lies directly behind, and behind that the first row's record.
  struct alignas(uint64_t) Group {
    uint32_t recordSize;
    uint32_t rows = 0;  // for the trace alone
    char* state() { return reinterpret_cast<char*>(this + 1); }
  };

  struct GroupKey : SortKey {
    GroupKey(std::string_view key, uint32_t group) : SortKey(key), group(group) {}
    uint32_t group;  // its number
  };
  // What a group takes beside itself: its place in `groups_` and, later, in `order_`.
  static constexpr size_t kBytesPerGroup = sizeof(void*) + kBytesPerSorted<GroupKey>;

  std::string_view keyOf(const SqlRow& row);
  Group* newGroup(const SqlRow& first, Arena& memory);
  Group* gatherFromOverflow();
  const SqlRow* rowOf(Group& group);
  const SqlRow* nextHashedGroup();
  void traceGroupCount() const;

  DamStmt& statement_;
  const SqlResultTable& table_;
  SetFunctions functions_;
  const Slots carried_;
  const MemoryLimit limit_;

  std::optional<KeyEncoder> runKeys_;  // only for consecutive groups, whose key is their number
  std::string currentKey_;
  int64_t runs_ = 0;

  KeyEncoder keys_;
  KeyIndex index_{keys_};
  SegmentedVector<Group*> groups_;
  Arena memory_;
  FieldWriter writer_;
  bool full_ = false;
  RowSorter overflow_;

  LargeVector<GroupKey> order_;  // of the hashed groups
  size_t position_ = 0;
  const SqlRow* overflowRow_ = nullptr;
  size_t overflowGroups_ = 0;
  int64_t rowsAdded_ = 0;
  ScratchRow result_;
  Arena resultMemory_;
};

}  // namespace engine
