// What the encoding of a dictionary's texts decides is in source_texts.cpp.
#include "backend/casebook/dictionary/whole_dictionary.h"

#include <algorithm>
#include <utility>

#include "backend/casebook/dictionary/data_source_record.h"
#include "backend/casebook/dictionary/messages.h"
#include "hostlayer/contract.h"
#include "hostlayer/converters.h"

using namespace casebook;

namespace {

// Unless `misplaced`, one of these places or -1, is none.
void refuseIf(int misplaced, const CasePlaces& cases) {
  // `misplaced` counts in `cases.places`, not in the table, so the error can name a variable that
  // the table itself has lost since.
  if (misplaced >= 0)
    refuse(kNotAllowedNow, kCasesOfOtherVariables, {cases.places[misplaced].variable->name});
}

}  // namespace

std::shared_ptr<const CasePlaces> WholeDictionary::placesOf(const DORV_DataSource& source) {
  return source.pData->fDictionary.places();
}

void WholeDictionary::fixCases(const DORV_DataSource& source) {
  VariableTable& table = source.pData->fDictionary;
  table.fixCases();
  // This is the version that checkEachCase compares with, so further cases pass without a look at
  // their places until the table's version differs.
  source.pData->caseVersion = table.version();
}

void WholeDictionary::fixNames(const DORV_DataSource& source) {
  source.pData->fDictionary.fixNames();
}

// Needs a view with a parent. The places are kept as they are now, and checkCases later holds the
// parent's table of that time against them.
void WholeDictionary::fixParentsCases(DORV_DataSource& view) {
  view.pData->parentsCases = placesOf(*view.pData->parent);
}

// Up to two layouts are checked: the source's own fixed places against its own table, then the
// parent's kept places against the parent's table. Either is passed over if it was never fixed.
void WholeDictionary::checkCases(const DORV_DataSource& source) {
  const auto check = [](const DORV_DataSource& checked, const CasePlaces& cases) {
    refuseIf(checked.pData->fDictionary.misplaced(cases), cases);
  };
  const DORV_DataSource::DictionaryRecord& data = *source.pData;
  if (const auto own = data.fDictionary.ownCases()) check(source, *own);
  if (!data.parentsCases) return;
  if (const DORV_DataSource* const parent = parentOf(source)) check(*parent, *data.parentsCases);
}

void WholeDictionary::refuseCasesOf(const DORV_DataSource& source, unsigned place) {
  const VariableTable& table = source.pData->fDictionary;
  // A place beyond the table names the last variable: with three variables, place 7 gives
  // table[2]. An empty table has last = -1 and gives an empty name, so nothing is read outside it.
  const int last = table.size() - 1;
  refuse(kNotAllowedNow, kCasesOfOtherVariables,
         {last < 0 ? "" : table[std::min<int>(place, last)].GetName()});
}

std::vector<OBS> WholeDictionary::appendedCells(const DORV_DataSource& source, unsigned known) {
  // Cells that the fixed form already covers aren't appended ones, so `known` is raised to their
  // number if the caller gave less.
  if (const auto own = source.pData->fDictionary.ownCases())
    known = std::max<unsigned>(known, own->cells());
  std::vector<OBS> cells(source.GetObsAreaSize());
  source.InitCells(cells.data(), 0, source.ColumnCount());
  // A whole initial case is built and only its end returned. With 10 cells, 6 of them fixed and
  // `known` 4, these are cells 6 to 9. The minimum keeps the start inside the vector: `known` 12
  // gives an empty result.
  return {cells.begin() + std::min<std::ptrdiff_t>(known, std::ssize(cells)), cells.end()};
}

// A null from GetParentSource is ambiguous: the source may never have had a parent, or it may have
// ended. The pointer that pData still holds tells the two apart.
const DORV_DataSource* WholeDictionary::parentOf(const DORV_DataSource& source) {
  const DORV_DataSource* const parent = source.GetParentSource();
  if (!parent && source.pData->parent) refuse(kNotAllowedNow, kParentIsGone, {});
  return parent;
}

