// The process's numbers for value-label tables.
#include <bit>
#include <mutex>
#include <utility>
#include <vector>

#include "backend/casebook/dictionary/position_index.h"
#include "casebook/value_labels.h"
#include "hostlayer/contract.h"

namespace {

// Tables and their numbers, in the order of their arrival. A number is its own hash.
class Entries {
 public:
  // Appends to all three lists, so that one entry number means the same table and id in each. A
  // table that is added twice has two entries, and find gives the first.
  void add(DORV_VLImplPointer table, DORV_VLMapID id) {
    tables_.push_back(std::move(table));
    byTable_.append(hashOf(tables_.back()));
    byId_.append(id.Word());
  }

  int size() const { return byId_.size(); }
  const DORV_VLImplPointer& tableAt(int entry) const { return tables_[entry]; }
  // The hash that byId_ keeps is the whole id word, so the ids need no list of their own.
  DORV_VLMapID idAt(int entry) const { return DORV_VLMapID(byId_.hashAt(entry)); }
  void renumber(int entry, DORV_VLMapID id) { byId_.change(entry, id.Word()); }

  int find(const DORV_VLImplPointer& table) const {
    return byTable_.find(hashOf(table),
                         [&](int entry) { return tables_[entry].get() == table.get(); });
  }
  // Equal hashes are equal ids here, so there is nothing left to compare.
  int find(DORV_VLMapID id) const {
    return byId_.find(id.Word(), [](int) { return true; });
  }

 private:
  // Where addresses have 64 bits, this keeps the lower 32. Two tables can share those, which is
  // why find compares the pointers as well.
  static std::uint32_t hashOf(const DORV_VLImplPointer& table) {
    return static_cast<std::uint32_t>(std::bit_cast<std::uintptr_t>(table.get()));
  }

  std::vector<DORV_VLImplPointer> tables_;
  casebook::PositionIndex byTable_;
  casebook::PositionIndex byId_;
};

struct Registry {
  std::mutex mutex;
  Entries entries;
  unsigned originator = 0;
  std::uint32_t nextSerial = 0;
};

// Never destroyed, so that it serves static destructors too.
Registry& registry() {
  static auto& instance = *new Registry;
  return instance;
}

}  // namespace

void DORV_VLMapRegistry::SetOriginator(unsigned tag) {
  std::lock_guard lock(registry().mutex);
  registry().originator = tag;
}

DORV_VLMapID DORV_VLMapRegistry::Add(const DORV_VLImplPointer& table, DORV_VLMapID id) {
  if (!table.IsValid()) return {};
  std::lock_guard lock(registry().mutex);
  // The serial is taken under the lock, so two threads can't get the same one. An id that the
  // caller brings is kept and uses up no serial.
  if (id.IsEmpty()) id = DORV_VLMapID(registry().nextSerial++, registry().originator);
  registry().entries.add(table, id);
  return id;
}

DORV_VLMapID DORV_VLMapRegistry::GetID(const DORV_VLImplPointer& table) {
  std::lock_guard lock(registry().mutex);
  const int entry = registry().entries.find(table);
  return entry < 0 ? DORV_VLMapID() : registry().entries.idAt(entry);
}

void DORV_VLMapRegistry::SetID(const DORV_VLImplPointer& table, DORV_VLMapID id) {
  std::lock_guard lock(registry().mutex);
  const int entry = registry().entries.find(table);
  REQUIRE_AS(entry >= 0, "i < _Pairs.size()");
  registry().entries.renumber(entry, id);
}

DORV_VLImplPointer DORV_VLMapRegistry::GetMap(const DORV_VLMapID& id) {
  if (id.IsEmpty()) return {};
  std::lock_guard lock(registry().mutex);
  const int entry = registry().entries.find(id);
  return entry < 0 ? DORV_VLImplPointer() : registry().entries.tableAt(entry);
}

// Tables that are still shared keep their order and ids, but their entries move down, so an entry
// number is good only while the lock is held. nextSerial is left alone and doesn't start again at
// serials already given out.
void DORV_VLMapRegistry::CollectGarbage() {
  std::lock_guard lock(registry().mutex);
  Entries& entries = registry().entries;
  Entries kept;
  for (int entry = 0; entry < entries.size(); ++entry)
    if (entries.tableAt(entry)->IsShared()) kept.add(entries.tableAt(entry), entries.idAt(entry));
  // The old entries are let go while the mutex is held. It isn't recursive, so nothing that runs
  // here may call the registry.
  entries = std::move(kept);
}
