// Projections, and the iterator that passes a parent's cases on.
#include "casebook/projection.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "backend/casebook/dictionary/whole_dictionary.h"
#include "hostlayer/contract.h"

// ---- ObsProjector

void ObsProjector::add(Segment next) {
  if (!segments_.empty()) {
    Segment& last = segments_.back();
    // Only a run that continues in both source and target is merged: {0, 5, 1} and then {1, 6, 1}
    // become {0, 5, 2}, and Copy needs one memcpy for them.
    if (next.source == last.source + last.cells && next.target == last.target + last.cells) {
      last.cells += next.cells;
      return;
    }
  }
  segments_.push_back(next);
}

void ObsProjector::addVariable(const DORV_DataSource& source, int variable, std::size_t target) {
  const std::size_t first = source.ObsIndex(variable);
  // The width is the distance to the next variable's first cell, so for the last variable ObsIndex
  // must also accept the number just past it.
  add({first, target, source.ObsIndex(variable + 1) - first});
}

void ObsProjector::FromTargetIndexes(std::size_t length, const int* targetIndex) {
  REQUIRE_AS(length == 0 || targetIndex, "length==0 || targetIndex");
  segments_.clear();
  // The entry at a source cell is the target cell it goes to; a negative entry drops the cell.
  for (std::size_t cell = 0; cell < length; ++cell)
    if (targetIndex[cell] >= 0) add({cell, static_cast<std::size_t>(targetIndex[cell]), 1});
}

std::size_t ObsProjector::FromSourceIndexes(std::size_t length, const int* sourceIndex) {
  REQUIRE_AS(length == 0 || sourceIndex, "length==0 || sourceIndex");
  // Turns the list round, from the source of each target to the target of each source: {3, 1}
  // becomes {-1, 1, -1, 0}.
  std::vector<int> targetIndex;
  for (std::size_t cell = 0; cell < length; ++cell) {
    if (sourceIndex[cell] < 0) continue;
    const std::size_t source = sourceIndex[cell];
    if (source >= targetIndex.size()) targetIndex.resize(source + 1, -1);
    // There is one place for each source cell, so if two target cells name the same source, the
    // later one wins.
    targetIndex[source] = static_cast<int>(cell);
  }
  FromTargetIndexes(targetIndex.size(), targetIndex.data());
  // Counts the target cells, with those that have no source.
  return length;
}

std::size_t ObsProjector::FromSourceIndexes(std::size_t length, const unsigned* sourceIndex,
                                            const DORV_DataSource& source) {
  REQUIRE_AS(length == 0 || sourceIndex, "length==0 || sourceIndex");
  segments_.clear();
  for (std::size_t listed = 0; listed < length; ++listed) {
    REQUIRE(sourceIndex[listed] < source.ColumnCount());
    // Each variable starts where the one before it ended, so the listed variables lie packed in
    // the order of the list. Widths of 1 and 3 cells give targets 0 and 1, and the result is 4.
    addVariable(source, static_cast<int>(sourceIndex[listed]), endOfLastSegment());
  }
  return endOfLastSegment();
}

std::size_t ObsProjector::endOfLastSegment() const {
  // This is the full width only while segments are added with rising targets, as the overload that
  // takes variable numbers does.
  return segments_.empty() ? 0 : segments_.back().target + segments_.back().cells;
}

bool ObsProjector::fits(const DORV_DataSource& parent, const DORV_DataSource& projected) const {
  return std::ranges::all_of(segments_, [&](const Segment& segment) {
    return segment.source + segment.cells <= parent.GetObsAreaSize() &&
           segment.target + segment.cells <= projected.GetObsAreaSize();
  });
}

void ObsProjector::Copy(const OBS* from, OBS* to) const {
  REQUIRE(from && to);
  for (const auto& [source, target, cells] : segments_)
    std::memcpy(to + target, from + source, cells * sizeof(OBS));
}

// Cells of `to` that no segment names are left alone. If a variable was listed twice, its last
// copy is the one that stays.
void ObsProjector::InverseCopy(const OBS* from, OBS* to) const {
  REQUIRE(from && to);
  for (const auto& [source, target, cells] : segments_)
    std::memcpy(to + source, from + target, cells * sizeof(OBS));
}

// ---- PassThroughIter

PassThroughIter::PassThroughIter(const DORV_DataSource& source, OBS* area,
                                 const ObsProjector* projector)
    : PassThroughIter(source, area, projector, projector != nullptr) {}