void WholeDictionary::checkEachCase(DORV_DataSource& source) {
  const std::uint64_t version = source.pData->fDictionary.version();
  if (source.pData->caseVersion == version) return;
  checkCases(source);
  // Noted only once checkCases has returned. A layout that was refused is therefore checked and
  // refused again for the next case.
  source.pData->caseVersion = version;
}

void WholeDictionary::checkCases(const DORV_DataSource& source, const DORV_DataSource& other) {
  checkCases(source, other, *placesOf(other));
}

// The places are checked first, whatever the encodings. These matter only if a text is among the
// variables, since numbers have the same cells in all of them.
void WholeDictionary::checkCases(const DORV_DataSource& source, const DORV_DataSource& other,
                                 const CasePlaces& cases) {
  const DORV_DataSource::DictionaryRecord& data = *source.pData;
  refuseIf(data.fDictionary.misplacedOfOthers(cases), cases);
  const auto isText = [](const CasePlace& each) { return each.type > 0; };
  // Whoever chose an encoding for a copy of the texts has said that these are in it, too.
  if (std::ranges::none_of(cases.places, isText) ||
      (data.isEncodingChosen && data.fDictionary.sharesAnyOf(cases)))
    return;
  const std::string encodings[] = {encodingInUse(other), encodingInUse(source)};
  if (DORVMBqSameCodePage(encodings[0], encodings[1])) return;
  refuse(kNotAllowedNow, kCasesInOtherEncoding, {encodings[0], encodings[1]});
}

// Goes from cheap to dear: equal versions and encodings need no check, then the combinations that
// have passed before are searched, and only a new one gets the full check.
void WholeDictionary::checkEachCase(DORV_DataSource& source, const DORV_DataSource& other,
                                    const std::shared_ptr<const CasePlaces>& cases) {
  DORV_DataSource::DictionaryRecord& data = *source.pData;
  const VariableTable& others = other.pData->fDictionary;
  const std::uint64_t version = data.fDictionary.version(), otherVersion = others.version();
  const std::string &encoding = data.encoding, &otherEncoding = other.pData->encoding;
  if (version == otherVersion && version == cases->version && encoding == otherEncoding) return;
  // `cases` is compared as a pointer, so equal places in another object count as new and are
  // checked once more. The encodings belong to the key because either can change while the
  // versions stay.
  const auto isThis = [&](const DORV_DataSource::DictionaryRecord::Suited& each) {
    return each.versions[0] == version && each.versions[1] == otherVersion && each.cases == cases &&
           each.encodings[0] == encoding && each.encodings[1] == otherEncoding;
  };
  if (std::ranges::any_of(data.suited, isThis)) return;
  checkCases(source, other, others.withPresentNames(*cases));
  constexpr std::size_t kMost = 16;  // sources that are joined case by case
  // Keeps the list short enough to search for each case. The 17th combination empties it and is
  // then its only entry; the others are checked again when they return.
  if (data.suited.size() == kMost) data.suited.clear();
  data.suited.push_back({{version, otherVersion}, cases, {encoding, otherEncoding}});
}

LocallyUniqueID WholeDictionary::ownIdentity(DORV_DataSource& source, int variable) {
  DORV_Variable& own = source.GetVariable(variable);
  // A lookup that ends at another position means that the identity is shared. If variable 5 was
  // assigned from variable 2 and the lookup finds 2, then 5 gets the new identity and 2 keeps its
  // own.
  if (source.FindVarIndex(own.GetID()) != variable) own.NewID();
  return own.GetID();
}

void WholeDictionary::keepFileName(DORV_DataSource& source) { source.pData->keepsFileName = true; }

std::vector<VariableSetImpl>& WholeDictionary::responseSets(DORV_DataSource& source) {
  return source.pData->multipleResponseSets;
}

