// A data set's dictionary: its variables, their layout and its properties.
#include "casebook/data_source.h"

#include <algorithm>
#include <utility>

#include "backend/casebook/dictionary/calendar.h"
#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/data_source_record.h"
#include "backend/casebook/dictionary/name_rules.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/data_store.h"
#include "casebook/variable_names.h"
#include "hostlayer/contract.h"
#include "hostlayer/converters.h"
#include "platform/text.h"

using namespace casebook;

namespace {

// Implements the dictionary on top of one record, pData, which holds the variable table and all
// properties. Weight, filter and split are stored as variable identities and turned into positions
// when asked for, so they stay right while variables are inserted or removed. Most setters that
// alter the dictionary call noteChange(), which marks it dirty and raises the change count. A
// source points to its parent without owning it and learns through a weak pointer when the parent
// has gone.
LocallyUniqueID identityOrNone(DORV_DataSource& source, int index) {
  const bool exists = index >= 0 && index < static_cast<int>(source.ColumnCount());
  return exists ? WholeDictionary::ownIdentity(source, index) : LocallyUniqueID();
}

int positionOrNone(const DORV_DataSource& source, LocallyUniqueID id) {
  return id.IsEmpty() ? -1 : source.FindVarIndex(id);
}

}  // namespace

DORV_DataSource::DORV_DataSource(const DORV_DataSource* parent) {
  REQUIRE(parent != this);
  pData = parent ? std::make_unique<DictionaryRecord>(*parent->pData)
                 : std::make_unique<DictionaryRecord>();
  // A source made from a parent keeps the time stamp that came with the parent's record.
  if (!parent) SetTimestamp();
  pData->noteChange();
  pData->isEncodingChosen = pData->keepsFileName = false;
  pData->fDictionary.expectCases();
  pData->caseEncoding.clear();
  pData->parentsCases.reset();
  pData->belongTo(*this);
  // Comes after the record was copied, because that copy still names the parent's own parent.
  SetParentSource(parent);
}

DORV_DataSource::DORV_DataSource(const DORV_DataSource& other)
    : pData(std::make_unique<DictionaryRecord>(*other.pData)) {
  // The copied record still refers to the other source as its own. This gives it a life of its
  // own, tied to the new source.
  pData->belongTo(*this);
}

DORV_DataSource::~DORV_DataSource() = default;

// Takes over the other's dictionary but keeps what belongs to this source: its parent, its cases
// and their encoding, its sort index and, if so marked, its file name. All of it is put together
// in `copy`, while pData still has the old state to read from.
void DORV_DataSource::CopyDictionary(const DORV_DataSource& other) {
  auto copy = std::make_unique<DictionaryRecord>(*other.pData);
  copy->parent = pData->parent;
  copy->parentsLife = pData->parentsLife;
  copy->keepsFileName = pData->keepsFileName;
  copy->file.name = copy->keepsFileName ? pData->file.name : ExtNameStr();
  copy->suited.clear();
  const bool hasCases = pData->fDictionary.ownCases() != nullptr;
  // What a mere list of variables has held before doesn't matter.
  if (dynamic_cast<const IndependentDataStore*>(this) || pData->parent || hasCases)
    copy->fDictionary.continueFrom(pData->fDictionary);
  else
    copy->fDictionary.expectCases();
  copy->caseEncoding = pData->caseEncoding;
  // Once another dictionary lies over the cases, their encoding can't be told from it any more. So
  // it is noted here, while this source still has its old record.
  if (hasCases && copy->caseEncoding.empty())
    copy->caseEncoding = WholeDictionary::encodingInUse(*this);
  copy->caseVersion = 0;
  copy->parentsCases = pData->parentsCases;
  copy->changes = pData->changes;  // A file knows by these whether it has the dictionary.
  // The count goes on from this source's own: after 7 changes it becomes 8, whatever the other's
  // count was.
  copy->noteChange();
  copy->sortIndex = pData->sortIndex;  // The other's is of its own cases, whose texts it has.
  copy->indexValid = pData->indexValid;
  copy->isEncodingChosen = pData->isEncodingChosen;
  if (copy->isEncodingChosen) copy->encoding = pData->encoding;
  // Hands on the old life instead of starting a new one. Sources that have this one as their
  // parent watch it through a weak pointer, which would otherwise expire with the old record.
  copy->belongTo(*this, pData->self);
  pData = std::move(copy);
}

void DeleteLine(const DORV_DataSource* source) {
  while (source) delete std::exchange(source, source->GetParentSource());
}

double DORV_DataSource::SystemMissing() { return kSystemMissing; }

double DORV_DataSource::HighNumber() { return kHighest; }