PassThroughIter::PassThroughIter(const DORV_DataSource& source, OBS* area,
                                 const ObsProjector* projector, bool separateAreas)
    : DORV_InputCaseIterator(source, area), projector_(projector), area_(GetObsPointer(0)) {
  if (const DORV_DataSource* parent = casebook::WholeDictionary::parentOf(source)) {
    // Without separate areas the parent reads straight into this iterator's area, so its cells
    // must fit there. With them the parent gets an area of its own, and the projector carries the
    // cells over.
    REQUIRE(separateAreas || parent->GetObsAreaSize() <= source.GetObsAreaSize());
    if (!separateAreas) casebook::WholeDictionary::checkCases(source, *parent);
    inner_.reset(parent->MakeIterator(separateAreas ? nullptr : area_));
    appended_ = casebook::WholeDictionary::appendedCells(
        source, separateAreas ? 0 : parent->GetObsAreaSize());
    // The appended cells are the tail of the area: 3 of them in an area of 10 start at cell 7.
    appendedArea_ = area_ + source.GetObsAreaSize() - appended_.size();
  }
  if (inner_) innerArea_ = inner_->GetObsPointer(0);
}

PassThroughIter::~PassThroughIter() = default;

// With no parent the iterator can't seek and has no cases, and the methods below answer 0 as well.
int PassThroughIter::IsSeekOK() { return inner_ ? inner_->IsSeekOK() : 0; }

int PassThroughIter::Seek(std::int64_t row) { return inner_ ? inner_->Seek(row) : 0; }

std::int64_t PassThroughIter::Tell() const { return inner_ ? inner_->Tell() : 0; }

int PassThroughIter::Next() {
  const int read = inner_ ? inner_->NextCase() : 0;
  // Set again for each case, so a caller's change to these cells doesn't last into the next one.
  // The projector runs afterwards, so where both fill a cell, the parent's value stays.
  if (read) std::ranges::copy(appended_, appendedArea_);
  if (read && projector_) projector_->Copy(innerArea_, area_);
  return read;
}

// ---- DORV_CProjection

namespace {

// Whether the keys of the parent's sort index lie in variables with which both begin.
bool keepsSortKeys(const DORV_DataSource& parent, const DORV_DataSource& projection) {
  const int most = static_cast<int>(std::min(parent.ColumnCount(), projection.ColumnCount()));
  int same = 0;
  // Sort keys hold cell numbers, which mean the same in both sources only as far as the variables
  // agree from the start. If just the first two agree, with 1 and 3 cells, a key at cell 3 is kept
  // and one at cell 4 is not.
  while (same < most && parent.GetVariable(same).GetID() == projection.GetVariable(same).GetID())
    ++same;
  return std::ranges::all_of(
      parent.GetSortIndexInfo()->GetIndexKeys(),
      [&](const FileSort::SortKey& key) { return key.cell < projection.ObsIndex(same); });
}

}  // namespace

DORV_CProjection::DORV_CProjection(const DORV_DataSource& source, const int* targetIndex)
    : DORV_DataSource(&source) {
  const int length = static_cast<int>(source.ColumnCount());
  REQUIRE_AS(length == 0 || targetIndex, "length==0 || targetIndex");
  // targetIndex has an entry for each variable of the source, but what it holds is a target cell,
  // not a variable's number. A negative entry leaves the variable out.
  for (int variable = 0; variable < length; ++variable)
    if (targetIndex[variable] >= 0) projector_.addVariable(source, variable, targetIndex[variable]);
  casebook::WholeDictionary::fixParentsCases(*this);
}

DORV_CProjection::DORV_CProjection(const DORV_DataSource& source, const unsigned* variables,
                                   unsigned count)
    : DORV_DataSource(&source) {
  // Comes first because it checks the numbers against the source's column count before GetVariable
  // uses them below.
  projector_.FromSourceIndexes(count, variables, source);
  std::vector<DORV_Variable> listed;
  listed.reserve(count);
  for (unsigned place = 0; place < count; ++place)
    listed.push_back(source.GetVariable(static_cast<int>(variables[place])));
  // The list has the projector's order, so the new variables match the cells it fills. The sort
  // keys can be compared only after this, since keepsSortKeys reads the new variables.
  casebook::WholeDictionary::replaceVariables(*this, listed);
  if (!keepsSortKeys(source, *this)) casebook::WholeDictionary::dropSortIndex(*this);
  casebook::WholeDictionary::fixCases(*this);
  casebook::WholeDictionary::fixParentsCases(*this);
}

DORV_InputCaseIterator* DORV_CProjection::MakeIterator(OBS* area) const {
  casebook::WholeDictionary::checkCases(*this);
  return new DORV_CProjectionIterator(*this, area);
}

std::int64_t DORV_CProjection::RowCount() const {
  // -1 says that the number of rows is not known, here for want of a parent.
  return GetParentSource() ? GetParentSource()->RowCount() : -1;
}

DORV_CProjectionIterator::DORV_CProjectionIterator(const DORV_CProjection& projection, OBS* area)
    : PassThroughIter(projection, area, &projection.projector_) {
  // Copy doesn't check bounds, so each segment is checked here, once, against the parent's area
  // and the projection's.
  REQUIRE(!inner() || projection.projector_.fits(inner()->GetDataSource(), projection));
  SetParent(inner());
}