void WholeDictionary::dropSortIndex(DORV_DataSource& source) {
  source.SetSortIndexInfo({});
  source.SetIndexValid(false);
}

PastDictionary WholeDictionary::present(const DORV_DataSource& source) {
  const DORV_DataSource::DictionaryRecord& data = *source.pData;
  PastDictionary past{variables(source), data.trends, data.formatting, data.changes};
  // The copied handles still share their contents with the source. Without contents of their own,
  // a change made through a reference would show in the past as well, and hasChanged would find no
  // difference.
  for (DORV_Variable& variable : past.variables)
    variable.Impl() = new DORV_VariableImpl(*variable.Impl());
  return past;
}

bool WholeDictionary::hasChanged(const DORV_DataSource& source, const PastDictionary& past) {
  const DORV_DataSource::DictionaryRecord& data = *source.pData;
  // The counter tells of changes made through the source; those made through references show only
  // in the comparisons. The sizes must be found equal before the loop, which uses one position for
  // both lists.
  if (data.changes != past.changes || data.fDictionary.size() != std::ssize(past.variables) ||
      !(data.trends == past.trends) || !(data.formatting == past.formatting))
    return true;
  for (int position = 0; position < data.fDictionary.size(); ++position)
    if (!(data.fDictionary[position] == past.variables[position])) return true;
  return false;
}

bool WholeDictionary::hasSameTypes(const DORV_DataSource& source, const PastDictionary& past) {
  const auto typeOf = [](const DORV_Variable& variable) { return variable.GetType(); };
  // Lists of different lengths are unequal, so an added or removed variable gives false, too.
  // Types are compared by position: two variables of one type may change places unnoticed.
  return std::ranges::equal(variables(source), past.variables, {}, typeOf, typeOf);
}

std::vector<DORV_Variable> WholeDictionary::variables(const DORV_DataSource& source) {
  const VariableTable& table = source.pData->fDictionary;
  std::vector<DORV_Variable> variables;
  variables.reserve(table.size());
  for (int position = 0; position < table.size(); ++position) variables.push_back(table[position]);
  return variables;
}

void WholeDictionary::replaceVariables(DORV_DataSource& source,
                                       const std::vector<DORV_Variable>& variables) {
  source.pData->fDictionary.assign(variables);
  // Must follow the assignment, because a split is judged by the variables that are there now.
  source.pData->dropBrokenSplit();
  source.pData->noteChange();
}

// The position after the last variable is allowed. If two variables start at cells 0 and 1 and the
// table ends at 3, variable 1 gives 1 to 3, and position 2 gives the empty range 3 to 3.
CellRange WholeDictionary::cellsOf(const DORV_DataSource& source, int variable) {
  const VariableTable& table = source.pData->fDictionary;
  REQUIRE(0 <= variable && variable <= table.size());
  return {table.firstCell(variable), table.firstCell(std::min(variable + 1, table.size()))};
}

CellRange WholeDictionary::cellsOf(const DORV_DataSource& source, int variable,
                                   const CasePlaces& cases) {
  const VariableTable& table = source.pData->fDictionary;
  // With the same version the table's own cells are those of the case, and no variable has to be
  // searched for.
  if (cases.version == table.version()) return cellsOf(source, variable);
  REQUIRE(0 <= variable && variable <= table.size());
  // The end is that of the older case, not of the table, which may have grown. It has to be
  // answered before placeIn and table[variable], as there is no variable at this position.
  if (variable == table.size()) return {cases.cells(), cases.cells()};
  const int place = table.placeIn(cases, variable);
  if (place < 0) refuseCasesOf(source, variable);
  // Places store only their ends, so each starts where the one before it ends. With ends 1, 3 and
  // 4, place 1 covers cells 1 and 2.
  const CellRange cells = {place == 0 ? 0 : cases.places[place - 1].end, cases.places[place].end};
  REQUIRE(cells.end - cells.first >= CellCount(table[variable].GetType()));
  return cells;
}