double DORV_DataSource::LowNumber() { return kLowest; }

std::int64_t DORV_DataSource::RowCount() const { return -1; }

bool DORV_DataSource::IsLoaded() const { return true; }

// ---- Variables

unsigned DORV_DataSource::ColumnCount() const { return pData->fDictionary.size(); }

DORV_Variable& DORV_DataSource::GetVariable(int index) {
  return const_cast<DORV_Variable&>(std::as_const(*this).GetVariable(index));
}

const DORV_Variable& DORV_DataSource::GetVariable(int index) const {
  REQUIRE(0 <= index);
  REQUIRE_AS(index < pData->fDictionary.size(), "size_t(index) < pData->fDictionary.size()");
  return pData->fDictionary[index];
}

DORV_Variable& DORV_DataSource::MakeVariable(const DORV_Variable& var, unsigned* index) {
  const unsigned position = ColumnCount();
  DORV_Variable& stored = InsertVariable(position, var);
  if (index) *index = position;
  return stored;
}

DORV_Variable& DORV_DataSource::MakeVariable(int type, unsigned* index) {
  return MakeVariable(DORV_Variable(type), index);
}

DORV_Variable& DORV_DataSource::InsertVariable(long index, const DORV_Variable& var) {
  // An index equal to the number of variables is allowed and appends.
  REQUIRE_AS(0 <= index && index <= pData->fDictionary.size(),
             "0 <= varAfter && varAfter <= (long)pData->fDictionary.size()");
  pData->fDictionary.insert(static_cast<int>(index), var);
  DORV_Variable& stored = pData->fDictionary[static_cast<int>(index)];
  pData->noteChange();
  return stored;
}

void DORV_DataSource::SetVariable(long index, const DORV_Variable& var) {
  REQUIRE(0 <= index && index < pData->fDictionary.size());
  // A replacement must have the same identity, because weight, filter and split know the variable
  // by it alone.
  REQUIRE(pData->fDictionary[index].GetID() == var.GetID());
  pData->fDictionary.replace(static_cast<int>(index), var);
  pData->noteChange();
}

void DORV_DataSource::DeleteVariables(int first, int last) {
  REQUIRE_AS(last < pData->fDictionary.size(), "finish < (int) ColumnCount()");
  // An empty range is no error: first 3 with last 2 removes nothing.
  if (last < 0 || first == last + 1) return;
  REQUIRE(0 <= first && first <= last);
  // `last` is included, but the table wants the position after it: 2 to 4 becomes remove(2, 5).
  pData->fDictionary.remove(first, last + 1);
  pData->dropBrokenSplit();
  pData->noteChange();
}

void DORV_DataSource::DictionaryRecord::belongTo(const DORV_DataSource& source,
                                                 std::shared_ptr<const DORV_DataSource> life) {
  // The deleter does nothing, so the pointer never frees the source. It exists for others to
  // watch: it expires when the last record that holds it is destroyed.
  self = life ? std::move(life) : std::shared_ptr<const DORV_DataSource>(&source, [](auto*) {});
  sortIndex.owner_ = self;
  trends.SetDataSource(&source);
}

void DORV_DataSource::DictionaryRecord::dropBrokenSplit() {
  // A split is kept whole or not at all: one missing variable clears it together with its separate
  // flag.
  if (std::ranges::all_of(split, [&](LocallyUniqueID id) { return fDictionary.find(id) >= 0; }))
    return;
  split.clear();
  splitSeparate = false;
}

int DORV_DataSource::FindVarIndex(const char* name, int start) const {
  // The upper case is made anew at each call, so it follows the encoding that is active then. The
  // second attempt below depends on this.
  const auto find = [&] { return pData->fDictionary.find(UpperCaseName(name).text(), start); };
  // The ASCII run reaches the closing NUL only if no other bytes are in the name. Such a name
  // needs no attempt in a second encoding.
  const bool isAscii = name[platform::asciiLength(name)] == '\0';
  if (isAscii || !WholeDictionary::isForeign(*this)) return find();
  // The names of a file in another encoding got their upper case there. The active one may give
  // them another's: "Ľ" of windows-1250 is "ј" to windows-1251, whose upper case is the file's "Ł".
  {
    const ThreadEncoding own(pData->encoding);
    if (const int found = find(); found >= 0) return found;
  }
  return find();  // Names that were set since have it in the active one.
}

int DORV_DataSource::FindVarIndex(LocallyUniqueID id) const { return pData->fDictionary.find(id); }

int VariableNameIndex::Find(const char* upperCaseName) const {
  return source_->pData->fDictionary.find(upperCaseName, 0);
}

