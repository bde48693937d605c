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

[[noreturn]] void refuseCases(const CasePlace& wrong) {
  refuse(kNotAllowedNow, kCasesOfOtherVariables, {wrong.name});
}

// For cases that all lie so.
void requireAll(std::span<const CasePlace> places, const VariableTable& table,
                const RemovedVariables& removed) {
  const int wrong = table.misplaced(places, removed);
  if (wrong >= 0) refuseCases(places[wrong]);
  if (std::ssize(places) > table.size()) refuseCases(places[table.size()]);
}

}  // namespace

void WholeDictionary::fixCases(const DORV_DataSource& source) {
  VariableTable& table = source.pData->fDictionary;
  table.followPlaces(true);
  source.pData->caseVersion = table.version();
}

void WholeDictionary::fixParentsCases(DORV_DataSource& view) {
  view.pData->parentPlaces = view.pData->parent->pData->fDictionary.places();
}

void WholeDictionary::checkCases(const DORV_DataSource& source) {
  const DORV_DataSource::DictionaryRecord& data = *source.pData;
  requireAll(data.fDictionary.casePlaces(), data.fDictionary, data.removed);
  if (data.parentPlaces.empty()) return;
  if (const DORV_DataSource* const parent = parentOf(source))
    requireAll(parent->pData->fDictionary.asKnownHere(data.parentPlaces),
               parent->pData->fDictionary, parent->pData->removed);
}

void WholeDictionary::refuseCasesOf(const DORV_DataSource& source, unsigned place) {
  const VariableTable& table = source.pData->fDictionary;
  if (std::cmp_greater_equal(place, table.size()))
    ThrowError::Simple(kCasebookCatalogue, kNotAllowedNow);
  refuse(kNotAllowedNow, kCasesOfOtherVariables, {table[place].GetName()});
}

std::vector<OBS> WholeDictionary::appendedCells(const DORV_DataSource& source, unsigned known) {
  if (const auto places = source.pData->fDictionary.casePlaces(); !places.empty())
    known = std::max<unsigned>(known, places.back().end);
  std::vector<OBS> cells(source.GetObsAreaSize());
  source.InitCells(cells.data(), 0, source.ColumnCount());
  return {cells.begin() + std::min<std::ptrdiff_t>(known, std::ssize(cells)), cells.end()};
}

const DORV_DataSource* WholeDictionary::parentOf(const DORV_DataSource& source) {
  const DORV_DataSource* const parent = source.GetParentSource();
  if (!parent && source.pData->parent) refuse(kNotAllowedNow, kParentIsGone, {});
  return parent;
}

void WholeDictionary::checkEachCase(DORV_DataSource& source) {
  const std::uint64_t version = source.pData->fDictionary.version();
  if (source.pData->caseVersion == version) return;
  checkCases(source);
  source.pData->caseVersion = version;
}

void WholeDictionary::checkCases(const DORV_DataSource& source, const DORV_DataSource& other) {
  const DORV_DataSource::DictionaryRecord &data = *source.pData, &others = *other.pData;
  const std::vector<CasePlace> places = data.fDictionary.asKnownHere(others.fDictionary.places());
  if (const int wrong = data.fDictionary.misplaced(places, data.removed); wrong >= 0)
    refuseCases(places[wrong]);
  const bool hasTexts = std::ranges::any_of(places, [](const auto& each) { return each.type > 0; });
  // Whoever chose an encoding for a copy of the texts has said that these are in it, too.
  if (!hasTexts || (data.isEncodingChosen && data.fDictionary.sharesAnyOf(places))) return;
  const std::string encodings[] = {encodingInUse(other), encodingInUse(source)};
  if (DORVMBqSameCodePage(encodings[0], encodings[1])) return;
  refuse(kNotAllowedNow, kCasesInOtherEncoding, {encodings[0], encodings[1]});
}

void WholeDictionary::checkEachCase(DORV_DataSource& source, const DORV_DataSource& other) {
  DORV_DataSource::DictionaryRecord& data = *source.pData;
  const std::uint64_t version = data.fDictionary.version(),
                      otherVersion = other.pData->fDictionary.version();
  const std::string &encoding = data.encoding, &otherEncoding = other.pData->encoding;
  const bool isUnchanged = &other == &source || other.pData->fDictionary.casePlaces().empty() ||
                           other.pData->caseVersion == otherVersion;
  if (version == otherVersion && encoding == otherEncoding && isUnchanged) return;
  if (data.suited && data.suited->versions[0] == version &&
      data.suited->versions[1] == otherVersion && data.suited->encodings[0] == encoding &&
      data.suited->encodings[1] == otherEncoding)
    return;
  if (!isUnchanged) checkCases(other);
  checkCases(source, other);
  data.suited = {{version, otherVersion}, {encoding, otherEncoding}};
}

LocallyUniqueID WholeDictionary::ownIdentity(DORV_DataSource& source, int variable) {
  DORV_Variable& own = source.GetVariable(variable);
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
  for (DORV_Variable& variable : past.variables)
    variable.Impl() = new DORV_VariableImpl(*variable.Impl());
  return past;
}

bool WholeDictionary::hasChanged(const DORV_DataSource& source, const PastDictionary& past) {
  const DORV_DataSource::DictionaryRecord& data = *source.pData;
  if (data.changes != past.changes || data.fDictionary.size() != std::ssize(past.variables) ||
      !(data.trends == past.trends) || !(data.formatting == past.formatting))
    return true;
  for (int position = 0; position < data.fDictionary.size(); ++position)
    if (!(data.fDictionary[position] == past.variables[position])) return true;
  return false;
}

bool WholeDictionary::hasSameTypes(const DORV_DataSource& source, const PastDictionary& past) {
  const auto typeOf = [](const DORV_Variable& variable) { return variable.GetType(); };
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
  source.pData->dropBrokenSplit();
  source.pData->noteChange();
}

CellRange WholeDictionary::cellsOf(const DORV_DataSource& source, int variable) {
  const VariableTable& table = source.pData->fDictionary;
  REQUIRE(0 <= variable && variable <= table.size());
  return {table.firstCell(variable), table.firstCell(std::min(variable + 1, table.size()))};
}
