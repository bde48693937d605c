// Variable sets and multiple-response sets, and their way into and out of a dictionary.
#include "casebook/variable_sets.h"

#include <algorithm>
#include <utility>

#include "backend/casebook/dictionary/name_list.h"
#include "backend/casebook/dictionary/name_rules.h"
#include "hostlayer/contract.h"
#include "hostlayer/strings.h"

using namespace casebook;

namespace {

// Keeps sets of variables by name while they are worked on, and by identity once they are stored
// in a dictionary. A VariableSet wraps a VariableSetImpl, which has the name, type, label and
// flags, and adds a list of member names. ConvertToImpl looks each name up and stores the
// identity; ConvertToVarSet goes the other way, so a renamed member comes back under its present
// name. VariableSets and SaveVariableSets do this for all sets of one kind.
bool isCaseCode(VariableSet::ChangeCase code) {
  return code >= VariableSet::kLowerCase && code <= VariableSet::kAsStored;
}

void changeCase(std::string& str, VariableSet::ChangeCase letterCase) {
  // Any other code, such as kAsStored, leaves the text as it is.
  if (letterCase != VariableSet::kLowerCase && letterCase != VariableSet::kUpperCase) return;
  REPORT_AS(!str.empty(), "! str.empty()");
  if (letterCase == VariableSet::kLowerCase)
    DORVMBstrlwr_A(str.data());
  else
    DORVMBstrupr_A(str.data());
}

}  // namespace

// Counted by reference, so that copies of a set can share one list of names.
struct VariableSet::Members : DORV_RefCntObject {
  NameList list;
};

VariableSet::VariableSet() noexcept = default;
VariableSet::VariableSet(const VariableSet& other) = default;
VariableSet::VariableSet(VariableSet&& other) noexcept = default;
VariableSet& VariableSet::operator=(const VariableSet& other) = default;
VariableSet& VariableSet::operator=(VariableSet&& other) noexcept = default;
VariableSet::~VariableSet() = default;

VariableSet::VariableSet(const std::string& name, VariableSetType type) {
  SetName(name);
  SetType(type);
}

VariableSet::VariableSet(std::string_view line) { parse(line); }

// A set that never had a member has no list at all. The span looks into the list, so it mustn't be
// used after another name is appended.
std::span<const std::string> VariableSet::names() const {
  if (!members_.IsValid()) return {};
  return members_->list.names();
}

void VariableSet::appendName(std::string name) {
  if (!members_.IsValid()) members_ = new Members;
  // Goes through Unshared() because copies of this set may hold the same list and mustn't get the
  // name too.
  members_.Unshared()->list.append(std::move(name));
}

// A bad code gives an empty name here, while GetVariableNames reports it and returns the names
// unchanged.
std::string VariableSet::GetName(ChangeCase letterCase) const {
  if (!REPORT_AS(isCaseCode(letterCase), "0 && \"Bad case code\"")) return "";
  std::string name = set_.Name();
  changeCase(name, letterCase);
  return name;
}

// If the label comes from the variables, it is that of the first member that is in the dictionary
// and has one. Failing that it is the first member's name, or empty for a set without members.
std::string VariableSet::GetLabel(const DORV_DataSource& source) const {
  if (!qLabelSetByVariable()) return GetLabel();
  for (const std::string& name : names()) {
    const int index = source.FindVarIndex(name.c_str());
    if (index >= 0 && source.GetVariable(index).GetLabel())
      return source.GetVariable(index).GetLabel();
  }
  return names().empty() ? "" : names().front();
}

std::vector<std::string> VariableSet::GetVariableNames(ChangeCase letterCase) const {
  REPORT_AS(isCaseCode(letterCase), "0 && \"This case is not handeld!\"");
  std::vector<std::string> copies(names().begin(), names().end());
  for (std::string& name : copies) changeCase(name, letterCase);
  return copies;
}

void VariableSet::AddVariableName(const std::string& name) {
  // The test for an empty list comes before the search, since members_ may not point to anything
  // yet.
  if (!name.empty() && (names().empty() || members_->list.find(name) < 0)) appendName(name);
}

bool VariableSet::qIsEnhancedDichotomy() const {
  return GetType() == kDichotomySet && qUseVariableCategoryLabels();
}

