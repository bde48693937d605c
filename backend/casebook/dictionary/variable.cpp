// DORV_Variable: the handle that copies on write, and keeps its dictionary's tables in step.
#include "casebook/variable.h"

#include <algorithm>
#include <cstring>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/packed_format.h"
#include "backend/casebook/dictionary/variable_table.h"
#include "hostlayer/contract.h"

using namespace casebook;

namespace {

// Passes reads on to an implementation that several handles may share, and sends changes through
// own(), which first gives the handle one for itself. A change of name, type or identity, or an
// assignment, is then reported to the dictionary by tellDictionary(), after the new state is in
// place. Labels, formats, missing values and display settings are changed without a report. The
// overloads for formats and missing values convert their arguments and meet in a single call each.
constexpr short kWidestNewColumn = 50;

void split(DORV_Format format, int& type, int& width, int& decimals) {
  type = format.TYPE;
  width = format.WIDTH;
  decimals = format.DECIMALS;
}

std::uint32_t packed(DORV_Format format) {
  return packFormat(format.TYPE, format.WIDTH, format.DECIMALS);
}

template <typename Value>
int countGiven(const Value* v1, const Value* v2, const Value* v3) {
  // The values must be given without gaps, so that their number alone tells which ones count: two
  // values and a null give 2, while a null between two values fails.
  REQUIRE_AS(v2 || !v3, "int(v2!=0) >= int(v3!=0)");
  REQUIRE_AS(v1 || !v2, "int(v1!=0) >= int(v2!=0)");
  return (v1 != nullptr) + (v2 != nullptr) + (v3 != nullptr);
}

// A null pointer still yields a cell, so callers can always build all three; the rule passed along
// tells how many were given.
OBS cellOf(const double* number, double ifNull = 0) {
  return numberCell(number ? *number : ifNull);
}
OBS cellOf(const char* text) { return textCell(text ? text : ""); }

template <typename Value>
void setSingleValues(DORV_Variable& variable, const Value* v1, const Value* v2, const Value* v3) {
  const OBS cells[] = {cellOf(v1), cellOf(v2), cellOf(v3)};
  variable.SetMissingValues(countGiven(v1, v2, v3), &cells[0], &cells[1], &cells[2]);
}

}  // namespace

DORV_Variable::DORV_Variable(int type) : fpImpl(new DORV_VariableImpl(type)) {
  // Long strings start with a column of limited width: a type of 200 gets 50, while a type of 20
  // keeps what the implementation chose.
  if (type > kWidestNewColumn) fpImpl->SetDisplayWidth(kWidestNewColumn);
}

DORV_Variable& DORV_Variable::operator=(const DORV_Variable& other) noexcept {
  // Only the implementation is taken over. The handle stays in its own dictionary, which must then
  // hear that the variable there has changed.
  fpImpl = other.fpImpl;
  tellDictionary();
  return *this;
}

const DORV_VariableImpl& DORV_Variable::shared() const {
  REQUIRE(fpImpl.IsValid());
  return *fpImpl;
}

// Each change must come through here; writing to the shared implementation would alter the other
// handles as well.
DORV_VariableImpl& DORV_Variable::own() {
  REQUIRE(fpImpl.IsValid());
  return *fpImpl.Unshared();
}

void DORV_Variable::tellDictionary(bool isRenamed) {
  // A variable that belongs to no dictionary has nobody to tell.
  if (dictionary_) dictionary_->update(*this, isRenamed);
}

RefCountPtr<DORV_VariableImpl>& DORV_Variable::Impl() {
  // The caller may change anything through the returned reference without passing through this
  // class, so the dictionary is warned beforehand instead of being updated afterwards.
  if (dictionary_) dictionary_->doubt();
  return fpImpl;
}

const char* DORV_Variable::GetName() const { return shared().GetName(); }

const char* DORV_Variable::GetUpperCaseName() const { return shared().GetUpperCaseName(); }

// The name must not be null, since its length is measured here.
void DORV_Variable::SetName(const char* name) { SetName(name, std::strlen(name)); }

void DORV_Variable::SetName(const char* name, unsigned length) {
  own().storeName({name, length});
  // The flag sets a new name apart from the other changes, which are reported without it.
  tellDictionary(/*isRenamed=*/true);
}

int DORV_Variable::GetType() const { return shared().GetType(); }

bool DORV_Variable::isString() const { return shared().isString(); }

void DORV_Variable::SetType(int type) {
  own().SetType(type);
  tellDictionary();
}

const char* DORV_Variable::GetLabel() const { return shared().GetLabel(); }

std::string DORV_Variable::GetPreferredLabel() const { return shared().GetPreferredLabel(); }

void DORV_Variable::SetLabel(const char* text) { own().SetLabel(text); }

void DORV_Variable::SetLabel(const char* text, unsigned length) { own().SetLabel(text, length); }

// The implementation keeps formats in packed form; they are unpacked on each reading and packed
// again by the setters.
DORV_Format DORV_Variable::GetFormat() const { return unpackFormat(shared().GetFormat()); }

DORV_Format DORV_Variable::GetWriteFormat() const {
  return unpackFormat(shared().GetWriteFormat());
}

void DORV_Variable::GetFormat(int& type, int& width, int& decimals) const {
  split(GetFormat(), type, width, decimals);
}

void DORV_Variable::GetFormatEx(int& type, int& width, int& decimals) const {
  GetFormat(type, width, decimals);
}

void DORV_Variable::GetWriteFormat(int& type, int& width, int& decimals) const {
  split(GetWriteFormat(), type, width, decimals);
}