std::string DORV_DataSource::GoodVarName(const std::string& name) const {
  // The name is cut and made valid first, and only then made unique, so the last step works on the
  // name that will really be used.
  return pData->fDictionary.unusedName(
      validNameFrom(name.substr(0, kMaxNameBytes).c_str(), pData->fDictionary.size()));
}

// ---- Layout

unsigned DORV_DataSource::GetObsAreaSize() const {
  // The first cell of the position after the last variable is the size of the whole row. With
  // variables of 1, 3 and 1 cells, firstCell gives 0, 1, 4 and finally 5.
  return pData->fDictionary.firstCell(pData->fDictionary.size());
}

int DORV_DataSource::ObsIndex(int var) const {
  REQUIRE_AS(var >= -1, "var_index >= -1");
  REQUIRE_AS(var <= pData->fDictionary.size(), "var_index <= lth");
  // -1 passes through as "no variable", and the number of variables is accepted as the end of the
  // row.
  return var < 0 ? -1 : pData->fDictionary.firstCell(var);
}

void DORV_DataSource::InitCells(OBS* area, unsigned firstVar, unsigned nVars) const {
  // The sum is made in 64 bits. In 32 it could wrap, so that 4294967295 + 2 would become 1 and
  // pass.
  REQUIRE_AS(std::uint64_t{firstVar} + nVars <= ColumnCount(), "firstVar+nVars <= ColumnCount()");
  const VariableTable& table = pData->fDictionary;
  for (int var = static_cast<int>(firstVar); var < static_cast<int>(firstVar + nVars); ++var)
    std::fill(area + table.firstCell(var), area + table.firstCell(var + 1),
              table[var].GetType() == 0 ? missingCell() : blankCell());
}

// ---- Weight, filter and split

void DORV_DataSource::SetWeightVar(int index) {
  const LocallyUniqueID weight = identityOrNone(*this, index);
  // Choosing the same weight again doesn't make the dictionary dirty. An index outside the
  // variables means no weight.
  if (std::exchange(pData->weight, weight) != weight) pData->noteChange();
}

int DORV_DataSource::GetWeightVarIndex() const { return positionOrNone(*this, pData->weight); }

LocallyUniqueID DORV_DataSource::GetWeightVariableID() const { return pData->weight; }

void DORV_DataSource::SetFilterVar(int index) { pData->filter = identityOrNone(*this, index); }

int DORV_DataSource::GetFilterVarIndex() const { return positionOrNone(*this, pData->filter); }

LocallyUniqueID DORV_DataSource::GetFilterVariableID() const { return pData->filter; }

void DORV_DataSource::SetSplit(unsigned nVars, const int* varIndexes, bool separate) {
  REQUIRE(nVars <= eMaxSplitVars);
  // The new split is gathered apart and stored only after the checks. With nVars 0 the result is
  // no split.
  std::vector<LocallyUniqueID> split;
  std::size_t totalSize = 0;
  for (unsigned i = 0; i < nVars; ++i) {
    REQUIRE(varIndexes[i] >= 0);
    totalSize += CellBytes(GetVariable(varIndexes[i]).GetType());
    split.push_back(WholeDictionary::ownIdentity(*this, varIndexes[i]));
  }
  // The limit is on the cells together, not just on the number of variables, so a few long texts
  // can exceed it.
  REQUIRE_AS(totalSize <= eMaxSplitVars * sizeof(OBS), "totalSize <= 64");
  pData->split = std::move(split);
  pData->splitSeparate = separate;
}

unsigned DORV_DataSource::GetNSplitVars() const { return pData->split.size(); }

int DORV_DataSource::GetSplitVarIndex(unsigned index) const {
  return FindVarIndex(DORV_DataSource::GetSplitVarID(index));
}

LocallyUniqueID DORV_DataSource::GetSplitVarID(unsigned index) const {
  REQUIRE_AS(index < pData->split.size(), "index < pData->fnSplitVars");
  return pData->split[index];
}

bool DORV_DataSource::GetSplitqSeparate() const { return pData->splitSeparate; }

// ---- Properties

const char* DORV_DataSource::GetLabel() const {
  // Null means that there is no label, which differs from an empty one.
  return pData->label ? pData->label->c_str() : nullptr;
}

void DORV_DataSource::SetLabel(const char* text) {
  pData->label = text ? std::optional<std::string>(text) : std::nullopt;
  pData->noteChange();
}

const char* SharedFileName::text() const {
  const std::string current = ExtNameStr(name).GetGeneric();
  std::lock_guard lock(mutex_);
  // The text is assigned only when it differs, so pointers given out earlier stay valid while the
  // name reads the same. The lock is for const calls from several threads.
  if (text_ != current) text_ = current;
  return text_.c_str();
}

