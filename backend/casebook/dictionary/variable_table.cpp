// Keeping a dictionary's layout and look-up tables in step with its variables.
#include "backend/casebook/dictionary/variable_table.h"

#include <algorithm>
#include <new>
#include <ranges>
#include <unordered_set>

#include "backend/casebook/dictionary/name_list.h"
#include "backend/casebook/dictionary/name_rules.h"

namespace casebook {
namespace {

// Holds a dictionary's variables with the first cell of each, and finds them by name, by present
// identity and by first identity. Each variable has a KnownVariable record that follows it through
// renames, removal and return. Changes raise version_ and either update the look-ups or mark them
// as doubtful, and indexBy brings doubtful ones up to date at the next search. A CasePlaces is a
// snapshot of the records and cells, and misplaced and misplacedOfOthers compare one with the
// present variables to find the first position whose cells don't fit. Records are shared with
// snapshots, so they are replaced and never changed in place.
std::atomic<std::uint64_t> generalDoubts = 1;
// One counter serves all tables, so no two of them draw the same number. A copied table starts
// with the version of its original.
std::atomic<std::uint64_t> lastVersion = 0;

// Positions must be entered in rising order, since a new one can only go directly behind the last.
void setHash(PositionIndex& index, int position, std::uint32_t hash) {
  if (position == index.size())
    index.append(hash);
  else
    index.change(position, hash);
}

}  // namespace

VariableTable::Stored::Stored(const DORV_Variable& variable, VariableTable* table)
    : DORV_Variable(variable) {
  dictionary_ = table;
}

VariableTable::Stored::Stored(Stored&& other) noexcept { *this = std::move(other); }

// The record and the table must travel with the handle when the vector shifts its elements.
VariableTable::Stored& VariableTable::Stored::operator=(Stored&& other) noexcept {
  fpImpl = std::move(other.fpImpl);
  dictionary_ = other.dictionary_;
  known = std::move(other.known);
  return *this;
}

// Each variable is stored anew so that it belongs to this table and not to the other. The look-ups
// aren't copied and get built at the first search, whereas the snapshot can be shared because the
// version is the same.
VariableTable::VariableTable(const VariableTable& other)
    : firstCells_(other.firstCells_),
      cases_(other.cases_),
      hasCases_(other.hasCases_),
      removed_(other.removed_),
      version_(other.version_),
      places_(other.places()) {
  variables_.reserve(other.variables_.size());
  for (const Stored& variable : other.variables_)
    variables_.emplace_back(variable, this).known = variable.known;
}

void VariableTable::insert(int position, const DORV_Variable& variable) {
  Stored stored(variable, this);  // `variable` may lie in the vector.
  // Beside its original, a copy is another variable to the weight and the sets.
  if (find(stored.GetID()) >= 0 || findFirst(stored.GetID()) >= 0)
    stored.own().my_.id = DORV_VariableImpl::newIdentity();
  // Must follow the possible change of identity above, because the record is made for the identity
  // that the variable keeps.
  stored.known = knownWhenInserted(position, stored);
  version_ = ++lastVersion;
  const int cells = CellCount(stored.GetType());
  // Room is made before anything changes, so a lack of memory here leaves both vectors with
  // matching lengths.
  if (firstCells_.size() == firstCells_.capacity()) firstCells_.reserve(2 * firstCells_.size());
  variables_.insert(variables_.begin() + position, std::move(stored));
  // The new variable begins where its successor began, and what follows then moves. Inserting two
  // cells at position 1 turns first cells 0, 1, 3 into 0, 1, 1, 3 and then 0, 1, 3, 5.
  firstCells_.insert(firstCells_.begin() + position, firstCell(position));
  shiftCells(position + 1, cells);
  // An appended variable can be entered by itself. Anywhere else all later positions change, so
  // the look-ups start afresh.
  if (position == size() - 1)
    update(variables_.back());
  else
    dropLookups();
}

// Decides whether a variable whose identity was removed earlier is that same one coming back. If
// so, it continues the old record.
std::shared_ptr<const KnownVariable> VariableTable::knownWhenInserted(int position,
                                                                      const Stored& variable) {
  const LocallyUniqueID id = variable.GetID();
  KnownVariable known = KnownVariable::made(id, variable.GetName());
  if (const auto found = removed_.find(id); found != removed_.end()) {
    // A copy, since the entry it comes from is erased below.
    const KnownVariable was = *found->second.variable;
    // Where it was, it may also be a new one with the description that the removed one had got.
    // Elsewhere that one was moved, if no cases keep it from that.
    const bool canBeBack = was.first == id || (!hasCases_ && found->second.position != position);
    if (canBeBack && sameName(was.name, known.name)) {
      // remove() may have filed the record under two identities, so both entries must go.
      removed_.erase(was.first);
      removed_.erase(was.present);
      known = was.as(id, variable.GetName(), /*isRenamed=*/false);
    } else {
      // A new first identity keeps it from being taken for the variable that was removed.
      known.first = DORV_VariableImpl::newIdentity();
    }
  }
  return std::make_shared<KnownVariable>(std::move(known));
}

void VariableTable::remove(int first, int end) {
  for (int position = first; position < end; ++position) {
    // Taken before drop(), while the position still exists, and with any change of name or
    // identity that isn't stored yet.
    const std::shared_ptr<const KnownVariable> gone = known(position);
    removed_[gone->first] = {gone, position};
    // Also filed under its present identity, unless that is the first identity of a variable in
    // the table.
    if (gone->present != gone->first && findFirst(gone->present) < 0)
      removed_[gone->present] = {gone, position};
  }
  drop(first, end);
}

// Takes variables out without noting them as removed, which assign() relies on.
void VariableTable::drop(int first, int end) {
  version_ = ++lastVersion;
  // With a gap in the middle the later positions no longer hold. At the end it is enough to take
  // entries off the back.
  if (end < size()) dropLookups();
  for (Key key : {kName, kIdentity, kFirstIdentity}) {
    PositionIndex& index = lookups_[key].index;
    while (index.size() > first) {
      // Must come before the erasure, as the hash is read from the entry.
      if (key == kName) noteNameGone(index.hashAt(index.size() - 1));
      index.erase(index.size() - 1);
    }
  }
  // The difference is negative. Dropping position 1 of first cells 0, 1, 3, 5 moves the later ones
  // by -2 to 0, 1, 1, 3, and erasing one leaves 0, 1, 3.
  shiftCells(end, firstCell(first) - firstCell(end));
  firstCells_.erase(firstCells_.begin() + first, firstCells_.begin() + end);
  variables_.erase(variables_.begin() + first, variables_.begin() + end);
}

void VariableTable::assign(const std::vector<DORV_Variable>& variables) {
  variables_.reserve(variables.size());
  firstCells_.reserve(variables.size() + 1);
  // Keeps the old records by present identity, so that the variables that come in can pick them up
  // again.
  std::unordered_multimap<std::uint32_t, std::shared_ptr<const KnownVariable>> before;
  for (int position = 0; position < size(); ++position)
    before.emplace(variables_[position].GetID().Word(), known(position));
  // With empty look-ups, drop() has no entries to take off one by one.
  dropLookups();
  drop(0, size());
  for (const DORV_Variable& variable : variables) {
    insert(size(), variable);
    // Each is still who it was. Two may have one identity, and one may be there twice.
    const auto [first, end] = before.equal_range(variable.GetID().Word());
    // Among records with the same identity, the one with the same name is preferred; otherwise the
    // first is taken.
    auto was = std::find_if(
        first, end, [&](const auto& entry) { return entry.second->name == variable.GetName(); });
    if (was == end) was = first;
    if (was == end) continue;
    KnownVariable known = *was->second;
    // If its name was still its first one, the first name moves along and this doesn't count as a
    // rename.
    if (known.firstName == known.name) known.firstName = variable.GetName();
    known.name = variable.GetName();
    // Read from the stored variable, because insert() may have given it a new identity.
    known.present = variables_.back().GetID();
    variables_.back().known = std::make_shared<KnownVariable>(std::move(known));
    // Each old record is used once, so a second variable with that identity can't claim it too.
    before.erase(was);
  }
  // The records were exchanged after insert() had entered their first identities.
  lookups_[kFirstIdentity].checkedAt = 0;
}

// Exchanges the handle and keeps the record, so the variable at this position counts as renamed
// and not as a new one.
void VariableTable::replace(int position, const DORV_Variable& variable) {
  variables_[position].fpImpl = variable.fpImpl;
  update(variables_[position], /*isRenamed=*/true);
}

// Works out the record as of now without storing it, since the variable can change through its
// handle after the last update.
std::shared_ptr<const KnownVariable> VariableTable::known(int position) const {
  const Stored& variable = variables_[position];
  return atItsPlace(withChanges(variable, variable.known, /*isRenamed=*/false), position);
}

std::shared_ptr<const KnownVariable> VariableTable::withChanges(
    const Stored& variable, const std::shared_ptr<const KnownVariable>& known, bool isRenamed) {
  // An empty handle has neither name nor identity to compare with.
  if (!variable.fpImpl.IsValid()) return known;
  const LocallyUniqueID id = variable.GetID();
  if (known->present == id && known->name == variable.GetName()) return known;
  return std::make_shared<KnownVariable>(known->as(id, variable.GetName(), isRenamed));
}

// A variable that came from elsewhere becomes the one that the cases have at this position if it
// has that one's name. That one mustn't have been removed or still be here, and no other variable
// here may have the same present identity.
std::shared_ptr<const KnownVariable> VariableTable::atItsPlace(
    std::shared_ptr<const KnownVariable> known, int position) const {
  if (!known->isOfAnother || position >= std::ssize(cases_->places)) return known;
  const KnownVariable& there = *cases_->places[position].variable;
  // Who has just been described like a variable beside it may get its own name again.
  const auto isTwin = [&](int other) {
    return other != position && variables_[other].GetID() == known->present;
  };
  if (!sameName(there.name, known->name) || hasRemoved(there) || findFirst(there.first) >= 0 ||
      indexBy(kIdentity).find(known->present.Word(), isTwin) >= 0)
    return known;
  // Who was given the name needn't be the one that the description is of.
  const bool isDescribedAsOther = known->first != known->present;
  // Continues the record of the cases, including its first identity, with the present name and
  // identity put in.
  KnownVariable next = there;
  next.present = known->present;
  next.name = known->name;
  next.isDescribedAsOther = isDescribedAsOther;
  return std::make_shared<KnownVariable>(std::move(next));
}

std::shared_ptr<const CasePlaces> VariableTable::places() const {
  std::lock_guard lock(mutex_);
  // The snapshot is reused until the version changes. Older ones stay as they were for whoever
  // still holds them.
  if (places_ && places_->version == version_) return places_;
  CasePlaces present{version_};
  present.places.reserve(size());
  for (int position = 0; position < size(); ++position)
    present.places.push_back(
        {known(position), firstCell(position + 1), variables_[position].GetType()});
  return places_ = std::make_shared<const CasePlaces>(std::move(present));
}

// Called when the present variables are what the cases contain: records that still point to
// something else are settled, and the places are kept as those of the cases.
void VariableTable::fixCases() {
  for (int position = 0; position < size(); ++position) {
    std::shared_ptr<const KnownVariable>& variable = variables_[position].known;
    if (variable->isItself && !variable->isOfAnother) continue;
    // What its cases have is what it says that it is.
    variable = known(position);
    KnownVariable next = *variable;
    // It isn't the variable that its record speaks of, so it gets a first identity of its own.
    if (!next.isItself)
      next = KnownVariable::made(DORV_VariableImpl::newIdentity(), variable->name);
    next.present = variable->present;
    next.isOfAnother = false;
    variable = std::make_shared<KnownVariable>(std::move(next));
    lookups_[kFirstIdentity].checkedAt = 0;
    version_ = ++lastVersion;
  }
  // Follows the loop, whose new version makes places() take a snapshot with the settled records.
  cases_ = places();
  hasCases_ = true;
}

// Takes the present names as the given ones. Without cases, knownWhenInserted also accepts a
// variable that comes back at another position.
void VariableTable::expectCases() {
  for (Stored& variable : variables_) {
    if (variable.known->givenName == variable.known->name) continue;
    KnownVariable known = *variable.known;
    known.givenName = known.name;
    variable.known = std::make_shared<KnownVariable>(std::move(known));
    version_ = ++lastVersion;
  }
  cases_ = places();
  hasCases_ = false;
}

// Works on its own copy of the places. Variables that are no longer here keep the record that they
// had.
CasePlaces VariableTable::withPresentNames(CasePlaces cases) const {
  for (CasePlace& each : cases.places)
    if (const int here = findFirst(each.variable->first); here >= 0)
      each.variable = std::make_shared<KnownVariable>(known(here)->itself());
  return cases;
}

// Forgets earlier names but keeps the first identities, so the look-up by them remains right.
void VariableTable::fixNames() {
  for (Stored& variable : variables_)
    variable.known = std::make_shared<KnownVariable>(
        KnownVariable::made(variable.known->first, variable.GetName()));
  version_ = ++lastVersion;
}

// Makes this table the successor of `before`, with its cases and removed variables. Each variable
// here is then matched with one there, or marked as being of another.
void VariableTable::continueFrom(const VariableTable& before) {
  // The steps below read and replace the stored records directly, so these must be up to date
  // first.
  for (int position = 0; position < size(); ++position)
    variables_[position].known = known(position);
  for (const auto& [id, each] : before.removed_)
    if (findFirst(each.variable->first) < 0) removed_.try_emplace(id, each);
  // If there were neither cases nor places for them, there is nothing to match with.
  if (before.cases_->places.empty() && !before.hasCases_) return expectCases();
  cases_ = std::make_shared<CasePlaces>(before.withPresentNames(*before.cases_));
  hasCases_ = before.hasCases_;
  version_ = ++lastVersion;
  for (int position = 0; position < size(); ++position) {
    std::shared_ptr<const KnownVariable>& here = variables_[position].known;
    // A variable that `before` has as its own keeps its record and takes over just the name given
    // there.
    if (const std::shared_ptr<const KnownVariable> own = before.ownVariable(*here)) {
      KnownVariable known = *here;
      known.givenName = own->givenName;
      here = std::make_shared<KnownVariable>(std::move(known));
      continue;
    }
    // The others start as strangers, and stay so unless the variable at the same position proves
    // to be theirs.
    KnownVariable next = KnownVariable::made(here->identities().front(), here->name);
    next.present = here->present;
    next.isOfAnother = true;
    std::shared_ptr<const KnownVariable> there;
    if (position < std::ssize(cases_->places))
      there = cases_->places[position].variable;
    else if (position < before.size())  // one that was appended
      there = std::make_shared<KnownVariable>(before.known(position)->itself());
    if (there) {
      if (here->first == there->first) continue;  // It was deleted, and is back.
      // A rename is undone by the dictionary that the source had before, unless that has another
      // variable of the new name.
      const bool isRenamedBack =
          there->sharesIdentityWith(*here) && find(UpperCaseName(there->name).text(), 0) < 0;
      // Same name, or a rename that is taken back: the record continues the one there. A variable
      // that has been removed isn't continued.
      if ((isRenamedBack || sameName(there->name, here->name)) && !hasRemoved(*there))
        next = {there->first, there->firstName, here->present, here->name, there->givenName};
    }
    here = std::make_shared<KnownVariable>(std::move(next));
  }
  lookups_[kFirstIdentity].checkedAt = 0;
}

int VariableTable::findFirst(LocallyUniqueID id) const {
  return indexBy(kFirstIdentity).find(id.Word(), [](int) { return true; });
}

bool VariableTable::has(const KnownVariable& variable) const {
  const int position = findFirst(variable.first);
  return position >= 0 && known(position)->isSameAs(variable);
}

// Gives the present record, or null if the variable isn't here or came from elsewhere.
std::shared_ptr<const KnownVariable> VariableTable::ownVariable(const KnownVariable& other) const {
  const int position = findFirst(other.first);
  if (position < 0) return nullptr;
  std::shared_ptr<const KnownVariable> here = known(position);
  return !here->isOfAnother && here->itself().isSameAs(other.itself()) ? here : nullptr;
}

// All its identities are tried, since a removed variable can be filed under more than one.
bool VariableTable::hasRemoved(const KnownVariable& variable) const {
  return std::ranges::any_of(variable.identities(), [&](auto id) { return removed_.contains(id); });
}

bool VariableTable::hasRemovedAll(const CasePlaces& cases) const {
  const auto isRemoved = [&](const CasePlace& each) { return hasRemoved(*each.variable); };
  // Asking for more than one place also rules out an empty list, for which all_of would be true.
  return cases.places.size() > 1 && std::ranges::all_of(cases.places, isRemoved) &&
         !sharesAnyOf(cases);
}

bool VariableTable::sharesAnyOf(const CasePlaces& cases) const {
  return std::ranges::any_of(cases.places,
                             [&](const CasePlace& each) { return has(*each.variable); });
}

// Only the end is compared. Callers go through the places from the first, so the start has been
// checked as the end of the one before. A text of 8 may use the cells of a text of 5, but not the
// other way round.
bool VariableTable::hasCellsOf(int position, const CasePlace& there) const {
  // The cells of a text that was made narrower keep what is behind its new width.
  const int type = variables_[position].GetType();
  return firstCell(position + 1) == there.end && (type == 0) == (there.type == 0) &&
         type >= there.type;
}

// Gives the place of this variable among the cases, or -1. It searches outwards from its own
// position: for 5 it tries 5, 6, 4, 7, 3 and so on.
int VariableTable::placeIn(const CasePlaces& cases, int position) const {
  const std::shared_ptr<const KnownVariable> here = known(position);
  const int type = variables_[position].GetType(), count = static_cast<int>(cases.places.size());
  const auto isAt = [&](int place) {
    if (place < 0 || place >= count) return false;
    const KnownVariable& there = *cases.places[place].variable;
    const bool isUnchanged =
        place == position && there.present == here->present && there.name == here->name &&
        (there.first == here->first || (findFirst(there.first) < 0 && !hasRemoved(there)));
    return (isUnchanged || there.isSameAs(*here)) && (type == 0) == (cases.places[place].type == 0);
  };
  // Few have come or gone before it.
  for (int distance = 0; distance < std::max(count, position + 1); ++distance)
    for (int place : {position + distance, position - distance})
      if (isAt(place)) return place;
  return -1;
}

// Gives the first position where the dictionary's own cases don't fit, or -1. Variables that were
// appended behind the last place don't matter.
int VariableTable::misplaced(const CasePlaces& own) const {
  // If everything the cases had was removed, the variables were built anew, and names decide
  // instead of identities.
  const bool isAnew = hasRemovedAll(own);
  for (int position = 0; position < std::ssize(own.places); ++position) {
    if (position >= size()) return position;
    const CasePlace& there = own.places[position];
    const std::shared_ptr<const KnownVariable> here = known(position);
    const bool isSame =
        isAnew ? sameName(here->name, there.variable->name)
               : here->first == there.variable->first && here->isItself == there.variable->isItself;
    if (!isSame || !hasCellsOf(position, there)) return position;
  }
  return -1;
}

// Does what misplaced() does for cases of another dictionary, where equal identities prove less
// and names must agree more strictly.
int VariableTable::misplacedOfOthers(const CasePlaces& others) const {
  const bool hasNone = !sharesAnyOf(others), isAnew = hasNone && hasRemovedAll(others);
  std::unordered_set<std::string> names;  // of the others, once they are needed
  // Collects the names in upper case at the first call, so a comparison that never needs them
  // doesn't pay for them.
  const auto haveName = [&](const std::string& name) {
    if (names.empty())
      for (const CasePlace& each : others.places)
        names.emplace(UpperCaseName(each.variable->name).text());
    return names.contains(std::string(UpperCaseName(name).text()));
  };
  // One of them may only have been made like a variable here. So their identities count if all are
  // known here.
  const auto isStranger = [&](const CasePlace& each) {
    return !has(*each.variable) && !hasRemoved(*each.variable);
  };
  const bool isOfOthers = std::ranges::any_of(others.places | std::views::take(size()), isStranger);
  const auto isSame = [&](int position, const KnownVariable& there) {
    const std::shared_ptr<const KnownVariable> here = known(position);
    const bool isCalledSo = sameName(here->name, there.name);
    // A renamed one is still the same. But if its name is another's there, that must have been so
    // when it was given its own here.
    if (here->isSameAs(there))
      return isCalledSo ||
             (!isOfOthers && (!haveName(here->name) || sameName(there.name, here->givenName)));
    // It may have had a name of its own here, which now is another's.
    const bool isExpected = position < std::ssize(cases_->places) && here->first != there.first &&
                            cases_->places[position].variable->isSameAs(there);
    const std::string& ownName =
        here->isItself ? (isExpected ? cases_->places[position].variable->name : there.name)
                       : here->ownName;
    // If its own name belongs to another variable there, the two have changed names, and an equal
    // name at this position proves nothing.
    const bool isExchanged = !sameName(ownName, there.name) && haveName(ownName);
    // Or a new one is in its place.
    const bool isGone = hasRemoved(there) || (isExpected && !here->isOfAnother);
    const bool isNew = isAnew && sameName(here->name, here->firstName);
    if (!isCalledSo || isExchanged || (isGone && !isNew)) return false;
    // Both may be views of one survey that show its variables the other way round.
    const auto isHere = [&](const CasePlace& each) { return each.variable->isSameAs(*here); };
    return !has(there) || std::ranges::any_of(others.places, isHere);
  };
  for (int position = 0; position < std::ssize(others.places); ++position) {
    const CasePlace& there = others.places[position];
    const KnownVariable& variable = *there.variable;
    if (position < size()) {
      // When no variable is shared, the types must be equal. A greater width isn't enough then.
      if (!isSame(position, variable) || !hasCellsOf(position, there) ||
          (hasNone && variables_[position].GetType() != there.type))
        return position;
    } else if (!hasRemoved(variable)) {
      return position;
    }
  }
  return -1;
}

// The entry behind the last variable moves too, as it marks the end of the cells.
void VariableTable::shiftCells(int first, int cells) {
  if (cells == 0) return;
  for (std::size_t position = first; position < firstCells_.size(); ++position)
    firstCells_[position] += cells;
}

// The name must already be in upper case. The search begins at `start`, which helps callers that
// ask in order, and goes back to the beginning if nothing is found.
int VariableTable::find(std::string_view upperCaseName, int start) const {
  const PositionIndex& index = indexBy(kName);
  const std::uint32_t hash = hashBytes(upperCaseName);
  // Different names can have the same hash, so the text decides.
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
  // Remembers for each name how far it got. If "X_A" and "X_B" are taken, the next call begins
  // with "X_C". A free name doesn't move the counter, so it is offered again until someone takes
  // it.
  for (int& ending = searches_.nextEnding[name];; ++ending) {
    std::string candidate = nameWithEnding(name, ending);
    const UpperCaseName upperCase(candidate);
    if (find(upperCase.text(), 0) < 0) return candidate;
    const std::uint32_t hash = hashBytes(upperCase.text());
    // Notes each name that was passed over, so that it can be offered again once it is free. It
    // points into nextEnding, whose entries must therefore stay where they are.
    const Searches::Passing passing = {&ending, ending};
    const auto [known, end] = searches_.passed.equal_range(hash);
    if (std::none_of(known, end, [&](const auto& entry) { return entry.second == passing; }))
      searches_.passed.emplace(hash, passing);
  }
}

// Sets the counters back to the freed ending: from 3 to 1 if "X_B" goes. A different name with the
// same hash does no harm, as unusedName tests each candidate again.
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
  // Tested without the lock first, so a look-up that is up to date costs little. The acquire
  // belongs to the release below: who sees the new mark also sees the entries.
  if (lookup.checkedAt.load(std::memory_order_acquire) != generalDoubts) {
    std::lock_guard lock(mutex_);
    // The count is read before the entries are made. A doubt raised meanwhile leaves the mark
    // behind it, and the next search checks again.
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
  // Name and present identity come from the handle, but the first identity comes from the record
  // and is there even if the handle is empty.
  if (key == kName)
    enterName(position, variable ? variable->my_.upperCaseName : std::string_view());
  else if (key == kFirstIdentity)
    setHash(lookups_[key].index, position, variables_[position].known->first.Word());
  else
    setHash(lookups_[key].index, position,
            (variable ? variable->GetID() : LocallyUniqueID()).Word());
}

void VariableTable::enterName(int position, std::string_view name) const {
  PositionIndex& index = lookups_[kName].index;
  // An appended position has no old name. For the rest an unchanged name ends the work early, and
  // a changed one is noted as gone before its hash is overwritten.
  if (position == index.size())
    indexedNames_.resize(position + 1);
  else if (indexedNames_[position] == name)
    return;
  else
    noteNameGone(index.hashAt(position));
  setHash(index, position, hashBytes(name));
  indexedNames_[position] = name;
}

void VariableTable::update(const DORV_Variable& stored, bool isRenamed) noexcept {
  version_ = ++lastVersion;
  // Computed from the address, so `stored` must be an element of this table's vector.
  const auto position = static_cast<int>(&static_cast<const Stored&>(stored) - variables_.data());
  // An empty handle counts as one cell until it has a variable again.
  const int cells = stored.fpImpl.IsValid() ? CellCount(stored.GetType()) : 1;
  shiftCells(position + 1, cells - (firstCell(position + 1) - firstCell(position)));
  try {
    Stored& variable = variables_[position];
    // Comes first, because the next step gives the record a name and beginWith acts on nameless
    // ones.
    if (variable.fpImpl.IsValid()) beginWith(variable, position);
    variable.known = atItsPlace(
        withChanges(variable, atItsPlace(variable.known, position), isRenamed), position);
    // A look-up marked 0 is skipped, as the next search enters every position anyway.
    for (Key key : {kName, kIdentity, kFirstIdentity})
      if (lookups_[key].checkedAt != 0) enter(key, position);
  } catch (const std::bad_alloc&) {
    // The function can't throw, so if memory runs out it clears the look-ups and leaves them to be
    // built at the next search.
    dropLookups();
  }
}

// A variable that was made without a name is whoever its first description is of.
void VariableTable::beginWith(Stored& variable, int position) {
  const LocallyUniqueID id = variable.GetID();
  if (!variable.known->name.empty() || variable.known->present == id) return;
  // The cases already have this very variable here, so its first identity mustn't change.
  const bool isInCases = position < std::ssize(cases_->places) &&
                         cases_->places[position].variable->first == variable.known->first;
  // If the identity belongs to a variable that is or was here, this one keeps its own and is
  // marked as described like another. Otherwise it takes the identity as its first.
  const bool isAnothers = isInCases || findFirst(id) >= 0 || removed_.contains(id);
  KnownVariable known =
      KnownVariable::made(isAnothers ? variable.known->first : id, variable.GetName());
  known.present = id;
  known.isDescribedAsOther = isAnothers;
  variable.known = std::make_shared<KnownVariable>(std::move(known));
}

// Keeps the entries and sets their mark to 0, which generalDoubts doesn't have, as it starts at 1
// and counts up. The next search goes through them again and rewrites the names that differ.
void VariableTable::doubt() noexcept {
  version_ = ++lastVersion;
  for (Lookup& lookup : lookups_) lookup.checkedAt = 0;
}

// Reaches every table without knowing any: each compares its marks with this count at its next
// search.
void VariableTable::doubtAll() noexcept { ++generalDoubts; }

// For when positions have shifted and the entries are worthless. The searches for unused names go
// too, since they depend on hearing of each name that leaves.
void VariableTable::dropLookups() noexcept {
  doubt();
  for (Lookup& lookup : lookups_) lookup.index.clear();
  indexedNames_.clear();
  searches_ = Searches();
}

}  // namespace casebook