// The second flag is written only when it is set: "1" means category labels alone, "01" the label
// by variable alone, and "11" both.
std::string VariableSet::GetFlags() const {
  return std::string(qUseVariableCategoryLabels() ? "1" : "0") + (qLabelSetByVariable() ? "1" : "");
}

// A flag that is absent is off, and any character but '0' turns it on. An empty text therefore
// clears both.
void VariableSet::SetFlags(const std::string& flags) {
  UseVariableCategoryLabels(flags.size() > 0 && flags[0] != '0');
  LabelSetByVariable(flags.size() > 1 && flags[1] != '0');
}

int VariableSet::Validate() const {
  // Tested first, because ValidateDORVName would also refuse a long name and the result would be
  // the less exact kBadName.
  if (set_.Name().size() > kMaxNameBytes) return kNameTooLong;
  // Plain sets need an ordinary name. All other types must begin with a dollar sign, so for them
  // that code is the wanted one.
  const int wanted = GetType() == kVariableSet ? kNameValid : kNameBeginsWithDollar;
  if (ValidateDORVName(set_.Name().c_str()) != wanted) return kBadName;
  return names().empty() ? kNoVariables : kWellFormed;
}

// Members are compared in order, so the same names in another order make a different set.
bool VariableSet::operator==(const VariableSet& other) const {
  return sameName(set_.Name(), other.set_.Name()) && GetType() == other.GetType() &&
         GetFlags() == other.GetFlags() && set_.Label() == other.set_.Label() &&
         set_.Value() == other.set_.Value() && std::ranges::equal(names(), other.names(), sameName);
}

// Gives the position of the first set of that name, or -1.
int FindVarSet(const std::string& name, const std::vector<VariableSetImpl>& sets) {
  const auto found =
      std::ranges::find_if(sets, [&](const auto& set) { return sameName(set.Name(), name); });
  return found == sets.end() ? -1 : static_cast<int>(found - sets.begin());
}

void ConvertToImpl(const VariableSet& set, const DORV_DataSource& source, VariableSetImpl& out,
                   const VariableNameIndex* index) {
  std::vector<LocallyUniqueID> members;
  members.reserve(set.names().size());
  for (const std::string& name : set.names()) {
    // The index is asked for the upper-case form, copied into a string because Find needs a
    // closing NUL.
    const int position = index ? index->Find(std::string(UpperCaseName(name).text()).c_str())
                               : source.FindVarIndex(name.c_str());
    // Names that aren't in the dictionary are left out without notice, so the result can have no
    // members.
    if (position >= 0) members.push_back(source.GetVariable(position).GetID());
  }
  out = set.set_;
  out.Variables(std::move(members));
}

void ConvertToVarSet(const VariableSetImpl& impl, const DORV_DataSource& source, VariableSet& out,
                     const std::map<LocallyUniqueID, int>& positions) {
  // Starts empty, or the names would be added to those that `out` already had.
  out = VariableSet();
  out.set_ = impl;
  // The names take the place of the identities here, and ConvertToImpl looks the identities up
  // afresh.
  out.set_.Variables({});
  for (const LocallyUniqueID id : impl.Variables()) {
    const auto known = positions.find(id);
    // The map is a short cut: an identity that isn't in it is still looked up in the dictionary.
    const int position = known != positions.end() ? known->second : source.FindVarIndex(id);
    if (position >= 0) out.appendName(source.GetVariable(position).GetName());
  }
}

std::vector<VariableSet> VariableSets(const DORV_DataSource& source, VarSetsType kind) {
  std::vector<VariableSet> sets;
  for (const VariableSetImpl& stored :
       kind == kVariableSets ? source.GetVariableSets() : source.GetMRSets())
    ConvertToVarSet(stored, source, sets.emplace_back());
  return sets;
}

void SaveVariableSets(const std::vector<VariableSet>& sets, DORV_DataSource& source,
                      VarSetsType kind) {
  std::vector<VariableSetImpl> stored;
  for (const VariableSet& set : sets) {
    // The list may hold both kinds, and sets of the other kind are passed over here.
    if ((set.GetType() == VariableSet::kVariableSet) != (kind == kVariableSets)) continue;
    ConvertToImpl(set, source, stored.emplace_back());
    // A set none of whose variables was found isn't stored.
    if (stored.back().Size() == 0) stored.pop_back();
  }
  if (kind == kVariableSets)
    source.SetVariableSets(stored);
  else
    source.SetMRSets(stored);
}