const char* DORV_DataSource::GetFileSpec() const { return pData->file.text(); }

const ExtNameStr& DORV_DataSource::GetFileSpecExt() const { return pData->file.name; }

void DORV_DataSource::SetFileSpec(const ExtNameStr& name) { pData->file.name = name; }

void DORV_DataSource::SetFileSpec(const char* name) {
  if (name)
    pData->file.name.SetGeneric(std::string(name));
  else
    pData->file.name.Clear();
}

double DORV_DataSource::GetTimestamp() const { return pData->timestamp; }

void DORV_DataSource::SetTimestamp(double date) { pData->timestamp = date; }

void DORV_DataSource::SetTimestamp() { readLocalTime(pData->timestamp); }

long long DORV_DataSource::RowsPerImputation() const { return pData->rowsPerImputation; }

void DORV_DataSource::RowsPerImputation(long long rows) { pData->rowsPerImputation = rows; }

const DatasourceAttributes& DORV_DataSource::GetAttributes() const { return pData->attributes; }

void DORV_DataSource::SetAttributes(const DatasourceAttributes& attributes) {
  pData->attributes = attributes;
  pData->noteChange();
}

DataEditorFormattingInfo& DORV_DataSource::GetDEFormattingInfo() const { return pData->formatting; }

void DORV_DataSource::SetDEFormattingInfo(const DataEditorFormattingInfo& formatting) {
  pData->formatting = formatting;
  pData->noteChange();
}

std::vector<VariableSetImpl> DORV_DataSource::GetVariableSets() const {
  return pData->variableSets;
}

void DORV_DataSource::SetVariableSets(const std::vector<VariableSetImpl>& sets) {
  pData->variableSets = sets;
  pData->noteChange();
}

std::vector<VariableSetImpl> DORV_DataSource::GetMRSets() const {
  return pData->multipleResponseSets;
}

void DORV_DataSource::SetMRSets(const std::vector<VariableSetImpl>& sets) {
  pData->multipleResponseSets = sets;
  pData->noteChange();
}

DORV_TrendsInfo& DORV_DataSource::GetTrendsInfo() const { return pData->trends; }

SortIndexInfo* DORV_DataSource::GetSortIndexInfo() const { return &pData->sortIndex; }

void DORV_DataSource::SetSortIndexInfo(const SortIndexInfo& index) {
  pData->sortIndex = index;
  // The assigned index brings its former owner along, so this source is entered instead.
  pData->sortIndex.owner_ = pData->self;
  // An index without keys is stored, but it neither becomes valid nor counts as a change.
  if (index.GetIndexKeys().empty()) return;
  pData->indexValid = true;
  pData->noteChange();
}

bool DORV_DataSource::IsIndexValid() const { return pData->indexValid; }

void DORV_DataSource::SetIndexValid(bool valid) { pData->indexValid = valid; }

bool DORV_DataSource::IsDirty() const { return pData->dirty; }

void DORV_DataSource::SetDirty(bool dirty) {
  pData->dirty = dirty;
  // The index becomes invalid even when `dirty` is false, so a caller who wants it valid must call
  // SetIndexValid afterwards.
  pData->indexValid = false;
}

// ---- Parents and observers

const DORV_DataSource* DORV_DataSource::GetParentSource() const {
  // The plain pointer outlives the parent, so it is given out only while the parent's life lasts.
  return pData->parentsLife.expired() ? nullptr : pData->parent;
}

void DORV_DataSource::SetParentSource(const DORV_DataSource* parent) {
  REQUIRE(parent != this);
  pData->parent = parent;
  pData->parentsLife.reset();
  if (parent) pData->parentsLife = parent->pData->self;
}

int DORV_DataSource::NParents() const {
  const DORV_DataSource* const parent = GetParentSource();
  // Counts the whole line upwards, 0 for a source without a parent. A parent that has gone ends
  // the count.
  return parent ? parent->NParents() + 1 : 0;
}

void DORV_DataSource::Register(Observer* observer) const { pData->observers.push_back(observer); }

void DORV_DataSource::UnRegister(Observer* observer) const {
  // Removes the observer completely, even if it was registered more than once.
  std::erase(pData->observers, observer);
}

void DORV_DataSource::IteratorMade(DORV_InputCaseIterator* iterator) const {
  // From a copy, since an observer may unregister when it is told.
  for (Observer* observer : std::vector(pData->observers)) observer->IteratorMade(iterator);
}

// A new record starts out dirty; this source begins without changes to save.
DataFreeDataSource::DataFreeDataSource() { SetDirty(false); }

DORV_InputCaseIterator* DataFreeDataSource::MakeIterator(OBS*) const {
  REPORT(0);
  return nullptr;
}
