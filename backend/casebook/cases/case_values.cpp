// One variable's value: in a case, or on its own.
#include "casebook/case_values.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "hostlayer/collation.h"
#include "hostlayer/contract.h"

using casebook::bytesOf;

namespace {

// A width that was changed behind the dictionary's back must not reach into other cells.
OBS* cellsFor(const DORV_Variable& variable, OBS* first, const OBS* end) {
  REQUIRE(CellCount(variable.GetType()) <= end - first);
  return first;
}

OBS* cellsFor(const DORV_Variable& variable, const DORV_InputCaseIterator& cases, int index) {
  return cellsFor(variable, cases.GetObsPointer(index), cases.GetObsPointer(index + 1));
}

}  // namespace

// ---- DORV_DataCell

DORV_DataCell::DORV_DataCell(const DORV_DataSource& source, int variable,
                             DORV_InputCaseIterator& iterator)
    : source_(&source),
      variable_(&source.GetVariable(variable)),
      cell_(cellsFor(*variable_, iterator, variable)),
      type_(variable_->GetType()) {}

DORV_DataCell::DORV_DataCell(const DORV_DataSource& source, int variable, OBS* area)
    : source_(&source),
      variable_(&source.GetVariable(variable)),
      cell_(cellsFor(*variable_, area + source.ObsIndex(variable),
                     area + source.ObsIndex(variable + 1))),
      type_(variable_->GetType()) {}

double& DORV_DataCell::operator=(double value) { return cell_->NUMBER = value + 0.0; }

OBS& DORV_DataCell::operator=(const OBS& cells) {
  std::memmove(cell_, &cells, CellBytes(type_));
  return *cell_;
}

char* DORV_DataCell::operator=(const char* text) { return SetTo(text, strnlen(text, Size())); }

char* DORV_DataCell::SetTo(const char* data, unsigned length) {
  casebook::WholeDictionary::storeText(*source_, cell_, static_cast<int>(Size()), {data, length});
  return bytesOf(cell_);
}

// ---- CaseValue

CaseValue::CaseValue(DORV_InputCaseIterator& iterator, unsigned variable) : index_(variable) {
  SetIterator(iterator);
}

void CaseValue::SetIterator(DORV_InputCaseIterator& iterator) {
  source_ = &iterator.GetDataSource();
  variable_ = &source_->GetVariable(static_cast<int>(index_));
  _pValue = cellsFor(*variable_, iterator, static_cast<int>(index_));
  _type = static_cast<short>(variable_->GetType());
}

OBS& CaseValue::Value() const {
  REQUIRE(_pValue);
  return *_pValue;
}

const DORV_Variable& CaseValue::Variable() const {
  REQUIRE(_pValue);
  return *variable_;
}

bool CaseValue::IsMissing(bool userMissing) const {
  return userMissing ? Variable().IsMissing(&Value()) : _type == 0 && IsNull();
}

bool CaseValue::IsNull() const {
  if (_type == 0) return Value().NUMBER == kSystemMissing;
  return std::all_of(bytesOf(_pValue), bytesOf(_pValue) + _type, [](char c) { return c == ' '; });
}

void CaseValue::SetValue(const OBS& cells) {
  if (_type == 0) return SetValue(cells.NUMBER);
  std::memmove(_pValue, &cells, _type);
  std::fill(bytesOf(_pValue) + _type, bytesOf(_pValue) + CellBytes(_type), ' ');
}

void CaseValue::SetValue(double value) {
  REQUIRE(_type == 0);
  Value().NUMBER = value + 0.0;
}

void CaseValue::SetValue(const char* text) {
  REQUIRE(_type != 0);
  casebook::WholeDictionary::storeText(*source_, _pValue, _type, {text, strnlen(text, _type)});
}

// ---- ObsValue

ObsValue::ObsValue(double value) : cells_(1, &value, sizeof value), _type(0) {}

ObsValue::ObsValue(int type, const OBS* source, int sourceType)
    : cells_(CellCount(type), nullptr, 0), _type(static_cast<short>(type)) {
  if (!source) {
    if (type == 0) *this = kSystemMissing;
  } else if (sourceType == -1 || sourceType == type) {
    *this = source;
  } else {
    REQUIRE_AS(sourceType != 0 && type != 0, "(sourceType!=0)&&(type!=0)");
    storeText(bytesOf(source), sourceType);
  }
}

// SetType may have left the value with fewer cells than its width needs.
int ObsValue::textBytes() const {
  return std::clamp(int{_type}, 0, static_cast<int>(cells_.bytes()));
}

void ObsValue::storeText(const char* text, std::size_t length) {
  casebook::storeText(cells_.data(), cells_.bytes(),
                      {text, std::min<std::size_t>(length, textBytes())});
}

const double& ObsValue::operator=(const double& value) {
  REQUIRE(_type == 0);
  cells_.data()->NUMBER = value;
  return value;
}

const ObsValue& ObsValue::operator=(const ObsValue& rhs) {
  REQUIRE_AS((_type == 0) == (rhs._type == 0), "(_type==0) == (rhs._type==0)");
  if (_type != rhs._type)
    storeText(rhs.Char(), rhs.textBytes());
  else if (NCells() == rhs.NCells())
    *this = rhs.Obs();
  else
    cells_ = rhs.cells_;  // This value's have been moved away.
  return rhs;
}

const ObsValue& ObsValue::operator=(ObsValue&& rhs) noexcept {
  if (_type != rhs._type) return *this = std::as_const(rhs);
  std::swap(cells_, rhs.cells_);
  return *this;
}

const std::string& ObsValue::operator=(const std::string& text) {
  storeText(text.data(), text.size());
  return text;
}

const char* ObsValue::operator=(const char* text) {
  storeText(text, strnlen(text, cells_.bytes()));
  return text;
}

const OBS* ObsValue::operator=(const OBS* cells) {
  std::memmove(cells_.data(), cells, cells_.bytes());
  return cells;
}

bool ObsValue::operator==(const ObsValue& rhs) const {
  return _type == rhs._type && cells_ == rhs.cells_;
}

bool ObsValue::operator==(const OBS* cells) const {
  return std::memcmp(Obs(), cells, cells_.bytes()) == 0;
}

int ObsValue::Compare(const ObsValue& rhs) const {
  REQUIRE(_type == rhs._type);
  if (_type == 0) return (Double() > rhs.Double()) - (Double() < rhs.Double());
  const int bytes = std::min(textBytes(), rhs.textBytes());
  return DORVMBStringNColl_A(Char(), bytes, rhs.Char(), bytes, nullptr);
}

int ObsValue::FastCompare(const ObsValue& rhs) const {
  REQUIRE(_type == rhs._type);
  return std::memcmp(Obs(), rhs.Obs(), std::min(cells_.bytes(), rhs.cells_.bytes()));
}

double ObsValue::Double() const { return Obs()->NUMBER; }

std::string ObsValue::String() const { return std::string(Char(), textBytes()); }
