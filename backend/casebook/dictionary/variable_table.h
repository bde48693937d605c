// A dictionary's variables in their order, with the first cell of each and the tables that find one
// by name or by identity.
//
// A table is made by the first look-up that needs it. The stored handles report every new width,
// name and identity themselves. A change made to the shared properties directly can't be reported,
// since those don't know their dictionaries; it only puts all tables in doubt, and the next look-up
// compares its table with the variables. That writes nothing unless something has really changed,
// so it is safe beside other threads' look-ups.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "backend/casebook/dictionary/known_variable.h"
#include "backend/casebook/dictionary/position_index.h"
#include "casebook/variable.h"

namespace casebook {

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

  // Where the variables lie in a case that is made now. Cases keep it, so it is made only once for
  // each version.
  std::shared_ptr<const CasePlaces> places() const;
  // The same for earlier cases, with the names that the variables have got since.
  CasePlaces withPresentNames(CasePlaces cases) const;
  // For a dictionary that has just been read: the variables have come under these names.
  void fixNames();
  // The same for the cases that the source has; null before.
  std::shared_ptr<const CasePlaces> ownCases() const { return hasCases_ ? cases_ : nullptr; }
  void fixCases();
  // For a table that becomes another source's, which may get cases from where this one has them.
  void expectCases();
  // For a table that is put in place of another, whose variables it describes anew: each lies where
  // it did, and is itself if its name has stayed.
  void continueFrom(const VariableTable& before);
  // The first place in the cases of this source whose value would be shown as another variable's,
  // or -1. Whoever removes all variables, and makes them again, describes the same cases anew.
  int misplaced(const CasePlaces& own) const;
  // The same for cases of another source, which this one is to get. They may have further variables
  // at their end, unless the two sources have no variable in common.
  int misplacedOfOthers(const CasePlaces& others) const;
  // The place of one of the table's variables in cases that were made before a change, or -1.
  int placeIn(const CasePlaces& cases, int position) const;
  // Whether the table has one of these variables.
  bool sharesAnyOf(const CasePlaces& cases) const;
  // Changes with the variables, their widths, names and identities, and never comes back. A copy
  // has it, too.
  std::uint64_t version() const { return version_; }

  void insert(int position, const DORV_Variable& variable);
  // From `first` up to but not including `end`. They are remembered: what is made in the place of
  // one doesn't get its values, whatever description it has.
  void remove(int first, int end);
  void assign(const std::vector<DORV_Variable>& variables);
  // With one that has its identity, and may have another name.
  void replace(int position, const DORV_Variable& variable);

  // The first match, from `start` on and then from 0 on, or -1.
  int find(std::string_view upperCaseName, int start) const;
  int find(LocallyUniqueID id) const;
  // `name` itself, or with the first ending that makes it a name that no variable has.
  std::string unusedName(const std::string& name) const;

  // For a stored handle whose name, identity or width may have changed.
  void update(const DORV_Variable& stored, bool isRenamed = false) noexcept;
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

    std::shared_ptr<const KnownVariable> known;
  };

  struct Removed {
    std::shared_ptr<const KnownVariable> variable;
    int position;
  };

  enum Key { kName, kIdentity, kFirstIdentity };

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
  void drop(int first, int end);
  // A removed one that has come back is itself.
  std::shared_ptr<const KnownVariable> knownWhenInserted(int position, const Stored& variable);
  // What the variable is known as, if its handle has reported all changes or not.
  std::shared_ptr<const KnownVariable> known(int position) const;
  void beginWith(Stored& variable, int position);
  static std::shared_ptr<const KnownVariable> withChanges(
      const Stored& variable, const std::shared_ptr<const KnownVariable>& known, bool isRenamed);
  // One that is of another source is this one's variable if it has the place and the name.
  std::shared_ptr<const KnownVariable> atItsPlace(std::shared_ptr<const KnownVariable> known,
                                                  int position) const;
  int findFirst(LocallyUniqueID id) const;
  bool has(const KnownVariable& variable) const;
  // The same variable here, if it didn't come with another source's dictionary; else null.
  std::shared_ptr<const KnownVariable> ownVariable(const KnownVariable& other) const;
  bool hasRemoved(const KnownVariable& variable) const;
  // Whether all of these are removed, and none has come back.
  bool hasRemovedAll(const CasePlaces& cases) const;
  bool hasCellsOf(int position, const CasePlace& there) const;

  std::vector<Stored> variables_;
  std::vector<int> firstCells_ = {0};
  std::shared_ptr<const CasePlaces> cases_ =
      std::make_shared<CasePlaces>();  // that the source has or expects
  bool hasCases_ = false;
  std::map<LocallyUniqueID, Removed> removed_;  // by each of their identities
  std::uint64_t version_ = 0;
  mutable std::shared_ptr<const CasePlaces> places_;  // of the last version that was asked for
  mutable Lookup lookups_[3];                         // By Key.
  // The upper-case names as they are indexed. Here they lie close together, unlike the variables.
  mutable std::vector<std::string> indexedNames_;
  mutable Searches searches_;
  mutable std::recursive_mutex mutex_;  // For what const calls change.
};

}  // namespace casebook
