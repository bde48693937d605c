// Keeping a dictionary's layout and look-up tables in step with its variables.
#include "backend/casebook/dictionary/variable_table.h"

#include <algorithm>
#include <new>

#include "backend/casebook/dictionary/name_list.h"
#include "backend/casebook/dictionary/name_rules.h"

namespace casebook {
namespace {

std::atomic<std::uint64_t> generalDoubts = 1;
std::atomic<std::uint64_t> lastVersion = 0;

void setHash(PositionIndex& index, int position, std::uint32_t hash) {
  if (position == index.size())
    index.append(hash);
  else
    index.change(position, hash);
}

}  // namespace

void RemovedVariables::add(int position, LocallyUniqueID id, LocallyUniqueID knownIdentity) {
  removed_[id] = removed_[knownIdentity] = {position, knownIdentity};
}

void RemovedVariables::drop(int position, LocallyUniqueID id, bool canMove) {
  const auto removed = removed_.find(id);
  if (removed == removed_.end()) return;
  if (canMove && position != removed->second.position)
    removed_.erase(LocallyUniqueID(removed->second.knownIdentity));
  removed_.erase(id);
}

void RemovedVariables::add(const RemovedVariables& others, const VariableTable& present) {
  const auto isBack = [&](LocallyUniqueID id) {
    for (int position = 0; position < present.size(); ++position)
      if (present.knownIdentity(position) == id) return true;
    return false;
  };
  for (const auto& [id, removed] : others.removed_)
    if (present.find(id) < 0 && !isBack(removed.knownIdentity)) removed_.try_emplace(id, removed);
}

VariableTable::Stored::Stored(const DORV_Variable& variable, VariableTable* table)
    : DORV_Variable(variable),
      knownIdentity(fpImpl.IsValid() ? fpImpl->GetID() : LocallyUniqueID()) {
  dictionary_ = table;
}

VariableTable::Stored::Stored(Stored&& other) noexcept { *this = std::move(other); }

VariableTable::Stored& VariableTable::Stored::operator=(Stored&& other) noexcept {
  fpImpl = std::move(other.fpImpl);
  dictionary_ = other.dictionary_;
  knownIdentity = other.knownIdentity;
  return *this;
}

VariableTable::VariableTable(const VariableTable& other)
    : firstCells_(other.firstCells_),
      casePlaces_(other.casePlaces_),
      placeByIdentity_(other.placeByIdentity_),
      hasCases_(other.hasCases_),
      version_(other.version_) {
  variables_.reserve(other.variables_.size());
  for (const Stored& variable : other.variables_)
    variables_.emplace_back(variable, this).knownIdentity = variable.knownIdentity;
}

void VariableTable::insert(int position, const DORV_Variable& variable) {
  Stored stored(variable, this);  // `variable` may lie in the vector.
  // Beside its original, a copy is another variable to the weight and the sets.
  if (find(stored.GetID()) >= 0)
    stored.knownIdentity = stored.own().my_.id = DORV_VariableImpl::newIdentity();
  version_ = ++lastVersion;
  const int cells = CellCount(stored.GetType());
  if (firstCells_.size() == firstCells_.capacity()) firstCells_.reserve(2 * firstCells_.size());
  variables_.insert(variables_.begin() + position, std::move(stored));
  firstCells_.insert(firstCells_.begin() + position, firstCell(position));
  shiftCells(position + 1, cells);
  if (position == size() - 1)
    update(variables_.back());
  else
    dropLookups();
}

void VariableTable::erase(int first, int end) {
  version_ = ++lastVersion;
  if (end < size()) dropLookups();
  for (Key key : {kName, kIdentity}) {
    PositionIndex& index = lookups_[key].index;
    while (index.size() > first) {
      if (key == kName) noteNameGone(index.hashAt(index.size() - 1));
      index.erase(index.size() - 1);
    }
  }
  shiftCells(end, firstCell(first) - firstCell(end));
  firstCells_.erase(firstCells_.begin() + first, firstCells_.begin() + end);
  variables_.erase(variables_.begin() + first, variables_.begin() + end);
}

void VariableTable::assign(const std::vector<DORV_Variable>& variables) {
  variables_.reserve(variables.size());
  firstCells_.reserve(variables.size() + 1);
  dropLookups();
  erase(0, size());
  for (const DORV_Variable& variable : variables) insert(size(), variable);
}

std::vector<CasePlace> VariableTable::places() const {
  std::vector<CasePlace> places;
  places.reserve(size());
  for (int position = 0; position < size(); ++position) {
    const Stored& variable = variables_[position];
    // With another's description it isn't known as what it was.
    const LocallyUniqueID first = isKnown(position) ? variable.knownIdentity : variable.GetID();
    places
        .emplace_back(
            CasePlace{{first}, firstCell(position + 1), variable.GetType(), variable.GetName()})
        .become(variable.GetID());
  }
  return places;
}

void VariableTable::followPlaces(bool hasCases) {
  std::vector<CasePlace> present = places();
  for (int position = 0; position < size(); ++position)
    variables_[position].knownIdentity = present[position].identities.front();
  setPlaces(std::move(present), hasCases);
}

void VariableTable::setPlaces(std::vector<CasePlace> places, bool areOfCases) {
  casePlaces_ = std::move(places);
  hasCases_ = areOfCases;
  placeByIdentity_.clear();
  for (int place = 0; place < std::ssize(casePlaces_); ++place)
    for (LocallyUniqueID id : casePlaces_[place].identities)
      placeByIdentity_.emplace(id.Word(), place);  // It is its own hash.
}

int VariableTable::placeWith(LocallyUniqueID id) const {
  const auto found = placeByIdentity_.find(id.Word());
  return found == placeByIdentity_.end() ? -1 : found->second;
}

int VariableTable::placeOf(const Stored& variable) const {
  const int place = placeWith(variable.knownIdentity);
  const bool isItsOwn =
      place >= 0 && casePlaces_[place].identities.front() == variable.knownIdentity;
  return isItsOwn ? place : -1;
}

std::vector<CasePlace> VariableTable::asKnownHere(std::vector<CasePlace> places) const {
  for (CasePlace& place : places) {
    int known = placeWith(place.identities.front());
    if (known < 0) known = placeWith(place.present);
    if (known < 0) continue;
    for (LocallyUniqueID id : casePlaces_[known].identities) place.become(id);
    place.present = casePlaces_[known].present;
    place.name = casePlaces_[known].name;
  }
  return places;
}

bool VariableTable::isKnown(int position) const {
  const int place = placeOf(variables_[position]);
  return place < 0 || casePlaces_[place].isStill(variables_[position].GetID());
}

void VariableTable::continueFrom(const VariableTable& before, const RemovedVariables& removed) {
  if (before.casePlaces_.empty()) return followPlaces(false);
  setPlaces(before.casePlaces_, before.hasCases_);
  version_ = ++lastVersion;
  const bool areAllRight = misplaced(casePlaces_, removed) < 0;
  for (int position = 0; position < size(); ++position) {
    Stored& variable = variables_[position];
    if (placeOf(variable) < 0) {
      const int same = before.find(variable.fpImpl->my_.upperCaseName, 0);
      const LocallyUniqueID id = same < 0 ? LocallyUniqueID() : before.knownIdentity(same);
      // Elsewhere it may get another name, and isn't the one that was there.
      if (same >= 0 && before.isKnown(same) && find(id) < 0 && !removed.has(id) &&
          (before.placeWith(id) < 0 || before.placeWith(id) == position) &&
          (before[same].GetType() == 0) == (variable.GetType() == 0))
        variable.knownIdentity = id;
      else if (areAllRight && position < std::ssize(casePlaces_))
        variable.knownIdentity = casePlaces_[position].identities.front();
    }
    updatePlace(variable);
  }
}

void VariableTable::updatePlace(const Stored& variable) {
  if (!variable.fpImpl.IsValid()) return;
  const int position = placeOf(variable);
  if (position < 0) return;
  CasePlace& place = casePlaces_[position];
  // Another's description comes with its name, which may be put right afterwards. Who takes it once
  // more doesn't rename the variable.
  const LocallyUniqueID id = variable.GetID();
  const bool isRenamed = id == place.identities.front() ||
                         (id == place.present && !sameName(variable.GetName(), place.strangeName));
  if (!isRenamed && !sameName(variable.GetName(), place.name)) {
    place.strangeName = variable.GetName();
    place.present = place.identities.front();
    return;
  }
  place.become(id);
  placeByIdentity_.emplace(variable.GetID().Word(), position);
  place.name = variable.GetName();
}

bool VariableTable::sharesAnyOf(std::span<const CasePlace> places) const {
  return std::ranges::any_of(places, [&](const CasePlace& each) { return has(each); });
}

bool VariableTable::has(const CasePlace& place) const {
  return std::ranges::any_of(place.identities, [&](auto id) { return find(id) >= 0; });
}

int VariableTable::misplaced(std::span<const CasePlace> places,
                             const RemovedVariables& removed) const {
  const auto isRemoved = [&](const CasePlace& place) { return removed.has(place); };
  const bool hasNone = !sharesAnyOf(places);
  // Who removes all variables, and makes them again, describes the same cases anew.
  const bool isAnew = hasNone && places.size() > 1 && std::ranges::all_of(places, isRemoved);
  for (int position = 0; position < std::ssize(places); ++position) {
    const CasePlace& there = places[position];
    const Stored* const here = position < size() ? &variables_[position] : nullptr;
    bool isRight = true;
    // The cells of a text that was made narrower keep what is behind its new width.
    if (here)
      isRight = firstCell(position + 1) == there.end &&
                (here->GetType() == 0) == (there.type == 0) && here->GetType() >= there.type;
    if (!here)
      isRight = !hasNone && !has(there);
    else if (here->knownIdentity != there.identities.front() || !there.isStill(here->GetID()))
      isRight =
          isRight && sameName(here->GetName(), there.name) &&
          (hasNone ? here->GetType() == there.type : there.isOf(here->GetID()) || !has(there)) &&
          (isAnew || !isRemoved(there));
    if (!isRight) return position;
  }
  return -1;
}

void VariableTable::shiftCells(int first, int cells) {
  if (cells == 0) return;
  for (std::size_t position = first; position < firstCells_.size(); ++position)
    firstCells_[position] += cells;
}

int VariableTable::find(std::string_view upperCaseName, int start) const {
  const PositionIndex& index = indexBy(kName);
  const std::uint32_t hash = hashBytes(upperCaseName);
  auto matches = [&](int position) { return indexedNames_[position] == upperCaseName; };
  const int found = index.find(hash, matches, std::max(start, 0));
  return found < 0 && start > 0 ? index.find(hash, matches) : found;
}

int VariableTable::find(LocallyUniqueID id) const {
  return indexBy(kIdentity).find(id.Word(), [](int) { return true; });  // It is its own hash.
}

std::string VariableTable::unusedName(const std::string& name) const {
  if (find(UpperCaseName(name).text(), 0) < 0) return name;
  std::lock_guard lock(mutex_);
  for (int& ending = searches_.nextEnding[name];; ++ending) {
    std::string candidate = nameWithEnding(name, ending);
    const UpperCaseName upperCase(candidate);
    if (find(upperCase.text(), 0) < 0) return candidate;
    const std::uint32_t hash = hashBytes(upperCase.text());
    const Searches::Passing passing = {&ending, ending};
    const auto [known, end] = searches_.passed.equal_range(hash);
    if (std::none_of(known, end, [&](const auto& entry) { return entry.second == passing; }))
      searches_.passed.emplace(hash, passing);
  }
}

void VariableTable::noteNameGone(std::uint32_t hash) const {
  const auto [first, end] = searches_.passed.equal_range(hash);
  for (auto entry = first; entry != end; ++entry) {
    const auto [nextEnding, ending] = entry->second;
    *nextEnding = std::min(*nextEnding, ending);
  }
  searches_.passed.erase(first, end);
}

const PositionIndex& VariableTable::indexBy(Key key) const {
  Lookup& lookup = lookups_[key];
  if (lookup.checkedAt.load(std::memory_order_acquire) != generalDoubts) {
    std::lock_guard lock(mutex_);
    if (const std::uint64_t now = generalDoubts; lookup.checkedAt != now) {
      for (int position = 0; position < size(); ++position) enter(key, position);
      lookup.checkedAt.store(now, std::memory_order_release);
    }
  }
  return lookup.index;
}

void VariableTable::enter(Key key, int position) const {
  // A handle may be empty for a moment, between two assignments.
  const DORV_VariableImpl* variable = variables_[position].fpImpl.get();
  if (key == kName)
    enterName(position, variable ? variable->my_.upperCaseName : std::string_view());
  else
    setHash(lookups_[key].index, position,
            (variable ? variable->GetID() : LocallyUniqueID()).Word());
}

void VariableTable::enterName(int position, std::string_view name) const {
  PositionIndex& index = lookups_[kName].index;
  if (position == index.size())
    indexedNames_.resize(position + 1);
  else if (indexedNames_[position] == name)
    return;
  else
    noteNameGone(index.hashAt(position));
  setHash(index, position, hashBytes(name));
  indexedNames_[position] = name;
}

void VariableTable::update(const DORV_Variable& stored) noexcept {
  version_ = ++lastVersion;
  const auto position = static_cast<int>(&static_cast<const Stored&>(stored) - variables_.data());
  const int cells = stored.fpImpl.IsValid() ? CellCount(stored.GetType()) : 1;
  shiftCells(position + 1, cells - (firstCell(position + 1) - firstCell(position)));
  try {
    for (Key key : {kName, kIdentity})
      if (lookups_[key].checkedAt != 0) enter(key, position);
    updatePlace(variables_[position]);
  } catch (const std::bad_alloc&) {
    dropLookups();
  }
}

void VariableTable::doubt() noexcept {
  for (Lookup& lookup : lookups_) lookup.checkedAt = 0;
}

void VariableTable::doubtAll() noexcept { ++generalDoubts; }

void VariableTable::dropLookups() noexcept {
  doubt();
  for (Lookup& lookup : lookups_) lookup.index.clear();
  indexedNames_.clear();
  searches_ = Searches();
}

}  // namespace casebook