void DORV_Variable::GetWriteFormatEx(int& type, int& width, int& decimals) const {
  GetWriteFormat(type, width, decimals);
}

void DORV_Variable::SetFormat(DORV_Format format) { own().SetFormat(packed(format)); }

void DORV_Variable::SetFormat(FormatType type, int width, int decimals) {
  SetFormat(DORV_Format(type, width, decimals));
}

void DORV_Variable::SetWriteFormat(DORV_Format format) { own().SetWriteFormat(packed(format)); }

void DORV_Variable::SetWriteFormat(FormatType type, int width, int decimals) {
  SetWriteFormat(DORV_Format(type, width, decimals));
}

int DORV_Variable::GetMissingValues(OBS& v1, OBS& v2, OBS& v3) const {
  return shared().GetMissingValues(v1, v2, v3);
}

void DORV_Variable::SetMissingValues(int rule, const OBS* v1, const OBS* v2, const OBS* v3) {
  own().SetMissingValues(rule, v1, v2, v3);
}

void DORV_Variable::SetMissingValues(const OBS* v1, const OBS* v2, const OBS* v3) {
  // The number of values serves as the rule, so this overload sets single values only. Ranges need
  // SetMissingRange() or an explicit rule. Three nulls give rule 0.
  SetMissingValues(countGiven(v1, v2, v3), v1, v2, v3);
}

void DORV_Variable::SetMissingValues(const double* v1, const double* v2, const double* v3) {
  // Testing v1 is enough, because countGiven() refuses later values without it. Three nulls pass
  // for a variable of either kind.
  REQUIRE(v1 == 0 || GetType() == 0);
  setSingleValues(*this, v1, v2, v3);
}

void DORV_Variable::SetMissingValues(const char* v1, const char* v2, const char* v3) {
  REQUIRE(v1 == 0 || GetType() != 0);
  setSingleValues(*this, v1, v2, v3);
}

void DORV_Variable::SetMissingRange(const double* low, const double* high, const double* extra) {
  REQUIRE(GetType() == 0);
  // A null bound leaves its side open: kSystemMissing stands in for the low end and kHighest for
  // the high end. With only a high of 5, the range runs from kSystemMissing to 5 under kRange. A
  // null `extra` becomes 0, and the choice of rule says that it was not given.
  const OBS cells[] = {cellOf(low, kSystemMissing), cellOf(high, kHighest), cellOf(extra)};
  SetMissingValues(extra ? DORV_VariableImpl::kRangeAndValue : DORV_VariableImpl::kRange, &cells[0],
                   &cells[1], &cells[2]);
}

bool DORV_Variable::IsMissing(const OBS* value) const { return shared().IsMissing(value); }

bool DORV_Variable::IsMissing(const double& value) const {
  const OBS cell = numberCell(value);
  return IsMissing(&cell);
}

bool DORV_Variable::IsMissing(const char* text) const {
  // A text longer than the variable or than one cell cannot match. For type 3 the limit is 3
  // bytes, for type 20 it is 8. The test for a positive type comes first, so that no negative type
  // is turned into a huge unsigned limit.
  if (GetType() <= 0 || std::strlen(text) > std::min<std::size_t>(GetType(), sizeof(OBS)))
    return false;
  const OBS cell = textCell(text);
  return IsMissing(&cell);
}

DORV_Variable::MeasurementLevel DORV_Variable::GetMeasurementLevel() const {
  return shared().GetMeasurementLevel();
}

void DORV_Variable::SetMeasurementLevel(MeasurementLevel level) {
  own().SetMeasurementLevel(level);
}

DORV_Variable::Alignment DORV_Variable::GetAlignment() const { return shared().GetAlignment(); }

void DORV_Variable::SetAlignment(Alignment alignment) { own().SetAlignment(alignment); }

DORV_Variable::Role DORV_Variable::GetRole() const { return shared().GetRole(); }

void DORV_Variable::SetRole(Role role) { own().SetRole(role); }

short DORV_Variable::GetDisplayWidth() const { return shared().GetDisplayWidth(); }

void DORV_Variable::SetDisplayWidth(short width) { own().SetDisplayWidth(width); }

const DatasourceAttributes& DORV_Variable::GetAttributes() const {
  return shared().GetAttributes();
}

void DORV_Variable::SetAttributes(const DatasourceAttributes& attributes) {
  own().SetAttributes(attributes);
}

// The reference comes from the implementation, so it should not be kept across a change or an
// assignment of this handle.
const DORV_VLImplPointer& DORV_Variable::GetValueLabels() const {
  return shared().GetValueLabels();
}

void DORV_Variable::SetValueLabels(const DORV_VLImplPointer& labels) {
  own().SetValueLabels(labels);
}

LocallyUniqueID DORV_Variable::GetID() const { return shared().GetID(); }

void DORV_Variable::SetID(LocallyUniqueID id) {
  // The identity is written straight into the implementation's data, and the dictionary hears of
  // it afterwards.
  own().my_.id = id;
  tellDictionary();
}

// Going through SetID() makes sure that the dictionary learns the new identity too.
void DORV_Variable::NewID() { SetID(DORV_VariableImpl::newIdentity()); }

bool DORV_Variable::IsObsolete() const { return shared().IsObsolete(); }

bool DORV_Variable::operator==(const DORV_Variable& other) const {
  // shared() checks only this handle, so the other one is checked here before it is dereferenced.
  REQUIRE(other.fpImpl.IsValid());
  return shared() == *other.fpImpl;
}
