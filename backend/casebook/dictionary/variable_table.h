// A dictionary's variables in their order, with the first cell of each and the tables that find one
// by name or by identity.
//
// A table is made by the first look-up that needs it. The stored handles report every new width,
// name and identity themselves. A change made to the shared properties directly can't be reported,
// since those don't know their dictionaries; it only puts all tables in doubt, and the next look-up
// compares its table with the variables. That writes nothing unless something has really changed,
// so it is safe beside other threads' look-ups.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "backend/casebook/dictionary/position_index.h"
#include "casebook/variable.h"

namespace casebook {

// A variable's part of a case: whose it is, the cell after it, and its type.
struct CasePlace {
  std::vector<LocallyUniqueID> identities;  // the variable's first, and those that it got since
  int end;
  int type;
  std::string name;
  LocallyUniqueID present = identities.front();
  std::string strangeName = {};  // that the present identity came with, before it was put right

  bool isOf(LocallyUniqueID id) const {
    return std::ranges::find(identities, id) != identities.end();
  }
  // Whether who has this identity is the variable whatever its name is. A description that it had
  // in between may be another's.
  bool isStill(LocallyUniqueID id) const { return id == present || id == identities.front(); }
  void become(LocallyUniqueID id) {
    if (!isOf(id)) identities.push_back(id);
    present = id;
  }
};

// What DeleteVariables has taken from a source. What is made in the place of one doesn't get its
// values, whatever description it has.
class RemovedVariables {
 public:
  void add(int position, LocallyUniqueID id, LocallyUniqueID knownIdentity);
  // For a variable that has come. Where it was, it may be a new one with the description that the
  // removed one had got. Elsewhere that one was moved, if no cases keep it from that.
  void drop(int position, LocallyUniqueID id, bool canMove);
  // Those of another source that aren't in this table.
  void add(const RemovedVariables& others, const class VariableTable& present);
  bool has(LocallyUniqueID id) const { return removed_.contains(id); }
  bool has(const CasePlace& place) const {
    return std::ranges::any_of(place.identities, [&](auto id) { return removed_.contains(id); });
  }

 private:
  struct Removed {
    int position;
    LocallyUniqueID knownIdentity;
  };
  std::map<LocallyUniqueID, Removed> removed_;
};

// Positions are the caller's to check.
class VariableTable {
 public:
  VariableTable() = default;
  VariableTable(const VariableTable& other);
  VariableTable& operator=(const VariableTable&) = delete;

  int size() const { return static_cast<int>(variables_.size()); }
  DORV_Variable& operator[](int position) { return variables_[position]; }
  const DORV_Variable& operator[](int position) const { return variables_[position]; }
  // size() gives the number of cells.
  int firstCell(int position) const { return firstCells_[position]; }

  std::vector<CasePlace> places() const;
  // Where the variables lay when the source's cases got their form; empty before.
  std::span<const CasePlace> casePlaces() const {
    return hasCases_ ? casePlaces_ : std::span<const CasePlace>();
  }
  // From now on the table follows what becomes of its variables: the source has such cases, or may
  // be filled from one that has. A place goes with its variable. It has the name that this got
  // last, and also the identity that came with another description of that name.
  void followPlaces(bool hasCases);
  // The same for a table that is put in place of another. Its variables are those of the same name.
  void continueFrom(const VariableTable& before, const RemovedVariables& removed);
  // These places of another table, with what has become of their variables in this one.
  std::vector<CasePlace> asKnownHere(std::vector<CasePlace> places) const;
  // The first of these places whose value this table would show as another variable's, or -1. A
  // variable that the table has must lie where it did. Another may have come in the place of one
  // that it hasn't, under the same name, unless that is among the removed. Where it has none of
  // them, the names and types must be the same. Places of variables that the table hasn't may go on
  // after its end.
  int misplaced(std::span<const CasePlace> places, const RemovedVariables& removed) const;
  // Whether the table has one of these variables.
  bool sharesAnyOf(std::span<const CasePlace> places) const;
  bool has(const CasePlace& place) const;
  // Changes with the variables, their widths, names and identities, and never comes back. A copy
  // has it, too.
  std::uint64_t version() const { return version_; }

  void insert(int position, const DORV_Variable& variable);
  // From `first` up to but not including `end`.
  void erase(int first, int end);
  void assign(const std::vector<DORV_Variable>& variables);

  // The first match, from `start` on and then from 0 on, or -1.
  int find(std::string_view upperCaseName, int start) const;
  int find(LocallyUniqueID id) const;
  // Its first identity here, whatever descriptions it has got since.
  LocallyUniqueID knownIdentity(int position) const { return variables_[position].knownIdentity; }
  // `name` itself, or with the first ending that makes it a name that no variable has.
  std::string unusedName(const std::string& name) const;

  // For a stored handle whose name, identity or width may have changed.
  void update(const DORV_Variable& stored) noexcept;
  // For changes that nobody will report: to this table's variables, or to any.
  void doubt() noexcept;
  static void doubtAll() noexcept;

 private:
  // A handle that belongs to a table, and stays in it when the vector moves it.
  class Stored : public DORV_Variable {
   public:
    Stored(const DORV_Variable& variable, VariableTable* table);
    Stored(Stored&& other) noexcept;
    Stored& operator=(Stored&& other) noexcept;

    // As it was when the variable came, or that of the one whose place it has taken.
    LocallyUniqueID knownIdentity;
  };

  enum Key { kName, kIdentity };

  struct Lookup {
    PositionIndex index;  // Of all variables, or while in doubt of some at the start.
    // The number of doubtAll's calls, from 1, when the index was known to be right; else 0.
    std::atomic<std::uint64_t> checkedAt = 0;
  };

  // Where the searches of unusedName have ended, so that the next for a stem goes on from there.
  struct Searches {
    using Passing = std::pair<int*, int>;  // A search's nextEnding, and the ending that it passed.
    std::unordered_map<std::string, int> nextEnding;
    // By the hash of the name that was taken. When that goes away, its searches step back to it.
    std::unordered_multimap<std::uint32_t, Passing> passed;
  };

  const PositionIndex& indexBy(Key key) const;
  void enter(Key key, int position) const;
  void enterName(int position, std::string_view name) const;
  void noteNameGone(std::uint32_t hash) const;
  void dropLookups() noexcept;
  void shiftCells(int first, int cells);
  void setPlaces(std::vector<CasePlace> places, bool areOfCases);
  // Of any variable that has or had the identity, and of this one; or -1.
  int placeWith(LocallyUniqueID id) const;
  int placeOf(const Stored& variable) const;
  // Whether it is still the variable that its place is of.
  bool isKnown(int position) const;
  void updatePlace(const Stored& variable);

  std::vector<Stored> variables_;
  std::vector<int> firstCells_ = {0};
  std::vector<CasePlace> casePlaces_;
  std::unordered_map<std::uint32_t, int> placeByIdentity_;
  bool hasCases_ = false;
  std::uint64_t version_ = 0;
  mutable Lookup lookups_[2];  // By Key.
  // The upper-case names as they are indexed. Here they lie close together, unlike the variables.
  mutable std::vector<std::string> indexedNames_;
  mutable Searches searches_;
  mutable std::recursive_mutex mutex_;  // For what const calls change.
};

}  // namespace casebook
