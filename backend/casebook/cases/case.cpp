// A case, and the iterator base that owns one.
#include "casebook/case.h"

#include <algorithm>
#include <cstring>

#include "backend/casebook/dictionary/cell_values.h"
#include "casebook/case_iterator.h"
#include "hostlayer/contract.h"

DORV_Case::DORV_Case(const DORV_DataSource& source, OBS* area) : source_(&source), borrowed_(area) {
  if (area) return;
  own_.resize(std::max(source.GetObsAreaSize(), 1U));  // Even a case without cells has an address.
  InitCase();
}

DORV_Case::~DORV_Case() = default;

OBS* DORV_Case::GetObsPointer(int variable) const {
  return (borrowed_ ? borrowed_ : own_.data()) + source_->ObsIndex(variable);
}

const double& DORV_Case::GetNumericValue(int variable) const {
  return GetObsPointer(variable)->NUMBER;
}

const char* DORV_Case::GetStringValue(int variable) const {
  return casebook::bytesOf(GetObsPointer(variable));
}

void DORV_Case::SetColumnValue(int variable, double value) {
  GetObsPointer(variable)->NUMBER = value;
}

void DORV_Case::SetColumnValue(int variable, const char* text) {
  SetColumnValue(variable, text, static_cast<int>(strnlen(text, MAX_STRING_TYPE)));
}

void DORV_Case::SetColumnValue(int variable, const char* text, int length) {
  const int tgtlen = source_->GetVariable(variable).GetType();
  REQUIRE(tgtlen > 0);
  casebook::storeText(GetObsPointer(variable), CellBytes(tgtlen),
                      {text, static_cast<std::size_t>(std::clamp(length, 0, tgtlen))});
}

void DORV_Case::InitCase(int first, int last) {
  source_->InitCells(GetObsPointer(0), first, last - first + 1);
}

void DORV_Case::InitCase() { InitCase(0, static_cast<int>(source_->ColumnCount()) - 1); }

DORV_InputCaseIterator* DORV_Case::MakeIterator(const DORV_DataSource* other) const {
  return other ? other->MakeIterator(GetObsPointer(0)) : nullptr;
}

DORV_InputCaseIterator::DORV_InputCaseIterator(const DORV_DataSource& source, OBS* area)
    : case_(source, area) {
  source.IteratorMade(this);
}

DORV_InputCaseIterator::~DORV_InputCaseIterator() = default;

void DORV_InputCaseIterator::SetErrorMonitor(ErrorMonitor* monitor) {
  case_.SetErrorMonitor(monitor);
  if (GetParent()) GetParent()->SetErrorMonitor(monitor);
}

void DORV_InputCaseIterator::SetParent(DORV_InputCaseIterator* parent) {
  case_.SetParent(parent);
  if (parent) parent->SetErrorMonitor(GetErrorMonitor());
}
