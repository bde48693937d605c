// A data source by cell positions.
#include "casebook/fortran_dictionary.h"

#include <algorithm>
#include <tuple>

#include "casebook/data_store.h"
#include "hostlayer/contract.h"

// Maps cell positions, counted from 1, to the variables of a source, and reads or writes that
// source's cases through a buffer. index_ holds the variable's number at the cell where it starts
// and -1 at its further cells. ReadCase and WriteCase each move fIOStatus from kIdle to their own
// state on the first call and require that the other's is not set, so a change of direction needs
// Quiesce in between.
const DORV_Variable DORV_FortranDictionary::kTheExtension(-1);

DORV_FortranDictionary::DORV_FortranDictionary(DORV_DataSource& source) : source_(&source) {
  ReIndex();
}

// guard_, fpIterator and fIOStatus are left out: a copy shares the source, but not a reading or
// writing under way.
DORV_FortranDictionary::DORV_FortranDictionary(const DORV_FortranDictionary& other)
    : index_(other.index_),
      source_(other.source_),
      logicalUnit_(other.logicalUnit_),
      compression_(other.compression_),
      type_(other.type_) {}

DORV_FortranDictionary& DORV_FortranDictionary::operator=(const DORV_FortranDictionary& other) {
  if (this == &other) return *this;
  Quiesce();  // Before the guard goes.
  // Needs a move assignment to take the temporary; with this overload alone the line would call
  // itself without end.
  return *this = DORV_FortranDictionary(other);
}

void DORV_FortranDictionary::addVariable(int variable) {
  index_.push_back(variable);
  // Variable 4 with three cells adds 4, -1, -1, which keeps later positions in step with the
  // cells.
  index_.insert(index_.end(), CellCount(source_->GetVariable(variable).GetType()) - 1, -1);
}

void DORV_FortranDictionary::ReIndex() {
  index_.clear();
  for (int variable = 0; variable < static_cast<int>(source_->ColumnCount()); ++variable)
    addVariable(variable);
}

int DORV_FortranDictionary::AddIndex(int entry) {
  index_.push_back(entry);
  return static_cast<int>(Count());
}

int DORV_FortranDictionary::GetIndex(int position) const {
  return position >= 1 && position <= static_cast<int>(Count()) ? index_[position - 1] : -1;
}

DORV_Variable& DORV_FortranDictionary::GetVariable(int position) {
  return source_->GetVariable(GetIndex(position));
}

// A position out of range, or inside a variable, gives the shared kTheExtension and never reaches
// the source.
const DORV_Variable& DORV_FortranDictionary::GetVariable(int position) const {
  const int index = GetIndex(position);
  return index < 0 ? kTheExtension : GetDataSource().GetVariable(index);
}

DORV_Variable& DORV_FortranDictionary::MakeVariable(int type, unsigned* index) {
  DORV_Variable& variable = source_->MakeVariable(type, index);
  addVariable(static_cast<int>(source_->ColumnCount()) - 1);
  return variable;
}

void DORV_FortranDictionary::Truncate(unsigned mark) {
  if (mark >= Count()) return;
  // A cut must fall where a variable starts. With entries 0, 1, -1, 2, a mark of 1 deletes
  // variables 1 and 2, while a mark of 2 would split variable 1.
  REQUIRE_AS(0 <= index_[mark], "0 <= mark");
  source_->DeleteVariables(index_[mark], static_cast<int>(source_->ColumnCount()) - 1);
  index_.resize(mark);
}

void DORV_FortranDictionary::SetGuard(SvrDMInputDataSource* guard) {
  // release() gives up the old guard without destroying it, as reset() alone would.
  std::ignore = guard_.release();
  guard_.reset(guard);
}

DORV_InputCaseIterator* DORV_FortranDictionary::GetIterator() const {
  REQUIRE(fpIterator);
  return fpIterator.get();
}

void DORV_FortranDictionary::SetIterator(DORV_InputCaseIterator* iterator) {
  std::ignore = fpIterator.release();
  fpIterator.reset(iterator);
}

void DORV_FortranDictionary::ReadCase(OBS* buffer, int& end) {
  REQUIRE(fIOStatus != kWrite);
  if (fIOStatus == kIdle) {
    REQUIRE(!fpIterator);
    REQUIRE(GetLUN());
    fpIterator.reset(source_->MakeIterator(nullptr));
    fIOStatus = kRead;
  }
  // When no case is left, `end` becomes 1 and the buffer keeps its old contents.
  end = !GetIterator()->NextCase();
  // AddIndex can make positions that the case doesn't have.
  const unsigned cells = std::min(Count(), fpIterator->GetDataSource().GetObsAreaSize());
  if (!end) std::copy_n(fpIterator->GetObsPointer(0), cells, buffer);
}

void DORV_FortranDictionary::WriteCase(OBS* buffer) {
  REQUIRE(fIOStatus != kRead);
  auto* store = dynamic_cast<IndependentDataStore*>(source_);
  REQUIRE(store);
  if (fIOStatus == kIdle) {
    REQUIRE(Count());
    REQUIRE(GetLUN());
    fIOStatus = kWrite;
  }
  store->AddRow(buffer);
}

void DORV_FortranDictionary::Quiesce() {
  DeleteIterator();
  fIOStatus = kIdle;
}
