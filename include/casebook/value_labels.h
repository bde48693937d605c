// Value labels: the texts that stand for a variable's values. A table is shared by all variables
// and maps that hold it; a map that changes it first takes a copy of its own.
//
// A value is found by its bits. Tables are walked in ascending order of their values, cell by cell,
// each cell read as a double, also a string's: data files are written in that order. +0.0 comes
// before -0.0, and NaNs come last.
#pragma once

#include <concepts>
#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "casebook/cells.h"
#include "casebook/identity.h"
#include "casebook/support.h"

#pragma GCC visibility push(default)

struct ValueLabel {
  CellArray value;
  std::string label;
  bool operator==(const ValueLabel&) const = default;
};

// The table. It is changed through DORV_ValueLabelMap.
class DORV_VLMapImpl : public ThreadSafeRefCntObject {
 public:
  explicit DORV_VLMapImpl(int type);
  DORV_VLMapImpl(const DORV_VLMapImpl& other);
  DORV_VLMapImpl(DORV_VLMapImpl&& other) noexcept;
  DORV_VLMapImpl& operator=(const DORV_VLMapImpl& other);
  DORV_VLMapImpl& operator=(DORV_VLMapImpl&& other) noexcept;
  ~DORV_VLMapImpl() override;

  [[nodiscard]] int Size() const;
  // The pair at this place of the order, from 0 to Size() - 1. Valid until the table changes.
  [[nodiscard]] const ValueLabel& operator[](int place) const;

 private:
  friend class DORV_ValueLabelMap;
  class Pairs;

  int type_;
  std::unique_ptr<Pairs> pairs_;  // Null until the first pair.
};

// A share in a table, or in none.
class DORV_VLImplPointer : public RefCountPtr<DORV_VLMapImpl> {
 public:
  DORV_VLImplPointer() = default;
  DORV_VLImplPointer(DORV_VLMapImpl* table) : RefCountPtr<DORV_VLMapImpl>(table) {}

  // By address, for use as a key.
  [[nodiscard]] bool operator<(const DORV_VLImplPointer& other) const {
    return std::less<const DORV_VLMapImpl*>()(get(), other.get());
  }
};

// Looks up, adds and walks the labels of a table. Label texts and cells that it hands out belong
// to the table and are valid until that changes or is freed.
class DORV_ValueLabelMap {
 public:
  // A new table for values of this type: 0 for numbers, else a string's width.
  explicit DORV_ValueLabelMap(int type);
  // Shares the table, if there is one.
  DORV_ValueLabelMap(const DORV_VLImplPointer& table) : fpImpl(table) {}

  // For DORV_Variable::SetValueLabels.
  operator DORV_VLImplPointer&() { return fpImpl; }
  operator const DORV_VLImplPointer&() const { return fpImpl; }

  // Adds a label, or replaces the one that the value has. The map must have a table. Cells are as
  // many as the type needs; a text is cut at a whole character or padded to fit them.
  void AddPair(const OBS* value, const std::string& label);
  void AddPair(const double& value, const std::string& label);
  void AddPair(std::integral auto value, const std::string& label) {
    AddPair(static_cast<double>(value), label);
  }
  void AddPair(const std::string& value, const std::string& label);

  // Null when the value has no label.
  [[nodiscard]] const char* GetLabel(const OBS* value) const;
  [[nodiscard]] const char* GetLabel(const double& value) const;
  [[nodiscard]] const char* GetLabel(std::integral auto value) const {
    return GetLabel(static_cast<double>(value));
  }
  [[nodiscard]] const char* GetLabel(const std::string& value) const;

  // Starts a walk. Copies of the map go on from where it stood. Start again after a change, or
  // pairs may come twice.
  void Reset();
  // Gives the next pair and returns 1, or returns 0 at the end. A text has Type() bytes.
  int GetNextPair(const OBS*& value, const char*& label) const;
  int GetNextPair(double& value, const char*& label) const;
  int GetNextPair(std::string& value, const char*& label) const;

  [[nodiscard]] unsigned Size() const;
  // The map must have a table.
  [[nodiscard]] int Type() const;
  // Changes the type. Values are cut or padded with blanks to its number of cells.
  void Type(int type);

  // The same pairs, whatever the types. No table equals only no table.
  [[nodiscard]] bool operator==(const DORV_ValueLabelMap& other) const;

 private:
  void add(CellArray value, std::string label);

  DORV_VLImplPointer fpImpl;
  mutable std::optional<int> fIter;  // The place of the next pair.
};

// Numbers for tables, for the whole process. An entry keeps its table alive.
class DORV_VLMapRegistry {
 public:
  // The tag of the numbers that are made from now on.
  static void SetOriginator(unsigned tag);
  // Enters the table under `id`, or under a new number if that is empty, and returns the number.
  // A pointer without a table is ignored, and gets the empty number.
  static DORV_VLMapID Add(const DORV_VLImplPointer& table, DORV_VLMapID id = {});
  // The number of the table's first entry, or the empty one.
  [[nodiscard]] static DORV_VLMapID GetID(const DORV_VLImplPointer& table);
  // Renumbers the table's first entry, which must exist.
  static void SetID(const DORV_VLImplPointer& table, DORV_VLMapID id);
  // The table of the first entry with this number, or none.
  [[nodiscard]] static DORV_VLImplPointer GetMap(const DORV_VLMapID& id);
  // Removes the entries whose table nobody else holds.
  static void CollectGarbage();
};

#pragma GCC visibility pop
