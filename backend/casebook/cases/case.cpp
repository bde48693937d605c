// A case, and the iterator base that owns one.
#include "casebook/case.h"

#include <algorithm>
#include <cstring>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/messages.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/case_iterator.h"
#include "hostlayer/contract.h"

DORV_Case::DORV_Case(const DORV_DataSource& source, OBS* area)
    : source_(&source),
      borrowed_(area),
      size_(source.GetObsAreaSize()),
      places_(casebook::WholeDictionary::placesOf(source)) {
  if (area) return;
  own_.resize(std::max(size_, 1U));  // Even a case without cells has an address.
  InitCase();
}

DORV_Case::~DORV_Case() = default;

// The variable's first cell, if `count` cells from there on are the variable's and in the area.
OBS* DORV_Case::cellsOf(int variable, int count) const {
  const casebook::CellRange range =
      casebook::WholeDictionary::cellsOf(*source_, variable, *places_);
  REQUIRE(range.first + count <= range.end);
  REQUIRE(static_cast<unsigned>(range.end) <= size_);
  return area() + range.first;
}

OBS* DORV_Case::GetObsPointer(int variable) const { return cellsOf(variable, 0); }

const double& DORV_Case::GetNumericValue(int variable) const {
  return cellsOf(variable, 1)->NUMBER;
}

const char* DORV_Case::GetStringValue(int variable) const {
  return casebook::bytesOf(GetObsPointer(variable));
}

void DORV_Case::SetColumnValue(int variable, double value) {
  OBS* const cell = cellsOf(variable, 1);
  if (const DORV_Variable& target = source_->GetVariable(variable); target.GetType() > 0)
    casebook::refuse(casebook::kNotAllowedNow, casebook::kNumberForString, {target.GetName()});
  cell->NUMBER = value + 0.0;  // -0 would have no label
}

void DORV_Case::SetColumnValue(int variable, const char* text) {
  SetColumnValue(variable, text, static_cast<int>(strnlen(text, MAX_STRING_TYPE)));
}

void DORV_Case::SetColumnValue(int variable, const char* text, int length) {
  const int tgtlen = source_->GetVariable(variable).GetType();
  REQUIRE(tgtlen > 0);
  casebook::WholeDictionary::storeText(*source_, cellsOf(variable, CellCount(tgtlen)), tgtlen,
                                       {text, static_cast<std::size_t>(std::max(length, 0))});
}

void DORV_Case::InitCase(int first, int last) {
  for (int variable = first; variable <= last; ++variable) {
    const int type = source_->GetVariable(variable).GetType(), count = CellCount(type);
    std::fill_n(cellsOf(variable, count), count,
                type == 0 ? casebook::missingCell() : casebook::blankCell());
  }
}

void DORV_Case::InitCase() {
  InitCase(0, static_cast<int>(source_->ColumnCount()) - 1);
  placesRead_.reset();
}

DORV_InputCaseIterator* DORV_Case::MakeIterator(const DORV_DataSource* other) const {
  REQUIRE(!other || other->GetObsAreaSize() <= size_);
  if (!other) return nullptr;
  placesRead_ = casebook::WholeDictionary::placesOf(*other);
  return other->MakeIterator(GetObsPointer(0));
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
